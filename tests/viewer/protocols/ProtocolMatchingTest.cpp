/*
 * Checks how layouts find series for their places, how protocols are chosen for a patient's
 * studies, and how a layout is captured from the screen. The studies are plain values with short
 * keys, so a result can be read as a row of letters. CaptureLayout turns shown keys into display
 * sets and RateLayout turns these back into series, so several tests run one after the other and
 * expect the same picture. The last test fills a study tree instead and looks at which studies and
 * series are taken from it.
 */
#include "viewer/protocols/ProtocolMatching.h"

#include "data/container/StudyLoader.h"

#include <gtest/gtest.h>

namespace {

using enum TStudyRelationType;

HangableSeries Series(const char* key, const char* modality, const char* description, const char* number)
{
    return {.key = key, .storedUID = key, .description = description, .number = number, .modality = modality};
}

// A chest with a dose report, and the one before it.
const HangableStudies kStudies{
    {.uid = "new",
        .description = "CT Thorax",
        .series = {Series("a", "CT", "Chest", "1"), Series("b", "CT", "Chest", "2"),
            Series("c", "CT", "", "3"), Series("r", "SR", "Dose", "99")}},
    {.uid = "old", .description = "CT Thorax", .series = {Series("p", "CT", "Chest", "1")}},
};

// Gives one letter for each place and "-" for one that stays empty. An empty string means that the
// layout got no rating at all, which differs from "-". Without a prior only the first study is
// passed on.
std::string Hang(const std::vector<TDisplaySet>& sets, bool requiresPrior = false, bool hasPrior = true)
{
    THangingProtocolLayout layout;
    layout.SetGrid(1, static_cast<int>(sets.size()));
    layout.displaySets = sets;
    layout.requireRelatedStudy = requiresPrior;
    const HangableStudies studies(kStudies.begin(), kStudies.begin() + (hasPrior ? 2 : 1));
    const auto rating = RateLayout(layout, studies);
    std::string keys;
    for (const HangableSeries* series : rating ? rating->series : std::vector<const HangableSeries*>())
        keys += series ? series->key.toStdString() : "-";
    return keys;
}

}

TEST(ProtocolMatching, HangsEachSeriesOnceWhereAllThatIsGivenFits)
{
    // Two series are called Chest, so the third place stays empty instead of showing one of them
    // again.
    EXPECT_EQ(Hang({{Primary, "Chest"}, {Primary, "Chest"}, {Primary, "Chest"}}), "ab-");
    EXPECT_EQ(Hang({{Primary, "", "3"}, {}, {Prior1, "*"}}), "c-p");
    // The first place takes b by its number, which leaves a for the second, although C* fits both.
    EXPECT_EQ(Hang({{Primary, "Chest", "2"}, {Primary, "C*"}}), "ba");
    EXPECT_EQ(Hang({{Primary, "Chest", "3"}}), "") << "one has the description, another the number";
    EXPECT_EQ(Hang({{Primary, "*"}, {Prior1, "*"}}, true, false), "") << "for patients with a prior only";
    EXPECT_EQ(Hang({{Primary, "*"}, {Prior1, "*"}}, false, false), "a-");
}

TEST(ProtocolMatching, AStarInTheNameOfASequenceStaysThere)
{
    const HangableStudies knee{{.uid = "knee",
        .series = {Series("t2", "MR", "T2 ax", "1"), Series("star", "MR", "T2* ax", "2"),
            Series("pd", "MR", "PD cor", "3")}}};
    const auto hang = [](const std::vector<QString>& shown, const HangableStudies& at,
                          const HangableStudies& next) {
        const THangingProtocolLayout layout = CaptureLayout(1, static_cast<int>(shown.size()), shown, at);
        const auto rating = RateLayout(layout, next);
        QStringList keys;
        for (const HangableSeries* series : rating ? rating->series : std::vector<const HangableSeries*>())
            keys << (series ? series->key : "-");
        return keys.join(' ').toStdString();
    };
    EXPECT_EQ(hang({"star", "t2"}, knee, knee), "star t2");
    HangableStudies without = knee;
    // Without "T2* ax" its place must stay empty. Read as a wildcard, the star could stand for
    // nothing, "T2* ax" would fit "T2 ax", and t2 would hang in the wrong place.
    without[0].series.erase(without[0].series.begin() + 1);
    EXPECT_EQ(hang({"star", "t2"}, knee, without), "- t2") << "T2 has a place of its own";
}

