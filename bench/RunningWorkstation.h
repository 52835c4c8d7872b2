// A whole workstation without a screen, for bench programs that need one.
#pragma once

#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

// The body of main(): starts the workstation on an empty data folder, lets `prepare` fill it, and measures.
inline int MeasureInWorkstation(
    int argc, char* argv[], void (*prepare)() = [] {})
{
    const QTemporaryDir folder;
    qputenv("KORVU_DATA", folder.path().toUtf8());
    qputenv("XDG_RUNTIME_DIR", folder.path().toUtf8());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    TMainForm mainForm;
    StepList steps = WorkstationSteps(mainForm);
    steps.Start();
    prepare();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
