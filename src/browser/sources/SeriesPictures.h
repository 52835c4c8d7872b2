// The pictures of a patient's series, as the thumbnail strip shows them.
#pragma once

#include <QImage>

#include <functional>
#include <memory>
#include <vector>

class TDataset;

struct SeriesPicture
{
    QString seriesUID;
    QString seriesDate; // as DICOM writes it
    QString seriesDescription;
    std::function<QImage()> load; // runs once, in a thread; null when there is no picture
    QString record = {};          // the source's own key, which also names a series without UID
};
using TJPEGList = std::vector<SeriesPicture>;

// The picture of an item of an Icon Image Sequence: plain pixels or a JPEG stream. Null when there is none.
QImage DecodeIcon(const TDataset& icon);

// The pictures of an answer's series; null when it has none. Only files below the folder are opened, and
// without a folder none.
std::shared_ptr<const TJPEGList> ReadSeriesPictures(const TDataset& answer, const QString& folder = {});
