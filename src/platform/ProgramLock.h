#pragma once

#include <QLockFile>

class QProcess;

// Takes a lock that its holder keeps for as long as it likes; only its end frees it. That holds for a program
// too that was killed while it took the lock: its file says nothing yet, and is removed after two seconds.
bool TryProgramLock(QLockFile& lock);
// Whether no other program holds the lock, for work that has to go on where none can be written, as on a full
// disk. Each call then tries again to take it.
bool IsOurTurn(QLockFile& lock);

// The file of a lock for work that each machine does for itself: several may share the data folder.
QString MachineLockFile(const QString& name);

// A lock for a program that is started from here. It lasts until both this object and that program have
// ended, so that a killed workstation doesn't free what its program still works on.
class TLentLock
{
public:
    explicit TLentLock(const QString& fileName);
    ~TLentLock();
    Q_DISABLE_COPY_MOVE(TLentLock)

    // Where nobody can write, or files can't be locked, nobody else is taken to hold it.
    bool TryLock();
    // To be called before the program is started.
    void LendTo(QProcess& program) const;

private:
    const QString m_fileName;
    int m_file = -1;
};
