/*
 * Turns what the user searches by into the conditions of a DICOM query. WorkOutDates has to run
 * first where an age group or a span of study dates was chosen, as MakeConditions reads only the
 * plain date fields. MakeConditions makes patterns of names and ranges of dates, and leaves out
 * each text that would match anything.
 */
#include "browser/query/FindSearchOptions.h"

#include "browser/rows/Columns.h"
#include "foundation/dicom/DicomDateTime.h"

#include <QRegularExpression>

namespace {

// "**" finds the same as "*", but not on every node.
QString CollapseStars(QString text)
{
    // One pass isn't enough: "***" first becomes "**", and only the next pass makes it "*".
    while (text.contains(QLatin1String("**")))
        text.replace(QStringLiteral("**"), QStringLiteral("*"));
    return text;
}

// Lists show "ST.JOHN" as "St. John".
QString WithStar(const QString& text)
{
    return text.trimmed().replace(QLatin1String(". "), QLatin1String(".*")) + u'*';
}

bool IsAny(const QString& text)
{
    return std::ranges::all_of(text, [](QChar c) { return c.isSpace() || c == u'*' || c == u'%'; });
}

// Empty when neither name narrows the search. "Roe" and "Jane" give "Roe*Jane*", or "Roe*^Jane*"
// for NodeWithDelimiter; "Jane" alone gives "*Jane*".
QString NamePattern(const QString& lastName, const QString& firstName, SearchTarget target)
{
    const bool hasLast = !IsAny(lastName);
    const bool hasFirst = !IsAny(firstName);
    if (lastName.contains(u',') && !hasFirst) { // "Roe, Jane, Dr.", as lists show the name
        static const QRegularExpression comma(QStringLiteral("\\s*,\\s*"));
        // The part before the first comma has no comma left, so the call isn't repeated. The name
        // above gives "Roe" and "Jane*Dr.", which become "Roe*Jane*Dr.*".
        return NamePattern(lastName.section(comma, 0, 0),
            lastName.section(comma, 1).replace(comma, QStringLiteral("*")), target);
    }
    if (!hasLast && !hasFirst)
        return {};
    if (!hasFirst)
        return WithStar(lastName);
    if (!hasLast)
        return u'*' + WithStar(firstName);
    const QString between = target == SearchTarget::NodeWithDelimiter ? QStringLiteral("^") : QString();
    return WithStar(lastName) + between + WithStar(firstName);
}

QString DateRange(const QDate& from, const QDate& to)
{
    const QString first = DateToDicomDate(from);
    const QString last = DateToDicomDate(to);
    // A single day is written as one date, and two open ends give an empty text, which
    // MakeConditions drops.
    return first == last ? first : first + u'-' + last;
}

}

DateSpan BirthDatesOf(int ageGroup)
{
    const QDate today = QDate::currentDate();
    // The added day keeps the groups from overlapping. On 15 June 2024 group 1 begins at 16 June
    // 2014 and group 2 ends at 15 June 2014, so a child who turns ten that day is in group 2.
    const auto bornAfter = [&](int years) { return today.addYears(-years).addDays(1); };
    switch (ageGroup) {
    case 1:
        return {bornAfter(10), today};
    case 2:
        return {bornAfter(20), today.addYears(-10)};
    case 3:
        return {bornAfter(40), today.addYears(-20)};
    case 4:
        return {{}, today.addYears(-40)};
    default:
        return {};
    }
}

void TFindSearchOptions::WorkOutDates()
{
    // Without a group the dates of birth stay as they were entered; with one they are overwritten.
    if (ageGroup > 0) {
        const DateSpan dates = BirthDatesOf(ageGroup);
        birthDateFrom = dates.first;
        birthDateTo = dates.last;
    }
    if (studyDates) {
        studyDateFrom = studyDates->GetStartDate();
        studyDateTo = studyDates->GetEndDate();
    }
}

TQueryItems MakeConditions(const TFindSearchOptions& options, SearchTarget target)
{
    TQueryItems conditions;
    const auto add = [&](DicomTag tag, const QString& value) {
        const QString text = CollapseStars(value.trimmed());
        if (!IsAny(text))
            conditions.push_back({tag, ColumnVR(tag), text});
    };
    add(tag::PatientName, NamePattern(options.lastName, options.firstName, target));
    add(tag::PatientID, options.patientID);
    add(tag::PatientBirthDate, DateRange(options.birthDateFrom, options.birthDateTo));
    add(tag::PatientSex, options.sex);
    add(tag::StudyDate, DateRange(options.studyDateFrom, options.studyDateTo));
    add(tag::AccessionNumber, options.accessionNumber);
    const QString& physician = options.referringPhysician;
    // With a comma the text is taken for a name as lists show it, and becomes a pattern; otherwise
    // it stays as typed, without an added star.
    add(tag::ReferringPhysicianName,
        physician.contains(u',') ? NamePattern(physician, {}, target) : physician);
    if (!TPatientListConfig::IsAllModalities(options.modality.trimmed()))
        add(tag::ModalitiesInStudy, options.modality);
    if (target == SearchTarget::Database && options.studyState)
        add(tag::StudyState, QString::number(*options.studyState));
    return conditions;
}
