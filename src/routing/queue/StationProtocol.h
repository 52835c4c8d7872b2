// How images go to a station unless the user chooses otherwise.
#pragma once

#include "database/records/Stations.h"
#include "routing/queue/SendJob.h"

JobProtocol ProtocolOf(const TServerEntryDB& station);
// What jobs have for a host: the address by which the station gets its images.
QString HostOf(const TServerEntryDB& station);

// The compression that the job's station has now; nothing when there is no such station any more.
std::optional<int> CompressionNow(const TSendJob& job);
// A text that only changes when the user changes how images go to the job's station.
QString SettingsNow(const TSendJob& job);

// The settings of a station also hold for who only names its address. An empty title stands for any. Where no
// station has the title, patients stay anonymous if they do for another one at that address.
JobProtocol ProtocolAt(const QString& aeTitle, const QString& host, int port);
