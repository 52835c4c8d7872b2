/*
 * Turns Qt events of one image widget into calls on the observer m_events, from which the
 * listeners get them, and paints the view item with a frame on top. The viewport and its view item
 * refer to each other, and SetViewItem keeps both directions in step. Mouse presses and releases
 * pass through m_rightButton first, which may keep them back for the context menu. After Detach
 * the area and the item are null, so handlers that need either of them test for it.
 */
#include "viewer/grid/ViewPort.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/MainThread.h"
#include "viewer/grid/Colours.h"
#include "viewer/grid/ImageMenu.h"
#include "viewer/grid/SeriesDrop.h"
#include "viewer/grid/StyledFrame.h"

#include <QMouseEvent>
#include <QPaintEvent>
#include <QPainter>

namespace {

constexpr int kWheelNotch = 120;

MouseInput InputOf(const QMouseEvent& event)
{
    return {event.position().toPoint(), event.button(), event.buttons(), event.modifiers()};
}

// A quick turn of the wheel goes far in a long series, when the user wants that.
int StepsFor(int notches, const ISeriesArea* area)
{
    constexpr int kViewsPerStep = 33;
    // A single notch moves by one view even in long series. With 100 views, two notches become 2 *
    // (100 / 33) = 6 steps; the factor is at least 1, and the sign of the direction is kept.
    if (!area || std::abs(notches) < 2 || !ViewerInternalConfig().EnableAcceleratedScrolling)
        return notches;
    return notches * std::max(1, static_cast<int>(area->GetViews().size()) / kViewsPerStep);
}

}

TViewPort::TViewPort(ISeriesArea& area, int index, QWidget* parent)
    : QWidget(parent)
    , m_area(&area)
    , m_index(index)
    , m_rightButton([this](const MouseInput& input) { Press(input); },
          [this](const MouseInput& input) { OpenMenu(input); })
{
    // Qt no longer clears the background with this attribute, so paintEvent has to fill the whole
    // rectangle itself.
    setAttribute(Qt::WA_OpaquePaintEvent);
    setFocusPolicy(Qt::StrongFocus);
    // Move events arrive without a pressed button too.
    setMouseTracking(true);
    setAcceptDrops(true);
}

TViewPort::~TViewPort()
{
    Detach();
}

void TViewPort::SendInputTo(IUserEvents* listener, UserEventKinds kinds)
{
    // m_listeners is declared after m_events and is therefore destroyed first, so the
    // subscriptions end while the observer still exists.
    m_listeners.push_back(m_events.AddListener(listener, kinds));
}

void TViewPort::Detach()
{
    // This must come before SetViewItem, which would otherwise announce a viewport that is being
    // given up as the active one.
    m_active = false;
    SetViewItem(nullptr);
    m_area = nullptr;
}

void TViewPort::SetViewItem(const std::shared_ptr<IViewItem>& item)
{
    if (item != m_item) {
        // m_item has its new value before the former item is told. The former is released only if
        // it still points here; one that has moved to another viewport in the meantime keeps its
        // new place.
        const auto former = std::exchange(m_item, item);
        if (former && former->GetViewPort() == this)
            former->SetViewPort(nullptr);
        if (m_active)
            if (const auto gui = FindService<IGUIManager>())
                gui->SetActiveViewPort(this);
        Invalidate();
    }
    // This runs for an unchanged item as well, so setting the same item again restores its link to
    // this viewport.
    if (m_item)
        m_item->SetViewPort(this);
}

void TViewPort::SetDPI(int dpi)
{
    // The new value is stored in any case, but the item hears of it only when it differs.
    if (std::exchange(m_dpi, dpi) != dpi && m_item)
        m_item->ViewPortChanged(*this);
}

bool TViewPort::IsSeriesAreaConnected() const
{
    const ISeriesGrid* grid = m_area ? m_area->GetSeriesGrid() : nullptr;
    return grid && grid->GetOwner();
}

