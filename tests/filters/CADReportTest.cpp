/*
 * Builds the tree of a mammography CAD report by hand and checks what ReadCADReport makes of it.
 * Small helpers create the images, findings, places and probabilities; a place points back to its
 * image by position in the tree. The reader has to sort the findings by image, drop those that
 * belong to no single one, and tell whether the analysis succeeded.
 */
#include "filters/annotation/CADReport.h"

#include "data/reports/StructuredReport.h"

#include <gtest/gtest.h>

namespace {

BasicCode Dicom(const char* value)
{
    return {.value = value, .scheme = "DCM"};
}

ContentItem Image(const QString& uid)
{
    return {.relationship = RelationshipType::Contains, .type = ValueType::Image, .sopInstanceUID = uid};
}

ContentItem Place(const char* name, const char* graphic, std::vector<QPointF> points, int image)
{
    // The position is a path counted from 1: the root, then its child. {1, 2} therefore means the
    // second child of the root, the image "1.2", so the images must stay in front of the findings.
    const ContentItem reference{.relationship = RelationshipType::SelectedFrom,
        .type = ValueType::ByReference,
        .position = {1, image}};
    return {.type = ValueType::SpatialCoordinates,
        .name = Dicom(name),
        .text = graphic,
        .points = std::move(points),
        .children = {reference}};
}

ContentItem Probability(const char* percent)
{
    return {.type = ValueType::Number, .name = Dicom("111047"), .text = percent};
}

ContentItem Finding(const char* kind, std::vector<ContentItem> properties)
{
    return {.type = ValueType::Code,
        .name = Dicom("111059"),
        .code = {.value = kind},
        .children = std::move(properties)};
}

}

// The findings of two images, the first two items of the report.
TEST(CADReport, TellsWhatWasFoundOnEachImage)
{
    const std::vector<QPointF> point{{5, 6}};
    const std::vector<QPointF> circle{{5, 6}, {9, 6}};
    SRDocument document;
    // The third finding points to images 1 and 2 and the fourth to none, so neither may appear.
    // "0,75" with its comma is no number, and its probability becomes a value above 100. Image
    // "1.3" has an entry although nothing was found on it.
    document.root.children = {Image("1.1"), Image("1.2"), Image("1.3"),
        Finding("F-01775", {Place("111010", "POINT", point, 1), Probability("87.5")}),
        Finding("F-01776",
            {Place("111010", "POINT", point, 2), Place("111041", "CIRCLE", circle, 2), Probability("0,75")}),
        Finding("F-01796", {Place("111010", "POINT", point, 1), Place("111041", "POLYLINE", circle, 2)}),
        Finding("F-01796", {Probability("99")}),
        {.type = ValueType::Code, .name = Dicom("111017"), .code = {.value = "111242"}}};
    const CADReport report = ReadCADReport(document);
    EXPECT_TRUE(report.hasSucceeded);
    ASSERT_EQ(report.images.size(), 3);
    EXPECT_TRUE(report.images.at("1.3")->findings.empty());

    ASSERT_EQ(report.images.at("1.1")->findings.size(), 1) << "places on two images are no finding";
    const CADFinding& first = report.images.at("1.1")->findings[0];
    EXPECT_EQ(first.probability, 87.5);
    EXPECT_FALSE(first.isCalcification);
    EXPECT_EQ(first.centreGraphic, CADGraphic::Point);
    EXPECT_EQ(first.centre, point);
    EXPECT_TRUE(first.outline.empty());

    ASSERT_EQ(report.images.at("1.2")->findings.size(), 1);
    const CADFinding& second = report.images.at("1.2")->findings[0];
    EXPECT_GT(second.probability, 100) << "unknown";
    EXPECT_TRUE(second.isCalcification);
    EXPECT_EQ(second.outlineGraphic, CADGraphic::Circle);
    EXPECT_EQ(second.outline, circle);

    // The status must stay the last child, as it is reached through back().
    document.root.children.back().code.value = "111244";
    EXPECT_FALSE(ReadCADReport(document).hasSucceeded);
}
