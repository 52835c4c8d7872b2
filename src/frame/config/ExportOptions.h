// What of the displayed image goes into an exported picture or DICOM object.
#pragma once

#include "interfaces/Geometry.h"

#include <QString>

struct BitmapExportOptions
{
    bool includePreprocessingFilter = false;
    bool includeStandardFilter = false; // the other filters, and the window-level curve
    bool includeDicomOverlays = false;
    bool includeMeasurements = false;
    bool includeAnnotations = false;
    // What isn't set stays as it is displayed.
    bool setZoom = false;
    float zoomFactor = 0; // 0.2 to 5
    bool setMirrorRotate = false;
    Orientation mirrorRotateState = {};
    bool setCenter = false;
    float centerX = 0;
    float centerY = 0;
    int width = 0; // of the picture in pixels
    int height = 0;
    bool grayscale = false;

    // Lines for the user that begin with "+ ".
    QString Describe() const;

    bool operator==(const BitmapExportOptions&) const = default;
};

struct DicomExportOptions
{
    bool includePreprocessingFilter = false;
    bool includeStandardFilter = false;
    bool includeMeasurementsOverlay = false;
    bool includeMarkers = false; // the side markers
    bool includeShutter = false; // what lies outside it becomes black for good
    bool includeMirrorRotate = false;
    bool applyCustomMirrorRotate = false; // the state below in place of the displayed one
    Orientation customMirrorRotateState = {};

    QString Describe() const;

    bool operator==(const DicomExportOptions&) const = default;
};
