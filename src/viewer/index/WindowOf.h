#pragma once

#include "interfaces/Viewer.h"

#include <QWidget>

// The viewer window to which a panel belongs, also while it floats. Null in none.
inline IViewerWindow* WindowOf(const QWidget* widget)
{
    for (; widget; widget = widget->parentWidget())
        if (const auto* window = dynamic_cast<const IViewerWindow*>(widget))
            return const_cast<IViewerWindow*>(window);
    return nullptr;
}
