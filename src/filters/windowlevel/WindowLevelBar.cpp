/*
 * Draws a window as a slider on a vertical track and turns mouse and keys into new windows. A
 * press is sorted into a part of the bar: arrows and free track step the level and repeat on a
 * timer, the slider and its ends are dragged. Every change by the user passes through
 * ChangeWindow, which stores it and then emits the signal. While a drag lasts, the range stays as
 * it was at the press; releasing lets it grow to hold the window.
 */
#include "filters/windowlevel/WindowLevelBar.h"

#include <QMouseEvent>
#include <QPainter>

namespace {

constexpr int kMargin = 16; // height of each arrow button
constexpr int kLeastSlider = 16;
constexpr int kGrip = 3; // pixels around an end of the slider
constexpr int kRampWidth = 12;
constexpr int kGap = 4;
constexpr int kRadius = 3;
constexpr int kFirstRepeat = 500; // milliseconds
constexpr int kNextRepeat = 100;

// The two base points lie opposite the tip: for an arrow up the tip is 2 pixels above the centre
// and the base 2 below.
QPolygon Arrow(QPoint centre, bool up)
{
    const int tip = up ? -2 : 2;
    return QPolygon({centre + QPoint(-4, -tip), centre + QPoint(4, -tip), centre + QPoint(0, tip)});
}

}

TWindowLevelBar::TWindowLevelBar(QWidget* parent)
    : QWidget(parent)
{
    setFocusPolicy(Qt::TabFocus); // a click leaves the keys to the images
    setMouseTracking(true);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
}

// Emits nothing, so a receiver of WindowChanged may call it without starting a loop.
void TWindowLevelBar::SetValues(const Values& values)
{
    m_values = values;
    // Relies on the order of Part, where the slider and its two ends come last.
    if (m_pressed >= Part::Slider) { // a new range would move the slider away from the mouse
        m_values.low = m_start.low;
        m_values.high = m_start.high;
        return update();
    }
    const double half = values.window.width / 2;
    // A range of 0 to 1000 with level 900 and width 400 grows to 1100 at the top. The least width
    // keeps high above low, since PixelOf and PaintRamp divide by or scale with their difference.
    m_values.low = std::min(values.low, values.window.centre - half);
    m_values.high = std::max({values.high, values.window.centre + half, m_values.low + values.leastWidth});
    update();
}

int TWindowLevelBar::TrackLength() const
{
    // At least 1, because DragTo divides by it.
    return std::max(height() - 2 * kMargin, 1);
}

// High values have small y. At height 180 the track has 148 pixels; in a range of 0 to 1000 the
// value 250 lies at 16 + 111 = 127.
int TWindowLevelBar::PixelOf(double value) const
{
    return kMargin
        + static_cast<int>((m_values.high - value) * TrackLength() / (m_values.high - m_values.low));
}

TWindowLevelBar::Span TWindowLevelBar::SliderSpan() const
{
    const GreyWindow& window = m_values.window;
    const Span span{PixelOf(window.centre + window.width / 2), PixelOf(window.centre - window.width / 2)};
    if (span.bottom - span.top >= kLeastSlider)
        return span;
    // A narrow window would be too thin to grab, so it gets 16 pixels around its level. What is
    // drawn and what is hit both use this span.
    const int middle = PixelOf(window.centre);
    return {middle - kLeastSlider / 2, middle + kLeastSlider / 2};
}

TWindowLevelBar::Part TWindowLevelBar::PartAt(int y) const
{
    const Span slider = SliderSpan();
    // The ends are tested first, as their grips reach 3 pixels into the slider and beyond it, even
    // over an arrow button.
    if (std::abs(y - slider.top) <= kGrip)
        return Part::SliderTop;
    if (std::abs(y - slider.bottom) <= kGrip)
        return Part::SliderBottom;
    if (y > slider.top && y < slider.bottom)
        return Part::Slider;
    if (y < kMargin)
        return Part::UpButton;
    if (y >= height() - kMargin)
        return Part::DownButton;
    return y < slider.top ? Part::Above : Part::Below;
}

// Small ranges have small steps.
double TWindowLevelBar::SmallStep() const
{
    // A range of 4096 gives 2, one of 50 gives 0.5.
    return std::min(2.0, (m_values.high - m_values.low) / 100);
}

double TWindowLevelBar::LargeStep() const
{
    // A range of 4096 gives 50, one of 100 gives 20.
    return std::min(50.0, (m_values.high - m_values.low) / 5);
}

void TWindowLevelBar::ChangeWindow(GreyWindow window)
{
    window.width = std::max(window.width, m_values.leastWidth);
    // At the limit of the range the clamped level no longer changes, and no signal is sent.
    if (window == m_values.window)
        return;
    Values values = m_values;
    values.window = window;
    // Stored before the signal, so that receivers already read the new window from GetValues.
    SetValues(values);
    Q_EMIT WindowChanged(window);
}

void TWindowLevelBar::Step()
{
    const auto raiseLevel = [this](double step) {
        GreyWindow window = m_values.window;
        window.centre = std::clamp(window.centre + step, m_values.low, m_values.high);
        ChangeWindow(window);
    };
    if (m_pressed == Part::UpButton)
        raiseLevel(SmallStep());
    else if (m_pressed == Part::DownButton)
        raiseLevel(-SmallStep());
    else if (m_pressed == Part::Above)
        raiseLevel(LargeStep());
    else if (m_pressed == Part::Below)
        raiseLevel(-LargeStep());
}

