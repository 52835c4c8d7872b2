// The attributes that routing rules know by name, and how rules write them.
#pragma once

#include "foundation/dicom/Tag.h"

#include <QString>

#include <span>

struct RoutingTag
{
    DicomTag tag;
    const char* name;
};
std::span<const RoutingTag> RoutingTags();

// "Patient Name", or "$" and eight hexadecimal digits; empty for 0.
QString TagToText(DicomTag tag);
// The answer is 0 for a text that names no attribute.
DicomTag TagFromText(const QString& text);
