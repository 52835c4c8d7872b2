/*
 * Divides a loading window that is still empty to suit the first image of a request. The layout
 * comes from the hanging protocol for the image's modality, or from PlainLayout when none is
 * found.
 */
#include "viewer/studies/RequestLayout.h"

#include "data/container/LoadActions.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "viewer/protocols/ModalityLayout.h"

#include <QGuiApplication>

namespace {

// The layout where neither the modality nor the default protocol has one.
THPProtocol PlainLayout()
{
    THPProtocol layout;
    layout.seriesAreaColumns = layout.seriesAreaRows = 2;
    layout.imageColumns = layout.imageRows = 4;
    return layout;
}

// An area counts as filled once it has a connection, however it is divided.
bool ShowsImages(const ISeriesGrid& grid)
{
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (grid.GetSeriesArea(i)->GetConnection())
            return true;
    return false;
}

}

void LayOutForRequest(const LoadItem& request, const std::shared_ptr<IDataItem>& first)
{
    const auto image = Supports<IImageItem>(first);
    IViewerWindow* const window = GetViewerWindows()->GetLoadingWindow();
    if (!image || !window || request.options.testFlag(DataItemOption::FromStudyLoader)
        || request.options.testFlag(DataItemOption::NoHangingProtocol) || request.action->GetStopped()
        || (QGuiApplication::queryKeyboardModifiers() & Qt::ShiftModifier))
        return;
    ISeriesGrid& grid = window->GetSeriesGrid();
    if (ShowsImages(grid)) // the user may have divided it for them, and would lose those without an area
        return;
    ApplyProtocol(
        grid, HangingProtocolConfig().FindProtocol(image->GetModality(), true, true).value_or(PlainLayout()));
    // An image with many frames gets an undivided area: with the plain layout, four areas of 4 by
    // 4 places become four areas of one place each. For other images the loop ends at once.
    for (int i = 0; image->IsMultiFrame() && i < grid.GetSeriesAreaCount(); ++i)
        grid.GetSeriesArea(i)->SetLayout(1, 1);
}
