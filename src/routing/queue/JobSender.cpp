#include "routing/queue/JobSender.h"

#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "network/services/StoreImages.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/queue/Compression.h"
#include "routing/queue/JobQueue.h"

#include <QFileInfo>

namespace {

using namespace std::chrono_literals;

const QString kSource = QStringLiteral("Send queue");

constexpr std::chrono::seconds kSavePause = 1s;
constexpr qint64 kMostCopies = 512 << 20; // bytes that wait on the disk for their turn
constexpr int kLongestPause = 60;         // minutes

// 1, 2, 4 ... minutes
int PauseAfter(int retries)
{
    return std::min(1 << std::clamp(retries - 1, 0, 6), kLongestPause);
}

// As many as may be copied at once, at least one.
std::size_t CountOfPart(const OutgoingForm& form, std::span<const JobImage> images)
{
    if (form.IsAsStored())
        return images.size();
    qint64 size = 0;
    std::size_t count = 0;
    while (count < images.size() && (count == 0 || size < kMostCopies))
        size += QFileInfo(images[count++].path).size();
    return count;
}

// Files of all databases have the same names: another patient's image may lie where this one was. The sender
// looks at those whose UIDs it is told.
void CheckIdentity(const JobImage& image, bool isSenderTold)
{
    if (isSenderTold || image.sopInstanceUID.isEmpty())
        return;
    TDicomObject header;
    header.LoadFromFile(image.path);
    if (header.Data().GetString(tag::SOPInstanceUID) != image.sopInstanceUID)
        throw EAbort(QStringLiteral("%1 holds another image.").arg(image.path));
}

QString Text(const char* number)
{
    return Translated(QLatin1String(number));
}

}

TJobSender::TJobSender(TSendJob job)
    : m_job(std::move(job))
{
}

void TJobSender::Run(std::stop_token stop)
{
    try {
        Result result = Result::Failed;
        try {
            result = Send(stop);
        } catch (const EAbort& error) {
            NoteError(error.Message());
        } catch (const Exception& error) { // of the database
            NoteError(error.Message());
            result = Result::TryAgain;
        }
        if (stop.stop_requested() && result != Result::Sent)
            PostponeJob(m_job, 0);
        else
            End(result);
    } catch (const Exception& error) {
        LogError(kSource, error.Message()); // the row is released at the next start
    }
}

// Images may have come while others were sent.
TJobSender::Result TJobSender::Send(const std::stop_token& stop)
{
    if (m_job.protocol.isEmail)
        throw EAbort(Text("#51100"));
    if (m_job.protocol.anonymize && m_job.uidKey.isEmpty()) {
        m_job.uidKey = NewAnonymizerKey();
        SaveJobProgress(m_job);
    }
    for (;;) {
        const JobImages found = FindJobImages(m_job);
        if (found.total == 0)
            throw EAbort(Text("#51101"));
        if (found.ids.empty())
            return Result::Sent;
        const Result result = SendImages(found, stop);
        if (result != Result::Sent || !m_job.fileName.isEmpty())
            return result;
    }
}

TJobSender::Result TJobSender::SendImages(const JobImages& found, const std::stop_token& stop)
{
    m_ids = found.ids;
    m_sent.clear();
    m_total = found.total;
    m_sentBefore = found.total - int(found.ids.size());

    const CompressionChoice& compression = CompressionOf(m_job.protocol.compression);
    OutgoingForm form{QLatin1String(compression.transferSyntax), compression.quality,
        m_job.protocol.anonymize ? m_job.uidKey : QString()};
    std::vector<JobImage> refused = SendAs(form, found.images, stop);
    // Every node takes this one.
    form.transferSyntax = QLatin1String(syntax::ImplicitLittleEndian);
    if (!refused.empty() && !stop.stop_requested()) {
        m_error.clear();
        refused = SendAs(form, refused, stop);
    }
    SaveProgress();

    if (found.missing + found.onDiscs > 0) {
        m_isHopeless = true;
        m_error = Text("#51102").arg(found.missing).arg(found.onDiscs).arg(found.total) + u' ' + m_error;
    }
    if (m_sent.size() == m_ids.size())
        return Result::Sent;
    NoteError(Text("#51103"));
    return m_isHopeless ? Result::Failed : Result::TryAgain;
}

std::vector<JobImage> TJobSender::SendAs(
    const OutgoingForm& form, std::span<const JobImage> images, const std::stop_token& stop)
{
    std::vector<JobImage> refused;
    while (!images.empty() && !m_isNodeLost && !stop.stop_requested()) {
        const std::size_t count = CountOfPart(form, images);
        const std::vector<JobImage> others = SendPart(form, images.first(count), stop);
        refused.insert(refused.end(), others.begin(), others.end());
        images = images.subspan(count);
    }
    return refused;
}

std::vector<JobImage> TJobSender::SendPart(
    const OutgoingForm& form, std::span<const JobImage> images, const std::stop_token& stop)
{
    TStoreImages list;
    list.node = {DicomserviceConfig().ServerAeTitle, m_job.aeTitle, m_job.host, std::uint16_t(m_job.port)};
    std::vector<std::unique_ptr<TOutgoingCopy>> copies;
    std::vector<const JobImage*> listed;
    for (const JobImage& image : images) {
        if (stop.stop_requested())
            return {};
        try {
            const bool isKnown = !image.sopClassUID.isEmpty() && !image.transferSyntaxUID.isEmpty();
            CheckIdentity(image, isKnown && form.IsAsStored());
            if (form.IsAsStored()) {
                list.AddFile(image.path, image.sopClassUID, image.sopInstanceUID, image.transferSyntaxUID);
            } else {
                copies.push_back(std::make_unique<TOutgoingCopy>(image.path, form));
                list.AddFile(copies.back()->GetPath());
            }
            if (list.GetCount() > int(listed.size()))
                listed.push_back(&image);
        } catch (const Exception& error) {
            m_isHopeless = true;
            NoteError(error.Message());
        }
    }

    std::vector<JobImage> refused;
    std::size_t tried = 0;
    list.onOutcome = [&](int index, StoreOutcome outcome) {
        ++tried;
        if (outcome == StoreOutcome::Stored)
            m_sent.insert(listed[index]->id);
        else if (outcome == StoreOutcome::SyntaxRefused)
            refused.push_back(*listed[index]);
        if (std::chrono::steady_clock::now() - m_saved > kSavePause)
            SaveProgress();
    };
    try {
        list.SendAll({}, stop);
    } catch (const EAbort& error) {
        NoteError(error.Message());
    }
    m_isNodeLost = tried < listed.size();
    return refused;
}

void TJobSender::NoteError(const QString& text)
{
    if (m_error.trimmed().isEmpty())
        m_error = text;
}

void TJobSender::SaveProgress()
{
    m_saved = std::chrono::steady_clock::now();
    NoteSent(m_job, m_ids, m_sent);
    m_job.message = Text("#51104").arg(m_sentBefore + m_sent.size()).arg(m_total);
    SaveJobProgress(m_job);
}

void TJobSender::End(Result result)
{
    if (result == Result::Sent) {
        m_job.message.clear();
        return FinishJob(m_job);
    }
    m_job.message = m_error.trimmed();
    LogWarning(kSource, QStringLiteral("%1: %2").arg(m_job.description, m_job.message));
    ++m_job.retries;
    if (result == Result::Failed || m_job.retries >= m_job.maxRetries)
        FailJob(m_job);
    else
        PostponeJob(m_job, PauseAfter(m_job.retries));
}
