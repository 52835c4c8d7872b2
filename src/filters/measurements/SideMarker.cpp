#include "filters/measurements/SideMarker.h"

#include "filters/measurements/GraphicPainter.h"
#include "filters/measurements/ViewScale.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"

namespace {

const QString kType = QStringLiteral("MarkerType=");
constexpr const char* kLetters[] = {"L", "R", "Lv", "Rv", "Lh", "Rh"};

// Files without a number mean the first.
std::size_t NumberOf(const Graphic& graphic)
{
    for (const QString& detail : graphic.details)
        if (detail.startsWith(kType, Qt::CaseInsensitive))
            return std::min<std::size_t>(detail.mid(kType.size()).toUInt(), std::size(kLetters) - 1);
    return 0;
}

// How far a stretch must move to lie within 0 and the length; its start counts when it is longer.
double MoveInto(double start, double end, double length)
{
    return start < 0 ? -start : end > length ? std::max(length - end, -start) : 0;
}

}

const GraphicKind* SideMarkerKind()
{
    return FindGraphicKind(QStringLiteral("TKVULRMarker"));
}

QStringList SideMarkerDetails(SideMarker marker)
{
    return {kType + QString::number(static_cast<int>(marker))};
}

GraphicFigure DrawSideMarker(const GraphicContext& context, const Graphic& graphic)
{
    constexpr double kHeight = 50 * 96.0 / 72; // 50 points, on an image of 512 pixels
    GraphicFigure figure{.text = QLatin1String(kLetters[NumberOf(graphic)])};
    if (context.image) // the zoom of a print has its resolution already
        figure.letterHeight = ScaledSize(*context.image, context.transform->GetScale(), kMonitorDPI, kHeight);
    return figure;
}

bool IsSameSideMarker(const Graphic& graphic, const Graphic& former)
{
    return NumberOf(graphic) == NumberOf(former);
}

void KeepSideMarkerInside(const GraphicContext& context, Graphic& graphic)
{
    if (!context.image || !graphic.label)
        return;
    const QRectF onScreen = LayOut(context, graphic).label;
    const QRectF place = QRectF(context.transform->ScreenToImage(onScreen.topLeft()),
        context.transform->ScreenToImage(onScreen.bottomRight()))
                             .normalized();
    *graphic.label += QPointF(MoveInto(place.left(), place.right(), context.image->GetWidth()),
        MoveInto(place.top(), place.bottom(), context.image->GetHeight()));
}
