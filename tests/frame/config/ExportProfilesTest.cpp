/*
 * Compares the text in which export options describe themselves, one line for each setting, for
 * some of the built-in profiles and for options set by hand.
 */
#include "frame/config/ExportProfiles.h"

#include <gtest/gtest.h>

TEST(ExportOptions, DescribeThemselves)
{
    const TExportProfiles profiles;
    EXPECT_EQ(profiles.BitmapPairA.Selected().options.Describe().toStdString(),
        "+ full image, not zoomed, not panned\n+ image rotated and mirrored as currently displayed\n"
        "+ preprocessing filter\n+ filter, LUT, dynamic");
    EXPECT_EQ(profiles.AviExport.options.Describe().toStdString(),
        "+ full image, not zoomed, not panned\n+ image not rotated, not mirrored");

    // Zoom and centre are left at their defaults, which follow the display. Orientation(1) reads
    // as 90° without mirroring.
    BitmapExportOptions turned;
    turned.setMirrorRotate = true;
    turned.mirrorRotateState = Orientation(1);
    EXPECT_EQ(turned.Describe().toStdString(),
        "+ zoom as currently displayed\n+ image center as currently displayed\n+ 90°, not mirrored");

    // Markers have no line.
    EXPECT_EQ(profiles.DicomPairA.selected, 2);
    EXPECT_EQ(profiles.DicomPairA.Selected().options.Describe().toStdString(),
        "+ full image, not zoomed, not panned");
    // An import profile has no description itself and is turned into DICOM export options first.
    EXPECT_EQ(MakeDicomExportOptions(profiles.ImportProfile2).Describe().toStdString(),
        "+ full image, not zoomed, not panned\n+ mirror rotate state");
}
