// What becomes of the attributes that tell who an image belongs to, who made it, or when.
#pragma once

#include "foundation/dicom/Tag.h"

#include <algorithm>
#include <optional>

enum class ProfileAction
{
    Keep,
    Remove,
    Empty,
    Dummy // a value that means nothing
};

struct ProfileRow
{
    DicomTag tag;
    ProfileAction action;
};

// Nothing for attributes whose group and representation decide alone.
std::optional<ProfileAction> FindProfileAction(DicomTag tag);
