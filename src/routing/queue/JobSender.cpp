#include "routing/queue/JobSender.h"

#include "database/correct/HeaderCorrection.h"
#include "database/store/SendJobs.h"
#include "foundation/services/Log.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "routing/Patience.h"
#include "routing/Pause.h"
#include "routing/RoutingTexts.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/mail/MailSender.h"
#include "routing/queue/ImageSender.h"
#include "routing/queue/JobQueue.h"
#include "routing/queue/StationProtocol.h"

namespace {

using namespace std::chrono_literals;

const QString kSource = QStringLiteral("Send queue");

constexpr std::chrono::seconds kSavePause = 1s;
constexpr std::chrono::seconds kDatabasePause = 10s;
const int kTriesOfLostNode = TriesWithin(kPatience);

std::unique_ptr<TSender> MakeSender(const TSendJob& job)
{
    if (job.protocol.isEmail)
        return std::make_unique<TMailSender>(FindMailStation(job), job.protocol, job.uidKey);
    return std::make_unique<TImageSender>(
        DicomNode{DicomserviceConfig().ServerAeTitle, job.aeTitle, job.host, std::uint16_t(job.port)},
        job.protocol, job.uidKey);
}

bool WasCorrected(const JobImage& image)
{
    try {
        TDicomObject header;
        header.LoadFromFile(image.path);
        return HasOtherPatientNow(header.Data());
    } catch (const std::exception&) {
        return false; // why the file can't be read was told by the sender
    }
}

}

TJobSender::TJobSender(TSendJob job)
    : m_job(std::move(job))
{
}

bool TJobSender::Run(std::stop_token stop)
{
    Result result = Result::Failed;
    try {
        result = Send(stop);
        if (result == Result::Sent && CountSent() == 0 && !m_leftOut.empty()) {
            result = Result::Failed;
            m_error = Text(text::NothingToSendAnonymously);
        }
        m_refusal = TellRefused();
    } catch (const EAbort& error) {
        m_error = error.Message();
    } catch (const std::exception& error) { // the database may answer the next time, or memory suffice
        m_error = QString::fromUtf8(error.what());
        result = Result::TryAgain;
    }
    const bool isStopped = stop.stop_requested();
    const int retries = m_job.retries;
    const std::function<bool()> write = Conclude(result, isStopped);
    // A job that stays "Sending" could neither be restarted nor deleted. The next start would release it.
    for (bool isWritten = false; !isWritten;) {
        try {
            if (!write()) {
                m_job.retries = retries; // images that came or were corrected meanwhile cost no try
                ReleaseJob(m_job);
            } else if (result != Result::Sent && !isStopped) {
                LogWarning(kSource, QStringLiteral("%1: %2").arg(m_job.description, m_job.message));
            }
            isWritten = true;
        } catch (const std::exception& error) {
            LogError(kSource, QString::fromUtf8(error.what()));
            Pause(stop, kDatabasePause);
            isWritten = stop.stop_requested();
        }
    }
    return !m_isNodeLost;
}

// Looks for images again after each try, since further ones may have come meanwhile. When the study was
// deleted after its last image had left, nothing is missing.
TJobSender::Result TJobSender::Send(const std::stop_token& stop)
{
    if (m_job.protocol.anonymize && m_job.uidKey.isEmpty()) {
        m_job.uidKey = NewAnonymizerKey();
        SaveJobProgress(m_job);
    }
    std::optional<int> lastTried;
    for (;;) {
        m_corrections = CorrectedSendJobs();
        const JobImages found = FindJobImages(m_job);
        if (m_job.fileName.isEmpty())
            m_job.instances = found.total; // the list of jobs tells how many there are now
        if (!HasAllImages(m_job))          // new images may have letters that nobody has seen
            return Result::TryAgain;
        if (found.total == 0 && !lastTried)
            throw EAbort(Text(text::ImagesGone));
        if (std::ranges::includes(m_leftOut, found.ids))
            return Result::Sent;
        if (found.ids.back() == lastTried)
            return Result::Failed;
        lastTried = found.ids.back();
        const Result result = SendImages(found, stop);
        if (result == Result::TryAgain || !m_job.fileName.isEmpty())
            return result;
    }
}

