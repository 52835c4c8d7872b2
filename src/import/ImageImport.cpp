#include "import/ImageImport.h"

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "import/DatabaseImporter.h"
#include "import/PictureFolder.h"
#include "interfaces/MadePicture.h"
#include "platform/MainThread.h"

#include <QFileInfo>

namespace {

ISeriesArea* AreaOf(const TInstance& image)
{
    const auto series = image.GetSeries();
    const auto connection = series ? series->GetConnection() : nullptr;
    return connection ? connection->GetSeriesArea() : nullptr;
}

// Null when it was closed, or stored, meanwhile.
std::shared_ptr<TInstance> FindOpen(const std::shared_ptr<IDataItem>& item)
{
    const auto known = GetDataContainer2().FindInstance(TDicomIdfrs::CreateForItem(*item));
    return known && known->GetDataItem() == item ? known : nullptr;
}

bool CanBeSaved(const CommandContext& context)
{
    const auto item = context.view ? context.view->GetDataItem() : nullptr;
    return item && !item->GetLoaded() && !Supports<IMadePicture>(item); // those have no file
}

}

void TImageImport::Finalize()
{
    m_files.Stop();
    m_saving.Stop();
}

std::unique_ptr<IImageImporter> TImageImport::CreateImporter()
{
    return std::make_unique<TDatabaseImporter>(ImportDialog::HeaderEditor);
}

void TImageImport::ReplaceByStored(const std::shared_ptr<IDataItem>& item, const QString& storedFile)
{
    IDataContainer2& container = GetDataContainer2();
    const auto known = FindOpen(item);
    if (!known)
        return;
    ISeriesArea* const area = AreaOf(*known);
    const auto stored = container.GetDataLoader().CreateDataItem(storedFile);
    container.RemoveDataItem(item);
    if (!stored)
        return;
    const auto action = TLoadAction::CreateForFiles(storedFile);
    if (area) {
        action->SetWindowTag(area->GetSeriesGrid()->GetOwner()->GetWindowTag());
        const auto series = container.GetOrAddSeries(TDicomIdfrs::CreateForItem(*stored));
        if (!series->GetConnection() && area->IsEmpty())
            series->Connect(area);
    }
    GetLoadActions().Add(action);
    container.GetDataLoader().Load({.fileName = storedFile,
        .action = action,
        .options = DataItemOption::NoHangingProtocol,
        .loaded = true});
}

void TImageImport::Open(const QStringList& files, IViewerWindow& window, const OpenedFiles& onEnd)
{
    const auto end = [onEnd](const QStringList& opened, const std::vector<FileImportFailure>& failures) {
        if (onEnd)
            onEnd(opened);
        if (!failures.empty())
            ShowMessage(ReportFailures(failures), MessageKind::Error);
    };
    const FileImportRequest request{.files = files, .windowTag = window.GetWindowTag(), .onEnd = end};
    // Later: the program from which files are dropped waits for the end of the drop, not for an answer.
    RunInMainThread([this, request] { Guarded([&] { m_files.Execute(request); }); });
}

void TImageImport::Save(const std::vector<std::shared_ptr<IDataItem>>& items)
{
    if (!items.empty())
        m_saving.Enqueue({items, std::make_shared<TProgress>()});
}

void TImageImport::Store(const Job& job, const std::stop_token& stop)
{
    TDatabaseImporter importer(ImportDialog::HeaderEditor);
    TDatabaseImporter ofVideos(ImportDialog::DateAndComment);
    std::vector<FileImportFailure> failures;
    for (std::size_t i = 0; i < job.items.size() && !stop.stop_requested(); ++i) {
        const auto& item = job.items[i];
        job.progress->SetPercent(static_cast<int>(100 * i / job.items.size()));
        bool isOpen = false;
        Synchronize([&] { isOpen = FindOpen(item) != nullptr; });
        if (!isOpen)
            continue; // the user pressed the button twice
        try {
            const bool isVideo = item->GetOptions().testFlag(DataItemOption::VideoFrame);
            const QString stored = (isVideo ? ofVideos : importer).Import(item);
            Synchronize([&] { ReplaceByStored(item, stored); });
        } catch (const std::exception& error) {
            const QString reason = QString::fromUtf8(error.what());
            LogError(QStringLiteral("Application"), QStringLiteral("Image was not imported: ") + reason);
            failures.push_back({QFileInfo(item->GetFileName()).fileName(), reason});
        }
    }
    if (!failures.empty())
        RunInMainThread([failures] { ShowMessage(ReportFailures(failures), MessageKind::Error); });
}

void RegisterImport()
{
    const auto import = std::make_shared<TImageImport>();
    TPluginServices::Instance().Register<IImageImport>(import);
    const auto save = [import](
                          const CommandContext& context) { import->Save({context.view->GetDataItem()}); };
    const auto saveAll = [import](const CommandContext&) {
        std::vector<std::shared_ptr<IDataItem>> items;
        for (const auto& image : GetDataContainer2().GetUnsavedInstances())
            items.push_back(image->GetDataItem());
        import->Save(items);
    };
    GetPluginManager()->AddCommands({
        {.guid = "{2700CC8A-015F-4153-8A56-190256258BA3}",
            .name = "actSaveFocused",
            .category = "QueryDialogs",
            .caption = 9,
            .hint = 7345,
            .icon = "document-save",
            .keys = "Ctrl+S",
            .needs = CommandNeeds::Image,
            .run = save,
            .isPossible = CanBeSaved},
        {.guid = "{77AFEB23-C6E9-4688-A2D0-231AF869F475}",
            .name = "actSaveAll",
            .category = "QueryDialogs",
            .caption = 1813,
            .icon = "document-save-all",
            .run = saveAll,
            .isPossible = [](const CommandContext&) { return GetDataContainer2().HasUnsavedInstances(); }},
        {.guid = "{DFAC7DBF-8114-4CAD-8337-2C0604FC03A1}",
            .name = "actRawImageAutoImport",
            .category = "ImportExport",
            .caption = 10569,
            .icon = "document-import",
            .run = [](const CommandContext& context) { ImportPictureFolder(context.window); },
            .isPossible = [](const CommandContext&) { return GUIConfig().RawImageAutoImportEnabled.Get(); }},
    });
}
