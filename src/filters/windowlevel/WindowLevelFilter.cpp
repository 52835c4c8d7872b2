/*
 * Turns 16-bit grey pixels into a 32-bit bitmap by looking each value up in a table of colours. In
 * ApplyFilter, LearnRange first completes a setting that was made before the pixels were known,
 * and ChooseValues settles the window for this frame. MakeColours then builds the table, MapPixels
 * applies it, and HideMargins blackens the surroundings of made pictures. A window of 0 means that
 * none is chosen yet: ResetWindow just writes this 0, and the next pass through ChooseValues finds
 * a window in the header or from the pixel range. The filter has no state of its own; what is
 * chosen lives in the settings of the views.
 */
#include "filters/windowlevel/WindowLevelFilter.h"

#include "filters/macros/FilterMakroFilter.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataItem.h"
#include "interfaces/MadePicture.h"
#include "interfaces/TransformInfo.h"
#include "platform/MainThread.h"
#include "platform/ParallelRows.h"

#include <array>
#include <numbers>

namespace {

// Alpha is 255, so a grey that is combined with it by OR is opaque.
constexpr QRgb kBlack = 0xFF000000;

bool IsGrey(const PixelDescription& description)
{
    return description.photometricInterpretation == QLatin1String("MONOCHROME1")
        || description.photometricInterpretation == QLatin1String("MONOCHROME2");
}

// A circle through the colours, from blue over green to red.
QRgb RainbowColour(int place)
{
    // 255 steps make a full turn, so places 0 and 255 have the same colour. Place 64 is near a
    // quarter turn and gives red 254, green 128, blue 0; place 128 has its peak in green and place
    // 191 in blue. Each part stays within 0 to 254.
    const double angle = place * 2 * std::numbers::pi / 255;
    const auto part = [&](double shift) { return RoundHalfUp(127 * (std::sin(angle - shift) + 1)); };
    return qRgb(part(0), part(std::numbers::pi / 2), part(std::numbers::pi));
}

std::array<QRgb, 256> MakeRainbow(int shift)
{
    std::array<QRgb, 256> rainbow;
    for (int level = 0; level < 256; ++level) {
        // Without a shift, level 0 stands at place 127 and level 128 at 255. Level 129 would be at
        // 256 and goes on at 1, because 255 already has the colour of 0. Shifts of -127 to 127
        // give places of 0 to 509, which one subtraction brings back; the clamp holds for shifts
        // beyond these.
        int place = level + shift + 127;
        if (place > 255)
            place -= 255;
        rainbow[level] = RainbowColour(std::clamp(place < 0 ? place + 256 : place, 0, 255));
    }
    return rainbow;
}

// The value of air, and those of signed images that are even lower.
void BlackenAir(std::vector<QRgb>& colours, const PixelDescription& description, PixelRange range)
{
    const int offset = description.isSigned ? 32768 : 0; // signed values are kept raised by it
    if (description.photometricInterpretation == QLatin1String("MONOCHROME1")) {
        // In MONOCHROME1 the highest value is the darkest. With 12 bits that is 4095, or 2047 when
        // one of them is the sign, which is entry 34815 of the raised table.
        const int highest = (1 << (description.bitsStored - int(description.isSigned))) - 1;
        colours[offset + highest] = kBlack;
        return;
    }
    // A signed image whose lowest value is -1024 gets black in entries 0 to 31744. For unsigned
    // images, or while the range is unknown, it is entry 0 alone.
    const int lowest = description.isSigned && range != PixelRange() ? offset + range.minimum : 0;
    std::fill_n(colours.begin(), std::clamp(lowest, 0, 0xFFFF) + 1, kBlack);
}

// The colour of each value of a 16-bit buffer.
std::vector<QRgb> MakeColours(IImageItem& image, int frame, const WindowLevelValues& values)
{
    const PixelDescription& description = image.GetPixelDescription();
    const bool isMonochrome1 = description.photometricInterpretation == QLatin1String("MONOCHROME1");
    const TDataset* dataset = DatasetOf(&image);
    const auto voiLut = dataset ? ReadVoiLut(*dataset, values.voiLut, description.isSigned) : std::nullopt;
    // MONOCHROME1 turns the table round, and the user's inversion turns it round once more, so
    // both together cancel out. The table is handed over as a pointer to the local voiLut, which
    // has to live until the call returns.
    const auto levels = MakeGreyTable({.window = values.window,
        .level = values.level,
        .rescale = image.GetFrameFacts(frame).rescale,
        .isSigned = description.isSigned,
        .inverted = isMonochrome1 != values.inverse,
        .hasSoftEnds = HasSoftEnds(image, frame, values),
        .curve = values.curve,
        .dynamic = values.dynamic,
        .voiLut = voiLut ? &*voiLut : nullptr});

    std::vector<QRgb> colours(levels.size());
    // A table of the image takes precedence over the rainbow, even when a shift is set.
    if (values.colourShift == 0 || voiLut) {
        // The factor puts the level into red, green and blue alike: 128 becomes 0xFF808080.
        std::ranges::transform(levels, colours.begin(), [](int level) { return kBlack | level * 0x010101; });
        return colours;
    }
    const auto rainbow = MakeRainbow(values.colourShift);
    std::ranges::transform(levels, colours.begin(), [&](int level) { return rainbow[level]; });
    // Has to follow the mapping, which would otherwise give these entries a colour of the rainbow
    // again.
    BlackenAir(colours, description, image.GetPixelRange(frame));
    return colours;
}

// Pixels outside the shown part are black.
void MapPixels(IImgBuffer& source, IImgBuffer& destination, QRect shown, const std::vector<QRgb>& colours)
{
    const int width = source.GetWidth();
    const int height = source.GetHeight();
    // The bands can run side by side since each row of the destination is written by one band
    // only, and the source and the colours are just read. The pixel count is made in 64 bits so
    // that it can't overflow.
    ForRowBands(height, std::int64_t{width} * height, [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            QRgb* out = reinterpret_cast<QRgb*>(destination.GetScanLine(y).data());
            if (y < shown.top() || y > shown.bottom()) {
                std::fill_n(out, width, kBlack);
                continue;
            }
            const std::uint16_t* in = source.GetWords(y).data();
            std::fill_n(out, shown.left(), kBlack);
            // QRect counts its right edge as inside: with left 10 and right 19, ten pixels are
            // mapped and the black goes on at 20. The lookup isn't checked against the size of the
            // table, so colours needs an entry for each of the 65536 values.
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
    // A placement that was made for another view size doesn't fit this buffer, which then counts
    // as filled entirely.
    if (!transform || transform->GetPlacement().viewSize != size)
        return {QPoint(), size};
    return transform->GetPlacement().shown.value_or(QRect(QPoint(), size));
}

// Around what a made picture shows there is nothing, which is black in any window. It has a value of its own
// in the picture, but where that was enlarged its neighbours are mixed with it.
void HideMargins(const IViewItem& view, IImageItem& image, IImgBuffer& destination)
{
    const int frame = view.GetFrameIndex();
    const bool isMade = dynamic_cast<const IMadePicture*>(&image) != nullptr;
    const auto margin = isMade ? image.GetFrameFacts(frame).padding : std::nullopt;
    const auto picture = margin ? image.GetImageBuffer(frame) : nullptr;
    const auto transform = view.GetTransformInfo();
    const QSize size(destination.GetWidth(), destination.GetHeight());
    if (!picture || !transform || transform->GetPlacement().viewSize != size)
        return;
    // The move in the image for one pixel to the right on the screen. Adding it up along a row
    // saves a full transformation for each pixel.
    const QPointF step = transform->ScreenToImageDirection({1, 0});
    const int columns = picture->GetWidth();
    const int rows = picture->GetHeight();
    ForRowBands(size.height(), std::int64_t{size.width()} * size.height(), [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            QRgb* const out = reinterpret_cast<QRgb*>(destination.GetScanLine(y).data());
            const QPointF first = transform->ScreenToImage({0.5, y + 0.5});
            for (int x = 0; x < size.width(); ++x) {
                // The nearest pixel of the picture itself is asked, not the mixed value in the
                // source buffer. At double size the row starts at 0.25 with a step of 0.5, so x =
                // 3 gives 1.75 and thus column 1. Positions beyond the edge take the edge pixel.
                const int column = std::clamp(static_cast<int>(first.x() + x * step.x()), 0, columns - 1);
                const int row = std::clamp(static_cast<int>(first.y() + x * step.y()), 0, rows - 1);
                const int value = picture->GetWords(row)[column];
                if (value >= margin->minimum && value <= margin->maximum)
                    out[x] = kBlack;
            }
        }
    });
}

// No window was chosen yet, or it is still the one that the header gave to another frame, and this frame has
// one of its own.
bool TakesHeaderWindow(const IImageItem& image, int frame, const WindowLevelValues& values)
{
    if (values.window <= 0)
        return image.GetFrameFacts(frame).window.has_value();
    if (values.headerFrame < 0 || values.headerFrame == frame)
        return false;
    const GreyWindow current{values.window, values.level};
    const auto own = image.GetFrameFacts(frame).window;
    // If frame 0 brought 400/40 and frame 1 has 350/50, frame 1 takes its own as long as 400/40 is
    // still set. Once the user has changed it to 410/40, it no longer equals the header of frame 0
    // and stays for all frames.
    return own && own != current && image.GetFrameFacts(values.headerFrame).window == current;
}

// A setting is made before the pixels of its image are known. The first picture brings their range, which
// doesn't change the picture.
void LearnRange(IViewItem& view, const IImageItem& image, TWindowLevelFS& setting)
{
    const int frame = view.GetFrameIndex();
    // Read before the values, so that a change by someone else from here on shows up in the count
    // below.
    const int changeCount = setting.GetChangeCount();
    const WindowLevelValues current = setting.GetValues();
    if (current.window <= 0 || current.isRangeKnown || image.GetPixelRange(frame) == PixelRange())
        return;
    EditValues(setting, nullptr, [&](WindowLevelValues& values) { TakeRange(values, image, frame); });
    if (setting.GetChangeCount() == changeCount + 1) // else the user changed something meanwhile
        view.GetFilterSettings().MarkApplied(setting, changeCount + 1);
}

// An image that isn't stored yet is stored with the window that it was last seen with.
void RecordWindow(const std::shared_ptr<IImageItem>& image, const WindowLevelValues& values)
{
    if (image->GetLoaded())
        return;
    // The picture may be made in another thread, while the overrides are changed in the main
    // thread. Image and values are captured as copies, so they outlast this call.
    RunInMainThread([image, values] {
        TDataset& overrides = OverridesOf(*image);
        overrides.SetFloat(tag::WindowCenter, values.level);
        overrides.SetFloat(tag::WindowWidth, values.window);
    });
}

}

TWindowLevelFilter::TWindowLevelFilter()
    : TFilter(filterid::WindowLevel, filtercategory::WindowLevel, QStringLiteral("Window Level Filter"))
{
}

std::shared_ptr<IFilterSetting> TWindowLevelFilter::CreateFilterSetting()
{
    // shared_from_this needs a filter that is already held by a shared_ptr, so this can't be
    // called from the constructor.
    return std::make_shared<TWindowLevelFS>(shared_from_this());
}

bool TWindowLevelFilter::CanHandle(IViewItem& view) const
{
    const auto image = view.GetImageItem();
    return image && !image->GetPixelDescription().IsColour();
}

bool TWindowLevelFilter::ApplyFilter(
    IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto image = view ? view->GetImageItem() : nullptr;
    auto* own = dynamic_cast<TWindowLevelFS*>(setting);
    // The source must have 16-bit values and the destination 32-bit colours, in the same size, as
    // MapPixels goes through both with one pair of coordinates. On false the destination is
    // untouched.
    if (!image || !own || !source || source->GetBytesPerPixel() != 2 || destination.GetBytesPerPixel() != 4
        || source->GetWidth() != destination.GetWidth() || source->GetHeight() != destination.GetHeight())
        return false;

    LearnRange(*view, *image, *own);
    // A copy for this pass. It goes through ShowMakroCurve before it is recorded and made into
    // colours.
    WindowLevelValues values = ChooseValues(*view, *own);
    ShowMakroCurve(*view, values);
    if (view->GetViewPort())
        RecordWindow(image, values);
    MapPixels(
        *source, destination, ShownPart(*view, *source), MakeColours(*image, view->GetFrameIndex(), values));
    // Comes last because MapPixels writes every pixel of the destination.
    HideMargins(*view, *image, destination);
    return true;
}

// An image that has no window yet gets one of its own, which the picture then shows. Frames of a film are
// shown as their headers say until the user chooses a window.
WindowLevelValues TWindowLevelFilter::ChooseValues(IViewItem& view, const TWindowLevelFS& setting)
{
    const WindowLevelValues values = setting.GetValues();
    const auto image = view.GetImageItem();
    const int frame = view.GetFrameIndex();
    // Three cases: the header window of this frame, the window that is already set, or, with
    // neither, one that is made from the pixel range.
    if (TakesHeaderWindow(*image, frame, values))
        ReplaceSetting<TWindowLevelFS>(*this, view, SettingScope::View,
            [&](WindowLevelValues& changed) { ShowHeaderWindow(changed, *image, frame); });
    else if (values.window > 0)
        return values;
    else
        AutoWindow(view, SettingScope::View);
    // The setting was replaced above, so it is looked up again instead of using the parameter. Its
    // change counts as applied, since the picture in the making shows it already.
    const auto chosen = std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(GetFilterID()));
    if (!chosen)
        return values;
    view.GetFilterSettings().MarkApplied(*chosen, chosen->GetChangeCount());
    return chosen->GetValues();
}

