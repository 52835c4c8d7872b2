/*
 * Asks each view for its image anew and throws at the first that no longer has one; an empty list
 * passes.
 */
#include "frame/gui/OpenViews.h"

#include "foundation/texts/Texts.h"
#include "interfaces/ViewItem.h"
#include "platform/Exception.h"

std::shared_ptr<IDataItem> RequireOpen(const IViewItem& view)
{
    if (auto item = view.GetDataItem())
        return item;
    throw Exception(Text(text::ImagesClosedMeanwhile));
}

void RequireOpen(const std::vector<std::shared_ptr<IViewItem>>& views)
{
    for (const auto& view : views)
        RequireOpen(*view);
}
