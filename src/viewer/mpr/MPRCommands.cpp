/*
 * Switches a series area between its own images and three planes cut from a volume of them, and
 * resets those planes. Whether the area currently shows a TMPRInstance is the one state that
 * decides what a command does. A start gathers the images of the series, selects a stack, settles
 * the questions of reference frame and memory, and hands the stack to a progress form. Two
 * callbacks go with it: one tells whether the result is still wanted, the other puts the finished
 * volume into the area.
 */
#include "viewer/mpr/MPRCommands.h"

#include "data/container/LoadActions.h"
#include "data/container/PatientTree.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "interfaces/ViewItem.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/mpr/MPRInstance.h"
#include "viewer/mpr/MPRProgressForm.h"

#include <QPointer>

namespace {

TSeriesArea* AreaOf(const CommandContext& context)
{
    return dynamic_cast<TSeriesArea*>(context.area);
}

// Null when the area is of another kind or shows anything but planes. The shared pointer keeps the
// instance alive while a command works on it.
std::shared_ptr<TMPRInstance> InstanceOf(const CommandContext& context)
{
    const TSeriesArea* area = AreaOf(context);
    return area ? std::dynamic_pointer_cast<TMPRInstance>(area->GetPictures()) : nullptr;
}

bool CanStart(const CommandContext& context)
{
    if (InstanceOf(context))
        return true; // the command ends it
    // Without an image the modality stays empty and fails the comparison, so the image is not
    // dereferenced further down.
    const auto image = context.view ? context.view->GetImageItem() : nullptr;
    const QString modality = image ? image->GetModality() : QString();
    return (modality == QLatin1String("CT") || modality == QLatin1String("MR")) && AreaOf(context)
        && !IsBeingLoaded(*image);
}

std::vector<std::shared_ptr<IImageItem>> ImagesOf(const TSeries& series)
{
    std::vector<std::shared_ptr<IImageItem>> images;
    for (const auto& instance : series.GetReadAccess())
        if (const auto image = Supports<IImageItem>(instance->GetDataItem()))
            images.push_back(image);
    return images;
}

// The direction from the first to the last image, as the user pages through them.
Vector3 OrderOf(const TViewsList::Items& views)
{
    // Counts from the first place to the last: slices from z = 0 to z = 90 give {0, 0, 90}. An
    // empty list gives the zero vector.
    const auto placeOf = [](const std::shared_ptr<IViewItem>& view) {
        const auto image = view->GetImageItem();
        const auto plane = image ? image->GetImagePlane(0) : std::nullopt;
        return plane ? plane->position : Vector3();
    };
    return views.IsEmpty() ? Vector3() : placeOf(views[views.Count() - 1]) - placeOf(views[0]);
}

// Machines that name no frame of reference may have moved the table in between.
bool AllowsMissingFrameOfReference(const IImageItem& image)
{
    // The question appears only when the UID is empty, since the left side decides first.
    return !image.GetFrameOfReferenceUID().isEmpty()
        || AskYesNo(QStringLiteral("No Frame of Refence UID provided! This potentially\r\n"
                                   "creates the risk of misleading reconstructions.\r\n"
                                   "Would you like to proceed anyway?"));
}

void Start(const CommandContext& context)
{
    TSeriesArea& area = *AreaOf(context);
    const auto connection = area.GetConnection();
    const auto series = connection ? connection->GetSeries() : nullptr;
    const auto image = context.view ? context.view->GetImageItem() : nullptr;
    if (!series || !image)
        return;
    SliceStack stack = SelectStack(ImagesOf(*series), image);
    if (stack.size() < 2)
        return ShowMessage(QStringLiteral("Not enough images to create a MPR volume!"), MessageKind::Error);
    // The area and the connection are held weakly, so a waiting form keeps neither alive. The test
    // for expiry is needed because a lost connection locks to null, which would equal that of an
    // area that has been emptied.
    const auto isWanted = [area = QPointer(&area), shown = std::weak_ptr(connection), view = context.view] {
        return area && !shown.expired() && area->GetConnection() == shown.lock() && !area->GetPictures()
            && view->GetImageItem();
    };
    // This uses the area without a check, so isWanted must have held just before. The view count
    // from the start is kept for comparison: if there were 100 views and now there are 120, images
    // arrived in the meantime that the volume lacks.
    const auto show = [area = QPointer(&area), view = context.view, count = area.GetViewCount()](
                          const auto& volume) {
        // Read before ShowPictures, which changes what the area shows.
        const auto views = area->GetViewList();
        const auto planes = std::make_shared<TMPRInstance>(volume, *view, OrderOf(views));
        area->ShowPictures(planes, {2, 2});
        if (views.Count() > count)
            planes->ImagesAdded();
    };
    if (!AllowsMissingFrameOfReference(*image))
        return ShowMessage(Text(text::TheReconstructionWasCancelled), MessageKind::Error);
    if (!isWanted()) // the area may be gone with its images
        throw Exception(Text(text::ImagesClosedMeanwhile));
    // The size must be taken here, as the next line moves the stack away.
    RequireMemory(VolumeBytes(stack, static_cast<int>(stack.size())));
    auto* form = new TfrmMPRProgress({std::move(stack), image, isWanted, show}, context.window.GetWidget());
    form->open();
}

void StartOrEnd(const CommandContext& context)
{
    // The running planes are looked for first, because CanStart is also true while they are shown.
    // Where neither case holds, the command does nothing.
    if (InstanceOf(context))
        AreaOf(context)->ShowPictures(nullptr);
    else if (CanStart(context))
        Start(context);
}

}

std::vector<Command> MPRCommands()
{
    return {
        {.guid = "{6D0B9E0C-5B0E-4C0B-8C37-2E6D1B7F9A41}",
            .name = "actStartMPR",
            .category = "GUI",
            .caption = text::MultiplanarReconstruction,
            .hint = text::ReconstructionHint,
            .icon = "draw-cuboid",
            .needs = CommandNeeds::Image,
            .run = StartOrEnd,
            .isPossible = CanStart,
            .isChecked = [](const CommandContext& c) { return InstanceOf(c) != nullptr; }},
        {.guid = "{7A40B71B-FDFB-4503-982B-2F96023F1446}",
            .name = "actResetMPR",
            .category = "GUI",
            .caption = text::ResetTheReconstruction,
            .icon = "view-refresh",
            .needs = CommandNeeds::Image,
            .run =
                [](const CommandContext& c) {
                    // Looked up again at the time of the click; if the planes have gone, nothing
                    // happens.
                    if (const auto instance = InstanceOf(c))
                        instance->ResetMPR();
                },
            .isPossible = [](const CommandContext& c) { return InstanceOf(c) != nullptr; }},
    };
}
