/*
 * Sends lists of images to their stations from worker threads and shows each list as a row of the
 * window. A list enters m_jobs as Pending and becomes Sending when one of the kMostThreads places
 * is free. Then it either moves to the page of finished jobs or stays as Failed until the user
 * sends or deletes it. m_jobs, m_running and the rows belong to the main thread: a worker gets
 * copies of what it needs and hands its outcome to End through RunInMainThread, and End starts the
 * next list.
 */
#include "browser/queue/JobListForm.h"

#include "browser/BrowserTexts.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "network/services/StoreImages.h"
#include "platform/Exception.h"
#include "platform/MainThread.h"
#include "routing/queue/ImageSender.h"

#include <QPointer>

namespace {

// The texts stand in the order of the columns, which the captions of the model and the widths of
// the window follow too.
std::shared_ptr<const JobListRow> RowOf(
    int id, const TStoreImages& images, const QString& status, const QString& message)
{
    return std::make_shared<const JobListRow>(JobListRow{id,
        {status, images.node.calledAETitle, ToText(static_cast<JobPriority>(images.priority)),
            PersonNameToDisplayText(images.patientName), images.patientID, images.studyDate,
            TimeToDisplayText(images.creationTime.time()), QString::number(images.GetCount()), message}});
}

// Items and files are paired by position: the size of the vector before push_back is the index of
// the item, 0 for the first.
std::vector<JobImage> ImagesOf(const TStoreImages& list)
{
    std::vector<JobImage> images;
    for (const TStoreItem& item : list.Items())
        images.push_back({.path = list.GetFilePath(int(images.size())),
            .sopClassUID = list.SOPClasses()[item.sopClassIndex],
            .sopInstanceUID = item.sopInstanceUID,
            .transferSyntaxUID = list.TransferSyntaxes()[item.transferSyntaxIndex]});
    return images;
}

struct Outcome
{
    bool isSent = false;
    QString message = {}; // why it wasn't sent, or which images stayed here
};

// Judges the whole list by counts. Of 10 images, 7 sent and 2 left out make 9, so the list has
// failed; 7 sent and 3 left out count as sent, with a message; 10 left out is a failure, as
// nothing went.
Outcome SendList(const TStoreImages& list, const JobProtocol& protocol, const QString& anonymizerKey,
    const std::stop_token& stop)
{
    TImageSender sender(list.node, protocol, anonymizerKey);
    int sent = 0;
    sender.onSent = [&sent](std::span<const JobImage> images) { sent += int(images.size()); };
    sender.Send(ImagesOf(list), stop);
    const int leftOut = int(sender.GetLeftOut().size());
    if (sent + leftOut < list.GetCount()) {
        // An error goes before a refusal by the node; the general text is used when there is
        // neither, as after a stop.
        const QString& error = sender.GetError().isEmpty() ? sender.GetRefusal() : sender.GetError();
        return {false, error.isEmpty() ? Text(text::NotAllSent) : error};
    }
    if (leftOut == 0)
        return {true};
    return sent == 0 ? Outcome{false, Text(text::NothingToSendAnonymously)}
                     : Outcome{true, Text(text::LeftOutAsDocuments).arg(leftOut)};
}

}

TJobListForm::TJobListForm()
    : TJobWindow(Text(text::DiscImagesBeingSent))
{
    AddButton(text::SendNow, text::RestartJobsHint, [this] { SendSelected(); });
    AddButton(text::DeleteJob, text::DeleteJobsHint, [this] { DeleteSelected(); });
    AddButton(text::DeleteFailed, text::DeleteFailedHint, [this] { DeleteFailed(); });
    AddButton(text::ResumeFailed, text::ResumeFailedHint, [this] { ResumeFailed(); });
}

void TJobListForm::AddJob(
    std::unique_ptr<TStoreImages> images, const JobProtocol& protocol, const QString& anonymizerKey)
{
    if (!IsMainThread())
        throw Exception(QStringLiteral("Not implemented for Multithreading!"));
    show();
    raise();
    // Numbers start at 1, so that 0 can stand for no list in StartNextJob and FindNextJob.
    const int id = ++m_lastNumber;
    m_jobs.emplace(id, Job{std::move(images), protocol, anonymizerKey});
    ShowJob(id);
    StartNextJob();
}

// The user isn't asked about failed lists: he has been told of them.
bool TJobListForm::MayEnd() const
{
    QStringList nodes;
    for (const auto& [id, job] : m_jobs)
        if (job.status != JobStatus::Failed)
            nodes << job.images->node.calledAETitle;
    nodes.removeDuplicates();
    return nodes.isEmpty()
        || AskYesNo(Text(text::ImagesStillBeingSent).arg(nodes.join(QStringLiteral(", "))));
}

