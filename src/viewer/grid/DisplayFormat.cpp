/*
 * Reads and writes the text of a display format and computes where each image lies on the film.
 * ParseDisplayFormat takes the kind from the prefix, checks the numbers after it against fixed
 * limits and raises an EAbort when they don't fit. For a cell's rectangle each kind is seen as
 * lines of cells, with one slot across and one down, which are exchanged for columns and for
 * landscape films.
 */
#include "viewer/grid/DisplayFormat.h"

#include "platform/Exception.h"

#include <QStringList>

#include <algorithm>
#include <numeric>

namespace {

// In the order of Kind: reading and writing both use the position here as its value.
constexpr QLatin1String kKindNames[] = {
    QLatin1String("STANDARD\\"), QLatin1String("ROW\\"), QLatin1String("COL\\")};
constexpr int kMostLines = 15;         // columns or rows
constexpr int kMostImagesOfALine = 25; // in ROW and COL
constexpr int kMostImages = 199;

// -1 for what is no number.
int ToNumber(const QString& text)
{
    bool isNumber = false;
    const int number = text.trimmed().toInt(&isNumber);
    // An empty piece, as in "ROW\2,,3", gives -1 as well and fails the range check of the parser.
    return isNumber ? number : -1;
}

// One of several equal parts of a length.
struct Slot
{
    int index;
    int count;

    Slot Reversed() const { return {count - 1 - index, count}; }
    // Where it begins and ends.
    std::pair<int, int> Of(int start, int length, int gap) const
    {
        const int whole = length + gap;
        // The gap is added once to the length and taken off each part, so the last part ends
        // exactly at the end. A length of 100 with a gap of 10 in three parts gives 0 to 26, 36 to
        // 63 and 73 to 100; what doesn't divide evenly is spread.
        return {start + whole * index / count, start + whole * (index + 1) / count - gap};
    }
};

}

int DisplayFormat::CountCells() const
{
    return kind == Kind::Standard ? numbers[0] * numbers[1]
                                  : std::accumulate(numbers.begin(), numbers.end(), 0);
}

QString DisplayFormat::ToText() const
{
    QStringList texts;
    for (const int number : numbers)
        texts << QString::number(number);
    return kKindNames[static_cast<int>(kind)] + texts.join(u',');
}

DisplayFormat ParseDisplayFormat(const QString& text)
{
    const QString plain = text.trimmed();
    if (plain.isEmpty())
        return {};
    const EAbort invalid(QStringLiteral("INVALID DISPLAY FORMAT ID: ") + plain);
    const auto name =
        std::ranges::find_if(kKindNames, [&](QLatin1String kindName) { return plain.startsWith(kindName); });
    if (name == std::end(kKindNames))
        throw invalid;

    DisplayFormat format{static_cast<DisplayFormat::Kind>(name - std::begin(kKindNames)), {}};
    for (const QString& number : plain.mid(name->size()).split(u','))
        format.numbers.push_back(ToNumber(number));

    const bool isStandard = format.kind == DisplayFormat::Kind::Standard;
    const int most = isStandard ? kMostLines : kMostImagesOfALine;
    const bool fits = isStandard ? format.numbers.size() == 2 : format.numbers.size() <= kMostLines;
    if (!fits || std::ranges::any_of(format.numbers, [&](int number) { return number < 0 || number > most; }))
        throw invalid;
    if (std::ranges::count(format.numbers, 0) > 0)
        throw EAbort(QStringLiteral("INVALID DISPLAY FORMAT ID (One Parameter is 0)"));
    // Needed although each number is within its limit: "STANDARD\15,15" would have 225 cells.
    if (format.CountCells() > kMostImages)
        throw invalid;
    return format;
}

int CountDisplayFormatCells(const QString& text)
{
    try {
        return ParseDisplayFormat(text).CountCells();
    } catch (const EAbort&) {
        return 0;
    }
}

QRect GetDisplayFormatCellRect(
    const DisplayFormat& format, int index, const QRect& area, int gap, bool isLandscape)
{
    // "STANDARD\3,2" becomes two lines of three. Index 4 then leaves the first line and is the
    // second image of the next one.
    const std::vector<int> lines = format.kind == DisplayFormat::Kind::Standard
        ? std::vector<int>(format.numbers[1], format.numbers[0])
        : format.numbers;
    const int lineCount = static_cast<int>(lines.size());
    int line = 0;
    for (; line < lineCount - 1 && index >= lines[line]; ++line)
        index -= lines[line];

    Slot across{index, lines[line]};
    Slot down{line, lineCount};
    if (format.kind == DisplayFormat::Kind::Column)
        std::swap(across, down);
    // Turns the layout to the left: lines become columns, and the first image of a line lies at
    // the bottom. With "STANDARD\3,2" image 0 goes to the lower left corner. The pair is complete
    // before either slot is overwritten.
    if (isLandscape)
        std::tie(across, down) = std::pair(down, across.Reversed());
    const auto [left, right] = across.Of(area.left(), area.width(), gap);
    const auto [top, bottom] = down.Of(area.top(), area.height(), gap);
    return {left, top, right - left, bottom - top};
}
