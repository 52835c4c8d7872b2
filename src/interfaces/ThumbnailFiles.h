// Who makes the thumbnails that are stored with each series.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <QString>

// Under this name the picture of a thumbnail has the Series Instance UID among its texts. Those of older
// versions have none.
inline constexpr QLatin1String kThumbnailSeries("Series");

class IThumbnailFiles : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{5C2F7B1E-60A4-4D0B-8A53-92D1E7C4B360}";

    // Has the thumbnail drawn in the background from that image, unless that of its series is there. Any
    // thread. An image that can't be shown gets none.
    virtual void MakeFile(const QString& imageFile, const QString& thumbnailFile) = 0;
    virtual bool IsIdle() const = 0; // nothing waits to be drawn
};
