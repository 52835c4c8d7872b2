/*
 * Turns an image in place by quarter turns and mirroring, together with the elements that describe
 * places and directions on it, so that both still agree. ImageTurner keeps the former size, turns
 * geometry, edges and overlays with it, and deals with the pixels and their new size last.
 * PixelWalk reduces a turn to a starting pixel and two steps, which serve pixels and overlay bits
 * alike. The pixel data must be there, uncompressed, since it is read by position.
 */
#include "export/TurnImage.h"

#include "foundation/frames/FrameHeader.h"
#include "platform/ParallelRows.h"

#include <QRect>
#include <QStringList>

#include <algorithm>
#include <array>

namespace {

// Where each pixel of a turned picture comes from: steps through the original, in pixels.
struct PixelWalk
{
    std::int64_t first; // the pixel that becomes the first one of the turned picture
    std::int64_t right;
    std::int64_t down;

    // Take 3 columns by 2 rows, numbered 0 1 2 and 3 4 5. Turned clockwise they read 3 0, 4 1, 5
    // 2: first is 3, right is -3 and down is 1.
    PixelWalk(QSize size, Orientation orientation)
    {
        const Orientation back = orientation.Inverse();
        const auto step = [&](QPointF direction) {
            const QPointF d = back.MapDirection(direction);
            return std::int64_t(d.y()) * size.width() + std::int64_t(d.x());
        };
        // The centre of the pixel is mapped, not its corner, because a corner could land on the
        // far edge and count as the next pixel. In the example (0.5, 0.5) comes from (0.5, 1.5),
        // which is cut to column 0 of row 1, pixel 3.
        const QPointF corner = back.MapPoint({0.5, 0.5}, orientation.Map(size));
        first = std::int64_t(corner.y()) * size.width() + std::int64_t(corner.x());
        right = step({1, 0});
        down = step({0, 1});
    }
};

// Turns one frame. The result is as long as the input, and bytes behind the frame, such as one
// that pads to an even length, become zero.
template <class Pixel> QByteArray TurnPixels(const QByteArray& pixels, QSize size, Orientation orientation)
{
    constexpr int kBlock = 32; // rows at a time: in a quarter turn, their source pixels lie side by side
    const PixelWalk walk(size, orientation);
    const QSize turned = orientation.Map(size).toSize();
    QByteArray result(pixels.size(), '\0');
    const auto* source = reinterpret_cast<const Pixel*>(pixels.constData()) + walk.first;
    auto* target = reinterpret_cast<Pixel*>(result.data());
    // Bands of turned rows don't overlap in the target, so they can be filled side by side.
    ForRowBands(turned.height(), std::int64_t{size.width()} * size.height(), [&](int begin, int end) {
        for (int top = begin; top < end; top += kBlock) {
            const int bottom = std::min(top + kBlock, end);
            for (int x = 0; x < turned.width(); ++x)
                for (int y = top; y < bottom; ++y)
                    target[std::int64_t{y} * turned.width() + x] = source[y * walk.down + x * walk.right];
        }
    });
    return result;
}

// Turns planes of one bit a pixel, of which the lowest bit of each byte comes first. Frames follow each other
// without gaps.
QByteArray TurnBits(const QByteArray& bits, QSize size, Orientation orientation)
{
    const PixelWalk walk(size, orientation);
    const QSize turned = orientation.Map(size).toSize();
    const std::int64_t frameSize = std::int64_t{size.width()} * size.height();
    const std::int64_t bitCount = bits.size() * std::int64_t{8};
    QByteArray result(bits.size(), '\0');
    // Just whole frames are turned; bits left over at the end stay zero. A frame starts at the
    // very next bit, not at a new byte: after 3 by 3 pixels the second one begins at bit 1 of byte
    // 1.
    for (std::int64_t frame = 0; frame + frameSize <= bitCount; frame += frameSize) {
        std::int64_t target = frame;
        for (int y = 0; y < turned.height(); ++y)
            for (int x = 0; x < turned.width(); ++x, ++target) {
                const std::int64_t source = frame + walk.first + y * walk.down + x * walk.right;
                // The shift binds more tightly than the mask, so this tests a single bit. Bit 13
                // of the plane is bit 5 of byte 1.
                if (bits[source / 8] >> source % 8 & 1)
                    result[target / 8] = static_cast<char>(result[target / 8] | 1 << target % 8);
            }
    }
    return result;
}

// Good for one call of Turn: m_size holds the size from before, which no longer fits once Rows and
// Columns are changed.
class ImageTurner
{
public:
    ImageTurner(TDataset& image, Orientation orientation)
        : m_image(image)
        , m_orientation(orientation)
        , m_size(int(image.GetInt(tag::Columns)), int(image.GetInt(tag::Rows)))
    {
    }

