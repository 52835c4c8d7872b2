#include "viewer/grid/PrintLayout.h"

#include "platform/Exception.h"

void TPrintLayout::SetDisplayFormat(const QString& text)
{
    if (text.trimmed().isEmpty())
        throw EAbort(QStringLiteral("INVALID DISPLAY FORMAT ID"));
    m_format = ParseDisplayFormat(text);
    m_spacing = 1;
    Update();
}

void TPrintLayout::SetSpacing(int spacing)
{
    if (std::exchange(m_spacing, spacing) != spacing)
        Update();
}

std::vector<QRect> TPrintLayout::CalculateTiles() const
{
    std::vector<QRect> tiles;
    for (int i = 0; i < m_format.CountCells(); ++i)
        tiles.push_back(GetDisplayFormatCellRect(m_format, i, GetBounds(), m_spacing));
    return tiles;
}
