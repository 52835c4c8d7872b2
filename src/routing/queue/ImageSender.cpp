/*
 * Sends images to a DICOM node in up to three rounds: in the chosen form, then, for those refused
 * because of their transfer syntax, as stored, and at last in explicit little endian. Send runs
 * the rounds, SendAs cuts a round into parts, and SendPart prepares and sends one part. Images
 * refused for their syntax are handed back up to Send; other outcomes are noted in members or told
 * through onSent. A lost node or a stop ends the rounds.
 */
#include "routing/queue/ImageSender.h"

#include "foundation/dicom/TransferSyntax.h"
#include "foundation/texts/Texts.h"
#include "network/services/StoreImages.h"
#include "routing/RoutingTexts.h"
#include "routing/anonymous/Anonymizer.h"

#include <QFileInfo>

namespace {

constexpr qint64 kMostCopies = 128 << 20; // the size of all copies that wait on the disk for their turn

// How many of the images may be copied at once: at least one.
std::size_t CountOfPart(const OutgoingForm& form, std::span<const JobImage> images)
{
    if (form.IsAsStored())
        return images.size();
    qint64 size = 0;
    std::size_t count = 0;
    // The size is compared before the next image is added, so the last one may exceed the limit:
    // of three files of 100 MB, two are taken. The first is always taken, or SendAs would never
    // get on.
    while (count < images.size() && (count == 0 || size < kMostCopies))
        size += QFileInfo(images[count++].path).size();
    return count;
}

}

TImageSender::TImageSender(const DicomNode& node, const JobProtocol& protocol, const QString& anonymizerKey)
    : m_node(node)
    , m_form(FormOf(protocol, anonymizerKey))
{
}

void TImageSender::Send(std::span<const JobImage> images, const std::stop_token& stop)
{
    std::vector<JobImage> refused = SendAs(m_form, images, stop);
    const QString form = m_form.transferSyntax;
    for (const char* syntax : {"", syntax::ExplicitLittleEndian}) { // as stored, then without compression
        if (refused.empty() || m_isNodeLost || stop.stop_requested())
            return;
        if (form == QLatin1String(syntax))
            continue;
        // Only the syntax changes; whatever else the form asks for holds in the later rounds too.
        OutgoingForm other = m_form;
        other.transferSyntax = QLatin1String(syntax);
        // These images are tried once more, so it no longer matters why they were refused. Errors of the
        // others stay.
        const QString error = std::exchange(m_error, {});
        // Kept before the round, which may set m_hasFailed itself. The error of an earlier failure
        // is put back; without one, the error of this round stands.
        const bool hasFailed = m_hasFailed;
        refused = SendAs(other, std::exchange(refused, {}), stop);
        if (hasFailed)
            m_error = error;
    }
}

std::vector<JobImage> TImageSender::SendAs(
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

std::vector<JobImage> TImageSender::SendPart(
    const OutgoingForm& form, std::span<const JobImage> images, const std::stop_token& stop)
{
    TStoreImages list;
    list.node = m_node;
    std::vector<std::unique_ptr<TOutgoingCopy>> copies;
    std::vector<const JobImage*> listed;
    for (const JobImage& image : images) {
        if (stop.stop_requested())
            return {};
        try {
            // The list checks the files of images whose UIDs it is told.
            if (!form.IsAsStored() || image.sopClassUID.isEmpty() || image.transferSyntaxUID.isEmpty())
                CheckIdentity(image);
            if (form.IsAsStored()) {
                list.AddFile(image.path, image.sopClassUID, image.sopInstanceUID, image.transferSyntaxUID);
            } else {
                copies.push_back(std::make_unique<TOutgoingCopy>(image.path, FormFor(image, form)));
                list.AddFile(copies.back()->GetPath());
            }
            // AddFile may leave a file out without raising an error. If it does so with the second
            // of three, the count goes 1, 1, 2 and listed holds the first and third, so the index
            // in onOutcome still finds its image.
            if (list.GetCount() > int(listed.size()))
                listed.push_back(&image);
        } catch (const ENeverAnonymous&) {
            // Not counted as a failure: m_hasFailed stays as it is.
            m_leftOut.push_back(image);
        } catch (const std::exception&) {
            m_hasFailed = true;
            NoteFailure(image);
        }
    }

    std::vector<JobImage> inOtherSyntax;
    std::size_t tried = 0;
    list.onOutcome = [&](int index, StoreOutcome outcome, const QString& error) {
        ++tried;
        if (outcome == StoreOutcome::Stored) {
            onSent({listed[index], 1});
        } else if (outcome == StoreOutcome::SyntaxRefused) {
            inOtherSyntax.push_back(*listed[index]);
        } else if (outcome == StoreOutcome::Refused) {
            // The text of the first refusal stands for the later ones too.
            if (m_refused.empty())
                m_refusal = Text(text::StationRefusesImages).arg(error);
            m_refused.push_back(*listed[index]);
        } else {
            m_hasFailed = true;
            NoteError(error);
        }
    };
    try {
        list.SendAll([this](const QString&, int, int) { return mayLeave(); }, stop);
    } catch (const std::exception& error) {
        if (tried < listed.size() || !inOtherSyntax.empty()) // errors of single images are noted above
            NoteError(QString::fromUtf8(error.what()));
    }
    // With 10 images listed, 7 outcomes count as a lost node, and SendAs starts no further part.
    // After a stop the gap says nothing about the node.
    m_isNodeLost = tried < listed.size() && !stop.stop_requested();
    return inOtherSyntax;
}
