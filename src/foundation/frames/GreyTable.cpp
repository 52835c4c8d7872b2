/*
 * Makes tables that give a grey level for each of the 65536 values a 16-bit pixel can have. Signed
 * pixels are shifted up by 32768 to serve as indexes, so every step has to agree on that shift.
 * MakeGreyTable picks the way: a table from the data set, a window with soft ends, or a ramp that
 * is straight or follows a curve. StraightenCurve changes the stored values instead, so that a
 * plain linear window shows them as the curve would.
 */
#include "foundation/frames/GreyTable.h"

#include "foundation/dicom/Dataset.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numeric>

namespace {

constexpr int kValues = 65536;
constexpr int kSignedOffset = 32768;

// The values between which grey goes from black to white; may lie outside the table.
struct Ramp
{
    int low = 0;
    int high = 0;
    bool inverted = false;

    // A ramp that ends by the first entry or starts no earlier than the last leaves no slope to
    // draw in the table.
    bool IsStep() const { return high <= 0 || low >= kValues - 1; }
};

int ToStoredValue(const GreyMapping& m, double value)
{
    // A tiny slope can give stored values that no int holds. The limit also leaves room for the
    // signed shift that MakeRamp adds.
    return RoundHalfUp(std::clamp(m.rescale.ToStored(value), -1e9, 1e9));
}

Ramp MakeRamp(const GreyMapping& m)
{
    // With slope 1 and intercept -1024, level 40 and window 400 reach from -160 to 240 units,
    // which are the stored values 864 to 1264. For signed pixels these become the indexes 33632 to
    // 34032.
    Ramp ramp{ToStoredValue(m, m.level - m.window / 2), ToStoredValue(m, m.level + m.window / 2), m.inverted};
    // With a negative slope the upper end of the window has the lower stored value. Swapping keeps
    // low below high, and turning the inversion round keeps the picture the same.
    if (m.rescale.slope < 0) {
        std::swap(ramp.low, ramp.high);
        ramp.inverted = !ramp.inverted;
    }
    // A window narrower than one value would give a width of 0, by which the tables divide. At 500
    // the ramp becomes 499 to 500: 499 is black and 500 white.
    if (ramp.low == ramp.high)
        ramp.low > 0 ? --ramp.low : ++ramp.high;
    if (m.isSigned) {
        ramp.low += kSignedOffset;
        ramp.high += kSignedOffset;
    }
    return ramp;
}

bool IsLinear(const GreyMapping& m)
{
    return m.dynamic == 0 && m.curve.IsStraight();
}

template <class Level> constexpr Level kWhite = std::numeric_limits<Level>::max();

// Black below the ramp and white above it.
template <class Level> std::vector<Level> MakeSteps(const Ramp& ramp)
{
    std::vector<Level> table(kValues, 0);
    // The end of the ramp is already white. If it lies beyond the table, just the last entry is
    // filled here, and the sloping part overwrites it.
    std::fill(table.begin() + std::clamp(ramp.high, 0, kValues - 1), table.end(), kWhite<Level>);
    return table;
}

template <class Level> void Invert(std::vector<Level>& table)
{
    for (Level& level : table)
        level = kWhite<Level> - level;
}

std::vector<std::uint8_t> MakeLinearTable(const Ramp& ramp)
{
    auto table = MakeSteps<std::uint8_t>(ramp);
    if (!ramp.IsStep()) {
        const double width = static_cast<double>(ramp.high) - ramp.low;
        const int end = std::min(ramp.high, kValues);
        // Only the part of the ramp inside the table is drawn, but the levels count from its true
        // start. Fractions are dropped: in a ramp from 100 to 200, the value 150 gives 127.5 and
        // so 127.
        for (int value = std::max(ramp.low, 0); value < end; ++value)
            table[value] = static_cast<std::uint8_t>((value - ramp.low) * 255.0 / width);
    }
    if (ramp.inverted)
        Invert(table);
    return table;
}

QPointF CurvePoint(const GreyMapping& m, double t)
{
    const QPointF point = m.curve.At(t);
    if (m.dynamic == 0)
        return point;
    // Both factors are 1 at t = 1, so the end of the curve stays in place. A dynamic of 1
    // multiplies x by the root of t and y by its square: at t = 0.25 by 0.5 and 0.0625, which
    // darkens the middle.
    return {point.x() * std::pow(t, std::exp2(-m.dynamic)), point.y() * std::pow(t, std::exp2(m.dynamic))};
}

// Joins two points of the curve; x is a value of the table, y a grey level.
template <class Level> void DrawSegment(std::vector<Level>& table, QPointF from, QPointF to)
{
    // Inverted curves are drawn from right to left, while the loop below needs x to rise.
    if (from.x() > to.x())
        std::swap(from, to);
    const int end = static_cast<int>(std::min(std::floor(to.x()), kValues - 1.0));
    // An upright piece has no slope to divide out. A piece that passes no whole value draws
    // nothing.
    const double slope = to.x() > from.x() ? (to.y() - from.y()) / (to.x() - from.x()) : 0;
    for (int value = static_cast<int>(std::ceil(std::max(from.x(), 0.0))); value <= end; ++value)
        table[value] =
            static_cast<Level>(std::clamp<double>(from.y() + (value - from.x()) * slope, 0, kWhite<Level>));
}

template <class Level> std::vector<Level> MakeCurveTable(const GreyMapping& m, const Ramp& ramp)
{
    constexpr int kMaxPoints = 1024; // straight pieces between so many differ by far less than a grey level
    auto table = MakeSteps<Level>(ramp);
    const double width = static_cast<double>(ramp.high) - ramp.low;
    // The ends of a ramp differ by at least 1, so there is at least one piece, and never more
    // pieces than steps between values.
    const int points = static_cast<int>(std::min<double>(width, kMaxPoints));
    // An inverted curve is the same curve run from the other side.
    const auto toTable = [&](QPointF p) {
        return QPointF(ramp.low + (ramp.inverted ? 1 - p.x() : p.x()) * width, p.y() * kWhite<Level>);
    };
    // This has to come before drawing, and applies only to the flat parts: toTable has mirrored
    // the curve already, and inverting afterwards would undo that.
    if (ramp.inverted)
        Invert(table);
    if (ramp.IsStep())
        return table;
    QPointF last = toTable({0, 0});
    for (int i = 1; i <= points; ++i) {
        // The last point is set rather than computed, so that the curve meets the flat part
        // without a gap.
        const QPointF next = toTable(i == points ? QPointF(1, 1) : CurvePoint(m, double(i) / points));
        DrawSegment(table, last, next);
        last = next;
    }
    return table;
}

// Between its ends the window goes from 12 to 88 percent. The curve bends what comes of it.
template <class Level> std::vector<Level> MakeSoftTable(const GreyMapping& m)
{
    // The curve is drawn once over all indexes, then looked up with the result of the soft window.
    // Inversion is left to the distance below, so the curve still bends the dark end as dark.
    const auto levels = MakeCurveTable<Level>(m, {0, kValues - 1});
    std::vector<Level> table(kValues);
    for (int value = 0; value < kValues; ++value) {
        const double units = m.rescale.ToUnits(m.isSigned ? value - kSignedOffset : value);
        // The window must not be 0. At the level itself the distance is 0, which leads to the
        // middle of the curve.
        const double distance = (m.inverted ? m.level - units : units - m.level) / m.window;
        table[value] = levels[RoundHalfUp((kValues - 1) / (1 + std::exp(-4 * distance)))];
    }
    return table;
}

// The perceived brightness of a luminance in cd/m2, in just noticeable differences: the inverse of the
// Grayscale Standard Display Function.
double PerceivedBrightness(double luminance)
{
    constexpr double kCoefficients[] = {71.498068, 94.593053, 41.912053, 9.8247004, 0.28175407, -1.1878455,
        -0.18014349, 0.14710899, -0.017046845};
    const double x = std::log10(luminance);
    double sum = 0;
    // Adds up the polynomial from its highest power down. The luminance must be above 0 for the
    // logarithm.
    for (int i = std::size(kCoefficients) - 1; i >= 0; --i)
        sum = sum * x + kCoefficients[i];
    return sum;
}

// The luminance of a usual monitor at a driving level from 0 to 255.
double DisplayLuminance(double level)
{
    constexpr double kMeasured[64] = {0.3, 0.301, 0.303, 0.305, 0.306, 0.309, 0.31, 0.32, 0.34, 0.38, 0.442,
        0.562, 0.71, 0.888, 1.108, 1.366, 1.702, 2.056, 2.456, 2.908, 3.46, 4.006, 4.608, 5.268, 6.05, 6.82,
        7.644, 8.528, 9.574, 10.56, 11.62, 12.7, 14.36, 15.6, 16.92, 18.24, 19.8, 21.36, 22.96, 24.6, 26.48,
        28.04, 29.84, 31.88, 34.04, 35.9, 38.3, 39.98, 42.8, 44.62, 47.4, 49.38, 52.42, 55.42, 57.82, 60.72,
        63.48, 66.5, 68.98, 72.18, 75.32, 78.22, 81.56, 84.34};
    // The pieces between measurements need a neighbour on either side. Past the ends the one from
    // within is taken again: 1 for -1, and 62 for 64 and 65.
    const auto measured = [&](int i) { return kMeasured[i < 0 ? 1 : i > 63 ? 62 : i]; };
    const double place = std::clamp(level, 0.0, 255.0) * 63 / 255;
    const int i = static_cast<int>(place);
    const double t = place - i;
    // A cubic through the measured points: at t = 0 only measured(i) has weight, so level 255
    // gives exactly 84.34.
    return measured(i - 1) * (-0.5 * t * t * t + t * t - 0.5 * t)
        + measured(i) * (1.5 * t * t * t - 2.5 * t * t + 1)
        + measured(i + 1) * (-1.5 * t * t * t + 2 * t * t + 0.5 * t)
        + measured(i + 2) * (0.5 * t * t * t - 0.5 * t * t);
}

// Where each grey level but the last ends, as a part of the whole perceived range of that monitor.
const std::array<double, 255>& LevelEnds()
{
    // Worked out at the first call and kept; other threads that come meanwhile wait for it.
    static const auto ends = [] {
        std::array<double, 255> result;
        const double dark = PerceivedBrightness(0.3);
        const double range = PerceivedBrightness(84.34) - dark;
        for (int level = 0; level < 255; ++level)
            result[level] = (PerceivedBrightness(DisplayLuminance(level + 0.5)) - dark) / range;
        return result;
    }();
    return ends;
}

std::vector<std::uint8_t> MakeVoiLutTable(const GreyMapping& m)
{
    const VoiLut& lut = *m.voiLut;
    // The greatest entry present counts as full brightness, whatever number of bits the table
    // states. The list must not be empty, which ReadVoiLut ensures.
    const int brightest = *std::ranges::max_element(lut.values);
    std::vector<std::uint8_t> levels(kValues, 255);
    int begin = 0;
    for (int level = 0; level < 255; ++level) {
        // The ends rise with the level, so begin runs on and no entry is written twice. What
        // remains after the last end keeps 255.
        const int end = std::clamp(RoundHalfUp(LevelEnds()[level] * brightest), 0, kValues - 1);
        for (; begin < end; ++begin)
            levels[begin] = static_cast<std::uint8_t>(level);
    }
    if (m.inverted)
        Invert(levels);

    std::vector<std::uint8_t> table(kValues);
    const int last = static_cast<int>(lut.values.size()) - 1;
    for (int value = 0; value < kValues; ++value) {
        const int looked = m.isSigned ? RoundHalfUp(m.rescale.ToUnits(value - kSignedOffset)) : value;
        // Values outside the table take its nearest end: with 256 entries from 100 on, 50 gets the
        // first and 400 the last.
        table[value] = levels[lut.values[std::clamp(looked - lut.first, 0, last)]];
    }
    return table;
}

}