// With all places taken the list simply stays Pending; End calls this again when a place is free.
void TJobListForm::StartNextJob(int id)
{
    if (m_running >= kMostThreads)
        return;
    if (id == 0)
        id = FindNextJob();
    if (id != 0)
        Send(id);
}

// The map runs from the oldest number up and only a higher priority displaces the choice, so the
// oldest wins a tie: with priorities 0, 2 and 2 for lists 4, 5 and 6 it is 5. Returns 0 when none
// is waiting.
int TJobListForm::FindNextJob() const
{
    int next = 0;
    for (const auto& [id, job] : m_jobs)
        if (job.status == JobStatus::Pending
            && (next == 0 || job.images->priority > m_jobs.at(next).images->priority))
            next = id;
    return next;
}

void TJobListForm::Send(int id)
{
    Job& job = m_jobs.at(id);
    job.status = JobStatus::Sending;
    job.message.clear();
    ++m_running;
    ShowJob(id);
    // The thread shares ownership of the images and copies the rest, so it never reads m_jobs. The
    // form is looked at only back in the main thread, where it may be gone by then.
    m_threads.Start(QStringLiteral("Send"),
        [form = QPointer(this), id, images = job.images, protocol = job.protocol, key = job.anonymizerKey](
            std::stop_token stop) {
            const Outcome outcome = SendList(*images, protocol, key, stop);
            if (!stop.stop_requested())
                RunInMainThread([form, id, outcome] {
                    if (form)
                        form->End(id, outcome.isSent, outcome.message);
                });
        });
}

void TJobListForm::End(int id, bool isSent, const QString& message)
{
    // The list must still be in m_jobs here. That holds because the delete commands pass over
    // lists in the state Sending.
    --m_running;
    Job& job = m_jobs.at(id);
    if (isSent) {
        m_sent.Show({RowOf(id, *job.images, QStringLiteral("Sent"), message)});
        // New rows come at the top, so row kMostDone, the 51st, is the oldest.
        if (m_sent.rowCount() > kMostDone) {
            const int oldest = m_sent.GetRow(kMostDone).id;
            m_sent.RemoveIf([oldest](const JobListRow& row) { return row.id == oldest; });
        }
        // This destroys the entry that job refers to, so the row for the finished page is made
        // before.
        Remove([id](int other) { return other == id; });
    } else {
        job.status = JobStatus::Failed;
        job.message = message;
        ShowJob(id);
    }
    StartNextJob();
}

void TJobListForm::ShowJob(int id)
{
    const Job& job = m_jobs.at(id);
    m_waiting.Show({RowOf(id, *job.images, ToText(job.status), job.message)});
}

// The condition is asked in two passes, first for the rows and then for the lists, and must answer
// alike in both, or a row would be left without its list.
void TJobListForm::Remove(const std::function<bool(int id)>& condition)
{
    m_waiting.RemoveIf([&](const JobListRow& row) { return condition(row.id); });
    std::erase_if(m_jobs, [&](const auto& entry) { return condition(entry.first); });
}

std::vector<int> TJobListForm::GetIdleSelected() const
{
    std::vector<int> selected = GetSelected();
    std::erase_if(selected, [this](int id) { return m_jobs.at(id).status == JobStatus::Sending; });
    return selected;
}

// While four others run they wait for their turn.
void TJobListForm::SendSelected()
{
    // The selection comes from the last row to the first, so the oldest list gets the first free
    // place. A given id goes ahead of more urgent lists.
    for (const int id : GetIdleSelected()) {
        m_jobs.at(id).status = JobStatus::Pending;
        ShowJob(id);
        StartNextJob(id);
    }
}

void TJobListForm::DeleteSelected()
{
    // Taken before anything is removed, as the selection changes with the rows.
    const std::vector<int> selected = GetIdleSelected();
    Remove([&selected](int id) { return std::ranges::find(selected, id) != selected.end(); });
}

void TJobListForm::DeleteFailed()
{
    // The copy keeps the states at hand while Remove erases from m_jobs.
    const std::map<int, Job> jobs = m_jobs;
    Remove([&](int id) { return jobs.at(id).status == JobStatus::Failed; });
}

void TJobListForm::ResumeFailed()
{
    // Starting a list changes only values in the map, so the loop may go on over it.
    for (auto& [id, job] : m_jobs) {
        if (job.status != JobStatus::Failed)
            continue;
        job.status = JobStatus::Pending;
        ShowJob(id);
        StartNextJob();
    }
    StartNextJob();
}
