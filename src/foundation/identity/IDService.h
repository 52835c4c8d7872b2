// Numbers for the texts that identify patients, studies, series and images, so that trees and queues compare
// numbers.
#pragma once

#include "foundation/identity/Numbering.h"
#include "interfaces/PatientIdentity.h"

#include <optional>

// Keys are valid until the program ends. -1 stands for unknown: it is the key of nothing, whereas an empty
// text is a text like any other. Blanks around a text don't count, nor does its case, but for that of patient
// IDs. May be used from any thread.
class TIDService
{
public:
    // Patients of one name without an ID are numbered: Namesakes.h knows who is who.
    int GetPatientKey(const std::optional<PatientIdentity>& patient, int namesake = 0);
    PatientIdentity GetPatient(int key) const { return m_patients.ValueOf(key); }

    int GetStudyKey(const std::optional<QString>& studyInstanceUID);
    QString GetStudyUID(int key) const { return m_studies.ValueOf(key); }

    int GetSeriesKey(const std::optional<QString>& seriesInstanceUID);
    QString GetSeriesUID(int key) const { return m_series.ValueOf(key); }
    // The latest series made from the stored one with that UID; the UID itself when there is none.
    QString FindSeriesUID(const QString& baseUID) const;

    int GetInstanceKey(const std::optional<QString>& sopInstanceUID);
    QString GetInstanceUID(int key) const { return m_instances.ValueOf(key); }

private:
    Numbering<PatientIdentity> m_patients;
    Numbering<QString> m_studies;
    Numbering<QString> m_series;
    Numbering<QString> m_instances;
};

// The service that the whole program shares.
TIDService& GetIDService();

// The UID of the stored series, from the key of one that was parted or derived: "1.2.3" for "1.2.3~L4#2".
QString StripSeriesUIDSuffix(const QString& seriesKey);
