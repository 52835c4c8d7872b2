// Where a rule sends to: a station of the list ("//Lab 2"), or an address ("TITLE@host:104").
#pragma once

#include <QString>

struct DicomAddress
{
    QString aeTitle;
    QString host;
    int port = 0;

    bool operator==(const DicomAddress&) const = default;
};

// The name of the station; empty for an address.
QString ExtractStationName(const QString& text);
QString MakeStationReference(const QString& name);

// Parts that the text lacks stay empty, and all of them when it names a station.
DicomAddress ParseDicomAddress(const QString& text);
QString FormatDicomAddress(const DicomAddress& address);
