// Points and directions of images and screens.
#pragma once

#include <QPointF>
#include <QSizeF>

#include <cmath>
#include <cstdint>

// How an image stands on the screen: an optional exchange of top and bottom, then quarter turns clockwise.
// The number (0 to 7) is what companion files and options hold: turns, plus 4 when mirrored.
class Orientation
{
public:
    constexpr Orientation() = default;
    constexpr explicit Orientation(int number)
        : m_number(static_cast<std::uint8_t>(number & 7))
    {
    }
    static constexpr bool IsValid(int number) { return number >= 0 && number <= 7; }

    constexpr int Number() const { return m_number; }
    constexpr bool IsMirrored() const { return m_number >= 4; }
    constexpr int QuarterTurns() const { return m_number & 3; }
    constexpr bool SwapsAxes() const { return m_number & 1; }

    // Each turns or mirrors the picture as it stands on the screen.
    constexpr Orientation RotatedRight() const { return Make(IsMirrored(), QuarterTurns() + 1); }
    constexpr Orientation RotatedLeft() const { return Make(IsMirrored(), QuarterTurns() + 3); }
    constexpr Orientation FlippedTopBottom() const { return Make(!IsMirrored(), 4 - QuarterTurns()); }
    constexpr Orientation FlippedLeftRight() const { return Make(!IsMirrored(), 6 - QuarterTurns()); }

    // What comes out when the picture is turned by this orientation first, and then by the next.
    constexpr Orientation Then(Orientation next) const
    {
        const Orientation flipped = next.IsMirrored() ? FlippedTopBottom() : *this;
        return Make(flipped.IsMirrored(), flipped.QuarterTurns() + next.QuarterTurns());
    }
    constexpr Orientation Inverse() const { return IsMirrored() ? *this : Make(false, 4 - QuarterTurns()); }

    QSizeF Map(QSizeF size) const { return SwapsAxes() ? size.transposed() : size; }

    // A direction on the image as it points on the screen, and back.
    QPointF MapDirection(QPointF d) const
    {
        if (IsMirrored())
            d.setY(-d.y());
        switch (QuarterTurns()) {
        case 1:
            return {-d.y(), d.x()};
        case 2:
            return {-d.x(), -d.y()};
        case 3:
            return {d.y(), -d.x()};
        default:
            return d;
        }
    }

    // A point of an image of that size as a point of the turned picture.
    QPointF MapPoint(QPointF point, QSizeF imageSize) const
    {
        const QPointF fromCentre = MapDirection(point - QPointF(imageSize.width(), imageSize.height()) / 2);
        const QSizeF turned = Map(imageSize);
        return fromCentre + QPointF(turned.width(), turned.height()) / 2;
    }

    friend constexpr bool operator==(Orientation, Orientation) = default;

private:
    static constexpr Orientation Make(bool mirrored, int turns)
    {
        return Orientation((mirrored ? 4 : 0) + (turns & 3));
    }

    std::uint8_t m_number = 0;
};

struct Vector3
{
    double x = 0;
    double y = 0;
    double z = 0;

    double Dot(const Vector3& o) const { return x * o.x + y * o.y + z * o.z; }
    Vector3 Cross(const Vector3& o) const
    {
        return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x};
    }
    double Length() const { return std::sqrt(Dot(*this)); }
    // A vector without length stays as it is.
    Vector3 Normalized() const
    {
        const double length = Length();
        return length > 0 ? *this * (1 / length) : *this;
    }

    friend Vector3 operator+(const Vector3& a, const Vector3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend Vector3 operator-(const Vector3& a, const Vector3& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    friend Vector3 operator*(const Vector3& v, double f) { return {v.x * f, v.y * f, v.z * f}; }
    friend bool operator==(const Vector3&, const Vector3&) = default;
};

// The plane of a slice in the patient, in millimetres.
struct ImagePlane
{
    Vector3 position; // of the centre of the first pixel
    Vector3 row;      // unit vector along a row, to the right on the image
    Vector3 column;   // unit vector down a column
    QSizeF spacing{}; // between columns and between rows, 0 when unknown

    Vector3 Normal() const { return row.Cross(column); }
    double SlicePosition() const { return position.Dot(Normal()); }
    // How far a point lies from the plane.
    double DistanceTo(const Vector3& point) const { return std::abs((point - position).Dot(Normal())); }

    // Image points count in pixels from the top left corner of the image, so that the centre of the first
    // pixel is (0.5, 0.5). Both ways need the spacing; the way back gives the point of the plane that is
    // nearest.
    Vector3 ToPatient(QPointF imagePoint) const
    {
        return position + row * ((imagePoint.x() - 0.5) * spacing.width())
            + column * ((imagePoint.y() - 0.5) * spacing.height());
    }
    QPointF ToImage(const Vector3& point) const
    {
        const Vector3 d = point - position;
        return {d.Dot(row) / spacing.width() + 0.5, d.Dot(column) / spacing.height() + 0.5};
    }
};

// Halves go up, also below zero: -2.5 becomes -2.
inline int RoundHalfUp(double value)
{
    return static_cast<int>(std::floor(value + 0.5));
}

// Halves go to the even neighbour.
inline int RoundHalfEven(double value)
{
    return static_cast<int>(std::nearbyint(value));
}
