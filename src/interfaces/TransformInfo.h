// How the points of an image lie on the screen.
#pragma once

#include "interfaces/Geometry.h"

#include <QRect>
#include <QRectF>
#include <QSize>

#include <optional>

// A snapshot that the linear transformation makes when it places an image. It never changes, so any thread
// may keep one for a whole painting or rendering. Image points count in image pixels from the top left
// corner, screen points in screen pixels of the view.
class TTransformInfo
{
public:
    struct Placement
    {
        QSize imageSize{1, 1};
        QSize viewSize{1, 1};
        Orientation orientation{};
        QPointF pan{};             // image point in the middle of the view, from the middle of the image
        double scale = 1;          // screen pixels an image pixel
        QPointF pixelAspect{1, 1}; // stretches images whose pixels aren't square
        double fitScale = 0;       // shows the whole image; 0 before the first rendering
        // The part of the view that is image; the rest is margin. Without a value the image fills the view.
        std::optional<QRect> shown{};
    };

    TTransformInfo() = default;
    explicit TTransformInfo(const Placement& placement)
        : m_placement(placement)
    {
    }

    const Placement& GetPlacement() const { return m_placement; }
    double GetScale() const { return m_placement.scale; }
    double GetFitScale() const { return m_placement.fitScale; }
    Orientation GetOrientation() const { return m_placement.orientation; }

    // The part of the image that the view shows; reaches beyond the image where there are margins.
    QRectF GetImageRect() const
    {
        const QSizeF shown = m_placement.orientation.Map(QSizeF(m_placement.viewSize));
        const QSizeF size(shown.width() / ScaleX(), shown.height() / ScaleY());
        return {ImageCentre() - QPointF(size.width(), size.height()) / 2, size};
    }

    QPointF ImageToScreen(QPointF point) const
    {
        return ViewCentre() + ImageToScreenDirection(point - ImageCentre());
    }
    QPointF ScreenToImage(QPointF point) const
    {
        return ImageCentre() + ScreenToImageDirection(point - ViewCentre());
    }

    // These map a movement instead of a point.
    QPointF ImageToScreenDirection(QPointF d) const
    {
        return m_placement.orientation.MapDirection({d.x() * ScaleX(), d.y() * ScaleY()});
    }
    QPointF ScreenToImageDirection(QPointF d) const
    {
        const QPointF turnedBack = m_placement.orientation.Inverse().MapDirection(d);
        return {turnedBack.x() / ScaleX(), turnedBack.y() / ScaleY()};
    }

private:
    double ScaleX() const { return m_placement.scale * m_placement.pixelAspect.x(); }
    double ScaleY() const { return m_placement.scale * m_placement.pixelAspect.y(); }
    QPointF ImageCentre() const
    {
        return QPointF(m_placement.imageSize.width(), m_placement.imageSize.height()) / 2 + m_placement.pan;
    }
    QPointF ViewCentre() const
    {
        return QPointF(m_placement.viewSize.width(), m_placement.viewSize.height()) / 2;
    }

    Placement m_placement;
};
