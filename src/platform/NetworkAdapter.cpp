/*
 * Reads the hardware addresses of the Ethernet adapters and converts them between bytes and text.
 * Every lookup asks the system afresh through one helper, so an adapter that comes or goes shows
 * at the next call. The owner texts add the machine's own number behind the addresses.
 */
#include "platform/NetworkAdapter.h"

#include "platform/Exception.h"

#include <QNetworkInterface>
#include <QSysInfo>

#include <algorithm>
#include <vector>

namespace {

std::vector<TMACAddress> EthernetAddresses()
{
    QList<QNetworkInterface> adapters = QNetworkInterface::allInterfaces();
    // An index given to GetMACAddress counts in this order, so it must not depend on how the list
    // was delivered.
    std::ranges::sort(adapters, {}, &QNetworkInterface::index);
    std::vector<TMACAddress> addresses;
    // Six pairs of digits and five separators make 17 characters; hardware addresses of other
    // lengths don't fit TMACAddress.
    for (const QNetworkInterface& adapter : std::as_const(adapters))
        if (adapter.type() == QNetworkInterface::Ethernet && adapter.hardwareAddress().size() == 17)
            addresses.push_back(StrToMACAddress(adapter.hardwareAddress()));
    return addresses;
}

}

std::optional<TMACAddress> GetMACAddress(int index)
{
    const std::vector<TMACAddress> addresses = EthernetAddresses();
    // A negative index turns into a huge unsigned number and fails the same bounds test.
    const auto position = static_cast<std::size_t>(index);
    return position < addresses.size() ? std::optional(addresses[position]) : std::nullopt;
}

bool HasMACAddress(const TMACAddress& address)
{
    const std::vector<TMACAddress> addresses = EthernetAddresses();
    return std::ranges::find(addresses, address) != addresses.end();
}

QString MACAddressToText(const TMACAddress& address)
{
    const QByteArray bytes(reinterpret_cast<const char*>(address.data()), address.size());
    return QString::fromLatin1(bytes.toHex('-').toUpper());
}

QString GetMACAddressText()
{
    const std::optional<TMACAddress> address = GetMACAddress();
    return address ? MACAddressToText(*address) : QString();
}

QStringList GetOwnerTexts()
{
    QStringList texts;
    for (const TMACAddress& address : EthernetAddresses())
        texts << MACAddressToText(address);
    // The machine's number must stay last: MachineLockFile takes it from there.
    return texts << QString::fromLatin1(QSysInfo::machineUniqueId().left(32));
}

TMACAddress StrToMACAddress(const QString& text)
{
    const QStringView plain = QStringView(text).trimmed();
    // Past the end of the text the character is null, which is no digit, so a short text raises
    // too.
    const auto digit = [&](qsizetype position) {
        const QChar character = position < plain.size() ? plain[position] : QChar();
        const int value = QStringLiteral("0123456789ABCDEF").indexOf(character, 0, Qt::CaseInsensitive);
        if (value < 0)
            throw EConvertError(QStringLiteral("Failed to convert from string to TMACAddress"));
        return value;
    };
    TMACAddress address;
    // Each byte takes three places: in "00-1A", byte 1 reads places 3 and 4, giving 1 * 16 + 10 =
    // 26.
    for (std::size_t i = 0; i < address.size(); ++i)
        address[i] = static_cast<std::uint8_t>(digit(3 * i) * 16 + digit(3 * i + 1));
    return address;
}
