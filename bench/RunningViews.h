// Views and their filters outside of any window, for bench programs that draw, print or export them.
#pragma once

#include "../tests/support/StandardFilters.h"
#include "data/buffers/BufferAllocator.h"
#include "viewer/views/DicomViewFactory.h"

#include <QApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

// The body of main(): registers what every view needs, and what else `add` does, and measures.
inline int MeasureViews(
    int argc, char* argv[], void (*add)(TPluginServices& services) = [](TPluginServices&) {})
{
    const QTemporaryDir dataFolder;
    qputenv("KORVU_DATA", dataFolder.path().toUtf8());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    TPluginServices& services = TPluginServices::Instance();
    services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
    services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
    RegisterStandardFilters(services);
    add(services);
    services.InitializeAll();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    services.Shutdown();
    return 0;
}
