/*
 * Checks that findings of an analysis reach the images they belong to, and at the right place. The
 * first test puts images and reports into a registered container in mixed order, lets TCADResults
 * connect them, and reads the result from the owner link of the images. Those links may change
 * only once events are served, so it waits for them. The second test needs no container: it calls
 * FindResult with a table of orientations and sizes.
 */
#include "viewer/cad/CADResults.h"

#include "data/container/DataContainer.h"
#include "data/container/PatientTree.h"
#include "data/items/DicomItems.h"
#include "filters/annotation/CADFindings.h"
#include "support/ScopedService.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"
#include "support/WaitFor.h"

#include <gtest/gtest.h>

namespace {

// Makes a sequence with one item. The value serves as the meaning too.
void SetCode(TDataset& data, DicomTag sequence, const char* value)
{
    TDataset& code = data.MakeSequence(sequence).Add();
    code.SetString(tag::CodeValue, value);
    code.SetString(tag::CodingSchemeDesignator, "DCM");
    code.SetString(tag::CodeMeaning, value);
}

// That of a successful analysis, in which the image is the first item and one point was found on it.
std::shared_ptr<IDataItem> MakeReport(
    const char* uid, const char* image, const char* time, const char* percent)
{
    // Builds a tree: the root holds the image and a summary, the summary holds the finding, and
    // the finding holds its centre and its probability.
    auto object = std::make_unique<TDicomObject>();
    TDataset& data = object->Data();
    data.SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.88.50");
    data.SetString(tag::SOPInstanceUID, uid);
    data.SetString(tag::ContentDate, "20260105");
    // The date is the same for each report, so only the time tells which is the latest.
    data.SetString(tag::ContentTime, time);
    data.SetString(tag::ValueType, "CONTAINER");
    // Appends a child and returns it, so that deeper levels can be added to it. A null type leaves
    // out the value type, as needed for an item that only points to another one.
    const auto add = [](TDataset& parent, const char* type, const char* relation) -> TDataset& {
        TDataset& item = parent.MakeSequence(tag::ContentSequence).Add();
        item.SetString(tag::RelationshipType, relation);
        if (type)
            item.SetString(tag::ValueType, type);
        return item;
    };
    // Has to be added before the summary, because the centre refers to it by its position.
    add(data, "IMAGE", "CONTAINS")
        .MakeSequence(tag::ReferencedSOPSequence)
        .Add()
        .SetString(tag::ReferencedSOPInstanceUID, image);
    TDataset& summary = add(data, "CODE", "CONTAINS");
    SetCode(summary, tag::ConceptNameCodeSequence, "111017");
    SetCode(summary, tag::ConceptCodeSequence, "111242");
    TDataset& finding = add(summary, "CODE", "INFERRED FROM");
    SetCode(finding, tag::ConceptNameCodeSequence, "111059");
    SetCode(finding, tag::ConceptCodeSequence, "F-01796");
    TDataset& centre = add(finding, "SCOORD", "HAS PROPERTIES");
    SetCode(centre, tag::ConceptNameCodeSequence, "111010");
    centre.SetString(tag::GraphicType, "POINT");
    // Column 5 and row 6, stored as raw floats.
    const float point[] = {5, 6};
    centre.Put(TElement::CreateFromData(
        tag::GraphicData, QByteArray(reinterpret_cast<const char*>(point), sizeof point)));
    // The path to the image in the tree: the root, then its first child. Another item added before
    // the image would make the centre refer to that one.
    const std::uint32_t position[] = {1, 1};
    add(centre, nullptr, "SELECTED FROM")
        .Put(TElement::CreateFromData(tag::ReferencedContentItemIdentifier,
            QByteArray(reinterpret_cast<const char*>(position), sizeof position)));
    TDataset& probability = add(finding, "NUM", "HAS PROPERTIES");
    SetCode(probability, tag::ConceptNameCodeSequence, "111047");
    probability.MakeSequence(tag::MeasuredValueSequence).Add().SetString(tag::NumericValue, percent);
    return std::make_shared<TDicomDataSetObject>(std::move(object), QString());
}

// The container is registered before the results are constructed, because members are initialised
// in the order of their declaration. Finalize runs in the body of the destructor, while the
// container is still registered.
class CADResults : public testing::Test
{
protected:
    CADResults() { m_results.Initialize(); }
    ~CADResults() override { m_results.Finalize(); }

    void Add(const std::shared_ptr<IDataItem>& item, const QString& study = "S")
    {
        // Each item is filed under its own UID for both of the last two identifiers. Remove has to
        // build the same ones to find it again, and does so for study "S" only.
        const auto identifiers = TDicomIdfrs::CreateForInstance(
            "P", "P", study, item->GetSOPInstanceUID(), item->GetSOPInstanceUID());
        m_container->GetOrAddSeries(identifiers)->Add(std::make_shared<TInstance>(KeysOf(identifiers), item));
    }
    void Remove(const std::shared_ptr<IDataItem>& item)
    {
        m_container->RemoveInstance(TDicomIdfrs::CreateForInstance(
            "P", "P", "S", item->GetSOPInstanceUID(), item->GetSOPInstanceUID()));
    }
    // The likelihood of its only finding; -1 when no report describes the image.
    double FindingOn(const IDataItem& image) const
    {
        // The copy has to outlive the next line, since any_cast returns a pointer into it. For an
        // empty link or one of another type that pointer is null, which gives -1.
        const std::any link = image.GetOwnerLink();
        const auto* result = std::any_cast<CADReportedImagePtr>(&link);
        return result && *result ? (*result)->findings.at(0).probability : -1;
    }

