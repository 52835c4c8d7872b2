#include "viewer/window/ViewerWindow.h"

#include "data/container/PatientTree.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/InstitutionConfig.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/panels/ExtForm.h"
#include "frame/services/ServiceAccessors.h"
#include "frame/startup/Edition.h"
#include "platform/ValueText.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/window/DockLayout.h"
#include "viewer/window/ErrorIndicator.h"
#include "viewer/window/StatusText.h"

#include <QCloseEvent>
#include <QDockWidget>
#include <QLabel>
#include <QMenuBar>
#include <QScreen>
#include <QStatusBar>
#include <QToolBar>

namespace {

constexpr QSize kSmallestSize(800, 600);
constexpr int kDensityWidth = 90;

QString Caption()
{
    InstitutionConfig().EnsureLoaded();
    const QString suffix = InstitutionConfig().CaptionSuffix;
    const QString title = Edition().applicationTitle;
    return suffix.isEmpty() ? title : title + QString(9, ' ') + suffix;
}

}

TViewerWindow::TViewerWindow(int tag, CloseEvent onClose)
    : m_tag(tag)
    , m_onClose(std::move(onClose))
    , m_grid(new TSeriesGrid(this, this))
    , m_statusText(new TStatusText(m_grid))
    , m_density(new QLabel(this))
    , m_errors(new TErrorIndicator(this))
{
    setAttribute(Qt::WA_DeleteOnClose);
    setMinimumSize(kSmallestSize);
    setWindowTitle(Caption());
    setCentralWidget(m_grid);
    m_density->setMinimumWidth(kDensityWidth);
    statusBar()->addWidget(m_density);
    statusBar()->addWidget(m_errors);
    statusBar()->setSizeGripEnabled(false);
    if (const auto manager = FindService<TPluginManager>()) {
        manager->CreateActions(*this, *m_grid);
        CreateMenusAndBars();
        CreatePanels();
        LoadDockLayout(*this);
    }
    if (const auto scope = FindService<IScopeService>())
        scope->SetScope(ViewScope::Series);
    m_subscriptions.push_back(ColorFontConfig().Attach(this));
    m_subscriptions.push_back(Config<TScoutConfig>().Attach(this));
    if (const auto container = FindService<IDataContainer2>())
        m_subscriptions.push_back(container->AddEventSink(this));
}

// A menu and a tool bar for each category of commands.
void TViewerWindow::CreateMenusAndBars()
{
    std::map<std::string_view, std::pair<QMenu*, QToolBar*>> categories;
    for (const Command& command : GetPluginManager()->GetCommands()) {
        auto& [menu, bar] = categories[command.category];
        if (!menu) {
            const QString name = QLatin1String(command.category);
            menu = menuBar()->addMenu(name);
            bar = addToolBar(name);
            bar->setObjectName(name);
        }
        QAction* const action = FindAction(command.guid);
        menu->addAction(action);
        bar->addAction(action);
    }
}

void TViewerWindow::CreatePanels()
{
    for (const Panel& panel : GetPluginManager()->GetPanels()) {
        auto* dock = new QDockWidget(Translated('#' + QString::number(panel.title)), this);
        dock->setObjectName(QLatin1String(panel.name));
        dock->setAllowedAreas(panel.allowed);
        dock->setWidget(panel.make(dock));
        addDockWidget(panel.place, dock);
    }
}

QAction* TViewerWindow::FindAction(std::string_view command) const
{
    const auto manager = FindService<TPluginManager>();
    return manager ? manager->FindAction(*this, command) : nullptr;
}

QDockWidget* TViewerWindow::FindPanel(std::string_view panel) const
{
    const auto manager = FindService<TPluginManager>();
    if (!manager)
        return nullptr;
    const auto row = std::ranges::find(manager->GetPanels(), panel, &Panel::guid);
    return row == manager->GetPanels().end() ? nullptr : findChild<QDockWidget*>(QLatin1String(row->name));
}

ISeriesGrid& TViewerWindow::GetSeriesGrid()
{
    return *m_grid;
}

void TViewerWindow::ShowStatusValue(std::optional<double> density)
{
    m_density->setText(density ? QStringLiteral("D = %1").arg(FloatToText(*density)) : QString());
}

void TViewerWindow::ShowStatusText(const QString& text)
{
    m_statusText->ShowText(text);
}

void TViewerWindow::Show()
{
    if (isVisible())
        return;
    setGeometry(screen()->availableGeometry()); // also where no window manager makes it large
    showMaximized();
}

void TViewerWindow::BringToFront()
{
    setWindowState(windowState() & ~Qt::WindowMinimized);
    raise();
    activateWindow();
}

void TViewerWindow::closeEvent(QCloseEvent* event)
{
    event->accept();
    if (FindService<TPluginManager>())
        Guarded([this] { SaveDockLayout(*this); });
    Guarded([this] {
        m_grid->ClearAll();
        const auto gui = GetGUIManager();
        if (const ISeriesArea* active = gui->GetActiveSeriesArea();
            active && active->GetSeriesGrid() == m_grid)
            gui->SetActiveViewPort(nullptr);
        if (m_onClose)
            m_onClose(*this);
    });
    if (const auto windows = FindService<IViewerWindows>())
        windows->RemoveWindow(*this);
}

void TViewerWindow::keyPressEvent(QKeyEvent* event)
{
    if (!event->matches(QKeySequence::SelectAll))
        return QMainWindow::keyPressEvent(event);
    Guarded([] {
        if (ISeriesArea* area = GetGUIManager()->GetFocusedSeriesArea())
            area->SelectAll();
    });
}

bool TViewerWindow::focusNextPrevChild(bool next)
{
    if (!m_grid->isAncestorOf(focusWidget()))
        return QMainWindow::focusNextPrevChild(next);
    Guarded([&] { m_grid->FocusNextSeriesArea(next); });
    return true;
}

void TViewerWindow::InvalidateAllViewPorts()
{
    std::ranges::for_each(m_grid->GetAreas(), &TSeriesArea::InvalidateViewPorts);
}

void TViewerWindow::ResetAllViewBuffers()
{
    std::ranges::for_each(m_grid->GetAreas(), &TSeriesArea::ResetViewBuffers);
}

void TViewerWindow::LockAllSeriesAreas()
{
    std::ranges::for_each(m_grid->GetAreas(), &TSeriesArea::Lock);
}

void TViewerWindow::UnlockAllSeriesAreas()
{
    std::ranges::for_each(m_grid->GetAreas(), &TSeriesArea::Unlock);
}

void TViewerWindow::ShowErrors()
{
    m_errors->Refresh();
}

// Frames, annotations and scout lines look different now.
void TViewerWindow::ConfigurationChanged(TConfigBase&, const QString&)
{
    ResetAllViewBuffers();
    InvalidateAllViewPorts();
}

// Loading fills the first window.
void TViewerWindow::PatientRequested(const std::shared_ptr<TPatient>& patient)
{
    const auto windows = FindService<IViewerWindows>();
    if (GUIConfig().MixPatientMode || !windows || windows->GetWindow(0) != this)
        return;
    const bool showsOthers = std::ranges::any_of(m_grid->GetAreas(), [&](const TSeriesArea* area) {
        const auto series = area->GetConnection() ? area->GetConnection()->GetSeries() : nullptr;
        return series && series->GetKeys().patient != patient->GetKey();
    });
    if (showsOthers)
        ShowSeries(*m_grid, patient->GetKey(), 0, true);
}
