/*
 * Takes the text of a destination apart and puts it together again; a text that yields a station
 * name parses to an empty address.
 */
#include "routing/rules/DicomAddress.h"

QString ExtractStationName(const QString& text)
{
    const QString trimmed = text.trimmed();
    return trimmed.contains(QLatin1String("//")) ? trimmed.mid(2, 99) : QString();
}

QString MakeStationReference(const QString& name)
{
    return ExtractStationName(name).isEmpty() ? QStringLiteral("//") + name.trimmed() : QString();
}

DicomAddress ParseDicomAddress(const QString& text)
{
    DicomAddress address;
    QString rest = text.trimmed();
    if (!ExtractStationName(rest).isEmpty())
        return address;
    if (const qsizetype at = rest.indexOf(u'@'); at >= 0) {
        address.aeTitle = rest.left(at);
        rest = rest.sliced(at + 1);
    }
    if (const qsizetype colon = rest.indexOf(u':'); colon >= 0) {
        address.host = rest.left(colon);
        address.port = rest.sliced(colon + 1).toInt();
        return address;
    }
    // Without a colon, a number is the port and anything else the host: "TITLE@104" gives port
    // 104, "TITLE@lab" gives host "lab".
    bool isPort = false;
    const int port = rest.toInt(&isPort);
    if (isPort)
        address.port = port;
    else
        address.host = rest;
    return address;
}

// Port 0 means none. A lone port 104 becomes ":104", which parses back to the same address.
QString FormatDicomAddress(const DicomAddress& address)
{
    return (address.aeTitle.isEmpty() ? QString() : address.aeTitle + u'@') + address.host
        + (address.port == 0 ? QString() : u':' + QString::number(address.port));
}
