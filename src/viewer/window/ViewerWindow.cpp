/*
 * Holds a grid of series areas together with menus, command bars, dock panels and a status bar,
 * and keeps them in step with configuration, active view port and loading. The constructor builds
 * the parts and subscribes to the services that call back here. Without a plugin manager there are
 * no bars and no panels. ActiveViewPortChanged remembers the last view port of this window, and
 * TakeActive brings it back when the window is activated or loads a patient. closeEvent asks
 * MayClose first, then stores the layout, empties the grid and leaves the list of windows.
 */
#include "viewer/window/ViewerWindow.h"

#include "data/container/PatientTree.h"
#include "data/container/StudyLoader.h"
#include "filters/measurements/LabelEditor.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/InstitutionConfig.h"
#include "frame/config/viewer/MeasureobjectsConfig.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "frame/startup/Edition.h"
#include "frame/startup/Skin.h"
#include "interfaces/PatientLists.h"
#include "interfaces/UnfinishedWork.h"
#include "platform/ValueText.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/FullScreen.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/grid/ViewPort.h"
#include "viewer/mammo/MammographyHelper.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/protocols/ProtocolLabels.h"
#include "viewer/studies/OpenReports.h"
#include "viewer/studies/UnsavedImages.h"
#include "viewer/window/CommandBar.h"
#include "viewer/window/CommandPlaces.h"
#include "viewer/window/CustomizeDialog.h"
#include "viewer/window/DockLayout.h"
#include "viewer/window/ErrorIndicator.h"
#include "viewer/window/PanelDocks.h"
#include "viewer/window/ProgressDisplay.h"
#include "viewer/window/StatusText.h"

#include <QApplication>
#include <QCloseEvent>
#include <QDockWidget>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QScreen>
#include <QStatusBar>

namespace {

constexpr QSize kSmallestSize(800, 600);
constexpr int kDensityWidth = 90;

QString Caption()
{
    const QString suffix = InstitutionConfig().CaptionSuffix;
    const QString title = Edition().applicationTitle;
    return suffix.isEmpty() ? title : title + QString(9, ' ') + suffix;
}

}

// onClose may be empty; MayClose then looks only for open reports. m_grid has to be initialised
// before m_statusText, which takes it as parent.
TViewerWindow::TViewerWindow(int tag, CloseEvent onClose)
    : m_tag(tag)
    , m_onClose(std::move(onClose))
    , m_grid(new TSeriesGrid(this, this))
    , m_fullScreen(new TFullScreen(this))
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
    AddProtocolLabels(*statusBar(), *this);
    statusBar()->addPermanentWidget(new TProgressDisplay(this));
    statusBar()->setSizeGripEnabled(false);
    if (const auto manager = FindService<TPluginManager>()) {
        manager->CreateActions(*this, *m_grid);
        CreateMenusAndBars();
        m_panels = new TPanelDocks(*this);
        // Needs m_panels. It comes before the stored layout, which may then put its own widths
        // over these.
        ScaleControls();
        if (!LoadDockLayout(*this))
            ScaleControls(); // widths that were kept are for texts of another size
        // After the layout, which may have put another panel in front.
        m_panels->RaiseLastTool();
    }
    if (const auto scope = FindService<IScopeService>())
        scope->SetScope(ViewScope::Series);
    m_subscriptions.push_back(ColorFontConfig().Attach(this));
    m_subscriptions.push_back(Config<TScoutConfig>().Attach(this));
    m_subscriptions.push_back(MeasureobjectsConfig().Attach(this));
    m_subscriptions.push_back(GUIConfig().Attach(this));
    m_subscriptions.push_back(InstitutionConfig().Attach(this));
    if (const auto gui = FindService<IGUIManager>())
        m_subscriptions.push_back(gui->AddObserver(this));
    TMammographyHelper::Of(*this); // makes the helper, which follows what comes into the areas
    if (const auto container = FindService<IDataContainer2>())
        m_subscriptions.push_back(container->AddEventSink(this));
}

// Panels go while the window is whole: one may wait for its thread, and serves calls that look into windows.
TViewerWindow::~TViewerWindow()
{
    // FindPanel answers null from here on, while the docks go one after the other. The TPanelDocks
    // object itself is a child of the window and goes later with it.
    m_panels = nullptr;
    qDeleteAll(findChildren<QDockWidget*>(Qt::FindDirectChildrenOnly));
}

void TViewerWindow::CreateMenusAndBars()
{
    FillMenuBar(*menuBar(), *this);
    m_popupMenu = new QMenu(this);
    for (const CommandPlace& place : CommandBars()) {
        const bool isMenu = place.name == kPopupMenu;
        QWidget* const parent = isMenu ? static_cast<QWidget*>(m_popupMenu) : this;
        auto* bar = new TCommandBar(*this, QLatin1String(place.name), Text(place.title), parent);
        bar->SetCommands(CommandsOf(place));
        bar->saved = bar->GetCommands();
        m_bars.push_back(bar);
        if (!isMenu) {
            addToolBar(bar);
            continue;
        }
        bar->hide(); // it stands for the popup menu: only edited and kept like the other bars
        // Filled afresh at each opening, so that changes to the bar show at once.
        connect(m_popupMenu, &QMenu::aboutToShow, this,
            [this, bar] { FillPopupMenu(*m_popupMenu, *this, bar->GetCommands()); });
    }
    LoadBarLayout(m_bars);
}

