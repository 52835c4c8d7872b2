#pragma once

#include "interfaces/DataBase.h"

#include <optional>

// An image as a database has it: who it belongs to, and its file, which may be on a medium by now.
std::optional<TUIDSet> FindStoredImage(const TDatabaseItem& database, const QString& sopInstanceUID);

// Whether it belongs to the same patient, study and series. Patients are compared as in the database.
bool IsSamePlace(const TImageKeys& one, const TImageKeys& other);
