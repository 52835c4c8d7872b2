#include "foundation/identity/PersonName.h"

#include <QStringList>

namespace {

QString WithoutTrailing(QChar character, QString text)
{
    while (text.endsWith(character))
        text.chop(1);
    return text;
}

QString Join(const QString& first, const QString& second)
{
    const QString a = first.trimmed();
    const QString b = second.trimmed();
    if (a.isEmpty())
        return b;
    if (b.isEmpty())
        return WithoutTrailing(',', a);
    return a + (a.endsWith(',') ? " " : ", ") + b;
}

// Raises the first letter of every word. A point inside ends a word too: "o.brien" becomes "O. Brien".
QString Capitalized(const QString& text)
{
    static const QString kNoBlankBefore = QStringLiteral(" ().0123456789");
    static const QString kWordEnds = QStringLiteral(" (),-/^");
    QString result;
    bool wordStarts = true;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar character = text[i];
        result += wordStarts ? character.toUpper() : character.toLower();
        wordStarts = kWordEnds.contains(character);
        if (character == '.' && i + 1 < text.size() && !kNoBlankBefore.contains(text[i + 1])) {
            result += ' ';
            wordStarts = true;
        }
    }
    return result;
}

// A name without given name whose first word is the family name: "ROE JANE".
void PartAtBlank(TDICOMPersonName& name)
{
    const qsizetype blank = name.familyName.indexOf(' ');
    if (blank < 0 || !name.givenName.isEmpty())
        return;
    name.givenName = name.familyName.mid(blank).trimmed();
    name.familyName.truncate(blank);
}

}

void TDICOMPersonName::SetName(const QString& text)
{
    const QStringList parts = text.split('^');
    const auto part = [&](int index) { return parts.value(index).trimmed(); };
    familyName = part(0);
    givenName = part(1);
    middleName = part(2);
    namePrefix = part(3);
    nameSuffix = part(4);
}

QString TDICOMPersonName::GetFullName() const
{
    return QStringList{familyName, givenName, middleName, namePrefix, nameSuffix}.join('^');
}

QString NormalizeDicomPersonName(const QString& text)
{
    if (text.contains('='))
        return WithoutTrailing(',', text.toLower().trimmed());

    TDICOMPersonName name(Capitalized(text));
    PartAtBlank(name);
    QString result;
    for (const QString& part :
        {name.familyName, name.givenName, name.middleName, name.namePrefix, name.nameSuffix})
        result = Join(result, part);
    return result;
}

QString PersonNameToDisplayText(const QString& text)
{
    QStringList spellings;
    for (const QString& spelling : text.split('='))
        spellings << NormalizeDicomPersonName(spelling);
    spellings.removeAll(QString());
    return spellings.join(' ');
}