TJobSender::Result TJobSender::SendImages(const JobImages& found, const std::stop_token& stop)
{
    m_ids = found.ids;
    m_sent.clear();
    m_total = found.total;
    m_sentBefore = found.total - int(found.ids.size());

    const std::unique_ptr<TSender> sender = MakeSender(m_job);
    std::stop_source end;
    const std::stop_callback endWithAll(stop, [&end] { end.request_stop(); });
    sender->onSent = [this, &end](std::span<const JobImage> images) {
        for (const JobImage& image : images)
            m_sent.insert(image.id);
        // Each mail is noted at once, so that none goes twice after a kill.
        const bool isToSave =
            m_job.protocol.isEmail || std::chrono::steady_clock::now() - m_saved > kSavePause;
        if (isToSave && !SaveProgress())
            end.request_stop();
    };
    sender->mayLeave = [this, &end] {
        // Other programs correct images, too. A mail takes so long that each one is worth the question.
        const int corrections = CorrectedSendJobs();
        const bool isToAsk =
            std::exchange(m_corrections, corrections) != corrections || m_job.protocol.isEmail;
        if (isToAsk && !IsInForce())
            end.request_stop();
        return !end.stop_requested();
    };
    sender->Send(found.images, end.get_token());
    NoteProgress(); // it is written into the row when the try ends
    NoteRefused(*sender);
    m_leftOut.clear();
    for (const JobImage& image : sender->GetLeftOut())
        m_leftOut.insert(image.id);
    if (m_sent.size() + m_leftOut.size() == m_ids.size())
        return Result::Sent;

    m_error = sender->GetError();
    m_isNodeLost = sender->IsNodeLost();
    m_isOutOfReach = m_isNodeLost || found.mayComeBack;
    if (m_isNodeLost)
        return Result::TryAgain;
    const int absent = found.missing + found.onDiscs;
    if (absent > 0) {
        const QString counts =
            Text(text::ImagesMissing).arg(found.missing).arg(found.onDiscs).arg(found.total);
        m_error = QStringLiteral("%1 %2 %3").arg(counts, found.whichMissing, m_error).simplified();
    }
    if (found.mayComeBack)
        return Result::TryAgain;
    const auto isRefused = [this](int id) { return m_job.refused.ids.contains(id); };
    const auto refused = std::ranges::count_if(m_ids, isRefused);
    if (int(m_sent.size() + m_leftOut.size() + refused) + absent + sender->CountHopeless()
        >= int(m_ids.size()))
        return Result::Failed;
    const auto failed = std::ranges::find_if(found.images,
        [&](const JobImage& image) { return !m_sent.contains(image.id) && !isRefused(image.id); });
    if (failed != found.images.end())
        m_error = Explain(m_error, *failed);
    return Result::TryAgain;
}

QString TJobSender::Explain(const QString& error, const JobImage& image) const
{
    return !m_job.protocol.anonymize && WasCorrected(image)
        ? Text(text::StationKnowsEarlierName) + u' ' + error
        : error;
}

void TJobSender::NoteRefused(const TSender& sender)
{
    if (sender.GetRefused().empty())
        return;
    if (m_job.refused.ids.empty())
        m_job.refused = {
            .reason = Explain(sender.GetRefusal(), sender.GetRefused()[0]), .station = SettingsNow(m_job)};
    for (const JobImage& image : sender.GetRefused())
        m_job.refused.ids.insert(image.id);
}

QString TJobSender::TellRefused() const
{
    if (m_job.refused.ids.empty())
        return {};
    const QStringList images = FindJobImages(m_job).refused;
    return images.empty() ? QString()
                          : QStringLiteral("%1 (%2)").arg(
                              m_job.refused.reason, JoinFirst(images).replace(u'\n', QStringLiteral("; ")));
}

void TJobSender::NoteProgress()
{
    NoteSent(m_job, m_ids, m_sent);
    m_job.message = Text(text::ImagesSent).arg(CountSent()).arg(m_total);
}

bool TJobSender::SaveProgress()
{
    m_saved = std::chrono::steady_clock::now();
    NoteProgress();
    try {
        return SaveJobProgress(m_job);
    } catch (const std::exception& error) {
        LogWarning(kSource, QString::fromUtf8(error.what()));
        return true; // the next time will tell whether the images were corrected
    }
}

bool TJobSender::IsInForce() const
{
    try {
        return IsStillTaken(m_job);
    } catch (const std::exception& error) {
        LogWarning(kSource, QString::fromUtf8(error.what()));
        return true; // the end of the try will tell whether the images were corrected
    }
}

std::function<bool()> TJobSender::Conclude(Result result, bool isStopped)
{
    if (result == Result::Sent) {
        m_job.message = m_leftOut.empty() ? QString() : Text(text::LeftOutAsDocuments).arg(m_leftOut.size());
        return [this] { return FinishJob(m_job); };
    }
    if (isStopped)
        return [this] { return PostponeJob(m_job, 0); };
    // While the node or the disk was away, the job may have had more tries than it is allowed. They are
    // counted anew when both are back.
    m_job.retries = m_isOutOfReach || m_job.retries < m_job.maxRetries ? m_job.retries + 1 : 1;
    const int mostRetries = m_isOutOfReach ? std::max(m_job.maxRetries, kTriesOfLostNode) : m_job.maxRetries;
    const bool isOver = result == Result::Failed || m_job.retries >= mostRetries;
    const int sent = CountSent();
    QStringList message{sent > 0 ? Text(text::ImagesSent).arg(sent).arg(m_total) + u'.' : QString(),
        m_error.trimmed(), isOver ? m_refusal : QString()};
    message.removeAll(QString());
    m_job.message = message.join(u' ');
    if (isOver)
        return [this] { return FailJob(m_job); };
    return [this] { return PostponeJob(m_job, PauseAfter(m_job.retries)); };
}
