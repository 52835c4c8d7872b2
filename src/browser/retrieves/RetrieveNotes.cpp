/*
 * Keeps on disk, as JSON, what a retrieve has still to fetch, and offers at a later start to fetch
 * what a killed program left over. A lock file next to each note tells whether its writer is still
 * running: the note's object holds the lock for life, and TakeOverNotes passes over notes whose
 * lock it can't get. ResumeRetrieves then starts new retrieves, which write notes of their own,
 * and removes the old ones.
 */
#include "browser/retrieves/RetrieveNotes.h"

#include "browser/BrowserTexts.h"
#include "browser/retrieves/Retrieves.h"
#include "browser/sources/NodeSource.h"
#include "browser/sources/RowTranslator.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/files/CommitFile.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/ProgramLock.h"

#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

namespace {

// The placeholder takes a UID when a note is written and an asterisk when notes are searched.
// Names of lock files go on after ".json", so the search doesn't find them.
const QString kNote = QStringLiteral("Retrieve-%1.json");
const QString kLock = QStringLiteral(".lock");

QJsonObject ToJson(const MoveRequest& request)
{
    QJsonArray keys;
    // FromJson reads these three values by their position, so both functions have to change
    // together.
    for (const TQueryItem& item : request.keys)
        keys += QJsonArray{qint64(item.tag), int(item.vr), item.value};
    return {{"view", int(request.viewKind)}, {"depth", request.depth}, {"keys", keys}};
}

MoveRequest FromJson(const QJsonObject& row)
{
    MoveRequest request{.viewKind = TViewKind(row["view"].toInt()),
        .depth = row["depth"].toInt(),
        .keys = {},
        .target = MoveTarget::Database};
    // A number outside the range of VR, as from a damaged note, is brought back into it: -3
    // becomes 0.
    for (const QJsonValue& item : row["keys"].toArray())
        request.keys.push_back({DicomTag(item[0].toInteger()),
            VR(std::clamp(item[1].toInt(), 0, kVRCount - 1)), item[2].toString()});
    return request;
}

struct CutOffRetrieve
{
    QString file;
    // The lock lasts as long as this entry. QLockFile can't be moved, the pointer to it can, which
    // the vector needs.
    std::unique_ptr<QLockFile> lock{};
    DicomNode node{};
    std::vector<MoveRequest> requests{};
};

std::vector<CutOffRetrieve> TakeOverNotes()
{
    std::vector<CutOffRetrieve> found;
    const QDir folder(GetApplication()->GetTempDir());
    for (const QString& name : folder.entryList({kNote.arg(QChar(u'*'))}, QDir::Files)) {
        CutOffRetrieve retrieve{.file = folder.filePath(name)};
        retrieve.lock = std::make_unique<QLockFile>(retrieve.file + kLock);
        QFile file(retrieve.file);
        if (!TryProgramLock(*retrieve.lock) || !file.open(QFile::ReadOnly))
            continue; // the retrieve is under way in another workstation
        const QJsonObject note = QJsonDocument::fromJson(file.readAll()).object();
        retrieve.node = {note["calling"].toString(), note["called"].toString(), note["host"].toString(),
            std::uint16_t(note["port"].toInt())};
        for (const QJsonValue& row : note["rows"].toArray())
            retrieve.requests.push_back(FromJson(row.toObject()));
        // Unreadable JSON yields an empty object and so ends up here, too.
        if (retrieve.requests.empty())
            file.remove();
        else
            found.push_back(std::move(retrieve));
    }
    return found;
}

}

TRetrieveNote::TRetrieveNote(const DicomNode& node)
    : m_node(node)
    , m_file(GetApplication()->GetTempDir() + kNote.arg(NewDicomUID()))
    , m_lock(m_file + kLock)
{
    // Locked before the first Write, so no other workstation finds the note without its lock.
    TryProgramLock(m_lock);
}

TRetrieveNote::~TRetrieveNote()
{
    // The lock is a member and is released only after this, when there is no note left to take
    // over.
    QFile::remove(m_file);
}

// When the note can't be written the images come all the same.
void TRetrieveNote::Write(std::span<const MoveRequest> rest)
{
    QJsonArray rows;
    for (const MoveRequest& request : rest)
        rows += ToJson(request);
    const QJsonObject note{{"calling", m_node.callingAETitle}, {"called", m_node.calledAETitle},
        {"host", m_node.host}, {"port", m_node.port}, {"rows", rows}};
    // QSaveFile replaces the old note only on commit, so a program killed while writing leaves the
    // former one whole.
    QSaveFile file(m_file);
    if (!file.open(QFile::WriteOnly) || !file.setPermissions(QFile::ReadOwner | QFile::WriteOwner)
        || !WriteWhole(file, QJsonDocument(note).toJson()) || !CommitFile(file))
        LogWarning(QStringLiteral("Retrieve"), QStringLiteral("%1: %2").arg(m_file, file.errorString()));
}

void ResumeRetrieves()
{
    const std::vector<CutOffRetrieve> retrieves = TakeOverNotes();
    QStringList patients;
    for (const CutOffRetrieve& retrieve : retrieves)
        for (const MoveRequest& request : retrieve.requests)
            patients += QStringLiteral("%1, %2").arg(
                PatientToDisplayText(ImageKeysOf(request.keys).patient.value_or(PatientIdentity())),
                retrieve.node.calledAETitle);
    patients.removeDuplicates();
    const bool isWanted = !retrieves.empty()
        && AskYesNo(
            Text(text::RetrievesWereCutOff) + QStringLiteral("\n\n") + JoinFirst(patients), Answer::Yes);
    // The locks are held until the end of this function, also while the user is being asked. The
    // old note goes even if he declines, so he isn't asked again.
    for (const CutOffRetrieve& retrieve : retrieves) {
        if (isWanted)
            TRetrieves::Instance().Start(std::make_shared<TDicomQRSource>(retrieve.node), retrieve.requests);
        QFile::remove(retrieve.file);
    }
}
