#include "export/ImageFiles.h"

#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "export/DicomExporter.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/Paths.h"
#include "interfaces/FullPath.h"
#include "interfaces/ImageNames.h"
#include "platform/Exception.h"
#include "platform/MainThread.h"

#include <QDir>
#include <QFileInfo>

namespace {

// It may have gone to an archive since the user chose it.
QString FindFile(const StoredImage& image)
{
    if (IsExistingFile(image.fileName))
        return image.fileName;
    const QString moved = GetPaths().FindMoved(image.fileName, image.sopInstanceUID)->GetFullImagePath();
    if (!IsExistingFile(moved))
        throw Exception(Text(text::ImageFileMissing));
    return moved;
}

QString ReadInstanceUID(const QString& fileName)
{
    TDicomObject object;
    object.LoadFromFile(fileName);
    return object.Data().GetString(tag::SOPInstanceUID);
}

// As the user sees the image now, or saw it last.
std::shared_ptr<IViewItem> ViewOf(const std::shared_ptr<IDataItem>& item)
{
    const auto view = CreateViewItem(item);
    if (!view)
        return nullptr;
    Synchronize([&] {
        if (const auto open = FindView(*item)) {
            open->SaveState();
            item->LastViewSettings() = open->GetDataItem()->LastViewSettings();
        }
    });
    view->LoadState();
    return view;
}

}

QString ExportView(const std::shared_ptr<IViewItem>& view, TUidMapper& series,
    const DicomExportOptions& options, const QString& fileName, bool withCompanionFiles)
{
    DicomExportOptions used = options;
    used.includeShutter = false;
    QString note;
    if (view && view->GetImageItem() && TDicomExporter::PixelDataNeedsModification(*view, used))
        if (const QString obstacle = TDicomExporter::ValidateViewItem(view); !obstacle.isEmpty()) {
            note = Text(text::ExportedUnrendered).arg(obstacle);
            used = {};
        }
    used.includeShutter = true;

    const auto image = view ? view->GetImageItem() : nullptr;
    const bool isNew = image && TDicomExporter::PixelDataNeedsModification(*view, used);
    const DicomExportResult result = TDicomExporter::ExportImage(
        view, isNew ? series.MapUid(image->GetStoredSeriesInstanceUID()) : QString(), used);
    const QFileInfo target(fileName);
    QDir().mkpath(target.path());
    SaveDicomObjectToFile(*result.object, fileName);
    if (withCompanionFiles) {
        const QString beside = target.path() + u'/';
        result.SaveViewSettingsToFile(beside + CompanionFileName(target.fileName(), Companion::ViewSettings));
        result.SaveMeasurementsToFile(beside + CompanionFileName(target.fileName(), Companion::Measurements));
    }
    return note;
}

QString ExportStoredImage(
    const StoredImage& image, TUidMapper& series, const DicomExportProfile& profile, const QString& fileName)
{
    const QString source = FindFile(image);
    const auto item = GetDataContainer2().GetDataLoader().CreateDataItem(source);
    if ((item ? item->GetSOPInstanceUID() : ReadInstanceUID(source)) != image.sopInstanceUID)
        throw Exception(Text(text::FileReplaced));
    if (const auto view = item ? ViewOf(item) : nullptr)
        return ExportView(view, series, profile.options, fileName, profile.withCompanionFiles);
    QDir().mkpath(QFileInfo(fileName).path());
    CopyWholeFile(source, fileName);
    return {};
}
