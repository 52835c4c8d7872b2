#include "foundation/texts/DisplayText.h"

#include <QLocale>
#include <QRegularExpression>

QString DateToDisplayText(QDate date)
{
    static const QRegularExpression shortYear(QStringLiteral("(?<!y)yy(?!y)"));
    const QLocale locale;
    QString format = locale.dateFormat(QLocale::ShortFormat);
    return locale.toString(date, format.replace(shortYear, QStringLiteral("yyyy")));
}

QString TimeToDisplayText(QTime time)
{
    const QLocale locale;
    QString format = locale.timeFormat(QLocale::LongFormat);
    return locale.toString(time, format.remove(u't').trimmed()); // without the time zone
}

QString DicomDateToDisplayText(const QString& dicomDate)
{
    const QString text = dicomDate.trimmed();
    const QDate date = QDate::fromString(text, text.size() == 8 ? u"yyyyMMdd" : u"yyyy.MM.dd");
    return date.isValid() ? DateToDisplayText(date) : text;
}

QString DicomTimeToDisplayText(const QString& dicomTime)
{
    const QString text = dicomTime.trimmed();
    const QTime withColons = QTime::fromString(text.left(8), u"hh:mm:ss");
    const QTime time = withColons.isValid() ? withColons : QTime::fromString(text.left(6), u"hhmmss");
    return time.isValid() ? TimeToDisplayText(time) : text;
}

QString NumberToDisplayText(double number)
{
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    return locale.toString(number == 0 ? 0 : number, 'f', QLocale::FloatingPointShortest); // never "-0"
}

QString ValueInWindowText(double value, double windowWidth)
{
    const double wanted = windowWidth > 0 ? std::ceil(2 - std::log10(windowWidth)) : 0;
    const double steps = std::pow(10, std::clamp(wanted, 0.0, 6.0));
    return NumberToDisplayText(std::round(value * steps) / steps);
}
