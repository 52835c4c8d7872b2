/*
 * Checks how ReadFrameFacts gathers spacing, rescaling, window, plane and padding for one frame of
 * a DICOM header. Each test builds a dataset in memory, reads it with a frame index counted from
 * zero and compares the FrameFacts. A value may come from the frame's own item, from the shared
 * groups or from the top level, and one frame can mix these sources. Unusable values lead to a
 * fallback or to a missing fact, not to an error.
 */
#include "foundation/frames/FrameHeader.h"

#include "support/TestHeader.h"

#include <gtest/gtest.h>

namespace {

}

TEST(FrameHeader, OwnGroupsComeBeforeSharedOnesAndTheTop)
{
    const auto header =
        MakeHeader({{tag::RescaleIntercept, "-5"}, {tag::WindowCenter, "1"}, {tag::WindowWidth, "2"}});
    TDataset& shared = header->MakeSequence(tag::SharedFunctionalGroupsSequence).Add();
    shared.MakeSequence(tag::PixelMeasuresSequence).Add().SetString(tag::PixelSpacing, "0.5\\0.25");
    shared.MakeSequence(tag::PixelValueTransformationSequence).Add().SetString(tag::RescaleSlope, "2");
    // Items stand in frame order, so frame 0 needs this empty one; without it the groups below
    // would belong to frame 0.
    header->MakeSequence(tag::PerFrameFunctionalGroupsSequence).Add();
    TDataset& second = header->GetSequence(tag::PerFrameFunctionalGroupsSequence)->Add();
    second.MakeSequence(tag::PixelValueTransformationSequence).Add().SetString(tag::RescaleSlope, "3");
    TDataset& window = second.MakeSequence(tag::FrameVOILUTSequence).Add();
    window.SetString(tag::WindowCenter, "40");
    window.SetString(tag::WindowWidth, "400.5");

    const FrameFacts first = ReadFrameFacts(*header, 0);
    // DICOM gives the distance between rows first, while QSizeF starts with the width, so the two
    // numbers change places.
    EXPECT_EQ(first.pixelSpacing, QSizeF(0.25, 0.5));
    // The slope 2 is shared and the intercept -5 comes from the top: 2 * 10 - 5 = 15. Frame 1 has
    // its own slope 3 and gets 25.
    EXPECT_EQ(first.rescale.ToUnits(10), 15);
    EXPECT_EQ(first.window, (GreyWindow{2, 1}));
    const FrameFacts last = ReadFrameFacts(*header, 1);
    EXPECT_EQ(last.pixelSpacing, QSizeF(0.25, 0.5));
    EXPECT_EQ(last.rescale.ToUnits(10), 25);
    EXPECT_EQ(last.window, (GreyWindow{400.5, 40}));
    EXPECT_EQ(ReadFrameFacts(*header, 2).rescale.ToUnits(10), 15) << "a frame without groups";
}

TEST(FrameHeader, SpacingIsThatInThePatientWhenKnown)
{
    struct Case
    {
        const char* inPatient;
        const char* atDetector;
        QSizeF spacing;
        const char* magnification = "";
        bool isMagnified = false;
    };
    // A spacing counts only with two plausible values; otherwise the one at the detector is used,
    // and without that the size is 0 by 0. The magnification leaves the spacing as it is. It sets
    // the flag only when the detector's spacing was taken and the factor is large enough: 1.5 is,
    // 1.06 isn't.
    const Case kCases[] = {
        {"0.1\\0.2", "0.15\\0.3", {0.2, 0.1}},
        {"", "0.15\\0.3", {0.3, 0.15}},
        {"0\\0", "0.15\\0.3", {0.3, 0.15}},
        {"0.1", "", {0, 0}},
        {"1e-310\\0.8", "0.15\\0.3", {0.3, 0.15}}, // no image has that
        {"0.8\\1e9", "", {0, 0}},
        {"0.0001\\0.8", "", {0, 0}}, // nor that shape
        {"", "0.15\\0.3", {0.3, 0.15}, "1.5", true},
        {"", "0.15\\0.3", {0.3, 0.15}, "1.06"},
        {"0.1\\0.2", "0.15\\0.3", {0.2, 0.1}, "1.5"},
    };
    for (const Case& c : kCases) {
        const auto header =
            MakeHeader({{tag::PixelSpacing, c.inPatient}, {tag::ImagerPixelSpacing, c.atDetector},
                {tag::EstimatedRadiographicMagnificationFactor, c.magnification}});
        const FrameFacts facts = ReadFrameFacts(*header, 0);
        EXPECT_EQ(facts.pixelSpacing, c.spacing) << c.inPatient << ' ' << c.atDetector;
        EXPECT_EQ(facts.isMagnified, c.isMagnified) << c.inPatient << ' ' << c.magnification;
    }
}

