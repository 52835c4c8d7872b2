/*
 * Brings a file into a folder under a temporary name, by a hard link or a copy, and gives it its
 * final name later. The constructor does the transfer, MoveTo or Replace the naming, and the
 * destructor deletes whatever m_path names unless Keep was called. The open handle follows the
 * file through renames, so its size can be read and its data flushed at any stage.
 */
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
    // Without an offset argument, each call goes on where the last one stopped, by up to 1 GiB. A
    // result of 0 means the end of the source.
    ssize_t copied = 0;
    do
        copied = sendfile(target.handle(), source.handle(), nullptr, 1 << 30);
    while (copied > 0);
    if (copied < 0)
        throw EDBStore(
            QStringLiteral("Can't copy the file %1: %2").arg(source.fileName(), qt_error_string(errno)));
}

// Gives the source a second name beside the new, empty target. Nothing where that can't be, or where other
// users of the folder couldn't read the file as they could a copy.
QString LinkBeside(const QFile& source, const QFile& target)
{
    struct stat from, to;
    if (fstat(source.handle(), &from) != 0 || fstat(target.handle(), &to) != 0)
        return {};
    const bool hasAccessList = fgetxattr(target.handle(), "system.posix_acl_access", nullptr, 0) > 0;
    // A hard link can't cross file systems, and it shares owner, group and mode with the source.
    // Only when these can be made equal to those of a new file does it pass for a copy.
    if (from.st_dev != to.st_dev || from.st_uid != to.st_uid || from.st_gid != to.st_gid || hasAccessList)
        return {};
    // Still begins with kUnfinished, so RemoveLeftovers finds it too.
    const QString link = target.fileName() + u'+';
    if (::link(QFile::encodeName(source.fileName()).constData(), QFile::encodeName(link).constData()) != 0)
        return {};
    if (fchmod(source.handle(), to.st_mode) == 0)
        return link;
    QFile::remove(link);
    return {};
}

}

// The folder must end in a slash, since names are appended to it as they are.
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
        const QString link = owner == FileOwner::Program ? LinkBeside(original, m_file) : QString();
        if (!link.isEmpty()) {
            // A rename over the empty file would make the file system write the image at once.
            m_file.remove();
            m_path = link;
            m_file.setFileName(link);
            if (!m_file.open(QFile::ReadWrite | QFile::ExistingOnly | QFile::Unbuffered))
                throw EDBStore(m_file.errorString());
        } else {
            Copy(original, m_file);
        }
    } catch (...) {
        // The destructor doesn't run when a constructor throws. By now m_file may name the link
        // instead of the first, empty file, and the one it names is removed.
        m_file.remove();
        throw;
    }
}

TStoredFile::~TStoredFile()
{
    // After MoveTo this is the final name: a file that was moved but not kept disappears as well.
    if (!m_keep)
        QFile::remove(m_path);
}

bool TStoredFile::MoveTo(const QString& name)
{
    const QString path = m_folder + name;
    if (path == m_path)
        return true;
    QDir().mkpath(QFileInfo(path).path());
    // QFile::rename refuses to overwrite, so an existing file stays untouched and the caller can
    // try another name.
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
    // Unlike QFile::rename, this replaces an existing file, and in one step: others find either
    // the old file or the new one.
    if (std::rename(QFile::encodeName(m_path).constData(), QFile::encodeName(path).constData()) != 0)
        throw EDBStore(QStringLiteral("Can't write the file %1: %2").arg(path, qt_error_string(errno)));
    m_path = path;
}

void TStoredFile::BeginFlush()
{
    // Offset and length 0 mean the whole file. This starts the writing without waiting and
    // promises nothing; only Flush reports a failure.
    sync_file_range(m_file.handle(), 0, 0, SYNC_FILE_RANGE_WRITE);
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
    // Looks in the folder itself, not below it. Files changed within the last day stay, since a
    // running program may still need them.
    for (const QFileInfo& file : files.entryInfoList({kUnfinished + u'*'}, QDir::Files))
        if (file.lastModified() < yesterday)
            QFile::remove(file.filePath());
}
