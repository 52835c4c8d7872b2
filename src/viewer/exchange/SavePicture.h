// Images as picture files for other programs.
#pragma once

#include <QImage>

#include <memory>

class IViewItem;
class QWidget;

// A JPEG. What was there before stays when it can't be written.
void SavePicture(const QImage& picture, const QString& fileName);

// Asks for the name.
void ExportPicture(const std::shared_ptr<IViewItem>& view, QWidget* parent);
