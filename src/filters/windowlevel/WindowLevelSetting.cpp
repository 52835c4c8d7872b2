/*
 * Holds the rules by which window, level, range and curve change together. ShowHeaderWindow and
 * ShowRange set a new window, from the header or from the pixels, while TakeRange leaves the
 * window alone and fits the range around it. The functions edit a WindowLevelValues that the
 * caller passes in; TWindowLevelFS takes a copy, changes it and puts it back as a whole with
 * SetValues.
 */
#include "filters/windowlevel/WindowLevelSetting.h"

#include "foundation/frames/ImageNumbers.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "interfaces/DataItem.h"
#include "interfaces/Serializer.h"

namespace {

constexpr double kLeastRange = 512;

void SetRange(WindowLevelValues& values, PixelRange range, const Rescale& rescale)
{
    // With a negative slope the lowest stored value has the highest unit value, so the ends are
    // ordered after the conversion.
    std::tie(values.rangeLow, values.rangeHigh) = std::minmax(
        {rescale.Rounded(rescale.ToUnits(range.minimum)), rescale.Rounded(rescale.ToUnits(range.maximum))});
    values.isRangeKnown = true;
}

// A range of few stored values grows on both sides.
void Widen(WindowLevelValues& values, const Rescale& rescale)
{
    // With a slope of 1, a range of 0 to 100 lacks 412 and becomes -206 to 306. A slope of 0.5
    // needs only 256 units, and steeper slopes than 1 count as 1.
    const double least = kLeastRange * std::min(std::abs(rescale.slope), 1.0);
    const double missing = std::max(least - (values.rangeHigh - values.rangeLow), 0.0);
    values.rangeLow -= missing / 2;
    values.rangeHigh += missing / 2;
}

int NextChoice()
{
    // Numbers start at 1 and grow with each choice, so the higher one is the later, and 0 is
    // earlier than any. It is atomic so that two threads can't draw the same number.
    static std::atomic<int> last = 0;
    return ++last;
}

void IncludeWindow(WindowLevelValues& values)
{
    // A window of 400 at level 40 reaches from -160 to 240; the range grows to hold that but never
    // shrinks.
    values.rangeLow = std::min(values.rangeLow, values.level - values.window / 2);
    values.rangeHigh = std::max(values.rangeHigh, values.level + values.window / 2);
}

}

void ShowHeaderWindow(WindowLevelValues& values, const IImageItem& image, int frame)
{
    const WindowLevelValues standard;
    const FrameFacts facts = image.GetFrameFacts(frame);
    const GreyWindow window = facts.window.value_or(GreyWindow());
    // Lets TakesHeaderWindow see later which frame this window came from.
    values.headerFrame = frame;
    values.window = window.width;
    values.level = window.centre;
    values.isForRange = false;
    // TakeRange may find no pixel range yet and would then only extend what is here, so the range
    // of the former image has to go first.
    values.rangeLow = standard.rangeLow;
    values.rangeHigh = standard.rangeHigh;
    values.isRangeKnown = false;
    if (facts.window)
        TakeRange(values, image, frame);
}

bool HasSoftEnds(const IImageItem& image, int frame, const WindowLevelValues& values)
{
    return values.window > 0 && !values.isForRange && image.GetFrameFacts(frame).hasSoftEnds;
}

void TakeRange(WindowLevelValues& values, const IImageItem& image, int frame)
{
    const Rescale rescale = image.GetFrameFacts(frame).rescale;
    // While the pixels are unknown, isRangeKnown is left as it is, and LearnRange can call this
    // again later.
    if (const PixelRange range = image.GetPixelRange(frame); range != PixelRange())
        SetRange(values, range, rescale);
    IncludeWindow(values);
    // Comes last, to add only what is still missing once the window is included.
    Widen(values, rescale);
}

