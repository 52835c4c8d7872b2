// The enhancements of a view that go with an export.
#pragma once

#include "interfaces/ViewItem.h"

// Those that work on the view, in the order in which they run, as far as they are wanted: preprocessing is
// that of the other maker's library.
std::vector<std::shared_ptr<IFilterSetting>> ChooseEnhancements(
    const IViewItem& view, bool withPreprocessing, bool withOthers);
