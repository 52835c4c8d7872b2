// How long the user waits for a viewer window with all its commands, bars and panels.

#include "RunningWorkstation.h"
#include "frame/services/ServiceAccessors.h"

#include <QApplication>

namespace {

void OpenWindow(benchmark::State& state)
{
    for (auto _ : state) {
        IViewerWindow& window = GetViewerWindows()->CreateViewerWindow();
        window.Show();
        QApplication::processEvents();
        state.PauseTiming();
        window.Close();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        state.ResumeTiming();
    }
}
BENCHMARK(OpenWindow)->UseRealTime()->Unit(benchmark::kMillisecond);

}

int main(int argc, char* argv[])
{
    return MeasureInWorkstation(argc, argv);
}