    void Turn()
    {
        TurnPlane(); // this needs the spacing as it was
        TurnSpacings();
        // This must come before the letters are turned, since it notes how the image lay until
        // now.
        TellSourceOrientation();
        TurnPatientOrientation();
        TurnFieldOfView();
        m_image.Remove(
            tag::SequenceOfUltrasoundRegions); // their axes may be times or speeds, and must lie as they did
        // Both groups have their edges at the same distances from the shape, so one method serves
        // them.
        for (const DicomTag edges : {tag::ShutterShape, tag::CollimatorShape})
            TurnEdges(edges);
        // Overlays have sixteen possible groups, the even ones from 6000 to 601E.
        for (DicomTag group = 0x60000000; group < 0x60200000; group += 0x00020000)
            TurnOverlay(group);

        TElement& pixels = *m_image.Find(tag::PixelData);
        // Sizes other than one and two bytes are taken for three, moved as one unit. The samples
        // of a colour pixel must therefore lie side by side.
        const int pixelSize = GetPixelSize(m_image);
        const auto turn = pixelSize == 1 ? TurnPixels<std::uint8_t>
            : pixelSize == 2             ? TurnPixels<std::uint16_t>
                                         : TurnPixels<std::array<std::uint8_t, 3>>;
        pixels.SetRawData(turn(pixels.GetRawData(), m_size, m_orientation));
        SetSize(tag::Rows, tag::Columns, m_size);
    }

private:
    void SetSize(DicomTag rows, DicomTag columns, QSize former)
    {
        // Callers pass the size from before. In a quarter turn 3 columns by 2 rows become Rows 3
        // and Columns 2.
        const QSize turned = m_orientation.Map(former).toSize();
        m_image.SetInt(rows, turned.height());
        m_image.SetInt(columns, turned.width());
    }

    void TurnPlane()
    {
        TElement* directions = FindFrameElement(m_image, 0, tag::ImageOrientationPatient);
        if (!directions)
            return;
        // Plane and axes are read before anything is written, because the lines below overwrite
        // the elements they come from.
        const auto plane = ReadFrameFacts(m_image, 0).plane;
        const PatientAxes axes = ReadPatientAxes(m_image, 0);
        const auto put = [](TElement& element, int first, const Vector3& value) {
            element.SetFloatValue(value.x, first);
            element.SetFloatValue(value.y, first + 1);
            element.SetFloatValue(value.z, first + 2);
        };
        const Orientation back = m_orientation.Inverse();
        // A direction on the turned picture becomes a mix of the former axes. After a clockwise
        // turn, right was up before, so the new row direction is the former column direction
        // reversed.
        const auto toPatient = [&](QPointF onTurned) {
            const QPointF d = back.MapDirection(onTurned);
            return axes.row * d.x() + axes.column * d.y();
        };
        put(*directions, 0, toPatient({1, 0}));
        put(*directions, 3, toPatient({0, 1}));
        // The position belongs to the centre of the first pixel, so it moves to the pixel that
        // comes first now. Without a known spacing that place can't be worked out, and the
        // position stays.
        if (plane && !plane->spacing.isEmpty())
            put(*FindFrameElement(m_image, 0, tag::ImagePositionPatient), 0,
                plane->ToPatient(back.MapPoint({0.5, 0.5}, m_orientation.Map(m_size))));
    }

    // The spacings of rows and of columns change places.
    void TurnSpacings()
    {
        if (!m_orientation.SwapsAxes())
            return;
        for (const DicomTag tag : {tag::PixelSpacing, tag::ImagerPixelSpacing,
                 tag::NominalScannedPixelSpacing, tag::PixelAspectRatio}) {
            // 0.2\0.3 becomes 0.3\0.2. The texts change places, not numbers, so no digits get lost
            // on the way.
            if (TElement* element = FindFrameElement(m_image, 0, tag); element && element->GetVM() == 2)
                element->SetAsString(element->GetTextValue(1) + u'\\' + element->GetTextValue(0));
        }
    }

