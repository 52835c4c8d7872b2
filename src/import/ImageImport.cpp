/*
 * Stores images in the database for the viewer windows and opens files through TFileImport. Save
 * queues images for a background thread; Store works through them there, or in a caller's own
 * thread, and puts off those on which the user is still working. StoreOne imports one image and
 * then has the stored file loaded in its place. The open images and views are looked up in the
 * main thread through Synchronize, and m_turn lets one thread store at a time. RegisterImport
 * creates the service and the commands that call it.
 */
#include "import/ImageImport.h"

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/SeriesConnection.h"
#include "database/connection/ViewerDM2.h"
#include "filters/measurements/LabelEditor.h"
#include "filters/measurements/MeasurementTool.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "import/DatabaseImporter.h"
#include "import/ImportTexts.h"
#include "import/PictureFolder.h"
#include "interfaces/MadePicture.h"
#include "platform/MainThread.h"
#include "viewer/views/CompanionFiles.h"

#include <QApplication>
#include <QFileInfo>

#include <deque>
#include <thread>

namespace {

constexpr std::chrono::milliseconds kPatience(50); // with an image that the user works on

ISeriesArea* AreaOf(const TInstance& image)
{
    const auto series = image.GetSeries();
    const auto connection = series ? series->GetConnection() : nullptr;
    return connection ? connection->GetSeriesArea() : nullptr;
}

// Null when it was closed, or stored, meanwhile.
std::shared_ptr<TInstance> FindOpen(const std::shared_ptr<IDataItem>& item)
{
    // The identifiers may by now lead to the stored image that took the item's place; comparing
    // the item itself tells the two apart.
    const auto known = GetDataContainer2().FindInstance(TDicomIdfrs::CreateForItem(*item));
    return known && known->GetDataItem() == item ? known : nullptr;
}

// Nothing when the user has closed the image meanwhile.
std::optional<LoadItem> MakeReplacement(const std::shared_ptr<IDataItem>& item, const QString& storedFile)
{
    const auto known = FindOpen(item);
    if (!known)
        return {};
    const auto action = TLoadAction::CreateForFiles({storedFile});
    if (ISeriesArea* const area = AreaOf(*known))
        action->SetWindowTag(area->GetSeriesGrid()->GetOwner()->GetWindowTag());
    GetLoadActions().Add(action);
    return LoadItem{.fileName = storedFile,
        .action = action,
        .options = DataItemOption::NoHangingProtocol,
        .loaded = true,
        .replaced = item};
}

// What the user does until the stored image takes the place of the item is stored, too.
void StoreOne(TDatabaseImporter& importer, const std::shared_ptr<IDataItem>& item)
{
    const QString file = importer.Import(item);
    std::optional<LoadItem> replacement;
    // The user may close the image while it is being imported. It is stored then, and nothing is
    // left to replace.
    Synchronize([&] { replacement = MakeReplacement(item, file); });
    if (!replacement)
        return;
    GetDataContainer2().GetDataLoader().LoadNow(*replacement);
    Synchronize([&] {
        // An item that is no longer the open one is marked as stored under its new file, so that
        // CanBeSaved turns it down. If it is still open, it hasn't been replaced and remains
        // unsaved.
        if (!FindOpen(item)) { // whoever still holds the item needn't store it again
            item->SetOptions({});
            item->SetFileName(file);
            item->SetLoaded(true);
        }
        // The same identifiers now lead to the stored image. What the user changed after the
        // import isn't in its file; ChangesSince finds it, and it is saved separately.
        const auto stored = GetDataContainer2().FindInstance(TDicomIdfrs::CreateForItem(*item));
        const auto view = stored && stored->GetDataItem() != item ? FindView(*stored) : nullptr;
        if (!view)
            return; // nobody shows it, or its pixels have changed and it is another image
        if (const FilterSettings later = importer.ChangesSince(*view); !later.empty())
            RequireService<TCompanionFiles>("TCompanionFiles")->Save(*view, later);
    });
}

// Whether the user is still at work on it. Where a window keeps him from ending that, a text ends as it is.
bool IsInUse(const IDataItem& item)
{
    bool isInUse = false;
    Synchronize([&] {
        const auto view = FindView(item);
        if (!view || !IsInHand(*view))
            return;
        // While a modal dialog is open the user can't finish, and waiting for him would last as
        // long as the dialog. So the text is ended and the image counts as free.
        isInUse = !QApplication::activeModalWidget();
        if (!isInUse)
            TLabelEditor::EndAll();
    });
    return isInUse;
}

bool CanBeSaved(const CommandContext& context)
{
    const auto item = context.view ? context.view->GetDataItem() : nullptr;
    return item && !item->GetLoaded() && !Supports<IMadePicture>(item); // made pictures have no file
}

}

