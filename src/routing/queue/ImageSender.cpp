#include "routing/queue/ImageSender.h"

#include "foundation/dicom/DicomObject.h"
#include "network/services/StoreImages.h"
#include "routing/queue/Compression.h"

#include <QFileInfo>

namespace {

constexpr qint64 kMostCopies = 128 << 20; // bytes that wait on the disk for their turn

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

}

TImageSender::TImageSender(const DicomNode& node, const JobProtocol& protocol, const QString& anonymizerKey)
    : m_node(node)
{
    const CompressionChoice& compression = CompressionOf(protocol.compression);
    m_form = {QLatin1String(compression.transferSyntax), compression.quality, anonymizerKey};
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
        OutgoingForm other = m_form;
        other.transferSyntax = QLatin1String(syntax);
        // That they were refused no longer matters; why others failed does.
        const QString error = std::exchange(m_error, {});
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
            m_hasFailed = true;
            // A stored one that is gone was moved or deleted meanwhile: the next try looks for it.
            m_isHopeless |= image.id == 0 || QFileInfo::exists(image.path);
            NoteError(error.Message());
        }
    }

    std::vector<JobImage> refused;
    std::size_t tried = 0;
    list.onOutcome = [&](int index, StoreOutcome outcome) {
        ++tried;
        if (outcome == StoreOutcome::Stored)
            onSent(*listed[index]);
        else if (outcome == StoreOutcome::SyntaxRefused)
            refused.push_back(*listed[index]);
        else
            m_hasFailed = true;
    };
    try {
        list.SendAll({}, stop);
    } catch (const Exception& error) {
        NoteError(error.Message());
    }
    m_isNodeLost = tried < listed.size();
    return refused;
}

void TImageSender::NoteError(const QString& text)
{
    if (m_error.isEmpty())
        m_error = text;
}