    // Places on the images that this one was made from are found by the sides to which their rows and columns
    // lead.
    void TellSourceOrientation()
    {
        const TSequence* sources = m_image.GetSequence(tag::SourceImageSequence);
        const QString sides = m_image.GetString(tag::PatientOrientation);
        for (int i = 0; sources && i < sources->GetCount(); ++i) {
            TDataset& source = sources->GetItem(i);
            // A source that says nothing counts as YES. One that an earlier turn has marked keeps
            // its letters, which still tell how the source itself lay.
            if (source.GetString(tag::SpatialLocationsPreserved, QStringLiteral("YES")) != u"YES")
                continue;
            source.SetString(tag::SpatialLocationsPreserved,
                sides.isEmpty() ? QStringLiteral("NO") : QStringLiteral("REORIENTED_ONLY"));
            if (!sides.isEmpty())
                source.SetString(tag::PatientOrientation, sides);
        }
    }

    // Turns the letters of the sides to which rows and columns lead.
    void TurnPatientOrientation()
    {
        TElement* sides = FindFrameElement(m_image, 0, tag::PatientOrientation);
        if (!sides || sides->GetVM() != 2)
            return;
        // One part of d is 1 or -1 and the other 0. The part that isn't 0 picks the row or the
        // column letter, and a minus asks for the opposite side. Turned clockwise, L\F becomes
        // H\L: right was up before, against F, and down was right, along L.
        const auto sideAt = [&](QPointF onTurned) {
            const QPointF d = m_orientation.Inverse().MapDirection(onTurned);
            const QString side = sides->GetTextValue(d.y() != 0);
            return d.x() + d.y() > 0 ? side : OppositeSide(side);
        };
        sides->SetAsString(sideAt({1, 0}) + u'\\' + sideAt({0, 1}));
    }

    // "AR" becomes "PL". Animals on four legs have other letters, up to two for a side.
    QString OppositeSide(const QString& side) const
    {
        static const std::pair<QString, QString> kPeople[] = {
            {"A", "P"}, {"P", "A"}, {"L", "R"}, {"R", "L"}, {"H", "F"}, {"F", "H"}};
        // The first match counts, so longer names must stand before shorter ones with the same
        // start. With R before RT, the side RT would be read as R and an unknown T.
        static const std::pair<QString, QString> kAnimals[] = {{"LE", "RT"}, {"RT", "LE"}, {"CR", "CD"},
            {"CD", "CR"}, {"PR", "DI"}, {"DI", "PR"}, {"PA", "PL"}, {"PL", "PA"}, {"D", "V"}, {"V", "D"},
            {"M", "L"}, {"L", "M"}, {"R", "CD"}};
        const bool isAnimal = m_image.GetString(tag::AnatomicalOrientationType) == QLatin1String("QUADRUPED");
        const auto letters = isAnimal ? std::span<const std::pair<QString, QString>>(kAnimals) : kPeople;
        QString opposite;
        for (qsizetype i = 0; i < side.size();) {
            const auto pair = std::ranges::find_if(
                letters, [&](const auto& p) { return QStringView(side).sliced(i).startsWith(p.first); });
            // One unknown letter makes the whole answer empty, so that no half of a side is passed
            // on.
            if (pair == letters.end())
                return {};
            opposite += pair->second;
            i += pair->first.size();
        }
        return opposite;
    }

    // How the image lies on the detector: turned clockwise, then perhaps with left and right exchanged.
    void TurnFieldOfView()
    {
        if (!m_image.HasValue(tag::FieldOfViewRotation))
            return;
        // The angle is rounded to the nearest quarter turn, so 90 gives 1.
        Orientation onDetector(RoundHalfUp(m_image.GetFloat(tag::FieldOfViewRotation) / 90));
        if (m_image.GetString(tag::FieldOfViewHorizontalFlip) == QLatin1String("YES"))
            onDetector = onDetector.FlippedLeftRight();
        onDetector = onDetector.Then(m_orientation);
        const bool isFlipped = onDetector.IsMirrored();
        // The elements can tell of turns followed by a flip. A second flip cancels the mirroring
        // and leaves the turns alone to be counted. An angle of 90 without a flip, turned
        // clockwise once more, gives 180 and NO.
        const Orientation turns = isFlipped ? onDetector.FlippedLeftRight() : onDetector;
        m_image.SetString(tag::FieldOfViewRotation, QString::number(turns.QuarterTurns() * 90));
        m_image.SetString(
            tag::FieldOfViewHorizontalFlip, isFlipped ? QStringLiteral("YES") : QStringLiteral("NO"));
    }