void TViewPort::Invalidate()
{
    // Widgets may be updated only in the main thread; calls from other threads are queued for it.
    if (IsMainThread())
        update();
    else
        QMetaObject::invokeMethod(this, qOverload<>(&QWidget::update), Qt::QueuedConnection);
}

// The keypad moves the image; without this its digits would be the keys of commands.
bool TViewPort::event(QEvent* event)
{
    if (event->type() == QEvent::ShortcutOverride
        && static_cast<QKeyEvent*>(event)->modifiers().testFlag(Qt::KeypadModifier))
        event->accept();
    return QWidget::event(event);
}

void TViewPort::paintEvent(QPaintEvent* event)
{
    // Something over a part of the image has gone or come. When the image changed meanwhile, painting that
    // part renders it, and nobody would know any more that the rest is old.
    if (m_item && !m_item->IsUpToDate() && event->region() != QRegion(rect()))
        update();

    QPainter painter(this);
    painter.fillRect(rect(), kBackground);
    try {
        // The local copy keeps the item alive until Paint returns, even if m_item is replaced
        // meanwhile.
        if (const auto item = m_item)
            item->Paint(painter);
    } catch (const std::exception& error) { // a message box would only be painted over and over
        LogError(QStringLiteral("TViewPort"), QString::fromUtf8(error.what()));
    }
    PaintFrame(painter);
}

void TViewPort::PaintFrame(QPainter& painter) const
{
    const TColorFontConfig& config = ColorFontConfig();
    // Selection is asked of the view item, so an empty viewport can show the focus frame only.
    const bool isSelected = m_item && m_item->GetSelected();
    if (m_active && isSelected) {
        // Both states share one frame: dashes in the focus colour with the selection colour in the
        // gaps, as wide as the wider of the two.
        const int width = std::max(config.FocusWidth.Get(), config.SelectedWidth.Get());
        DrawStyledFrame(
            painter, rect(), QPen(config.FocusColor.Get(), width, Qt::DashLine), config.SelectedColor.Get());
    } else if (m_active) {
        DrawStyledFrame(painter, rect(),
            QPen(config.FocusColor.Get(), config.FocusWidth.Get(), config.FocusStyle.Get()), kBackground);
    } else if (isSelected) {
        DrawStyledFrame(painter, rect(),
            QPen(config.SelectedColor.Get(), config.SelectedWidth.Get(), config.SelectedStyle.Get()),
            kBackground);
    }
}

void TViewPort::resizeEvent(QResizeEvent*)
{
    Guarded([this] {
        m_events.Resize(*this);
        if (m_item)
            m_item->ViewPortChanged(*this);
    });
}

void TViewPort::enterEvent(QEnterEvent*)
{
    Guarded([this] { m_events.MouseEnter(*this); });
}

void TViewPort::leaveEvent(QEvent*)
{
    Guarded([this] { m_events.MouseLeave(*this); });
}

void TViewPort::focusInEvent(QFocusEvent*)
{
    Guarded([this] { m_events.Enter(*this); });
}

void TViewPort::focusOutEvent(QFocusEvent*)
{
    Guarded([this] { m_events.Exit(*this); });
}

void TViewPort::mousePressEvent(QMouseEvent* event)
{
    // The position is kept for every button, before it is decided who takes the press. It is what
    // later tells a click from a drag.
    m_pressed = event->position().toPoint();
    const MouseInput input = InputOf(*event);
    // When the press is taken, listeners do not hear of it here. m_rightButton was given Press and
    // OpenMenu as callbacks and can deliver it later.
    if (!m_rightButton.TakesPress(input))
        Press(input);
}

void TViewPort::Press(const MouseInput& input)
{
    Guarded([&] { m_events.MouseDown(*this, input); });
}