void TWindowLevelBar::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return;
    m_pressedY = event->position().toPoint().y();
    m_pressed = PartAt(m_pressedY);
    // DragTo reckons from this state and not from the last move, so rounding doesn't add up.
    m_start = m_values;
    if (m_pressed < Part::Slider) {
        Step();
        m_repeat.start(kFirstRepeat, this);
    }
    update();
}

void TWindowLevelBar::timerEvent(QTimerEvent* event)
{
    if (event->timerId() != m_repeat.timerId())
        return QWidget::timerEvent(event);
    // Starting again replaces the first, longer delay by the short one.
    m_repeat.start(kNextRepeat, this);
    // The slider has come to the pointer.
    if (PartAt(m_pressedY) == m_pressed)
        Step();
}

void TWindowLevelBar::DragTo(int y)
{
    // Pixels moved up, turned into values: 37 of 148 pixels in a range of 1000 are 250.
    const double moved = (m_pressedY - y) * (m_start.high - m_start.low) / TrackLength();
    const GreyWindow& start = m_start.window;
    if (m_pressed == Part::Slider)
        return ChangeWindow({start.width, std::clamp(start.centre + moved, m_start.low, m_start.high)});
    // The end that isn't dragged stays where it is.
    const double sign = m_pressed == Part::SliderTop ? 1 : -1;
    // With level 40 and width 400, raising the top by 100 gives width 500 and level 90; the lower
    // end stays at -160. The level follows the width after its limit, or the other end would move
    // once the least width is reached.
    const double width = std::max(start.width + sign * moved, m_values.leastWidth);
    ChangeWindow({width, start.centre + sign * (width - start.width) / 2});
}

void TWindowLevelBar::mouseMoveEvent(QMouseEvent* event)
{
    const int y = event->position().toPoint().y();
    // Mouse tracking also sends moves without a button; those only choose the cursor below.
    if (m_pressed >= Part::Slider)
        return DragTo(y);
    if (m_pressed != Part::None)
        return;
    const Part part = PartAt(y);
    if (part == Part::SliderTop || part == Part::SliderBottom)
        setCursor(Qt::SizeVerCursor);
    else
        unsetCursor();
}

void TWindowLevelBar::mouseReleaseEvent(QMouseEvent*)
{
    m_repeat.stop();
    // Must come before SetValues, which otherwise would restore the range of the press instead of
    // letting it grow.
    m_pressed = Part::None;
    SetValues(m_values);
    Q_EMIT RangeChanged();
}

void TWindowLevelBar::keyPressEvent(QKeyEvent* event)
{
    GreyWindow window = m_values.window;
    switch (event->key()) {
    case Qt::Key_PageUp:
        window.centre -= LargeStep();
        break;
    case Qt::Key_PageDown:
        window.centre += LargeStep();
        break;
    case Qt::Key_Up:
    case Qt::Key_Left:
        window.centre -= SmallStep();
        break;
    case Qt::Key_Down:
    case Qt::Key_Right:
        window.centre += SmallStep();
        break;
    case Qt::Key_Home:
        window.centre = m_values.low;
        break;
    case Qt::Key_End:
        window.centre = m_values.high;
        break;
    default:
        return QWidget::keyPressEvent(event);
    }
    // Keys move the level only within the range, though the window's ends may pass it.
    window.centre = std::clamp(window.centre, m_values.low, m_values.high);
    ChangeWindow(window);
}

void TWindowLevelBar::changeEvent(QEvent* event)
{
    QWidget::changeEvent(event);
    // Disabling ends a press at once, so that the timer doesn't go on changing the window.
    if (event->type() == QEvent::EnabledChange) {
        m_repeat.stop();
        m_pressed = Part::None;
        update();
    }
}

// Beside the track stands which value has which brightness.
void TWindowLevelBar::PaintRamp(QPainter& painter, QRect place) const
{
    const GreyWindow& window = m_values.window;
    for (int y = place.top(); y <= place.bottom(); ++y) {
        const double value =
            m_values.high - (y - place.top()) * (m_values.high - m_values.low) / place.height();
        // The level is middle grey. With level 40 and width 400, the value 140 gives 0.75 and grey
        // 191, inverted 64.
        const double level = std::clamp((value - window.centre) / window.width + 0.5, 0.0, 1.0);
        const int grey = qRound(255 * (m_values.inverted ? 1 - level : level));
        painter.fillRect(place.left(), y, place.width(), 1, QColor(grey, grey, grey));
    }
}

void TWindowLevelBar::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QPalette& colours = palette();
    const QRect track(kRampWidth + kGap, 0, width() - kRampWidth - kGap, height());
    painter.setPen(Qt::NoPen);
    painter.setBrush(colours.base());
    painter.drawRoundedRect(track, kRadius, kRadius);
    painter.setBrush(colours.buttonText());
    painter.drawPolygon(Arrow({track.center().x(), kMargin / 2}, true));
    painter.drawPolygon(Arrow({track.center().x(), height() - kMargin / 2}, false));
    // A disabled bar shows the track and arrows alone, without ramp and slider.
    if (!isEnabled())
        return;

    PaintRamp(painter, QRect(0, kMargin, kRampWidth, TrackLength()));
    // Keeps a slider at the end of the range from covering the arrows.
    painter.setClipRect(track.adjusted(0, kMargin, 0, -kMargin));
    const Span span = SliderSpan();
    const QRect slider(track.left() + 2, span.top, track.width() - 4, span.bottom - span.top);
    painter.setBrush(
        m_pressed >= Part::Slider ? colours.highlight().color().lighter(120) : colours.highlight().color());
    painter.drawRoundedRect(slider, kRadius, kRadius);
    painter.setBrush(colours.highlightedText());
    painter.drawRect(slider.left() + 6, PixelOf(m_values.window.centre), slider.width() - 12, 1);
}
