// The hardware addresses by which workstations know each other's jobs.
#pragma once

#include <QStringList>

#include <array>
#include <cstdint>
#include <optional>

using TMACAddress = std::array<std::uint8_t, 6>;

// The address of one of the Ethernet adapters, counted in the system's order; nothing when there are fewer.
std::optional<TMACAddress> GetMACAddress(int index = 0);
bool HasMACAddress(const TMACAddress& address);

// "00-1A-2B-3C-4D-5E"
QString MACAddressToText(const TMACAddress& address);
QString GetMACAddressText(); // of the first adapter; empty without one
// The texts by which a workstation knows its rows in a database that it shares: those of its addresses, then
// the number of its system, as a notebook may have no adapter until it is docked. New rows get the first one.
QStringList GetOwnerTexts();
// Any character may stand between the bytes. Other texts raise EConvertError.
TMACAddress StrToMACAddress(const QString& text);
