#pragma once

#include <QHash>
#include <QString>

// Finds the files that a DICOMDIR names. Media show their names in upper or lower case; each folder is read
// once.
class TMediumFiles
{
public:
    explicit TMediumFiles(const QString& folder)
        : m_folder(folder)
    {
    }

    // Finds the file of a name like "SERIES1\IMAGE1". Empty when there is none, or when the name leads out of
    // the folder.
    QString Find(const QString& fileID);

private:
    QString FindIn(const QString& folder, const QString& name);

    QString m_folder;
    QHash<QString, QHash<QString, QString>> m_names; // by folder: by the name itself and in lower case
};
