/*
 * Saves the active image as a JPEG or its frames as an AVI film, working on a copy of the view.
 * Both exports ask for a file name and write nothing when it is empty. ExportPicture logs and
 * shows its own errors, while SaveFilm puts a heading above a writing error and passes it on
 * through the export run. SaveFilm also takes several views, which become one film.
 */
#include "export/pictures/ExportActive.h"

#include "export/ExportNames.h"
#include "export/ExportProgress.h"
#include "export/ExportRun.h"
#include "export/ExportTexts.h"
#include "export/pictures/ExportTarget.h"
#include "export/pictures/Film.h"
#include "export/pictures/SavePicture.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ExportProfiles.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"
#include "platform/Exception.h"
#include "viewer/exchange/MakePicture.h"
#include "viewer/views/ViewItemCloner.h"

#include <QDesktopServices>
#include <QUrl>

void ExportPicture(const std::shared_ptr<IViewItem>& view, QWidget* parent)
{
    constexpr int kQuality = 95;
    // The viewer may show the next patient by the time the user has found a name.
    const auto copy = TViewItemCloner::CloneViewItem(view);
    const QString fileName = AskExportFile(parent, Text(text::ExportTheActiveImage),
        GetExportName(*view->GetDataItem()), QStringLiteral(".jpg"));
    if (fileName.isEmpty())
        return;
    try {
        // The options are a copy, so switching the filters on below doesn't change the stored
        // profile.
        BitmapExportOptions options = ExportProfiles().FocusedImageExport.options;
        options.includePreprocessingFilter = options.includeStandardFilter = true; // as the user sees it
        SaveJpeg(MakePicture(copy, WithSize(options, *copy, 1)), fileName, kQuality);
    } catch (const std::exception& error) {
        const QString text = QStringLiteral("ImageExport failed - ") + QString::fromUtf8(error.what());
        LogError(QStringLiteral("ImageExport"), text);
        ShowMessage(text, MessageKind::Error);
    }
}

void ExportFilm(const std::shared_ptr<IViewItem>& view, QWidget* parent)
{
    // As in ExportPicture, the copy is made before the question for the file name, during which
    // the viewer may move on.
    const auto copy = TViewItemCloner::CloneViewItem(view);
    const QString fileName = AskExportFile(
        parent, Text(text::ExportThisFilm), GetExportName(*view->GetDataItem()), QStringLiteral(".avi"));
    TExportRun run;
    if (!fileName.isEmpty())
        SaveFilm(run, {copy}, 1, fileName, parent);
}

// The list of views must not be empty: the first view sets the picture size and the frame rate for
// the whole film, also for frames that come from other views.
bool SaveFilm(
    TExportRun& run, const ExportedViews& views, double scale, const QString& fileName, QWidget* parent)
{
    const auto frames = GetFilmFrames(views);
    const BitmapExportOptions options = WithSize(GetFilmOptions(), *views.front(), scale);
    const int rate = GetFilmRate(*views.front());
    const auto write = [&] {
        try {
            WriteFilm(run, frames, options, rate, fileName);
        } catch (const std::exception& error) {
            throw Exception(Text(text::FilmExportFailed) + u'\n' + QString::fromUtf8(error.what()));
        }
    };
    // The progress counts frames, not views: two views with 30 frames each would make 60 steps.
    const bool isDone = RunExport(run, int(frames.size()), write, parent);
    // A cancelled or incomplete film isn't played, even when the setting is on.
    if (isDone && ImageExportConfig().PlayAfterCompression)
        QDesktopServices::openUrl(QUrl::fromLocalFile(fileName));
    return isDone;
}
