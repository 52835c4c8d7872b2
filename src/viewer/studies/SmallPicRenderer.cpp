/*
 * Renders the first frame of an item into a square bitmap, through a view that is made for this
 * and taken down again. SettingsForSmallPic copies what the user did to a view beforehand, so that
 * rendering works on settings of its own.
 */
#include "viewer/studies/SmallPicRenderer.h"

#include "data/container/SeriesConnection.h"
#include "data/items/SmallPic.h"
#include "filters/transform/TransformationSetting.h"
#include "foundation/files/TextFileWriter.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "platform/DataFolder.h"

#include <QDir>

namespace {

std::shared_ptr<IBitmapBuffer> MakeBitmap()
{
    const int size = GetThumbnailSize();
    const auto bitmap = GetBufferAllocator()->AllocBitmapBuffer(size, size);
    // Memory may be free again later, so this isn't reported as a lasting failure.
    if (!bitmap)
        throw ERenderLater(QStringLiteral("There is no memory left."));
    return bitmap;
}

}

QImage RenderSmallPic(const std::shared_ptr<IDataItem>& item, const FilterSettings& settings)
{
    const auto image = Supports<IImageItem>(item);
    if (!image) {
        // An item that is neither an image nor has a picture of its own gives a null QImage,
        // without an exception.
        const auto own = Supports<ISmallPic>(item);
        return own ? own->GetBitmap() : QImage();
    }
    const std::shared_ptr<IViewItem> view = CreateViewItem(item);
    if (!view)
        throw Exception(QStringLiteral("Images of this kind can't be shown."));
    // Has to be asked before FilterInto, which may bring the pixels into memory itself.
    const bool hadPixels = image->GetImageBuffer(0) != nullptr; // an image on the screen keeps them
    const auto end = qScopeGuard([&] {
        view->InitDestroy();
        if (hadPixels)
            return;
        image->AdoptBuffer(0);
        image->ClearBufferIntf(0);
    });

    const auto bitmap = MakeBitmap();
    switch (view->FilterInto(*bitmap, false, settings)) {
    case RenderResult::Done:
        // The copy owns its pixels, since the bitmap is let go when the function returns.
        return bitmap->GetImage().copy();
    case RenderResult::Busy:
    case RenderResult::PixelsMissing:
        throw ERenderLater(QStringLiteral("Its pixels are in use elsewhere."));
    default:
        throw Exception(QStringLiteral("Its pixels can't be read."));
    }
}

// ERenderLater ends as a null image here, too. Whoever wants to try again must call
// RenderSmallPic.
QImage TryRenderSmallPic(const std::shared_ptr<IDataItem>& item, const FilterSettings& settings)
{
    try {
        return RenderSmallPic(item, settings);
    } catch (const std::exception& error) {
        LogSmallPicError(item->GetFileName(), QString::fromUtf8(error.what()));
        return {};
    }
}

void LogSmallPicError(const QString& fileName, const QString& reason)
{
    const QString folder = DataPath(kLogFolder);
    QDir().mkpath(folder);
    TTextFileWriter::AppendTimedLine(folder + QStringLiteral("/SmallpicGeneration.log"),
        QStringLiteral("'%1' -> %2").arg(fileName, reason));
}

FilterSettings SettingsForSmallPic(const FilterSettings& settings)
{
    FilterSettings result;
    for (const auto& setting : settings) {
        // Revision 0 marks a setting that the user hasn't touched.
        if (setting->GetUserRevision() == 0 || IsMeasurement(*setting))
            continue;
        // The clone is changed, not the view: an image enlarged to 2.8 and moved aside stays so on
        // the screen, while its thumbnail gets zoom 1 and the centre. Its orientation is kept.
        result.push_back(setting->Clone());
        if (const auto placed = std::dynamic_pointer_cast<TLTransformationFS>(result.back())) {
            TransformationValues values = placed->GetValues();
            values.zoomFactor = 1;
            values.centre = {};
            placed->SetValues(values);
        }
    }
    return result;
}