std::optional<VoiLut> ReadVoiLut(const TDataset& dataset, int index, bool isSigned)
{
    const TSequence* tables = dataset.GetSequence(tag::VOILUTSequence);
    if (!tables || index < 0 || index >= tables->GetCount())
        return {};
    const TDataset& table = tables->GetItem(index);
    const TElement* data = table.Find(tag::LUTData);
    if (!data || !table.HasValue(tag::LUTDescriptor))
        return {};

    const auto descriptor = [&](int part) {
        return static_cast<int>(table.GetInt(tag::LUTDescriptor, 0, part));
    };
    // The count is a 16-bit number that can't hold 65536, so 0 stands for it.
    const int stated = std::clamp(descriptor(0), 0, kValues - 1);
    const std::size_t count = stated ? stated : kValues;
    const QByteArray bytes = data->GetRawData();
    // A negative start may arrive without its sign: 65036 becomes -500.
    VoiLut lut{
        {}, isSigned ? static_cast<std::int16_t>(descriptor(1)) : std::clamp(descriptor(1), 0, kValues - 1)};
    // Small entries are packed, or fill the low half of a word each.
    if (descriptor(2) <= 8 && bytes.size() < static_cast<qsizetype>(2 * count)) {
        // Read as unsigned, so that an entry of 200 doesn't turn negative. 256 small entries in
        // 256 bytes are packed; in 512 bytes they are words.
        lut.values.assign(reinterpret_cast<const std::uint8_t*>(bytes.begin()),
            reinterpret_cast<const std::uint8_t*>(bytes.end()));
    } else {
        lut.values.resize(bytes.size() / 2);
        std::memcpy(lut.values.data(), bytes.constData(), lut.values.size() * 2);
    }
    if (lut.values.empty())
        return {};
    // This only shortens. If the data ends early, the last entry there is serves for all higher
    // values.
    lut.values.resize(std::min(lut.values.size(), count));
    return lut;
}

