/*
 * Passes what the receiver tells to every TArrivals alive at that moment. Objects enter themselves
 * in watches when built and leave it when destroyed, so each knows only what came in between. One
 * mutex guards the list and the fields of all objects; the port stands apart as an atomic.
 */
#include "network/services/Arrivals.h"

#include <atomic>
#include <mutex>
#include <vector>

namespace {

std::atomic<int> openPort = 0;
std::mutex mutex;
std::vector<TArrivals*> watches;

}

TArrivals::TArrivals()
{
    const std::lock_guard lock(mutex);
    watches.push_back(this);
}

TArrivals::~TArrivals()
{
    // Waits for a Tell call that is under way, so that none writes to a destroyed object.
    const std::lock_guard lock(mutex);
    std::erase(watches, this);
}

int TArrivals::GetPort()
{
    return openPort;
}

bool TArrivals::HasCaller() const
{
    const std::lock_guard lock(mutex);
    return m_hasCaller;
}

QSet<QString> TArrivals::GetImages() const
{
    const std::lock_guard lock(mutex);
    return {m_images.keyBegin(), m_images.keyEnd()};
}

int TArrivals::CountImages(const QStringList& studyInstanceUIDs) const
{
    const std::lock_guard lock(mutex);
    // Runs over the values, which are the studies. An image that comes twice has one entry and
    // counts once.
    return static_cast<int>(std::ranges::count_if(m_images, [&](const QString& study) {
        return studyInstanceUIDs.isEmpty() || studyInstanceUIDs.contains(study);
    }));
}

QString TArrivals::GetFault(const QStringList& studyInstanceUIDs) const
{
    const std::lock_guard lock(mutex);
    for (const QString& study : studyInstanceUIDs.isEmpty() ? m_faults.keys() : studyInstanceUIDs)
        if (const auto fault = m_faults.find(study); fault != m_faults.end())
            return *fault;
    // Faults told without a study lie under the empty UID and count for any study.
    return m_faults.value({});
}

bool TArrivals::IsDiskFull() const
{
    const std::lock_guard lock(mutex);
    return m_isDiskFull;
}

void TArrivals::TellPort(int port)
{
    openPort = port;
}

void TArrivals::TellCaller()
{
    const std::lock_guard lock(mutex);
    for (TArrivals* watch : watches)
        watch->m_hasCaller = true;
}

void TArrivals::TellImage(const QString& sopInstanceUID, const QString& studyInstanceUID)
{
    const std::lock_guard lock(mutex);
    for (TArrivals* watch : watches)
        watch->m_images[sopInstanceUID] = studyInstanceUID;
}

void TArrivals::TellFault(const QString& reason, const QString& studyInstanceUID)
{
    const std::lock_guard lock(mutex);
    for (TArrivals* watch : watches)
        watch->m_faults[studyInstanceUID] = reason;
}

void TArrivals::TellDiskFull(const QString& reason)
{
    const std::lock_guard lock(mutex);
    for (TArrivals* watch : watches) {
        // Drops the earlier faults, so that GetFault gives this reason for any study until a later
        // TellFault names one.
        watch->m_faults = {{QString(), reason}};
        watch->m_isDiskFull = true;
    }
}
