/*
 * Marks one point of the patient in all views that can show it. The filter owns a single setting,
 * which StartSetting puts into each suitable view, so SetPoint changes the point for all of them
 * at once. ApplyFilter then decides for each view whether the point belongs to its image and how
 * near its plane is. SharedSetting makes the setting on first use, under the lock.
 */
#include "filters/annotation/ReferenceMark.h"

#include "filters/drawing/DrawingStyle.h"
#include "foundation/identity/DicomIdfrs.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"

namespace {

// How far from the plane a point still counts as in the slice, in pixels of the image.
constexpr double kNear = 10;

struct Cross
{
    double reach; // from the middle
    QColor edge;
    QColor inside;
};
const Cross kInSlice{10, Qt::black, Qt::yellow};
const Cross kElsewhere{5, Qt::white, Qt::black};

void DrawCross(QPainter& painter, QPointF middle, const Cross& cross, const DrawingStyle& style)
{
    const double reach = style.Length(cross.reach);
    // Both strokes of the wide edge come before the narrow inside. Drawing one finished stroke
    // after the other would put an edge across the middle of the first.
    for (const auto& [colour, width] : {std::pair(cross.edge, 7), std::pair(cross.inside, 5)}) {
        painter.setPen(style.Pen(colour, width));
        painter.drawLine(middle - QPointF(reach, 0), middle + QPointF(reach, 0));
        painter.drawLine(middle - QPointF(0, reach), middle + QPointF(0, reach));
    }
}

}

TReferenceMarkFilter::TReferenceMarkFilter()
    : TFilter(filterid::ReferenceMark, filtercategory::Annotations, QStringLiteral("Reference Mark Filter"))
{
}

std::shared_ptr<IFilterSetting> TReferenceMarkFilter::CreateFilterSetting()
{
    return std::make_shared<TReferenceMarkFS>(shared_from_this());
}

void TReferenceMarkFilter::Finalize()
{
    // Only the filter's own reference goes; a later call of SharedSetting would make a new
    // setting.
    const std::lock_guard lock(m_mutex);
    m_setting = nullptr;
}

std::shared_ptr<TReferenceMarkFS> TReferenceMarkFilter::SharedSetting()
{
    // The lock spans test and creation, so two threads can't end up with different settings.
    const std::lock_guard lock(m_mutex);
    if (!m_setting)
        m_setting = std::make_shared<TReferenceMarkFS>(shared_from_this());
    return m_setting;
}

void TReferenceMarkFilter::SetPoint(const std::optional<ReferencePoint>& point)
{
    // An unchanged point causes no edit. The lock is free again when EditValues runs, which
    // matters because the mutex isn't recursive.
    if (point != GetPoint())
        EditValues(*SharedSetting(), nullptr, [&](ReferenceMarkValues& values) { values.point = point; });
}

std::optional<ReferencePoint> TReferenceMarkFilter::GetPoint()
{
    return SharedSetting()->GetValues().point;
}

std::shared_ptr<IFilterSetting> TReferenceMarkFilter::StartSetting(IViewItem& view)
{
    const auto image = view.GetImageItem();
    if (!image || image->GetFrameOfReferenceUID().isEmpty() || !image->GetImagePlane(view.GetFrameIndex()))
        return nullptr;
    const auto setting = SharedSetting();
    view.GetFilterSettings().PutSetting(setting);
    return setting;
}

bool TReferenceMarkFilter::ApplyFilter(
    IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TReferenceMarkFS*>(setting);
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    const auto image = view ? view->GetImageItem() : nullptr;
    if (!own || !bitmap || !image)
        return false;

    // A copy, so the tests and the drawing below use the same point.
    const auto reference = own->GetValues().point;
    const auto plane = image->GetImagePlane(view->GetFrameIndex());
    // The plane is asked for again because the view may show another frame by now. Without the
    // test for an empty UID, a point and an image that both lack one would match.
    if (!reference || !plane || plane->spacing.isEmpty() || reference->frameOfReferenceUID.isEmpty()
        || reference->frameOfReferenceUID != image->GetFrameOfReferenceUID()
        || reference->patientKey != GetPatientKey(*image))
        return true;
    // The larger spacing counts: 0.5 by 0.7 mm makes the limit 7 mm.
    const double near = kNear * std::max(plane->spacing.width(), plane->spacing.height());
    const QPointF middle = view->GetTransformInfo()->ImageToScreen(plane->ToImage(reference->point));
    QPainter painter(&bitmap->GetImage());
    DrawCross(painter, middle, plane->DistanceTo(reference->point) <= near ? kInSlice : kElsewhere,
        DrawingStyle(*view));
    return true;
}

std::shared_ptr<TReferenceMarkFilter> GetReferenceMarkFilter()
{
    return RequireFilter<TReferenceMarkFilter>("TReferenceMarkFilter");
}
