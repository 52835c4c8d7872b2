/*
 * Reads what the examination program has left with an image, a text laid out like an INI file, and
 * moves that text to and from the image's row in the database. Parsing needs only the text, and
 * the two database functions carry it without looking into it.
 */
#include "browser/examination/Diagnosis.h"

#include "browser/BrowserTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "foundation/ini/IniFile.h"
#include "foundation/texts/Texts.h"

namespace {

constexpr int kMostFindings = 100;

const QString kExamination = QStringLiteral("Ankaufsuntersuchung");
const QString kFindings = QStringLiteral("Befundzeilen");

TIniFile ReadLines(const QString& text)
{
    // The byte order mark in front declares the bytes behind it as UTF-8, which is what toUtf8
    // makes.
    return TIniFile("\xEF\xBB\xBF" + text.toUtf8());
}

}

bool IsDiagnosis(const QString& text)
{
    const TIniFile file = ReadLines(text);
    return file.HasSection(kExamination) || file.HasSection(kFindings);
}

AkuDiagnosis ParseDiagnosis(const QString& text)
{
    const TIniFile file = ReadLines(text);
    const auto value = [&](const char* key) {
        return file.Value(kExamination, QLatin1String(key)).value_or(QString()).trimmed();
    };
    AkuDiagnosis diagnosis{
        .limb = value("Gliedmasse"), .projection = value("Projektion"), .grade = value("Klasse")};
    // The keys are the numbers 1 to 100. A gap or a blank line is passed over and doesn't end the
    // search.
    for (int i = 1; i <= kMostFindings; ++i)
        if (const auto line = file.Value(kFindings, QString::number(i)); line && !line->trimmed().isEmpty())
            diagnosis.findings << line->trimmed();
    return diagnosis;
}

int ClassRank(const QString& grade)
{
    static const QStringList kGrades{"I", "I-II", "II", "II-III", "III", "III-IV", "IV"};
    // "II - III" loses its spaces and is found at index 3, so its rank is 4. An unknown text has
    // index -1, which gives 0.
    return int(kGrades.indexOf(QString(grade).remove(u' '))) + 1;
}

QString ReadDiagnosis(const ShownImage& image)
{
    TSqlQuery query(GetConnection(image.databaseFile),
        QStringLiteral("SELECT diagnosis FROM dicinstance WHERE id = :id"));
    return query.Bind("id", image.id).ExecFirst() ? query.GetText(0) : QString();
}

void StoreDiagnosis(const ShownImage& image, const QString& text)
{
    TSqlQuery query(GetConnection(image.databaseFile),
        QStringLiteral("UPDATE dicinstance SET diagnosis = :diagnosis WHERE id = :id"));
    // Exactly one row must have changed; an id that is no longer there changes none.
    if (query.Bind("diagnosis", text).Bind("id", image.id).Exec() != 1)
        throw Exception(Text(text::ImageNotInDatabase));
}
