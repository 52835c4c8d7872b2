// File names as users and settings write them: "*.dcm", "IM?????", "*.*".
#pragma once

#include <QString>

// Case is ignored. A final ".*" also takes names without a point, so "*.*" takes every name.
bool MatchesMask(QStringView mask, QStringView fileName);
