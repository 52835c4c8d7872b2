// Copies of views.
#pragma once

#include "interfaces/ViewItem.h"

class TViewItemCloner
{
public:
    // A view of the same frame, or of another, with settings of its own that have the same values, for
    // whoever prints or exports it: he changes it as needed, and the user's view stays as it is. It is in no
    // tile. What the user has switched off on the screen is there, since prints and exports ask anew whether
    // they have texts, measurements and overlays. Scout lines aren't: they tell what else was on the screen.
    // An image that was smaller than its tile is shown whole. Raises when the source is null or has no image
    // any more. Any thread, but for pictures that change while they are shown (IMadePicture).
    static std::shared_ptr<IViewItem> CloneViewItem(
        const std::shared_ptr<IViewItem>& source, std::optional<int> frame = {});
};
