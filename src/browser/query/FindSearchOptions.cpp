#include "browser/query/FindSearchOptions.h"

#include "browser/rows/Columns.h"
#include "foundation/dicom/DicomDateTime.h"
#include "frame/config/viewer/PatientListConfig.h"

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
