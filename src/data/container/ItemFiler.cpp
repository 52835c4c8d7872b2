#include "data/container/ItemFiler.h"

#include "data/DataTexts.h"
#include "data/codecs/FrameCodec.h"
#include "data/container/CorrectedImages.h"
#include "data/container/CurrentPatient.h"
#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "data/container/PatientTree.h"
#include "data/container/SeriesConnection.h"
#include "data/items/DicomKinds.h"
#include "foundation/frames/SampleBits.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/gui/ActiveWindowKeeper.h"
#include "interfaces/GUIManager.h"
#include "interfaces/SeriesPlacement.h"
#include "interfaces/SourceFile.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

#include <QFileInfo>

namespace {

bool IsMammogram(const TInstance& instance)
{
    const auto image = Supports<IImageItem>(instance.GetDataItem());
    return image && image->GetModality() == QLatin1String("MG");
}

// Mammograms have places of their own. One that found none doesn't take that of another image of its study,
// nor that of a newer mammogram of the patient in the window.
bool IsLeftOver(const TInstance& instance, const TStudy& study, const ISeriesArea* active)
{
    if (!IsMammogram(instance) || !GUIConfig().IsMammoModuleActive())
        return false;
    const auto isInTheWay = [&](const std::shared_ptr<TSeries>& series) {
        const auto connection = series->GetConnection();
        if (!connection || series->GetStudy().get() == &study)
            return connection != nullptr;
        const auto images = series->GetReadAccess();
        return active && study.GetDateTime() < series->GetStudy()->GetDateTime()
            && connection->GetSeriesArea()->GetSeriesGrid() == active->GetSeriesGrid() && !images.IsEmpty()
            && IsMammogram(*images[0]);
    };
    return std::ranges::any_of(study.GetPatient()->GetReadAccess(),
        [&](const auto& other) { return std::ranges::any_of(other->GetReadAccess(), isInTheWay); });
}

// An image or series was asked for, not whatever a study holds. Other nodes don't say how many that is.
bool IsForOneImage(const TLoadAction& request)
{
    const int count = request.GetExpectedCount();
    return count >= 0 ? count <= 1 : request.GetKeys().series >= 0 || request.GetKeys().instance >= 0;
}

// Whether another file has taken the place of the one that the image was read from.
bool WasRewritten(const TInstance& image)
{
    const auto source = Supports<ISourceFile>(image.GetDataItem());
    return source && !source->IsIntact() && QFileInfo::exists(image.GetDataItem()->GetFileName());
}

// Null while another thread decodes the frame.
ConstPixelBlockPtr FirstFrameOf(IImageItem& image)
{
    if (const auto held = image.AcquireBuffer(0))
        return held;
    image.LoadBuffer(0);
    const auto pixels = image.AcquireBuffer(0);
    image.AdoptBuffer(0);
    return pixels;
}

// What lies beside the values, such as copies of their sign, may differ between files of one picture.
bool HaveSameValues(
    const TPixelBlock& a, const PixelDescription& first, const TPixelBlock& b, const PixelDescription& second)
{
    const auto compare = [&](const auto& samples, const auto& others) {
        const auto valuesOf = [](const PixelDescription& d) {
            return [bits = SampleBits(d)](int stored) { return bits.Value(stored); };
        };
        const auto count = static_cast<std::size_t>(first.PixelCount() * first.samplesPerPixel);
        return std::ranges::equal(samples.first(std::min(count, samples.size())),
            others.first(std::min(count, others.size())), {}, valuesOf(first), valuesOf(second));
    };
    switch (first.bitsAllocated) {
    case 8:
        return compare(a.Bytes(), b.Bytes());
    case 16:
        return compare(a.Words(), b.Words());
    default:
        return std::ranges::equal(a.Bytes(), b.Bytes());
    }
}

// Lossy compression changes the pixels of a picture: only its size is compared then.
bool HoldsOtherPicture(IImageItem& a, IImageItem& b)
{
    const PixelDescription& first = a.GetPixelDescription();
    const PixelDescription& second = b.GetPixelDescription();
    if (first.rows != second.rows || first.columns != second.columns
        || a.GetFrameCount() != b.GetFrameCount())
        return true;
    const auto samplesOf = [](const PixelDescription& d) {
        return std::tuple(
            d.samplesPerPixel, d.bitsAllocated, d.planarConfiguration, d.photometricInterpretation);
    };
    if (samplesOf(first) != samplesOf(second) || IsLossySyntax(a.GetTransferSyntaxUID())
        || IsLossySyntax(b.GetTransferSyntaxUID()))
        return false;
    const auto pixels = FirstFrameOf(a);
    const auto others = FirstFrameOf(b);
    return pixels && others && !HaveSameValues(*pixels, first, *others, second);
}

void TellOfTakenNumber(const IImageItem& image)
{
    LogWarning(QStringLiteral("DataLoader"),
        image.GetFileName() + QStringLiteral(": ") + Text(text::NumberOfImageIsTaken));
    const auto windows = FindService<IViewerWindows>();
    if (IViewerWindow* const window = windows ? windows->GetLoadingWindow() : nullptr)
        window->ShowStatusText(Text(text::NumberOfImageIsTaken));
}

std::shared_ptr<TInstance> ReplaceDocument(const TInstance& former, const std::shared_ptr<IDataItem>& item)
{
    const auto instance = std::make_shared<TInstance>(former.GetKeys(), item);
    former.GetSeries()->Replace(former, instance);
    return instance;
}

void MakeActive(ISeriesArea& area)
{
    if (const auto gui = FindService<IGUIManager>())
        gui->SetActiveViewPort(area.GetViewPort(0));
}

std::shared_ptr<TSeries> FindActiveSeries()
{
    const auto gui = FindService<IGUIManager>();
    const ISeriesArea* const area = gui ? gui->GetActiveSeriesArea() : nullptr;
    const auto connection = area ? area->GetConnection() : nullptr;
    return connection ? connection->GetSeries() : nullptr;
}

// The series of the same patient in which the user works since the first image of the request came.
std::shared_ptr<TSeries> FindTurnedTo(const TLoadAction& request, const TSeries& shown)
{
    const auto series = request.HasUserTurned() ? FindActiveSeries() : nullptr;
    return series && series->GetKeys().patient == shown.GetKeys().patient ? series : nullptr;
}

}

