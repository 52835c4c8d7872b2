/*
 * Turns export options into the lines of text that show a user what an export will contain. Each
 * Describe collects the lines that are always present and hands them to Join along with a table of
 * flags and texts. Join adds the texts whose flag is set and formats the result.
 */
#include "frame/config/ExportOptions.h"

#include "frame/services/OrientationText.h"

#include <QStringList>

namespace {

struct OptionalLine
{
    bool shown;
    const char* text;
};

// The list comes by value, so it can be extended here. Lines a and b give "+ a\n+ b"; an empty
// list would still give a lone "+ ", so callers pass at least one line.
QString Join(QStringList lines, std::initializer_list<OptionalLine> optional)
{
    for (const OptionalLine& line : optional)
        if (line.shown)
            lines << QLatin1String(line.text);
    return QStringLiteral("+ ") + lines.join(QStringLiteral("\n+ "));
}

}

QString BitmapExportOptions::Describe() const
{
    QStringList lines;
    // The short text needs both values to be set, not merely equal: with setCenter false and zoom
    // set to 1, two lines appear, and the second says that the center stays as displayed.
    if (setCenter && centerX == 0 && centerY == 0 && setZoom && zoomFactor == 1)
        lines << QStringLiteral("full image, not zoomed, not panned");
    else
        lines << (setZoom ? QStringLiteral("zoom factor is set to %1").arg(zoomFactor)
                          : QStringLiteral("zoom as currently displayed"))
              << (setCenter ? QStringLiteral("image center is set to %1/%2").arg(centerX).arg(centerY)
                            : QStringLiteral("image center as currently displayed"));

    // mirrorRotateState counts only while setMirrorRotate is on; a default Orientation stands for
    // an unturned image.
    if (!setMirrorRotate)
        lines << QStringLiteral("image rotated and mirrored as currently displayed");
    else if (mirrorRotateState == Orientation())
        lines << QStringLiteral("image not rotated, not mirrored");
    else
        lines << RotationStateToText(mirrorRotateState);

    return Join(lines,
        {
            {includePreprocessingFilter, "preprocessing filter"},
            {includeStandardFilter, "filter, LUT, dynamic"},
            {includeDicomOverlays, "DICOM overlays"},
            {includeMeasurements, "measurements overlay"},
            {includeAnnotations, "text annotations"},
        });
}

// The first line is fixed because these options have no zoom or center that could differ.
QString DicomExportOptions::Describe() const
{
    return Join({QStringLiteral("full image, not zoomed, not panned")},
        {
            {includePreprocessingFilter, "preprocessing filter"},
            {includeStandardFilter, "filter, LUT, dynamic"},
            {includeMeasurementsOverlay, "measurements overlay"},
            {includeShutter, "shutter"},
            {includeMirrorRotate, "mirror rotate state"},
            {applyCustomMirrorRotate, "custom mirror rotate state"},
        });
}
