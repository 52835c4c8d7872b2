// Whose image it is, how large it is and how it lies.
#pragma once

#include "filters/annotation/AnnotationLayouts.h"
#include "filters/drawing/ImageTexts.h"
#include "filters/framework/Filter.h"

// Draws texts in the corners, rulers, and the letters of the patient's sides. An inactive setting keeps a
// view free of them; disabling the filter does that for all.
class TAnnotationFilter : public TFilter, public IImageTexts
{
public:
    TAnnotationFilter(); // reads the layouts of the texts

    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
    std::vector<QRectF> FindTexts(const IViewItem& view) const override;

private:
    void Annotate(
        const IViewItem& view, QPainter& painter, QSize size, std::vector<QRectF>* places = nullptr) const;

    const AnnotationLayouts m_layouts;
};
