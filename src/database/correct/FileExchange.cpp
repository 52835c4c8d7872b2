#include "database/correct/FileExchange.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"

#include <QCryptographicHash>
#include <QDir>

#include <set>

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
    m_list.write(databaseFile.toUtf8() + '\0');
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

bool TFileExchange::Lock()
{
    return ::flock(m_list.handle(), LOCK_EX | LOCK_NB) == 0;
}

void TFileExchange::Add(const QString& storedFile, const std::function<void(const QString& target)>& write)
{
    if (const auto before = m_files.find(storedFile); before != m_files.end())
        Forget(before->second);
    File& file = m_files[storedFile];
    file = {
        QFileInfo(storedFile).path() + u'/', NewDicomUID() + QStringLiteral(".~dcm"), StateOf(storedFile)};
    NoteInList(storedFile, file);

    const QString backup = m_backupFolder + file.name;
    if (!Link(storedFile, backup))
        if (QFile original(storedFile); !original.copy(backup))
            Fail(storedFile, original.errorString());
    try {
        write(file.Corrected());
    } catch (const Exception& error) {
        Fail(storedFile, error.Message());
    }
    file.mark = MarkOf(file.Corrected());
    NoteInList(storedFile, file);
}

void TFileExchange::NoteInList(const QString& storedFile, const File& file)
{
    const QByteArray entry = storedFile.toUtf8() + '\0' + file.name.toUtf8() + '\0' + file.mark + '\0';
    if (m_list.write(entry) != entry.size())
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
    return file != m_files.end() && file->second.state == StateOf(storedFile);
}

void TFileExchange::Flush() const
{
    std::set<QString> folders{m_backupFolder};
    for (const auto& [stored, file] : m_files)
        folders.insert(file.folder);
    FlushFolders(folders);
}

bool TFileExchange::WasCommitted(const IConnection& connection)
{
    if (!m_isReplaced)
        return false;
    m_isCommitted = IsCommitted(connection);
    if (!m_isCommitted && !PutBack())
        throw Exception(QStringLiteral("The files could not be put back."));
    return m_isCommitted;
}

void TFileExchange::Commit(
    const IConnection& connection, TSqlTransaction& transaction, const std::function<void()>& changeRows)
{
    try {
        Replace();
        TSqlQuery(connection, "INSERT INTO correction (identifier) VALUES (:identifier)")
            .Bind("identifier", m_identifier)
            .Exec();
        changeRows();
    } catch (...) {
        PutBack();
        throw;
    }
    try {
        transaction.Commit();
    } catch (const EDataBaseError& error) {
        if (!error.IsConnectionLost())
            PutBack();
        throw;
    }
    m_isCommitted = true;
}

void TFileExchange::Replace()
{
    m_isReplaced = true;
    for (const auto& [stored, file] : m_files)
        if (!(Link(stored, file.Original()) || Rename(stored, file.Original()))
            || !Rename(file.Corrected(), stored))
            Fail(stored, qt_error_string(errno));
}

// Also when only some were replaced. The corrected files get their own names back, for another try.
bool TFileExchange::PutBack()
{
    if (!m_isReplaced)
        return true;
    bool isComplete = true;
    for (const auto& [stored, file] : m_files) {
        const QString original = file.Original();
        if (!QFile::exists(original))
            continue;
        if (IsReplacedByOther(stored, file)) {
            QFile::remove(original);
            continue;
        }
        if (!QFile::exists(file.Corrected()))
            Link(stored, file.Corrected()) || Rename(stored, file.Corrected());
        if (!Rename(original, stored)) {
            isComplete = false;
            LogError(
                QStringLiteral("Correction"), QStringLiteral("%1: %2").arg(stored, qt_error_string(errno)));
            continue;
        }
        QFile::remove(original); // two names of one file stay two when one is renamed to the other
    }
    m_isReplaced = !isComplete;
    return isComplete;
}

// Before a killed program starts again, other workstations may correct the same file or delete it.
bool TFileExchange::IsReplacedByOther(const QString& storedFile, const File& file)
{
    const State state = StateOf(storedFile);
    if (state == State())
        return !QFile::exists(file.Corrected()); // else it was about to take the place
    if (state == StateOf(file.Original()))
        return false; // two names of one file
    const QByteArray mark = MarkOf(storedFile);
    return !mark.isEmpty() && mark != file.mark;
}

bool TFileExchange::IsCommitted(const IConnection& connection) const
{
    TSqlQuery query(connection, "SELECT id FROM correction WHERE identifier = :identifier");
    return query.Bind("identifier", m_identifier).ExecFirst();
}

// Files that are replaced but not known to be committed are either the one or the other.
void TFileExchange::Settle()
{
    if (m_isReplaced && !m_isCommitted) {
        const TStoreAccess access(m_databaseFile); // a broken connection of ours has ended by now
        WasCommitted(access.GetConnection());
    }
    End();
}

void TFileExchange::End()
{
    for (const auto& [stored, file] : m_files) {
        if (!m_isCommitted) {
            Forget(file);
            continue;
        }
        // The disk may have the rows, but not the new name, when the power failed.
        if (QFile::exists(file.Corrected()) && !Rename(file.Corrected(), stored))
            Fail(stored, qt_error_string(errno));
        QFile::remove(file.Original());
    }
    Flush();
    m_list.remove();
    if (m_isCommitted)
        TSqlQuery(GetConnection(m_databaseFile), "DELETE FROM correction WHERE identifier = :identifier")
            .Bind("identifier", m_identifier)
            .Exec();
}

void TFileExchange::ReadList()
{
    QList<QByteArray> parts = m_list.readAll().split('\0');
    parts.removeLast(); // what follows the last end, complete or not
    if (parts.isEmpty())
        return;
    m_databaseFile = QString::fromUtf8(parts.takeFirst());
    for (qsizetype i = 0; i + 2 < parts.size(); i += 3) {
        const QString stored = QString::fromUtf8(parts[i]);
        m_files.insert_or_assign(
            stored, File{QFileInfo(stored).path() + u'/', QString::fromUtf8(parts[i + 1]), {}, parts[i + 2]});
    }
    m_isReplaced = true; // perhaps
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
