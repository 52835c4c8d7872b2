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

// All frames of images that have several, and the others as they are.
std::vector<FilmFrame> GetFilmFrames(const std::vector<std::shared_ptr<IViewItem>>& views);

// The whole image, upright; what is drawn on it follows the settings. WithSize gives it the size of the first
// one.
BitmapExportOptions GetFilmOptions();

// How many pictures a second the settings ask for, or the image.
int GetFilmRate(const IViewItem& view);

// In the thread of the run. Frames that can't be rendered are left out, and named by the run; without any
// there is no film. Raises when the film can't be written.
void WriteFilm(TExportRun& run, const std::vector<FilmFrame>& frames, const BitmapExportOptions& options,
    int framesPerSecond, const QString& fileName);
