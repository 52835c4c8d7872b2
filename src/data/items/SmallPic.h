#pragma once

#include "interfaces/SmallPic.h"

#include <mutex>

// Width and height of all thumbnails in pixels.
int GetThumbnailSize();
void SetThumbnailSize(int size); // kept within 64 to 512

// The part of a data item that holds its thumbnail. Takes no memory while empty.
class TSmallPic : public ISmallPic
{
public:
    bool IsEmpty() const override;
    QImage GetBitmap() const override;
    void Assign(const QImage& picture) override;
    void Clear() override;
    void LoadFromJPEGFile(const QString& fileName) override;

private:
    mutable std::mutex m_mutex;
    QImage m_picture;
};

// A sheet with a folded corner and a coloured label, for files that have no picture of their own.
QImage PaintDocument(const QString& label, QRgb colour);
// The thumbnail of images that can't be shown.
QImage GetFailurePicture();
