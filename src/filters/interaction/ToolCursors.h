// The mouse pointers of the viewer's tools.
#pragma once

#include "interfaces/ViewItem.h"

#include <QPointer>
#include <QWidget>

enum class ToolCursor
{
    GrabbedHand,
    OpenHand,
    Zoom,
    WindowLevel,
    Turn
};

QCursor MakeToolCursor(ToolCursor cursor);

// Shows another pointer on a viewport until Restore.
class TCursorSaver
{
public:
    ~TCursorSaver() { Restore(); }

    void Show(IViewPort& viewPort, const QCursor& cursor);
    void Restore();

private:
    IViewPort* m_viewPort = nullptr;
    QPointer<QWidget> m_widget; // tells whether the viewport still lives
    QCursor m_saved;
};
