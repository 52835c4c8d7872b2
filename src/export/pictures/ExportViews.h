// Views as files of their own.
#pragma once

#include "frame/config/ExportOptions.h"

#include <QStringList>

#include <memory>
#include <vector>

class IViewItem;
class TExportRun;

using ExportedViews = std::vector<std::shared_ptr<IViewItem>>;

// Whether more images are still coming to the series of the views. Not each view need have an image.
bool IsAnyBeingLoaded(const ExportedViews& views);

// One view gets the name that the user chose. Several are numbered, "Talk000.jpg", and get the names of their
// own patients when there are several.
QStringList NameExportedFiles(const ExportedViews& views, const QString& fileName);

// Pictures show the image as the user sees it, with what the settings want to have on it.
BitmapExportOptions GetPictureOptions();
// Adds the size of the picture: with the scale 1 the whole image has its own size. Pictures that would be too
// small to see anything are made larger.
BitmapExportOptions WithSize(BitmapExportOptions options, const IViewItem& view, double scale);

// Tells the user that a part of the image is missing in its file. Empty when it is whole.
QString DescribeDamage(const IViewItem& view);

// To be called in the thread of the run. The extension of the file names tells what the views become.
void ExportViews(TExportRun& run, const ExportedViews& views, const QStringList& fileNames, double scale);