    std::shared_ptr<TDataContainer2> m_container = std::make_shared<TDataContainer2>();
    ScopedService<IDataContainer2> m_service{m_container};
    TCADResults m_results;
};

// The image keeps only a pointer to the header, so the header must live longer. Two images may
// share one.
std::shared_ptr<TestImageItem> MakeMammogram(TDataset& header, const char* uid)
{
    auto image = std::make_shared<TestImageItem>(
        PixelDescription{.rows = 8, .columns = 8, .photometricInterpretation = "MONOCHROME2"});
    image->identity.sopInstanceUID = uid;
    image->dataset = &header;
    return image;
}

}

TEST_F(CADResults, BelongToTheirImagesWhateverComesFirst)
{
    const auto header = MakeHeader({{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.1.2"}});
    const auto made = MakeHeader({{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.1.2"}});
    // Image 1.2 names 1.1 as its source, so reports about 1.1 count for it as well.
    made->MakeSequence(tag::SourceImageSequence).Add().SetString(tag::ReferencedSOPInstanceUID, "1.1");
    const auto before = MakeMammogram(*header, "1.1");
    const auto after = MakeMammogram(*made, "1.2");
    const auto ofOtherStudy = MakeMammogram(*header, "1.1");
    const auto first = MakeReport("2.1", "1.1", "1000", "40");
    const auto second = MakeReport("2.2", "1.1", "1100", "60");

    Add(before);
    // The report of 11:00 comes before that of 10:00, so the last to arrive isn't the latest. The
    // 60 has to win over the 40 by its time.
    Add(second);
    Add(after);
    Add(first);
    // Has the same UID as the analysed image, but in another study, where no report was added.
    Add(ofOtherStudy, "T");
    EXPECT_TRUE(WaitFor([&] { return FindingOn(*after) == 60; })) << "made from the image that was analysed";
    EXPECT_EQ(FindingOn(*before), 60) << "the latest analysis counts";
    EXPECT_EQ(FindingOn(*ofOtherStudy), -1);
    // Without the later report the earlier one counts again, and without both the link is cleared.
    Remove(second);
    EXPECT_TRUE(WaitFor([&] { return FindingOn(*before) == 40; }));
    Remove(first);
    EXPECT_TRUE(WaitFor([&] { return FindingOn(*after) == -1; }));
}

// The program has seen the raw image, whose finding lies at the left of 100 x 60 points.
TEST(CADReportedImages, TurnAlongWithTheImageForPresentation)
{
    const struct
    {
        const char* name;
        const char* seen; // orientation of the analysed image
        const char* shown;
        const char* preserved;
        int columns;
        // Where the finding at (10, 20) has to appear, or empty when it can't be placed. Mirrored
        // from A to P in 100 columns, it moves to 100 - 10 = 90 and keeps its row.
        std::optional<QPointF> place;
    } cases[] = {
        {"nothing speaks against it", "", "A\\F", "", 100, QPointF(10, 20)},
        {"as it was", "A\\F", "A\\F", "", 100, QPointF(10, 20)},
        {"mirrored", "A\\F", "P\\F", "", 100, QPointF(90, 20)},
        {"of another size", "A\\F", "A\\F", "", 50, {}},
        {"the image says so", "A\\F", "P\\F", "YES", 100, QPointF(10, 20)},
        {"the image says no", "A\\F", "A\\F", "NO", 100, {}},
    };
    for (const auto& c : cases)
        // The analysed image is loaded or not, and may leave it to the report how it lies.
        for (const auto& [isLoaded, tellsSides] : {std::pair(false, false), {true, false}, {true, true}}) {
            const auto shown = MakeHeader({{tag::PatientOrientation, c.shown}});
            shown->SetInt(tag::Columns, c.columns);
            shown->SetInt(tag::Rows, 60);
            TDataset& source = shown->MakeSequence(tag::SourceImageSequence).Add();
            source.SetString(tag::ReferencedSOPInstanceUID, "1.1");
            // An explicit statement overrules the comparison of orientations: with YES the point
            // stays at 10 though the sides differ, with NO there is no result though they agree.
            if (*c.preserved)
                source.SetString(tag::SpatialLocationsPreserved, c.preserved);
            TestImageItem image({});
            image.dataset = shown.get();
            const auto seen = MakeHeader({{tag::PatientOrientation, tellsSides ? c.seen : ""}});
            seen->SetInt(tag::Columns, 100);
            seen->SetInt(tag::Rows, 60);

            CADReportedImage reported{{{.centre = {QPointF(10, 20)}}}};
            // The orientation is known from one source at a time, either the header of the
            // analysed image or the report.
            if (!tellsSides)
                reported.patientOrientation = c.seen;
            // Without the analysed image its size has to come from the report, or the change to 50
            // columns couldn't be noticed.
            if (!isLoaded)
                reported.size = {100, 60};
            // The last argument looks up the header of an analysed image and returns null when it
            // isn't loaded.
            const auto found = FindResult({.images = {{"1.1", std::make_shared<CADReportedImage>(reported)}}},
                image, [&, isLoaded = isLoaded](const QString&) { return isLoaded ? seen.get() : nullptr; });
            ASSERT_EQ(found != nullptr, c.place.has_value()) << c.name;
            if (found) {
                EXPECT_EQ(found->findings[0].centre[0], *c.place) << c.name;
            }
        }
}
