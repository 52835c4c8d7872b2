// What a rule does, in the user's words.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <QString>

#include <optional>
#include <vector>

// What the rule editor opens for a parameter.
enum class ParameterType
{
    None = 0,
    Tag = 1,
    TagValue = 2,
    DicomAddress = 3,
    TimeOfDay = 5,
    Folder = 6,
    Name = 7,
    Value = 8,
    Database = 9
};

// A piece of text, or a parameter with its value; while it has none, its name stands there.
struct DescriptionPart
{
    QString text;
    ParameterType type = ParameterType::None; // none: plain text
    int parameter = -1;                       // its place among the parameters
    bool isSet = false;
};
using Description = std::vector<DescriptionPart>;

// The parameters take the places of the "%s" in the text.
Description Describe(text::Number text, std::vector<DescriptionPart> parameters);
// In one line, with quotes around the parameters.
QString ToText(const Description& description);
