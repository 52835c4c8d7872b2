// What the user searches by, and the conditions that follow from it.
#pragma once

#include "browser/sources/DicomSource.h"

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
    QString sex = {};   // "M", "F" or "O"
    int studyState = 0; // a place in the list of choices: any, new, seen...
};

enum class SearchTarget
{
    Database,
    Node,
    NodeWithDelimiter // one that finds names only with "^" between their parts
};

// Names are found by their beginnings, other texts as they are typed, with "*" for anything.
TQueryItems MakeConditions(const TFindSearchOptions& options, SearchTarget target);
