/*
 * Makes one tile for each cell of a display format, in the order of the cell indices, and
 * recalculates them once a new text has been parsed.
 */
#include "viewer/grid/PrintLayout.h"

#include "platform/Exception.h"

namespace {

constexpr int kSpacing = 1; // pixels between tiles

}

void TPrintLayout::SetDisplayFormat(const QString& text)
{
    if (text.trimmed().isEmpty())
        throw EAbort(QStringLiteral("INVALID DISPLAY FORMAT ID"));
    m_format = ParseDisplayFormat(text);
    Update();
}

std::vector<QRect> TPrintLayout::CalculateTiles() const
{
    std::vector<QRect> tiles;
    for (int i = 0; i < m_format.CountCells(); ++i)
        tiles.push_back(GetDisplayFormatCellRect(m_format, i, GetBounds(), kSpacing));
    return tiles;
}
