// The letters and lines of everything that is drawn on images.
#pragma once

#include <QFont>
#include <QPainter>
#include <QPen>

class IViewItem;

enum class TextRole
{
    Corner, // patient, study and image
    Letter, // of the orientation: "L", "R"
    Ruler,
    Label // beside a line or a measurement
};

// Sizes are given in pixels of an ordinary screen. Pictures of a higher resolution get larger letters and
// thicker lines, so that a print has the proportions of the screen. Any thread.
class DrawingStyle
{
public:
    explicit DrawingStyle(double scale = 1)
        : m_scale(scale)
    {
    }
    explicit DrawingStyle(const IViewItem& view);

    double GetScale() const { return m_scale; }
    double Length(double pixels) const { return pixels * m_scale; }

    QFont Font(TextRole role) const;
    // Lines are whole pixels wide, at least one.
    QPen Pen(const QColor& colour, double width = 1, Qt::PenStyle line = Qt::SolidLine) const;

    // Writes one line of text in the painter's font. The dark edge keeps it readable on any grey.
    void DrawText(QPainter& painter, const QRectF& place, Qt::Alignment alignment, const QString& text,
        const QColor& colour, bool withEdge = true) const;

private:
    double m_scale;
};
