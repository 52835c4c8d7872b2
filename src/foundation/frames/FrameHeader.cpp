/*
 * Gathers what a header says of one frame, and writes the layout and spacing of new images into a
 * header. Most lookups go through FindFrameElement, which takes the frame's own groups first, then
 * the shared ones, then the header itself. FrameReader turns the elements found into numbers, and
 * the small Read functions drop those that no image can have. ReadFrameFacts puts their results
 * together, reading the spacing first because the plane needs it.
 */
#include "foundation/frames/FrameHeader.h"

#include "foundation/frames/ImageNumbers.h"

#include <algorithm>
#include <map>

namespace {

// The groups are sequences of one item each. Makers add their own, which may hold anything.
const TElement* FindInGroups(const TDataset& header, DicomTag groups, int index, DicomTag tag)
{
    const TSequence* items = header.GetSequence(groups);
    // A header with fewer items than frames gives null here, so that the search goes on in the
    // shared groups and the header.
    if (!items || index >= items->GetCount())
        return nullptr;
    for (const auto& group : items->GetItem(index)) {
        const TSequence* sequence = IsPrivate(group->GetTag()) ? nullptr : group->GetSequence();
        // An element that is present but empty is passed over, so it can't hide a value from a
        // later group or from the header.
        if (sequence && sequence->GetCount() > 0 && sequence->GetItem(0).HasValue(tag))
            return sequence->GetItem(0).Find(tag);
    }
    return nullptr;
}

// The values of one element, as far as they can be read.
class FrameReader
{
public:
    FrameReader(const TDataset& header, int frame)
        : m_header(header)
        , m_frame(frame)
    {
    }

