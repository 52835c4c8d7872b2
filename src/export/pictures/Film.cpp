/*
 * Makes one film from a list of views. GetFilmFrames flattens the views into single frames,
 * GetFilmOptions and GetFilmRate supply the look and the speed, and WriteFilm renders the frames
 * in order and hands them to a TFilmWriter. The first picture that can be rendered fixes the size
 * of the film, and a later one of another size raises, so the options should carry a size before
 * WriteFilm gets them.
 */
#include "export/pictures/Film.h"

#include "export/ExportRun.h"
#include "export/ExportTexts.h"
#include "export/pictures/ExportViews.h"
#include "export/pictures/FilmWriter.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ExportProfiles.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"
#include "viewer/exchange/MakePicture.h"

namespace {

// Milliseconds from frame to frame, 0 when unknown. Nothing leads to the first one.
double ReadMeanFrameTime(const TDataset& header)
{
    const TElement* times = header.Find(tag::FrameTimeVector);
    double sum = 0;
    int count = 0;
    // Entries that are unreadable or not positive don't count: 0, 40 and 60 give a mean of 50, not
    // 33.
    for (int i = 0; times && i < times->GetVM(); ++i)
        if (const double time = times->AsFloat(i).value_or(0); time > 0) {
            sum += time;
            ++count;
        }
    return count > 0 ? sum / count : 0;
}

// How many frames a second the image asks for. Nothing when it doesn't say so.
std::optional<int> ReadFrameRate(const IViewItem& view)
{
    constexpr double kMilliseconds = 1000;
    const TDataset* header = DatasetOf(view.GetDataItem().get());
    if (!header)
        return {};
    // The sources are tried in order: the recommended rate, the frame times, and last the cine
    // rate. A value of 0 or less counts as absent.
    if (const int rate = header->GetInt(tag::RecommendedDisplayFrameRate); rate > 0)
        return rate;
    // The first positive time wins, the single value before the mean of the vector. 40 ms give 25
    // frames a second. A time below 1 ms is held at 1000 frames, so that a tiny one can't overflow
    // the int.
    for (const double time : {header->GetFloat(tag::FrameTime), ReadMeanFrameTime(*header)})
        if (time > 0)
            return RoundHalfEven(std::min(kMilliseconds / time, kMilliseconds));
    const int rate = header->GetInt(tag::CineRate);
    return rate > 0 ? std::optional(rate) : std::nullopt;
}

}

std::vector<FilmFrame> GetFilmFrames(const std::vector<std::shared_ptr<IViewItem>>& views)
{
    std::vector<FilmFrame> frames;
    for (const auto& view : views) {
        const auto image = view->GetImageItem();
        // A view without an image counts as one frame, so it still adds the one it shows.
        const int count = image ? image->GetFrameCount() : 1;
        for (int frame = 0; count > 1 && frame < count; ++frame)
            frames.push_back({view, frame});
        if (count <= 1)
            frames.push_back({view, view->GetFrameIndex()});
    }
    return frames;
}

BitmapExportOptions GetFilmOptions()
{
    const TImageExportConfig& config = ImageExportConfig();
    // Starts from a copy of the AVI profile. Only the four fields below come from the image export
    // settings, so the film follows the profile in all others.
    BitmapExportOptions options = ExportProfiles().AviExport.options;
    options.includeAnnotations = config.ExportAnnotations;
    options.includeDicomOverlays = config.ExportOverlays;
    options.includeMeasurements = config.ExportMeasurements;
    options.grayscale = config.ConvertToGrayscale;
    return options;
}

int GetFilmRate(const IViewItem& view)
{
    const TImageExportConfig& config = ImageExportConfig();
    const int chosen = config.FixFramerate;
    const int rate = config.UseHeaderFramerate ? ReadFrameRate(view).value_or(chosen) : chosen;
    // The limits hold for the configured rate too: a setting of 0 becomes 1.
    return std::clamp(rate, 1, kMostFilmFrames);
}

void WriteFilm(TExportRun& run, const std::vector<FilmFrame>& frames, const BitmapExportOptions& options,
    int framesPerSecond, const QString& fileName)
{
    const FilmCodec& codec = GetFilmCodec();
    // Stays empty until there is a picture to take the size from. When no frame can be rendered,
    // no program is started and no file is made.
    std::optional<TFilmWriter> film;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        QImage picture;
        const auto& [view, frame] = frames[i];
        const QString name = Text(text::ImageWithNumber).arg(i + 1);
        const bool goesOn = run.Do(name, [&] { picture = MakePicture(view, options, frame); });
        if (!goesOn)
            break;
        // The run may go on after a frame that failed, and then the picture is still null.
        if (picture.isNull())
            continue;
        // The frames of a view lie side by side, so comparing with the entry before keeps a
        // damaged image of 50 frames from getting 50 notes.
        if (const QString damage = DescribeDamage(*view);
            !damage.isEmpty() && (i == 0 || frames[i - 1].view != view))
            run.AddNote(name + QStringLiteral(": ") + damage);
        if (!film)
            film.emplace(fileName, picture.size(), framesPerSecond, codec);
        film->WriteFrame(picture);
    }
    // Without Finish the destructor of the writer removes the unfinished film, which also covers
    // an exception from the loop.
    if (film && !run.WasCancelled())
        film->Finish();
}
