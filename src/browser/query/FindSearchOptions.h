// What the user searches by, and the conditions that follow from it.
#pragma once

#include "browser/sources/DicomSource.h"
#include "frame/config/viewer/PatientListConfig.h"

struct DateSpan
{
    QDate first = {};
    QDate last = {};
};
// Of those who are under 10, 10 to 19, 20 to 39, and 40 years old or older, from 1 on. 0 stands for all.
DateSpan BirthDatesOf(int ageGroup);

struct TFindSearchOptions
{
    QString firstName = {};
    QString lastName = {};
    QString patientID = {};
    // Invalid: open at that end.
    QDate birthDateFrom = {};
    QDate birthDateTo = {};
    QDate studyDateFrom = {};
    QDate studyDateTo = {};
    QString accessionNumber = {};
    QString referringPhysician = {};
    QString modality = {};
    QString sex = {};                   // "M", "F" or "O"
    std::optional<int> studyState = {}; // its number in the image database

    // Chosen in place of dates: what these mean changes every day.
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
