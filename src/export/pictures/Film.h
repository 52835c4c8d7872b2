// Views as films.
#pragma once

#include "frame/config/ExportOptions.h"

#include <memory>
#include <vector>

class IViewItem;
class TExportRun;

struct FilmFrame
{
    std::shared_ptr<IViewItem> view;
    int frame;
};

// The frames of a film: all frames of each image that has several, and the shown one of the others.
std::vector<FilmFrame> GetFilmFrames(const std::vector<std::shared_ptr<IViewItem>>& views);

// Films show the whole image upright, with what the settings want to have on it. WithSize adds the size,
// which is that of the first image.
BitmapExportOptions GetFilmOptions();

// How many pictures a second the film shows, by the settings or by the image.
int GetFilmRate(const IViewItem& view);

// To be called in the thread of the run. Frames that can't be rendered are left out, and the run names them;
// when none is left there is no film. Raises when the film can't be written.
void WriteFilm(TExportRun& run, const std::vector<FilmFrame>& frames, const BitmapExportOptions& options,
    int framesPerSecond, const QString& fileName);
