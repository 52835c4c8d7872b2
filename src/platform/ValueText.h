// Numbers, dates and times as files hold them, whatever the user's locale.
#pragma once

#include <QDateTime>
#include <QString>

#include <optional>

// Years always have four digits, so that no reader has to guess the century.
inline constexpr char16_t kDateFormat[] = u"dd.MM.yyyy";
inline constexpr char16_t kTimeFormat[] = u"hh:mm:ss";
inline constexpr char16_t kDateTimeFormat[] = u"dd.MM.yyyy hh:mm:ss";

// Decimal, or hexadecimal after "$" or "0x"; blanks around it don't matter. Hexadecimal texts give all 32
// bits.
std::optional<int> IntegerFromText(QStringView text);

// The number may have a point or a comma before its decimals, and the digits of any script. Infinite values
// and the like are no numbers.
std::optional<double> FloatFromText(QStringView text);
// The shortest text that reads back as the same number, with a point; whole numbers as such.
QString FloatToText(double value);

std::optional<QDate> DateFromText(QStringView text);
std::optional<QTime> TimeFromText(QStringView text);
std::optional<QDateTime> DateTimeFromText(QStringView text);
