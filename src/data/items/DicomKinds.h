// What kind of object a data set is.
#pragma once

#include <QString>

class IDataItem;
class TDataset;

// A structured report, a key object selection, an encapsulated document or a video: nothing that is shown
// among images.
bool IsDocument(const TDataset& data);
bool IsReport(const TDataset& data);
bool IsVideo(const TDataset& data);
bool IsEncapsulatedDocument(const TDataset& data);
// A presentation state, the contours of a radiotherapy plan and the like: for other programs. An image whose
// pixels were lost still tells its size.
bool IsWithoutPicture(const TDataset& data);
// By the class alone. Videos may also be films of frames.
bool MayBeDocument(const QString& sopClassUID);

// False for an MR image whose series description names it a localizer, by the keywords of the configuration.
bool IsNotLocalizerImage(IDataItem& item);
