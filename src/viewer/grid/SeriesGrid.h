// The series of a viewer window side by side.
#pragma once

#include "interfaces/Viewer.h"
#include "viewer/grid/PrintLayout.h"

#include <QWidget>

class TSeriesArea;

class TSeriesGrid : public QWidget, public ISeriesGrid
{
public:
    // A print preview has no owner.
    TSeriesGrid(IViewerWindow* owner, QWidget* parent);
    ~TSeriesGrid() override;

    IViewerWindow* GetOwner() const override { return m_owner; }
    int GetSeriesAreaCount() const override { return static_cast<int>(m_areas.size()); }
    ISeriesArea* GetSeriesArea(int index) const override; // null outside the grid
    ISeriesArea* GetFirstEmptySeriesArea() const override;
    const std::vector<TSeriesArea*>& GetAreas() const { return m_areas; }

    // When the active area would go, the first one goes in its place. An empty one gives way to the first
    // that shows something.
    void SetLayout(int columns, int rows) override;
    // Parts a print preview as the film, for good. An EAbort tells what is wrong with the Image Display
    // Format.
    void SetDisplayFormat(const QString& format);
    const TSimpleLayout& GetLayout() const { return m_layout; }
    void ClearAll() override;

    // Goes to the next area, or to the one before; the last and the first are neighbours.
    void FocusNextSeriesArea(bool forward = true);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent*) override;

private:
    const TLayout& GetTileLayout() const;
    int IndexToKeep() const; // the area that stays when the grid shrinks
    void RearrangeSeriesAreas();
    void AddSeriesArea();
    void RemoveSeriesArea(int index);

    IViewerWindow* m_owner;
    std::vector<TSeriesArea*> m_areas;
    TMMSimpleLayout m_layout;
    std::unique_ptr<TPrintLayout> m_film; // takes the place of m_layout in a print preview
    bool m_isRearranging = false;
};