std::vector<std::uint8_t> MakeGreyTable(const GreyMapping& mapping)
{
    // A table from the data set goes before everything else; window, level and curve then have no
    // effect.
    if (mapping.voiLut)
        return MakeVoiLutTable(mapping);
    if (mapping.hasSoftEnds)
        return MakeSoftTable<std::uint8_t>(mapping);
    const Ramp ramp = MakeRamp(mapping);
    return IsLinear(mapping) ? MakeLinearTable(ramp) : MakeCurveTable<std::uint8_t>(mapping, ramp);
}

StraightenedValues StraightenCurve(const GreyMapping& mapping, PixelRange possible)
{
    StraightenedValues result{std::vector<std::uint16_t>(kValues), {mapping.window, mapping.level}};
    // Each value starts as itself, and only those from low to high are changed below.
    std::iota(result.values.begin(), result.values.end(), 0);
    const Ramp ramp = MakeRamp(mapping);
    const bool isSoft = mapping.hasSoftEnds;
    // The possible values are indexes of the table, with the signed shift included, and must lie
    // within it.
    const int low = isSoft ? possible.minimum : std::max(ramp.low, possible.minimum);
    const int high = isSoft ? possible.maximum : std::min(ramp.high, possible.maximum);
    if ((IsLinear(mapping) && !isSoft) || low >= high)
        return result;

    // Halfway between two values the darker one is taken, as the grey table does.
    const auto brightness =
        isSoft ? MakeSoftTable<std::uint16_t>(mapping) : MakeCurveTable<std::uint16_t>(mapping, ramp);
    for (int value = low; value <= high; ++value) {
        // The brightness becomes a place between low and high: from 1000 to 2000, 32767 gives 499
        // steps and the value 1499. The product can pass 32 bits. When inverted, the steps count
        // down from high, because the window will invert them again.
        const int steps =
            static_cast<int>(std::int64_t{brightness[value]} * (high - low) / kWhite<std::uint16_t>);
        result.values[value] = static_cast<std::uint16_t>(ramp.inverted ? high - steps : low + steps);
    }
    if (low != ramp.low || high != ramp.high) {
        // Of a window that reaches beyond the possible values, only the part with values is left. Soft ends
        // need them all.
        const int offset = mapping.isSigned ? kSignedOffset : 0;
        // The new window spans low to high in units. With slope 1, intercept 0 and unsigned
        // pixels, a ramp from 1000 to 5000 cut at 4095 gets width 3095 and level 2547.5.
        result.window = {(high - low) * std::abs(mapping.rescale.slope),
            mapping.rescale.ToUnits((low + high) / 2.0 - offset)};
    }
    return result;
}
