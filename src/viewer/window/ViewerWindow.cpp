#include "viewer/window/ViewerWindow.h"

#include "data/container/PatientTree.h"
#include "foundation/services/Guarded.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/InstitutionConfig.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "frame/startup/Edition.h"
#include "platform/ValueText.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/window/ErrorIndicator.h"

#include <QCloseEvent>
#include <QLabel>
#include <QScreen>
#include <QStatusBar>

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
    ColorFontConfig().Attach(this);
    Config<TScoutConfig>().Attach(this);
    if (const auto container = FindService<IDataContainer2>())
        container->AddEventSink(this);
}

TViewerWindow::~TViewerWindow()
{
    ColorFontConfig().Detach(this);
    Config<TScoutConfig>().Detach(this);
    if (const auto container = FindService<IDataContainer2>())
        container->RemoveEventSink(this);
}

ISeriesGrid& TViewerWindow::GetSeriesGrid()
{
    return *m_grid;
}

void TViewerWindow::ShowStatusValue(std::optional<double> density)
{
    m_density->setText(density ? QStringLiteral("D = %1").arg(FloatToText(*density)) : QString());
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
        if (auto* area = dynamic_cast<TSeriesArea*>(GetGUIManager()->GetFocusedSeriesArea()))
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

void TViewerWindow::RefreshAllViewItems()
{
    std::ranges::for_each(m_grid->GetAreas(), &TSeriesArea::RefreshViewItems);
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
