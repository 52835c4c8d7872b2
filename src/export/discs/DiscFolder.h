#pragma once

#include <QDateTime>
#include <QLockFile>

// Where a disc is put together: a folder of its own, named by date and time, which goes with the object.
class TDiscFolder
{
public:
    // Below that folder, after RemoveLeftOvers.
    explicit TDiscFolder(const QString& parent);
    ~TDiscFolder();
    TDiscFolder(const TDiscFolder&) = delete;
    TDiscFolder& operator=(const TDiscFolder&) = delete;

    // Removes what killed programs have left below the folder, and nothing else.
    static void RemoveLeftOvers(const QString& parent);

    QString GetName() const; // "20261226-061355"
    const QDateTime& GetTime() const { return m_time; }

    // All that goes onto the disc lies in the first. The others are for what it is made of, and for a copy of
    // its directory.
    QString GetDisc() const { return m_path + QStringLiteral("/Disc"); }
    QString GetImages() const { return m_path + QStringLiteral("/Images"); }
    QString GetDirectoryCopy() const { return m_path + QStringLiteral("/DICOMDIR"); }

private:
    QDateTime m_time;
    QString m_path;
    QLockFile m_lock;
};
