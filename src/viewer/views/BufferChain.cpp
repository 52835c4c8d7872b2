/*
 * Runs the filters of a view stage by stage, each reading its source buffer and writing its
 * destination buffer, until the last one holds the finished picture. Change counts on the
 * destinations decide where a run begins, and stages that a run doesn't complete are counted as
 * changed again. Filter renders for the view itself, while FilterInto borrows the same stages for
 * another bitmap and stops as soon as that is filled. Both go through Run, RunStages, RunStage and
 * Apply, and failures come back as a RenderResult.
 */
#include "viewer/views/BufferChain.h"

#include "filters/framework/DualBuffer.h"
#include "filters/framework/FilterList.h"
#include "filters/measurements/Shutter.h"
#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"

#include <QScopeGuard>

namespace {

// Stages that didn't finish must run again: their outputs count as changed.
class PendingStages
{
public:
    PendingStages(const TFilterCategoryMap& map, int first)
        : m_map(map)
        , m_next(first)
    {
        // Whatever changes from now on is seen by the next run.
        for (int i = first; i < map.GetCount(); ++i)
            map[i].destination->ResetChangeCount();
    }
    // Runs on every way out of RunStages, exceptions included. With six stages, a start at 2 and
    // two stages done, m_next is 4, so stages 4 and 5 are marked.
    ~PendingStages()
    {
        for (int i = m_next; i < m_map.GetCount(); ++i)
            m_map[i].destination->IncChangeCount();
    }
    PendingStages(const PendingStages&) = delete;
    PendingStages& operator=(const PendingStages&) = delete;

    void StageDone() { ++m_next; }

private:
    const TFilterCategoryMap& m_map;
    int m_next;
};

// False when the copying filter isn't found or the picture holds nothing to read. Both locks last
// until the copy is done.
bool CopyTo(IBitmapBuffer& target, IDualBuffer& picture)
{
    const auto copier = FindFilter(filterid::Null);
    const BufferReader source(picture);
    const WriteGuard guard(target.GetSync());
    return copier && source && copier->ApplyFilter(nullptr, source.Get(), target, nullptr);
}

// Whether the stage draws something on the image, which can be read without it.
bool IsDrawing(std::string_view category)
{
    return category == filtercategory::Overlays || category == filtercategory::Annotations;
}

bool IsPicture(const std::shared_ptr<IDualBuffer>& buffer)
{
    return buffer && buffer->GetKind() == bufferkind::Overlay;
}

}

RenderResult TBufferChain::Filter()
{
    const RenderResult result = Run(m_settings, nullptr);
    // Only a failure drops the finished picture. When pixels are missing, the last buffer isn't
    // invalidated here.
    if (result == RenderResult::Failed)
        m_map->Entries().back().destination->Invalidate();
    return result;
}

RenderResult TBufferChain::FilterInto(const RenderTarget& target)
{
    // Needed on both sides of the run: before it, so that the view's intermediate results don't
    // get into the target, and after it, so that the view doesn't go on from those of the target.
    // Run turns standard exceptions into a result, so the second call is still reached.
    InvalidateWork(target.settings);
    const RenderResult result = Run(target.settings, &target);
    InvalidateWork(target.settings);
    return result;
}

bool TBufferChain::HasPicture() const
{
    return m_map->Entries().back().destination->HasImage();
}

bool TBufferChain::IsUpToDate() const
{
    // In this order: a run that ends in between has made the picture.
    return !m_settings.HasPendingWork() && !m_isRunning && HasPicture();
}

RenderResult TBufferChain::Run(TFilterSettingsList& settings, const RenderTarget* target)
{
    m_isRunning = true;
    // RunStages has returned by then, so the stages that weren't done are marked again before the
    // flag falls.
    const auto ended = qScopeGuard([this] { m_isRunning = false; });
    try {
        const auto image = m_view.GetImageItem();
        if (!image)
            return RenderResult::NothingToDo;
        if (!image->GetImageBuffer(m_view.GetFrameIndex()))
            return RenderResult::PixelsMissing;
        const int first = settings.FirstPendingIndex();
        return first < 0 ? RenderResult::NothingToDo : RunStages(*image, settings, first, target);
    } catch (const std::exception& error) {
        LogError(QStringLiteral("TBufferChain.Filter"),
            QStringLiteral("Exception in ApplyFilter: ") + QString::fromUtf8(error.what()));
        return RenderResult::Failed;
    }
}

RenderResult TBufferChain::RunStages(
    IImageItem& image, TFilterSettingsList& settings, int first, const RenderTarget* target)
{
    PendingStages pending(*m_map, first);
    // Enhancement works in place: it must begin with the frame's own pixels, not with enhanced ones.
    const auto& start = (*m_map)[first];
    // Without an image in the raw buffer, Apply falls back to the frame's buffer. Later
    // enhancement stages find the raw buffer filled and go on from there.
    if (start.destination->GetKind() == bufferkind::Raw) {
        start.destination->Invalidate();
        start.destination->ResetChangeCount();
    }

    for (int i = first; i < m_map->GetCount(); ++i) {
        if (m_view.IsDestroying())
            return RenderResult::Destroying;
        const auto& stage = (*m_map)[i];
        // This stage is the first to lead out of the overlay buffers, so its source already has
        // all the drawings. It is copied before the stage runs, and the stage stays marked for the
        // view.
        if (target && target->withDrawings && IsPicture(stage.source) && !IsPicture(stage.destination))
            return CopyTo(target->bitmap, *stage.source) ? RenderResult::Done : RenderResult::Failed;

        bool filled = false;
        if (!RunStage(image, settings, stage, target, filled)) {
            // The user may have turned to a frame that is still being decoded.
            const bool lacksPixels =
                stage.category == filtercategory::RawFetch || !image.GetImageBuffer(m_view.GetFrameIndex());
            return lacksPixels ? RenderResult::PixelsMissing : RenderResult::Failed;
        }
        // Returns before StageDone: this stage may have more settings to apply, so the view must
        // run it again.
        if (filled)
            return RenderResult::Done;
        pending.StageDone();
    }
    // A target that no stage has filled is a failure, even though each stage succeeded.
    return target ? RenderResult::Failed : RenderResult::Done;
}