void TItemFiler::File(const LoadItem& request, const std::shared_ptr<IDataItem>& item)
{
    TLoadAction& action = *request.action;
    const NodeKeys keys = KeysOf(TDicomIdfrs::CreateForItem(*item));
    if (action.GetStopped() || action.Refuses(keys))
        return action.IncrementFailed();
    action.TakePatientOf(keys);
    const TActiveWindowKeeper keeper;
    const auto image = Supports<IImageItem>(item);
    if (!image)
        return FileDocument(request, item);
    if (request.loaded)
        ReloadCorrected(request, TDicomIdfrs::CreateForItem(*item));
    action.TellFirstItem(*item);
    const auto instance = FileImage(request, image);
    if (instance && request.action->GetShowWhenLoaded() && CanBeViewed(*image))
        RememberToShow(request.action, instance);
}

void TItemFiler::ReloadCorrected(const LoadItem& request, const TDicomIdfrs& identifiers)
{
    if (m_owner.FindSeries(identifiers))
        return; // this was done for the first image of the series
    // An image whose file wasn't rewritten belongs to another patient's study of the same UID.
    const auto former = m_owner.SelectInstances([keys = KeysOf(identifiers)](const TInstance& image) {
        return image.GetKeys().study == keys.study && image.GetKeys().patient != keys.patient
            && image.GetDataItem()->GetLoaded() && WasRewritten(image);
    });
    TLoadAction& action = *request.action;
    if (action.GetExpectedCount() >= 0)
        action.SetExpectedCount(action.GetExpectedCount() + static_cast<int>(former.size()));
    for (const auto& image : former) {
        const std::shared_ptr<IDataItem> item = image->GetDataItem();
        m_owner.RemoveInstance(image->GetIdentifiers());
        LoadItem again = LoadAgain(*item);
        again.action = request.action;
        m_owner.GetDataLoader().Load(again);
    }
}

