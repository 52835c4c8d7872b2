#pragma once

#include <QString>

#include <span>

// What the texts on a film can say of its images.
struct Placeholder
{
    const char* name;
    const char* code; // stands in the text
};

std::span<const Placeholder> GetPlaceholders();
