#include "database/connection/Firebird.h"

#include "database/connection/DataBaseError.h"
#include "database/connection/EngineLocks.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "platform/DataFolder.h"
#include "platform/Drive.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QSqlDriver>
#include <QtEndian>

#include <ibase.h>

#include <dlfcn.h>
#include <fcntl.h>
#include <locale.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

namespace {

using Status = ISC_STATUS_ARRAY;

QString EngineFolder()
{
    return DataPath(QStringLiteral("firebird"));
}

QString LockFolder()
{
    return DataPath(kDatabaseFolder) + QStringLiteral("/Lock");
}

// The client library answers SIGTERM and SIGINT by closing its databases, and the program would live on. What
// was there before comes back. It also looks once how this system encodes file names: always in UTF-8, as Qt
// does.
void LoadClientLibrary()
{
    const int signals[] = {SIGTERM, SIGINT};
    struct sigaction actions[std::size(signals)];
    for (std::size_t i = 0; i < std::size(signals); ++i)
        sigaction(signals[i], nullptr, &actions[i]);
    const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    const locale_t usual = uselocale(utf8);

    isc_db_handle none = 0;
    Status status;
    // The first call of this kind makes the library set its signal handlers and look at the encoding.
    isc_attach_database(status, 0, "/", &none, 0, nullptr);

    uselocale(usual);
    if (utf8)
        freelocale(utf8);
    for (std::size_t i = 0; i < std::size(signals); ++i)
        sigaction(signals[i], &actions[i], nullptr);
}

// Databases of other programs may be in any character set. The engine takes the library with them only from
// its own folder, and not by a link.
void CopyCharacterSets()
{
    Dl_info client = {};
    if (dladdr(dlsym(RTLD_DEFAULT, "isc_attach_database"), &client) == 0)
        return;
    const QString folder = QFileInfo(QFile::decodeName(client.dli_fname)).canonicalPath();
    const QString target = EngineFolder() + QStringLiteral("/intl/libfbintl.so");
    for (const QFileInfo& version :
        QDir(folder + QStringLiteral("/firebird")).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const QFileInfo source(version.filePath() + QStringLiteral("/intl/libfbintl.so"));
        const QFileInfo copy(target);
        if (!source.exists()
            || (source.lastModified() == copy.lastModified() && source.size() == copy.size()))
            continue;
        // The engine does without it on a full disk. One that was cut off there would end the program.
        QFile::remove(target);
        QDir().mkpath(copy.path());
        if (QFile file(target); CopyFileOver(source.filePath(), target) && file.open(QFile::Append))
            file.setFileTime(source.lastModified(), QFile::FileModificationTime);
    }
}

void SetUpEngine()
{
    const QString settings = EngineFolder() + QStringLiteral("/firebird.conf");
    if (!QFile::exists(settings)) {
        QDir().mkpath(EngineFolder());
        if (!CopyFileOver(QStringLiteral(":/data/firebird/firebird.conf"), settings))
            LogWarning(QStringLiteral("Database"), QStringLiteral("Can't write the file %1.").arg(settings));
    }
    CopyCharacterSets();
    // Made here with the rights of its parent, so that all who may use the database folder share it.
    QDir().mkpath(LockFolder());
    qputenv("FIREBIRD", QFile::encodeName(QFileInfo(EngineFolder()).canonicalFilePath()));
    qputenv("FIREBIRD_LOCK", QFile::encodeName(LockFolder()));
    UseLocksThatOutliveTheirHolder();
    LoadClientLibrary();
    // The engine ends with the application, while its folders are surely there.
    qAddPostRoutine([] { fb_shutdown(0, fb_shutrsn_app_stopped); });
}

void RaiseOnError(const Status& status)
{
    if (status[0] != 1 || status[1] == 0)
        return;
    QStringList texts;
    const ISC_STATUS* rest = status;
    char text[512];
    while (fb_interpret(text, sizeof text, &rest))
        texts << QString::fromUtf8(text);
    throw EDataBaseError(texts.join(QStringLiteral(" - ")), isc_sqlcode(status));
}

// The list of connection parameters that the client library takes.
class Parameters
{
public:
    Parameters& Add(char name, const QByteArray& value)
    {
        m_bytes += name;
        m_bytes += static_cast<char>(value.size());
        m_bytes += value;
        return *this;
    }
    Parameters& Add(char name, int value)
    {
        const qint32 littleEndian = qToLittleEndian(value);
        return Add(name, QByteArray(reinterpret_cast<const char*>(&littleEndian), sizeof littleEndian));
    }
    short Size() const { return static_cast<short>(m_bytes.size()); }
    const char* Data() const { return m_bytes.constData(); }

private:
    QByteArray m_bytes = QByteArray(1, isc_dpb_version1);
};

// Anyone who can open the file may do all with it: the engine inside the program asks for no password.
Parameters FileParameters()
{
    return std::move(Parameters().Add(isc_dpb_user_name, "SYSDBA").Add(isc_dpb_lc_ctype, "UTF8"));
}

void Detach(isc_db_handle database)
{
    Status status;
    isc_detach_database(status, &database);
    RaiseOnError(status);
}

// Some properties of a database change by opening it with them.
void SetProperty(const QString& path, char property, bool value)
{
    PrepareFirebird();
    const DatabaseFileGuard guard(path);
    const QByteArray name = QFile::encodeName(path);
    const Parameters parameters = FileParameters().Add(property, QByteArray(1, value ? 1 : 0));
    isc_db_handle database = 0;
    Status status;
    isc_attach_database(status, static_cast<short>(name.size()), name.constData(), &database,
        parameters.Size(), parameters.Data());
    RaiseOnError(status);
    Detach(database);
}

}

