// Series and files that are dropped on images.
#pragma once

#include <memory>

class ISeriesArea;
class QMimeData;
class TInstance;

// What is dragged from a list of series or images. Ownership goes to the drag.
std::unique_ptr<QMimeData> MakeSeriesDrag(const TInstance& instance);

bool CanBeDropped(const QMimeData& data);
// The area shows the series, at the image that was dragged; files are opened as from the menu.
void DropOn(ISeriesArea& area, const QMimeData& data);
