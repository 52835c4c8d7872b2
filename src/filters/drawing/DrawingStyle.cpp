/*
 * Turns sizes given for an ordinary screen into fonts, pens and text for a picture of another
 * resolution. One factor, fixed when the style is made, scales them all. For a view it comes from
 * its DPI divided by kMonitorDPI: at twice the DPI, a corner text of 12 pixels gets 24.
 */
#include "filters/drawing/DrawingStyle.h"

#include "interfaces/ViewItem.h"

#include <QStyle>
#include <QTextLayout>

namespace {

struct Letters
{
    TextRole role;
    int height; // pixels
    QFont::Weight weight;
};
// Font uses the row it finds without a check, so each TextRole needs one here.
constexpr Letters kLetters[] = {
    {TextRole::Corner, 12, QFont::Normal},
    {TextRole::Letter, 16, QFont::Bold},
    {TextRole::Ruler, 11, QFont::Normal},
    {TextRole::Label, 12, QFont::Normal},
};

// Only on the screen may letters be too small to be read: there a print is shown smaller than it will be.
double ScaleOf(const IViewItem& view)
{
    const double scale = static_cast<double>(view.GetRenderDPI()) / kMonitorDPI;
    return view.IsForScreen() ? scale : std::max(scale, 1.0);
}

}

DrawingStyle::DrawingStyle(const IViewItem& view)
    : DrawingStyle(ScaleOf(view))
{
}

QFont DrawingStyle::Font(TextRole role) const
{
    const Letters& letters = *std::ranges::find(kLetters, role, &Letters::role);
    QFont font(QStringLiteral("DejaVu Sans"));
    font.setPixelSize(std::max(RoundHalfUp(Length(letters.height)), 1));
    font.setWeight(letters.weight);
    font.setStyleStrategy(QFont::NoSubpixelAntialias); // else letters get coloured fringes
    return font;
}

QPen DrawingStyle::Pen(const QColor& colour, double width, Qt::PenStyle line) const
{
    QColor seen = colour;
    // At scale 0.5 a line of width 1 is drawn one pixel wide with half its opacity; one of width 3
    // has 1.5 pixels, keeps its full colour and is rounded to 2.
    if (m_scale < 1) // lines fade where they would be thinner than a pixel
        seen.setAlphaF(colour.alphaF() * static_cast<float>(std::min(Length(width), 1.0)));
    return QPen(seen, std::max(RoundHalfUp(Length(width)), 1), line, Qt::FlatCap);
}

void DrawingStyle::DrawText(QPainter& painter, const QRectF& place, Qt::Alignment alignment,
    const QString& text, const QColor& colour, bool withEdge) const
{
    QTextLayout layout(text, painter.font());
    layout.beginLayout();
    const QTextLine line = layout.createLine();
    layout.endLayout();
    if (!line.isValid())
        return;
    const QRectF size = line.naturalTextRect();
    // The layout is drawn from its origin, which needn't be the corner of the text's rectangle,
    // hence the subtraction.
    const QPointF corner =
        QStyle::alignedRect(Qt::LeftToRight, alignment, size.size().toSize(), place.toAlignedRect()).topLeft()
        - size.topLeft();

    // Four black copies, shifted diagonally by the scaled pixel, lie under the coloured text and
    // so must be drawn first.
    if (withEdge) {
        const double width = std::max(RoundHalfUp(m_scale), 1);
        painter.setPen(Qt::black);
        for (const QPointF side : {QPointF(-1, -1), QPointF(1, -1), QPointF(-1, 1), QPointF(1, 1)})
            layout.draw(&painter, corner + side * width);
    }
    painter.setPen(colour);
    layout.draw(&painter, corner);
}
