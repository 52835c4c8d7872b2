/*
 * Keeps the window of the send queue up to date without reading the database in the main thread.
 * While the window is visible, a timer calls Refresh each second; it starts a thread that runs
 * Read, and the answer comes back to Show in the main thread. Members are touched only there:
 * threads work on copies and reach the form through a QPointer that is checked in the main thread.
 * m_isReading lets one reading run at a time, and ChangeSelected ends with a Refresh so that its
 * effect is soon seen.
 */
#include "browser/queue/ViewerSendQueueForm.h"

#include "browser/BrowserTexts.h"
#include "database/store/FoundImages.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "platform/MainThread.h"

#include <QLabel>
#include <QPointer>
#include <QWindow>

namespace {

using namespace std::chrono_literals;

// Made in the reading thread and then handed to the main thread; the row is constant, so both can
// share it. The cells go by their position.
std::shared_ptr<const JobListRow> RowOf(const TSendJob& job)
{
    return std::make_shared<const JobListRow>(JobListRow{job.id,
        {ToText(job.status), job.aeTitle, ToText(job.priority),
            job.protocol.Marks() + PersonNameToDisplayText(job.images.GetPatientName()),
            job.images.GetPatientID(), DateToDisplayText(job.studyDate.date()),
            DateToDisplayText(job.created.date()) + u' ' + TimeToDisplayText(job.created.time()),
            QString::number(job.instances), job.message}});
}

}

TViewerSendQueueForm::TViewerSendQueueForm()
    : TJobWindow(Text(text::SendQueueWindow))
{
    setWindowFlag(Qt::WindowStaysOnTopHint);
    AddButton(text::SendNow, text::RestartJobsHint, [this] { ChangeSelected(RestartJob); });
    AddButton(text::DeleteJob, text::DeleteJobsHint, [this] { ChangeSelected(DeleteJob); });
    m_timer.callOnTimeout(this, &TViewerSendQueueForm::Refresh);
}

// A window that waits for the user would open behind this one, which doesn't react then.
bool TViewerSendQueueForm::event(QEvent* event)
{
    // On top only while the window can be used: the flag goes when a modal window blocks this one
    // and comes back when it is released.
    const bool isFree = event->type() == QEvent::WindowUnblocked;
    if (isFree || event->type() == QEvent::WindowBlocked)
        windowHandle()->setFlag(Qt::WindowStaysOnTopHint, isFree);
    return TJobWindow::event(event);
}

void TViewerSendQueueForm::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    // Remembered until the first reading that succeeds, as the rows to select from come only with
    // that.
    m_isOpening = true;
    Refresh();
    m_timer.start(1s);
}

void TViewerSendQueueForm::Refresh()
{
    // A hidden window stops its own timer at the next turn; showEvent starts it again.
    if (!isVisible())
        return m_timer.stop();
    // A slow server may need longer than a second. Turns that come meanwhile do nothing, so that
    // threads don't pile up; Show clears the mark.
    if (std::exchange(m_isReading, true))
        return;
    const QString database = GetCurrentDatabase().file;
    // Ids count only within one database, so after a change the rows, the jobs and the highest id
    // all start anew.
    if (std::exchange(m_database, database) != database) {
        m_waiting.Clear();
        m_sent.Clear();
        m_jobs.clear();
        m_last = 0;
    }
    // Tells the reading what is known already: the highest id so far and the ids of the jobs that
    // waited last time, whose state may have changed.
    KnownJobs known{.last = m_last};
    for (const auto& [id, job] : m_jobs)
        known.waiting.push_back(id);
    m_threads.Start(
        QStringLiteral("QueueWindow"), [form = QPointer(this), database, known](std::stop_token stop) {
            // Shared, so that passing the answer on to the main thread doesn't copy its lists.
            const auto answer = std::make_shared<Answer>(Read(database, known));
            if (!stop.stop_requested())
                RunInMainThread([form, answer] {
                    if (form)
                        form->Show(*answer);
                });
        });
}

// Static, so that it can't touch the form from the thread. A failure goes into fault instead of
// leaving the thread as an exception.
TViewerSendQueueForm::Answer TViewerSendQueueForm::Read(const QString& database, const KnownJobs& known)
{
    Answer answer;
    answer.database = database;
    answer.last = known.last;
    try {
        for (TSendJob& job : LoadJobs(database, known)) {
            answer.last = std::max(answer.last, job.id);
            if (job.status == JobStatus::Finished) {
                answer.finished.push_back(RowOf(job));
            } else {
                // The row must be made first, as the next line moves the job away.
                answer.waiting.push_back(RowOf(job));
                answer.jobs.emplace(job.id, std::move(job));
            }
        }
    } catch (const Exception& error) {
        answer.fault = error.Message();
    }
    return answer;
}

void TViewerSendQueueForm::Show(Answer& answer)
{
    m_isReading = false;
    if (answer.database != m_database)
        return;
    // The same fault may come back each second; it is logged only when the text changes. An empty
    // fault clears the message after a reading that succeeds.
    if (m_message->text() != answer.fault) {
        m_message->setText(answer.fault);
        if (!answer.fault.isEmpty())
            LogError(QStringLiteral("Send queue"), answer.fault);
    }
    // After a failure the lists stay as they were, and the next reading asks from the same highest
    // id.
    if (!answer.fault.isEmpty())
        return;
    // Replaced before the rows are sorted out, since both conditions below look into it: a waiting
    // row goes when its job is no longer among those that wait.
    m_jobs = std::move(answer.jobs);
    m_last = answer.last;
    m_waiting.RemoveIf([this](const JobListRow& row) { return !m_jobs.contains(row.id); });
    // A job that was sent waits again when more images came for it.
    m_sent.RemoveIf([this](const JobListRow& row) { return m_jobs.contains(row.id); });
    m_waiting.Show(answer.waiting);
    m_sent.Show(answer.finished);
    // Later the user selects himself: "Delete" would take another job in place of one that has just gone.
    if (std::exchange(m_isOpening, false))
        SelectSomething();
}

void TViewerSendQueueForm::ChangeSelected(bool (*change)(const TSendJob& job))
{
    // Copies, because Show may replace m_jobs while the thread is at work. Jobs that are being
    // sent at the moment are left alone.
    std::vector<TSendJob> selected;
    for (const int id : GetSelected())
        if (const TSendJob& job = m_jobs.at(id); job.status != JobStatus::Sending)
            selected.push_back(job);
    m_threads.Start(
        QStringLiteral("QueueWindow"), [form = QPointer(this), change, selected](std::stop_token) {
            // The first failure ends the loop: the jobs before it are changed, those after it
            // aren't. The list is read again either way.
            try {
                for (const TSendJob& job : selected)
                    change(job);
            } catch (const Exception& error) {
                LogError(QStringLiteral("Send queue"), error.Message());
            }
            RunInMainThread([form] {
                if (form)
                    form->Refresh();
            });
        });
}
