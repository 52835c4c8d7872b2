#include "data/items/FollowFile.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/folders/Paths.h"
#include "interfaces/Application.h"

void FollowFile(IDataItem& item)
{
    if (!item.GetLoaded() || IsExistingFile(item.GetFileName()) || !FindService<IApplication>())
        return;
    const auto found = GetPaths().FindMoved(item.GetFileName(), item.GetSOPInstanceUID());
    if (!found->IsResolved())
        return;
    item.SetFileName(found->GetFullImagePath());
    item.SetFullPath(found);
}
