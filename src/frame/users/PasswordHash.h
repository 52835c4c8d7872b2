// How passwords are stored.
#pragma once

#include <QString>

// A salted one-way hash, marked as such. Letter case of a password doesn't count.
QString HashPassword(const QString& password);

// The stored password may also be one that an older file holds in plain. Takes the same time whether it fits
// or not.
bool PasswordMatches(const QString& password, const QString& stored);

bool IsPasswordHash(const QString& stored);
