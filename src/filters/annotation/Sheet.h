// The picture that annotations are drawn on.
#pragma once

#include "filters/drawing/DrawingStyle.h"

#include <QFontMetrics>
#include <QStyle>

struct Sheet
{
    QPainter& painter;
    DrawingStyle style;
    QSizeF size;     // pixels
    double edge = 0; // distance from the edge that stays free for the frame of the tile
    // On images of a breast the ruler and long texts stand on the side where no tissue is.
    bool isRulerLeft = true;
    // Takes the places of all texts, which aren't drawn then.
    std::vector<QRectF>* places = nullptr;

    // Distances of a ruler from the edge of the picture, and of what stands behind it.
    double RulerPlace() const { return edge + style.Length(3); }
    double TickLength() const { return style.Length(7); }
    double PlaceBehindRuler() const { return RulerPlace() + TickLength() + style.Length(3); }

    // In the painter's font, which may have a style of its own.
    void Write(const DrawingStyle& letters, const QRectF& place, Qt::Alignment alignment, const QString& text,
        const QColor& colour) const
    {
        if (!places)
            letters.DrawText(painter, place, alignment, text, colour);
        else if (!text.isEmpty())
            places->push_back(PlaceOf(place, alignment, text));
    }
    // What a text takes of the place that it is given.
    QRectF PlaceOf(const QRectF& place, Qt::Alignment alignment, const QString& text) const
    {
        const QSize size = QFontMetrics(painter.font()).size(Qt::TextSingleLine, text);
        return QStyle::alignedRect(Qt::LeftToRight, alignment, size, place.toAlignedRect());
    }
};
