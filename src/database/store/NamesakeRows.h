// Patients of one name without an ID, as animals often have none: each date of birth has a row. So have the
// studies that give no date, since nobody knows whose these are.
#pragma once

#include "database/connection/ViewerDM2.h"
#include "interfaces/PatientIdentity.h"

#include <QDate>

#include <optional>

std::optional<int> FindNamesake(
    const PatientIdentity& patient, QDate birthDate, const IConnection& connection);

// The study becomes that patient's, unless he has one of the same UID. Who is left without studies goes.
void GiveStudy(int studyDBID, int patientDBID, const IConnection& connection);
