// The active image as a single file.
#pragma once

#include "export/pictures/ExportViews.h"

class QWidget;

// Both ask for the name.
void ExportPicture(const std::shared_ptr<IViewItem>& view, QWidget* parent); // a JPEG of the whole image
void ExportFilm(const std::shared_ptr<IViewItem>& view, QWidget* parent);    // all its frames

// Shows how far the film has come, and plays it in the end if the user wants to. False when something is
// missing.
bool SaveFilm(
    TExportRun& run, const ExportedViews& views, double scale, const QString& fileName, QWidget* parent);
