#include "import/DatabaseImporter.h"

#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "data/items/FollowFile.h"
#include "data/items/UnsavedScans.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "database/correct/Corrections.h"
#include "database/records/RJournal.h"
#include "database/store/Companions.h"
#include "database/store/KnownImage.h"
#include "database/store/ShownImage.h"
#include "export/ViewParts.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/files/SaveFile.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ExportProfiles.h"
#include "frame/services/ServiceAccessors.h"
#include "import/HeaderEditor.h"
#include "import/ImportParameterDialog.h"
#include "import/ImportTexts.h"
#include "interfaces/DataBase.h"
#include "interfaces/ImageNames.h"
#include "platform/MainThread.h"
#include "platform/TempFile.h"
#include "viewer/studies/ImageImport.h"
#include "viewer/views/StateFiles.h"

#include <QFile>
#include <QFileInfo>
#include <QScopeGuard>

namespace {

void AskUser(IDataItem& item, ImportDialog dialog)
{
    const DataItemOptions options = item.GetOptions();
    bool isConfirmed = true;
    if (dialog == ImportDialog::HeaderEditor && options.testFlag(DataItemOption::Scanned))
        isConfirmed = EditHeader(item, HeaderEditing::Stored);
    else if (dialog == ImportDialog::DateAndComment
        && (options & (DataItemOption::VideoFrame | DataItemOption::TemporaryFile)))
        isConfirmed = AskImportParameters(item);
    if (!isConfirmed)
        throw EImportCancelled(QStringLiteral("Import aborted by user."));
}

// The view has all that the user did to the image; null when the image was never on the screen.
std::shared_ptr<IViewItem> FindOrMakeView(const std::shared_ptr<IDataItem>& item)
{
    if (auto view = FindView(*item))
        return view;
    if (item->LastViewSettings().empty())
        return nullptr;
    const auto view = CreateViewItem(item);
    if (view)
        view->LoadState();
    return view;
}

FilterSettings TakeUserSettings(const IViewItem& view)
{
    FilterSettings changed;
    for (const auto& setting : GetLastingSettings(view))
        if (setting->GetUserRevision() > 0)
            changed.push_back(setting->Clone());
    return changed;
}

// The user may go on drawing while the image is being stored.
class EChangedMeanwhile : public EAbort
{
    using EAbort::EAbort;
};

void RequireUnchanged(const IDataItem& item, const FilterSettings& stored)
{
    const auto revisionOf = [](const auto& setting) { return setting->GetUserRevision(); };
    bool isSame = true;
    Synchronize([&] {
        const auto view = FindView(item);
        isSame = !view || std::ranges::equal(TakeUserSettings(*view), stored, {}, revisionOf, revisionOf);
    });
    if (!isSame)
        throw EChangedMeanwhile(Text(text::ChangedWhileStoring));
}

// Whoever shows an image records its window. One that the user chose for a series holds for the images, too,
// that he hasn't seen with it. One that the program chose is no change of a file that came as it is; an image
// that was made here keeps it for other workstations.
void TakeWindow(const IViewItem& view, IDataItem& item)
{
    TDataset& overrides = OverridesOf(item);
    const auto setting =
        std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(filterid::WindowLevel));
    if (setting && setting->GetUserRevision() > 0 && setting->GetValues().window > 0) {
        const WindowLevelValues values = setting->GetValues();
        overrides.SetFloat(tag::WindowCenter, values.level);
        overrides.SetFloat(tag::WindowWidth, values.window);
    } else if (!item.GetOptions().testFlag(DataItemOption::Scanned)) {
        overrides.Remove(tag::WindowCenter);
        overrides.Remove(tag::WindowWidth);
    }
}

// The window of the header needs no second place, and may be one of several there.
void DropOwnWindow(IDataItem& item)
{
    const auto* image = dynamic_cast<const IImageItem*>(&item);
    TDataset& overrides = OverridesOf(item);
    if (!image || !overrides.Find(tag::WindowWidth))
        return;
    const GreyWindow recorded{overrides.GetFloat(tag::WindowWidth), overrides.GetFloat(tag::WindowCenter)};
    for (int frame = 0; frame < image->GetFrameCount(); ++frame)
        if (image->GetFrameFacts(frame).window == recorded) {
            overrides.Remove(tag::WindowWidth);
            overrides.Remove(tag::WindowCenter);
            return;
        }
}

// Whether the companion file has these settings already.
bool Holds(const QString& fileName, const FilterSettings& settings)
{
    const TIniFile stored = TIniFile::Load(fileName);
    const TIniFile own(SettingsText(settings));
    return std::ranges::all_of(own.Sections(), [&](const QString& section) {
        return std::ranges::all_of(own.Entries(section),
            [known = stored.Entries(section)](const QString& entry) { return known.contains(entry); });
    });
}

void SaveText(const QString& fileName, const QByteArray& text)
{
    if (!text.isEmpty())
        SaveFile(fileName, text);
}

