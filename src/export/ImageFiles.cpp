/*
 * Writes single images as DICOM files, rendered from a view or taken over from storage. The
 * constructor of TStoredImageFile finds the file, makes sure that it holds the chosen image, and
 * reads name and patient from it. Export then makes a view in the state last seen and hands it to
 * ExportView, or copies or saves the file when there is no view. Failures are raised, while an
 * image that goes out without its rendering gives a note as the answer.
 */
#include "export/ImageFiles.h"

#include "data/codecs/FrameCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "export/DicomExporter.h"
#include "export/ExportNames.h"
#include "export/ExportTexts.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/measurements/Shutter.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/ini/IniFile.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/Paths.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/FullPath.h"
#include "interfaces/ImageNames.h"
#include "platform/Exception.h"
#include "platform/MainThread.h"
#include "platform/TempFile.h"
#include "viewer/views/CompanionFiles.h"
#include "viewer/views/StateFiles.h"

#include <QDir>
#include <QFileInfo>

namespace {

// Finds the file also when it has gone to an archive since the user chose it.
QString FindFile(const ImageToExport& image)
{
    // The chosen path counts as long as a file is there; the search for its new place comes
    // second.
    if (IsExistingFile(image.fileName))
        return image.fileName;
    const QString moved = GetPaths().FindMoved(image.fileName, image.sopInstanceUID)->GetFullImagePath();
    if (!IsExistingFile(moved))
        throw Exception(Text(text::ImageFileMissing));
    return moved;
}

// Loads the shutters only: the user may not want to see old measurements, but what a shutter hides must stay
// hidden.
void LoadShutters(IViewItem& view)
{
    const QFileInfo file(view.GetDataItem()->GetFileName());
    const QString beside = file.path() + u'/' + CompanionFileName(file.fileName(), Companion::Measurements);
    const QString name = CompanionPath(*view.GetDataItem(), Companion::Measurements).value_or(beside);
    if (!IsImageFileName(file.fileName()) || !IsExistingFile(name) || !MayBeIniFile(name))
        return;
    LoadMeasurementsFile(&view, name);
    // The whole file has been loaded by now, so all graphics other than shutters are taken out
    // again.
    EditValues(*FindMeasurements(view), nullptr, [](MeasurementValues& values) {
        std::erase_if(values.graphics, [](const Graphic& graphic) { return graphic.kind != ShutterKind(); });
    });
}

// Other programs can't read what an archive has compressed.
void SaveForOthers(TDicomObject& object, const QString& fileName)
{
    if (object.GetTransferSyntax() != QLatin1String(syntax::PrivateBzip))
        return SaveDicomObjectToFile(object, fileName);
    // The converter works from file to file, so the object takes a detour through a temporary one.
    // The guard removes that also when saving or converting raises.
    const QString compressed = GetTempFileName(QStringLiteral("Export*.~dcm"));
    const auto done = qScopeGuard([&] { QFile::remove(compressed); });
    SaveDicomObjectToFile(object, compressed);
    ConvertTransferSyntax(compressed, fileName, QLatin1String(syntax::ExplicitLittleEndian));
}

// Some files hold the data set alone.
bool HasHeader(const QString& fileName)
{
    // A DICOM file starts with 128 bytes of free content, then the letters DICM. A file that is
    // too short or can't be opened counts as one without a header.
    constexpr int kPreamble = 128;
    QFile file(fileName);
    return file.open(QFile::ReadOnly) && file.seek(kPreamble) && file.read(4) == "DICM";
}

// A view that shows the image as the user sees it now, or saw it last.
std::shared_ptr<IViewItem> ViewOf(const std::shared_ptr<IDataItem>& item)
{
    const auto view = CreateViewItem(item);
    if (!view)
        return nullptr;
    Synchronize([&] {
        // The same image may be open from another file.
        const auto open = GetDataContainer2().FindInstance(TDicomIdfrs::CreateForItem(*item));
        if (!open)
            return;
        // The open view has to save its state before the settings are copied, or the copy would
        // miss what the user has changed there since.
        if (const auto shown = FindView(*open))
            shown->SaveState();
        item->LastViewSettings() = open->GetDataItem()->LastViewSettings();
    });
    // Loading comes after the copy, so that the new view starts from the settings of the open one.
    view->LoadState();
    if (!GUIConfig().LoadUserMeasurements && !HasShutter(*view))
        LoadShutters(*view);
    return view;
}

}