// The image may be known under another patient, when another workstation has corrected whose it is since it
// was loaded.
std::shared_ptr<TInstance> TItemFiler::FindKnown(
    const TDicomIdfrs& identifiers, const IImageItem& image) const
{
    if (auto known = m_owner.FindInstance(identifiers))
        return known;
    TDicomIdfrs ofAnyPatient = identifiers;
    ofAnyPatient.SetPatientKey(-1);
    auto known = m_owner.FindInstance(ofAnyPatient);
    const bool isSameFile = known && known->GetDataItem()->GetFileName() == image.GetFileName();
    return isSameFile && WasRewritten(*known) ? known : nullptr;
}

bool TItemFiler::IsNumberTaken(IImageItem& image) const
{
    const auto known = m_owner.FindInstance(TDicomIdfrs::CreateForItem(image));
    const auto other = known ? Supports<IImageItem>(known->GetDataItem()) : nullptr;
    return other && other->GetFileName() != image.GetFileName() && HoldsOtherPicture(*other, image);
}

std::shared_ptr<TInstance> TItemFiler::FileImage(
    const LoadItem& request, const std::shared_ptr<IImageItem>& image)
{
    if (request.replaced) {
        const auto former = m_owner.FindInstance(TDicomIdfrs::CreateForItem(*request.replaced));
        if (!former || former->GetDataItem() != request.replaced) {
            request.action->IncrementFailed();
            return nullptr;
        }
        request.action->IncrementLoaded();
        return Replace(request, *former, image);
    }

    const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*image);
    if (auto known = FindKnown(identifiers, *image)) {
        // The new image replaces the known one when the file of that has gone or was replaced, or when it
        // could never be shown.
        const auto source = Supports<ISourceFile>(known->GetDataItem());
        if ((source && !source->IsIntact()) || (!CanBeViewed(*known->GetDataItem()) && CanBeViewed(*image))) {
            request.action->IncrementLoaded();
            return Replace(request, *known, image);
        }
        request.action->IncrementFailed();
        if (request.isOfTakenNumber)
            TellOfTakenNumber(*image);
        else
            LogInformation(QStringLiteral("DataLoader"),
                QStringLiteral("Instance already loaded - '%1'").arg(image->GetFileName()));
        BringBack(request, image, *known); // the user may have taken it off the screen
        // Nothing was added, but those who show the series must look at it again.
        m_owner.GetPatientsList().Tell(&IDataContainerEvents::InstancesChanged, *known->GetSeries());
        return known;
    }

    // A layout may have the last series of a study loaded first: the series are put in order by their
    // numbers.
    const auto series = request.options.testFlag(DataItemOption::FromStudyLoader)
        ? m_owner.GetOrAddStudy(identifiers)->GetOrAddByNumber(identifiers.GetSeriesKey(), *image)
        : m_owner.GetOrAddSeries(identifiers);
    if (const QDateTime date = image->GetStudyDate(); date.isValid())
        series->GetStudy()->SetDateTime(date);
    FindPlace(request, image, *series);
    request.action->IncrementLoaded();
    return Add(identifiers, image);
}

