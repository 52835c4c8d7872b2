/*
 * Resolves a backslash-separated file ID by walking down from the medium's folder, matching each
 * part against the listing of the folder reached so far; listings stay in m_names, so later
 * changes to a folder already read go unseen.
 */
#include "browser/sources/MediumFiles.h"

#include <QDir>
#include <QFileInfo>

QString TMediumFiles::Find(const QString& fileID)
{
    QString path = m_folder;
    for (const QString& part : fileID.split(u'\\')) {
        const QString name = FindIn(path, part.trimmed());
        if (name.isEmpty())
            return {};
        path += u'/' + name;
    }
    return QFileInfo(path).isFile() ? path : QString();
}

// Only what the folder lists is found: neither "..", nor an empty or absolute name.
QString TMediumFiles::FindIn(const QString& folder, const QString& name)
{
    auto names = m_names.find(folder);
    if (names == m_names.end()) {
        names = m_names.insert(folder, {});
        for (const QString& entry :
            QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot, QDir::Unsorted)) {
            names->insert(entry, entry);
            // The check keeps an entry "image1" from being replaced when "IMAGE1" is listed after
            // it.
            if (!names->contains(entry.toLower()))
                names->insert(entry.toLower(), entry);
        }
    }
    const QString exact = names->value(name);
    return exact.isEmpty() ? names->value(name.toLower()) : exact;
}
