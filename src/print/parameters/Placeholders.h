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

// Puts the values of the images into the text in place of the placeholders, or nothing where the images
// differ. Values are shortened, and end with points, until the text is no longer than allowed; the patient's
// name is the last to lose something.
QString FillPlaceholders(
    const QString& text, const std::vector<const TDataset*>& headers, int page, int longest);
