// Makes items from DICOM files.
#pragma once

#include "data/items/ImageFacts.h"
#include "interfaces/DataItem.h"

// Files with pixels become images; directories, reports and documents become data-set items; nothing else is
// taken.
class TDicomDataFactory : public IDataItemFactory
{
public:
    QString GetServiceName() const override;
    std::shared_ptr<IDataItem> CreateItem(const ItemSource& source) override;
    bool SupportsExtension(const QString& extension) const override;
    bool IsImageFactory() const override { return false; }
    bool IsDicomFactory() const override { return true; }
};

// How the user wants stored series to be parted.
SeriesSplitting ConfiguredSplitting();

// A step of start-up. Picture factories come before it.
void RegisterDicomDataFactory();
