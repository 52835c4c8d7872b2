#include "filters/annotation/CornerTexts.h"

#include <QFontMetricsF>

namespace {

constexpr int kLongestText = 36;
constexpr int kShortenedText = 32;
constexpr double kSmallestLetters = 10.0 / 12; // of the usual ones: 10 pixels on the screen

struct Block
{
    int first; // line
    int lines;
    bool isRight;
    bool isBottom;
};

std::vector<Block> BlocksOf(CornerPlaces places, bool isRulerLeft)
{
    if (places == CornerPlaces::RulerSide)
        return {{0, 12, !isRulerLeft, false}, {12, 12, !isRulerLeft, true}};
    return {{0, 6, false, false}, {6, 6, false, true}, {12, 6, true, false}, {18, 6, true, true}};
}

void Shorten(QString& text)
{
    if (text.size() > kLongestText)
        text = text.left(kShortenedText) + QStringLiteral("...");
}

// Six lines are to stay in the upper and lower third, and a text in the left and right one.
DrawingStyle FitLetters(const DrawingStyle& style, QSizeF size, const CornerTexts& texts)
{
    const QFontMetricsF metrics(style.Font(TextRole::Corner));
    double width = 1;
    for (const QString& text : texts)
        if (!text.isEmpty())
            width = std::max(width, metrics.horizontalAdvance(text));
    const double fit = std::min(size.width() / 3 / width, size.height() / 3 / (6.5 * metrics.height()));
    return DrawingStyle(style.GetScale() * std::clamp(fit, kSmallestLetters, 1.0));
}

}

void DrawCornerTexts(const Sheet& sheet, CornerTexts texts, CornerPlaces places, const QColor& colour)
{
    std::ranges::for_each(texts, Shorten);
    const DrawingStyle style = FitLetters(sheet.style, sheet.size, texts);
    const QFont font = style.Font(TextRole::Corner);
    const QFontMetricsF metrics(font);
    const double lineHeight = std::ceil(metrics.height());
    const double widest = sheet.size.width() / 2 - sheet.style.Length(20);
    const double verticalMargin = sheet.PlaceBehindRuler();
    sheet.painter.setFont(font);

    for (const Block& block : BlocksOf(places, sheet.isRulerLeft)) {
        const double room =
            places == CornerPlaces::RulerSide ? sheet.size.height() / 2 : sheet.size.height() / 3;
        const double margin = block.isRight != sheet.isRulerLeft ? sheet.PlaceBehindRuler()
                                                                 : sheet.edge + sheet.style.Length(7);
        for (int line = 0; line < block.lines; ++line) {
            const int fromEdge = block.isBottom ? block.lines - 1 - line : line;
            const QString& text = texts[block.first + line];
            if (text.isEmpty() || (fromEdge > 0 && verticalMargin + (fromEdge + 1) * lineHeight > room))
                continue;
            const double distance = verticalMargin + fromEdge * lineHeight;
            const double top = block.isBottom ? sheet.size.height() - distance - lineHeight : distance;
            style.DrawText(sheet.painter, {margin, top, sheet.size.width() - 2 * margin, lineHeight},
                (block.isRight ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter,
                metrics.elidedText(text, Qt::ElideRight, widest), colour);
        }
    }
}
