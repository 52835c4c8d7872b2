/*
 * Hands out a view of a constant table, which stays valid because the array is static.
 */
#include "database/records/StudyStates.h"

#include "database/DatabaseTexts.h"

std::span<const StudyState> StudyStates()
{
    static constexpr StudyState kStates[] = {
        {0, text::StudyNew},
        {kStudySeen, text::Seen},
        {2, text::Reported},
        {3, text::ReportChecked},
        {kStudyFinished, text::Finished},
    };
    return kStates;
}
