// Settings files for a test, in a folder of their own unless one is named.
#pragma once

#include "foundation/ini/IniFile.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

class ConfigFiles
{
public:
    explicit ConfigFiles(const QString& folder = {})
        : m_folder(folder.isEmpty() ? m_own.path() : folder)
    {
    }

    QString Path(const QString& name) const { return m_folder.filePath(name); }

    void Write(const QString& name, const QByteArray& content) const
    {
        QDir().mkpath(QFileInfo(Path(name)).path());
        QFile file(Path(name));
        if (!file.open(QFile::WriteOnly) || file.write(content) != content.size())
            qFatal("can't write %s", qPrintable(Path(name)));
    }
    QByteArray Read(const QString& name) const
    {
        QFile file(Path(name));
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray("no file");
    }
    // The "key=value" lines of a section.
    QStringList Section(const QString& name, const QString& section) const
    {
        return TIniFile::Load(Path(name)).Entries(section);
    }

private:
    QTemporaryDir m_own;
    QDir m_folder;
};
