/*
 * Finds the station entry behind a job, or behind an address that was typed in, and turns it into
 * protocol settings. The lookups go through LoadStations at each call, so they tell how the
 * station is set now, not how it was when the job was made. Jobs are matched by kind of protocol
 * and title, while ProtocolAt goes by port and address first and by title second.
 */
#include "routing/queue/StationProtocol.h"

#include <QHostInfo>

namespace {

// Stations have an address of numbers. A host that is given by its name may be any of them: the title, which
// is unique, tells which one.
bool IsAt(const TServerEntryDB& station, const QString& host, int port)
{
    const auto address = NormalizeIPv4(host);
    return station.protocol == StationProtocol::Dicom && station.port == port
        && (!address || address == NormalizeIPv4(station.hostname));
}

// True, too, when the name can't be looked up now.
bool MayBeNameOf(const QString& host, const TServerEntryDB& station)
{
    if (NormalizeIPv4(host))
        return true;
    // This blocks until the lookup ends, which is why ProtocolAt asks it last, after the cheap
    // tests.
    const QList<QHostAddress> addresses = QHostInfo::fromName(host).addresses();
    return addresses.empty()
        || addresses.contains(QHostAddress(NormalizeIPv4(station.hostname).value_or(QString())));
}

std::optional<TServerEntryDB> StationOf(const TSendJob& job)
{
    const StationProtocol protocol =
        job.protocol.isEmail ? StationProtocol::DicomEmail : StationProtocol::Dicom;
    for (const TServerEntryDB& station : LoadStations())
        if (station.protocol == protocol
            && station.aeTitle.trimmed().compare(job.aeTitle.trimmed(), Qt::CaseInsensitive) == 0)
            return station;
    return {};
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

std::optional<int> CompressionNow(const TSendJob& job)
{
    const std::optional<TServerEntryDB> station = StationOf(job);
    return station ? std::optional(station->compression) : std::nullopt;
}

QString SettingsNow(const TSendJob& job)
{
    const std::optional<TServerEntryDB> station = StationOf(job);
    // Never empty while the station exists, as the colon is always there, so a deleted station
    // differs from each setting.
    return station
        ? QStringLiteral("%1:%2 %3").arg(HostOf(*station)).arg(station->port).arg(ProtocolOf(*station).Pack())
        : QString();
}

JobProtocol ProtocolAt(const QString& aeTitle, const QString& host, int port)
{
    const QString title = aeTitle.trimmed();
    JobProtocol protocol;
    JobProtocol ofOtherTitle; // the station may have got another title since
    bool isKnown = false;
    for (const TServerEntryDB& station : LoadStations()) {
        if (!IsAt(station, host, port))
            continue;
        if (title.isEmpty() || title.compare(station.aeTitle.trimmed(), Qt::CaseInsensitive) == 0) {
            isKnown = true;
            // An entry that anonymizes is kept against later ones; otherwise the last match
            // counts.
            if (!protocol.anonymize)
                protocol = ProtocolOf(station);
        } else if (station.anonymization && !ofOtherTitle.anonymize && MayBeNameOf(host, station)) {
            ofOtherTitle = ProtocolOf(station);
        }
    }
    // A station with the right title decides even when it doesn't anonymize and its neighbour
    // does.
    return isKnown ? protocol : ofOtherTitle;
}
