// How long the user waits for a viewer window with all its commands, bars and panels.

#include "frame/services/ServiceAccessors.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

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
    const QTemporaryDir folder;
    qputenv("KORVU_DATA", folder.path().toUtf8());
    qputenv("XDG_RUNTIME_DIR", folder.path().toUtf8());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
