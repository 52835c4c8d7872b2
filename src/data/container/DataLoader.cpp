#include "data/container/DataLoader.h"

#include "data/DataTexts.h"
#include "data/buffers/FilmFrames.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/items/DicomKinds.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/frames/RawFetch.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/OfflineCache.h"
#include "frame/config/folders/Paths.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "interfaces/Application.h"
#include "interfaces/DataBase.h"
#include "interfaces/FullPath.h"
#include "interfaces/SourceFile.h"
#include "interfaces/Viewer.h"
#include "platform/Drive.h"
#include "platform/MainThread.h"
#include "platform/SystemMemory.h"

#include <QFileInfo>

namespace {

// Shares of the machine's memory up to which the first frame of an image and its further ones are decoded
// ahead.
constexpr double kFirstFrameShare = 0.75;
constexpr double kOtherFramesShare = 0.70;

QString Quoted(QString text)
{
    return '\'' + text.replace('\'', QLatin1String("''")) + '\'';
}

// Loads the local copy of a file of another machine, so that the image can still be seen when the network is
// gone.
void UseCachedCopy(LoadItem& item)
{
    const bool isRemote = item.fileName.contains(QLatin1String("\\\\"))
        || GetDriveKind(QFileInfo(item.fileName).path()) == DriveKind::Remote;
    if (!isRemote || !GetPaths().UseOfflinecache)
        return;
    const QString copy = GetOfflineCache().AddFile(item.fileName);
    if (!copy.isEmpty())
        item.fileName = copy;
}

// The user may open a stored image by the name of its file. It counts as stored then, and what he does to it
// is kept beside that file.
bool UseStoredFile(LoadItem& item, const QString& given, const IDataItem& data)
{
    const bool isOpened = !item.loaded && item.options.testFlag(DataItemOption::OpenedFile);
    const auto database = isOpened ? FindService<IDataBase>() : nullptr;
    try {
        const auto stored = database && GetPaths().Contain(given)
            ? database->FindStored(given, data.GetSOPInstanceUID())
            : nullptr;
        if (!stored)
            return false;
        item.fileName = stored->GetFullImagePath();
        item.fullPath = stored;
        item.loaded = true;
        // The image takes a place as other opened files do.
        item.options.setFlag(DataItemOption::NoHangingProtocol);
        UseCachedCopy(item);
        return true;
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("DataLoader"), error.Message());
        return false; // the image is shown all the same, as one that isn't stored
    }
}

// An archive run may move stored files between the search for them and their turn: this asks for the new
// place.
bool FollowMovedFile(LoadItem& item)
{
    if (!item.loaded || QFileInfo(item.fileName).isFile() || !FindService<IApplication>())
        return false;
    const auto found = GetPaths().FindMoved(item.fileName, item.identity.sopInstanceUID);
    if (!found->IsResolved())
        return false;
    item.fileName = found->GetFullImagePath();
    item.fullPath = found;
    return true;
}

// Every item is counted against a request: one that has none gets its own.
LoadItem WithAction(LoadItem item)
{
    if (!item.action)
        item.action = TLoadAction::CreateForFiles({item.fileName});
    return item;
}

void RemoveWhenDone(const std::shared_ptr<TLoadAction>& action)
{
    if (!action->IsDone())
        return;
    GetLoadActions().Remove(action);
    action->TellEnd();
}

// Ends a request although some of what it waits for won't be loaded.
void GiveUp(const std::shared_ptr<TLoadAction>& action)
{
    action->Finish();
    RemoveWhenDone(action);
}

// Whether the request is the last one that wants to be shown: only that one is.
bool IsLastToShow(const TLoadAction& action)
{
    return action.IsDone() && std::ranges::none_of(GetLoadActions().GetAll(), [](const auto& other) {
        return other->IsPending() && other->GetShowWhenLoaded();
    });
}

int FramesToDecode(const IImageItem& image)
{
    return image.IsMultiFrame() && !GUIConfig().LoadMultiframeOnDemand ? image.GetFrameCount() : 1;
}

// Up to which share of the machine's memory the frame is decoded ahead. It is smaller for whole studies,
// which would fill it.
double MemoryShare(const LoadItem& item, int frame)
{
    const double share = frame == 0 ? kFirstFrameShare : kOtherFramesShare;
    return item.options.testFlag(DataItemOption::FromStudyLoader)
        ? std::min(share, ViewerInternalConfig().MaxMemoryUsageInPercent / 100.0)
        : share;
}

void ReportFailure(const LoadItem& item, const QString& text)
{
    item.action->AddFailure(item.fileName, text);
    LogError(QStringLiteral("Dataloader"), text);
}

// Archives send presentation states and the like along with the images. Nobody misses them on the screen, so
// they are no failure.
bool IsStoredWithoutPicture(const LoadItem& item)
{
    if (!item.loaded)
        return false;
    try {
        TDicomObject object;
        object.LoadFromFile(item.fileName);
        return IsWithoutPicture(object.Data());
    } catch (const Exception&) {
        return false;
    }
}

