/*
 * Checks how a line of text with tags in it is filled with values from a CT image whose data set
 * is changed first, so that names, dates and missing values are known.
 */
#include "viewer/index/InfoLine.h"

#include "data/items/DicomDataFactory.h"
#include "foundation/dicom/Dataset.h"
#include "interfaces/DataItem.h"
#include "support/TestFiles.h"

#include <gtest/gtest.h>

TEST(InfoLine, PutsValuesInPlaceOfTags)
{
    const auto item = TDicomDataFactory().CreateItem({.fileName = PydicomFile("CT_small.dcm")});
    TDataset& data = *DatasetOf(item.get());
    data.SetString(tag::PatientName, "ROE^JANE");
    data.SetString(tag::PatientID, "7");
    data.SetString(tag::SeriesDescription, "tag$00100010");
    data.Remove(tag::AcquisitionDate);
    data.SetString(tag::SeriesDate, "20240110");
    // A tag takes eight hexadecimal digits: with seven, or with a G among them, the text stays as
    // it is. An element that is absent can still be replaced, by <empty>.
    const struct
    {
        const char* line;
        const char* text;
    } cases[] = {
        {"tag$00100010/TAG$00100020", "Roe, Jane/7"},
        {"Serie: tag$0008103E.", "Serie: tag$00100010."}, // a value is no template
        {"tag$00100000 tag$0010001 tag$0010001G", "tag$00100000 tag$0010001 tag$0010001G"},
        {"tag$00324000", "<empty>"},
        {"tag$00080022", "10 Jan 2024"}, // made when its series was
        {"", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ExpandInfoLine(*item, c.line).toStdString(), c.text) << c.line;
}