// A file that is there stays: what it lacks would be lost.
void WriteCompanion(const QString& image, Companion companion, const QByteArray& text, FilterSettings changed)
{
    const QFileInfo file(image);
    const QString name = file.path() + u'/' + CompanionFileName(file.fileName(), companion);
    std::erase_if(changed, [&](const auto& setting) {
        return IsMeasurement(*setting) != (companion == Companion::Measurements);
    });
    if (!IsExistingFile(name))
        return SaveText(name, text);
    if (!changed.empty() && !Holds(name, changed))
        throw EAbort(Text(text::StoredWithOtherData));
}

// Nothing of the new image may be missing in the stored one, which has the same UID.
void RequireSameImage(const TDataset& overrides, const QString& file, const QString& storedFile)
{
    TDicomObject image;
    TDicomObject stored;
    image.LoadFromFile(file);
    stored.LoadFromFile(storedFile);
    bool isSame = CompareWithStored(image, storedFile) == KnownImage::Same;
    for (const auto& element : overrides) {
        const DicomTag tag = element->GetTag();
        // The window is compared with the view settings.
        const bool isWindow = tag == tag::WindowCenter || tag == tag::WindowWidth;
        isSame = isSame && (isWindow || stored.Data().GetString(tag) == element->GetAsString().trimmed());
    }
    if (!isSame)
        throw EAbort(Text(text::StoredWithOtherData));
}

// An image that was made here belongs to its study, whose patient may have been corrected since, in the
// database alone or together with the images that were there. Answers what differs in the image.
AttributeValues FindCorrections(const IDataItem& item, const TDataset& image, const QString& database)
{
    constexpr DataItemOptions kFromOutside = {DataItemOption::OpenedFile, DataItemOption::FromMedium};
    if (item.GetOptions() & kFromOutside)
        return {}; // the file's own header names the patient
    const IConnection connection = GetConnection(database);
    const PatientIdentity known{.id = item.GetPatientID(), .name = item.GetPatientName()};
    const auto study =
        FindOpenedStudy({.patient = known, .studyInstanceUID = item.GetStudyInstanceUID()}, connection);
    if (!study)
        return {};
    TDBPatient patient;
    patient.LoadByID(study->patientDBID, connection);
    const bool isAcquired = IsUnsavedScan(item.GetFileName()); // then the rows gave it all that follows
    AttributeValues values;
    if (isAcquired || patient.GetIdentity() != known)
        values = ValuesOf(patient);
    if (isAcquired)
        std::ranges::move(ValuesOf(*study), std::back_inserter(values));
    std::erase_if(values, [&](const AttributeValue& value) {
        // The row doesn't know the time with its fractions, nor each device. Not all describe the study.
        const bool isOfImage = value.tag == tag::StudyTime || value.tag == tag::StationName
            || (value.tag == tag::StudyDescription && !image.Find(value.tag));
        return isOfImage || image.GetString(value.tag).trimmed() == value.value.trimmed();
    });
    return values;
}

// A row that the acquisition has written already gets the UID of the stored image.
void WriteJournal(const IDataItem& item, const QString& storedFile)
{
    try {
        TDicomObject image;
        image.LoadFromFile(storedFile);
        const QString uid = image.Data().GetString(tag::SOPInstanceUID);
        if (TRJournal::UpdateSOPInstanceUID(item.GetSOPInstanceUID(), uid) == 0)
            TRJournal::Add(image.Data());
    } catch (const std::exception& error) {
        LogError(QStringLiteral("Exposure journal"), QString::fromUtf8(error.what()));
    }
}

}

TDatabaseImporter::TDatabaseImporter(ImportDialog dialog, WaitForUser waitForUser)
    : m_dialog(dialog)
    , m_waitForUser(std::move(waitForUser))
{
}

QString TDatabaseImporter::Import(const std::shared_ptr<IDataItem>& item)
{
    if (item->GetLoaded())
        return item->GetFileName();
    if (!DatasetOf(item.get()))
        throw EAbort(Text(text::PictureWithoutPatient));
    FollowFile(*item);
    Synchronize([&] { AskUser(*item, m_dialog); });
    constexpr int kTries = 3;
    for (int tries = 1;; ++tries)
        try {
            return ImportAsShown(item);
        } catch (const EChangedMeanwhile&) {
            if (tries == kTries)
                throw;
        }
}

FilterSettings TDatabaseImporter::ChangesSince(const IViewItem& view) const
{
    FilterSettings changes = TakeUserSettings(view);
    std::erase_if(changes, [this](const auto& setting) {
        return std::ranges::any_of(m_stored,
            [&](const auto& stored) { return stored->GetUserRevision() == setting->GetUserRevision(); });
    });
    return changes;
}

// The user may look at another one than that for whose study the image was made, or beside which it was
// opened.
QString TDatabaseImporter::DatabaseOf(const IDataItem& item)
{
    const QString own = DatabaseOfScan(item.GetFileName());
    return own.isEmpty() ? ::DatabaseOf(item).file : own;
}