// Whether the user has closed what the item belongs to since it was requested. Without an identity only its
// file would tell.
bool IsUnwanted(const LoadItem& item)
{
    const ItemIdentity& id = item.identity;
    return item.action->GetStopped()
        || (!id.sopInstanceUID.isEmpty()
            && item.action->Refuses(KeysOf(TDicomIdfrs::CreateForInstance(id.patientID, id.patientName,
                id.studyInstanceUID, id.seriesInstanceUID, id.sopInstanceUID))));
}

QString FrameError(TAcquisitionStatus status, const IImageItem& image, const QString& fileName)
{
    if (const QString reason = WhyNotShown(image.GetPixelDescription()); !reason.isEmpty())
        return reason + QStringLiteral(" - ") + Quoted(fileName);
    const bool isCodec = status == TAcquisitionStatus::acqCodecFailure
        || status == TAcquisitionStatus::acqCodecNotAvailableFailure;
    return (isCodec ? QStringLiteral("Unable to decode Pixeldata - ")
                    : QStringLiteral("Unable to access Pixeldata - "))
        + Quoted(fileName) + ')';
}

}

TDataLoader::TDataLoader(IDataContainer2& owner)
    : m_filer(owner)
    , m_physicalMemory(ReadSystemMemory().total)
    , m_headers(QStringLiteral("HeaderLoader"), [this](LoadItem& item, std::stop_token) { LoadQueued(item); })
    , m_pixels(
          QStringLiteral("PixelLoader"),
          [](FrameRequest& request, std::stop_token) { request.image->LoadBuffer(request.frame); },
          WorkerPriority::Low)
{
}

TDataLoader::~TDataLoader()
{
    Shutdown();
}

void TDataLoader::Load(const LoadItem& item)
{
    m_headers.Enqueue(WithAction(item));
}

void TDataLoader::LoadFirst(const std::vector<LoadItem>& items)
{
    std::vector<LoadItem> counted;
    std::ranges::transform(items, std::back_inserter(counted), WithAction);
    m_headers.EnqueueFirst(counted);
}

TAcquisitionStatus TDataLoader::LoadNow(const LoadItem& item)
{
    return LoadFile(WithAction(item));
}

std::shared_ptr<IDataItem> TDataLoader::CreateDataItem(const QString& fileName)
{
    auto item = m_singleFiles.CreateItem({.fileName = fileName}, FactoryLookup::Scope::Usual);
    if (item)
        item->SetFullPath(std::make_shared<TFullPath>(fileName));
    return item;
}

void TDataLoader::LoadPixels(const std::shared_ptr<IImageItem>& image, int frame)
{
    const auto isSame = [&](const FrameRequest& request) {
        return request.image == image && request.frame == frame;
    };
    if (m_pixels.RemoveIf(isSame) > 0)
        m_pixels.EnqueueFirst({image, frame});
    else
        m_pixels.Enqueue({image, frame});
}

void TDataLoader::ClearQueue()
{
    m_headers.RemoveIf([](const LoadItem& item) {
        GiveUp(item.action);
        return true;
    });
}

void TDataLoader::CancelAll()
{
    ++m_cancellations;
    // The header loader may be waiting for the very call that has led here.
    const auto isIdle = [this] {
        return (m_headers.IsIdle() || (IsMainThread() && m_isCalled)) && m_pixels.IsIdle();
    };
    do {
        ClearQueue();
        ClearPixelQueue();
        if (IsMainThread())
            ServeSynchronizedCalls();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    } while (!isIdle());
}

void TDataLoader::Shutdown()
{
    CancelAll();
    m_headers.Stop();
    m_pixels.Stop();
}

void TDataLoader::SetOnItemLoaded(TItemFiler::ItemEvent event)
{
    m_filer.SetOnItemLoaded(std::move(event));
}

void TDataLoader::LoadQueued(const LoadItem& item)
{
    try {
        LoadFile(item);
        if (m_headers.Count() == 0 || IsLastToShow(*item.action))
            CallMainThread([this] { m_filer.ShowWhatWasAskedFor(); });
    } catch (const std::exception& error) {
        const QString text = QString::fromUtf8(error.what());
        item.action->AddFailure(item.fileName, text); // the request must not wait for this item for ever
        RemoveWhenDone(item.action);
        CallMainThread([&] { ShowMessage(Text(text::FilesNotLoaded).arg(text), MessageKind::Error); });
    }
}

TAcquisitionStatus TDataLoader::LoadFile(LoadItem item)
{
    const auto counted = qScopeGuard([action = item.action] { RemoveWhenDone(action); });
    if (IsUnwanted(item)) {
        item.action->IncrementFailed();
        return TAcquisitionStatus::acqUnloaded;
    }
    return ReadFile(item);
}