std::shared_ptr<TInstance> TItemFiler::Replace(
    const LoadItem& request, const TInstance& former, const std::shared_ptr<IImageItem>& image)
{
    const std::shared_ptr<IDataItem> item = former.GetDataItem();
    const auto shown = Supports<IImageItem>(item);
    const bool isSame = item->GetSOPInstanceUID() == image->GetSOPInstanceUID();
    // The user may have split the series. Images whose pixels have changed are stored in another one, but
    // stay among the others until they are closed.
    if (!isSame || (shown && shown->GetStoredSeriesInstanceUID() == image->GetStoredSeriesInstanceUID()))
        image->SetSeriesInstanceUID(item->GetSeriesInstanceUID());
    const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*image);
    const auto series = former.GetSeries();
    NodeKeys place = KeysOf(identifiers);
    place.instance = former.GetKey();
    if (place == former.GetKeys()) {
        const auto instance = std::make_shared<TInstance>(KeysOf(identifiers), image);
        series->Replace(former, instance);
        m_owner.RemoveDataItem(item);
        return instance;
    }

    const auto connection = series->GetConnection();
    ISeriesArea* const area = connection ? connection->GetSeriesArea() : nullptr;
    m_owner.RemoveDataItem(item);
    if (isSame)
        image->LastViewSettings() = item->LastViewSettings();
    const auto target = m_owner.GetOrAddSeries(identifiers);
    if (area && area->IsEmpty())
        target->Connect(area); // the area has lost its last image, and shows the corrected one
    else
        FindPlace(request, image, *target);
    return Add(identifiers, image);
}

// Reports and documents stand in the tree and are opened from there. One that the user asked for opens at
// once.
void TItemFiler::FileDocument(const LoadItem& request, const std::shared_ptr<IDataItem>& item)
{
    const TDataset* data = DatasetOf(item.get());
    const bool isDocument = data && IsDocument(*data);
    if (request.options.testFlag(DataItemOption::OpenedFile) && !isDocument) {
        const QString advice = HowToOpen(item->GetFileName());
        LogWarning(QStringLiteral("DataLoader"),
            advice.isEmpty() ? QStringLiteral("There is no image in '%1'").arg(item->GetFileName()) : advice);
    }
    request.action->IncrementSkipped();
    request.action->IncrementLoaded();
    if (!isDocument)
        return;
    request.action->TellFirstItem(*item);
    m_owner.RemoveDataItem(request.replaced);
    const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*item);
    auto instance = m_owner.FindInstance(identifiers);
    if (!instance)
        instance = Add(identifiers, item);
    else if (item->GetLoaded() || !instance->GetDataItem()->GetLoaded())
        instance = ReplaceDocument(*instance, item); // its file may have changed
    if (request.action->GetShowWhenLoaded())
        RememberToShow(request.action, instance);
}

std::shared_ptr<TInstance> TItemFiler::Add(
    const TDicomIdfrs& identifiers, const std::shared_ptr<IDataItem>& item)
{
    auto instance = std::make_shared<TInstance>(KeysOf(identifiers), item);
    m_owner.GetOrAddSeries(identifiers)->Add(instance);
    return instance;
}

void TItemFiler::BringBack(
    const LoadItem& request, const std::shared_ptr<IImageItem>& image, const TInstance& known)
{
    const auto series = known.GetSeries();
    if (series->GetConnection())
        series->ShowInstance(known);
    else
        FindPlace(request, image, *series);
}

void TItemFiler::FindPlace(const LoadItem& request, const std::shared_ptr<IImageItem>& image, TSeries& series)
{
    try {
        if (!series.GetConnection())
            Place(request, image, series);
    } catch (const std::exception& error) {
        LogError(QStringLiteral("OnItemLoaded"),
            QStringLiteral("dcseries.Connect(freeSA) ") + QString::fromUtf8(error.what()));
    }
}

void TItemFiler::Place(const LoadItem& request, const std::shared_ptr<IImageItem>& image, TSeries& series)
{
    const auto placement = FindService<ISeriesPlacement>();
    if (!placement || !placement->HasRoom(series, *image))
        return;
    TLoadAction& action = *request.action;
    if (action.IsLeft() && AwaitsFirstImage(m_owner)
        && series.GetKeys().patient != m_owner.GetCurrentPatientKey())
        return; // the window stays empty, and shows for whom the next image is made
    if (GUIConfig().SkipLocalizersInMR && !IsNotLocalizerImage(*image)) {
        action.IncrementSkipped();
        return;
    }
    const bool isFirstShown = action.GetLoadedCount() == action.GetSkippedCount();
    if (isFirstShown && !placement->LayOut(*image) && image->GetLoaded() && m_onItemLoaded)
        m_onItemLoaded(request, image);
    placement->Place(series, *image);
}