TViewerWindow::ControlSize TViewerWindow::ConfiguredSize()
{
    return {GUIConfig().ScalingFactor, GUIConfig().UseLargeIcons};
}

// Icons and texts as large as the user wants them.
void TViewerWindow::ScaleControls()
{
    constexpr int kIconSize = 24;
    constexpr int kPanelWidth = 212;
    constexpr double kWidestPanel = 0.19; // of the screen: the images need the rest
    m_controlSize = ConfiguredSize();
    const int icon = m_controlSize.hasLargeIcons ? 2 * kIconSize : kIconSize;
    const double scale = m_controlSize.percent / 100.0;
    // At 120 dpi this is 1.25: an icon of 24 becomes 30 pixels, a large one 60.
    const double dots = logicalDpiX() / 96.0; // texts are in points, the rest must follow them
    setIconSize(QSize(icon, icon) * dots);
    ApplyFont();
    // With 150 % at 96 dpi a panel gets 1.5 * 212 = 318 pixels. On a screen 1920 wide the limit is
    // about 365, which 200 % (424) would exceed.
    m_panels->SetWidth(
        qRound(std::min(scale * dots * kPanelWidth, kWidestPanel * screen()->availableGeometry().width())));
}

void TViewerWindow::SetEditing(bool editing)
{
    if (editing == IsEditing())
        return;
    if (editing)
        LoadBarLayout(m_bars); // another program may have changed them
    for (TCommandBar* bar : m_bars)
        bar->SetEditing(editing);
    m_panels->SetEditing(editing);
    if (editing) {
        m_customizeDialog = new TCustomizeDialog(*menuBar(), m_bars, this);
        m_customizeDialog->setAttribute(Qt::WA_DeleteOnClose);
        connect(
            m_customizeDialog, &QDialog::finished, this, [this] { Guarded([this] { SetEditing(false); }); });
        m_customizeDialog->show();
        return;
    }
    // The pointer is emptied before close(), which can emit finished and so call SetEditing(false)
    // again.
    std::exchange(m_customizeDialog, nullptr)->close();
    // A No stores nothing, but this window keeps its bars as edited.
    if (AskYesNo(QStringLiteral("Save Layout for \"Administrator\"?"), Answer::Yes)) {
        SaveBarLayout(m_bars);
        SaveDockLayout(*this);
        // The other windows take over what was just stored. Those being edited are left out, or
        // their unsaved changes would be lost.
        const auto windows = GetViewerWindows();
        for (int i = 0; i < windows->GetCount(); ++i)
            if (const auto* other = dynamic_cast<TViewerWindow*>(windows->GetWindow(i));
                other && !other->IsEditing())
                LoadBarLayout(other->m_bars);
    }
}

QAction* TViewerWindow::FindAction(std::string_view command) const
{
    const auto manager = FindService<TPluginManager>();
    return manager ? manager->FindAction(*this, command) : nullptr;
}

QDockWidget* TViewerWindow::FindPanel(std::string_view panel) const
{
    // Null without a plugin manager and while the window is destroyed.
    return m_panels ? m_panels->Find(panel) : nullptr;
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
    // The label becomes a child of whichever is visible, as the full screen would cover one in the
    // grid.
    m_statusText->ShowText(m_fullScreen->isVisible() ? *m_fullScreen : static_cast<QWidget&>(*m_grid), text);
}

void TViewerWindow::SwitchFullScreen(TViewPort& viewPort)
{
    if (m_fullScreen->isVisible())
        m_fullScreen->hide();
    else
        m_fullScreen->ShowViewPort(viewPort);
}

void TViewerWindow::Show()
{
    if (isVisible())
        return;
    setGeometry(screen()->availableGeometry()); // also where no window manager makes it large
    showMaximized();
    // Some window managers leave panels behind this window that were there before it.
    for (QDockWidget* panel : findChildren<QDockWidget*>(Qt::FindDirectChildrenOnly))
        if (panel->isFloating() && panel->isVisible()) {
            panel->hide();
            panel->show();
        }
}

void TViewerWindow::BringToFront()
{
    m_fullScreen->hide(); // an image on the full screen would lie behind, out of reach of the keys
    if (const auto lists = FindService<IPatientLists>())
        lists->GiveWay(*this);
    // Takes away only the minimised state; a maximised window stays so.
    setWindowState(windowState() & ~Qt::WindowMinimized);
    raise();
    activateWindow();
}