void PrepareFirebird()
{
    static std::once_flag done;
    std::call_once(done, SetUpEngine);
}

void BalanceReserve()
{
    constexpr std::int64_t kReserve = 16 << 20;
    constexpr std::int64_t kPlenty = 16 * kReserve;
    const QString folder = DataPath(kDatabaseFolder);
    const std::int64_t free = FreeSpace(folder).value_or(kPlenty);
    QFile reserve(folder + QStringLiteral("/Reserve"));
    if (free < kReserve)
        reserve.remove();
    else if (free > kPlenty && !reserve.exists() && reserve.open(QFile::WriteOnly)
        && posix_fallocate(reserve.handle(), 0, kReserve) != 0)
        reserve.remove();
}

void CreateDatabaseFile(const QString& path)
{
    constexpr std::int64_t kRoom = 4 << 20;
    PrepareFirebird();
    if (FreeSpace(LockFolder()).value_or(kRoom) < kRoom)
        throw EDataBaseError(QStringLiteral("The disk is full. (\"%1\")").arg(DataPath(kDatabaseFolder)));
    const QByteArray name = QFile::encodeName(path);
    const Parameters parameters = FileParameters()
                                      .Add(isc_dpb_page_size, 16384)
                                      .Add(isc_dpb_sql_dialect, 3)
                                      .Add(isc_dpb_set_db_charset, "UTF8")
                                      .Add(isc_dpb_force_write, QByteArray(1, 0));
    isc_db_handle database = 0;
    Status status;
    isc_create_database(status, static_cast<short>(name.size()), name.constData(), &database,
        parameters.Size(), parameters.Data(), 0);
    RaiseOnError(status);
    Detach(database);
}

void FinishDatabaseFile(const QString& path)
{
    SetProperty(path, isc_dpb_force_write, true);
    QFile file(path);
    if (!file.open(QFile::ReadWrite) || fsync(file.handle()) != 0)
        throw EDataBaseError(QStringLiteral("The new database can't be written. (\"%1\")").arg(path));
}

void SetDatabaseReadOnly(const QString& path, bool readOnly)
{
    SetProperty(path, isc_dpb_set_db_readonly, readOnly);
}

