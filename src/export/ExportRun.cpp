/*
 * Carries out one batch on a worker thread and keeps count of what became of it. The work calls Do
 * for its images. Do turns an exception into a named problem, and its answer tells the work
 * whether to go on. What escapes from the work itself ends up in Run, which signals the end either
 * way.
 */
#include "export/ExportRun.h"

#include "export/ExportTexts.h"
#include "foundation/services/Log.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "platform/Exception.h"

#include <cerrno>

namespace {

// Every message about a failed write has the words of the system in it.
bool TellsOfFullDisk(const QString& problem)
{
    return problem.contains(qt_error_string(ENOSPC)) || problem.contains(qt_error_string(EDQUOT));
}

}

TExportRun::TExportRun(QObject* parent)
    : QObject(parent)
    , m_thread(QStringLiteral("Export"),
          [this](const std::function<void()>& work, const std::stop_token&) { Run(work); })
{
}

void TExportRun::Start(int count, std::function<void()> work)
{
    // All is reset before the work is queued, since the thread may begin at once.
    m_isRunning = true;
    m_isCancelled = false;
    m_count = count;
    m_done = 0;
    m_written = 0;
    m_isDiskFull = false;
    m_failure.clear();
    m_problems.clear();
    m_notes.clear();
    m_thread.Enqueue(std::move(work));
}

void TExportRun::Run(const std::function<void()>& work)
{
    try {
        work();
    } catch (const std::exception& error) {
        m_failure = QString::fromUtf8(error.what());
        m_isDiskFull = TellsOfFullDisk(m_failure);
        LogError(QStringLiteral("Export"), m_failure);
    }
    m_isRunning = false;
    Q_EMIT Ended();
}

bool TExportRun::Do(const QString& name, const std::function<void()>& exportImage)
{
    if (m_isCancelled || m_isDiskFull)
        return false;
    try {
        exportImage();
        ++m_written;
    } catch (const std::exception& error) {
        const QString problem = QString::fromUtf8(error.what());
        m_problems << name + QStringLiteral(": ") + problem;
        m_isDiskFull = TellsOfFullDisk(problem);
        LogError(QStringLiteral("Export"), m_problems.back());
    }
    // Failed images count as done, too, so the progress moves on while m_written stays behind.
    Q_EMIT Progressed(++m_done);
    return !m_isCancelled && !m_isDiskFull;
}

QString TExportRun::DescribeProblems() const
{
    QStringList parts;
    if (!m_failure.isEmpty())
        parts << m_failure;
    if (m_isDiskFull)
        parts << Text(text::DiskIsFull);
    if (!m_problems.isEmpty()) {
        // After a cancel only the images that failed are counted. Otherwise those never reached
        // count as well: with 10 asked for, 6 written and the 7th stopped by a full disk, 4 are
        // missing.
        const int missing = m_isCancelled ? int(m_problems.size()) : m_count - m_written;
        parts << Text(text::ImagesNotExported).arg(missing).arg(m_count) + u'\n' + JoinFirst(m_problems);
    }
    if (!m_notes.isEmpty())
        parts << JoinFirst(m_notes);
    return parts.join(QStringLiteral("\n\n"));
}
