#include "viewer/grid/FullScreen.h"

#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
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

// Another series may take the place of one that went.
void TFullScreen::ActiveViewPortChanged(IViewPort*, IViewPort*)
{
    const auto hideWhenEmpty = [this] {
        if (m_viewPort && !m_viewPort->GetViewItem())
            hide();
    };
    if (m_viewPort && !m_viewPort->GetViewItem())
        QMetaObject::invokeMethod(this, hideWhenEmpty, Qt::QueuedConnection);
}
