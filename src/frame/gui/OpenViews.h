// Views that a dialog keeps. While it waits for the user, another program may bring the next patient.
#pragma once

#include <memory>
#include <vector>

class IDataItem;
class IViewItem;

// The image of the view, to be asked for after each wait. Raises when it was closed meanwhile, with a text
// for the user.
std::shared_ptr<IDataItem> RequireOpen(const IViewItem& view);
void RequireOpen(const std::vector<std::shared_ptr<IViewItem>>& views);
