/*
 * Runs the parting of namesakes in a busy thread under a wait cursor, and returns the result once
 * Run() is back. The overload for keys does so for a patient without an ID, and hands other keys
 * back unchanged.
 */
#include "browser/correct/PartNamesakes.h"

#include "browser/tools/BusyThread.h"
#include "database/correct/Corrections.h"
#include "frame/gui/Progress.h"

#include <QElapsedTimer>
#include <QGuiApplication>

namespace {

template <class Whom> auto PartWhileWaiting(const Whom& whom)
{
    constexpr int kLongMs = 500;
    QElapsedTimer timer;
    timer.start();
    std::optional<TProgress> progress;
    TCorrection correction;
    correction.onProgress = [&](int percent) {
        // Appears with the first report after 500 ms: one at 300 ms shows nothing, one at 600 ms
        // does.
        if (!progress && timer.elapsed() > kLongMs)
            progress.emplace();
        if (progress)
            progress->SetPercent(percent);
    };
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const auto done = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    decltype(correction.PartNamesakes(whom)) result{};
    TBusyThread().Run([&] { result = correction.PartNamesakes(whom); });
    return result;
}

}

int PartNamesakes(const TDBPatient& patient)
{
    return PartWhileWaiting(patient);
}

TImageKeys PartNamesakes(const TImageKeys& keys)
{
    const bool isPatientWithoutID =
        LevelOf(keys) == ImageLevel::Patient && keys.GetPatientID().trimmed().isEmpty();
    return isPatientWithoutID ? PartWhileWaiting(keys) : keys;
}
