#include "database/correct/FileExchange.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/store/FoundImages.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/files/CommitFile.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"

#include <QCryptographicHash>
#include <QDir>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

const QLatin1String kListExtension(".exchange");

[[noreturn]] void Fail(const QString& path, const QString& reason)
{
    throw Exception(QStringLiteral("%1: %2").arg(path, reason));
}

bool Rename(const QString& from, const QString& to)
{
    return std::rename(QFile::encodeName(from).constData(), QFile::encodeName(to).constData()) == 0;
}

// A second name costs nothing, and stays with the old content when the first one is given to another file.
bool Link(const QString& from, const QString& to)
{
    return ::link(QFile::encodeName(from).constData(), QFile::encodeName(to).constData()) == 0;
}

// All that was written on the file systems of these folders: one wait instead of one for each file.
void FlushFolders(const std::set<QString>& folders)
{
    std::set<dev_t> flushed;
    for (const QString& folder : folders) {
        const int handle = ::open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY);
        if (handle < 0)
            Fail(folder, qt_error_string(errno));
        const auto close = qScopeGuard([&] { ::close(handle); });
        struct stat status = {};
        if (::fstat(handle, &status) != 0 || !flushed.insert(status.st_dev).second)
            continue;
        if (::syncfs(handle) != 0)
            Fail(folder, qt_error_string(errno));
    }
}

// Called for each file while the database isn't needed: others end the connection of a holder of the lock
// that asks the server for nothing.
void ShowLife(const IConnection& connection, std::size_t file)
{
    constexpr std::size_t kFiles = 100;
    if (file % kFiles == 0)
        TSqlQuery(connection, "SELECT 1 FROM rdb$database").ExecFirst();
}

// The folder of a stored file as this workstation sees it: another one may have mounted it elsewhere. Empty
// when it can't be reached.
QString FolderHere(const QString& storedFile, const QString& databaseFile)
{
    const QFileInfo there(storedFile);
    const ImageFile image = FindDatabase(databaseFile).FileOf(there.fileName(), {});
    const auto path = GetPaths().FindFullPath(image, false);
    const QString folder = path->IsResolved() ? QFileInfo(path->GetFullImagePath()).path() : there.path();
    return QFile::exists(folder) ? folder + u'/' : QString();
}

}

void FlushNames(const std::set<QString>& folders)
{
    for (const QString& folder : folders) {
        const int handle = ::open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY);
        ::fsync(handle);
        ::close(handle);
    }
}

QString OriginalsFolder()
{
    return GetApplication()->GetMainDir() + QStringLiteral("Original/");
}

QString TFileExchange::File::Corrected() const
{
    return folder + name + QStringLiteral(".new");
}

QString TFileExchange::File::Original() const
{
    return folder + name + QStringLiteral(".old");
}

