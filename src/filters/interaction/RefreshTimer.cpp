/*
 * The first Start sets off a single shot of 40 ms and further ones are ignored until it fires, so
 * many requests share one redraw.
 */
#include "filters/interaction/RefreshTimer.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/GUIManager.h"
#include "interfaces/Viewer.h"

TRefreshTimer::TRefreshTimer()
{
    m_timer.setInterval(40);
    m_timer.setSingleShot(true);
    QObject::connect(&m_timer, &QTimer::timeout, [] {
        // Looked up only now, so the area that is active when the timer fires is redrawn.
        const auto manager = FindService<IGUIManager>();
        if (ISeriesArea* area = manager ? manager->GetActiveSeriesArea() : nullptr)
            area->RefreshViewItems();
    });
}

void TRefreshTimer::Start()
{
    // Asking again must not put it off.
    if (!m_timer.isActive())
        m_timer.start();
}
