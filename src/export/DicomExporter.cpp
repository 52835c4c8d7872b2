/*
 * Turns a displayed image into a DICOM object of its own, together with the texts for its
 * companion files. The work runs on a clone of the view and on a dataset read afresh from the
 * file. ChooseParts decides the path: either the chosen parts are rendered into new pixels and
 * then taken off the clone, or the source object goes out with its pixels as they are. What is
 * still set on the clone at the end becomes the companion texts, so a part that was rendered must
 * be removed before they are made.
 */
#include "export/DicomExporter.h"

#include "data/items/FollowFile.h"
#include "export/ExportTexts.h"
#include "export/ViewRenderer.h"
#include "filters/framework/FilterSetting.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/files/SaveFile.h"
#include "foundation/frames/FrameHeader.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"
#include "platform/Exception.h"
#include "viewer/views/StateFiles.h"
#include "viewer/views/ViewItemCloner.h"

namespace {

// Tells why the view can't be exported at all; empty when it can.
QString FindObstacle(const IViewItem* view)
{
    // A missing view gives a null item too, so the view has to be tested first; otherwise the user
    // would be told that the images were closed.
    const auto item = view ? view->GetDataItem() : nullptr;
    if (!view)
        return QStringLiteral("Source view item is not assigned.");
    if (!item)
        return Text(text::ImagesClosedMeanwhile);
    FollowFile(*item);
    const QString file = item->GetFileName();
    if (file.isEmpty())
        return QStringLiteral("No storage location defined for source view.");
    if (!IsExistingFile(file))
        return QStringLiteral("File not found at defined storage location '%1'.").arg(file);
    if (!Supports<IImageItem>(item))
        return QStringLiteral("Data item of source view item is not a image.");
    if (!DatasetOf(item.get()))
        return QStringLiteral("Data item of source view item is not a dicom object.");
    return {};
}

// Uses the image of the view without a test, so FindObstacle must have found nothing before. The
// first obstacle found is the one reported.
QString FindRenderingObstacle(const IViewItem& view, const ViewParts& parts = {})
{
    const auto image = view.GetImageItem();
    const PixelDescription& pixels = image->GetPixelDescription();
    if (image->GetFrameCount() > 1)
        return QStringLiteral("Export of multiframe images is not supported.");
    if (!view.FindFilterSetting(filterid::Transformation))
        return QStringLiteral("LTranformFilterSettings not found on source source view item.");
    // This skips only the two tests of the pixel format below. Several frames or a missing
    // transformation have already stopped a covered view above.
    if (parts.isCovered && !parts.NeedGreys()) // what a shutter covers must not leave, whatever the image is
        return {};
    // An RGB image with 8 bits per sample ends here and gets the text about 8 bit, not the one
    // about colour.
    if (pixels.bitsAllocated <= 8)
        return QStringLiteral("Source pixel data in 8 bit is not supported.");
    if (pixels.IsColour())
        return QStringLiteral("Source pixel data in colour is not supported.");
    return {};
}

void RaiseObstacle(const QString& obstacle)
{
    if (!obstacle.isEmpty())
        throw Exception(obstacle);
}

std::unique_ptr<TDicomObject> LoadSource(IDataItem& item)
{
    auto object = std::make_unique<TDicomObject>();
    object->LoadFromFile(item.GetFileName());
    if (object->GetFrames().empty())
        throw Exception(QStringLiteral("The pixels of %1 can't be read. %2")
                            .arg(item.GetFileName(), object->GetReadError()));
    // The file may have been replaced since the image was opened. Without this test the overrides
    // of one image would be merged into the data of another.
    if (object->Data().GetString(tag::SOPInstanceUID) != item.GetSOPInstanceUID())
        throw Exception(QStringLiteral("%1 holds another image now.").arg(item.GetFileName()));
    MergeOverrides(item, object->Data());
    return object;
}

// Measurements remember what their companion file holds. Those of the copy get new ones, since they will have
// another file.
std::shared_ptr<IViewItem> CopyView(const std::shared_ptr<IViewItem>& view)
{
    auto copy = TViewItemCloner::CloneViewItem(view);
    if (const auto drawn = FindMeasurements(*copy)) {
        const auto own = std::dynamic_pointer_cast<TMeasurementsFS>(drawn->GetFilter().CreateFilterSetting());
        own->SetValues(drawn->GetValues());
        copy->GetFilterSettings().PutSetting(own);
    }
    return copy;
}

// Gives the copy the zoom and place of the view. It had shown the whole image, but the companion file shall
// hold what the user chose.
void TakePlace(const IViewItem& view, IViewItem& copy)
{
    if (const auto place = view.FindFilterSetting(filterid::Transformation))
        copy.GetFilterSettings().PutSetting(place->Clone());
}

// With an empty text nothing is touched, so a file that already has this name stays as it was.
void SaveText(const QString& fileName, const QByteArray& text)
{
    if (!text.isEmpty())
        SaveFile(fileName, text);
}

}

