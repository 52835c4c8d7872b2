// The enhancements of a view that go with an export.
#pragma once

#include "interfaces/ViewItem.h"

// The enhancements that work on the view, in the order in which they run. Preprocessing is what the library
// of another maker does; the others are this program's own.
std::vector<std::shared_ptr<IFilterSetting>> ChooseEnhancements(
    const IViewItem& view, bool withPreprocessing, bool withOthers);
