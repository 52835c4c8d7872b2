#pragma once

#include <QDateTime>
#include <QLockFile>

// The folder in which one disc is put together. It is named by date and time, and is removed together with
// the object.
class TDiscFolder
{
public:
    // Makes the new folder below the parent, after RemoveLeftOvers.
    explicit TDiscFolder(const QString& parent);
    ~TDiscFolder();
    TDiscFolder(const TDiscFolder&) = delete;
    TDiscFolder& operator=(const TDiscFolder&) = delete;

    // Removes what killed programs have left below the folder, and nothing else.
    static void RemoveLeftOvers(const QString& parent);

    QString GetName() const; // "20261226-061355"
    const QDateTime& GetTime() const { return m_time; }

    // GetDisc has all that goes onto the disc, GetImages and GetViewer what an encrypted one is made of, and
    // GetDirectoryCopy a copy of its directory.
    QString GetDisc() const { return m_path + QStringLiteral("/Disc"); }
    QString GetImages() const { return m_path + QStringLiteral("/Images"); }
    QString GetViewer() const { return m_path + QStringLiteral("/Viewer"); }
    QString GetDirectoryCopy() const { return m_path + QStringLiteral("/DICOMDIR"); }

private:
    QDateTime m_time;
    QString m_path;
    QLockFile m_lock;
};
