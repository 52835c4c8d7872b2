#include "filters/windowlevel/WindowLevelTool.h"

#include "filters/windowlevel/WindowLevelFilter.h"
#include "interfaces/DataItem.h"

bool TWindowLevelTool::Begin(const Start& start)
{
    const auto image = start.view ? start.view->GetImageItem() : nullptr;
    const auto current = start.view
        ? std::dynamic_pointer_cast<TWindowLevelFS>(start.view->FindFilterSetting(filterid::WindowLevel))
        : nullptr;
    if (!image || !current)
        return false;
    m_start = current->GetValues();
    if (m_start.window <= 0 || (m_start.rangeLow == 0 && m_start.rangeHigh == 0))
        return false;

    const int extraBits = std::max(image->GetPixelDescription().bitsStored - 13, 0);
    m_rescale = image->GetFrameFacts(start.view->GetFrameIndex()).rescale;
    m_speed =
        std::max((m_start.rangeHigh - m_start.rangeLow) * (1 << extraBits) / 4000, m_rescale.Precision());
    m_pressed = start.position;
    m_setting = ReplaceSetting<TWindowLevelFS>(*GetWindowLevelFilter(), *start.view, ScopeOf(start.viewPort),
        [](WindowLevelValues& values) { values.headerFrame = -1; }); // from now on it holds for all frames
    return true;
}

void TWindowLevelTool::Move(QPoint position)
{
    const QPoint moved = position - m_pressed;
    const double level = std::min(m_rescale.Rounded(m_start.level + moved.y() * m_speed), 65535.0);
    const double window =
        std::max(m_rescale.Rounded(m_start.window + moved.x() * m_speed), m_rescale.Precision());
    const WindowLevelValues current = m_setting->GetValues();
    if (level == current.level && window == current.window)
        return;
    EditValues(*m_setting, nullptr, [&](WindowLevelValues& values) {
        values.level = level;
        values.window = window;
    });
}
