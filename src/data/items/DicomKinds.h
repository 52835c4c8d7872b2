// What kind of object a data set is.
#pragma once

#include <QString>

class IDataItem;
class TDataset;

// Whether the object isn't shown among images: a structured report, a key object selection, an encapsulated
// document or a video.
bool IsDocument(const TDataset& data);
bool IsReport(const TDataset& data);
bool IsVideo(const TDataset& data);
bool IsEncapsulatedDocument(const TDataset& data);
// Whether only other programs can use the object, as a presentation state or the contours of a radiotherapy
// plan. An image whose pixels were lost isn't meant: it still tells its size.
bool IsWithoutPicture(const TDataset& data);
// Goes by the class alone. A video by its class may be a film of frames, which is shown as an image.
bool MayBeDocument(const QString& sopClassUID);

// False for an MR image whose series description names it a localizer, by the keywords of the configuration.
bool IsNotLocalizerImage(IDataItem& item);
