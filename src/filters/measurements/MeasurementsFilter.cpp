/*
 * Paints the graphics of a view onto the destination bitmap and keeps them away while images play.
 * ApplyFilter works on its own copy of the setting's values: it lays out and paints one figure
 * after the other and writes the texts last. SetPlaying notes the view ports of a playing area
 * under a mutex, and ApplyFilter asks IsPlaying before it draws. The mouse is served by the
 * inherited tool.
 */
#include "filters/measurements/MeasurementsFilter.h"

#include "filters/interaction/FilterAdapter.h"
#include "filters/measurements/SideMarker.h"
#include "frame/services/ServiceAccessors.h"

TMeasurementsFilter::TMeasurementsFilter()
    : TFilter(filterid::Measurements, filtercategory::Overlays, QStringLiteral("Measurements Filter"))
{
}

std::shared_ptr<IFilterSetting> TMeasurementsFilter::CreateFilterSetting()
{
    return std::make_shared<TMeasurementsFS>(shared_from_this());
}

bool TMeasurementsFilter::ApplyFilter(
    IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TMeasurementsFS*>(setting);
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    if (!own || !bitmap || !view)
        return false;
    const MeasurementValues values = own->GetValues();
    // Having nothing to draw counts as success; false is kept for a missing view, bitmap or
    // setting of the own type.
    if ((values.graphics.empty() && !values.draft) || IsPlaying(view->GetViewPort()))
        return true;

    const bool isForScreen = view->IsForScreen();
    GraphicContext context = MakeGraphicContext(*view, values.calibration);
    QPainter painter(&bitmap->GetImage());
    std::vector<std::pair<GraphicLayout, GraphicLook>> painted;
    std::exception_ptr failure; // of one graphic; raised when the others are drawn
    const auto paint = [&](const Graphic& graphic, GraphicLook look) {
        if (!isForScreen)
            look = GraphicLook::Printed;
        try {
            // A graphic without a frame belongs to every frame.
            if (graphic.frame.value_or(context.frame) != context.frame)
                return;
            // The layout is stored before its figure is painted, so a graphic whose PaintFigure
            // throws still gets its texts. One whose LayOut throws leaves no entry.
            painted.emplace_back(LayOut(context, graphic), look);
            TakePlaces(context, painted.back().first);
            PaintFigure(painter, context.style, graphic, painted.back().first, look);
        } catch (const std::exception&) {
            failure = std::current_exception();
        }
    };
    for (std::size_t i = 0; i < values.graphics.size(); ++i)
        if (!values.onlyMarkers || values.graphics[i].kind == SideMarkerKind())
            paint(values.graphics[i], i == values.selected ? GraphicLook::Selected : GraphicLook::Shown);
    if (values.draft && isForScreen)
        paint(*values.draft, GraphicLook::Shown);
    // A second pass, so that no figure is painted across the text of an earlier graphic.
    for (const auto& [layout, look] : painted)
        PaintTexts(painter, context.style, layout, look);
    // If several graphics failed, the last failure is the one raised.
    if (failure)
        std::rethrow_exception(failure);
    return true;
}

void TMeasurementsFilter::SetPlaying(const ISeriesArea& area, bool isPlaying)
{
    std::set<const IViewPort*> viewPorts;
    for (int i = 0; i < area.GetViewPortCount(); ++i)
        viewPorts.insert(area.GetViewPort(i));
    {
        // The lock ends before the views are invalidated: IsPlaying takes the same mutex, which
        // can't be locked twice by one thread.
        const std::lock_guard lock(m_mutex);
        m_playing.erase(&area);
        if (isPlaying)
            m_playing[&area] = viewPorts;
    }
    for (const IViewPort* viewPort : viewPorts)
        if (const auto view = viewPort->GetViewItem())
            view->Invalidate();
    SettingChanged(nullptr); // listeners hear of it as if the filter were switched off
}

bool TMeasurementsFilter::IsPlaying(const IViewPort* viewPort) const
{
    const std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_playing, [&](const auto& area) { return area.second.contains(viewPort); });
}

// Whoever touches a measurement goes on with it: keys and double clicks are meant for it, too.
void TMeasurementsFilter::MouseUp(IViewPort& viewPort, const MouseInput& input)
{
    TMeasurementTool::MouseUp(viewPort, input);
    const auto adapter = FindService<TFilterAdapter>();
    if (adapter && !adapter->GetFilter())
        adapter->SetFilter(shared_from_this());
}

std::shared_ptr<TMeasurementsFilter> GetMeasurementsFilter()
{
    return RequireFilter<TMeasurementsFilter>("IMeasurementsFilter");
}
