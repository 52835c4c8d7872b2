// Makes the views of images.
#pragma once

#include "interfaces/ViewItem.h"

class TDicomViewFactory : public IViewFactory
{
public:
    QString GetServiceName() const override { return QStringLiteral("DICOM Image View"); }

    // Answers 1 for an image whose pixel description the view can show, and 0 for any other item.
    int Accepts(const IDataItem& item) const override;
    std::shared_ptr<IViewItem> CreateViewItem(const std::shared_ptr<IDataItem>& item, int frame) override;
};
