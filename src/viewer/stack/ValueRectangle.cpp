#include "viewer/stack/ValueRectangle.h"

#include "filters/windowlevel/WindowLevelFilter.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"

std::optional<PixelRange> ValuesIn(const IViewItem& view, QRect rectangle)
{
    constexpr int kSignedOffset = 32768; // signed values are kept raised by it
    const auto image = view.GetImageItem();
    const auto buffer = image ? image->GetImageBuffer(view.GetFrameIndex()) : nullptr;
    if (!buffer || buffer->GetBytesPerPixel() != 2)
        return {};
    const auto transform = view.GetTransformInfo();
    const QRectF onImage = QRectF(transform->ScreenToImage(rectangle.topLeft()),
        transform->ScreenToImage(rectangle.bottomRight() + QPoint(1, 1)))
                               .normalized();
    const QRect part = onImage.toAlignedRect() & QRect(0, 0, buffer->GetWidth(), buffer->GetHeight());
    if (part.isEmpty())
        return {};

    const ReadGuard guard(buffer->GetSync());
    int lowest = 0xFFFF;
    int highest = 0;
    for (int y = part.top(); y <= part.bottom(); ++y) {
        const auto [low, high] = std::ranges::minmax(buffer->GetWords(y).subspan(part.left(), part.width()));
        lowest = std::min<int>(lowest, low);
        highest = std::max<int>(highest, high);
    }
    const int offset = image->GetPixelDescription().isSigned ? kSignedOffset : 0;
    return PixelRange{lowest - offset, highest - offset};
}

bool TValueRectangle::Begin(const Start& start)
{
    if (!start.view || !start.view->FindFilterSetting(filterid::WindowLevel))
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
    values->maximum = std::max(values->maximum, values->minimum + 1); // a window has a width
    GetWindowLevelFilter()->SetWindowFromRange(*view, *values, SettingScope::Chosen);
}
