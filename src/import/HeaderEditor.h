// The user completes the header of a new image.
#pragma once

class IDataItem;

enum class HeaderEditing
{
    Stored, // the image is being stored
    Shown   // it goes on being shown
};

// What the user enters becomes part of the image when that is stored (OverridesOf). The scanner configuration
// tells which fields there are; without any nobody is asked. False when the user cancels.
bool EditHeader(IDataItem& item, HeaderEditing editing);
