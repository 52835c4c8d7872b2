#include "filters/windowlevel/WindowLevelFilter.h"

#include "foundation/frames/ItemOverrides.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/Viewer.h"
#include "platform/MainThread.h"
#include "platform/ParallelRows.h"

#include <array>
#include <numbers>

namespace {

constexpr QRgb kBlack = 0xFF000000;

bool IsGrey(const PixelDescription& description)
{
    return description.photometricInterpretation == QLatin1String("MONOCHROME1")
        || description.photometricInterpretation == QLatin1String("MONOCHROME2");
}

// A circle through the colours, from blue over green to red.
QRgb RainbowColour(int place)
{
    const double angle = place * 2 * std::numbers::pi / 255;
    const auto part = [&](double shift) { return RoundHalfUp(127 * (std::sin(angle - shift) + 1)); };
    return qRgb(part(0), part(std::numbers::pi / 2), part(std::numbers::pi));
}

std::array<QRgb, 256> MakeRainbow(int shift)
{
    std::array<QRgb, 256> rainbow;
    for (int level = 0; level < 256; ++level) {
        int place = level + shift + 127;
        if (place > 255)
            place -= 255;
        rainbow[level] = RainbowColour(std::clamp(place < 0 ? place + 256 : place, 0, 255));
    }
    return rainbow;
}

// The colour of each value of a 16-bit buffer.
std::vector<QRgb> MakeColours(IImageItem& image, const WindowLevelValues& values)
{
    const PixelDescription& description = image.GetPixelDescription();
    const bool isMonochrome1 = description.photometricInterpretation == QLatin1String("MONOCHROME1");
    const TDataset* dataset = DatasetOf(&image);
    const auto voiLut = dataset ? ReadVoiLut(*dataset, values.voiLut, description.isSigned) : std::nullopt;
    const auto levels = MakeGreyTable({.window = double(values.window),
        .level = double(values.level),
        .rescale = dataset ? ReadRescale(*dataset) : Rescale(),
        .isSigned = description.isSigned,
        .inverted = isMonochrome1 != values.inverse,
        .curve = values.curve,
        .dynamic = values.dynamic,
        .voiLut = voiLut ? &*voiLut : nullptr});

    std::vector<QRgb> colours(levels.size());
    if (values.colourShift == 0 || voiLut) {
        std::ranges::transform(levels, colours.begin(), [](int level) { return kBlack | level * 0x010101; });
        return colours;
    }
    const auto rainbow = MakeRainbow(values.colourShift);
    std::ranges::transform(levels, colours.begin(), [&](int level) { return rainbow[level]; });
    if (!isMonochrome1)
        colours.front() = kBlack; // air
    return colours;
}

// Pixels outside the shown part are black.
void MapPixels(IImgBuffer& source, IImgBuffer& destination, QRect shown, const std::vector<QRgb>& colours)
{
    const int width = source.GetWidth();
    const int height = source.GetHeight();
    ForRowBands(height, std::int64_t{width} * height, [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            QRgb* out = reinterpret_cast<QRgb*>(destination.GetScanLine(y).data());
            if (y < shown.top() || y > shown.bottom()) {
                std::fill_n(out, width, kBlack);
                continue;
            }
            const std::uint16_t* in = source.GetWords(y).data();
            std::fill_n(out, shown.left(), kBlack);
            for (int x = shown.left(); x <= shown.right(); ++x)
                out[x] = colours[in[x]];
            std::fill(out + shown.right() + 1, out + width, kBlack);
        }
    });
}

// The part of a buffer that the transformation has filled with the image.
QRect ShownPart(const IViewItem& view, const IImgBuffer& buffer)
{
    const QSize size(buffer.GetWidth(), buffer.GetHeight());
    const auto transform = view.GetTransformInfo();
    if (!transform || transform->GetPlacement().viewSize != size)
        return {QPoint(), size};
    return transform->GetPlacement().shown.value_or(QRect(QPoint(), size));
}

// An image that isn't stored yet is stored with the window that it was last seen with.
void RecordWindow(const std::shared_ptr<IImageItem>& image, const WindowLevelValues& values)
{
    if (image->GetLoaded())
        return;
    RunInMainThread([image, values] {
        TDataset& overrides = OverridesOf(*image);
        overrides.SetString(tag::WindowCenter, QString::number(values.level));
        overrides.SetString(tag::WindowWidth, QString::number(values.window));
    });
}

}

TWindowLevelFilter::TWindowLevelFilter()
    : TUIFilter(filterid::WindowLevel, filtercategory::WindowLevel, QStringLiteral("Window Level Filter"))
{
}

std::shared_ptr<IFilterSetting> TWindowLevelFilter::CreateFilterSetting()
{
    return std::make_shared<TWindowLevelFS>(shared_from_this());
}

bool TWindowLevelFilter::CanHandle(IViewItem& view) const
{
    const auto image = view.GetImageItem();
    return image && image->GetPixelDescription().samplesPerPixel == 1;
}

