#pragma once

#include <QString>

#include <optional>

// "192.168.001.010" is 192.168.1.10: the system would read 010 as 8. Nothing when the text is no such
// address.
std::optional<QString> NormalizeIPv4(const QString& text);

// The name or address of a machine as the user typed it, ready for use.
QString CleanHostName(const QString& text);