void TWindowLevelFilter::AutoWindow(IViewItem& view, SettingScope scope)
{
    if (const auto image = view.GetImageItem())
        SetWindowFromRange(view, image->GetPixelRange(view.GetFrameIndex()), scope);
}

void TWindowLevelFilter::SetWindowFromRange(IViewItem& view, PixelRange range, SettingScope scope)
{
    const auto image = view.GetImageItem();
    // An image with a dataset has to be MONOCHROME1 or MONOCHROME2 to get a window from its range;
    // one without a dataset needs no such statement.
    if (!image || (DatasetOf(image.get()) && !IsGrey(image->GetPixelDescription())))
        return;
    // The range is in stored values; ShowRange needs the rescale to turn it into the units of the
    // window. All views of the scope get the window that results from this frame.
    const Rescale rescale = image->GetFrameFacts(view.GetFrameIndex()).rescale;
    ReplaceSetting<TWindowLevelFS>(
        *this, view, scope, [&](WindowLevelValues& values) { ShowRange(values, range, rescale); });
}

void TWindowLevelFilter::ResetWindow(IViewItem& view)
{
    // Inversion stays as it is; curve, colour shift and table go back to their defaults.
    ReplaceSetting<TWindowLevelFS>(*this, view, SettingScope::Chosen, [](WindowLevelValues& values) {
        values.window = 0; // 0: each view finds its own window
        UseNoCurve(values);
    });
}

std::shared_ptr<TWindowLevelFilter> GetWindowLevelFilter()
{
    // The result is never null, so callers may dereference it at once.
    const auto filter = TPluginServices::Instance().FindService<TWindowLevelFilter>();
    if (!filter)
        throw Exception(QStringLiteral("IWindowLevelFilter not registered."));
    return filter;
}
