// What a program that searches mammograms has found.
#pragma once

#include "filters/framework/Filter.h"

#include <QPointF>

enum class CADGraphic
{
    Other,
    Point,
    Polyline,
    Circle, // its centre and a point on it
    Ellipse // the ends of both axes
};

struct CADFinding
{
    double probability = 0;       // percent
    bool isCalcification = false; // a cluster, or single ones at the points of the outline
    CADGraphic centreGraphic = CADGraphic::Other;
    CADGraphic outlineGraphic = CADGraphic::Other;
    std::vector<QPointF> centre{}; // in image points
    std::vector<QPointF> outline{};

    bool operator==(const CADFinding&) const = default;
};

// The owner link of a mammogram that a report describes.
struct CADReportedImage
{
    std::vector<CADFinding> findings;
    // What the report tells of the image that the program has seen.
    QString patientOrientation{}; // as the attribute of that name
    QSize size{};                 // in pixels

    bool operator==(const CADReportedImage&) const = default;
};
using CADReportedImagePtr = std::shared_ptr<const CADReportedImage>;

// Outlines the findings from blue to red by their probability, and says where there are none. The user
// switches it on.
class TCADFindingsFilter : public TFilter
{
public:
    TCADFindingsFilter();

    bool CanHandle(IViewItem& view) const override; // mammograms
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};
