/*
 * Turns a mouse drag into a new window and level. Begin refuses views that have no usable window,
 * then keeps the start values, the speed and the limit; Move works out both numbers from those
 * alone. Move needs the setting that a successful Begin stored and that End lets go.
 */
#include "filters/windowlevel/WindowLevelTool.h"

#include "filters/windowlevel/ActiveWindow.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "interfaces/DataItem.h"

namespace {

// The largest value that the pixels can stand for, in units of the modality.
double HighestValue(const IImageItem& image, const Rescale& rescale)
{
    // Signed pixels span -32768 to 32767, others 0 to 65535. Both ends are converted because a
    // negative slope turns them round.
    const int lowest = image.GetPixelDescription().isSigned ? std::numeric_limits<std::int16_t>::min() : 0;
    const int highest = lowest + std::numeric_limits<std::uint16_t>::max();
    return std::max(rescale.ToUnits(lowest), rescale.ToUnits(highest));
}

}

bool TWindowLevelTool::Begin(const Start& start)
{
    const auto image = start.view ? start.view->GetImageItem() : nullptr;
    const auto current = FindWindowLevel(start.view);
    if (!image || !current || UsesTable(*start.view))
        return false;
    m_start = current->GetValues();
    if (m_start.window <= 0 || (m_start.rangeLow == 0 && m_start.rangeHigh == 0))
        return false;

    // Each stored bit beyond 13 doubles the speed: the range -1000 to 3000 gives 1 unit a pixel at
    // 12 bits and 8 at 16.
    const int extraBits = std::max(image->GetPixelDescription().bitsStored - 13, 0);
    m_rescale = image->GetFrameFacts(start.view->GetFrameIndex()).rescale;
    m_highest = std::max(HighestValue(*image, m_rescale), m_start.level); // a higher level doesn't jump down
    m_speed =
        std::max((m_start.rangeHigh - m_start.rangeLow) * (1 << extraBits) / 4000, m_rescale.Precision());
    m_pressed = start.position;
    // Comes after the checks, so that a refused drag changes no setting.
    m_setting = ReplaceSetting<TWindowLevelFS>(*GetWindowLevelFilter(), *start.view, ScopeOf(start.viewPort),
        [](WindowLevelValues& values) { values.headerFrame = -1; }); // from now on it holds for all frames
    return true;
}

void TWindowLevelTool::Move(QPoint position)
{
    // Measured from the press, not from the last move, so that roundings don't add up.
    const QPoint moved = position - m_pressed;
    const double level = std::min(m_rescale.Rounded(m_start.level + moved.y() * m_speed), m_highest);
    const double window =
        std::max(m_rescale.Rounded(m_start.window + moved.x() * m_speed), m_rescale.Precision());
    const WindowLevelValues current = m_setting->GetValues();
    if (level == current.level && window == current.window)
        return;
    EditValues(*m_setting, nullptr, [&](WindowLevelValues& values) { ShowWindow(values, {window, level}); });
}
