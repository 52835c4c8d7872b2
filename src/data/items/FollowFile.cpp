/*
 * Points an item to a file that can still be opened. An item for which GetLoaded is false gets a
 * temporary copy of the file its source has kept, if there is one. The others are looked up by
 * file name and SOP Instance UID once their file no longer exists, and take over the new place if
 * it can be resolved.
 */
#include "data/items/FollowFile.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/folders/Paths.h"
#include "interfaces/Application.h"
#include "interfaces/SourceFile.h"
#include "platform/TempFile.h"

#include <QFile>

namespace {

void BringBackFile(IDataItem& item)
{
    const auto* source = dynamic_cast<const ISourceFile*>(&item);
    const QString kept = source ? source->FindKept() : QString();
    if (kept.isEmpty())
        return;
    const QString copy = GetTempFileName(QStringLiteral("Kept*.~dcm"));
    if (!CopyFileOver(kept, copy)) {
        QFile::remove(copy);
        return LogWarning(
            QStringLiteral("DataLoader"), QStringLiteral("The file %1 can't be written.").arg(copy));
    }
    // Set only after the whole copy is written: the option lets the item delete the file it names,
    // which must not be the kept one.
    item.SetFileName(copy);
    item.SetOptions(item.GetOptions() | DataItemOption::TemporaryCopy); // the copy is deleted with the item
}

}

void FollowFile(IDataItem& item)
{
    if (!item.GetLoaded())
        return BringBackFile(item);
    if (IsExistingFile(item.GetFileName()) || !FindService<IApplication>())
        return;
    const auto found = GetPaths().FindMoved(item.GetFileName(), item.GetSOPInstanceUID());
    if (!found->IsResolved())
        return;
    item.SetFileName(found->GetFullImagePath());
    item.SetFullPath(found);
}
