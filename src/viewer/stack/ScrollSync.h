// Series that scroll together.
#pragma once

#include <vector>

class TSeriesArea;

// The areas of all windows that the settings let scroll together with this one.
std::vector<TSeriesArea*> CollectSyncSeriesAreas(TSeriesArea& area);

// The user moved the area by so many images: the others follow by as many, or to the place in the patient
// that the area shows now.
void ScrollOthers(TSeriesArea& area, int images);