namespace {

// The engine uses locks of another kind on the file. These are on bytes far behind its end.
constexpr off_t kStoreByte = off_t(1) << 61;
constexpr off_t kWaitingByte = kStoreByte - 1;
constexpr off_t kFolderBytes = kStoreByte + 1;

bool SetFileLock(int file, int command, short type, off_t start)
{
    struct flock lock = {};
    lock.l_type = type;
    lock.l_start = start;
    lock.l_len = 1;
    return fcntl(file, command, &lock) == 0;
}

bool IsLocked(int file, off_t start, off_t length)
{
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    lock.l_start = start;
    lock.l_len = length;
    return fcntl(file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

int OpenDatabaseFile(const QString& path)
{
    const QByteArray name = QFile::encodeName(path);
    const int file = open(name.constData(), O_RDWR | O_CLOEXEC);
    return file >= 0 ? file : open(name.constData(), O_RDONLY | O_CLOEXEC);
}

}

// Every connection holds a shared lock on the byte whose position stands for its lock folder. A lock on
// another byte there comes from a program with another folder.
DatabaseFileGuard::DatabaseFileGuard(const QString& path)
{
    BalanceReserve();
    m_file = OpenDatabaseFile(path);
    struct stat folder = {};
    if (m_file < 0 || stat(QFile::encodeName(LockFolder()).constData(), &folder) != 0)
        return; // the engine will tell what is wrong

    const off_t own =
        kFolderBytes + ((off_t(folder.st_dev & 0xFFFFF) << 40) | (folder.st_ino & 0xFFFFFFFFFF));
    SetFileLock(m_file, F_OFD_SETLK, F_RDLCK, own);
    if (IsLocked(m_file, kFolderBytes, own - kFolderBytes) || IsLocked(m_file, own + 1, 0)) {
        close(m_file);
        throw EDataBaseError(QStringLiteral("The database is open in a workstation with another data folder. "
                                            "Both can only share it through a database server. (\"%1\")")
                                 .arg(path));
    }
}

DatabaseFileGuard::~DatabaseFileGuard()
{
    if (m_file >= 0)
        close(m_file);
}

// Who waits says so by another lock. A program that stores one image after the other gives way then; else the
// others would never find the moment in between.
void DatabaseFileGuard::LockStore(std::chrono::steady_clock::time_point until)
{
    constexpr std::chrono::milliseconds kLook(1);
    if (IsLocked(m_file, kWaitingByte, 1))
        std::this_thread::sleep_for(3 * kLook);
    const auto take = [this] { return SetFileLock(m_file, F_OFD_SETLK, F_WRLCK, kStoreByte); };
    if (take())
        return;
    SetFileLock(m_file, F_OFD_SETLK, F_RDLCK, kWaitingByte);
    const auto end = qScopeGuard([this] { SetFileLock(m_file, F_OFD_SETLK, F_UNLCK, kWaitingByte); });
    while (!take()) {
        if (errno != EAGAIN && errno != EACCES)
            throw EDataBaseError(
                QStringLiteral("The database file can't be locked: ") + qt_error_string(errno));
        if (std::chrono::steady_clock::now() >= until)
            throw EStoreBusy();
        std::this_thread::sleep_for(kLook);
    }
}

void DatabaseFileGuard::UnlockStore()
{
    SetFileLock(m_file, F_OFD_SETLK, F_UNLCK, kStoreByte);
}

// A transaction that reserves a table for itself. Nobody writes to that table, and nothing is written here.
ServerStoreLock::ServerStoreLock(const QSqlDatabase& connection, std::chrono::steady_clock::time_point until)
{
    static const char kTable[] = "STORELOCK";
    const auto rest = std::chrono::ceil<std::chrono::seconds>(until - std::chrono::steady_clock::now());
    QByteArray parameters;
    for (const char c : {isc_tpb_version3, isc_tpb_write, isc_tpb_wait, isc_tpb_lock_timeout})
        parameters += c;
    parameters += 1; // the time limit that follows has one byte
    parameters += static_cast<char>(std::clamp<std::int64_t>(rest.count(), 1, 100));
    parameters += static_cast<char>(isc_tpb_lock_write);
    parameters += static_cast<char>(sizeof kTable - 1);
    parameters += kTable;
    parameters += static_cast<char>(isc_tpb_protected);

    auto* database = static_cast<isc_db_handle*>(connection.driver()->handle().data());
    isc_tr_handle transaction = 0;
    Status status;
    isc_start_transaction(status, &transaction, 1, database, static_cast<unsigned short>(parameters.size()),
        parameters.constData());
    if (status[1] == isc_lock_timeout)
        throw EStoreBusy();
    RaiseOnError(status);
    m_transaction = transaction;
}

ServerStoreLock::~ServerStoreLock()
{
    isc_tr_handle transaction = m_transaction;
    Status status;
    isc_rollback_transaction(status, &transaction);
}
