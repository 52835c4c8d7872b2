/*
 * Holds a right press back until it is clear what it is. m_waiting has a value just while that is
 * open; a timeout, a longer move or another press hands it to m_press, and a release before that
 * gives it to m_click.
 */
#include "viewer/grid/RightButton.h"

#include <cmath>
#include <utility>

TRightButton::TRightButton(Event press, Event click)
    : m_press(std::move(press))
    , m_click(std::move(click))
{
    constexpr int kLongestClick = 200; // milliseconds
    m_timer.setSingleShot(true);
    m_timer.setInterval(kLongestClick);
    QObject::connect(&m_timer, &QTimer::timeout, [this] { HandOn(); });
}

bool TRightButton::TakesPress(const MouseInput& input)
{
    HandOn(); // with another button, a right button that is still down begins a drag
    if (input.button != Qt::RightButton || input.buttons != Qt::RightButton
        || input.modifiers & (Qt::ShiftModifier | Qt::ControlModifier))
        return false;
    m_waiting = input;
    m_timer.start();
    return true;
}

void TRightButton::Move(const MouseInput& input)
{
    constexpr int kSlip = 10; // pixels: a quick hand doesn't stop for a click
    if (!m_waiting)
        return;
    const QPoint moved = input.position - m_waiting->position;
    // A move of 6 and 8 pixels is a distance of 10 and may still become a click; 8 and 8 is about
    // 11.3 and doesn't.
    if (std::hypot(moved.x(), moved.y()) > kSlip)
        HandOn();
}

bool TRightButton::TakesRelease(const MouseInput& input)
{
    if (input.button != Qt::RightButton || !m_waiting)
        return false;
    m_timer.stop();
    // The click gets the input of the press, not of the release. m_waiting is emptied first, so
    // the callback finds nothing waiting.
    m_click(*std::exchange(m_waiting, std::nullopt));
    return true;
}

void TRightButton::HandOn()
{
    m_timer.stop();
    if (const auto input = std::exchange(m_waiting, std::nullopt))
        m_press(*input);
}
