#include "viewer/views/ViewItemCloner.h"

#include "data/container/SeriesConnection.h"
#include "interfaces/DataItem.h"
#include "interfaces/MadePicture.h"
#include "platform/Exception.h"

std::shared_ptr<IViewItem> TViewItemCloner::CloneViewItem(const std::shared_ptr<IViewItem>& source)
{
    if (!source)
        throw Exception(QStringLiteral("Source view item is not assigned."));
    auto item = source->GetDataItem();
    if (!item)
        throw Exception(QStringLiteral("DataItem of source view item is not assigned."));
    if (const auto made = Supports<IMadePicture>(item))
        item = made->MakeCopy();
    auto copy = CreateViewItem(item);
    if (!copy)
        throw Exception(QStringLiteral("Cannot create View from Dataitem."));

    for (const auto& setting : source->GetFilterSettings().GetSettings()) {
        const auto own = setting->Clone();
        own->SetActive(setting->GetActive());
        copy->GetFilterSettings().PutSetting(own);
    }
    return copy;
}
