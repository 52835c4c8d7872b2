#include "foundation/identity/IDService.h"

namespace {

constexpr int kUnknown = -1;

int NumberOf(Numbering<QString>& uids, const QString& uid)
{
    if (uid.isNull())
        return kUnknown;
    const QString text = uid.trimmed();
    return uids.NumberOf(text, text.toLower());
}

}

int TIDService::GetPatientKey(const QString& patientID, const QString& patientName)
{
    if (patientID.isNull() && patientName.isNull())
        return kUnknown;
    const PatientIdentity patient = {patientID.trimmed(), patientName.trimmed()};
    return m_patients.NumberOf(patient, {patient.id.toLower(), patient.name.toLower()});
}

int TIDService::GetStudyKey(const QString& studyInstanceUID)
{
    return NumberOf(m_studies, studyInstanceUID);
}

int TIDService::GetSeriesKey(const QString& seriesInstanceUID)
{
    return NumberOf(m_series, seriesInstanceUID);
}

QString TIDService::FindSeriesUID(const QString& baseUID) const
{
    return m_series.FindLast(
        [&](const QString& key) { return StripSeriesUIDSuffix(key) == baseUID; }, baseUID);
}

int TIDService::GetInstanceKey(const QString& sopInstanceUID)
{
    return NumberOf(m_instances, sopInstanceUID);
}

TIDService& GetIDService()
{
    static TIDService service;
    return service;
}

QString StripSeriesUIDSuffix(const QString& seriesKey)
{
    QString uid = seriesKey;
    for (const QLatin1String mark : {QLatin1String("#"), QLatin1String("~"), QLatin1String("SPLIT")})
        if (const qsizetype position = uid.indexOf(mark, 0, Qt::CaseInsensitive); position >= 0)
            uid.truncate(position);
    return uid;
}
