#include "database/store/StoredFile.h"

#include "interfaces/DataBase.h"

#include <QDateTime>
#include <QDir>
#include <QUuid>

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {

const QLatin1String kUnfinished("Unfinished-");

// Within the kernel: an image passes through no memory of the program.
void Copy(const QFile& source, const QFile& target)
{
    ssize_t copied = 0;
    do
        copied = sendfile(target.handle(), source.handle(), nullptr, 1 << 30);
    while (copied > 0);
    if (copied < 0)
        throw EDBStore(
            QStringLiteral("Can't copy the file %1: %2").arg(source.fileName(), qt_error_string(errno)));
}

// Puts the source itself in place of the new, empty target. False where that can't be, or where other users
// of the folder couldn't read the file as they could a copy.
bool LinkInPlace(const QFile& source, const QFile& target)
{
    struct stat from, to;
    if (fstat(source.handle(), &from) != 0 || fstat(target.handle(), &to) != 0)
        return false;
    const bool hasAccessList = fgetxattr(target.handle(), "system.posix_acl_access", nullptr, 0) > 0;
    if (from.st_dev != to.st_dev || from.st_uid != to.st_uid || from.st_gid != to.st_gid || hasAccessList)
        return false;
    const QByteArray path = QFile::encodeName(target.fileName());
    const QByteArray link = path + '+';
    if (::link(QFile::encodeName(source.fileName()).constData(), link.constData()) != 0)
        return false;
    if (fchmod(source.handle(), to.st_mode) == 0 && std::rename(link.constData(), path.constData()) == 0)
        return true;
    unlink(link.constData());
    return false;
}

}

TStoredFile::TStoredFile(const QString& source, const QString& folder, FileOwner owner)
    : m_folder(folder)
    , m_path(folder + kUnfinished + QUuid::createUuid().toString(QUuid::Id128))
    , m_file(m_path)
{
    QFile original(source);
    if (!original.open(QFile::ReadOnly | QFile::Unbuffered))
        throw EDBStore(original.errorString());
    QDir().mkpath(folder);
    if (!m_file.open(QFile::ReadWrite | QFile::NewOnly | QFile::Unbuffered))
        throw EDBStore(m_file.errorString());
    try {
        if (owner == FileOwner::Program && LinkInPlace(original, m_file)) {
            m_file.close();
            if (!m_file.open(QFile::ReadWrite | QFile::ExistingOnly | QFile::Unbuffered))
                throw EDBStore(m_file.errorString());
        } else {
            Copy(original, m_file);
        }
    } catch (...) {
        m_file.remove();
        throw;
    }
    // The disk starts while the database works. Flush has less to wait for.
    sync_file_range(m_file.handle(), 0, 0, SYNC_FILE_RANGE_WRITE);
}

TStoredFile::~TStoredFile()
{
    if (!m_keep)
        QFile::remove(m_path);
}

bool TStoredFile::MoveTo(const QString& name)
{
    const QString path = m_folder + name;
    if (path == m_path)
        return true;
    QDir().mkpath(QFileInfo(path).path());
    if (!QFile::rename(m_path, path)) {
        if (QFile::exists(path))
            return false;
        throw EDBStore(QStringLiteral("Can't write the file %1.").arg(path));
    }
    m_path = path;
    return true;
}

void TStoredFile::Replace(const QString& name)
{
    const QString path = m_folder + name;
    QDir().mkpath(QFileInfo(path).path());
    if (std::rename(QFile::encodeName(m_path).constData(), QFile::encodeName(path).constData()) != 0)
        throw EDBStore(QStringLiteral("Can't write the file %1: %2").arg(path, qt_error_string(errno)));
    m_path = path;
}

void TStoredFile::Flush()
{
    if (fsync(m_file.handle()) != 0)
        throw EDBStore(QStringLiteral("Can't write the file %1.").arg(m_path));
}

void TStoredFile::RemoveLeftovers(const QString& folder)
{
    const QDateTime yesterday = QDateTime::currentDateTime().addDays(-1);
    const QDir files(folder);
    for (const QFileInfo& file : files.entryInfoList({kUnfinished + u'*'}, QDir::Files))
        if (file.lastModified() < yesterday)
            QFile::remove(file.filePath());
}
