/*
 * Converts study relations to and from their text, and keeps the display sets of a layout in step
 * with its grid. An area is found at row * columns + column, so the sets and both dimensions have
 * to change together.
 */
#include "viewer/protocols/HangingProtocol.h"

#include <algorithm>
#include <array>

namespace {

// Indexed by the value of TStudyRelationType, so both must keep the same order.
constexpr std::array kRelations{"None", "Primary", "Prior1", "Prior2", "Prior3"};

}

QString ToText(TStudyRelationType relation)
{
    return QString::fromLatin1(kRelations[static_cast<int>(relation)]);
}

TStudyRelationType RelationFromText(const QString& text)
{
    const auto found = std::ranges::find_if(kRelations, [&](const char* relation) {
        return text.trimmed().compare(QLatin1String(relation), Qt::CaseInsensitive) == 0;
    });
    return found == kRelations.end() ? TStudyRelationType::None
                                     : static_cast<TStudyRelationType>(found - kRelations.begin());
}

bool TDisplaySet::IsValid() const
{
    const bool saysWhich = !seriesDescription.isEmpty() || !seriesNumber.isEmpty();
    // Both or neither: an empty set is valid, Primary without description and number isn't.
    return (studyRelation != TStudyRelationType::None) == saysWhich;
}

void THangingProtocolLayout::SetGrid(int newRows, int newColumns)
{
    std::vector<TDisplaySet> sets(static_cast<std::size_t>(newRows) * newColumns);
    // Still reads with the former width: from 2x2 to 2x3, the set at index 2 (row 1, column 0)
    // moves to index 3. Areas beyond the new grid are dropped.
    for (int row = 0; row < std::min(rows, newRows); ++row)
        for (int column = 0; column < std::min(columns, newColumns); ++column)
            sets[row * newColumns + column] = displaySets[row * columns + column];
    displaySets = std::move(sets);
    rows = newRows;
    columns = newColumns;
}

const THangingProtocolLayout* THangingProtocol::FindLayout(const QString& section) const
{
    const auto found = std::ranges::find(layouts, section, &THangingProtocolLayout::section);
    return found == layouts.end() ? nullptr : &*found;
}
