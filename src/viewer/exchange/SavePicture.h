// Images as picture files for other programs.
#pragma once

#include <QImage>

class IViewItem;
class QWidget;

// The shown frame as the view has it: the whole image, turned and windowed, in its own size. Raises when it
// can't be rendered.
QImage MakePicture(IViewItem& view);

// A JPEG. What was there before stays when it can't be written.
void SavePicture(const QImage& picture, const QString& fileName);

// Asks for the name.
void ExportPicture(IViewItem& view, QWidget* parent);
