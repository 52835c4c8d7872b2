/*
 * Makes one load action for a batch of files and hands each file to the data loader with it. The
 * action is announced first, to the wish or else to the general load actions, so a refused batch
 * loads nothing.
 */
#include "browser/sources/ViewerWish.h"

#include "browser/sources/DicomSource.h"
#include "data/container/LoadActions.h"
#include "foundation/services/PluginServices.h"

void LoadFiles(const std::shared_ptr<IViewerWish>& wish, std::vector<LoadItem> items)
{
    QStringList names;
    for (const LoadItem& item : items)
        names << item.fileName;
    const auto request = TLoadAction::CreateForFiles(names);
    if (!wish)
        GetLoadActions().Add(request);
    else if (!wish->Add(request))
        throw EMoveCancelled(QStringLiteral("The user has turned to other images."));
    IDataLoader& loader = RequireService<IDataContainer2>("IDataContainer2")->GetDataLoader();
    for (LoadItem& item : items) {
        item.action = request;
        loader.Load(item);
    }
}
