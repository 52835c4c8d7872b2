// Headers made of texts.
#pragma once

#include "foundation/dicom/Dataset.h"

// The text is only pointed to, so it must live until MakeHeader returns.
struct HeaderValue
{
    DicomTag tag;
    const char* text;
};

// Numbers are given as text too, with backslashes between several values.
inline std::unique_ptr<TDataset> MakeHeader(std::initializer_list<HeaderValue> values)
{
    auto header = std::make_unique<TDataset>();
    for (const HeaderValue& value : values)
        header->SetString(value.tag, value.text);
    return header;
}
