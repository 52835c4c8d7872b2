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

// Many machines know capitals only. Who mixed both cases in a word meant it: "McDonald", "O'Brien".
bool MixesCases(QStringView word)
{
    const auto isCapital = [](QChar c) { return c.toLower() != c; };
    const auto isSmall = [](QChar c) { return c.toUpper() != c; };
    return word.size() > 1 && std::ranges::any_of(word.sliced(1), isCapital)
        && std::ranges::any_of(word, isSmall);
}

// "O'BRIEN" becomes "O'Brien", but "MILLER'S" is one word.
bool IsInitialWithApostrophe(QStringView start)
{
    static const QString kApostrophes = QStringLiteral("'\u2019\u00B4`");
    return start.size() == 2 && start[0].isLetter() && kApostrophes.contains(start[1]);
}

QString CapitalizedWord(QStringView word)
{
    if (MixesCases(word))
        return word.toString();
    QString result;
    for (const QChar character : word)
        result +=
            result.isEmpty() || IsInitialWithApostrophe(result) ? character.toUpper() : character.toLower();
    return result;
}

// Raises the first letter of every word. A point inside ends a word too: "o.brien" becomes "O. Brien".
QString Capitalized(const QString& text)
{
    static const QString kNoBlankBefore = QStringLiteral(" ().0123456789");
    static const QString kWordEnds = QStringLiteral(" (),-/^");
    QString result;
    qsizetype start = 0;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const bool isPointInside =
            text[i] == '.' && i + 1 < text.size() && !kNoBlankBefore.contains(text[i + 1]);
        if (!isPointInside && !kWordEnds.contains(text[i]))
            continue;
        result += CapitalizedWord(QStringView(text).sliced(start, i + 1 - start));
        if (isPointInside)
            result += ' ';
        start = i + 1;
    }
    return result + CapitalizedWord(QStringView(text).sliced(start));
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
