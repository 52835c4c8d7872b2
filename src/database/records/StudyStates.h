// What has become of a study since it came.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <span>

struct StudyState
{
    int number; // in the image database, where it keeps its meaning for ever
    text::Number name;
};

// All states, in the order in which the user sees them. The list, its menu and the search follow this table.
std::span<const StudyState> StudyStates();

// Those that the program itself gives to studies.
inline constexpr int kStudySeen = 1;
inline constexpr int kStudyFinished = 4;
