// What the texts on a film say of its images.
#pragma once

#include <QString>

#include <span>
#include <vector>

class TDataset;

struct Placeholder
{
    const char* name;
    const char* code; // stands in the text
};
std::span<const Placeholder> GetPlaceholders();

// With the values of the images. Where they differ there is none. What gets longer has shorter values, which
// end with points; the patient's name is the last to lose something.
QString FillPlaceholders(
    const QString& text, const std::vector<const TDataset*>& headers, int page, int longest);