TAcquisitionStatus TDataLoader::ReadFile(LoadItem item, bool wasRewritten)
{
    const int cancellations = m_cancellations;
    if (!QFileInfo(item.fileName).isFile() && !FollowMovedFile(item)) {
        ReportFailure(item, QStringLiteral("File not found: - ") + Quoted(item.fileName));
        return TAcquisitionStatus::acqUnloaded;
    }
    const QString given = item.fileName;
    UseCachedCopy(item);
    auto data = CreateItem(item);
    if (data && UseStoredFile(item, given, *data))
        data = CreateItem(item);
    if (!data)
        return TAcquisitionStatus::acqUnloaded;

    TAcquisitionStatus status = TAcquisitionStatus::acqUnloaded;
    data->SetStudyRelation(item.studyRelation);
    if (const auto image = Supports<IImageItem>(data); image && HasRoomFor(item, 0)) {
        const std::optional<TAcquisitionStatus> decoded = DecodeAhead(item, image);
        status = decoded.value_or(status);
        if (cancellations != m_cancellations) {
            GiveUp(item.action);
            return status;
        }
        if (decoded && status != TAcquisitionStatus::acqLoaded) {
            if (FollowMovedFile(item))
                return ReadFile(item);
            // Somebody has corrected its header since that was read.
            const auto* source = dynamic_cast<const ISourceFile*>(data.get());
            if (source && !source->IsIntact() && !wasRewritten)
                return ReadFile(item, true);
            ReportFailure(item, FrameError(status, *image, item.fileName));
            return status;
        }
        item.isOfTakenNumber = m_filer.IsNumberTaken(*image);
    }
    CallMainThread([&] { File(item, data); });
    return status;
}

std::optional<TAcquisitionStatus> TDataLoader::DecodeAhead(
    const LoadItem& item, const std::shared_ptr<IImageItem>& image) const
{
    const int cancellations = m_cancellations;
    const auto films = image->IsMultiFrame() ? FindService<TFilmFrames>() : nullptr;
    std::optional<TAcquisitionStatus> result;
    int count = FramesToDecode(*image);
    for (int frame = 0; frame < count && HasRoomFor(item, frame) && cancellations == m_cancellations;
         ++frame) {
        if (films) {
            if (frame > 0 && !films->HasRoomFor(*image))
                break;
            films->HoldFrame(image, frame);
        }
        image->LoadBuffer(frame);
        if (result == TAcquisitionStatus::acqLoaded)
            continue;
        result = image->GetAcquisitionStatus(frame);
        if (result != TAcquisitionStatus::acqLoaded) // the next frame is tried
            count = std::max(count, std::min(frame + 2, image->GetFrameCount()));
    }
    return result;
}

std::shared_ptr<IDataItem> TDataLoader::CreateItem(LoadItem& item)
{
    const ItemSource source{
        .fileName = item.fileName, .thumbnailFileName = item.thumbnailFileName, .identity = item.identity};
    auto data = m_factories.CreateItem(source, FactoryLookup::Scope::All);
    if (!data && FollowMovedFile(item))
        return CreateItem(item);
    if (!data && IsStoredWithoutPicture(item)) {
        item.action->IncrementFailed();
        return nullptr;
    }
    if (!data) {
        ReportFailure(item,
            FindService<IDataItemFactory>() ? QStringLiteral("Unknown Fileformat - ") + Quoted(item.fileName)
                                            : QStringLiteral("No DataItemFactories registered!"));
        return nullptr;
    }
    // The disc may have been changed since the file was asked for.
    if (const QString& uid = item.identity.sopInstanceUID;
        !uid.isEmpty() && data->GetSOPInstanceUID() != uid) {
        ReportFailure(
            item, QStringLiteral("Holds another image than was asked for - ") + Quoted(item.fileName));
        return nullptr;
    }
    data->SetFullPath(item.fullPath);
    DataItemOptions options = item.options;
    if (item.loaded)
        options.setFlag(DataItemOption::OpenedFile, false); // its file is in the store now
    data->SetOptions(options);
    data->SetLoaded(item.loaded);
    // The file stays readable when it is deleted. On a stick it isn't held, so that the stick can be pulled
    // out.
    auto* file = dynamic_cast<ISourceFile*>(data.get());
    if (file && IsUnsaved(*data) && GetDriveKind(item.fileName) <= DriveKind::Remote)
        file->Keep();
    return data;
}

bool TDataLoader::HasRoomFor(const LoadItem& item, int frame) const
{
    return static_cast<double>(TPixelBlock::TotalBytes())
        < MemoryShare(item, frame) * static_cast<double>(m_physicalMemory);
}

void TDataLoader::File(const LoadItem& request, const std::shared_ptr<IDataItem>& item)
{
    try {
        if (const auto windows = FindService<IViewerWindows>())
            windows->SetLoadingWindow(request.action->GetWindowTag());
        m_filer.File(request, item);
    } catch (const std::exception& error) {
        ReportFailure(
            request, Quoted(item->GetFileName()) + QStringLiteral(" - ") + QString::fromUtf8(error.what()));
    }
}

// Whatever the step leads to, CancelAll must not wait for the thread that waits for the step.
void TDataLoader::CallMainThread(const std::function<void()>& step)
{
    if (IsMainThread())
        return step();
    Synchronize([&] {
        const bool outer = std::exchange(m_isCalled, true);
        const auto done = qScopeGuard([&] { m_isCalled = outer; });
        step();
    });
}
