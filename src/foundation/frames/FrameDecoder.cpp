/*
 * Turns one stored frame into a block of pixels. DecodeFrame refuses numbers outside the object's
 * frames, then copies an uncompressed frame or hands a compressed one to the image factories. The
 * first factory that makes a picture is remembered, and later frames go to it alone. The mutex
 * guards just that remembered factory and isn't held while decoding, so threads that start
 * together may each search the factories.
 */
#include "foundation/frames/FrameDecoder.h"

#include "foundation/frames/RawFetch.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"

namespace {

std::shared_ptr<IImageItem> AskFactory(IDataItemFactory& factory, const ItemSource& source)
{
    try {
        return Supports<IImageItem>(factory.CreateItem(source));
    } catch (const std::exception&) {
        return nullptr; // the factory doesn't decode such streams
    }
}

}

TFrameDecoder::TFrameDecoder(const TDicomObject& object)
    : m_object(object)
{
}

TAcquisitionStatus TFrameDecoder::DecodeFrame(int frame, const IDataItem* owner, PixelBlockPtr& pixels)
{
    if (frame < 0 || frame >= std::ssize(m_object.GetFrames()))
        return TAcquisitionStatus::acqAccessFailure;
    return m_object.IsCompressed() ? DecompressFrame(frame, owner, pixels) : ReadFrame(frame, pixels);
}

TAcquisitionStatus TFrameDecoder::ReadFrame(int frame, PixelBlockPtr& pixels) const
{
    const std::uint64_t length = m_object.GetFrames()[frame].Length();
    const auto block = std::make_shared<TPixelBlock>(m_object.GetPixelDescription().StoredFrameSize(length));
    // The read has to bring whichever is less, the frame's stated length or the size of the block.
    // A frame shorter than its block therefore passes, while a read that stops early counts as a
    // failure.
    if (m_object.ReadFrameBytes(frame, block->Bytes()) < std::min<std::uint64_t>(length, block->Size()))
        return TAcquisitionStatus::acqAccessFailure;
    pixels = block;
    return TAcquisitionStatus::acqLoaded;
}

TAcquisitionStatus TFrameDecoder::DecompressFrame(int frame, const IDataItem* owner, PixelBlockPtr& pixels)
{
    ItemSource source;
    source.fileName = m_object.GetFileName();
    source.ranges = m_object.GetFrames()[frame].ranges;
    source.bytes = m_object.ReadFrameBytes(frame);
    source.owner = owner;
    source.expected = &m_object.GetPixelDescription();
    if (source.bytes.isEmpty())
        return TAcquisitionStatus::acqAccessFailure;

    // The copy keeps the factory alive and the same for this whole call, even if another thread
    // stores a different one meanwhile. Once there is one, the others aren't asked again, even
    // when it fails.
    const std::shared_ptr<IDataItemFactory> last = GetFactory();
    const std::shared_ptr<IImageItem> picture = last ? AskFactory(*last, source) : AskAllFactories(source);
    if (!picture && !last) {
        const QString reason = WhyNotShown(m_object.GetPixelDescription());
        LogError("DICOM",
            source.fileName + ": "
                + (reason.isEmpty()
                        ? "nothing decodes frames of transfer syntax " + m_object.GetTransferSyntax()
                        : reason));
    }
    // A factory that has worked before points to a bad frame; without one, no codec was found at
    // all.
    if (!picture)
        return last ? TAcquisitionStatus::acqCodecFailure : TAcquisitionStatus::acqCodecNotAvailableFailure;
    picture->LoadBuffer(0);
    const ConstPixelBlockPtr decoded = picture->AcquireBuffer(0);
    // A larger block passes, but a smaller one would let readers of the frame run past its end.
    if (!decoded || static_cast<std::int64_t>(decoded->Size()) < source.expected->FrameSize()) {
        LogError("DICOM", source.fileName + ": a frame doesn't decode to the size that its header says");
        return TAcquisitionStatus::acqCodecFailure;
    }
    pixels = std::const_pointer_cast<TPixelBlock>(decoded); // the picture goes, so the block is ours
    return TAcquisitionStatus::acqLoaded;
}

std::shared_ptr<IImageItem> TFrameDecoder::AskAllFactories(const ItemSource& source)
{
    for (const auto& factory : TPluginServices::Instance().All<IDataItemFactory>()) {
        auto picture = factory->IsImageFactory() ? AskFactory(*factory, source) : nullptr;
        if (!picture)
            continue;
        const std::lock_guard lock(m_mutex);
        m_factory = factory;
        return picture;
    }
    return nullptr;
}

std::shared_ptr<IDataItemFactory> TFrameDecoder::GetFactory() const
{
    const std::lock_guard lock(m_mutex);
    return m_factory;
}
