/*
 * Picks from a series the images that form one block with a reference image, and judges the
 * distances between them. SelectStack() first collects images of the same kind and direction and
 * measures their places relative to the reference. It then fits a possibly leaning axis through
 * the reference, drops what lies off it, and leaves the choice between repeated places to
 * SelectRun(). Positions are finally counted from the first slice.
 */
#include "viewer/mpr/SliceStack.h"

#include "foundation/dicom/Dataset.h"
#include "viewer/stack/SliceRun.h"

namespace {

constexpr double kLeastSpacing = 1e-8;         // millimetres
// For an image turned about its normal this allows roughly 0.007 radians, or 0.4 degrees.
constexpr double kLargestTurn = 1e-4;          // sum of the squared differences of the directions
constexpr double kSamePlace = 1e-4;            // millimetres
constexpr double kSamePlaceInPixels = 0.01;    // places are rounded anew at each time point
constexpr double kLargestOffsetFromAxis = 1.0; // millimetres

// A slice as seen from the reference, in millimetres.
struct Place
{
    std::shared_ptr<IImageItem> image;
    double along; // the normal
    QPointF beside;
};

QString ImageTypeOf(IImageItem& image)
{
    const TDataset* header = DatasetOf(&image);
    return header ? header->GetString(tag::ImageType) : QString();
}

// Images without a modality may be slices.
bool IsSliceModality(const QString& modality)
{
    return modality.isEmpty() || modality == QLatin1String("CT") || modality == QLatin1String("MR");
}

bool HasSameLayout(const PixelDescription& a, const PixelDescription& b)
{
    return a.rows == b.rows && a.columns == b.columns && a.bitsAllocated == b.bitsAllocated
        && a.bitsStored == b.bitsStored && a.highBit == b.highBit
        && a.photometricInterpretation == b.photometricInterpretation;
}

bool LiesAs(const ImagePlane& plane, const ImagePlane& reference)
{
    const Vector3 row = plane.row - reference.row;
    const Vector3 column = plane.column - reference.column;
    return plane.spacing == reference.spacing && row.Dot(row) + column.Dot(column) <= kLargestTurn;
}

bool CanBeSlice(const IImageItem& image)
{
    // The plane may be missing, so it is tested before its spacing is read. CollectPlaces() relies
    // on this function being asked first, since it uses the plane without a test.
    const auto plane = image.GetImagePlane(0);
    return !image.IsMultiFrame() && !image.GetPixelDescription().IsColour()
        && IsSliceModality(image.GetModality()) && plane
        && std::min(plane->spacing.width(), plane->spacing.height()) >= kLeastSpacing;
}

std::vector<Place> CollectPlaces(
    const std::vector<std::shared_ptr<IImageItem>>& images, IImageItem& reference, const ImagePlane& plane)
{
    // Length 1 makes the products with it millimetres.
    const Vector3 normal = plane.Normal().Normalized();
    const QString type = ImageTypeOf(reference);
    std::vector<Place> places;
    for (const auto& image : images) {
        if (!CanBeSlice(*image) || !LiesAs(*image->GetImagePlane(0), plane)
            || !HasSameLayout(image->GetPixelDescription(), reference.GetPixelDescription())
            || image->GetFrameOfReferenceUID() != reference.GetFrameOfReferenceUID()
            || ImageTypeOf(*image) != type)
            continue;
        // The reference itself gets 0 along and beside, so it lies on every axis tried later.
        const Vector3 offset = image->GetImagePlane(0)->position - plane.position;
        places.push_back(
            {image, offset.Dot(normal), QPointF(offset.Dot(plane.row), offset.Dot(plane.column))});
    }
    return places;
}

// By how much the slices move sideways a millimetre: a tilted gantry makes a leaning stack. Of all axes
// through the reference the one that meets the most slices, and of those the most upright.
QPointF FindLean(const std::vector<Place>& places, double samePlace)
{
    // Counts the slices within 1 mm of an axis. With a lean of 0.2, a slice 100 mm along is
    // expected 20 mm aside; at 20.5 mm it is counted, while an upright axis would miss it.
    const auto countOn = [&](QPointF lean) {
        return std::ranges::count_if(places, [&](const Place& place) {
            const QPointF aside = place.beside - lean * place.along;
            return std::hypot(aside.x(), aside.y()) <= kLargestOffsetFromAxis;
        });
    };
    constexpr std::size_t kTries = 100; // in a long stack, not every slice is tried
    // 350 slices give a step of 3. Below 100 the division gives 0, and the loop would never
    // advance without the minimum of 1.
    const std::size_t step = std::max<std::size_t>(places.size() / kTries, 1);
    QPointF best;
    // The upright axis is the first candidate; if it meets all slices, no other is tried.
    auto most = countOn(best);
    for (std::size_t i = 0; i < places.size() && most < std::ssize(places); i += step) {
        // So close to the reference, the division below would turn a tiny shift into a huge lean,
        // or divide by zero.
        if (std::abs(places[i].along) <= samePlace)
            continue;
        const QPointF lean = places[i].beside / places[i].along;
        const auto count = countOn(lean);
        if (count > most
            || (count == most && std::hypot(lean.x(), lean.y()) < std::hypot(best.x(), best.y()))) {
            most = count;
            best = lean;
        }
    }
    return best;
}

}

