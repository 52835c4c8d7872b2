/*
 * Asks the view's annotation filter where its texts lie; without a setting, a running filter or
 * the IImageTexts interface the list is empty.
 */
#include "filters/drawing/ImageTexts.h"

#include "interfaces/ViewItem.h"

std::vector<QRectF> FindTextsOn(const IViewItem& view)
{
    const auto setting = view.FindFilterSetting(filterid::Annotation);
    const bool isShown = setting && view.GetFilterSettings().Runs(filterid::Annotation);
    const auto* texts = isShown ? dynamic_cast<const IImageTexts*>(&setting->GetFilter()) : nullptr;
    return texts ? texts->FindTexts(view) : std::vector<QRectF>();
}
