/*
 * Provides two kinds of lock between programs: a QLockFile whose age never frees it, and a flock
 * on an open file that a started program can inherit. Both are tried without waiting.
 */
#include "platform/ProgramLock.h"

#include "platform/DataFolder.h"
#include "platform/NetworkAdapter.h"

#include <QDateTime>
#include <QFileInfo>
#include <QProcess>

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

bool TryProgramLock(QLockFile& lock)
{
    constexpr int kLeastAge = 2; // in seconds; a younger file may still be written
    // The second is there while the file of a dead holder is removed.
    for (const QString& name : {lock.fileName(), lock.fileName() + QStringLiteral(".rmlock")}) {
        const QFileInfo file(name);
        if (file.exists() && file.size() == 0
            && file.lastModified().secsTo(QDateTime::currentDateTime()) >= kLeastAge)
            QFile::remove(name);
    }
    // Zero turns off expiry by age, so a long-running holder keeps its lock.
    lock.setStaleLockTime(0);
    return lock.tryLock(0);
}

bool IsOurTurn(QLockFile& lock)
{
    // Only LockFailedError means that another holds it; other errors let the work go on.
    return lock.isLocked() || TryProgramLock(lock) || lock.error() != QLockFile::LockFailedError;
}

QString MachineLockFile(const QString& name)
{
    return DataPath(QStringLiteral("%1.%2.lock").arg(name, GetOwnerTexts().last()));
}

TLentLock::TLentLock(const QString& fileName)
    : m_fileName(fileName)
{
}

TLentLock::~TLentLock()
{
    if (m_file >= 0)
        close(m_file);
}

bool TLentLock::TryLock()
{
    constexpr mode_t kForAllUsers = 0666;
    if (m_file < 0)
        m_file = open(QFile::encodeName(m_fileName).constData(), O_RDWR | O_CREAT | O_CLOEXEC, kForAllUsers);
    // flock succeeds again on a descriptor that already holds the lock, so repeated calls are
    // harmless.
    return m_file < 0 || flock(m_file, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

void TLentLock::LendTo(QProcess& program) const
{
    // This runs in the child before the program starts, so only its copy of the descriptor loses
    // close-on-exec. Both copies share one lock.
    if (m_file >= 0)
        program.setChildProcessModifier([file = m_file] { fcntl(file, F_SETFD, 0); });
}
