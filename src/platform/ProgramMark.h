// Programs of this machine that share a database but no folder, as those of two users: what one of them has
// marked there is left alone by the others while it runs.
#pragma once

#include <QString>

inline constexpr int kProgramMarkSize = 16;

// Of this run of the program, in so many letters and figures.
QString GetProgramMark();

// Whether the program with that mark still runs, also one that has just begun to end.
bool IsProgramRunning(const QString& mark);
