#include "foundation/identity/PersonName.h"

#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"

#include <QLocale>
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

bool HasBothCases(QStringView word)
{
    return std::ranges::any_of(word, [](QChar c) { return c.toLower() != c; })
        && std::ranges::any_of(word, [](QChar c) { return c.toUpper() != c; });
}

// "O'BRIEN" becomes "O'Brien", but "MILLER'S" is one word.
bool IsInitialWithApostrophe(QStringView start)
{
    static const QString kApostrophes = QStringLiteral("'\u2019\u00B4`");
    return start.size() == 2 && start[0].isLetter() && kApostrophes.contains(start[1]);
}

// Turkish has an I with a dot and one without, in both cases. Its names are told by their letters. Romanian
// names have the Ş, too: it counts only where Turkish is spoken.
bool IsTurkish(const QString& name)
{
    static const QString kLetters = QStringLiteral("\u0130\u0131\u011E\u011F"); // İ ı Ğ ğ
    const bool isTurkishDesk = QLocale().language() == QLocale::Turkish;
    return std::ranges::any_of(name, [isTurkishDesk](QChar c) {
        return kLetters.contains(c) || (isTurkishDesk && c.toUpper() == u'\u015E');
    });
}

QChar Raised(QChar character, bool isTurkish)
{
    return isTurkish && character == u'i' ? QChar(u'\u0130') : character.toUpper();
}

QChar Lowered(QChar character, bool isTurkish)
{
    if (character == u'\u0130')
        return u'i';
    return isTurkish && character == u'I' ? QChar(u'\u0131') : character.toLower();
}

QString CapitalizedWord(QStringView word, bool isTurkish)
{
    QString result;
    for (const QChar character : word)
        result += result.isEmpty() || IsInitialWithApostrophe(result) ? Raised(character, isTurkish)
                                                                      : Lowered(character, isTurkish);
    return result;
}

// The words of a text, each with the character that ends it. A point inside ends a word and gets a blank:
// "o.brien" becomes "O. Brien".
QStringList WordsOf(const QString& text)
{
    static const QString kNoBlankBefore = QStringLiteral(" ().0123456789");
    static const QString kWordEnds = QStringLiteral(" (),-/");
    QStringList words{QString()};
    for (qsizetype i = 0; i < text.size(); ++i) {
        words.back() += text[i];
        const bool isPointInside =
            text[i] == '.' && i + 1 < text.size() && !kNoBlankBefore.contains(text[i + 1]);
        if (isPointInside)
            words.back() += ' ';
        if (isPointInside || kWordEnds.contains(text[i]))
            words << QString();
    }
    return words;
}

// Raises the first letter of every word, as many machines know capitals only. Who used both cases meant them:
// "McDonald" and "van der Berg" stay.
QString Capitalized(const QString& text, bool isTurkish)
{
    QStringList words = WordsOf(text);
    const bool isWrittenWithCare = std::ranges::any_of(words, HasBothCases);
    for (QString& word : words) {
        const bool isSmall = word == word.toLower();
        if (!HasBothCases(word) && !(isWrittenWithCare && isSmall))
            word = CapitalizedWord(word, isTurkish);
    }
    return words.join(QString());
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

    TDICOMPersonName name(text);
    for (QString* part :
        {&name.familyName, &name.givenName, &name.middleName, &name.namePrefix, &name.nameSuffix})
        *part = Capitalized(*part, IsTurkish(text));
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

QString PatientToDisplayText(const PatientIdentity& patient)
{
    const QString name = PersonNameToDisplayText(patient.name);
    const QString shown = name.isEmpty() ? QStringLiteral("?") : name;
    return patient.id.isEmpty() ? shown : QStringLiteral("%1 (%2)").arg(shown, patient.id);
}

QString PatientToDisplayText(const PatientIdentity& patient, QDate birthDate)
{
    const QString name = PatientToDisplayText(patient);
    if (!patient.id.trimmed().isEmpty())
        return name;
    return birthDate.isValid() ? name + QStringLiteral(" * ") + DateToDisplayText(birthDate)
                               : Text(text::NoDateOfBirth).arg(name);
}
