/*
 * Opens a file in its default program and deletes it after that program has ended. The program
 * runs detached, while an object owned by the application watches it through a process descriptor
 * and the event loop. If the program ends sooner than the given time, deletion waits until the
 * application quits.
 */
#include "foundation/files/AppWatchAndDeleteFileAfter.h"

#include "foundation/files/DefaultProgram.h"
#include "foundation/files/FileUtilities.h"

#include <QCoreApplication>
#include <QFile>
#include <QProcess>
#include <QSocketNotifier>

#include <sys/syscall.h>
#include <unistd.h>

bool TAppWatchAndDeleteFileAfter::Open(const QString& fileName, std::chrono::milliseconds tooSoon)
{
    if (!IsExistingFile(fileName) || IsExecutableContent(fileName))
        return false;
    const QStringList command = DefaultProgramFor(fileName);
    if (command.isEmpty())
        return false;
    // The mask only takes rights away: at most reading and writing by the owner remain when the
    // program starts.
    QFile::setPermissions(fileName, QFile::permissions(fileName) & (QFile::ReadOwner | QFile::WriteOwner));

    // The program is started on its own, so that it outlives the workstation.
    QProcess program;
    program.setProgram(command.first());
    program.setArguments(command.mid(1));
    program.setStandardOutputFile(QProcess::nullDevice());
    program.setStandardErrorFile(QProcess::nullDevice());
    qint64 id = 0;
    if (!program.startDetached(&id))
        return false;
    // Nobody keeps the pointer: the object deletes itself once the file is removed.
    new TAppWatchAndDeleteFileAfter(fileName, id, tooSoon);
    return true;
}

TAppWatchAndDeleteFileAfter::TAppWatchAndDeleteFileAfter(
    const QString& fileName, qint64 program, std::chrono::milliseconds tooSoon)
    : QObject(QCoreApplication::instance())
    , m_fileName(fileName)
    , m_tooSoon(tooSoon)
    , m_program(static_cast<int>(syscall(SYS_pidfd_open, static_cast<pid_t>(program), 0)))
{
    m_runTime.start();
    // Without a descriptor, for instance because the process is already gone, no end can be
    // reported, so it counts as ended now.
    if (m_program < 0) {
        ProgramEnded();
        return;
    }
    auto* end = new QSocketNotifier(m_program, QSocketNotifier::Read, this);
    connect(end, &QSocketNotifier::activated, this, [this, end] {
        // The descriptor stays readable after the end, so the notifier would keep firing while
        // deletion is put off.
        end->setEnabled(false);
        ProgramEnded();
    });
}

TAppWatchAndDeleteFileAfter::~TAppWatchAndDeleteFileAfter()
{
    if (m_program >= 0)
        close(m_program);
}

void TAppWatchAndDeleteFileAfter::ProgramEnded()
{
    if (std::chrono::milliseconds(m_runTime.elapsed()) < m_tooSoon)
        connect(qApp, &QCoreApplication::aboutToQuit, this, &TAppWatchAndDeleteFileAfter::DeleteFile);
    else
        DeleteFile();
}

void TAppWatchAndDeleteFileAfter::DeleteFile()
{
    QFile::remove(m_fileName);
    // Deferred, since this can run inside the signal of the notifier that the object owns.
    deleteLater();
}
