/*
 * Converts between Qt's dates and times and the texts of DICOM. The readers work out where each
 * part begins, allowing for separators, let Number read the digits and have MakeDate and MakeTime
 * refuse impossible values. The loose readers check all characters first and raise on a foreign
 * one. The others merely skip over what they don't read.
 */
#include "foundation/dicom/DicomDateTime.h"

namespace {

// mid stops at the end of the text, so a part of which one digit is left is still read, while an
// empty one raises.
int Number(QStringView text, qsizetype from, qsizetype count)
{
    bool ok = false;
    const int number = text.mid(from, count).toInt(&ok);
    if (!ok)
        throw EConvertError(QStringLiteral("'%1' is no date or time.").arg(text));
    return number;
}

// The same for a part that the text may lack.
int Number(QStringView text, qsizetype from, qsizetype count, int missing)
{
    // A part that is only half there counts as missing: the seconds of "12304" become 0.
    return text.size() < from + count ? missing : Number(text, from, count);
}

// The digits are a fraction, so their number decides the factor: ".5" is 500, ".12" is 120 and
// ".123456" is cut to 123. A point without a digit behind it gives 0.
int Milliseconds(QStringView text, qsizetype point)
{
    if (text.size() < point + 2 || text[point] != u'.')
        return 0;
    const qsizetype digits = std::min<qsizetype>(text.size() - point - 1, 3);
    const int number = Number(text, point + 1, digits);
    return digits == 1 ? number * 100 : digits == 2 ? number * 10 : number;
}

QDate MakeDate(QStringView text, int year, int month, int day)
{
    const QDate date(year, month, day);
    if (!date.isValid())
        throw EConvertError(QStringLiteral("'%1' is no possible date.").arg(text));
    return date;
}

QTime MakeTime(QStringView text, int hour, int minute, int second, int milliseconds = 0)
{
    const QTime time(hour, minute, second, milliseconds);
    if (!time.isValid())
        throw EConvertError(QStringLiteral("'%1' is no possible time.").arg(text));
    return time;
}

// The search starts behind the part that must be there, so a sign further left isn't taken for a
// time zone.
QStringView WithoutTimeZone(QStringView text, qsizetype from)
{
    for (qsizetype i = from; i < text.size(); ++i)
        if (text[i] == u'+' || text[i] == u'-')
            return text.first(i);
    return text;
}

// Digits are always allowed and needn't be listed.
void CheckCharacters(QStringView text, QStringView allowed)
{
    for (const QChar c : text)
        if (!allowed.contains(c) && (c < u'0' || c > u'9'))
            throw Exception(QStringLiteral("Invalid Char '%1' in Dicom DateTime: '%2'").arg(c).arg(text));
}

}

QString DateToDicomDate(const QDate& date)
{
    return date.toString(u"yyyyMMdd");
}

QString TimeToDicomTime(const QTime& time)
{
    return time.toString(u"HHmmss");
}

QString DateTimeToDicomDateTime(const QDateTime& dateTime)
{
    return DateToDicomDate(dateTime.date()) + TimeToDicomTime(dateTime.time());
}

QDate DicomDateToDate(QStringView text)
{
    if (text.isEmpty())
        throw EDicomDateTimeException(QStringLiteral("DicomDate Value To Parse is empty!"));
    // In "2024.01.31" the gap is 1, which puts the month at 5 and the day at 8 and asks for 10
    // characters instead of 8.
    const int gap = text.size() > 4 && text[4] == u'.' ? 1 : 0;
    if (text.size() < 8 + 2 * gap)
        throw EDicomDateTimeException(QStringLiteral("Invalid Date Format!"));
    return MakeDate(text, Number(text, 0, 4), Number(text, 4 + gap, 2), Number(text, 6 + 2 * gap, 2));
}

QTime DicomTimeToTime(QStringView text)
{
    if (text.size() < 4)
        throw EDicomDateTimeException(QStringLiteral("Invalid Time Format!"));
    // In "12:30:45.5" the gap is 1: minutes at 3, seconds at 6, point at 8. The length test above
    // makes the look at the third character possible.
    const int gap = text[2] == u':' ? 1 : 0;
    return MakeTime(text, Number(text, 0, 2), Number(text, 2 + gap, 2, 0), Number(text, 4 + 2 * gap, 2, 0),
        Milliseconds(text, 6 + 2 * gap));
}

QDateTime DicomDateTimeToDateTime(QStringView text)
{
    if (text.size() < 4)
        throw EDicomDateTimeException(QStringLiteral("Invalid DateTime Format!"));
    text = WithoutTimeZone(text, 4);
    // A missing month or day counts as 1 and a missing time as 0, so "2024" is midnight of the 1st
    // of January.
    return {MakeDate(text, Number(text, 0, 4), Number(text, 4, 2, 1), Number(text, 6, 2, 1)),
        MakeTime(text, Number(text, 8, 2, 0), Number(text, 10, 2, 0), Number(text, 12, 2, 0),
            Milliseconds(text, 14))};
}

QDateTime LooseDicomDateTimeToDateTime(QStringView text)
{
    if (text.isEmpty())
        throw EAbort(QStringLiteral("Empty String!"));
    CheckCharacters(text, u"+-.");
    text = WithoutTimeZone(text, 8);
    // Each separator is looked for on its own, so "2024.01.31", "2024.0131" and "20240131" all
    // give the same date. The time follows the day directly, without colons, and its fraction is
    // ignored.
    const qsizetype month = text.size() > 4 && text[4] == u'.' ? 5 : 4;
    const qsizetype day = text.size() > month + 2 && text[month + 2] == u'.' ? month + 3 : month + 2;
    return {MakeDate(text, Number(text, 0, 4), Number(text, month, 2), Number(text, day, 2)),
        MakeTime(
            text, Number(text, day + 2, 2, 0), Number(text, day + 4, 2, 0), Number(text, day + 6, 2, 0))};
}

// The hour is required, so an empty text raises EConvertError; minutes and seconds default to 0.
QTime LooseDicomTimeToTime(QStringView text)
{
    CheckCharacters(text, u".:");
    const qsizetype minute = text.size() > 2 && text[2] == u':' ? 3 : 2;
    const qsizetype second = text.size() > minute + 2 && text[minute + 2] == u':' ? minute + 3 : minute + 2;
    return MakeTime(text, Number(text, 0, 2), Number(text, minute, 2, 0), Number(text, second, 2, 0));
}
