// What is active while a window behind gets other images.
#pragma once

#include "foundation/services/PluginServices.h"
#include "interfaces/GUIManager.h"
#include "interfaces/ViewItem.h"

#include <QPointer>
#include <QWidget>

// Commands act on the active image. While images come into a window behind, that stays in the one that the
// user has turned to.
class TActiveWindowKeeper
{
public:
    TActiveWindowKeeper()
    {
        const auto gui = FindService<IGUIManager>();
        IViewPort* const active = gui ? gui->GetActiveViewPort() : nullptr;
        if (active && active->GetWidget()->isActiveWindow()) {
            m_viewPort = active;
            m_widget = active->GetWidget();
        }
    }
    ~TActiveWindowKeeper()
    {
        const auto gui = FindService<IGUIManager>();
        IViewPort* const active = gui ? gui->GetActiveViewPort() : nullptr;
        if (m_widget && active && active->GetWidget()->window() != m_widget->window())
            gui->SetActiveViewPort(m_viewPort);
    }
    Q_DISABLE_COPY_MOVE(TActiveWindowKeeper)

private:
    IViewPort* m_viewPort = nullptr; // lives as long as its widget
    QPointer<QWidget> m_widget;
};
