#include "print/dialogs/DisplayFormatPicture.h"

#include <QPainter>

void DrawDisplayFormat(QPainter& painter, const QRect& area, const QColor& fill, const QColor& pen, int gap,
    const QString& format, bool isLandscape)
{
    const int count = CountDisplayFormatCells(format);
    if (count == 0)
        return;
    const DisplayFormat parsed = ParseDisplayFormat(format);
    painter.setPen(pen);
    painter.setBrush(fill);
    for (int i = 0; i < count; ++i)
        painter.drawRect(GetDisplayFormatCellRect(parsed, i, area, gap, isLandscape).adjusted(0, 0, -1, -1));
}