void TImageImport::Finalize()
{
    m_files.Stop();
    m_saving.Stop();
}

// Images that are being saved in the background are stored when their turn comes.
class TImageImport::TImporter : public IImageImporter
{
public:
    explicit TImporter(TImageImport& owner)
        : m_owner(owner)
    {
    }

    QString Import(const std::shared_ptr<IDataItem>& item) override
    {
        // Store holds the same mutex for a whole job, so an import from here waits until that job
        // is done.
        const std::lock_guard turn(m_owner.m_turn);
        return m_importer.Import(item);
    }

private:
    TImageImport& m_owner;
    TDatabaseImporter m_importer{ImportDialog::HeaderEditor};
};

bool TImageImport::CanStore() const
{
    return CanOpenDatabases();
}

std::unique_ptr<IImageImporter> TImageImport::CreateImporter()
{
    return std::make_unique<TImporter>(*this);
}

void TImageImport::ReplaceByStored(const std::shared_ptr<IDataItem>& item, const QString& storedFile)
{
    // Changes nothing if the item isn't open any more. This works in the caller's thread, without
    // the Synchronize of StoreOne, so it belongs in the main thread.
    if (const auto replacement = MakeReplacement(item, storedFile))
        GetDataContainer2().GetDataLoader().LoadNow(*replacement); // so that later drawings belong to it
}

void TImageImport::Open(const QStringList& files, IViewerWindow& window, const OpenedFiles& onEnd)
{
    const auto end = [onEnd](const QStringList& opened, const std::vector<FileImportFailure>& failures) {
        if (onEnd)
            onEnd(opened);
        if (!failures.empty())
            ShowMessage(ReportFailures(failures), MessageKind::Error);
    };
    // Keeps the tag rather than the window, which may be closed before the request is carried out.
    const FileImportRequest request{.files = files, .windowTag = window.GetWindowTag(), .onEnd = end};
    // Later: the program from which files are dropped waits for the end of the drop, not for an answer.
    RunInMainThread([this, request] { Guarded([&] { m_files.Execute(request); }); });
}

void TImageImport::Save(const std::vector<std::shared_ptr<IDataItem>>& items)
{
    if (!items.empty())
        m_saving.Enqueue({items, std::make_shared<TProgress>()});
}

std::vector<FileImportFailure> TImageImport::Store(
    const std::vector<std::shared_ptr<IDataItem>>& items, const std::stop_token& stop)
{
    return Store(Job{items, std::make_shared<TProgress>()}, stop);
}

