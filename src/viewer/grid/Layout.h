// Rectangles divided into tiles: areas of a viewer window, viewports of an area.
#pragma once

#include <QRect>

#include <functional>
#include <optional>
#include <vector>

class QPainter;
class QWidget;

// Holds the tiles of a rectangle and tells its owner when they changed. Main thread only.
class TLayout
{
public:
    using ChangeEvent = std::function<void()>;

    virtual ~TLayout() = default;

    void SetOnChange(ChangeEvent event) { m_onChange = std::move(event); }

    void SetTileRect(const QRect& bounds);
    const QRect& GetBounds() const { return m_bounds; }

    const std::vector<QRect>& GetTiles() const { return m_tiles; }
    int GetTileCount() const { return static_cast<int>(m_tiles.size()); }
    virtual int GetColumns() const { return GetTileCount(); }

    // Fills the owner's rectangle but shows the colour only between tiles, not where some pixels are left
    // over.
    void PaintSeparators(QPainter& painter, const QRect& owner, const QColor& colour) const;

protected:
    virtual std::vector<QRect> CalculateTiles() const = 0;
    void Update(); // after each change of what the tiles depend on

private:
    QRect m_bounds;
    std::vector<QRect> m_tiles;
    ChangeEvent m_onChange;
};

// Columns and rows of equal tiles, in the order in which one reads.
class TSimpleLayout : public TLayout
{
public:
    TSimpleLayout() { Update(); }

    // Values below 1 count as 1.
    void SetGrid(int columns, int rows, int spacing = 1);
    int GetColumns() const override { return m_columns; }
    int GetRows() const { return m_rows; }
    int GetSpacing() const { return m_spacing; }

protected:
    std::vector<QRect> CalculateTiles() const override;

private:
    int m_columns = 1;
    int m_rows = 1;
    int m_spacing = 1; // pixels between tiles
};

// The same for windows that reach over two monitors: no tile lies on both when the columns can be shared out.
class TMMSimpleLayout : public TSimpleLayout
{
public:
    // Divides this part of the control.
    void SetTileState(const QWidget& control, const QRect& bounds);
    // Where the second monitor begins, in the coordinates of the bounds.
    void SetMonitorBoundary(std::optional<int> x);

protected:
    std::vector<QRect> CalculateTiles() const override;

private:
    std::optional<int> m_boundary;
};
