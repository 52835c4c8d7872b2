/*
 * Decides from the pixel description whether an image can be shown, without loading any pixels,
 * and makes the view for it. Exceptions raised while the view is built end here as a log entry and
 * a null result, so callers have to check what they get.
 */
#include "viewer/views/DicomViewFactory.h"

#include "foundation/services/Log.h"
#include "interfaces/DataItem.h"
#include "viewer/views/DicomViewItem.h"

namespace {

bool CanShow(const PixelDescription& pixels)
{
    if (pixels.bitsAllocated != 8 && pixels.bitsAllocated != 16)
        return false;
    const QString& photometric = pixels.photometricInterpretation;
    if (pixels.samplesPerPixel == 1)
        return pixels.bitsStored <= 16
            && QStringList{"PALETTE COLOR", "MONOCHROME1", "MONOCHROME2"}.contains(photometric);

    // Samples of 8 bits may lie in 16-bit words: 16 allocated with 8 stored passes for colour, 16
    // with 12 stored does not.
    const bool has8BitsIn16 = pixels.bitsAllocated == 16 && pixels.bitsStored == 8;
    return pixels.samplesPerPixel == 3
        && (has8BitsIn16 || (pixels.bitsAllocated == 8 && pixels.bitsStored <= pixels.bitsAllocated))
        && QStringList{"RGB", "HSV", "YBR_FULL", "YBR_FULL_422", "YBR_PARTIAL_422", "YBR_ICT", "YBR_RCT"}
               .contains(photometric);
}

}

int TDicomViewFactory::Accepts(const IDataItem& item) const
{
    const auto* image = dynamic_cast<const IImageItem*>(&item);
    return image && CanShow(image->GetPixelDescription()) ? 1 : 0;
}

std::shared_ptr<IViewItem> TDicomViewFactory::CreateViewItem(
    const std::shared_ptr<IDataItem>& item, int frame)
{
    try {
        return TDicomViewItem::Create(item, frame);
    } catch (const std::exception& error) {
        LogError(QStringLiteral("TDicomViewFactory"), QString::fromUtf8(error.what()));
        return nullptr;
    }
}
