/*
 * Writes finished patient discs one after the other on a worker thread, then prints the password
 * sheet of encrypted ones. Start lists a job and queues it, Write takes it through Burn and
 * removes it from the list at the end. The worker changes the list and the status texts by calls
 * into the main thread, so they need no lock. A disc that isn't written has its password
 * withdrawn, whether the user ended it or an error did.
 */
#include "browser/discs/PatientCDBurnThread.h"

#include "browser/BrowserTexts.h"
#include "browser/discs/PasswordSheet.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"

namespace {

void Report(const QString& text, LogLevel level = LogLevel::Information)
{
    LogMessage({}, QStringLiteral("Patient CD"), text, level);
}

// Shows a message without waiting: the next disc is begun before the user has read it.
void Tell(const QString& text, MessageKind kind)
{
    RunInMainThread([=] { ShowMessage(text, kind, Text(text::PatientDisc)); });
}

// Prints the sheet with the password of an encrypted disc. When that fails, answers a text that tells the
// user the password.
QString PrintSheet(const PatientDisc& disc, const std::stop_token& stop)
{
    if (disc.password.isEmpty())
        return {};
    Report(QStringLiteral("Printing medium label..."));
    QString problem;
    try {
        const PasswordSheet sheet{disc.label, disc.patients.names,
            disc.patients.birthDate.isValid() ? DateToDisplayText(disc.patients.birthDate) : QString(),
            disc.password};
        // False means the user chose no printer. That ends like an error, with the password in the
        // message, but without a reason.
        if (PrintPasswordSheet(sheet, stop))
            return {};
    } catch (const Exception& error) {
        problem = error.Message();
        Report(problem, LogLevel::Error);
    }
    return QStringLiteral("\n\n") + Text(text::SheetNotPrinted).arg(disc.password) + u'\n' + problem;
}

// Tries again as long as the user wants: another disc may be in the drive the next time.
QString BurnUntilWritten(TImageBurner& burner, const QString& name, const std::stop_token& stop)
{
    for (;;)
        try {
            return burner.Burn();
        } catch (const EMediaWriter& error) {
            Report(QStringLiteral("Error occured while writing Medium: ") + error.Message(), LogLevel::Error);
            // A stopped job asks nothing more. EAbort tells Write that the user has ended it, so
            // no second error message follows. Errors other than EMediaWriter aren't tried again
            // and go straight to Write.
            if (stop.stop_requested()
                || !AskYesNo(Text(text::DiscNotWritten).arg(name) + u'\n' + error.Message()
                        + QStringLiteral("\n\n") + Text(text::TryAgain),
                    Answer::Yes))
                throw EAbort(error.Message());
        }
}

}

TPatientCDBurnThread& TPatientCDBurnThread::Instance()
{
    static TPatientCDBurnThread instance;
    return instance;
}

void TPatientCDBurnThread::Start(PatientDisc disc, const DiscSettings& settings)
{
    // Made with the first disc, and again if a disc is started after Stop.
    if (!m_worker)
        m_worker = std::make_unique<TWorker<std::shared_ptr<Job>>>(QStringLiteral("PatientDisc"),
            [this](const std::shared_ptr<Job>& job, const std::stop_token&) { Write(job); });
    const auto job = std::make_shared<Job>(Job{std::move(disc), settings, Text(text::DiscWaits)});
    m_jobs.push_back(job);
    m_worker->Enqueue(job);
    Q_EMIT Changed();
}

// Only asks the job to stop and shows that. The job leaves the list when the worker reaches its
// end in Write.
void TPatientCDBurnThread::Cancel(Job& job)
{
    job.stop.request_stop();
    job.status = Text(text::DiscIsCancelled);
    Q_EMIT Changed();
}

bool TPatientCDBurnThread::MayEnd() const
{
    return m_jobs.empty() || AskYesNo(Text(text::StopWritingDiscs));
}

// All jobs are told to stop before the waiting begins, so that none is burned after the current
// one gives way.
void TPatientCDBurnThread::Stop()
{
    for (const auto& job : m_jobs)
        job->stop.request_stop();
    // Discs that wait are still taken up, only to withdraw their passwords.
    while (m_worker && !m_worker->IsIdle()) {
        // The worker may itself be waiting for a call in the main thread. Without serving those
        // calls here, both would wait for each other forever.
        ServeSynchronizedCalls();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    m_worker.reset();
    m_jobs.clear();
}

void TPatientCDBurnThread::ShowStatus(const std::shared_ptr<Job>& job, const QString& status)
{
    RunInMainThread([=, this] {
        // Checked when the call runs and not when it is sent, so a status already on its way can't
        // replace the notice that the disc is cancelled.
        if (job->stop.stop_requested())
            return;
        job->status = status;
        Q_EMIT Changed();
    });
}

void TPatientCDBurnThread::Write(const std::shared_ptr<Job>& job)
{
    PatientDisc& disc = job->disc;
    const QString name = Text(text::DiscOfPatient).arg(disc.label, disc.patients.names);
    try {
        Burn(job, name);
    } catch (const EAbort&) { // the user has ended it himself
        WithdrawPassword(disc);
    } catch (const std::exception& error) {
        const QString reason = QString::fromUtf8(error.what());
        Report(QStringLiteral("Error occured while writing Medium: ") + reason, LogLevel::Error);
        WithdrawPassword(disc);
        Tell(Text(text::DiscNotWritten).arg(name) + u'\n' + reason, MessageKind::Error);
    }
    // For discs that failed; after a success Burn has let go of the folder already. The job itself
    // may live on in a button of the window, so the folder isn't left to its end.
    disc.folder.reset();
    RunInMainThread([=, this] {
        std::erase(m_jobs, job);
        Q_EMIT Changed();
    });
}

void TPatientCDBurnThread::Burn(const std::shared_ptr<Job>& job, const QString& name)
{
    PatientDisc& disc = job->disc;
    const std::stop_token stop = job->stop.get_token();
    QString image;
    {
        // The block ends the burner before the folder it works on is released. The folder must be
        // set, which Create checks before it starts a job.
        TImageBurner burner(job->settings, *disc.folder, disc.label, stop,
            [&] { ShowStatus(job, Text(text::OtherDiscIsWritten)); });
        ShowStatus(job, Text(text::DiscIsWritten));
        image = BurnUntilWritten(burner, name, stop);
    }
    disc.folder.reset(); // the user may take his time with the printer
    Report(QStringLiteral("The disc %1 was written.").arg(disc.label));
    ShowStatus(job, Text(text::SheetIsPrinted));
    // Without an image path the disc itself was written; otherwise the message also says where the
    // image lies.
    const QString result = image.isEmpty() ? Text(text::DiscWasWritten).arg(name)
                                           : Text(text::DiscImageWasWritten).arg(name) + u'\n' + image;
    // Printed after the writing, so a disc that fails gets no sheet. A sheet that fails adds the
    // password to this message and doesn't make the disc count as failed.
    Tell(result + PrintSheet(disc, stop), MessageKind::Information);
}