TEST(FrameHeader, SlicesLieAlongTheirNormal)
{
    const auto oblique = MakeHeader(
        {{tag::ImagePositionPatient, "10\\20\\30"}, {tag::ImageOrientationPatient, "2\\0\\0\\0\\0\\-3"}});
    const auto plane = ReadFrameFacts(*oblique, 0).plane;
    ASSERT_TRUE(plane);
    // Both directions are scaled to unit length. Their cross product (1,0,0) x (0,0,-1) is the
    // normal (0,1,0), so the slice position is the y of the corner, 20.
    EXPECT_EQ(plane->row, (Vector3{1, 0, 0}));
    EXPECT_EQ(plane->column, (Vector3{0, 0, -1}));
    EXPECT_DOUBLE_EQ(plane->SlicePosition(), 20);

    const auto flat = MakeHeader(
        {{tag::ImagePositionPatient, "10\\20\\30"}, {tag::ImageOrientationPatient, "0\\0\\0\\0\\5\\0"}});
    const auto cut = MakeHeader(
        {{tag::ImagePositionPatient, "10\\20"}, {tag::ImageOrientationPatient, "1\\0\\0\\0\\1\\0"}});
    for (const TDataset* header : {flat.get(), cut.get()})
        EXPECT_FALSE(ReadFrameFacts(*header, 0).plane);
}

TEST(FrameHeader, OnePositionIsThatOfTheFirstFrame)
{
    const auto header = MakeHeader(
        {{tag::ImagePositionPatient, "10\\20\\30"}, {tag::ImageOrientationPatient, "1\\0\\0\\0\\1\\0"}});
    // -1 stands for a frame without a plane. The header is read anew in each call, so later
    // changes to it count.
    const auto height = [&](int frame) {
        const auto plane = ReadFrameFacts(*header, frame).plane;
        return plane ? plane->position.z : -1;
    };
    EXPECT_EQ(height(0), 30);
    EXPECT_EQ(height(2), -1) << "it may lie anywhere";
    // Only the difference from the first offset matters: 30 + (5 - 0) and 30 + (35 - 30) both give
    // 35. Frame 3 has no offset and so no plane.
    for (const char* offsets : {"0\\2.5\\5", "30\\32.5\\35"}) { // from the first one, or from the origin
        header->SetString(tag::GridFrameOffsetVector, offsets);
        EXPECT_EQ(height(0), 30);
        EXPECT_EQ(height(2), 35);
        EXPECT_EQ(height(3), -1);
    }
    // All frames of a film may share one.
    header->MakeSequence(tag::SharedFunctionalGroupsSequence)
        .Add()
        .MakeSequence(tag::PlanePositionSequence)
        .Add()
        .SetString(tag::ImagePositionPatient, "10\\20\\40");
    // The shared position wins over the one at the top and needs no offset.
    EXPECT_EQ(height(3), 40);
}

TEST(FrameHeader, PaddingHasTheSignOfThePixels)
{
    struct Case
    {
        int isSigned;
        int bitsStored;
        int value;
        int limit;
        std::optional<PixelRange> padding;
    };
    // The limit may be smaller than the value, as 4000 is than 4095; the range still comes out in
    // ascending order.
    const Case kCases[] = {
        {1, 16, 0xF830, 0xF830, PixelRange{-2000, -2000}},
        {0, 16, 0xF830, 0xF830, PixelRange{63536, 63536}},
        {1, 16, 0xF830, 0xFC00, PixelRange{-2000, -1024}},
        {0, 12, 4095, 4000, PixelRange{4000, 4095}},
    };
    for (const Case& c : kCases) {
        TDataset header;
        EXPECT_FALSE(ReadFrameFacts(header, 0).padding);
        header.SetInt(tag::PixelRepresentation, c.isSigned);
        header.SetInt(tag::BitsStored, c.bitsStored);
        // Written as unsigned even for signed pixels, so the sign has to come from the pixel
        // representation: 0xF830 is 63536, or 63536 - 65536 = -2000.
        header.Put(TElement::CreateFromInteger(tag::PixelPaddingValue, c.value, VR::US));
        header.Put(TElement::CreateFromInteger(tag::PixelPaddingRangeLimit, c.limit, VR::US));
        EXPECT_EQ(ReadFrameFacts(header, 0).padding, c.padding) << c.value;
    }
}
