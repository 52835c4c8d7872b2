/*
 * Tells the representation and name of a tag, and what a representation means for the bytes of a
 * value. Tags are found by binary search in a sorted table, after the repeated groups have been
 * folded into one. The properties of representations come from a second table that is indexed with
 * the number of the enum, so its rows must keep the order of VR.
 */
#include "foundation/dicom/Dictionary.h"

#include <algorithm>
#include <array>

namespace {

struct Row
{
    DicomTag tag;
    VR vr;
    std::string_view name;
};

constexpr Row kRows[] = {
#include "foundation/dicom/DictionaryTable.inc"
};
// The binary search in DicomDictLookup relies on this order, and a misplaced row stops the build.
static_assert(std::ranges::is_sorted(kRows, {}, &Row::tag));

constexpr std::uint16_t kVeterinaryGroup = 0x301F;

struct Representation
{
    std::string_view name;
    // Must not be 0, as TElement divides by it.
    int unit;
    bool isText;
};

// clang-format off
constexpr std::array<Representation, kVRCount> kRepresentations = {{
    {"AE", 1, true},  {"AS", 1, true},  {"AT", 4, false}, {"CS", 1, true},  {"DA", 1, true},  {"DD", 1, false},
    {"DS", 1, true},  {"FD", 8, false}, {"FL", 4, false}, {"IS", 1, true},  {"LO", 1, true},  {"LT", 1, true},
    {"OT", 1, false}, {"SH", 1, true},  {"SL", 4, false}, {"SQ", 1, false}, {"SS", 2, false}, {"ST", 1, true},
    {"TM", 1, true},  {"UI", 1, true},  {"UL", 4, false}, {"UN", 1, false}, {"US", 2, false}, {"UK", 1, false},
    {"RT", 1, false}, {"CT", 1, false}, {"PN", 1, true},  {"OB", 1, false}, {"OW", 2, false}, {"DT", 1, true},
    {"DL", 1, false}, {"UT", 1, true},  {"OF", 4, false},
}};
// clang-format on

const Representation& Find(VR vr)
{
    // A number outside the enum counts as Unknown, so nothing is read past the table.
    const auto code = static_cast<std::size_t>(vr);
    return kRepresentations[code < kRepresentations.size() ? code : static_cast<std::size_t>(VR::Unknown)];
}

// Curves and overlays repeat their elements in the groups 50xx and 60xx.
DicomTag FoldRepeatedGroup(DicomTag tag)
{
    const DicomTag high = tag & 0xFF000000;
    // 60020010 becomes 60000010, the one row for all overlay groups.
    return high == 0x50000000 || high == 0x60000000 ? tag & 0xFF00FFFF : tag;
}

}

std::optional<DictionaryEntry> DicomDictLookup(DicomTag tag)
{
    // Private tags mean what their creator decided, so apart from one group they have no fixed
    // entry.
    if (IsPrivate(tag) && TagGroup(tag) != kVeterinaryGroup)
        return {};

    tag = FoldRepeatedGroup(tag);
    const Row* row = std::ranges::lower_bound(kRows, tag, {}, &Row::tag);
    const bool found = row != std::end(kRows) && row->tag == tag;
    // Comes before the check of found, because a group length is UL even without a row.
    if (TagElement(tag) == 0)
        return DictionaryEntry{VR::UL, found ? row->name : std::string_view()};
    if (!found)
        return {};
    return DictionaryEntry{row->vr, row->name};
}

VR DicomDictVR(DicomTag tag)
{
    const auto entry = DicomDictLookup(tag);
    return entry ? entry->vr : VR::UN;
}

VR ResolveVR(VR vr, bool isSigned)
{
    switch (vr) {
    case VR::CT:
        return isSigned ? VR::SS : VR::US;
    case VR::OT:
        return VR::OW;
    case VR::DD:
    case VR::RT:
    case VR::DL:
    case VR::Unknown:
        return VR::UN;
    default:
        return vr;
    }
}

bool IsTextVR(VR vr)
{
    return Find(vr).isText;
}

std::string_view VRName(VR vr)
{
    return Find(vr).name;
}

bool HasLongLength(VR vr)
{
    return vr == VR::SQ || vr == VR::UN || vr == VR::OB || vr == VR::OW || vr == VR::OF || vr == VR::UT;
}

int VRUnit(VR vr)
{
    return Find(vr).unit;
}

std::optional<VR> FindVR(std::string_view name)
{
    const auto found = std::ranges::find(kRepresentations, name, &Representation::name);
    if (found == kRepresentations.end())
        return {};
    // The row number is the value of the enum. "UK" is found like the others and gives
    // VR::Unknown.
    return static_cast<VR>(found - kRepresentations.begin());
}
