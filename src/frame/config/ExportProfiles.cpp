/*
 * Builds the built-in export profiles and hands out the one set of them that the program shares.
 * The helpers derive picture options from a common base, the whole image at zoom 1, and the
 * constructor combines them with ids and names into single profiles and pairs. The names from Text
 * are copied when the set is built, so they stay as they were at the first call of ExportProfiles.
 */
#include "frame/config/ExportProfiles.h"

#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"

namespace {

// The whole image, as large as it fits.
BitmapExportOptions WholeImage()
{
    // The center stays at its default 0/0, which with zoom 1 is what Describe calls the full
    // image.
    return {.setZoom = true, .zoomFactor = 1, .setCenter = true};
}

BitmapExportOptions WholeImageUpright()
{
    BitmapExportOptions options = WholeImage();
    // The state itself keeps its default, so the displayed rotation and mirroring are overridden
    // by none.
    options.setMirrorRotate = true;
    return options;
}

BitmapExportOptions WholeImageFiltered(bool withPreprocessing)
{
    BitmapExportOptions options = WholeImage();
    options.includePreprocessingFilter = withPreprocessing;
    options.includeStandardFilter = true;
    return options;
}

}

DicomExportOptions MakeDicomExportOptions(const ImportProfile& profile)
{
    // Markers go in whatever the profile says; the options not named here, such as the shutter,
    // stay off.
    return {.includePreprocessingFilter = profile.preprocessingFilter,
        .includeStandardFilter = profile.standardFilter,
        .includeMarkers = true,
        .includeMirrorRotate = profile.mirrorRotate};
}

TExportProfiles::TExportProfiles()
{
    const QString processed = Text(text::AsDisplayed);
    const QString plain = Text(text::OriginalImage);

    FocusedImageExport = {3, QStringLiteral("Focused Image Export"), WholeImage()};
    WordImageExport = {4, QStringLiteral("Word Image Export"), WholeImageFiltered(false)};
    EMailImageExport = {5, QStringLiteral("EMail Image Export "), WholeImageFiltered(true)};
    AviExport = {6, QStringLiteral("Avi Export"), WholeImageUpright()};

    const BitmapExportProfile plainBitmap = {2, plain, WholeImageUpright()};
    // setZoom stays false, so the displayed zoom holds and the factor 1 is not applied.
    const BitmapExportOptions asDisplayed = {.includePreprocessingFilter = true,
        .includeStandardFilter = true,
        .includeMeasurements = true,
        .zoomFactor = 1};
    // The number after the array is the selected profile, counted from 1: here the processed one.
    BitmapPairA = {{{{1, processed, WholeImageFiltered(true)}, plainBitmap}}, 1};
    BitmapPairB = {{{{7, processed, asDisplayed}, plainBitmap}}, 1};

    const DicomExportProfile processedDicom = {1, processed,
        {.includePreprocessingFilter = true,
            .includeStandardFilter = true,
            .includeMarkers = true,
            .includeShutter = true,
            .includeMirrorRotate = true}};
    const DicomExportProfile plainDicom = {2, plain, {.includeMarkers = true}};
    // The closing true is withCompanionFiles.
    const DicomExportProfile mediumDicom = {3, processed,
        {.includePreprocessingFilter = true, .includeMarkers = true, .includeShutter = true}, true};
    // Selected 2 means index 1 of the array, so this pair starts with the plain profile while the
    // next two start with the processed one.
    DicomPairA = {{{processedDicom, plainDicom}}, 2};
    DicomPairB = {{{processedDicom, plainDicom}}, 1};
    DicomPairC = {{{mediumDicom, plainDicom}}, 1};

    // ImportProfile1 is left with everything off.
    ImportProfile2.mirrorRotate = true;
}

TExportProfiles& ExportProfiles()
{
    // Built at the first call. The reference isn't const, so a changed selection is seen by all
    // later callers.
    static TExportProfiles profiles;
    return profiles;
}
