// The active image as a single file.
#pragma once

#include "export/pictures/ExportViews.h"

class QWidget;

// Both functions ask the user for the name of the file.
void ExportPicture(const std::shared_ptr<IViewItem>& view, QWidget* parent); // a JPEG of the whole image
void ExportFilm(const std::shared_ptr<IViewItem>& view, QWidget* parent);    // all its frames

// Writes the film and shows how far it has come. In the end it plays the film if the user wants to. False
// when something is missing.
bool SaveFilm(
    TExportRun& run, const ExportedViews& views, double scale, const QString& fileName, QWidget* parent);
