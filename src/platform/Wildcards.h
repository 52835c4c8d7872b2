// Patterns in which "*" stands for any text and "?" for one character.
#pragma once

#include <QString>

bool MatchesPattern(
    QStringView text, QStringView pattern, Qt::CaseSensitivity caseSensitivity = Qt::CaseSensitive);

// File names as users and settings write them: "*.dcm", "IM?????", "*.*". Case is ignored. A final ".*" also
// takes names without a point, so "*.*" takes every name.
bool MatchesMask(QStringView mask, QStringView fileName);