bool TWindowLevelFilter::ApplyFilter(
    IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto image = view ? view->GetImageItem() : nullptr;
    const auto* own = dynamic_cast<TWindowLevelFS*>(setting);
    if (!image || !own || !source || source->GetBytesPerPixel() != 2 || destination.GetBytesPerPixel() != 4
        || source->GetWidth() != destination.GetWidth() || source->GetHeight() != destination.GetHeight())
        return false;

    const WindowLevelValues values = ChooseValues(*view, *own);
    if (view->GetViewPort())
        RecordWindow(image, values);
    MapPixels(*source, destination, ShownPart(*view, *source), MakeColours(*image, values));
    return true;
}

// An image that has no window yet gets one of its own, which the picture then shows.
WindowLevelValues TWindowLevelFilter::ChooseValues(IViewItem& view, const TWindowLevelFS& setting)
{
    const WindowLevelValues values = setting.GetValues();
    if (values.window > 0)
        return values;
    AutoWindow(view, SettingScope::View);
    const auto chosen = std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(GetFilterID()));
    if (!chosen)
        return values;
    view.GetFilterSettings().MarkApplied(*chosen, chosen->GetChangeCount());
    return chosen->GetValues();
}

void TWindowLevelFilter::AutoWindow(IViewItem& view, SettingScope scope)
{
    if (const auto image = view.GetImageItem())
        SetWindowFromRange(view, image->GetMinPixelValue(), image->GetMaxPixelValue(), scope);
}

void TWindowLevelFilter::SetWindowFromRange(IViewItem& view, int lowest, int highest, SettingScope scope)
{
    const auto image = view.GetImageItem();
    const TDataset* dataset = DatasetOf(image.get());
    if (!image || (dataset && !IsGrey(image->GetPixelDescription())))
        return;
    const Rescale rescale = dataset ? ReadRescale(*dataset) : Rescale();
    ReplaceSetting<TWindowLevelFS>(
        *this, view, scope, [&](WindowLevelValues& values) { ShowRange(values, lowest, highest, rescale); });
}

void TWindowLevelFilter::MouseDown(IViewPort& viewPort, const MouseInput& input)
{
    const auto view = viewPort.GetViewItem();
    if (input.button != Qt::LeftButton || !view || !view->FindFilterSetting(GetFilterID()))
        return;
    const auto setting = ReplaceSetting<TWindowLevelFS>(*this, *view,
        viewPort.IsSeriesAreaConnected() ? SettingScope::Chosen : SettingScope::View,
        [](WindowLevelValues&) {});
    m_drag = Drag{setting, setting->GetValues(), input.position, PointerWrap(viewPort, input.position), {}};
    m_cursor.Show(viewPort, MakeToolCursor(ToolCursor::WindowLevel));
}

void TWindowLevelFilter::MouseMove(IViewPort& viewPort, const MouseInput& input)
{
    constexpr int kLeastInterval = 40; // ms
    if (!input.buttons)                // a message may take the release
        EndDrag();
    if (!m_drag || (m_drag->sinceLastChange.isValid() && m_drag->sinceLastChange.elapsed() <= kLeastInterval))
        return;
    m_drag->sinceLastChange.start();
    ChangeWindow(viewPort, input.position);
    m_drag->startPoint += m_drag->wrap.Move(viewPort, input.position);
}

void TWindowLevelFilter::MouseUp(IViewPort& viewPort, const MouseInput& input)
{
    if (!m_drag)
        return;
    ChangeWindow(viewPort, input.position);
    EndDrag();
}

void TWindowLevelFilter::EndDrag()
{
    m_drag.reset();
    m_cursor.Restore();
}

void TWindowLevelFilter::ChangeWindow(IViewPort& viewPort, QPoint position)
{
    const auto view = viewPort.GetViewItem();
    const auto image = view ? view->GetImageItem() : nullptr;
    const WindowLevelValues current = m_drag->setting->GetValues();
    if (!image || current.window <= 0 || (current.rangeLow == 0 && current.rangeHigh == 0))
        return;

    const int extraBits = std::max(image->GetPixelDescription().bitsStored - 13, 0);
    const double speed = std::max(
        (double(current.rangeHigh) - current.rangeLow) * (1 << extraBits) / 4000, 1.0); // units a pixel
    const QPoint moved = position - m_drag->startPoint;
    const int level = std::min(m_drag->start.level + RoundHalfUp(moved.y() * speed), 65535);
    const int window = std::max(m_drag->start.window + RoundHalfUp(moved.x() * speed), 1);
    if (level == current.level && window == current.window)
        return;
    EditValues(*m_drag->setting, nullptr, [&](WindowLevelValues& values) {
        values.level = level;
        values.window = window;
    });

    ISeriesArea* area = viewPort.GetSeriesArea();
    if (area && area->GetViewPortCount() == 1)
        area->RefreshViewItems();
    else
        m_refresh.Start();
}

std::shared_ptr<TWindowLevelFilter> GetWindowLevelFilter()
{
    const auto filter = TPluginServices::Instance().FindService<TWindowLevelFilter>();
    if (!filter)
        throw Exception(QStringLiteral("IWindowLevelFilter not registered."));
    return filter;
}