void DicomExportResult::SaveViewSettingsToFile(const QString& fileName) const
{
    SaveText(fileName, viewSettings);
}

void DicomExportResult::SaveMeasurementsToFile(const QString& fileName) const
{
    SaveText(fileName, measurements);
}

bool TDicomExporter::PixelDataNeedsModification(const IViewItem& view, const DicomExportOptions& options)
{
    return ChooseParts(view, options).NeedNewPixels();
}

// FindRenderingObstacle is reached only when the first check found nothing, because it relies on
// an existing view with an image.
QString TDicomExporter::ValidateViewItem(const std::shared_ptr<IViewItem>& view)
{
    const QString obstacle = FindObstacle(view.get());
    return obstacle.isEmpty() ? FindRenderingObstacle(*view) : obstacle;
}

DicomExportResult TDicomExporter::ExportImage(const std::shared_ptr<IViewItem>& view,
    const QString& seriesInstanceUID, const DicomExportOptions& options)
{
    // Must come first, since the copying and loading below use the view and its data item without
    // asking.
    RaiseObstacle(FindObstacle(view.get()));
    const auto copy = CopyView(view);
    DicomExportResult result{.object = LoadSource(*view->GetDataItem())};
    TDataset& data = result.object->Data();
    if (ViewParts parts = ChooseParts(*copy, options); parts.NeedNewPixels()) {
        const QString obstacle = FindRenderingObstacle(*copy, parts);
        // An obstacle ends the export in either case; with a shutter the text also says that the
        // covering is what failed.
        if (parts.isCovered && !obstacle.isEmpty())
            throw Exception(Text(text::ShutterNotBurnable).arg(obstacle));
        RaiseObstacle(obstacle);
        RenderView(*copy, parts, *result.object);
        // Only after RenderView: the clone shows the whole image until now, and with the user's
        // zoom in place the new pixels would be rendered from that view instead.
        TakePlace(*view, *copy);
        const AutomaticChanges automatic;
        RemoveParts(*copy, parts, ReadFrameFacts(data, 0).window);
        // Changed pixels make another image, and two different images must not share a UID. In the
        // other branch both UIDs of the source stay, even if a series UID was given.
        data.SetString(tag::SOPInstanceUID, NewDicomUID());
        if (!seriesInstanceUID.isEmpty())
            data.SetString(tag::SeriesInstanceUID, seriesInstanceUID);
        result.pixelDataModified = true;
    } else {
        TakePlace(*view, *copy);
    }
    result.sopInstanceUID = data.GetString(tag::SOPInstanceUID);
    result.seriesInstanceUID = data.GetString(tag::SeriesInstanceUID);
    FilterSettings chosen = GetChosenSettings(*copy);
    // Measurements have a text of their own, made below, and would otherwise be stored twice.
    std::erase_if(chosen, [](const auto& setting) { return IsMeasurement(*setting); });
    result.viewSettings = SettingsText(chosen);
    if (const auto drawn = FindMeasurements(*copy))
        result.measurements = SettingsText({drawn});
    return result;
}
