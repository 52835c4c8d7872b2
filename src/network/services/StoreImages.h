// A list of DICOM files that go to another node.
#pragma once

#include "network/DicomNode.h"

#include <QDateTime>
#include <QHash>
#include <QStringList>

#include <functional>
#include <stop_token>
#include <vector>

struct TStoreItem
{
    int folderIndex = -1;
    int sopClassIndex = -1;
    QString sopInstanceUID;
    int transferSyntaxIndex = -1;
    QString fileName; // without folder
};

// Called before each file; false ends the sending without an error.
using StoreProgress = std::function<bool(const QString& fileName, int index, int count)>;

// What became of a file.
enum class StoreOutcome
{
    Stored,        // the node confirmed it
    SyntaxRefused, // the node may take it in another transfer syntax
    Refused,       // the node will never take it
    Failed
};

// Where a file lies on a patient medium, as in "0\2\I000001A": images of one folder share one there.
QString MediumFileName(int folder, int index);

// Used by one thread at a time. Patient, date and time are only there to be shown in lists of jobs.
class TStoreImages
{
public:
    DicomNode node;
    int maxPDULength = 65535;
    int priority = 1; // 0 low, 1 medium, 2 high
    QString patientName = QStringLiteral("UNKNOWN");
    QString patientID = QStringLiteral("UNKNOWN");
    QString studyDate = QStringLiteral("??.??.????"); // as the user reads it
    QDateTime creationTime = QDateTime::currentDateTime();
    // Takes the transcript of a transfer, in the thread that sends.
    std::function<void(const QString& jobText, const QString& message)> onMessage;
    // Told of each file that was tried, in the thread that sends. The error is empty for one that is stored.
    std::function<void(int index, StoreOutcome outcome, const QString& error)> onOutcome;

    // Reads the file when one of the UIDs is empty. A file that is listed already stays there once, with the
    // image that it holds now. Raises EAbort for a missing or unreadable file, and counts it.
    void AddFile(const QString& fileName, const QString& sopClassUID = {}, const QString& sopInstanceUID = {},
        const QString& transferSyntaxUID = {});
    bool Contains(const QString& fileName) const;
    int GetCount() const { return int(m_items.size()); }
    QString GetFilePath(int index) const; // empty for an index without file
    QString GetMediumFileName(int index) const;

    const std::vector<TStoreItem>& Items() const { return m_items; }
    const QStringList& Folders() const { return m_folders; } // with a slash at the end
    const QStringList& SOPClasses() const { return m_sopClasses; }
    const QStringList& TransferSyntaxes() const { return m_transferSyntaxes; }
    int GetErrorCount() const { return m_errorCount; }
    const QString& GetLastError() const { return m_lastError; }

    // Sends every file over one association, in the calling thread. A file that is missing, damaged or
    // refused doesn't keep the others back; the first error is raised (EAbort, with a text for the user) when
    // all were tried. A lost connection or a node out of resources ends it at once. So does a stop, with an
    // error.
    void SendAll(const StoreProgress& progress = {}, std::stop_token stop = {});

private:
    std::vector<TStoreItem> m_items;
    QHash<QString, int> m_paths; // places among the items, by the path of the file
    QStringList m_folders;
    QStringList m_sopClasses;
    QStringList m_transferSyntaxes;
    int m_errorCount = 0;
    QString m_lastError;
};
