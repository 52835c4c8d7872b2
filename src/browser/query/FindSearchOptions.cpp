#include "browser/query/FindSearchOptions.h"

#include "browser/rows/Columns.h"
#include "foundation/dicom/DicomDateTime.h"

namespace {

// "**" finds the same as "*", but not on every node.
QString CollapseStars(QString text)
{
    while (text.contains(QLatin1String("**")))
        text.replace(QStringLiteral("**"), QStringLiteral("*"));
    return text;
}

QString WithStar(const QString& text)
{
    return text.trimmed() + u'*';
}

bool IsAny(const QString& text)
{
    return std::ranges::all_of(text, [](QChar c) { return c.isSpace() || c == u'*' || c == u'%'; });
}

QString NamePattern(const TFindSearchOptions& options, SearchTarget target)
{
    const bool hasLast = !IsAny(options.lastName);
    const bool hasFirst = !IsAny(options.firstName);
    if (!hasLast && !hasFirst)
        return {};
    if (!hasFirst)
        return WithStar(options.lastName);
    if (!hasLast)
        return u'*' + WithStar(options.firstName);
    const QString between = target == SearchTarget::NodeWithDelimiter ? QStringLiteral("^") : QString();
    return WithStar(options.lastName) + between + WithStar(options.firstName);
}

QString DateRange(const QDate& from, const QDate& to)
{
    const QString first = DateToDicomDate(from);
    const QString last = DateToDicomDate(to);
    return first == last ? first : first + u'-' + last;
}

}

DateSpan BirthDatesOf(int ageGroup)
{
    const QDate today = QDate::currentDate();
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
    add(tag::PatientName, NamePattern(options, target));
    add(tag::PatientID, options.patientID);
    add(tag::PatientBirthDate, DateRange(options.birthDateFrom, options.birthDateTo));
    add(tag::PatientSex, options.sex);
    add(tag::StudyDate, DateRange(options.studyDateFrom, options.studyDateTo));
    add(tag::AccessionNumber, options.accessionNumber);
    add(tag::ReferringPhysicianName, options.referringPhysician);
    if (!TPatientListConfig::IsAllModalities(options.modality.trimmed()))
        add(tag::ModalitiesInStudy, options.modality);
    if (target == SearchTarget::Database && options.studyState > 0)
        add(tag::StudyState, QString::number(options.studyState - 1));
    return conditions;
}
