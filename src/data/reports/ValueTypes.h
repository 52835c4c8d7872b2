// How the values of content items are read, and shown on a page.
#pragma once

#include "data/reports/StructuredReport.h"

struct ValueForm
{
    bool isInline = false;   // in a line with others
    bool isSeparate = false; // in a paragraph of its own
};

struct ValueTypeRow
{
    const char* term; // as objects name the type
    const char* name; // as the user reads it
    // False when this program can't understand the value. Many makers leave one empty: that is no fault.
    bool (*read)(const TDataset& data, ContentItem& item);
    // Gives the value as HTML; empty when its maker left it empty.
    QString (*show)(const ContentItem& item, ValueForm form);
};

const ValueTypeRow& GetRow(ValueType type);
// ValueType::Unknown for terms that came later to the standard.
ValueType ToValueType(const QString& term);

// The first item of the sequence; an empty code without one.
BasicCode ReadCode(const TDataset& data, std::uint32_t sequence);
std::vector<BasicCode> ReadCodes(const TDataset& data, std::uint32_t sequence);

// A text as HTML shows it. Without "withLines" its lines are marked and stand in one.
QString ToMarkup(const QString& text, bool withLines = false);
// "20240302120500+0100" as the user reads it.
QString DateTimeToDisplayText(const QString& dateTime);
