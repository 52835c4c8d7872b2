// What other nodes do at the port of this workstation. Who has images sent here looks there: the node that
// sends them often tells only that something went wrong.
#pragma once

#include <QHash>
#include <QSet>
#include <QStringList>

// Notes what arrives as long as the object lives. Any thread.
class TArrivals
{
public:
    TArrivals();
    ~TArrivals();
    TArrivals(const TArrivals&) = delete;
    TArrivals& operator=(const TArrivals&) = delete;

    static int GetPort(); // 0 while this program receives no images

    bool HasCaller() const;                                      // somebody has offered images
    QSet<QString> GetImages() const;                             // their SOP Instance UIDs
    int CountImages(const QStringList& studyInstanceUIDs) const; // of any study if there are none
    // What kept an image of these studies, or of any if there are none, from being stored here; empty for
    // nothing.
    QString GetFault(const QStringList& studyInstanceUIDs) const;
    bool IsDiskFull() const; // nothing more can be stored

    // The receiver calls these.
    static void TellPort(int port);
    static void TellCaller();
    static void TellImage(const QString& sopInstanceUID, const QString& studyInstanceUID);
    static void TellFault(const QString& reason, const QString& studyInstanceUID); // the UID may be empty
    static void TellDiskFull(const QString& reason);

private:
    bool m_hasCaller = false;
    QHash<QString, QString> m_images; // with their studies
    QHash<QString, QString> m_faults; // by study
    bool m_isDiskFull = false;
};