TEST(ProtocolMatching, ChoosesByStudy)
{
    THangingProtocolLayout layout;
    layout.displaySets = {{Primary, "*"}};
    const auto protocol = [&](const char* name, const char* modality, const char* description) {
        THangingProtocol result;
        result.name = name;
        result.modality = modality;
        result.studyDescription = description;
        result.layouts = {layout};
        return result;
    };
    // Three drop out for the CT Thorax study: MR by its modality, head by its description, and the
    // last because no series is called Abdomen. SR/CT fits, as one of its modalities is enough.
    std::vector<THangingProtocol> protocols{protocol("any", "", ""), protocol("MR", "MR", ""),
        protocol("report", "SR/CT", ""), protocol("head", "CT", "*Head"), protocol("best", "CT", "CT T*"),
        protocol("nothing to hang", "CT", "")};
    protocols.back().layouts.front().displaySets = {{Primary, "Abdomen"}};
    const auto names = [&](bool ordered) {
        std::string result;
        for (const ProtocolRating& rating : MatchProtocols(protocols, kStudies, ordered))
            result += rating.protocol->name.toStdString() + ' ';
        return result;
    };
    EXPECT_EQ(names(false), "any report best ");
    // A fitting description and modality come before a modality alone, and that before a protocol
    // that asks for neither.
    EXPECT_EQ(names(true), "best report any ");

    protocols = {
        protocol("general", "CT", ""), protocol("older", "CT", "CT*"), protocol("newer", "CT", "*Thorax")};
    // The date decides only between equals: general was saved last but names no description, so it
    // comes after the other two, of which the newer one leads.
    protocols[0].saved = QDateTime::currentDateTime();
    protocols[1].saved = protocols[0].saved.addDays(-2);
    protocols[2].saved = protocols[0].saved.addDays(-1);
    protocols[2].layouts.push_back(layout);
    EXPECT_EQ(names(true), "newer older general ");
    // The rating points into the list of protocols, so the list has to stay unchanged as long as a
    // rating is used.
    EXPECT_EQ(MatchProtocols(protocols, kStudies, true)[0].layouts[0].layout, &protocols[2].layouts[0]);
}

// Whatever stands on the screen hangs there again.
TEST(ProtocolMatching, CapturesWhatBringsThePictureBack)
{
    const std::vector<std::vector<QString>> screens = {
        {"a", "b", "c", "p"}, {"b", "a"}, {"b"}, {"", "c"}, {"p", "", "b", "a"}, {"c", "b", "a", "p"}};
    for (const auto& shown : screens) {
        const int count = static_cast<int>(shown.size());
        const THangingProtocolLayout layout = CaptureLayout(1, count, shown, kStudies);
        EXPECT_EQ(layout.requireRelatedStudy, std::ranges::count(shown, "p") > 0);
        const auto rating = RateLayout(layout, kStudies);
        ASSERT_TRUE(rating);
        for (int i = 0; i < count; ++i)
            EXPECT_EQ(rating->series[i] ? rating->series[i]->key : QString(), shown[i]) << i;
    }
    // The description alone brings a and then b, so no number is kept. For b before a it would
    // bring them the wrong way round, so that screen needs more than the description.
    EXPECT_EQ(CaptureLayout(1, 2, {"a", "b"}, kStudies).displaySets[1], (TDisplaySet{Primary, "Chest"}))
        << "no number where other studies may have another";
    EXPECT_EQ(CaptureProtocol(kStudies).modality, "CT");

    const HangableStudies nameless{{.uid = "new", .series = {Series("a", "CT", "", "")}}};
    EXPECT_TRUE(RateLayout(CaptureLayout(1, 1, {"a"}, nameless), nameless));
}

TEST(ProtocolMatching, LeavesStoredReportsOut)
{
    TStudyTree tree;
    const auto store = [&](const char* study, int year, const char* series, const char* modality) {
        TImageRecord record;
        record.studyInstanceUID = study;
        record.studyDate = QDate(year, 1, 1);
        record.seriesInstanceUID = record.sopInstanceUID = series;
        record.modality = modality;
        tree.Add(record, nullptr);
    };
    // The letter is the newest study but has no series to hang, so it must not take the place of
    // the chest as the current one.
    store("letter", 2026, "1", "DOC");
    store("chest", 2025, "2", "SR");
    store("chest", 2025, "3", "CT");
    const HangableStudies studies = GetStoredStudies(tree);
    ASSERT_EQ(studies.size(), 1u);
    ASSERT_EQ(studies[0].series.size(), 1u);
    EXPECT_EQ(studies[0].series[0].key, "3");
}
