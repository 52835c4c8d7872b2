// Patients of one name without an ID, as animals often have none: each date of birth has a row. So have the
// studies that give no date, since nobody knows whose these are.
#pragma once

#include "database/connection/ViewerDM2.h"
#include "interfaces/PatientIdentity.h"

#include <QDate>

#include <optional>
#include <vector>

std::optional<int> FindNamesake(
    const PatientIdentity& patient, QDate birthDate, const IConnection& connection);

// Former versions had one row for all of a name. Studies that are surely in their patient's row are noted.
void NoteSorted(int studyDBID, const IConnection& connection);
void ForgetSorted(int studyDBID, const IConnection& connection);
void ForgetSortedOf(int patientDBID, const IConnection& connection);
// The others. Without the table for it, all of them.
std::vector<int> FindUnsortedStudies(int patientDBID, const IConnection& connection);

// The study becomes that patient's, unless he has one of the same UID. Who is left without studies goes.
void GiveStudy(int studyDBID, int patientDBID, const IConnection& connection);
