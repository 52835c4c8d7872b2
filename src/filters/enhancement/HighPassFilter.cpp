/*
 * Sharpens 16-bit pictures with an unsharp mask whose kernel is given in tenths of a millimetre.
 * ApplyProperties puts the tuned numbers into a setting, and ApplyFilter later takes them out
 * again. MakeMask joins them with the pixel spacing, the stored bits and the general
 * configuration, so the same setting can give different masks for different images.
 */
#include "filters/enhancement/HighPassFilter.h"

#include "filters/enhancement/UnsharpMask.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/DataItem.h"

namespace {

const QString kKernel = QStringLiteral("Kernel");
const QString kEnhancement = QStringLiteral("Enhancement");

// The largest value that the gain curve reckons with, by the bits that are stored.
int LargestValue(int bitsStored)
{
    switch (bitsStored) {
    case 8:
        return 256;
    case 10:
        return 4095;
    case 12:
        return 16383;
    default:
        return 65535;
    }
}

int KernelInPixels(int tenthsOfMillimetre, double spacing)
{
    // The result has tenths of a pixel: 20 at a spacing of 0.15 mm gives 133, so 13 pixels.
    // Spacings below 0.1, zero among them, count as 0.1, which also rules out a division by zero.
    const int tenthsOfPixel = RoundHalfEven(tenthsOfMillimetre / std::max(spacing, 0.1));
    return std::max(RoundHalfEven(tenthsOfPixel * 0.1), 1);
}

UnsharpMask MakeMask(const HighPassValues& values, const PixelDescription& pixels, double spacing)
{
    const TGUIGeneralConfig& config = GUIConfig();
    // At least one percent keeps the mask's limit above zero, since the corrections are worked out
    // by dividing by it. Half of 65535 is 32767.5 and is rounded up to 32768.
    const double reach = std::clamp(config.RangeOfInterestInPercent / 100.0, 0.01, 1.0);
    UnsharpMask mask{.kernel = KernelInPixels(values.kernelSize, spacing),
        .gain = std::clamp(values.factor / 10, 0.01, 100.0),
        .limit = std::ceil(LargestValue(pixels.bitsStored) * reach)};
    const TGUIGeneralConfig::Pivots pivots = config.UnsharpMaskPivots;
    for (int i = 0; i < ToneCurve::kPivotCount; ++i)
        mask.curve.SetPivot(i, pivots[i]);
    return mask;
}

}

THighPassFilter::THighPassFilter()
    : TPropertiesFilter("{67B3CECE-DA24-4913-94D3-A457A0BDC8CF}", QStringLiteral("16Bit DemoFilter"),
        {{.name = kKernel,
             .caption = QStringLiteral("Kernel size"),
             .isWhole = true,
             .value = 20,
             .minimum = 1,
             .maximum = 200},
            {.name = kEnhancement,
                .caption = QStringLiteral("Enhancement factor"),
                .value = 3,
                .minimum = 1,
                .maximum = 100}})
{
}

std::shared_ptr<IFilterSetting> THighPassFilter::CreateFilterSetting()
{
    // shared_from_this needs the filter itself to be owned by a shared_ptr.
    return std::make_shared<THighPassFilterSetting>(shared_from_this());
}

void THighPassFilter::ApplyProperties(IFilterSetting& setting, const FilterProperties& properties)
{
    constexpr double kLargestKernel = 10'000; // tenths of a millimetre: a metre
    // Clamped before the cast to int, which is undefined for a double out of range. A missing
    // kernel counts as 0 and so becomes 1.
    const double kernel = std::clamp(ValueOf(properties, kKernel), 1.0, kLargestKernel);
    dynamic_cast<THighPassFilterSetting&>(setting).SetValues(
        {static_cast<int>(kernel), ValueOf(properties, kEnhancement)});
}

bool THighPassFilter::ApplyFilter(
    IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto image = view ? view->GetImageItem() : nullptr;
    // A setting of another type gives null here and is refused with false, while the reference
    // cast in ApplyProperties throws.
    const auto* own = dynamic_cast<THighPassFilterSetting*>(setting);
    if (!image || !own || !source || source->GetBytesPerPixel() != 2)
        return false;
    // Only the width of the spacing counts, and the kernel gets as many pixels down as across.
    const double spacing = image->GetFrameFacts(view->GetFrameIndex()).pixelSpacing.width();
    ApplyUnsharpMask(MakeMask(own->GetValues(), image->GetPixelDescription(), spacing), *source, destination);
    return true;
}
