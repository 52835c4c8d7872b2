/*
 * Looks up a table of tags in the DICOM dictionary and compares whether each is known, its value
 * representation and its name. A tag without an entry still has a representation, VR::UN.
 */
#include "foundation/dicom/Dictionary.h"

#include <gtest/gtest.h>

TEST(Dictionary, KnowsElementsAndTheirRepresentations)
{
    struct Case
    {
        DicomTag tag;
        bool known;
        VR vr;
        std::string_view name;
    };
    const Case cases[] = {
        {0x00280010, true, VR::US, "IMG Rows"},
        {0x00101010, true, VR::AS, "PAT Patient Age"},
        {0x7FE00010, true, VR::OT, "PXL Pixel Data"},
        {0x00280120, true, VR::CT, "IMG Pixel Padding Value"},
        {0x00880200, true, VR::SQ, "MED Icon Image Sequence"},
        {0x60023000, true, VR::OW, "OLY Overlay Data"}, // the second overlay is described like the first
        {0x50100010, true, VR::US, "CRV Number of Points (RET)"},
        {0x301F1060, true, VR::LO, "PRV Chip Number"},
        {0x00221513, true, VR::SQ, "Transformation Algorithm Sequence"},
        {0x00220000, true, VR::UL, ""}, // a group length is known in every even group
        {0x00110000, false, VR::UN, ""},
        {0x00090010, false, VR::UN, ""},
        {0x00280011 | 0x8000, false, VR::UN, ""},
    };
    for (const Case& c : cases) {
        const auto entry = DicomDictLookup(c.tag);
        EXPECT_EQ(entry.has_value(), c.known) << std::hex << c.tag;
        EXPECT_EQ(DicomDictVR(c.tag), c.vr) << std::hex << c.tag;
        // A tag without an entry is compared by the name of a default DictionaryEntry, which has
        // to be empty like the name in the table; value_or keeps the loop from reading an empty
        // optional.
        EXPECT_EQ(entry.value_or(DictionaryEntry()).name, c.name);
    }
}
