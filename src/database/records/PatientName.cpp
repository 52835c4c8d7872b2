/*
 * Joins the parts of a name with "^" and takes them apart again. The three getters share PartOf,
 * which counts only parts that have a text, so in "Doe^^M" the "M" is the second part.
 */
#include "database/records/PatientName.h"

#include <QStringList>

namespace {

bool EndsPart(QChar character)
{
    return QLatin1String("^,\r\n").contains(character);
}

// The text in quotes at the start of a part is one, whatever it holds. The apostrophe of "O'Neil" is no
// quote.
qsizetype EndOfQuote(const QString& name, qsizetype start)
{
    const QChar quote = name.at(start);
    return quote == u'"' || quote == u'\'' ? name.indexOf(quote, start + 1) : -1;
}

// Collects all parts, then answers the one asked for, or an empty text when there are fewer. The
// name "Doe, Jr"^John, with its quotes, has two parts: the comma inside the quotes ends nothing,
// and the quotes stay in the result.
QString PartOf(const QString& name, int index)
{
    QStringList parts;
    QString part;
    const auto endPart = [&parts, &part] {
        if (!part.trimmed().isEmpty())
            parts << part.trimmed();
        part.clear();
    };
    for (qsizetype i = 0; i < name.size(); ++i) {
        // A quote counts only while the part has no text yet. One that is never closed gives -1
        // and is taken as an ordinary character.
        const qsizetype quoteEnd = part.trimmed().isEmpty() ? EndOfQuote(name, i) : -1;
        if (quoteEnd > i) {
            part += name.sliced(i, quoteEnd - i + 1);
            i = quoteEnd;
        } else if (EndsPart(name.at(i))) {
            endPart();
        } else {
            part += name.at(i);
        }
    }
    // No separator follows the last part.
    endPart();
    return parts.value(index);
}

}

QString TPatientName::Compose(const QString& family, const QString& given, const QString& middle,
    const QString& prefix, const QString& suffix)
{
    QStringList parts;
    for (const QString& part : {family, given, middle, prefix, suffix})
        if (!part.trimmed().isEmpty())
            parts << part.trimmed();
    return parts.join(u'^');
}

QString TPatientName::GetFamilyName(const QString& name)
{
    return PartOf(name, 0);
}

QString TPatientName::GetGivenName(const QString& name)
{
    return PartOf(name, 1);
}

QString TPatientName::GetNamePrefix(const QString& name)
{
    return PartOf(name, 3);
}
