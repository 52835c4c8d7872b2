// The frames of a DICOM object as pixels in memory.
#pragma once

#include "foundation/dicom/DicomObject.h"
#include "interfaces/DataItem.h"

#include <mutex>

// Uncompressed frames are read as they are stored, compressed ones are decoded by the registered image
// factories. Several threads may decode frames at once.
class TFrameDecoder
{
public:
    // The object stays with the caller, who reads it before.
    explicit TFrameDecoder(const TDicomObject& object);

    // The pixels are laid out as the object says. Of a frame that was cut off with its file, the missing part
    // is zero. Owner is the item that the object belongs to.
    TAcquisitionStatus DecodeFrame(int frame, const IDataItem* owner, PixelBlockPtr& pixels);

private:
    TAcquisitionStatus ReadFrame(int frame, PixelBlockPtr& pixels) const;
    TAcquisitionStatus DecompressFrame(int frame, const IDataItem* owner, PixelBlockPtr& pixels);
    std::shared_ptr<IImageItem> AskAllFactories(const ItemSource& source);
    std::shared_ptr<IDataItemFactory> GetFactory() const;

    const TDicomObject& m_object;
    mutable std::mutex m_mutex;
    std::shared_ptr<IDataItemFactory> m_factory; // made the first picture, and makes all others
};
