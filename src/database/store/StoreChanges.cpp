/*
 * Carries news of changed images from any thread to the listeners in the main thread, and merges
 * ImagesChanged calls while one still waits to run.
 */
#include "database/store/StoreChanges.h"

#include "platform/MainThread.h"

#include <atomic>

namespace {

std::atomic<bool> isToldSoon = false;

ObserverList<IStoreListener>& Listeners()
{
    static ObserverList<IStoreListener> listeners;
    return listeners;
}

}

Subscription AddStoreListener(IStoreListener* listener)
{
    return Listeners().Add(listener);
}

void TellImagesChanged()
{
    if (isToldSoon.exchange(true))
        return;
    RunInMainThread([] {
        // Cleared before the listeners run: a change during their work then queues another call
        // instead of going unheard.
        isToldSoon = false;
        Listeners().Notify([](IStoreListener& listener) { listener.ImagesChanged(); });
    });
}

void TellPatientCorrected(const PatientIdentity& former, const QStringList& studies)
{
    // Captured by value, as the caller's arguments may be gone when this runs.
    RunInMainThread([former, studies] {
        Listeners().Notify([&](IStoreListener& listener) { listener.PatientCorrected(former, studies); });
    });
}