QString TDatabaseImporter::ImportAsShown(const std::shared_ptr<IDataItem>& item)
{
    Content content;
    Synchronize([&] { content = TakeContent(item); });
    const AttributeValues corrections =
        FindCorrections(*item, content.image.object->Data(), DatabaseOf(*item));
    content.isAsInFile = content.isAsInFile && corrections.empty();
    m_stored = content.changed;
    if (content.isAsInFile)
        return Store(*item, content, item->GetFileName());
    const QString copy = GetTempFileName(QStringLiteral("ImportItem*.tmp"));
    const auto removed = qScopeGuard([&] { QFile::remove(copy); });
    content.image.object->SaveToFile(copy);
    if (!corrections.empty())
        CorrectFile(copy, corrections);
    return Store(*item, content, copy);
}

TDatabaseImporter::Content TDatabaseImporter::TakeContent(const std::shared_ptr<IDataItem>& item)
{
    Content content;
    const auto view = Supports<IImageItem>(item) ? FindOrMakeView(item) : nullptr;
    if (view)
        TakeWindow(*view, *item);
    DropOwnWindow(*item);
    if (view) {
        const bool isScanned = item->GetOptions().testFlag(DataItemOption::Scanned);
        const TExportProfiles& profiles = ExportProfiles();
        DicomExportOptions options = TDicomExporter::ValidateViewItem(view).isEmpty()
            ? MakeDicomExportOptions(isScanned ? profiles.ImportProfile1 : profiles.ImportProfile2)
            : DicomExportOptions();
        // Side letters are written upright into the pixels, which have to lie as the user sees them.
        if (!ChooseParts(*view, options).markers.empty())
            options.includeMirrorRotate = true;
        const bool isNew = TDicomExporter::PixelDataNeedsModification(*view, options);
        content.image = TDicomExporter::ExportImage(
            view, isNew ? SeriesOfChanged(*view->GetImageItem()) : QString(), options);
        content.changed = TakeUserSettings(*view);
    } else {
        content.image.object = std::make_unique<TDicomObject>();
        content.image.object->LoadFromFile(item->GetFileName());
        TDataset& data = content.image.object->Data();
        if (data.GetString(tag::SOPInstanceUID) != DatasetOf(item.get())->GetString(tag::SOPInstanceUID))
            throw EAbort(Text(text::FileReplaced));
        MergeOverrides(*item, data);
    }
    content.isFromView = view != nullptr;
    content.overrides = OverridesOf(*item).Clone();
    content.isAsInFile = !content.image.pixelDataModified && content.overrides->GetCount() == 0;
    return content;
}

// The user may store the images of an open series one after the other: they have a series in common again.
QString TDatabaseImporter::SeriesOfChanged(const IImageItem& image)
{
    const QString uid = image.GetStoredSeriesInstanceUID();
    const auto instance = GetDataContainer2().FindInstance(TDicomIdfrs::CreateForItem(image));
    const auto series = instance ? instance->GetSeries() : nullptr;
    if (!series)
        return m_series.MapUid(uid);
    if (series->GetChangedSeriesUID().isEmpty())
        series->SetChangedSeriesUID(m_series.MapUid(uid));
    return series->GetChangedSeriesUID();
}

QString TDatabaseImporter::Store(const IDataItem& item, const Content& content, const QString& file) const
{
    const QString database = DatabaseOf(item);
    const auto store = GetDataBase()->OpenStore(database);
    bool isNew = true;
    try {
        content.isAsInFile ? store->Store(file) : store->StoreTemporary(file);
    } catch (const EDBStoreSOPInstanceOfAnother&) {
        throw;
    } catch (const EDBStoreSOPInstanceAlreadyExists&) {
        isNew = false;
    }
    const TUIDSet& result = store->GetResult();
    const QString stored = result.storagePath;
    if (stored.isEmpty())
        throw EAbort(QStringLiteral("DbStore returned empty StoragePath."));
    if (!isNew)
        RequireSameImage(*content.overrides, file, stored);
    if (QFileInfo(item.GetFileName()) == QFileInfo(stored))
        return stored; // the user opened the stored file itself, beside which its view keeps what he did

    try {
        if (content.isFromView) {
            WriteCompanion(stored, Companion::ViewSettings, content.image.viewSettings, content.changed);
            WriteCompanion(stored, Companion::Measurements, content.image.measurements, content.changed);
        } else {
            CopyCompanionFiles(item.GetFileName(), stored);
        }
        if (m_waitForUser)
            m_waitForUser(item);
        RequireUnchanged(item, content.changed);
    } catch (const std::exception&) {
        // Another try stores the image once more, and a changed one gets a new UID: there would be two.
        if (isNew && GetApplication()->GetDatabaseFile() == database)
            GetDataBase()->DeleteInstance({.sopInstanceUID = result.sopInstanceUID}, false);
        throw;
    }
    if (isNew && item.GetOptions().testFlag(DataItemOption::Scanned))
        WriteJournal(item, stored);
    return stored;
}
