#include "filters/annotation/CornerTexts.h"

#include <QFontMetricsF>

namespace {

constexpr int kLongestText = 36;
constexpr int kShortenedText = 32;
constexpr double kSmallestLetters = 10.0 / 12; // part of the usual size: 10 pixels on the screen

struct Block
{
    int first; // number of its first line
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

// Chinese, Japanese and Korean: fewer pixels than usual don't hold their strokes.
bool IsDense(QChar letter)
{
    switch (letter.script()) {
    case QChar::Script_Han:
    case QChar::Script_Hiragana:
    case QChar::Script_Katakana:
    case QChar::Script_Hangul:
        return true;
    default:
        return false;
    }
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
    const bool isDense =
        std::ranges::any_of(texts, [](const QString& text) { return std::ranges::any_of(text, IsDense); });
    const double fit = std::min(size.width() / 3 / width, size.height() / 3 / (6.5 * metrics.height()));
    return DrawingStyle(style.GetScale() * std::clamp(fit, isDense ? 1.0 : kSmallestLetters, 1.0));
}

// Of one half, from its edge to the middle. Inner ones go first, and no more than make room for the others.
template <class Line> void LeaveOutEmptyLines(Line edge, Line middle, int room)
{
    auto excess = middle - edge - room;
    for (Line line = middle; line != edge && excess > 0;)
        if ((--line)->isEmpty()) {
            std::rotate(line, line + 1, middle);
            --excess;
        }
}

// The lines of a block that end before the room does, and in any case the one at the edge.
void DrawBlock(const Sheet& sheet, const DrawingStyle& style, const CornerTexts& texts, const Block& block,
    double room, const QColor& colour)
{
    const QFontMetricsF metrics(sheet.painter.font());
    const double lineHeight = std::ceil(metrics.height());
    const bool isBesideRuler = block.isRight != sheet.isRulerLeft;
    const double side = isBesideRuler ? sheet.PlaceBehindRuler() : sheet.edge + sheet.style.Length(7);
    // Up to the orientation letter in the middle
    const double widest = sheet.size.width() / 2 - side - sheet.style.Length(12);

    for (int line = 0; line < block.lines; ++line) {
        const QString& text = texts[block.first + line];
        const int fromEdge = block.isBottom ? block.lines - 1 - line : line;
        const double distance = sheet.PlaceBehindRuler() + fromEdge * lineHeight;
        if (text.isEmpty() || (fromEdge > 0 && distance + lineHeight > room))
            continue;
        const double top = block.isBottom ? sheet.size.height() - distance - lineHeight : distance;
        sheet.Write(style, {side, top, sheet.size.width() - 2 * side, lineHeight},
            (block.isRight ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter,
            metrics.elidedText(text, Qt::ElideRight, widest), colour);
    }
}

}

void DrawCornerTexts(const Sheet& sheet, CornerTexts texts, CornerPlaces places, const QColor& colour)
{
    std::ranges::for_each(texts, Shorten);
    const DrawingStyle style = FitLetters(sheet.style, sheet.size, texts);
    sheet.painter.setFont(style.Font(TextRole::Corner));
    const double room = sheet.size.height() / (places == CornerPlaces::RulerSide ? 2 : 3);
    if (places == CornerPlaces::RulerSide) { // the date of the study is an inner line there
        const double lineHeight = std::ceil(QFontMetricsF(sheet.painter.font()).height());
        const int lines = static_cast<int>((room - sheet.PlaceBehindRuler()) / lineHeight);
        const auto middle = texts.begin() + texts.size() / 2;
        LeaveOutEmptyLines(texts.begin(), middle, lines);
        LeaveOutEmptyLines(texts.rbegin(), std::reverse_iterator(middle), lines);
    }
    for (const Block& block : BlocksOf(places, sheet.isRulerLeft))
        DrawBlock(sheet, style, texts, block, room, colour);
}
