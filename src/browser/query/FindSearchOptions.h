// What the user searches by, and the conditions that follow from it.
#pragma once

#include "browser/sources/DicomSource.h"
#include "frame/config/viewer/PatientListConfig.h"

struct DateSpan
{
    QDate first = {};
    QDate last = {};
};
// The dates of birth of an age group: 1 is under 10 years, 2 from 10 to 19, 3 from 20 to 39, 4 from 40 on. 0
// stands for all.
DateSpan BirthDatesOf(int ageGroup);

struct TFindSearchOptions
{
    QString firstName = {};
    QString lastName = {};
    QString patientID = {};
    // A range whose date is invalid is open at that end.
    QDate birthDateFrom = {};
    QDate birthDateTo = {};
    QDate studyDateFrom = {};
    QDate studyDateTo = {};
    QString accessionNumber = {};
    QString referringPhysician = {};
    QString modality = {};
    QString sex = {};                   // "M", "F" or "O"
    std::optional<int> studyState = {}; // its number in the image database

    // These were chosen in place of dates. Which dates they mean changes every day.
    int ageGroup = 0;
    std::optional<TDateRange> studyDates = {};
    void WorkOutDates();

    bool operator==(const TFindSearchOptions&) const = default;
};

enum class SearchTarget
{
    Database,
    Node,
    NodeWithDelimiter // one that finds names only with "^" between their parts
};

// Names are found by their beginnings, other texts as they are typed, with "*" for anything.
TQueryItems MakeConditions(const TFindSearchOptions& options, SearchTarget target);
