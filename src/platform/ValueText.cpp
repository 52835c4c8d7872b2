#include "platform/ValueText.h"

#include <QLocale>

#include <cmath>

namespace {

constexpr QChar kArabicPoint = u'\u066B';

template <class T> std::optional<T> IfValid(const T& value)
{
    return value.isValid() ? std::optional<T>(value) : std::nullopt;
}

}

std::optional<int> IntegerFromText(QStringView text)
{
    text = text.trimmed();
    bool ok = false;
    const int marker = text.startsWith(u'$') ? 1 : text.startsWith(u"0x", Qt::CaseInsensitive) ? 2 : 0;
    if (marker == 0) {
        const int value = text.toInt(&ok);
        return ok ? std::optional(value) : std::nullopt;
    }
    const uint bits = text.mid(marker).toUInt(&ok, 16);
    return ok ? std::optional(static_cast<int>(bits)) : std::nullopt;
}

std::optional<double> FloatFromText(QStringView text)
{
    QString plain = text.trimmed().toString();
    for (QChar& character : plain)
        if (character.digitValue() >= 0)
            character = QChar(u'0' + character.digitValue());
        else if (character == u',' || character == kArabicPoint)
            character = u'.';
    bool ok = false;
    const double value = plain.toDouble(&ok);
    return ok && std::isfinite(value) ? std::optional(value) : std::nullopt;
}

QString FloatToText(double value)
{
    constexpr double kExact = 1e15; // whole numbers up to here are written with all their digits
    return std::abs(value) < kExact && value == std::trunc(value)
        ? QString::number(static_cast<qint64>(value))
        : QString::number(value, 'g', QLocale::FloatingPointShortest);
}

std::optional<QDate> DateFromText(QStringView text)
{
    const QString plain = text.trimmed().toString();
    const QDate date = QDate::fromString(plain, QStringLiteral("d.M.yyyy"));
    return IfValid(date.isValid() ? date : QDate::fromString(plain, Qt::ISODate));
}

std::optional<QTime> TimeFromText(QStringView text)
{
    const QString plain = text.trimmed().toString();
    const QTime time = QTime::fromString(plain, QStringLiteral("h:m:s"));
    return IfValid(time.isValid() ? time : QTime::fromString(plain, QStringLiteral("h:m")));
}

std::optional<QDateTime> DateTimeFromText(QStringView text)
{
    text = text.trimmed();
    const qsizetype blank = text.indexOf(u' ');
    const auto date = DateFromText(blank < 0 ? text : text.first(blank));
    const auto time = blank < 0 ? QTime(0, 0) : TimeFromText(text.mid(blank));
    return date && time ? std::optional(QDateTime(*date, *time)) : std::nullopt;
}
