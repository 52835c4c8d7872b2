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

// The name that the user chose for one view. Several are counted, "Talk000.jpg", and have their own patient's
// name where there are several patients.
QStringList NameExportedFiles(const ExportedViews& views, const QString& fileName);

// As the user sees the image, with what the settings want to have on it.
BitmapExportOptions GetPictureOptions();
// Of the whole image; 1 is its own size. Pictures that nobody could make out are made larger.
BitmapExportOptions WithSize(BitmapExportOptions options, const IViewItem& view, double scale);

// For the user: what of the image is missing in its file. Empty when nothing is.
QString DescribeDamage(const IViewItem& view);

// In the thread of the run. The extension of the names tells what becomes of the views.
void ExportViews(TExportRun& run, const ExportedViews& views, const QStringList& fileNames, double scale);