// The last thing that a program does: images that aren't stored would go with it.
bool TViewerWindow::MayClose()
{
    bool mayClose = false; // also when asking fails
    Guarded([&] {
        if (TOpenReport::GetCount() > 0) {
            ShowMessage(Text(text::ReportInPreparation));
            return;
        }
        // Each return leaves mayClose false, and the first No ends the questions.
        const auto lists = m_onClose ? FindService<IPatientLists>() : nullptr;
        if (lists && !lists->MayEnd())
            return;
        if (m_onClose)
            for (const auto& work : TPluginServices::Instance().All<IUnfinishedWork>())
                if (!work->MayEnd())
                    return;
        const auto container = m_onClose ? FindService<IDataContainer2>() : nullptr;
        // Without a container there are no images to ask about. Otherwise all instances are put
        // before MayGo, not just those shown here.
        mayClose = !container
            || MayGo([&] { return container->SelectInstances([](const TInstance&) { return true; }); }, this);
    });
    return mayClose;
}

void TViewerWindow::closeEvent(QCloseEvent* event)
{
    // Comes before the questions, so labels are ended also when the window then stays open.
    TLabelEditor::EndAll();
    event->setAccepted(MayClose());
    if (!event->isAccepted())
        return;
    m_fullScreen->hide();
    // SetEditing(false) comes first, as it may ask about the layout and takes the title bars off
    // docked panels. A block of its own, so that a failure here doesn't keep the areas from being
    // emptied.
    if (FindService<TPluginManager>())
        Guarded([this] {
            SetEditing(false);
            SaveDockLayout(*this);
        });
    Guarded([this] {
        LeaveFormerRequests(m_tag);
        m_grid->ClearAll();
        const auto gui = GetGUIManager();
        // The active view port may lie in this window, which is about to be deleted; it must be
        // let go before.
        if (const ISeriesArea* active = gui->GetActiveSeriesArea();
            active && active->GetSeriesGrid() == m_grid)
            gui->SetActiveViewPort(nullptr);
        if (m_onClose)
            m_onClose(*this);
    });
    if (const auto windows = FindService<IViewerWindows>())
        windows->RemoveWindow(*this);
}

void TViewerWindow::changeEvent(QEvent* event)
{
    QMainWindow::changeEvent(event);
    // The event also comes when the window loses activation; only gaining it counts.
    if (event->type() != QEvent::ActivationChange || !isActiveWindow())
        return;
    Guarded([this] {
        m_fullScreen->hide(); // the image on the full screen would be missing in this window
        TakeActive();
    });
}

void TViewerWindow::ActiveViewPortChanged(IViewPort*, IViewPort* newViewPort)
{
    const ISeriesArea* area = newViewPort ? newViewPort->GetSeriesArea() : nullptr;
    // A view port in another window must not touch m_lastActive.
    if (!area || area->GetSeriesGrid() != m_grid)
        return;
    m_lastActive = dynamic_cast<TViewPort*>(newViewPort);
    TLayoutManager::Of(*this).CheckPatient();
}

void TViewerWindow::TakeActive()
{
    const auto gui = FindService<IGUIManager>();
    const ISeriesArea* active = gui ? gui->GetActiveSeriesArea() : nullptr;
    // An active area in this grid stays as it is, so that the user's choice isn't overruled.
    if (!gui || (active && active->GetSeriesGrid() == m_grid))
        return;
    // The remembered view port counts only while it belongs to a series area; else the first tile
    // of the first area is taken.
    const bool isStillThere = m_lastActive && m_lastActive->GetSeriesArea();
    gui->SetActiveViewPort(isStillThere ? m_lastActive : m_grid->GetSeriesArea(0)->GetViewPort(0));
}

bool TViewerWindow::focusNextPrevChild(bool next)
{
    // Tab goes on as usual in panels and bars, and also when nothing has the focus.
    if (!m_grid->isAncestorOf(focusWidget()))
        return QMainWindow::focusNextPrevChild(next);
    Guarded([&] { m_grid->FocusNextSeriesArea(next); });
    // True tells Qt that the key is used up, so it doesn't move the focus once more.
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

void TViewerWindow::ShowErrors()
{
    m_errors->Refresh();
}

// Frames, annotations and scout lines look different now.
void TViewerWindow::ConfigurationChanged(TConfigBase& sender, const QString&)
{
    if (&sender == &GUIConfig()) {
        // Other settings come here too. Scaling at each of them would undo the panel widths that
        // the user has dragged.
        if (m_panels && ConfiguredSize() != m_controlSize)
            ScaleControls();
        return;
    }
    if (&sender == &InstitutionConfig())
        return setWindowTitle(Caption());
    // Buffers first, or the view ports could be drawn again from the old ones.
    ResetAllViewBuffers();
    InvalidateAllViewPorts();
}

void TViewerWindow::PatientRequested(const std::shared_ptr<TPatient>& patient)
{
    const auto windows = FindService<IViewerWindows>();
    if (!windows || windows->GetLoadingWindow() != this)
        return;
    TakeActive(); // a series without a free place comes to the active area
    if (GUIConfig().MixPatientMode)
        return;
    // Empty areas don't count: a grid without series, or with this patient alone, keeps its
    // layout.
    const bool showsOthers = std::ranges::any_of(m_grid->GetAreas(), [&](const TSeriesArea* area) {
        const auto series = area->GetConnection() ? area->GetConnection()->GetSeries() : nullptr;
        return series && series->GetKeys().patient != patient->GetKey();
    });
    if (showsOthers)
        TLayoutManager::Of(*this).ShowPatient(*patient);
}
