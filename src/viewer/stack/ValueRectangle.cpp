/*
 * Turns a rectangle dragged over the image into a window for its values. The press starts a rubber
 * band, each move stretches it from the pressed point to the pointer, and the release reads the
 * values beneath it and hands their range to the window level filter.
 */
#include "viewer/stack/ValueRectangle.h"

#include "filters/windowlevel/ActiveWindow.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "viewer/grid/PixelValue.h"

bool TValueRectangle::Begin(const Start& start)
{
    if (!FindWindowLevel(start.view) || UsesTable(*start.view))
        return false;
    m_view = start.view;
    m_pressed = start.position;
    m_frame = new QRubberBand(QRubberBand::Rectangle, start.viewPort.GetWidget());
    m_frame->show();
    return true;
}

void TValueRectangle::Move(QPoint position)
{
    if (m_frame)
        m_frame->setGeometry(QRect(m_pressed, position).normalized());
}

void TValueRectangle::End()
{
    const QRect rectangle = m_frame ? m_frame->geometry() : QRect();
    delete m_frame;
    const auto view = m_view.lock();
    auto values = view ? ValuesIn(*view, rectangle) : std::nullopt;
    if (!values)
        return;
    // If all values inside are 40, the range becomes 40 to 41.
    values->maximum = std::max(values->maximum, values->minimum + 1); // a window has a width
    GetWindowLevelFilter()->SetWindowFromRange(*view, *values, SettingScope::Chosen);
}
