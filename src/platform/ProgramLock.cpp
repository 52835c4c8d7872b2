#include "platform/ProgramLock.h"

#include <QDateTime>
#include <QFileInfo>

bool TryProgramLock(QLockFile& lock)
{
    constexpr int kLeastAge = 2; // in seconds; younger ones are being written
    // The second is there while the file of a dead holder is removed.
    for (const QString& name : {lock.fileName(), lock.fileName() + QStringLiteral(".rmlock")}) {
        const QFileInfo file(name);
        if (file.exists() && file.size() == 0
            && file.lastModified().secsTo(QDateTime::currentDateTime()) >= kLeastAge)
            QFile::remove(name);
    }
    lock.setStaleLockTime(0);
    return lock.tryLock(0);
}
