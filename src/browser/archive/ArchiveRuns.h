#pragma once

#include "database/archive/OnlineArchive.h"
#include "platform/Worker.h"

#include <QTimer>

// A run with what the user has set. Raises EArchiveException without an active archive.
OnlineArchiveTask MakeOnlineArchiveTask(const ImageDatabase& database);

// Moves old studies of the workstation's own database to the online archive in the hours that the user has
// set for it.
class TNightlyArchive
{
public:
    void Start();
    void Stop(); // waits for the image at hand

private:
    void Check();
    void Run(const std::stop_token& stop) const;

    std::unique_ptr<QTimer> m_timer;
    QDateTime m_lastBegin; // start of the nightly hours in which it ran last
    std::stop_source m_stop;
    std::unique_ptr<TWorker<std::stop_token>> m_worker;
};

// The hours that hold the moment, when there are such: they may go past midnight.
std::optional<QDateTime> FindNightBegin(const QDateTime& now, QTime start, QTime end);
