/*
 * Turns identifying texts into numbers by handing each text, with the form in which it is
 * compared, to the numbering of its kind. Missing texts get -1 without being entered.
 */
#include "foundation/identity/IDService.h"

namespace {

constexpr int kUnknown = -1;

int NumberOf(Numbering<QString>& uids, const std::optional<QString>& uid)
{
    if (!uid)
        return kUnknown;
    // The trimmed text is kept as the value, while its lower-case form is what is compared.
    const QString text = uid->trimmed();
    return uids.NumberOf(text, text.toLower());
}

}

int TIDService::GetPatientKey(const std::optional<PatientIdentity>& patient, int namesake)
{
    if (!patient)
        return kUnknown;
    const PatientIdentity known = {patient->id.trimmed(), patient->name.trimmed()};
    // No ID begins with this character.
    const QString id = namesake > 0 ? QChar(QChar::Null) + QString::number(namesake) : known.id;
    // Only the name is lowered, so "ab1" and "AB1" are different IDs. For a namesake the number
    // replaces the ID in the comparison, but the stored identity keeps the ID as given.
    return m_patients.NumberOf(known, {id, known.name.toLower()});
}

int TIDService::GetStudyKey(const std::optional<QString>& studyInstanceUID)
{
    return NumberOf(m_studies, studyInstanceUID);
}

int TIDService::GetSeriesKey(const std::optional<QString>& seriesInstanceUID)
{
    return NumberOf(m_series, seriesInstanceUID);
}

QString TIDService::FindSeriesUID(const QString& baseUID) const
{
    return m_series.FindLast(
        [&](const QString& key) { return StripSeriesUIDSuffix(key) == baseUID; }, baseUID);
}

int TIDService::GetInstanceKey(const std::optional<QString>& sopInstanceUID)
{
    return NumberOf(m_instances, sopInstanceUID);
}

TIDService& GetIDService()
{
    // Made at the first call, which the language guarantees to happen once even with several
    // threads.
    static TIDService service;
    return service;
}

QString StripSeriesUIDSuffix(const QString& seriesKey)
{
    QString uid = seriesKey;
    // Each mark cuts what the one before has left: "1.2.3~L4#2" becomes "1.2.3~L4" and then
    // "1.2.3".
    for (const QLatin1String mark : {QLatin1String("#"), QLatin1String("~"), QLatin1String("SPLIT")})
        if (const qsizetype position = uid.indexOf(mark, 0, Qt::CaseInsensitive); position >= 0)
            uid.truncate(position);
    return uid;
}