SliceStack SelectStack(
    const std::vector<std::shared_ptr<IImageItem>>& images, const std::shared_ptr<IImageItem>& reference)
{
    if (!reference || !CanBeSlice(*reference))
        return {};
    const ImagePlane plane = *reference->GetImagePlane(0);
    // Pixels of 0.5 mm give a tolerance of 0.005 mm; the fixed bound takes over for pixels below
    // 0.01 mm.
    const double samePlace = std::max(kSamePlace, kSamePlaceInPixels * plane.spacing.width());

    std::vector<Place> places = CollectPlaces(images, *reference, plane);
    const QPointF lean = FindLean(places, samePlace);
    std::erase_if(places, [&](const Place& place) {
        const QPointF aside = place.beside - lean * place.along;
        return std::hypot(aside.x(), aside.y()) > kLargestOffsetFromAxis;
    });

    std::vector<SlicePlace> slices;
    // Stays -1 when the reference isn't among the images: it passes the tests above, so they never
    // remove it.
    int referenceIndex = -1;
    for (const Place& place : places) {
        const int index = static_cast<int>(slices.size());
        if (place.image == reference)
            referenceIndex = index;
        // The index leads from the chosen run back to the image, so places must not change until
        // the stack is filled.
        slices.push_back({place.along, place.image->GetInstanceNumber(), index});
    }
    SliceStack stack;
    for (const SlicePlace& slice : SelectRun(std::move(slices), referenceIndex, samePlace))
        stack.push_back({places[slice.index].image, slice.along});
    if (stack.size() < 2)
        return {};
    // Until here positions are relative to the reference and may be negative: -10, -5, 0 become 0,
    // 5, 10.
    const double start = stack.front().position;
    for (StackSlice& slice : stack)
        slice.position -= start;
    return stack;
}

double TypicalDistance(const SliceStack& stack)
{
    std::vector<double> distances;
    for (std::size_t i = 1; i < stack.size(); ++i)
        distances.push_back(stack[i].position - stack[i - 1].position);
    if (distances.empty())
        return 0;
    // The median, so that a few gaps don't distort it: 1, 1, 1, 21 gives 1, where the mean would
    // be 6. Of an even number the upper middle one is taken.
    const auto middle = distances.begin() + std::ssize(distances) / 2;
    std::ranges::nth_element(distances, middle);
    return *middle;
}

bool IsGap(double distance, double typicalDistance)
{
    // The small allowance keeps a distance of exactly three typical ones from becoming a gap by
    // rounding.
    return distance > 3 * typicalDistance * (1 + 1e-6);
}
