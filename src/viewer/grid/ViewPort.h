// The window of one image.
#pragma once

#include "frame/gui/UserEventsObserver.h"
#include "interfaces/ViewItem.h"
#include "viewer/grid/RightButton.h"

#include <QWidget>

// Paints its view and a frame that shows where the user works, and hands all input to its listeners.
class TViewPort : public QWidget, public IViewPort
{
public:
    TViewPort(ISeriesArea& area, int index, QWidget* parent);
    ~TViewPort() override;

    QWidget* GetWidget() override { return this; }
    std::shared_ptr<IViewItem> GetViewItem() const override { return m_item; }
    // Tells the view where it is shown, and the former one that it is shown here no more.
    void SetViewItem(const std::shared_ptr<IViewItem>& item) override;
    ISeriesArea* GetSeriesArea() const override { return m_area; }
    bool IsSeriesAreaConnected() const override;

    bool GetActive() const override { return m_active; }
    void SetActive(bool active) override { m_active = active; }
    bool GetSelected() const override { return m_selected; }
    void SetSelected(bool selected) override { m_selected = selected; }
    int GetIndex() const override { return m_index; }
    QSize GetClientSize() const override { return size(); }
    int GetDPI() const override { return m_dpi; }
    void SetDPI(int dpi);

    void Invalidate() override;
    void SetFocus() override { setFocus(); }
    void SetCursor(const QCursor& newCursor) override { setCursor(newCursor); }
    QCursor GetCursor() const override { return cursor(); }
    IUserEventsObserver& GetUserEvents() override { return m_events; }

    // Gives the listener the input as long as the viewport lives.
    void SendInputTo(IUserEvents* listener, UserEventKinds kinds);
    // Leaves its area and its view; it may live on while an event of it is being handled.
    void Detach();

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    void enterEvent(QEnterEvent*) override;
    void leaveEvent(QEvent*) override;
    void focusInEvent(QFocusEvent*) override;
    void focusOutEvent(QFocusEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    void Press(const MouseInput& input);
    void OpenMenu(const MouseInput& input);
    void PaintFrame(QPainter& painter) const;

    ISeriesArea* m_area;
    const int m_index;
    int m_dpi = kMonitorDPI;
    std::shared_ptr<IViewItem> m_item;
    bool m_active = false;
    bool m_selected = false;
    std::optional<QPoint> m_pressed; // while the pointer has gone no further than a click
    TRightButton m_rightButton;
    int m_wheelDelta = 0; // what is left of fine wheel movements
    TUserEventsObserver m_events;
    std::vector<Subscription> m_listeners;
};
