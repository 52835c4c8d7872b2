/*
 * Turns a rectangle into a list of tiles, row by row. The setters store a new value and call
 * Update, which asks the virtual CalculateTiles for the tiles and then calls the change callback;
 * a setter that finds nothing new does neither. Columns and rows are divided separately as
 * one-dimensional spans and then crossed. For two monitors the columns are divided once on each
 * side of the boundary.
 */
#include "viewer/grid/Layout.h"

#include "foundation/ini/IniFile.h"
#include "platform/DataFolder.h"
#include "viewer/grid/Colours.h"

#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <QWidget>

namespace {

struct Span
{
    int start = 0;
    int length = 0;
};

// Equal parts with the spacing between them; what doesn't divide stays free at the end.
std::vector<Span> Divide(Span whole, int count, int spacing)
{
    // One spacing is added to the length because the last part needs none after it. A length of
    // 100 in 3 parts with spacing 1 gives a step of 33: parts of 32 at 0, 33 and 66, and 2 pixels
    // left over.
    const int step = (whole.length + spacing) / count;
    std::vector<Span> parts;
    for (int i = 0; i < count; ++i)
        parts.push_back({whole.start + i * step, std::max(0, step - spacing)});
    return parts;
}

// Rows run outside and columns inside, so the tile index is row * columns + column. TSeriesArea
// counts its views in the same order.
std::vector<QRect> Cross(const std::vector<Span>& columns, const std::vector<Span>& rows)
{
    std::vector<QRect> tiles;
    for (const Span& row : rows)
        for (const Span& column : columns)
            tiles.emplace_back(column.start, row.start, column.length, row.length);
    return tiles;
}

Span Width(const QRect& bounds)
{
    return {bounds.left(), bounds.width()};
}

Span Height(const QRect& bounds)
{
    return {bounds.top(), bounds.height()};
}

// Where the user says that the monitors meet; 0 when the system knows.
int ConfiguredCenter()
{
    // Read once for the whole run, so a later change of the setting has no effect until the next
    // start. A missing or unreadable number becomes 0.
    static const int center = TIniFile::Load(DataPath(kDisplayIni))
                                  .Value(QStringLiteral("Multimonitor"), QStringLiteral("Center"))
                                  .value_or(QString())
                                  .toInt();
    return center;
}

// Where two monitors meet on the desktop; nothing when the rectangle lies on one monitor.
std::optional<int> FindBoundary(const QRect& onDesktop)
{
    if (const int center = ConfiguredCenter())
        return center;
    const auto screens = QGuiApplication::screens();
    // QRect::right() is the last pixel inside: on a primary monitor 1920 wide, a rectangle ending
    // at 1919 still lies on one monitor, and one ending at 1920 reaches over.
    if (screens.size() < 2 || onDesktop.left() != 0
        || onDesktop.right() < QGuiApplication::primaryScreen()->geometry().width())
        return std::nullopt;
    return screens[1]->geometry().left();
}

}

void TLayout::SetTileRect(const QRect& bounds)
{
    // Stopping here also ends the circle in which a change callback places the tiles again with
    // the same bounds.
    if (bounds == m_bounds)
        return;
    m_bounds = bounds;
    Update();
}

void TLayout::PaintSeparators(QPainter& painter, const QRect& owner, const QColor& colour) const
{
    painter.fillRect(owner, kBackground);
    // The first and last tile span the whole grid, so at least one tile must exist.
    painter.fillRect(m_tiles.front().united(m_tiles.back()), colour);
}

void TLayout::Update()
{
    m_tiles = CalculateTiles();
    if (m_onChange)
        m_onChange();
}

void TSimpleLayout::SetGrid(int columns, int rows, int spacing)
{
    columns = std::max(1, columns);
    rows = std::max(1, rows);
    spacing = std::max(1, spacing);
    // Compared after the limits are applied, so asking for 0 columns when there is 1 changes
    // nothing and calls nobody.
    if (std::tie(columns, rows, spacing) == std::tie(m_columns, m_rows, m_spacing))
        return;
    std::tie(m_columns, m_rows, m_spacing) = std::tie(columns, rows, spacing);
    Update();
}

std::vector<QRect> TSimpleLayout::CalculateTiles() const
{
    return Cross(
        Divide(Width(GetBounds()), m_columns, m_spacing), Divide(Height(GetBounds()), m_rows, m_spacing));
}

void TMMSimpleLayout::SetTileState(const QWidget& control, const QRect& bounds)
{
    // The boundary is found on the desktop and brought back to the control: with monitors meeting
    // at 1920 and a control that starts at 100, it is 1820. When boundary and bounds both change,
    // the callback runs twice, first with the new boundary and the old bounds.
    const QPoint origin = control.mapToGlobal(QPoint(0, 0));
    const auto boundary = FindBoundary(bounds.translated(origin));
    SetMonitorBoundary(boundary ? std::optional(*boundary - origin.x()) : std::nullopt);
    SetTileRect(bounds);
}

void TMMSimpleLayout::SetMonitorBoundary(std::optional<int> x)
{
    if (std::exchange(m_boundary, x) != x)
        Update();
}

std::vector<QRect> TMMSimpleLayout::CalculateTiles() const
{
    const QRect& bounds = GetBounds();
    const bool splits = m_boundary && GetColumns() % 2 == 0 && *m_boundary > bounds.left()
        && *m_boundary < bounds.right() + 1;
    if (!splits)
        return TSimpleLayout::CalculateTiles();

    // Each side gets half the columns, so their widths may differ. With 4 columns, spacing 1, a
    // width of 200 and the boundary at 120, the left tiles are 59 wide at 0 and 60, the right ones
    // 39 wide at 120 and 160.
    const int half = GetColumns() / 2;
    const int left = *m_boundary - bounds.left();
    std::vector<Span> columns = Divide({bounds.left(), left}, half, GetSpacing());
    const auto right = Divide({*m_boundary, bounds.width() - left}, half, GetSpacing());
    columns.insert(columns.end(), right.begin(), right.end());
    return Cross(columns, Divide(Height(bounds), GetRows(), GetSpacing()));
}