TFileExchange::State TFileExchange::StateOf(const QString& path)
{
    struct stat status = {};
    if (::stat(QFile::encodeName(path).constData(), &status) != 0)
        return {};
    return {status.st_dev, status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
}

QByteArray TFileExchange::MarkOf(const QString& path)
{
    constexpr int kHeader = 64 * 1024;
    QFile file(path);
    if (!file.open(QFile::ReadOnly | QFile::Unbuffered))
        return {};
    return QByteArray::number(file.size()) + ' '
        + QCryptographicHash::hash(file.read(kHeader), QCryptographicHash::Sha1).toHex();
}

TFileExchange::TFileExchange(const QString& databaseFile, const QString& backupFolder)
    : m_databaseFile(databaseFile)
    , m_backupFolder(backupFolder)
    , m_identifier(NewDicomUID())
    , m_list(backupFolder + m_identifier + kListExtension)
{
    QDir().mkpath(backupFolder);
    if (!m_list.open(QFile::ReadWrite | QFile::NewOnly | QFile::Unbuffered) || !Lock())
        Fail(m_list.fileName(), m_list.errorString());
    m_list.write(HeadOfList());
}

TFileExchange::TFileExchange(const QString& listFile)
    : m_backupFolder(QFileInfo(listFile).path() + u'/')
    , m_identifier(QFileInfo(listFile).completeBaseName())
    , m_list(listFile)
{
}

TFileExchange::~TFileExchange()
{
    if (!m_list.isOpen())
        return;
    try {
        Settle();
    } catch (const Exception& error) {
        // The list stays, and the next start tries again.
        LogError(QStringLiteral("Correction"), error.Message());
    }
}

QByteArray TFileExchange::HeadOfList() const
{
    return m_databaseFile.toUtf8() + '\0';
}

bool TFileExchange::Lock()
{
    return ::flock(m_list.handle(), LOCK_EX | LOCK_NB) == 0;
}

void TFileExchange::Add(const QString& storedFile, const Writer& write)
{
    if (const auto before = m_files.find(storedFile); before != m_files.end())
        Forget(before->second);
    File& file = m_files[storedFile];
    file = {QFileInfo(storedFile).path() + u'/', NewDicomUID() + QStringLiteral(".~dcm")};
    NoteInList(storedFile, file);

    const QString backup = m_backupFolder + file.name;
    file.state = Keep(storedFile, backup);
    try {
        write(backup, file.Corrected());
    } catch (const Exception& error) {
        Fail(storedFile, error.Message());
    }
    file.mark = MarkOf(file.Corrected());
    NoteInList(storedFile, file);
}

// Answers the state of the very file whose content the backup has: another workstation may replace the stored
// one at any moment and put it back.
TFileExchange::State TFileExchange::Keep(const QString& storedFile, const QString& backup)
{
    if (Link(storedFile, backup))
        return StateOf(backup);
    QFile original(storedFile);
    if (!original.open(QFile::ReadOnly | QFile::Unbuffered))
        Fail(storedFile, original.errorString());
    const QString opened = PathOfOpenFile(original);
    if (QFile copied(opened); !copied.copy(backup))
        Fail(storedFile, copied.errorString());
    return StateOf(opened);
}

QByteArray TFileExchange::EntryOf(const QString& storedFile, const File& file)
{
    return storedFile.toUtf8() + '\0' + file.name.toUtf8() + '\0' + file.mark + '\0';
}

TFileExchange::Files TFileExchange::ParseEntries(const QByteArrayList& parts)
{
    Files files;
    for (qsizetype i = 0; i + 2 < parts.size(); i += 3) {
        const QString stored = QString::fromUtf8(parts[i]);
        files.insert_or_assign(
            stored, File{QFileInfo(stored).path() + u'/', QString::fromUtf8(parts[i + 1]), {}, parts[i + 2]});
    }
    return files;
}

void TFileExchange::NoteInList(const QString& storedFile, const File& file)
{
    if (!WriteWhole(m_list, EntryOf(storedFile, file)))
        Fail(m_list.fileName(), m_list.errorString());
}

void TFileExchange::Forget(const File& file) const
{
    QFile::remove(file.Corrected());
    QFile::remove(m_backupFolder + file.name);
}

void TFileExchange::KeepOnly(const std::function<bool(const QString& storedFile)>& isWanted)
{
    std::erase_if(m_files, [&](const auto& each) {
        if (isWanted(each.first))
            return false;
        Forget(each.second);
        return true;
    });
}

bool TFileExchange::Has(const QString& storedFile) const
{
    const auto file = m_files.find(storedFile);
    return file != m_files.end() && file->second.state == StateOf(storedFile)
        && QFile::exists(file->second.Corrected());
}

std::set<QString> TFileExchange::GetFolders() const
{
    std::set<QString> folders;
    for (const auto& [stored, file] : m_files)
        folders.insert(file.folder);
    return folders;
}

void TFileExchange::Flush() const
{
    std::set<QString> folders = GetFolders();
    folders.insert(m_backupFolder);
    FlushFolders(folders);
}

bool TFileExchange::WasCommitted(const IConnection& connection)
{
    if (!m_isReplaced)
        return false;
    m_isCommitted = IsCommitted(connection);
    if (!m_isCommitted && !PutBack())
        throw Exception(QStringLiteral("The files could not be put back."));
    m_isReplaced = m_isCommitted; // else files that are prepared from now on would be taken away, too
    return m_isCommitted;
}

void TFileExchange::Commit(const IConnection& connection, const std::function<void()>& changeRows)
{
    Announce(connection);
    m_isReplaced = true;
    bool isCommitting = false;
    try {
        Replace(connection);
        TSqlTransaction transaction(connection);
        TSqlQuery(connection, "UPDATE correction SET files = NULL WHERE identifier = :identifier")
            .Bind("identifier", m_identifier)
            .Exec();
        changeRows();
        isCommitting = true;
        transaction.Commit();
    } catch (const EDataBaseError& error) {
        if (!isCommitting || !error.IsConnectionLost())
            PutBack();
        throw;
    } catch (...) {
        PutBack();
        throw;
    }
    m_isCommitted = true;
}

void TFileExchange::Announce(const IConnection& connection) const
{
    QByteArray list;
    for (const auto& [stored, file] : m_files)
        list += EntryOf(stored, file);
    TSqlQuery(connection,
        "UPDATE OR INSERT INTO correction (identifier, files) VALUES (:identifier, :files) MATCHING "
        "(identifier)")
        .Bind("identifier", m_identifier)
        .Bind("files", QString::fromUtf8(list))
        .Exec();
}

void TFileExchange::Replace(const IConnection& connection)
{
    std::size_t count = 0;
    for (const auto& [stored, file] : m_files) {
        ShowLife(connection, ++count);
        if (!(Link(stored, file.Original()) || Rename(stored, file.Original()))
            || !Rename(file.Corrected(), stored))
            Fail(stored, qt_error_string(errno));
    }
    FlushNames(GetFolders()); // or a power failure could leave the new rows with the old files
}

// Undoes an exchange that may have ended half-way.
bool TFileExchange::PutBack()
{
    bool isComplete = true;
    for (const auto& [stored, file] : m_files)
        isComplete &= PutBack(stored, file);
    return isComplete;
}

bool TFileExchange::PutBack(const QString& storedFile, const File& file)
{
    const QString original = file.Original();
    if (QFile::exists(original) && !IsReplacedByOther(storedFile, file) && !Rename(original, storedFile)) {
        LogError(
            QStringLiteral("Correction"), QStringLiteral("%1: %2").arg(storedFile, qt_error_string(errno)));
        return false;
    }
    QFile::remove(original); // two names of one file stay two when one is renamed to the other
    QFile::remove(file.Corrected());
    return true;
}

void TFileExchange::UndoInterrupted(const IConnection& connection, const QString& databaseFile)
{
    try {
        TSqlQuery query(connection, "SELECT identifier, files FROM correction WHERE files IS NOT NULL");
        std::map<QString, Files> interrupted;
        for (bool isRow = query.ExecFirst(); isRow; isRow = query.Next())
            interrupted.emplace(query.GetText(0), ParseEntries(query.GetText(1).toUtf8().split('\0')));
        for (const auto& [identifier, files] : interrupted)
            Undo(identifier, files, connection, databaseFile);
    } catch (const Exception& error) {
        LogError(QStringLiteral("Correction"), error.Message());
    }
}

void TFileExchange::UndoBeforeReading(const QString& databaseFile)
{
    try {
        const bool isInterrupted =
            TSqlQuery(::GetConnection(databaseFile), "SELECT id FROM correction WHERE files IS NOT NULL")
                .ExecFirst();
        if (isInterrupted)
            TStoreAccess undoes(databaseFile);
    } catch (const EDataBaseError& error) {
        LogWarning(QStringLiteral("Correction"), error.Message()); // the images can be seen all the same
    }
}

// What can't be reached from here stays in the list, for others.
void TFileExchange::Undo(
    const QString& identifier, const Files& files, const IConnection& connection, const QString& databaseFile)
{
    std::map<QString, QString> folders; // as the other workstation names them, and their names here
    QByteArray rest;
    std::size_t left = 0;
    std::size_t count = 0;
    for (auto [stored, file] : files) {
        ShowLife(connection, ++count);
        if (!QFile::exists(file.Original())) {
            const auto [folder, isNew] = folders.try_emplace(file.folder);
            if (isNew)
                folder->second = FolderHere(stored, databaseFile);
            file.folder = folder->second;
        }
        if (file.folder.isEmpty() || !PutBack(file.folder + QFileInfo(stored).fileName(), file)) {
            rest += EntryOf(stored, file);
            ++left;
        }
    }
    if (left > 0 && left == files.size())
        return; // saves a write: this runs for each image that is stored
    TSqlQuery change(connection,
        rest.isEmpty() ? "DELETE FROM correction WHERE identifier = :identifier"
                       : "UPDATE correction SET files = :files WHERE identifier = :identifier");
    if (!rest.isEmpty())
        change.Bind("files", QString::fromUtf8(rest));
    change.Bind("identifier", identifier).Exec();
}

// Somebody who doesn't know of corrections may have deleted the file or put another one in its place.
bool TFileExchange::IsReplacedByOther(const QString& storedFile, const File& file)
{
    const State state = StateOf(storedFile);
    if (state == State())
        return !QFile::exists(file.Corrected()); // else the corrected file was about to take the place
    if (state == StateOf(file.Original()))
        return false; // two names of one file
    const QByteArray mark = MarkOf(storedFile);
    return !mark.isEmpty() && mark != file.mark;
}

bool TFileExchange::IsCommitted(const IConnection& connection) const
{
    TSqlQuery query(connection, "SELECT id FROM correction WHERE identifier = :identifier AND files IS NULL");
    return query.Bind("identifier", m_identifier).ExecFirst();
}

// Files that are replaced but not known to be committed are either the one or the other.
void TFileExchange::Settle()
{
    if (m_isReplaced && !m_isCommitted) {
        const TStoreAccess access(m_databaseFile); // granted only when a broken connection of ours has ended
        WasCommitted(access.GetConnection());
    }
    End();
}

void TFileExchange::End()
{
    for (const auto& [stored, file] : m_files)
        if (m_isCommitted)
            QFile::remove(file.Original());
        else
            Forget(file);
    Flush();
    // Without the row, a committed correction looks like one that failed: the files are forgotten first.
    m_list.resize(HeadOfList().size());
    if (m_isCommitted)
        TSqlQuery(GetConnection(m_databaseFile), "DELETE FROM correction WHERE identifier = :identifier")
            .Bind("identifier", m_identifier)
            .Exec();
    m_list.remove();
}

void TFileExchange::ReadList()
{
    QList<QByteArray> parts = m_list.readAll().split('\0');
    parts.removeLast(); // what follows the last separator: nothing, or half an entry
    if (parts.isEmpty())
        return;
    m_databaseFile = QString::fromUtf8(parts.takeFirst());
    m_files = ParseEntries(parts);
    m_isReplaced = true; // perhaps: the list doesn't tell
}

void TFileExchange::Recover(const QString& backupFolder)
{
    const QDir folder(backupFolder);
    for (const QString& name : folder.entryList({u'*' + kListExtension}, QDir::Files)) {
        TFileExchange left(folder.filePath(name));
        if (left.m_list.open(QFile::ReadWrite | QFile::Unbuffered) && left.Lock())
            left.ReadList();
        else
            left.m_list.close(); // its program is still working
    }
}
