// Which series stands in which area of a viewer window.
#pragma once

#include "interfaces/SeriesPlacement.h"

class ISeriesArea;
class ISeriesGrid;

// Patients are mixed in a window only when the user wants it. With the mammography module, mammograms take
// the places that readers expect.
class TSeriesPlacement : public ISeriesPlacement
{
public:
    QString GetServiceName() const override { return QStringLiteral("Series Placement"); }

    bool HasRoom(const TSeries& series, IImageItem& firstImage) const override;
    bool LayOut(const IImageItem& image) override;
    void Place(TSeries& series, IImageItem& firstImage) override;
    void ShowDocument(const std::shared_ptr<IDataItem>& document) override;
};

// Whether the series has something to show other than MR localizers.
bool HasImages(const TSeries& series);

// Divides the window into so many areas, with one image in each.
void DivideGrid(ISeriesGrid& grid, int columns, int rows);

// Shows the patient's series, counted over all studies, from the given one on in the areas that are free.
// Those with nothing but MR localizers are left out. With the mammography module, mammograms take the places
// that readers expect.
void ShowSeries(ISeriesGrid& grid, int patientKey, int firstSeries, bool clearFirst);

// Shows the series that follow the first shown one in the free areas behind it. Those without images and
// those that are shown already are left out.
void FillFollowingAreas(const ISeriesGrid& grid);

// An area of the window for an image that is acquired now. When all are taken, the patient's series move on
// by one place, and his last one makes room. One on which the user draws stays where it is, if there is
// another. Null when there are only other patients' images.
ISeriesArea* PrepareSeriesAreaForScan(ISeriesGrid& grid, int patientKey);
