#include "filters/windowlevel/WindowLevelSetting.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataItem.h"
#include "interfaces/Serializer.h"

namespace {

constexpr int kLeastRange = 512;

// Within limits that leave room for the sums below, whatever a header says.
int ToWholeUnits(double value)
{
    return RoundHalfUp(std::clamp(value, -5e8, 5e8));
}

void SetRange(WindowLevelValues& values, int lowest, int highest, const Rescale& rescale)
{
    std::tie(values.rangeLow, values.rangeHigh) =
        std::minmax({ToWholeUnits(rescale.ToUnits(lowest)), ToWholeUnits(rescale.ToUnits(highest))});
}

// A range narrower than the least one grows on both sides.
void Widen(WindowLevelValues& values)
{
    const int missing = std::max(kLeastRange - (values.rangeHigh - values.rangeLow), 0);
    values.rangeLow -= missing / 2;
    values.rangeHigh += missing / 2;
}

// A range that ends within the window grows beyond it.
void IncludeWindow(WindowLevelValues& values)
{
    const int low = values.level - values.window / 2;
    const int high = values.level + values.window / 2;
    if (low < values.rangeLow)
        values.rangeLow = low - 1;
    if (high > values.rangeHigh)
        values.rangeHigh = high + 1;
}

void ReadHeader(WindowLevelValues& values, const TDataset& dataset, const IImageItem& image)
{
    const WindowLevelValues standard;
    values.window = 0;
    values.level = 0;
    values.rangeLow = standard.rangeLow;
    values.rangeHigh = standard.rangeHigh;
    const int width = ToWholeUnits(dataset.GetFloat(tag::WindowWidth));
    if (width < 1 || !dataset.HasValue(tag::WindowCenter))
        return;

    values.window = width;
    values.level = ToWholeUnits(dataset.GetFloat(tag::WindowCenter));
    if (image.GetMinPixelValue() != 0 || image.GetMaxPixelValue() != 0) {
        SetRange(values, image.GetMinPixelValue(), image.GetMaxPixelValue(), ReadRescale(dataset));
    }
    IncludeWindow(values);
    Widen(values);
}

}

void ShowRange(WindowLevelValues& values, int lowest, int highest, const Rescale& rescale)
{
    if (lowest == 0 && highest == 0) {
        values.window = 0;
        values.level = 1000;
        values.rangeLow = WindowLevelValues().rangeLow;
        values.rangeHigh = WindowLevelValues().rangeHigh;
        return;
    }
    SetRange(values, lowest, highest, rescale);
    values.window = values.rangeHigh - values.rangeLow;
    values.level = (values.rangeLow + values.rangeHigh) / 2;
    IncludeWindow(values);
    Widen(values);
}

void TWindowLevelFS::Reset(IViewItem& view)
{
    WindowLevelValues values = GetValues();
    values.colourShift = 0;
    values.voiLut = -1;
    const auto image = view.GetImageItem();
    if (const TDataset* dataset = DatasetOf(image.get())) {
        ReadHeader(values, *dataset, *image);
        values.lutNumber = 0;
        values.curve = {};
    }
    SetValues(values);
    TValueSetting::Reset(view);
}

void TWindowLevelFS::ReadData(IDataReader& reader)
{
    WindowLevelValues values = GetValues();
    {
        const ReadPass pass(reader);
        values.window = std::max(reader.ReadInteger(QStringLiteral("Window"), values.window), 0);
        values.level = reader.ReadInteger(QStringLiteral("Level"), values.level);
        values.lutNumber = reader.ReadInteger(QStringLiteral("LUTNumber"), values.lutNumber);
        const double dynamic = reader.ReadFloat(QStringLiteral("Dynamic"), values.dynamic);
        if (std::isfinite(dynamic))
            values.dynamic = dynamic;
        values.voiLut = reader.ReadInteger(QStringLiteral("VOILut"), values.voiLut);
        values.inverse = reader.ReadBool(QStringLiteral("Inverse"), values.inverse);
    }
    const auto curves = FindService<ILUTContainer>();
    if (curves && values.lutNumber >= 0 && values.lutNumber < ILUTContainer::kCurveCount)
        values.curve = curves->GetLutPivots(values.lutNumber);
    SetValues(values);
}

void TWindowLevelFS::WriteData(IDataWriter& writer)
{
    const WindowLevelValues values = GetValues();
    WritePass pass(writer);
    writer.WriteInteger(QStringLiteral("Window"), values.window);
    writer.WriteInteger(QStringLiteral("Level"), values.level);
    writer.WriteInteger(QStringLiteral("LUTNumber"), values.lutNumber);
    writer.WriteFloat(QStringLiteral("Dynamic"), values.dynamic);
    writer.WriteInteger(QStringLiteral("VOILut"), values.voiLut);
    writer.WriteBool(QStringLiteral("Inverse"), values.inverse);
    pass.Commit();
}
