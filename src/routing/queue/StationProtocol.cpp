#include "routing/queue/StationProtocol.h"

namespace {

// Stations have numbers for an address. A name may stand for any of them, but titles are unique.
bool IsAt(const TServerEntryDB& station, const QString& aeTitle, const QString& host, int port)
{
    const auto address = NormalizeIPv4(host);
    return station.protocol == StationProtocol::Dicom && station.port == port
        && (aeTitle.isEmpty() || aeTitle.compare(station.aeTitle, Qt::CaseInsensitive) == 0)
        && (!address || address == NormalizeIPv4(station.hostname));
}

}

JobProtocol ProtocolOf(const TServerEntryDB& station)
{
    return {.isEmail = station.protocol == StationProtocol::DicomEmail,
        .compression = station.compression,
        .anonymize = station.anonymization};
}

QString HostOf(const TServerEntryDB& station)
{
    return station.protocol == StationProtocol::DicomEmail ? station.email : station.hostname;
}

JobProtocol ProtocolAt(const QString& aeTitle, const QString& host, int port)
{
    JobProtocol protocol;
    for (const TServerEntryDB& station : LoadStations())
        if (!protocol.anonymize && IsAt(station, aeTitle.trimmed(), host, port))
            protocol = ProtocolOf(station);
    return protocol;
}
