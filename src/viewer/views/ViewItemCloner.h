// Copies of views.
#pragma once

#include "interfaces/ViewItem.h"

class TViewItemCloner
{
public:
    // A view of the same image, at its first frame, with settings of its own that have the same values. It is
    // in no tile: whoever prints or exports changes it as needed, and the user's view stays as it is. Raises
    // when the source is null or has no image any more.
    static std::shared_ptr<IViewItem> CloneViewItem(const std::shared_ptr<IViewItem>& source);
};
