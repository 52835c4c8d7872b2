/*
 * Leads from a loaded image back to its row: the picture folder picks the database, and the
 * image's identifiers then select the row in it.
 */
#include "database/store/ShownImage.h"

#include "foundation/identity/DicomIdfrs.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "interfaces/DataItem.h"

ImageDatabase DatabaseOf(const IDataItem& item)
{
    for (const TDatabaseItem& database : MultiDatabaseConfig().GetAllDatabases())
        if (PicturesOf(database) == item.GetPictureFolder())
            return FoldersOf(database);
    // Reached when no configured database has the item's picture folder.
    return GetCurrentDatabase();
}

std::optional<ShownImage> FindShownImage(const IDataItem& item)
{
    const ImageDatabase database = DatabaseOf(item);
    const TDicomIdfrs shown = TDicomIdfrs::CreateForItem(item);
    TImageKeys keys{.patient = shown.GetPatient(),
        .studyInstanceUID = shown.GetStudyInstanceUID(),
        .sopInstanceUID = shown.GetSOPInstanceUID()};
    auto found = FindImages(SelectByKeys(keys, ImageLevel::Image), database);
    // The study and SOP instance UIDs stay as keys, so the row is found under another patient too.
    if (found.empty()) { // the patient may have been corrected since
        keys.patient.reset();
        found = FindImages(SelectByKeys(keys, ImageLevel::Image), database);
    }
    // Several rows count as none, since nothing here tells which one is on display.
    if (found.size() != 1)
        return {};
    const TImageRecord& record = found.front().record;
    return ShownImage{database.file, record.instanceDBID, record.studyDBID};
}
