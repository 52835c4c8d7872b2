/*
 * Checks how a series is cut where its images pause for longer than a limit in seconds. PartStarts
 * works on bare times and returns the positions at which a new part begins. SplitByTime applies
 * the cut to a series, which keeps the first part while the others become new series of the same
 * study.
 */
#include "data/container/SplitByTime.h"

#include "data/container/DataContainer.h"
#include "data/container/Fakes.h"
#include "data/container/PatientTree.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/Tag.h"

#include <gtest/gtest.h>

namespace {

// "20260301 235900", or the time alone; "-" for none.
ImageTime TimeFrom(const QString& text)
{
    // A single word is the time and leaves the date invalid; "-" doesn't match the format and
    // gives an invalid time.
    const QStringList words = text.split(' ');
    return {words.size() > 1 ? QDate::fromString(words[0], "yyyyMMdd") : QDate(),
        QTime::fromString(words.last(), "HHmmss")};
}

class TimedImage : public NumberedImage
{
public:
    TimedImage(int number, DicomTag tag, const QString& time)
        : NumberedImage(number)
    {
        m_data.SetString(tag, time);
        dataset = &m_data;
    }

private:
    TDataset m_data;
};

}

TEST(SplitByTime, FindsThePauses)
{
    struct Case
    {
        const char* name;
        QStringList times;
        std::vector<int> starts;
    };
    // With the limit of 10, 100005 to 100030 is 25 seconds and starts a part at position 2. Images
    // without time are passed over: position 5 is compared with 3. Without dates, 235958 to 000003
    // counts as 5 seconds across midnight.
    const Case kCases[] = {
        {"no pause", {"100000", "100005"}, {}},
        {"one pause", {"100000", "100005", "100030"}, {2}},
        {"a pause of exactly the limit is none", {"100000", "100010"}, {}},
        {"the last image has no time", {"100000", "100030", "100031", "-"}, {1}},
        {"images without time are no pause", {"-", "100000", "-", "100005", "-", "100030"}, {5}},
        {"midnight with dates", {"20260301 235958", "20260302 000003", "20260302 000030"}, {2}},
        {"midnight without dates", {"235958", "000003", "000030"}, {2}},
        {"the same time on another day", {"20260301 100000", "20260302 100000"}, {1}},
    };
    for (const Case& c : kCases) {
        std::vector<ImageTime> times;
        std::ranges::transform(c.times, std::back_inserter(times), TimeFrom);
        EXPECT_EQ(PartStarts(times, 10), c.starts) << c.name;
    }
}

TEST(SplitByTime, LosesAndDoublesNoImage)
{
    TDataContainer2 container;
    const auto series = container.GetOrAddSeries(TDicomIdfrs::CreateForInstance("P", "P", "1", "1.1", "1"));
    // Image 2 has just an acquisition time, 29.5 seconds after image 1 and 28.5 before image 3.
    // Image 4 follows 2 seconds later across midnight, 5 has no usable time and stays with 4, and
    // 6 comes minutes later.
    const std::pair<DicomTag, const char*> times[] = {{tag::ContentTime, "235900"},
        {tag::ContentTime, "235901"}, {tag::AcquisitionTime, "235930.5"}, {tag::ContentTime, "235959"},
        {tag::ContentTime, "000001"}, {tag::ContentTime, "no time"}, {tag::ContentTime, "000500"}};
    for (int i = std::size(times) - 1; i >= 0; --i) // in any order
        series->Add(std::make_shared<TInstance>(
            NodeKeys{.instance = i}, std::make_shared<TimedImage>(i, times[i].first, times[i].second)));

    const auto numbers = [](const TSeries& part) {
        std::vector<int> list;
        for (const auto& instance : part.GetReadAccess())
            list.push_back(instance->GetKey());
        return list;
    };
    // parts holds the new series alone, so three of them and the original make four in the study.
    const auto parts = SplitByTime(*series, 10);
    ASSERT_EQ(parts.size(), 3);
    EXPECT_EQ(numbers(*series), std::vector({0, 1}));
    EXPECT_EQ(numbers(*parts[0]), std::vector({2}));
    EXPECT_EQ(numbers(*parts[1]), std::vector({3, 4, 5}));
    EXPECT_EQ(numbers(*parts[2]), std::vector({6}));
    EXPECT_EQ(series->GetStudy()->GetCount(), 4);
}