void TViewPort::OpenMenu(const MouseInput& input)
{
    Guarded([&] {
        // The viewport becomes the active one before its menu opens.
        if (const auto gui = FindService<IGUIManager>())
            gui->SetActiveViewPort(this);
        ShowImageMenu(*this, input.position);
    });
}

void TViewPort::mouseMoveEvent(QMouseEvent* event)
{
    const QPointF moved = event->position() - m_pressed.value_or(QPoint());
    // Once the pointer has gone too far the press is forgotten, so coming back to the start does
    // not make it a click again.
    if (m_pressed && std::hypot(moved.x(), moved.y()) > kClickDistance)
        m_pressed.reset();
    const MouseInput input = InputOf(*event);
    m_rightButton.Move(input);
    Guarded([&] { m_events.MouseMove(*this, input); });
}

void TViewPort::mouseReleaseEvent(QMouseEvent* event)
{
    // Both values are fetched before the early return, so a release that belongs to the menu also
    // clears m_pressed. Listeners then get neither MouseUp nor Click.
    const bool isMenu = m_rightButton.TakesRelease(InputOf(*event));
    const bool hasClicked = std::exchange(m_pressed, std::nullopt).has_value();
    if (isMenu)
        return;
    Guarded([&] {
        m_events.MouseUp(*this, InputOf(*event));
        if (hasClicked)
            m_events.Click(*this, InputOf(*event));
    });
}

void TViewPort::mouseDoubleClickEvent(QMouseEvent* event)
{
    m_pressed = event->position().toPoint(); // of two quick clicks both count
    Guarded([&] {
        // Qt sends a double click in place of the second press, so MouseDown has to be sent from
        // here. The release that follows adds MouseUp and Click as usual.
        m_events.MouseDown(*this, InputOf(*event));
        if (event->button() == Qt::LeftButton)
            m_events.DblClick(*this, InputOf(*event));
    });
}

void TViewPort::wheelEvent(QWheelEvent* event)
{
    // Fine wheels send less than a notch at a time. Three events of 50 add up to 150, which gives
    // one step and leaves 30 for the next event. Division and remainder both keep the sign, so
    // turning down works alike.
    m_wheelDelta += event->angleDelta().y();
    const int steps = StepsFor(m_wheelDelta / kWheelNotch, m_area);
    m_wheelDelta %= kWheelNotch;
    event->setAccepted(
        m_item || IsSeriesAreaConnected()); // an empty field of a film leaves it to the preview

    const MouseInput input{event->position().toPoint(), Qt::NoButton, event->buttons(), event->modifiers()};
    Guarded([&] {
        for (int i = 0; i < std::abs(steps); ++i) {
            bool handled = false;
            if (steps > 0)
                m_events.MouseWheelUp(*this, input, handled);
            else
                m_events.MouseWheelDown(*this, input, handled);
        }
    });
}

void TViewPort::keyPressEvent(QKeyEvent* event)
{
    // Ignored beforehand, the key goes on to the parent widget unless it is accepted during the
    // call below.
    event->ignore();
    Guarded([&] { m_events.KeyDown(*this, *event); });
}

void TViewPort::keyReleaseEvent(QKeyEvent* event)
{
    event->ignore();
    Guarded([&] { m_events.KeyUp(*this, *event); });
}

void TViewPort::dragEnterEvent(QDragEnterEvent* event)
{
    // Qt delivers a drop only to a widget that has accepted the drag, so this test also decides
    // what reaches dropEvent.
    if (!IsSeriesAreaConnected() || !CanBeDropped(*event->mimeData()))
        return;
    event->setDropAction(Qt::CopyAction); // a program that is told of a move may delete the files
    event->accept();
}

void TViewPort::dropEvent(QDropEvent* event)
{
    event->setDropAction(Qt::CopyAction);
    event->accept();
    Guarded([&] {
        // The viewport may have been detached since the drag entered it.
        if (m_area)
            DropOn(*m_area, *event->mimeData());
    });
}
