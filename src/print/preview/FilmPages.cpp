/*
 * Sorts images into stacks of like slices, finds for each stack an image that shows it from
 * another side, and lays the result out as a flat list of page fields. FactsOf gathers what is
 * compared, FormStacks groups by it, and FindCorrespondences then pairs stacks with scouts. The
 * paged list has a length that is a multiple of the field count, so a page is found by its index
 * alone.
 */
#include "print/preview/FilmPages.h"

#include "foundation/frames/FrameHeader.h"
#include "interfaces/DataItem.h"

#include <algorithm>
#include <tuple>

namespace {

constexpr double kSameSpacing = 0.0001; // millimetres
constexpr double kSameDirection = 0.001;
constexpr double kSamePlace = 0.001;

// What the slices of one stack have in common.
struct SliceFacts
{
    bool isImage = false;
    std::tuple<QString, QString, QString> study; // patient's name and ID, study
    QString series;
    std::tuple<int, int, int, QString> pixels;
    QSizeF spacing;
    QString imageType;
    std::optional<ImagePlane> plane;

    bool IsLocalizer() const { return imageType == QLatin1String("LOCALIZER"); }
};

QString ImageTypeOf(IImageItem& image, int frame)
{
    const TDataset* header = DatasetOf(&image);
    if (!header)
        return {};
    const TElement* type = FindFrameElement(*header, frame, tag::FrameType);
    const QString text = type ? type->GetAsString() : header->GetString(tag::ImageType);
    // Other values beside LOCALIZER are dropped, so that localizers compare equal and IsLocalizer
    // can test for the one word.
    return text.contains(QLatin1String("LOCALIZER")) ? QStringLiteral("LOCALIZER") : text;
}

SliceFacts FactsOf(const std::shared_ptr<IViewItem>& view)
{
    const auto image = view->GetImageItem();
    // The facts of a view without an image keep isImage false, which gives it a stack of its own
    // and bars it from being a scout.
    if (!image)
        return {};
    const int frame = view->GetFrameIndex();
    const FrameFacts facts = image->GetFrameFacts(frame);
    const PixelDescription& pixels = image->GetPixelDescription();
    return {.isImage = true,
        .study = {image->GetPatientName(), image->GetPatientID(), image->GetStudyInstanceUID()},
        .series = image->GetSeriesInstanceUID(),
        .pixels = {pixels.rows, pixels.columns, pixels.samplesPerPixel, pixels.photometricInterpretation},
        .spacing = facts.pixelSpacing,
        .imageType = ImageTypeOf(*image, frame),
        .plane = facts.plane};
}

bool AreNear(const Vector3& one, const Vector3& other, double distance)
{
    return (one - other).Length() <= distance;
}

bool LieAlike(const SliceFacts& one, const SliceFacts& other)
{
    // Without a plane on either side nothing speaks against the match; with just one plane the two
    // differ.
    if (!one.plane || !other.plane)
        return one.plane.has_value() == other.plane.has_value();
    return AreNear(one.plane->row, other.plane->row, kSameDirection)
        && AreNear(one.plane->column, other.plane->column, kSameDirection);
}

bool BelongTogether(const SliceFacts& one, const SliceFacts& other)
{
    return one.isImage && other.isImage && one.study == other.study && one.series == other.series
        && one.pixels == other.pixels && std::abs(one.spacing.width() - other.spacing.width()) <= kSameSpacing
        && std::abs(one.spacing.height() - other.spacing.height()) <= kSameSpacing
        && one.imageType == other.imageType && LieAlike(one, other);
}

struct Stack
{
    SliceFacts facts; // of its first image
    bool liesAtOnePlace = true;
    bool isScout = false;
    TCorrespondence views;

    // A single image counts as lying at one place, so it may be a scout even if its type doesn't
    // say LOCALIZER.
    bool MayBeScout() const { return facts.isImage && (facts.IsLocalizer() || liesAtOnePlace); }
    bool IsScoutFor(const Stack& other) const
    {
        return facts.plane && other.facts.plane && facts.study == other.facts.study
            && !LieAlike(facts, other.facts);
    }
};

std::vector<Stack> FormStacks(const PrintFields& views)
{
    std::vector<Stack> stacks;
    for (const auto& view : views) {
        const SliceFacts facts = FactsOf(view);
        // Each view is compared with the first image of a stack, so small deviations can't add up
        // along the stack.
        const auto found = std::ranges::find_if(
            stacks, [&](const Stack& stack) { return BelongTogether(stack.facts, facts); });
        if (found == stacks.end()) {
            stacks.push_back({.facts = facts, .views = {{view}, {}}});
            continue;
        }
        found->liesAtOnePlace &= facts.plane && found->facts.plane
            && AreNear(facts.plane->position, found->facts.plane->position, kSamePlace);
        found->views.images.push_back(view);
    }
    return stacks;
}

}

std::vector<TCorrespondence> FindCorrespondences(const PrintFields& views)
{
    std::vector<Stack> stacks = FormStacks(views);
    // Goes backwards, and a stack keeps the first scout it gets, so the latest suitable one wins.
    // A candidate that suits no stack stays in the result as an ordinary stack.
    for (auto scout = stacks.rbegin(); scout != stacks.rend(); ++scout)
        if (scout->MayBeScout())
            for (Stack& stack : stacks)
                if (!stack.MayBeScout() && stack.views.scouts.empty() && scout->IsScoutFor(stack)) {
                    stack.views.scouts = scout->views.images;
                    scout->isScout = true;
                }

    std::vector<TCorrespondence> found;
    for (Stack& stack : stacks)
        if (!stack.isScout)
            found.push_back(std::move(stack.views));
    return found;
}

int GetLetterResolution(const PrintPage& page, int fieldCount)
{
    // Up to two fields the divisor stays 1. With four fields at 300 dots an inch it is 0.65 * 2 =
    // 1.3, which gives 231, while the images shrink to half.
    return RoundHalfEven(page.resolution / std::max(0.65 * std::sqrt(fieldCount), 1.0));
}

PrintFields MakePages(const PrintFields& views, int fieldCount)
{
    PrintFields fields = views;
    // Rounds up to whole pages: 13 views at 12 fields give 24 fields, no views give none. The
    // field count must not be 0.
    fields.resize((views.size() + fieldCount - 1) / fieldCount * fieldCount);
    return fields;
}

PrintFields MakePages(const std::vector<TCorrespondence>& stacks, int fieldCount)
{
    PrintFields fields;
    for (const TCorrespondence& stack : stacks) {
        PrintFields own;
        for (const auto& image : stack.images) {
            // Seven images with a scout S on pages of four become S123, S456 and S7 with two empty
            // fields. With a single field the scout would come before each image.
            if (!stack.scouts.empty() && own.size() % fieldCount == 0)
                own.push_back(stack.scouts.front());
            own.push_back(image);
        }
        own = MakePages(own, fieldCount);
        fields.insert(fields.end(), own.begin(), own.end());
    }
    return fields;
}