    // Pixels count from 1 here.
    QPoint TurnPixel(int column, int row) const
    {
        // The centre of pixel 1 lies at 0.5, hence the half taken off before and added after. With
        // 3 columns by 2 rows turned clockwise, column 1 of row 2 goes from (0.5, 1.5) to (0.5,
        // 0.5), which is column 1 of row 1.
        return (m_orientation.MapPoint({column - 0.5, row - 0.5}, m_size) + QPointF(0.5, 0.5)).toPoint();
    }

    // Turns the edges of a shutter or collimator: a rectangle, a circle, a polygon.
    void TurnEdges(DicomTag group)
    {
        const DicomTag left = group + 0x02, right = group + 0x04, top = group + 0x06, bottom = group + 0x08;
        if (m_image.HasValue(left) && m_image.HasValue(right) && m_image.HasValue(top)
            && m_image.HasValue(bottom)) {
            const QPoint a = TurnPixel(int(m_image.GetInt(left)), int(m_image.GetInt(top)));
            const QPoint b = TurnPixel(int(m_image.GetInt(right)), int(m_image.GetInt(bottom)));
            // A turn may exchange the corners, so they are sorted again. Mirrored in an image 100
            // wide, the edges 10 and 90 become 91 and 11, and left must be 11.
            m_image.SetInt(left, std::min(a.x(), b.x()));
            m_image.SetInt(right, std::max(a.x(), b.x()));
            m_image.SetInt(top, std::min(a.y(), b.y()));
            m_image.SetInt(bottom, std::max(a.y(), b.y()));
        }
        for (const DicomTag points :
            {group + 0x10, group + 0x20}) { // centre, corners: row and column of each
            TElement* element = m_image.Find(points);
            // The row comes first in each pair but TurnPixel takes the column first, so the
            // indexes cross over. Both values are read before either is written.
            for (int i = 0; element && i + 1 < element->GetVM(); i += 2) {
                const QPoint turned =
                    TurnPixel(int(element->AsInt(i + 1).value_or(0)), int(element->AsInt(i).value_or(0)));
                element->SetIntValue(turned.y(), i);
                element->SetIntValue(turned.x(), i + 1);
            }
        }
    }

    void TurnOverlay(DicomTag group)
    {
        const DicomTag rows = group + 0x10, columns = group + 0x11, origin = group + 0x50;
        // An overlay may be smaller than the image. Its bits turn within its own size, its place
        // within that of the image.
        const QSize size(int(m_image.GetInt(columns)), int(m_image.GetInt(rows)));
        if (size.isEmpty())
            return;
        // An overlay without data of its own still gets its new size and place.
        if (TElement* data = m_image.Find(group + 0x3000))
            data->SetRawData(TurnBits(data->GetRawData(), size, m_orientation));
        // The origin holds row and column, counted from 1, and a missing one counts as 1\1.
        const QRect place(QPoint(int(m_image.GetInt(origin, 1, 1)), int(m_image.GetInt(origin, 1, 0))), size);
        // The right and bottom of a QRect are the last pixels inside, as needed here. An overlay
        // 20 wide at column 1, mirrored in an image 100 wide, has its ends at 100 and 81, so it
        // now starts at 81.
        const QPoint a = TurnPixel(place.left(), place.top());
        const QPoint b = TurnPixel(place.right(), place.bottom());
        SetSize(rows, columns, size);
        // Put in anew, so that there is an element to fill even when the origin was missing. Its
        // former values have been read above.
        m_image.Put(TElement::CreateFromData(origin, {}, VR::SS));
        m_image.Find(origin)->SetIntValue(std::min(a.y(), b.y()), 0);
        m_image.Find(origin)->SetIntValue(std::min(a.x(), b.x()), 1);
    }

    TDataset& m_image;
    const Orientation m_orientation;
    const QSize m_size;
};

}

// The answer is in bytes: three samples of 8 bits give 3, one of 16 bits gives 2. A missing number
// of samples counts as one.
int GetPixelSize(const TDataset& image)
{
    return int(image.GetInt(tag::SamplesPerPixel, 1) * image.GetInt(tag::BitsAllocated) / 8);
}

void TurnImage(TDataset& image, Orientation orientation)
{
    // An image that isn't turned keeps all its elements, also the ultrasound regions that Turn
    // would remove.
    if (orientation != Orientation())
        ImageTurner(image, orientation).Turn();
}
