// What the user can be asked for after a scan. The dialog that asks and the page of settings that chooses
// among the values follow this table.
#pragma once

#include "foundation/dicom/Tag.h"
#include "foundation/texts/TextNumbers.h"

#include <span>

struct AskedValue
{
    int bit; // in the setting that tells what is asked for; a new value takes the next higher bit
    text::Number caption;
    DicomTag tag;                   // where the image keeps it
    const char* listFile = nullptr; // of the texts that the user chooses from
};

// In the order in which the user sees them.
std::span<const AskedValue> AskedValues();
// Whether the setting names any of them: it may have bits that stand for none.
bool IsAnyValueAsked();
