#include "viewer/studies/SmallPicRenderer.h"

#include "data/container/SeriesConnection.h"
#include "data/items/SmallPic.h"
#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"

namespace {

QImage Render(const std::shared_ptr<IDataItem>& item)
{
    const std::shared_ptr<IViewItem> view = CreateViewItem(item);
    if (!view)
        throw Exception(QStringLiteral("No view can show it."));
    const auto end = qScopeGuard([&] { view->InitDestroy(); });
    const int size = GetThumbnailSize();
    const auto bitmap = GetBufferAllocator()->AllocBitmapBuffer(size, size);
    if (!bitmap)
        throw Exception(QStringLiteral("There is no memory left."));
    if (view->FilterInto(*bitmap, false) != RenderResult::Done)
        throw Exception(QStringLiteral("Its pixels can't be read."));
    return bitmap->GetImage().copy();
}

}

QImage TryRenderSmallPic(const std::shared_ptr<IDataItem>& item)
{
    const auto image = Supports<IImageItem>(item);
    if (!image) {
        const auto own = Supports<ISmallPic>(item);
        return own && !own->IsEmpty() ? own->GetBitmap() : QImage();
    }
    const bool hadPixels = image->AcquireBuffer(0) != nullptr;
    const auto end = qScopeGuard([&] {
        if (hadPixels)
            return;
        image->AdoptBuffer(0);
        image->ClearBufferIntf(0);
    });
    try {
        return Render(item);
    } catch (const std::exception& error) {
        LogWarning(QStringLiteral("Thumbnails"),
            QStringLiteral("'%1' -> %2").arg(item->GetFileName(), QString::fromUtf8(error.what())));
        return {};
    }
}