void ShowRange(WindowLevelValues& values, PixelRange range, const Rescale& rescale)
{
    values.isForRange = true;
    // No pixels are known yet. The window of 0 makes ChooseValues try again with the next picture.
    if (range == PixelRange()) {
        values.window = 0;
        values.level = 1000;
        values.rangeLow = WindowLevelValues().rangeLow;
        values.rangeHigh = WindowLevelValues().rangeHigh;
        values.isRangeKnown = false;
        return;
    }
    SetRange(values, range, rescale);
    // Taken before Widen, which is meant for the range only: stored values of 0 to 100 with a
    // slope of 1 give window 100 and level 50, while the range becomes -206 to 306.
    values.window = values.rangeHigh - values.rangeLow;
    values.level = rescale.Rounded((values.rangeLow + values.rangeHigh) / 2);
    Widen(values, rescale);
}

void ChooseCurve(ChosenCurve& values, int number)
{
    // A number outside the known curves, perhaps from a file, leaves the former choice in place.
    if (number < 0 || number >= ILUTContainer::kCurveCount)
        return;
    values.lutNumber = number;
    values.choice = NextChoice();
    if (const auto curves = FindService<ILUTContainer>())
        values.curve = curves->GetLutPivots(number);
}

void UseNoCurve(WindowLevelValues& values)
{
    values.lutNumber = 0;
    values.curve = {};
    // Using no curve is a choice too and has to count as later than the ones before it.
    values.choice = NextChoice();
    values.colourShift = 0;
    values.voiLut = ViewerInternalConfig().UseFirstLut ? 0 : -1;
}

void TWindowLevelFS::Reset(IViewItem& view)
{
    WindowLevelValues values = GetValues();
    UseNoCurve(values);
    const auto image = view.GetImageItem();
    // Without a dataset there is no header to go back to, so the window is kept here.
    if (DatasetOf(image.get()))
        ShowHeaderWindow(values, *image, view.GetFrameIndex());
    SetValues(values);
    TValueSetting::Reset(view);
}

void TWindowLevelFS::ReadData(IDataReader& reader)
{
    // Starts from the present values, so that a key that is missing changes nothing. ForRange is
    // the exception: WriteData stores it only when it is true, so its absence means false.
    WindowLevelValues values = GetValues();
    {
        const ReadPass pass(reader);
        const double window = std::max(reader.ReadFloat(QStringLiteral("Window"), values.window), 0.0);
        const double level = reader.ReadFloat(QStringLiteral("Level"), values.level);
        // Window and level are taken together or not at all, so a bad number can't leave a mix of
        // old and new.
        if (CanImageHave(imagenumber::GreyValue, {window, level})) {
            values.window = window;
            values.level = level;
        }
        values.isForRange = reader.ReadBool(QStringLiteral("ForRange"), false);
        ChooseCurve(values, reader.ReadInteger(QStringLiteral("LUTNumber"), values.lutNumber));
        // Has to follow ChooseCurve, which has just given the curve a new number.
        values.choice = 0; // a macro that was stored with the curve counts as chosen later
        const double dynamic = reader.ReadFloat(QStringLiteral("Dynamic"), values.dynamic);
        if (std::isfinite(dynamic))
            values.dynamic = dynamic;
        values.voiLut = reader.ReadInteger(QStringLiteral("VOILut"), values.voiLut);
        values.inverse = reader.ReadBool(QStringLiteral("Inverse"), values.inverse);
    }
    SetValues(values);
}

void TWindowLevelFS::WriteData(IDataWriter& writer)
{
    // Range, colour shift and the points of the curve aren't written. ReadData fetches the points
    // again by the number of the curve.
    const WindowLevelValues values = GetValues();
    WritePass pass(writer);
    writer.WriteFloat(QStringLiteral("Window"), values.window);
    writer.WriteFloat(QStringLiteral("Level"), values.level);
    if (values.isForRange)
        writer.WriteBool(QStringLiteral("ForRange"), true);
    else // the file may have it from before
        writer.DeleteKey(writer.GetSection(), QStringLiteral("ForRange"));
    writer.WriteInteger(QStringLiteral("LUTNumber"), values.lutNumber);
    writer.WriteFloat(QStringLiteral("Dynamic"), values.dynamic);
    writer.WriteInteger(QStringLiteral("VOILut"), values.voiLut);
    writer.WriteBool(QStringLiteral("Inverse"), values.inverse);
    pass.Commit();
}
