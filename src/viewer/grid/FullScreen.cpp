#include "viewer/grid/FullScreen.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/ViewPort.h"

#include <QKeyEvent>
#include <QPushButton>
#include <QScreen>

namespace {

constexpr int kDistanceFromEdge = 8;

}

TFullScreen::TFullScreen(QWidget* viewerWindow)
    : QWidget(viewerWindow, Qt::Window)
    , m_back(new QPushButton(Text(text::Back), this))
{
    m_back->setFocusPolicy(Qt::NoFocus);
    connect(m_back, &QPushButton::clicked, this, &QWidget::hide);
    if (const auto gui = FindService<IGUIManager>())
        m_subscription = gui->AddObserver(this);
}

TFullScreen::~TFullScreen()
{
    Return();
}

void TFullScreen::ShowViewPort(TViewPort& viewPort)
{
    QWidget* const area = viewPort.parentWidget();
    if (m_viewPort || !area)
        return;
    // Keys work as in the window.
    for (const QWidget* widget = area; widget; widget = widget->parentWidget())
        addActions(widget->actions());

    m_viewPort = &viewPort;
    viewPort.clearFocus(); // else leaving its window would make the next area the active one
    viewPort.setParent(this);
    setWindowTitle(parentWidget()->windowTitle());
    setGeometry(parentWidget()->screen()->geometry()); // also without a window manager
    showFullScreen();
    viewPort.setGeometry(rect());
    viewPort.show();
    viewPort.setFocus();
    m_back->raise();
    activateWindow();
}

void TFullScreen::GiveBack(const TViewPort& viewPort)
{
    if (auto* const screen = dynamic_cast<TFullScreen*>(viewPort.parentWidget()))
        screen->hide();
}

void TFullScreen::Return()
{
    TViewPort* const viewPort = m_viewPort;
    m_viewPort = nullptr;
    if (!viewPort)
        return;
    dynamic_cast<TSeriesArea&>(*viewPort->GetSeriesArea()).TakeBack(*viewPort);
}

void TFullScreen::hideEvent(QHideEvent* event)
{
    QWidget::hideEvent(event);
    Return();
}

void TFullScreen::resizeEvent(QResizeEvent*)
{
    if (m_viewPort)
        m_viewPort->setGeometry(rect());
    m_back->adjustSize();
    m_back->move((width() - m_back->width()) / 2, kDistanceFromEdge);
}

void TFullScreen::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape)
        hide();
    else
        QWidget::keyPressEvent(event);
}

// Panels and commands work on the image that the user has before him.
void TFullScreen::changeEvent(QEvent* event)
{
    QWidget::changeEvent(event);
    if (event->type() != QEvent::ActivationChange || !m_viewPort || !isActiveWindow())
        return;
    if (const auto gui = FindService<IGUIManager>())
        Guarded([&] { gui->SetActiveViewPort(m_viewPort); });
}

void TFullScreen::ActiveViewPortChanged(IViewPort*, IViewPort*)
{
    const auto hideWhenOver = [this] {
        if (m_viewPort && IsOver())
            hide();
    };
    if (m_viewPort && IsOver()) // later: another series may take the place of one that went
        QMetaObject::invokeMethod(this, hideWhenOver, Qt::QueuedConnection);
}

// Whether there is nothing to see any more, or the user's keys belong to an image that lies behind.
bool TFullScreen::IsOver() const
{
    const auto gui = FindService<IGUIManager>();
    const ISeriesArea* const active = gui ? gui->GetActiveSeriesArea() : nullptr;
    const bool isOtherActive = active && gui->GetActiveViewPort() != m_viewPort
        && active->GetSeriesGrid() == m_viewPort->GetSeriesArea()->GetSeriesGrid();
    return !m_viewPort->GetViewItem() || isOtherActive;
}
