#include "viewer/stack/Cine.h"

#include "filters/measurements/MeasurementsFilter.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/services/ServiceAccessors.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/stack/Stack.h"

#include <QApplication>
#include <QLabel>
#include <QMainWindow>
#include <QStatusBar>

namespace {

constexpr int kMeasured = 2000;    // milliseconds over which the rate is measured
constexpr int kShowInterval = 500; // milliseconds between updates of the shown rate
constexpr int kRetryInterval = 4;  // milliseconds, while the next image is being decoded
constexpr int kLongestWait = 1000; // milliseconds, for an image that nobody decodes ahead

// The rate stands in the status bar of every window; empty while nothing plays.
void ShowCineRate(const QString& text)
{
    const QString name = QStringLiteral("CineRate");
    const auto windows = FindService<IViewerWindows>();
    for (int i = 0; windows && i < windows->GetCount(); ++i) {
        auto* window = qobject_cast<QMainWindow*>(windows->GetWindow(i)->GetWidget());
        if (!window)
            continue;
        auto* label = window->statusBar()->findChild<QLabel*>(name);
        if (!label) {
            label = new QLabel(window);
            label->setObjectName(name);
            window->statusBar()->addPermanentWidget(label);
        }
        label->setText(text);
    }
}

}

TCine::TCine(TSeriesArea& area)
    : m_area(area)
{
    m_timer.setTimerType(Qt::PreciseTimer);
    m_timer.setSingleShot(true);
    QObject::connect(&m_timer, &QTimer::timeout, [this] { Guarded([this] { Step(); }); });
}

bool TCine::CanPlay() const
{
    const TStack stack(m_area);
    return stack.GetCount() > 1 && (stack.IsFilm() || m_area.IsSingleTile());
}

void TCine::StartCine()
{
    if (!CanPlay())
        return;
    m_steps.clear();
    m_clock.start();
    m_lastShown = 0;
    m_due = 0;
    SetPlaying(true);
    m_timer.start(0);
}

void TCine::StopCine()
{
    if (!IsPlaying())
        return;
    SetPlaying(false);
    m_timer.stop();
    ShowCineRate({});
}

void TCine::SetPlaying(bool isPlaying)
{
    m_isPlaying = isPlaying;
    if (const auto measurements = FindFilter<TMeasurementsFilter>())
        measurements->SetPlaying(m_area, isPlaying);
    // Later: the area may be going.
    QTimer::singleShot(0, qApp, [] {
        if (const auto commands = FindService<TPluginManager>())
            commands->UpdateActions();
    });
}

void TCine::SetFrameRate(int imagesPerSecond)
{
    m_frameRate = std::clamp(imagesPerSecond, 1, kFastest);
}

int TCine::GetMeasuredFrameRate() const
{
    if (!IsPlaying() || m_steps.size() < 2 || m_steps.back() == m_steps.front())
        return 0;
    const double interval =
        static_cast<double>(m_steps.back() - m_steps.front()) / static_cast<double>(m_steps.size() - 1);
    return std::max(1, RoundHalfEven(1000 / interval));
}

// An image that can't be decoded is ready, too: its fault is told where it is shown.
bool TCine::IsNextReady()
{
    const TStack stack(m_area);
    const StackImage next = stack.GetImage((stack.GetIndex() + 1) % std::max(1, stack.GetCount()));
    return !next.item || next.item->GetAcquisitionStatus(next.frame) != TAcquisitionStatus::acqUnloaded
        || next.item->GetImageBuffer(next.frame);
}

void TCine::Step()
{
    const qint64 now = m_clock.elapsed();
    if (!IsNextReady() && now - (m_steps.empty() ? 0 : m_steps.back()) < kLongestWait)
        return m_timer.start(kRetryInterval);
    // A late step doesn't make the next ones late, nor are lost ones made up for.
    m_due = std::max(m_due + 1000.0 / m_frameRate, static_cast<double>(now));
    m_timer.start(static_cast<int>(m_due) - static_cast<int>(now));
    m_area.MoveThroughStack(1, true);
    m_steps.push_back(now);
    while (now - m_steps.front() > kMeasured)
        m_steps.pop_front();

    if (now - m_lastShown >= kShowInterval) {
        m_lastShown = now;
        ShowCineRate(Text(text::ImagesPerSecond) + QStringLiteral(": %1").arg(GetMeasuredFrameRate()));
    }
}