void TItemFiler::RememberToShow(
    const std::shared_ptr<TLoadAction>& request, const std::shared_ptr<TInstance>& instance)
{
    // The image that is brought to the front should be on the screen: a mammogram may have given its place to
    // a newer one. Documents come last, and open when no image came with them.
    const auto rank = [](const TInstance& i) {
        const bool isShown = i.GetSeries() && i.GetSeries()->GetConnection();
        return isShown ? 2 : Supports<IImageItem>(i.GetDataItem()) ? 1 : 0;
    };
    const auto first = m_toShow.lock();
    const bool isOfSameRequest = first && m_toShowRequest->HasWishOf(*request);
    if (!isOfSameRequest)
        m_broughtSeries.clear();
    m_broughtSeries.insert(instance->GetKeys().series);
    const bool isOfSamePatient = first && first->GetKeys().patient == instance->GetKeys().patient;
    if (isOfSameRequest && (isOfSamePatient || rank(*instance) == 0) && rank(*first) >= rank(*instance))
        return;
    m_toShow = instance;
    m_toShowRequest = request;
}

void TItemFiler::ShowWhatWasAskedFor()
{
    const auto instance = std::exchange(m_toShow, {}).lock();
    const auto request = std::exchange(m_toShowRequest, {});
    const auto brought = std::exchange(m_broughtSeries, {});
    const auto series = instance ? instance->GetSeries() : nullptr;
    if (!series || !series->GetRoot() || !request->GetShowWhenLoaded())
        return;
    const bool isDocument = !Supports<IImageItem>(instance->GetDataItem());
    if (isDocument && !request->IsDone() && request->GetKeys().series < 0) { // images may still follow
        m_toShow = instance;
        m_toShowRequest = request;
        m_broughtSeries = brought;
        return;
    }
    request->SetShowWhenLoaded(false); // images of the request that come later don't take the focus again

    const TActiveWindowKeeper keeper;
    if (const auto windows = FindService<IViewerWindows>()) {
        const int tag = request->GetWindowTag();
        windows->SetLoadingWindow(tag);
        const IViewerWindow* window = windows->GetLoadingWindow();
        if (tag >= 0 && window && window->GetWindowTag() != tag)
            return; // the window was closed meanwhile: the other windows keep what they show
    }
    const auto turnedTo = FindTurnedTo(*request, *series);
    if (const auto patient = series->GetStudy()->GetPatient())
        m_owner.GetPatientsList().Tell(&IDataContainerEvents::PatientRequested, patient);
    if (isDocument) {
        if (const auto placement = FindService<ISeriesPlacement>())
            placement->ShowDocument(instance->GetDataItem());
        return;
    }
    auto connection = series->GetConnection();
    const auto gui = FindService<IGUIManager>();
    ISeriesArea* const active = gui ? gui->GetActiveSeriesArea() : nullptr;
    const bool isLeftOver =
        !connection && !IsForOneImage(*request) && IsLeftOver(*instance, *series->GetStudy(), active);
    const auto chosen = turnedTo ? turnedTo->GetConnection() : nullptr;
    // The user stays at the series that he has turned to, if something of what he asked for is on the screen.
    if (chosen && (connection || isLeftOver || brought.contains(turnedTo->GetKey()))) {
        // When room was made for the patient, another area may have become active.
        if (FindActiveSeries() != turnedTo)
            MakeActive(*chosen->GetSeriesArea());
        return;
    }
    if (isLeftOver)
        return;
    if (!connection)
        connection = series->Connect(active, true, true);
    if (!connection)
        return;
    ISeriesArea& area = *connection->GetSeriesArea();
    if (request->GetExpectedCount() == 1)
        area.ShowView(connection->GetViews().IndexOfKey(instance->GetKey()));
    else
        MakeActive(area);
}