QString ExportView(const std::shared_ptr<IViewItem>& view, TUidMapper& series,
    const DicomExportOptions& options, const QString& fileName, bool withCompanionFiles)
{
    DicomExportOptions used = options;
    // The first question leaves the shutter out. If the other options would change the pixels but
    // the image can't be rendered, all options fall back to their defaults and the user gets a
    // note.
    used.includeShutter = false;
    QString note;
    if (view && view->GetImageItem() && TDicomExporter::PixelDataNeedsModification(*view, used))
        if (const QString obstacle = TDicomExporter::ValidateViewItem(view); !obstacle.isEmpty()) {
            note = Text(text::ExportedUnrendered).arg(obstacle);
            used = {};
        }
    // Set after the fallback, so that neither the caller's options nor the defaults can leave the
    // shutter out.
    used.includeShutter = true;

    const auto image = view ? view->GetImageItem() : nullptr;
    // Asked again, now with the final options. An image whose pixels change goes into a series
    // with a mapped UID; for the others the UID stays empty.
    const bool isNew = image && TDicomExporter::PixelDataNeedsModification(*view, used);
    const DicomExportResult result = TDicomExporter::ExportImage(
        view, isNew ? series.MapUid(image->GetStoredSeriesInstanceUID()) : QString(), used);
    if (!result.object->IsComplete())
        throw Exception(Text(text::ImageIsDamaged));
    const QFileInfo target(fileName);
    QDir().mkpath(target.path());
    SaveForOthers(*result.object, fileName);
    if (withCompanionFiles) {
        const QString beside = target.path() + u'/';
        result.SaveViewSettingsToFile(beside + CompanionFileName(target.fileName(), Companion::ViewSettings));
        result.SaveMeasurementsToFile(beside + CompanionFileName(target.fileName(), Companion::Measurements));
    }
    return note;
}

// Members are initialised in the order of their declaration, and the item is made from the path,
// so m_source must stay declared before m_item.
TStoredImageFile::TStoredImageFile(const ImageToExport& image)
    : m_source(FindFile(image))
    , m_item(GetDataContainer2().GetDataLoader().CreateDataItem(m_source))
{
    TDicomObject other;
    if (!m_item)
        other.LoadFromFile(m_source);
    // Without an item this header answers the questions below. With one it is empty and isn't
    // asked.
    const TDataset& header = other.Data();
    // The path may lead to a file that holds another image by now. Comparing the UIDs keeps that
    // one from going out in place of the chosen one.
    if ((m_item ? m_item->GetSOPInstanceUID() : header.GetString(tag::SOPInstanceUID))
        != image.sopInstanceUID)
        throw Exception(Text(text::FileReplaced));
    m_name = m_item ? GetExportName(*m_item)
                    : GetExportName(header.GetString(tag::PatientName), header.GetString(tag::PatientID),
                        image.sopInstanceUID);
    m_patient = m_item ? PatientOf(*m_item) : PatientOf(header);
}

QString TStoredImageFile::Export(
    TUidMapper& series, const DicomExportProfile& profile, const QString& fileName) const
{
    if (const auto view = m_item ? ViewOf(m_item) : nullptr)
        return ExportView(view, series, profile.options, fileName, profile.withCompanionFiles);
    // Loaded even if the file is then copied, because only the object tells whether the image is
    // complete.
    TDicomObject object;
    object.LoadFromFile(m_source);
    if (!object.IsComplete())
        throw Exception(Text(text::ImageIsDamaged));
    QDir().mkpath(QFileInfo(fileName).path());
    // A file with a header is copied as a whole. A data set alone is written anew through the
    // object.
    if (HasHeader(m_source))
        CopyWholeFile(m_source, fileName);
    else
        SaveForOthers(object, fileName);
    return {};
}
