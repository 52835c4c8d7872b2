#include "viewer/grid/PrintLayout.h"

#include "platform/Exception.h"

#include <QStringList>

#include <numeric>

namespace {

constexpr QLatin1String kKindNames[] = {
    QLatin1String("STANDARD\\"), QLatin1String("ROW\\"), QLatin1String("COL\\")};
constexpr int kMostLines = 15;         // columns or rows
constexpr int kMostImagesOfALine = 25; // in ROW and COL
constexpr int kMostImages = 199;

// Part number index of a length with the spacing between the parts.
std::pair<int, int> PartOf(int start, int length, int index, int count, int spacing)
{
    const int whole = length + spacing;
    return {start + whole * index / count, start + whole * (index + 1) / count - spacing};
}

// -1 for what is no number.
int ToNumber(const QString& text)
{
    bool isNumber = false;
    const int number = text.trimmed().toInt(&isNumber);
    return isNumber ? number : -1;
}

}

TPrintLayout::Format TPrintLayout::Parse(const QString& text)
{
    const EAbort invalid(QStringLiteral("INVALID DISPLAY FORMAT ID: ") + text);
    const auto name =
        std::ranges::find_if(kKindNames, [&](QLatin1String kindName) { return text.startsWith(kindName); });
    if (name == std::end(kKindNames))
        throw invalid;

    Format format{static_cast<Kind>(name - std::begin(kKindNames)), {}};
    for (const QString& number : text.mid(name->size()).split(','))
        format.numbers.push_back(ToNumber(number));

    const bool isStandard = format.kind == Kind::Standard;
    const int most = isStandard ? kMostLines : kMostImagesOfALine;
    const bool fits = isStandard ? format.numbers.size() == 2 : format.numbers.size() <= kMostLines;
    if (!fits || std::ranges::any_of(format.numbers, [&](int number) { return number < 0 || number > most; }))
        throw invalid;
    if (std::ranges::count(format.numbers, 0) > 0)
        throw EAbort(QStringLiteral("INVALID DISPLAY FORMAT ID (One Parameter is 0)"));
    const int images = isStandard ? format.numbers[0] * format.numbers[1]
                                  : std::accumulate(format.numbers.begin(), format.numbers.end(), 0);
    if (images > kMostImages)
        throw invalid;
    return format;
}

void TPrintLayout::SetDisplayFormat(const QString& text)
{
    m_format = Parse(text.trimmed());
    m_spacing = 1;
    Update();
}

QString TPrintLayout::GetDisplayFormat() const
{
    QStringList numbers;
    for (const int number : m_format.numbers)
        numbers << QString::number(number);
    return kKindNames[static_cast<int>(m_format.kind)] + numbers.join(',');
}

void TPrintLayout::SetSpacing(int spacing)
{
    if (std::exchange(m_spacing, spacing) != spacing)
        Update();
}

std::vector<QRect> TPrintLayout::CalculateTiles() const
{
    const QRect& bounds = GetBounds();
    const bool byColumns = m_format.kind == Kind::Column;
    const std::vector<int> lines = m_format.kind == Kind::Standard
        ? std::vector<int>(m_format.numbers[1], m_format.numbers[0])
        : m_format.numbers;
    const int lineCount = static_cast<int>(lines.size());

    std::vector<QRect> tiles;
    for (int line = 0; line < lineCount; ++line)
        for (int place = 0; place < lines[line]; ++place) {
            const auto [left, right] = byColumns
                ? PartOf(bounds.left(), bounds.width(), line, lineCount, m_spacing)
                : PartOf(bounds.left(), bounds.width(), place, lines[line], m_spacing);
            const auto [top, bottom] = byColumns
                ? PartOf(bounds.top(), bounds.height(), place, lines[line], m_spacing)
                : PartOf(bounds.top(), bounds.height(), line, lineCount, m_spacing);
            tiles.emplace_back(left, top, right - left, bottom - top);
        }
    return tiles;
}
