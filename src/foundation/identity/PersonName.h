// Names of persons as DICOM stores them, and as the user sees them.
#pragma once

#include "interfaces/PatientIdentity.h"

#include <QDate>

// The components of a name that are parted by "^", without blanks around them.
class TDICOMPersonName
{
public:
    explicit TDICOMPersonName(const QString& text = {}) { SetName(text); }

    // Missing components become empty, those after the fifth are ignored.
    void SetName(const QString& text);
    // All five components with the four "^" between them.
    QString GetFullName() const;

    QString familyName;
    QString givenName;
    QString middleName;
    QString namePrefix;
    QString nameSuffix;
};

// The name as it is shown: "ROE^JANE^^DR." becomes "Roe, Jane, Dr.", "van der Berg^Jan" "van der Berg, Jan".
// In a typed name without "^" the first word is the family name. Names with several spellings
// ("DOE^JOHN=...") are only put in lower case.
QString NormalizeDicomPersonName(const QString& text);

// The same of each spelling that the name has, with blanks between them: in Latin letters, in those of the
// own language, and as it is spoken.
QString PersonNameToDisplayText(const QString& text);

// "O'Brien, Patrick (P1002)"
QString PatientToDisplayText(const PatientIdentity& patient);
// For questions: without an ID, only the date of birth tells patients of one name apart.
QString PatientToDisplayText(const PatientIdentity& patient, QDate birthDate);
