/*
 * Turns views into files of their own, as pictures or as DICOM. NameExportedFiles prepares one
 * name for each view, and ExportViews pairs names and views by their index, so both lists need the
 * same order and length. Each file is one step of the run, which collects the notes about images
 * and can end the loop. The options are read from the settings again for each file.
 */
#include "export/pictures/ExportViews.h"

#include "data/container/LoadActions.h"
#include "export/ExportNames.h"
#include "export/ExportRun.h"
#include "export/ExportTexts.h"
#include "export/ImageFiles.h"
#include "export/pictures/SavePicture.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/SourceFile.h"
#include "interfaces/ViewItem.h"
#include "platform/MainThread.h"
#include "viewer/exchange/MakePicture.h"

#include <QFileInfo>

namespace {

// DICOM files get the whole image with the markers, and the measurements as an overlay that can be switched
// off.
DicomExportOptions GetDicomOptions()
{
    return {.includePreprocessingFilter = true,
        .includeStandardFilter = true,
        .includeMeasurementsOverlay = ImageExportConfig().ExportMeasurements,
        .includeMarkers = true};
}

// A view without an image gets an empty name, so callers needn't test for that.
QString NameOf(const IViewItem& view)
{
    const auto image = view.GetImageItem();
    return image ? GetExportName(*image) : QString();
}

bool HaveSeveralPatients(const ExportedViews& views)
{
    std::vector<ImagedPatient> imaged;
    for (const auto& view : views)
        if (const auto image = view->GetImageItem())
            imaged.push_back(PatientOf(*image));
    return JoinPatients(imaged).size() > 1;
}

}

bool IsAnyBeingLoaded(const ExportedViews& views)
{
    QString last; // series
    for (const auto& view : views) {
        // Null views and views without data are both passed over.
        const auto item = view ? view->GetDataItem() : nullptr;
        if (!item)
            continue;
        const QString series = item->GetSeriesInstanceUID();
        // Neighbours of the same series are asked about once: for the series A, A, B the check
        // below runs twice. The exchange stores the new UID and hands back the former one for the
        // comparison.
        if (std::exchange(last, series) == series)
            continue;
        if (IsBeingLoaded(*item, true))
            return true;
    }
    return false;
}

QStringList NameExportedFiles(const ExportedViews& views, const QString& fileName)
{
    if (views.size() == 1)
        return {fileName};
    const QFileInfo chosen(fileName);
    // Only the last extension is cut off: "Talk.2.jpg" gives "Talk.2".
    const QString base = chosen.completeBaseName();
    const bool hasSeveralPatients = HaveSeveralPatients(views);
    // The user may have kept the proposed name, which is that of one of the patients.
    const bool isPatient =
        std::ranges::any_of(views, [&](const auto& view) { return NameOf(*view) == base; });
    QStringList names;
    for (const auto& view : views) {
        // With several patients, a kept proposal gives way to the name of each view's own patient.
        // A typed name such as "Knee" stays in front: "Knee Talk".
        const QString own = isPatient ? NameOf(*view) : base + u' ' + NameOf(*view);
        // The names collected so far give the number, so it starts at 000 and grows to four digits
        // after 999. It keeps the names apart when views share a patient.
        const QString number = QStringLiteral("%1").arg(names.size(), 3, 10, QLatin1Char('0'));
        names << chosen.path() + u'/' + (hasSeveralPatients ? own : base) + number + u'.' + chosen.suffix();
    }
    return names;
}

BitmapExportOptions GetPictureOptions()
{
    const TImageExportConfig& config = ImageExportConfig();
    return {.includePreprocessingFilter = true,
        .includeStandardFilter = true,
        .includeDicomOverlays = config.ExportOverlays,
        .includeMeasurements = config.ExportMeasurements,
        .includeAnnotations = config.ExportAnnotations,
        .grayscale = config.ConvertToGrayscale};
}

BitmapExportOptions WithSize(BitmapExportOptions options, const IViewItem& view, double scale)
{
    constexpr double kLeast = 160; // of the longer side, unless the image is smaller
    constexpr double kMost = 10'000;
    const QSize whole = GetPictureSize(view, options);
    // The 1 keeps the divisions below valid when the picture has no extent.
    const double longest = std::max({whole.width(), whole.height(), 1});
    // An image of 2000 x 1000 may have scales from 0.08 to 5, so 0.05 is raised and gives 160 x
    // 80. For one of 100 x 50 the lower bound is 1, so it isn't shrunk at all. The lower bound
    // stays below the upper one for every size, as std::clamp demands.
    const double possible = std::clamp(scale, std::min(1.0, kLeast / longest), kMost / longest);
    // The shorter side of a very narrow image could round to 0, hence the lower limit for each
    // side.
    options.width = std::max(qRound(whole.width() * possible), 1);
    options.height = std::max(qRound(whole.height() * possible), 1);
    return options;
}

QString DescribeDamage(const IViewItem& view)
{
    const auto item = view.GetDataItem();
    // The cast gives null for a missing item as well as for one that isn't a source file, and
    // neither counts as damaged.
    const auto* source = dynamic_cast<const ISourceFile*>(item.get());
    return source && !source->IsWhole() ? Text(text::ImageIsDamaged) : QString();
}

void ExportViews(TExportRun& run, const ExportedViews& views, const QStringList& fileNames, double scale)
{
    // One mapper serves all DICOM files of the call, so what it holds carries over from view to
    // view.
    TUidMapper series;
    for (std::size_t i = 0; i < views.size(); ++i) {
        const QFileInfo file(fileNames[qsizetype(i)]);
        const auto write = [&] {
            QString note;
            if (file.suffix().toLower() != QLatin1String("dcm")) {
                SavePicture(
                    MakePicture(views[i], WithSize(GetPictureOptions(), *views[i], scale)), file.filePath());
                note = DescribeDamage(*views[i]);
            } else
                Synchronize([&] { note = ExportView(views[i], series, GetDicomOptions(), file.filePath()); });
            if (!note.isEmpty())
                run.AddNote(file.fileName() + QStringLiteral(": ") + note);
        };
        // When the run doesn't go on, the remaining views are skipped; files already written
        // aren't removed here.
        if (!run.Do(file.fileName(), write))
            return;
    }
}
