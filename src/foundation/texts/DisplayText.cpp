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
