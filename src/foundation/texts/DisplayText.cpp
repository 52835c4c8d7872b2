/*
 * Formats dates, times and numbers by the default locale, and reads the DICOM forms of dates and
 * times. What can't be read becomes an invalid QDate or QTime, which the DICOM display functions
 * answer with the trimmed input. Counts and tool tips are built here too, and long lists are cut
 * to message length.
 */
#include "foundation/texts/DisplayText.h"

#include "foundation/texts/Texts.h"

#include <QLocale>
#include <QRegularExpression>

QString DisplayDateFormat()
{
    // Matches exactly two y, so "dd.MM.yy" becomes "dd.MM.yyyy" and a format that has four stays
    // as it is.
    static const QRegularExpression shortYear(QStringLiteral("(?<!y)yy(?!y)"));
    QString format = QLocale().dateFormat(QLocale::ShortFormat);
    return format.replace(shortYear, QStringLiteral("yyyy"));
}

QString DateToDisplayText(QDate date)
{
    return QLocale().toString(date, DisplayDateFormat());
}

QString TimeToDisplayText(QTime time)
{
    const QLocale locale;
    QString format = locale.timeFormat(QLocale::LongFormat);
    return locale.toString(time, format.remove(u't').trimmed()); // without the time zone
}

QDate DateOfDicomText(const QString& dicomDate)
{
    const QStringView text = QStringView(dicomDate).trimmed();
    const auto parse = [&](int year, int month, int day) {
        // toInt gives 0 for what is no number: such a year is refused here, such a month or day by
        // QDate.
        const int number = text.mid(year, 4).toInt();
        return number > 0 ? QDate(number, text.mid(month, 2).toInt(), text.mid(day, 2).toInt()) : QDate();
    };
    if (text.size() == 8)
        return parse(0, 4, 6);
    if (text.size() != 10)
        return {};
    // Ten characters with the year in front, as "2024.01.31" or "2024/01/31"; the last line takes
    // "31.01.2024".
    if (text[4] == text[7] && (text[4] == u'/' || text[4] == u'.'))
        return parse(0, 5, 8);
    return text[2] == u'.' && text[5] == u'.' ? parse(6, 3, 0) : QDate();
}

QTime TimeOfDicomText(const QString& dicomTime)
{
    const QStringView text = QStringView(dicomTime).trimmed();
    if (text.size() < 6)
        return {};
    // The distance between the parts: "101530" is read at 0, 2 and 4, "10:15:30" at 0, 3 and 6.
    // Anything after the seconds is ignored.
    const int step = text.size() > 7 && text[2] == u':' && text[5] == u':' ? 3 : 2;
    bool isRead[3];
    const QTime time(text.left(2).toInt(&isRead[0]), text.mid(step, 2).toInt(&isRead[1]),
        text.mid(2 * step, 2).toInt(&isRead[2]));
    // A failed part reads as 0, which is a valid hour, minute or second; without the flags
    // "10xx30" would pass as 10:00:30.
    return isRead[0] && isRead[1] && isRead[2] ? time : QTime();
}

QString DicomDateToDisplayText(const QString& dicomDate)
{
    const QDate date = DateOfDicomText(dicomDate);
    return date.isValid() ? DateToDisplayText(date) : dicomDate.trimmed();
}

QString DicomTimeToDisplayText(const QString& dicomTime)
{
    const QTime time = TimeOfDicomText(dicomTime);
    return time.isValid() ? TimeToDisplayText(time) : dicomTime.trimmed();
}

QString NumberToDisplayText(double number)
{
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    return locale.toString(number == 0 ? 0 : number, 'f', QLocale::FloatingPointShortest); // never "-0"
}

QString ValueInWindowText(double value, double windowWidth)
{
    // Width 400 gives ceil(-0.6), so no decimals; width 50 gives ceil(0.3), one decimal; width 5
    // gives ceil(1.3), two. A width of 0 or less means whole numbers, as it has no logarithm.
    const double wanted = windowWidth > 0 ? std::ceil(2 - std::log10(windowWidth)) : 0;
    const double steps = std::pow(10, std::clamp(wanted, 0.0, 6.0));
    return NumberToDisplayText(std::round(value * steps) / steps);
}

QString ImageCountToDisplayText(std::size_t count)
{
    return count == 1 ? Text(text::OneImage) : Text(text::SeveralImages).arg(count);
}

QString ToolTipText(const QString& text)
{
    // The paragraph makes Qt read the text as markup, where the escaped characters show as
    // themselves; pre-wrap keeps the line breaks.
    return text.isEmpty()
        ? QString()
        : QStringLiteral("<p style='white-space:pre-wrap'>%1</p>").arg(text.toHtmlEscaped());
}

QString JoinFirst(const QStringList& lines)
{
    constexpr int kMost = 10;
    if (lines.size() <= kMost)
        return lines.join(u'\n');
    // Of 13 lines, ten stay and the added one names the other 3.
    const QString more =
        Text(text::AndMore).replace(QLatin1String("%d"), QString::number(lines.size() - kMost));
    return (lines.first(kMost) << more).join(u'\n');
}
