// Value representations and the dictionary of DICOM elements.
#pragma once

#include "foundation/dicom/Tag.h"

#include <optional>
#include <string_view>

// The order is that of the tables in the source. DD, OT, RT, CT and DL are no representations of the
// standard: the dictionary marks elements with them whose representation is decided by the data.
// clang-format off
enum class VR : std::uint8_t
{
    AE, AS, AT, CS, DA, DD, DS, FD, FL, IS, LO,
    LT, OT, SH, SL, SQ, SS, ST, TM, UI, UL, UN,
    US, Unknown, RT, CT, PN, OB, OW, DT, DL, UT, OF
};
// clang-format on

inline constexpr int kVRCount = 33;

struct DictionaryEntry
{
    VR vr = VR::UN;
    std::string_view name; // "IMG Rows"; empty when only the representation is known
};

// Nothing for a tag that the dictionary doesn't know. Group lengths of even groups are always known.
std::optional<DictionaryEntry> DicomDictLookup(DicomTag tag);

// UN for an unknown tag.
VR DicomDictVR(DicomTag tag);

// What an element is stored as where the dictionary leaves the representation to the data.
VR ResolveVR(VR vr, bool isSigned = false);

// Text representations hold text; all others hold binary data.
bool IsTextVR(VR vr);

// Two letters, "UK" for Unknown.
std::string_view VRName(VR vr);
std::optional<VR> FindVR(std::string_view name);

// In explicit encodings the length of these has 32 bits.
bool HasLongLength(VR vr);

// Bytes of one value: 4 for UL, 2 for US... 1 where the bytes are not grouped.
int VRUnit(VR vr);
