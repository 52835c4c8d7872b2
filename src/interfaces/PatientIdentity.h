// Who somebody is: an ID and a name, which are only known together.
#pragma once

#include <QHash>
#include <QString>

// An empty ID is one like any other: "Doe" without an ID and "Doe" with the ID 17 are two patients.
struct PatientIdentity
{
    QString id;
    QString name;

    friend bool operator==(const PatientIdentity&, const PatientIdentity&) = default;
    friend size_t qHash(const PatientIdentity& patient, size_t seed = 0)
    {
        return qHashMulti(seed, patient.id, patient.name);
    }
};
