// Texts on images that others shall not cover.
#pragma once

#include <QRectF>

#include <vector>

class IViewItem;

// A filter that writes such texts.
class IImageTexts
{
public:
    virtual ~IImageTexts() = default;
    // Where the texts lie on the view's picture, in its pixels. Any thread.
    virtual std::vector<QRectF> FindTexts(const IViewItem& view) const = 0;
};

// None while they are switched off.
std::vector<QRectF> FindTextsOn(const IViewItem& view);
