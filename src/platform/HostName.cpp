/*
 * Checks a dotted address part by part and rebuilds it in plain decimal; text that fails is
 * treated as a host name and only trimmed.
 */
#include "platform/HostName.h"

#include <QStringList>

std::optional<QString> NormalizeIPv4(const QString& text)
{
    QStringList numbers;
    for (const QString& part : text.split(u'.')) {
        bool isNumber = false;
        const int number = part.trimmed().toInt(&isNumber);
        if (!isNumber || number < 0 || number > 255)
            return {};
        // "010" was read in base 10, so it comes back as "10".
        numbers << QString::number(number);
    }
    return numbers.size() == 4 ? std::optional(numbers.join(u'.')) : std::nullopt;
}

QString CleanHostName(const QString& text)
{
    return NormalizeIPv4(text).value_or(text.trimmed());
}