    std::optional<double> Float(DicomTag tag, int index = 0) const
    {
        const TElement* element = FindFrameElement(m_header, m_frame, tag);
        return element ? element->AsFloat(index) : std::nullopt;
    }
    std::optional<Vector3> Vector(DicomTag tag, int first = 0) const
    {
        // One missing or impossible coordinate spoils the whole vector. The orientation holds six
        // numbers, so first is 0 for the row and 3 for the column.
        const auto x = Float(tag, first);
        const auto y = Float(tag, first + 1);
        const auto z = Float(tag, first + 2);
        const auto isPossible = [](auto v) { return v && CanImageHave(imagenumber::Position, *v); };
        return isPossible(x) && isPossible(y) && isPossible(z) ? std::optional(Vector3{*x, *y, *z})
                                                               : std::nullopt;
    }
    // A position of the header itself is that of the first frame. Where the others lie is told by distances
    // along the normal, or by nothing.
    std::optional<double> OffsetFromPosition() const
    {
        const TElement* position = FindFrameElement(m_header, m_frame, tag::ImagePositionPatient);
        // Comparing the pointers tells where the position was found. One from a functional group
        // already belongs to the frame and needs no offset.
        if (m_frame == 0 || position != m_header.Find(tag::ImagePositionPatient))
            return 0;
        const auto first = Float(tag::GridFrameOffsetVector, 0);
        const auto own = Float(tag::GridFrameOffsetVector, m_frame);
        // Only the distance from the first frame counts, so the list needn't begin at 0: with 10,
        // 12.5 and 15, frame 2 lies 5 along the normal.
        return first && own ? std::optional(*own - *first) : std::nullopt;
    }

private:
    const TDataset& m_header;
    int m_frame;
};

QSizeF ReadSpacing(const FrameReader& frame, DicomTag tag)
{
    const double rows = frame.Float(tag, 0).value_or(0);
    const double columns = frame.Float(tag, 1).value_or(0);
    const bool isUsable = rows > 0 && columns > 0 && CanImageHave(imagenumber::PixelSize, {columns, rows})
        && CanImageHave(imagenumber::PixelShape, rows / columns);
    // The element names the distance between rows first, which is the height of a pixel: 0.2\0.1
    // becomes a width of 0.1 and a height of 0.2. The empty size stands for unknown, and callers
    // test it with isEmpty.
    return isUsable ? QSizeF(columns, rows) : QSizeF(0, 0);
}

// A little magnification is usual, as the patient always lies some way off the detector.
bool IsClearlyMagnified(const FrameReader& frame)
{
    constexpr double kClearly = 1.1;
    // A missing factor counts as 1, so nothing is called magnified without a statement in the
    // header.
    return frame.Float(tag::EstimatedRadiographicMagnificationFactor).value_or(1) > kClearly;
}

std::optional<ImagePlane> ReadPlane(const FrameReader& frame, QSizeF spacing)
{
    const auto position = frame.Vector(tag::ImagePositionPatient);
    const auto row = frame.Vector(tag::ImageOrientationPatient, 0);
    const auto column = frame.Vector(tag::ImageOrientationPatient, 3);
    if (!position || !row || !column)
        return {};
    ImagePlane plane{*position, row->Normalized(), column->Normalized(), spacing};
    // Without a normal there is no direction in which to move the position below.
    if (plane.Normal().Length() <= 0)
        return {};
    const auto offset = frame.OffsetFromPosition();
    // It is better to have no plane than to put every frame where the first one lies.
    if (!offset)
        return {};
    plane.position = plane.position + plane.Normal().Normalized() * *offset;
    return plane;
}

Rescale ReadRescale(const FrameReader& frame)
{
    Rescale rescale;
    // A slope of 0 would make all stored values equal and couldn't be turned round, which the grey
    // tables need to find the stored values of a window. Slope and intercept are checked apart, so
    // a bad one doesn't cost the other.
    if (const auto slope = frame.Float(tag::RescaleSlope);
        slope && *slope != 0 && CanImageHave(imagenumber::Slope, *slope))
        rescale.slope = *slope;
    if (const auto intercept = frame.Float(tag::RescaleIntercept);
        intercept && CanImageHave(imagenumber::GreyValue, *intercept))
        rescale.intercept = *intercept;
    return rescale;
}

std::optional<GreyWindow> ReadWindow(const FrameReader& frame)
{
    const auto width = frame.Float(tag::WindowWidth);
    const auto centre = frame.Float(tag::WindowCenter);
    // Where the header lists several windows, this is the first. Its width has to be above 0, as
    // the soft grey table divides by it.
    const bool isWindow =
        width && centre && *width > 0 && CanImageHave(imagenumber::GreyValue, {*width, *centre});
    return isWindow ? std::optional(GreyWindow{*width, *centre}) : std::nullopt;
}

bool HasSoftEnds(const TDataset& header, int frame)
{
    const TElement* function = FindFrameElement(header, frame, tag::VOILUTFunction);
    // Any other function, or none, leaves the ends of the window hard.
    return function && function->GetAsString().trimmed() == QLatin1String("SIGMOID");
}

// "A" is to the front, "FR" to the feet and a little to the right.
Vector3 DirectionOf(const QString& letters)
{
    static const std::map<QChar, Vector3> kDirections = {{u'L', {1, 0, 0}}, {u'R', {-1, 0, 0}},
        {u'P', {0, 1, 0}}, {u'A', {0, -1, 0}}, {u'H', {0, 0, 1}}, {u'F', {0, 0, -1}}};
    Vector3 sum;
    double weight = 1;
    // For "FR" the sum is (-0.99999, 0, -1) before it is normalized, so the feet remain the main
    // direction. A third letter is ignored, and an unknown one among the first two makes the whole
    // direction unknown.
    for (const QChar letter : letters.left(2)) {
        const auto direction = kDirections.find(letter);
        if (direction == kDirections.end())
            return {};
        sum = sum + direction->second * weight;
        weight = 0.99999; // the first letter has to outweigh the second
    }
    return sum.Normalized();
}

}

// The padding value may be written without the sign that the pixels have.
std::optional<PixelRange> ReadPadding(const TDataset& header)
{
    if (!header.HasValue(tag::PixelPaddingValue))
        return {};
    // The limits keep the shifts and the mask below within 16 bits, whatever the header says.
    const int bits = std::clamp(static_cast<int>(header.GetInt(tag::BitsStored, 16)), 1, 16);
    const int half = header.GetInt(tag::PixelRepresentation) == 1 ? 1 << (bits - 1) : 0;
    const auto toPixelValue = [&](std::int64_t value) {
        // Adding half, masking and taking half away wraps a number into the range of the pixels.
        // With 16 signed bits, 63536 becomes 96304, masked 30768, and at last -2000; -2000 itself
        // comes out unchanged.
        return static_cast<int>((value + half) & ((1 << bits) - 1)) - half;
    };
    const std::int64_t value = header.GetInt(tag::PixelPaddingValue);
    // Without a limit the range is the one value. The limit may also lie below the value, so the
    // two are put in order after wrapping.
    const auto [low, high] =
        std::minmax({toPixelValue(value), toPixelValue(header.GetInt(tag::PixelPaddingRangeLimit, value))});
    return PixelRange{low, high};
}

