// The magnifying glass.
#pragma once

#include "filters/framework/Filter.h"
#include "filters/interaction/ToolCursors.h"
#include "interfaces/UserEvents.h"

// Shows the pixels around the pointer as the view has them, without texts and drawings, larger by the factor
// of the settings. It lies over the window, so that it is whole at the edges of a tile.
class TMagnifier : public QWidget
{
public:
    TMagnifier(IViewPort& viewPort, const std::shared_ptr<IViewItem>& view);

    void ShowPoint(QPoint position); // in the viewport

protected:
    bool eventFilter(QObject* tile, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    bool IsUpToDate() const;
    void TakeImage(); // takes the one that the viewport shows now

    IViewPort& m_viewPort;
    std::shared_ptr<IViewItem> m_source;
    std::shared_ptr<IViewItem> m_view; // the same image, shown nowhere else
    QPoint m_position;
};

// Holds the glass while a button is down. It draws nothing on the views.
class TMagnifierFilter : public TFilter, public IUserEvents
{
public:
    TMagnifierFilter();

    std::shared_ptr<IFilterSetting> StartSetting(IViewItem&) override { return nullptr; }
    bool CanHandle(IViewItem& view) const override;
    // The other buttons keep their tools.
    bool IsApplicable(IViewPort& viewPort, const MouseInput& input) const override;

    void MouseDown(IViewPort& viewPort, const MouseInput& input) override;
    void MouseMove(IViewPort& viewPort, const MouseInput& input) override;
    void MouseUp(IViewPort&, const MouseInput&) override { MouseLost(); }
    void MouseLost() override;

private:
    QPointer<TMagnifier> m_glass; // belongs to the window
    TCursorSaver m_cursor;
};
