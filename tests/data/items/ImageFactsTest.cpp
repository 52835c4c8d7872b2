/*
 * Checks two values derived from a header. GetSeriesKey appends a suffix to the series UID so that
 * images to be shown apart get different keys, and GetMammoView maps view code and side to a
 * number from 1 to 4, or 0 when they don't fit. Each test runs through a table of cases and builds
 * a small header for each with MakeHeader.
 */
#include "data/items/ImageFacts.h"

#include "support/TestHeader.h"

#include <gtest/gtest.h>

namespace {

}

TEST(ImageFacts, SeriesArePartedForDisplay)
{
    struct Case
    {
        const char* name;
        const char* modality;
        std::initializer_list<HeaderValue> values;
        SeriesSplitting rules;
        const char* suffix;
    };
    const SeriesSplitting kMRRules{.byXBoneEcho = true, .byTemporalPosition = true};
    // "#3-7" is series number and instance number and sets one image apart, while "~3" and "~L3"
    // keep a series together. "xbone " matches despite its blank; there echo 2 decides and
    // position 4 is left out. With another sequence name the position decides, giving "~3#4", if
    // there is more than one position.
    const Case kCases[] = {
        {"radiographs stand alone", "CR", {{tag::SeriesNumber, "3"}, {tag::InstanceNumber, "7"}}, {}, "#3-7"},
        {"a missing number counts as 0", "MG", {{tag::InstanceNumber, "7"}}, {}, "#0-7"},
        {"without numbers the series stays whole", "CR", {}, {}, ""},
        {"ultrasound alone when wanted", "US", {{tag::SeriesNumber, "3"}}, {.singleUltrasound = true},
            "#3-0"},
        {"else as a series", "US", {{tag::SeriesNumber, "3"}}, {.singleAngiograms = true}, "~3"},
        {"a localizer", "CT", {{tag::SeriesNumber, "3"}, {tag::ImageType, "ORIGINAL\\PRIMARY\\localizer"}},
            {}, "~L3"},
        {"an MR localizer with the rest", "MR", {{tag::SeriesNumber, "3"}, {tag::ImageType, "LOCALIZER"}},
            {.keepMRLocalizers = true}, "~3"},
        {"an echo", "MR",
            {{tag::SequenceName, "xbone "}, {tag::EchoNumbers, "2"}, {tag::TemporalPositionIdentifier, "4"},
                {tag::NumberOfTemporalPositions, "5"}},
            kMRRules, "#2"},
        {"a temporal position", "MR",
            {{tag::SeriesNumber, "3"}, {tag::SequenceName, "other"}, {tag::EchoNumbers, "2"},
                {tag::TemporalPositionIdentifier, "4"}, {tag::NumberOfTemporalPositions, "5"}},
            kMRRules, "~3#4"},
        {"one position is none", "MR",
            {{tag::TemporalPositionIdentifier, "4"}, {tag::NumberOfTemporalPositions, "1"}}, kMRRules, ""},
    };
    for (const Case& c : kCases) {
        const auto data = MakeHeader(c.values);
        data->SetString(tag::Modality, c.modality);
        data->SetString(tag::SeriesInstanceUID, "1.2.3");
        EXPECT_EQ(GetSeriesKey(*data, c.rules), QLatin1String("1.2.3") + c.suffix) << c.name;
    }
}

TEST(ImageFacts, MammographyView)
{
    struct Case
    {
        const char* scheme;
        const char* code;
        const char* side;
        int view;
    };
    // Odd numbers are left, even ones right: R-10242 gives 1 or 2, R-10226 gives 3 or 4, in
    // capitals or not. The scheme has to fit the code, so R-10226 under SCT gives 0, as does a
    // side other than L or R.
    const Case kCases[] = {
        {"SNM3", "R-10242", "L", 1},
        {"snm3", "r-10242", "r", 2},
        {"SRT", "R-10226", "L", 3},
        {"SNM3", "R-10226", "R", 4},
        {"SCT", "399162004", "L", 1},
        {"SCT", "399368009", "R", 4},
        {"SCT", "R-10226", "R", 0},
        {"SNM3", "R-10224", "R", 0},
        {"SNM3", "R-10226", "B", 0},
        {"SNM3", "R-10226", "", 0},
    };
    for (const Case& c : kCases) {
        const auto data = MakeHeader({{tag::ImageLaterality, c.side}});
        TDataset& view = data->MakeSequence(tag::ViewCodeSequence).Add();
        view.SetString(tag::CodingSchemeDesignator, c.scheme);
        view.SetString(tag::CodeValue, c.code);
        EXPECT_EQ(GetMammoView(*data, false), c.view) << c.scheme << c.code << c.side;

        // Of several frames the side stands elsewhere.
        EXPECT_EQ(GetMammoView(*data, true), 0);
        // ImageLaterality doesn't count when the second argument is true. The side is then taken
        // from the shared functional groups, while the view code still comes from the top level.
        data->MakeSequence(tag::SharedFunctionalGroupsSequence)
            .Add()
            .MakeSequence(tag::FrameAnatomySequence)
            .Add()
            .SetString(tag::FrameLaterality, c.side);
        EXPECT_EQ(GetMammoView(*data, true), c.view) << c.scheme << c.code << c.side;
    }
    // An empty header gives 0 rather than an exception.
    EXPECT_EQ(GetMammoView(TDataset(), false), 0);
}
