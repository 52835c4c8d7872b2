// A part of an image as an image of its own.
#pragma once

#include "interfaces/ViewItem.h"

#include <QRect>

// The part that is cut for a rectangle that the user drew: within the image, and of even width and height
// where there is room. Empty: nothing of it lies on the image.
QRect PartToCut(const QRect& drawn, QSize image);

struct CutImage
{
    QString sopInstanceUID;
    QString seriesInstanceUID; // of a series of its own
};

// The frame that the view shows, with its units and the size by which it is measured there. Both write a new
// file and raise, without leaving one, when it can't be made.
CutImage CutShownFrame(IViewItem& view, const QRect& part, const QString& fileName);

// The image as its device made it, with all that its file tells. Not for films.
CutImage CutStoredImage(IDataItem& item, const QRect& part, const QString& fileName);