bool TBufferChain::RunStage(IImageItem& image, TFilterSettingsList& settings,
    const TFilterCategoryMap::Entry& stage, const RenderTarget* target, bool& filled)
{
    for (const auto& setting : settings.BeginStage(stage.category)) {
        // Taken before the filter runs: a change that arrives meanwhile isn't passed on as
        // applied.
        const int changeCount = setting->GetChangeCount();
        // In the view's own picture a failed drawing is left out and the run goes on. For a target
        // it ends the run, so no bitmap is reported as done with a drawing missing.
        if (!target && IsDrawing(stage.category))
            Draw(image, stage, *setting);
        else if (!Apply(image, stage, *setting))
            return false;
        settings.MarkApplied(*setting, changeCount);
        // The first setting that writes to an overlay buffer completes the picture without
        // drawings; the settings after it are skipped.
        if (target && !target->withDrawings && IsPicture(stage.destination)) {
            filled = CopyTo(target->bitmap, *stage.destination);
            CoverOutsideShutters(m_view, target->bitmap.GetImage());
            return filled;
        }
    }
    return true;
}

void TBufferChain::Draw(IImageItem& image, const TFilterCategoryMap::Entry& stage, IFilterSetting& setting)
{
    QString failure;
    try {
        if (!Apply(image, stage, setting))
            failure = QStringLiteral("nothing was drawn");
    } catch (const std::exception& error) {
        failure = QString::fromUtf8(error.what());
    }
    const IFilter& filter = setting.GetFilter();
    QString& logged = m_failedDrawings[filter.GetFilterID()];
    // Logs a failure only when it differs from the filter's last outcome. Success stores an empty
    // text, so failing twice, succeeding and failing again gives two entries.
    if (std::exchange(logged, failure) != failure && !failure.isEmpty())
        LogError(QStringLiteral("TBufferChain.Filter"),
            QStringLiteral("Exception in ApplyFilter: %1 (%2)").arg(failure, filter.GetServiceName()));
}

bool TBufferChain::Apply(IImageItem& image, const TFilterCategoryMap::Entry& stage, IFilterSetting& setting)
{
    BufferWriter destination(*stage.destination);
    bool isGood = IsDrawing(stage.category); // a drawing that fails leaves a good image under it
    // Declared after the writer and thus run before its destructor, also when a filter throws. If
    // the stage isn't a drawing and fails, nothing is published.
    const auto ended = qScopeGuard([&] {
        if (isGood)
            destination.Publish();
    });
    const auto apply = [&](IImgBuffer* source) {
        const bool done = setting.GetFilter().ApplyFilter(&m_view, source, destination.Get(), &setting);
        isGood |= done;
        return done;
    };

    // A stage without a source, or with a raw one that is still empty, reads the frame itself. Any
    // other stage needs an image in its source and fails without one.
    const bool isFirstBuffer = !stage.source || stage.source->GetKind() == bufferkind::Raw;
    if (!isFirstBuffer || (stage.source && stage.source->HasImage())) {
        const BufferReader source(*stage.source);
        return source && apply(source.Get());
    }
    // Nobody enhanced the image: the buffer that it keeps serves all its views.
    const auto frame = image.GetImageBuffer(m_view.GetFrameIndex());
    if (!frame)
        return false;
    const ReadGuard guard(frame->GetSync());
    return apply(frame.get());
}

// Touches only the counts, so the buffers still have their pictures, unlike after
// InvalidateFromKind.
void TBufferChain::MarkChanged()
{
    for (const auto& stage : m_map->Entries())
        stage.destination->IncChangeCount();
}

// Another picture needs buffers of its own. An enhanced image serves both when the same settings made it.
void TBufferChain::InvalidateWork(const TFilterSettingsList& settings)
{
    for (const auto& stage : m_map->Entries()) {
        const auto kind = stage.destination->GetKind();
        // The back buffer is spared so that the view still has its picture while a target is
        // rendered.
        const bool isShared = kind == bufferkind::BackBuffer
            || (kind == bufferkind::Raw
                && settings.GetActiveSettings(stage.category)
                    == m_settings.GetActiveSettings(stage.category));
        if (!isShared)
            stage.destination->Invalidate();
    }
}

void TBufferChain::InvalidateFromKind(std::string_view kind)
{
    // A negative index, for a kind that isn't found, is raised to 0, and then all buffers go. With
    // index 3 of 7 stages, 3 to 6 go.
    const int first = m_map->IndexOfLinkedCategory(kind);
    for (int i = std::max(first, 0); i < m_map->GetCount(); ++i)
        (*m_map)[i].destination->Invalidate();
}