const TElement* FindFrameElement(const TDataset& header, int frame, DicomTag tag)
{
    if (const TElement* own = FindInGroups(header, tag::PerFrameFunctionalGroupsSequence, frame, tag))
        return own;
    if (const TElement* shared = FindInGroups(header, tag::SharedFunctionalGroupsSequence, 0, tag))
        return shared;
    return header.HasValue(tag) ? header.Find(tag) : nullptr;
}

bool DoFramesDiffer(const TDataset& header)
{
    // A position in the header itself counts too, because the other frames are then moved away
    // from it by their offsets, or have no plane.
    return header.HasValue(tag::PerFrameFunctionalGroupsSequence)
        || header.HasValue(tag::ImagePositionPatient);
}

PatientAxes ReadPatientAxes(const TDataset& header, int frame)
{
    const FrameReader reader(header, frame);
    const auto row = reader.Vector(tag::ImageOrientationPatient, 0);
    const auto column = reader.Vector(tag::ImageOrientationPatient, 3);
    // The numbers are exact, so the letters are read only when a direction is missing or
    // impossible.
    if (row && column)
        return {row->Normalized(), column->Normalized()};
    // The letters mean other directions on animals with four legs.
    const TElement* sides = FindFrameElement(header, frame, tag::PatientOrientation);
    if (!sides || header.GetString(tag::AnatomicalOrientationType) == QLatin1String("QUADRUPED"))
        return {};
    const QString letters = sides->GetAsString().toUpper();
    // The part before the backslash belongs to the row and the one after it to the column: "A\F"
    // gives (0, -1, 0) and (0, 0, -1).
    return {DirectionOf(letters.section(u'\\', 0, 0).trimmed()),
        DirectionOf(letters.section(u'\\', 1, 1).trimmed())};
}

FrameFacts ReadFrameFacts(const TDataset& header, int frame)
{
    const FrameReader reader(header, frame);
    // Pixel Spacing is corrected for magnification where the size of a pixel at the detector isn't.
    const QSizeF corrected = ReadSpacing(reader, tag::PixelSpacing);
    const QSizeF spacing = corrected.isEmpty() ? ReadSpacing(reader, tag::ImagerPixelSpacing) : corrected;
    // Magnification matters only when the spacing is that at the detector. A corrected spacing is
    // never marked, however large the factor.
    return {.pixelSpacing = spacing,
        .isMagnified = corrected.isEmpty() && !spacing.isEmpty() && IsClearlyMagnified(reader),
        .plane = ReadPlane(reader, spacing),
        .rescale = ReadRescale(reader),
        .window = ReadWindow(reader),
        .hasSoftEnds = HasSoftEnds(header, frame),
        .padding = ReadPadding(header)};
}

void DescribePixels(TDataset& header, const PixelDescription& layout)
{
    header.SetInt(tag::SamplesPerPixel, layout.samplesPerPixel);
    header.SetString(tag::PhotometricInterpretation, layout.photometricInterpretation);
    // The samples of a colour pixel lie side by side. With a single sample there is nothing to
    // arrange, so the element isn't written.
    if (layout.samplesPerPixel == 3)
        header.SetInt(tag::PlanarConfiguration, 0);
    header.SetInt(tag::Rows, layout.rows);
    header.SetInt(tag::Columns, layout.columns);
    header.SetInt(tag::BitsAllocated, layout.bitsAllocated);
    header.SetInt(tag::BitsStored, layout.bitsStored);
    // Bits count from 0, so 12 stored bits end at bit 11.
    header.SetInt(tag::HighBit, layout.bitsStored - 1);
    header.SetInt(tag::PixelRepresentation, 0);
}

void DescribeSpacing(TDataset& header, QSizeF spacing)
{
    if (spacing.isEmpty())
        return;
    // This makes an element with two values, so that both places exist when the numbers are put
    // in. The height goes first, the order in which ReadSpacing takes them.
    header.SetString(tag::PixelSpacing, QStringLiteral("0\\0"));
    header.Find(tag::PixelSpacing)->SetFloatValue(spacing.height(), 0);
    header.Find(tag::PixelSpacing)->SetFloatValue(spacing.width(), 1);
}
