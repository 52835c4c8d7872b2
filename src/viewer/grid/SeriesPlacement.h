// Which series stands in which area of a viewer window.
#pragma once

class ISeriesGrid;

// Shows the patient's series, counted over all studies, from the given one on in the areas that are free.
// Those with nothing but MR localizers are left out. With the mammography module, mammograms take the places
// that readers expect.
void ShowSeries(ISeriesGrid& grid, int patientKey, int firstSeries, bool clearFirst);

// Shows the series that follow the first shown one in the areas behind it, when an area is free.
void FillFollowingAreas(const ISeriesGrid& grid);
