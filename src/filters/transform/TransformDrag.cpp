/*
 * Turns pointer positions into a new centre or zoom factor. The constructor keeps the placement at
 * the start and the image point under the button; each move then builds a transform from the
 * current values and corrects the centre with it.
 */
#include "filters/transform/TransformDrag.h"

TransformDrag::TransformDrag(const TTransformInfo& transform, QPoint pressed, bool zooms)
    : m_placement(transform.GetPlacement())
    , m_pressed(pressed)
    , m_pressedOnImage(transform.ScreenToImage(pressed))
    , m_last(pressed)
    , m_zooms(zooms)
{
    constexpr double kNeverRendered = 1e-4;
    // Place multiplies by the fit scale, so a value near 0 would leave no usable transform.
    if (m_placement.fitScale < kNeverRendered)
        m_placement.fitScale = 1;
}

void TransformDrag::Move(TransformationValues& values, QPoint position)
{
    const QPoint moved = position - m_last;
    m_last = position;
    if (!m_zooms) {
        // Subtracted, because the centre travels through the image against the pointer.
        values.centre -= Place(values).ScreenToImageDirection(moved);
        return;
    }

    constexpr double kPerPixel = 0.005;
    constexpr double kLeastScale = 0.88; // screen pixels an image pixel, for images that are enlarged to fit
    constexpr double kLargestScale = 512;
    const double fitScale = std::max(m_placement.fitScale, 0.9);
    // Ten pixels upwards are -10, which makes the factor 1.05 times as large.
    const double wanted = std::abs(1 - moved.y() * kPerPixel) * values.zoomFactor;
    // The zoom factor is relative to the fit scale, so the limits are divided by it: at a fit
    // scale of 2 it stays between 0.44 and 256.
    values.zoomFactor = std::clamp(wanted, kLeastScale / fitScale, kLargestScale / fitScale);
    // The new zoom has shifted the pressed image point; moving the centre by that difference
    // brings it back, so the zoom must be set first.
    values.centre -= Place(values).ScreenToImage(m_pressed) - m_pressedOnImage;
}

TTransformInfo TransformDrag::Place(const TransformationValues& values) const
{
    TTransformInfo::Placement placement = m_placement;
    placement.orientation = values.orientation;
    placement.scale = values.zoomFactor * m_placement.fitScale;
    // The pan of a leaning image depends on orientation and scale, so it comes last.
    placement.pan = PanOf(values, placement);
    return TTransformInfo(placement);
}