std::vector<FileImportFailure> TImageImport::Store(const Job& job, const std::stop_token& stop)
{
    const std::lock_guard turn(m_turn);
    // Gives up when a stop is requested, so that an image in use doesn't hold up the end of the
    // thread.
    const auto waitForUser = [&](const IDataItem& item) {
        while (!stop.stop_requested() && IsInUse(item))
            std::this_thread::sleep_for(kPatience);
    };
    // Videos have an importer of their own because it asks for less: date and comment instead of
    // the header fields. Both serve the whole job.
    TDatabaseImporter importer(ImportDialog::HeaderEditor, waitForUser);
    TDatabaseImporter ofVideos(ImportDialog::DateAndComment, waitForUser);
    std::vector<FileImportFailure> failures;
    std::deque waiting(job.items.begin(), job.items.end());
    while (!waiting.empty() && !stop.stop_requested()) {
        // Images that were put off count as waiting: with 3 of 4 waiting it is 100 - 75 = 25. The
        // loop doesn't run for an empty job, so the divisor isn't zero.
        job.progress->SetPercent(static_cast<int>(100 - 100 * waiting.size() / job.items.size()));
        const auto item = waiting.front();
        waiting.pop_front();
        // An image in use goes to the end, so that the others needn't wait for it. If it is the
        // last one, the loop asks again every 50 ms.
        if (IsInUse(*item)) {
            waiting.push_back(item);
            std::this_thread::sleep_for(kPatience);
            continue;
        }
        bool isOpen = false;
        Synchronize([&] { isOpen = FindOpen(item) != nullptr; });
        if (!isOpen)
            continue; // the user pressed the button twice
        try {
            const bool isVideo = item->GetOptions().testFlag(DataItemOption::VideoFrame);
            StoreOne(isVideo ? ofVideos : importer, item);
        } catch (const EImportCancelled& cancelled) {
            // The flag keeps a cancelled image out of the user's report, but the caller of Store
            // still learns that it wasn't stored.
            failures.push_back({QFileInfo(item->GetFileName()).fileName(), cancelled.Message(), true});
        } catch (const std::exception& error) {
            const QString reason = QString::fromUtf8(error.what());
            LogError(QStringLiteral("Application"), QStringLiteral("Image was not imported: ") + reason);
            failures.push_back({QFileInfo(item->GetFileName()).fileName(), reason});
        }
    }
    return failures;
}

void RegisterImport()
{
    // The commands share ownership of the service, so it lives at least as long as they do.
    const auto import = std::make_shared<TImageImport>();
    TPluginServices::Instance().Register<IImageImport>(import);
    // Relies on CanBeSaved, which is false without a view.
    const auto save = [import](
                          const CommandContext& context) { import->Save({context.view->GetDataItem()}); };
    const auto saveAll = [import](const CommandContext&) {
        std::vector<std::shared_ptr<IDataItem>> items;
        for (const auto& image : GetDataContainer2().GetUnsavedInstances())
            items.push_back(image->GetDataItem());
        import->Save(items);
    };
    // The choice for actRawImageAutoImport is made once, at registration: without the setting the
    // command gets an empty function, and a later change of the setting doesn't reach it.
    GetPluginManager()->AddCommands({
        {.guid = "{2700CC8A-015F-4153-8A56-190256258BA3}",
            .name = "actSaveFocused",
            .category = "QueryDialogs",
            .caption = text::SaveShort,
            .hint = text::SaveTheActiveImage,
            .icon = "document-save",
            .keys = "Ctrl+S",
            .needs = CommandNeeds::Image,
            .run = save,
            .isPossible = CanBeSaved},
        {.guid = "{77AFEB23-C6E9-4688-A2D0-231AF869F475}",
            .name = "actSaveAll",
            .category = "QueryDialogs",
            .caption = text::SaveAll,
            .icon = "document-save-all",
            .run = saveAll,
            .isPossible = [](const CommandContext&) { return GetDataContainer2().HasUnsavedInstances(); }},
        {.guid = "{DFAC7DBF-8114-4CAD-8337-2C0604FC03A1}",
            .name = "actRawImageAutoImport",
            .category = "ImportExport",
            .caption = text::ImportPictures,
            .icon = "document-import",
            // Only the file of settings can enable this command.
            .run = GUIConfig().RawImageAutoImportEnabled
                ? [](const CommandContext& context) { ImportPictureFolder(context.window); }
                : std::function<void(const CommandContext&)>()},
    });
}
