#include "filters/scout/ScoutFilter.h"

#include "filters/drawing/DrawingStyle.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "interfaces/TransformInfo.h"

TScoutFilter::TScoutFilter()
    : TFilter(filterid::ScoutLines, filtercategory::Overlays, QStringLiteral("Scout Filter"))
{
}

std::shared_ptr<IFilterSetting> TScoutFilter::CreateFilterSetting()
{
    return std::make_shared<TScoutFS>(shared_from_this());
}

bool TScoutFilter::ApplyFilter(IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TScoutFS*>(setting);
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    if (!view || !own || !bitmap)
        return false;

    const auto transform = view->GetTransformInfo();
    const DrawingStyle style(*view);
    const TScoutConfig& config = ScoutConfig();
    const bool isForScreen = view->IsForScreen();
    const auto place = [&](QPointF imagePoint) { // the middle of a pixel: straight lines stay sharp
        const QPointF point = transform->ImageToScreen(imagePoint);
        return QPointF(std::floor(point.x()) + 0.5, std::floor(point.y()) + 0.5);
    };
    QPainter painter(&bitmap->GetImage());
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setFont(style.Font(TextRole::Label));
    for (const ScoutLine& scout : own->GetValues().lines) {
        const QPointF start = place(scout.line.p1());
        const QPointF end = place(scout.line.p2());
        painter.setPen(
            isForScreen ? style.Pen(scout.colour) : style.Pen(config.PrintLineColor, 1, Qt::DotLine));
        painter.drawLine(start, end);
        if (scout.label.isEmpty())
            continue;
        const double half = style.Length(50);
        style.DrawText(painter, {start.x() - half, start.y() - half, 2 * half, 2 * half}, Qt::AlignCenter,
            scout.label, config.LineLabelColor, config.DrawShadow);
    }
    return true;
}
