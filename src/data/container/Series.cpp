/*
 * Ties a series to the area that shows it, and splits, sorts and exchanges its instances.
 * Connecting makes the views, attaches them to the area and pages back to the last place; dropping
 * the connection goes the other way and stores what the user did before the views end. While there
 * is a connection, instances that come or go take their views with them, and the last one to go
 * also frees the area.
 */
#include "data/container/ImageOrder.h"
#include "data/container/SeriesConnection.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "interfaces/GUIManager.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "platform/SystemMemory.h"

namespace {

// When the active viewport showed an image that has gone, the first one of the area becomes active, so that
// its followers hear of the change.
void ResetActiveViewPort(ISeriesArea& area)
{
    const auto gui = FindService<IGUIManager>();
    const IViewPort* active = gui ? gui->GetActiveViewPort() : nullptr;
    if (!active || active->GetSeriesArea() != &area)
        return;
    for (int i = 0; i < area.GetViewPortCount(); ++i)
        area.GetViewPort(i)->SetViewItem(nullptr);
    // Going through null makes the next call a change even when the first viewport was the active
    // one already.
    gui->SetActiveViewPort(nullptr);
    gui->SetActiveViewPort(area.GetViewPort(0));
}

// Images that nobody shows keep their pixels as long as the program holds less than the configured part of
// what the machine has left.
bool IsMemoryShort()
{
    const SystemMemory memory = ReadSystemMemory();
    // With 2 GB in own use and 8 GB available this gives 25, so a threshold of 30 keeps the pixels
    // and one of 20 gives them up. Figures that can't be read count as 100, which is short for
    // every threshold below that.
    const double use =
        memory.available > 0 && memory.ownUse > 0 ? 100.0 * memory.ownUse / memory.available : 100;
    return ViewerInternalConfig().MemoryReleaseThreshold < use;
}

// Ends the view for good. What the user did to it is stored with the image.
void EndView(IViewItem& view)
{
    try {
        view.SaveState();
    } catch (const std::exception& error) {
        // A state that can't be stored is only logged, as the view must be ended all the same.
        LogWarning(QStringLiteral("TSeries"), QString::fromUtf8(error.what()));
    }
    view.InitDestroy(); // otherwise a rendering under way would bring the pixels back
}

void GiveUpPixels(IImageItem& image)
{
    for (int frame = 0; frame < image.GetFrameCount(); ++frame) {
        image.AdoptBuffer(frame);
        image.ClearBufferIntf(frame);
    }
}

// "1.2.3~4" becomes "1.2.3~4Split: 01"; a series that was split before gets another number.
QString NextSplitUID(QString seriesUID)
{
    // The counter is shared by all series while the program runs. Splitting "1.2.3~4Split: 01"
    // next cuts the old suffix and gives "1.2.3~4Split: 02", so suffixes don't pile up.
    static std::atomic<int> lastNumber = 0;
    if (const qsizetype suffix = seriesUID.indexOf(QLatin1String("SPLIT:"), 0, Qt::CaseInsensitive);
        suffix >= 0)
        seriesUID.truncate(suffix);
    return seriesUID + QStringLiteral("Split: %1").arg(++lastNumber, 2, 10, QLatin1Char('0'));
}

void CheckRange(const char* name, int index, int count)
{
    // Valid are 0 to count - 1, so an empty series refuses every index.
    if (index < 0 || index >= count)
        throw Exception(QStringLiteral("%1 value - Out of Range: %2").arg(QLatin1String(name)).arg(index));
}

}

TSeries::TSeries(const NodeKeys& keys)
    : TTreeNode(keys)
{
}

std::shared_ptr<ISeries2SAConnection> TSeries::Connect(ISeriesArea* area, bool buildViews, bool active)
{
    if (!area)
        return nullptr;
    if (m_connection && m_connection->GetSeriesArea() != area)
        DropConnection();
    // When this series is in the area already, its connection is returned as it is, without new
    // views. Another series there must let go first, so that its views are stored and ended.
    if (const auto shown = area->GetConnection()) {
        if (shown == m_connection)
            return shown;
        if (const auto series = shown->GetSeries())
            series->Disconnect(area);
    }

    m_connection = std::make_shared<TSeries2SAConnection>(shared_from_this(), area, active);
    if (buildViews)
        m_connection->AddSeriesViews();
    // The views are made before the area gets the connection, and the area must have it before it
    // can be scrolled to the last place.
    m_connection->Attach();
    GoToLastPlace();
    return m_connection;
}

void TSeries::KeepLastPlace()
{
    // Needs the connection with its area and views still in place. The very start, position 0 with
    // frame 0, isn't worth a place and leaves it empty, as does a position behind the last view.
    const int first = m_connection->GetSeriesArea()->GetPosition();
    const auto views = m_connection->GetViews().GetReadAccess();
    m_lastPlace = {};
    if (first < views.Count() && (first > 0 || views[first]->GetFrameIndex() > 0))
        m_lastPlace = {views[first]->GetDataItem(), views[first]->GetFrameIndex()};
}

void TSeries::GoToLastPlace()
{
    const auto views = m_connection->GetViews().GetReadAccess();
    const auto item = m_lastPlace.item.lock();
    // The view is sought by its item and not by its index, since the images may have been sorted
    // or removed meanwhile. If the item has been closed, the area stays at its start.
    const auto view = std::ranges::find(views, item, [](const auto& each) { return each->GetDataItem(); });
    if (!item || view == views.end())
        return;
    (*view)->SetFrameIndex(m_lastPlace.frame);
    ISeriesArea& area = *m_connection->GetSeriesArea();
    // Full rows before the view: view 7 in an area 3 tiles wide gives 7 / 3 = 2, and the image
    // then stands in the top row, not always in its first tile.
    area.ScrollBy(static_cast<int>(view - views.begin()) / area.GetTiles().width());
}

bool TSeries::Disconnect(ISeriesArea* area)
{
    if (!area)
        return false;
    const bool shown = m_connection && m_connection->GetSeriesArea() == area;
    if (shown)
        DropConnection();
    ResetActiveViewPort(*area);
    return shown;
}

void TSeries::Replace(const TInstance& former, const std::shared_ptr<TInstance>& instance)
{
    const int index = IndexOf(&former);
    const auto view = m_connection ? m_connection->GetViews().Find(former.GetKey()) : nullptr;
    // Saved before the settings are copied below and before the new view loads its state.
    if (view)
        view->SaveState();
    if (instance->GetKey() == former.GetKey())
        instance->GetDataItem()->LastViewSettings() = former.GetDataItem()->LastViewSettings();

    instance->SetParent(shared_from_this());
    // Holds the former instance after the exchange, when the list no longer does; the index, the
    // views and the listeners still need it.
    const auto taken = Get(index);
    Exchange(index, instance->GetKey(), instance);
    WithRoot([&](TPatientsList& root) {
        root.Unregister(*taken);
        root.Register(*instance);
    });
    if (view) {
        m_connection->ReplaceView(*view, *instance);
        EndView(*view);
    }
    // Listeners are told last, when the tree, the index and the views all have the new instance.
    // Both events bear the same index, the removal first.
    WithRoot([&](TPatientsList& root) {
        root.Tell(&IDataContainerEvents::InstanceRemoved, taken, index);
        root.Tell(&IDataContainerEvents::InstanceAdded, instance, index);
    });
}

void TSeries::ShowInstance(const TInstance& instance)
{
    if (m_connection && m_connection->GetViews().IndexOfKey(instance.GetKey()) < 0)
        m_connection->AddInstanceView(instance);
}

std::shared_ptr<ISeries2SAConnection> TSeries::GetConnection() const
{
    return m_connection;
}

void TSeries::ShareSetting(const std::shared_ptr<IFilterSetting>& setting)
{
    if (m_connection)
        m_connection->ShareSetting(setting);
}

void TSeries::DropConnection()
{
    if (!m_connection)
        return;
    m_connection->GetSeriesArea()->EndText();
    KeepLastPlace();
    // From here on the series counts as not shown, while the local pointer keeps the connection
    // until its views have ended and it is detached.
    const auto connection = std::exchange(m_connection, nullptr);
    const bool isMemoryShort = IsMemoryShort();
    for (const auto& view : connection->GetViews().GetReadAccess()) {
        const auto image = view->GetImageItem();
        EndView(*view);
        if (image && isMemoryShort)
            GiveUpPixels(*image);
    }
    connection->Detach();
    if (const auto allocator = FindService<IBufferAllocator>())
        allocator->ReleaseCachedBuffers();
}

std::shared_ptr<TSeries> TSeries::SplitSeries(int first, int last)
{
    // This list is still read after the instances have been deleted from the series.
    const auto instances = GetReadAccess();
    CheckRange("First", first, instances.Count());
    CheckRange("Last", last, instances.Count());
    if (last < first)
        std::swap(first, last);

    const QString uid = NextSplitUID(GetIdentifiers().GetSeriesInstanceUID());
    NodeKeys keys = GetKeys();
    keys.series = GetIDService().GetSeriesKey(uid);
    const auto newSeries = std::make_shared<TSeries>(keys);
    // The new series comes into the study first: if the study were empty for a moment, it would leave the
    // tree.
    if (const auto study = GetStudy())
        study->Add(newSeries);

    const auto self = shared_from_this();
    // Deleting the last instance drops the connection of the series, but the update below still
    // refers to its views. Being declared later, the update ends before the connection and the
    // series are let go.
    const auto connection = m_connection;
    std::optional<ViewsUpdate> update;
    if (connection)
        update.emplace(connection->GetViews());
    // Backwards, so that the indexes still to come stay valid. Splitting 6 to 3 is swapped to 3 to
    // 6, deletes 6, 5, 4, 3 and then adds 3, 4, 5, 6 in their old order.
    for (int index = last; index >= first; --index)
        Delete(index);
    for (int index = first; index <= last; ++index) {
        instances[index]->GetDataItem()->SetSeriesInstanceUID(uid);
        newSeries->Add(instances[index]);
    }
    return newSeries;
}

void TSeries::SortByInstanceNumber(bool descending)
{
    // Without the leading colons the name would find this method instead of the free function that
    // sorts.
    Reorder([descending](auto& instances) { ::SortByInstanceNumber(instances, descending); });
}

void TSeries::ItemsChanged()
{
    WithRoot([this](TPatientsList& root) { root.Tell(&IDataContainerEvents::InstancesChanged, *this); });
}

void TSeries::ChildAdded(const std::shared_ptr<TInstance>& instance)
{
    if (m_connection)
        m_connection->AddInstanceView(*instance);
}

void TSeries::ChildRemoved(const std::shared_ptr<TInstance>& instance)
{
    if (const auto connection = m_connection)
        if (const auto view = connection->GetViews().Find(instance->GetKey())) {
            // The view leaves the list before it ends, so the area has no ended view among its
            // own; the local pointer keeps it until then.
            connection->GetViews().RemoveView(*view);
            EndView(*view);
        }
    if (GetCount() == 0)
        ChildrenCleared();
}

void TSeries::ChildrenCleared()
{
    if (m_connection)
        Disconnect(m_connection->GetSeriesArea());
}

void TSeries::LeaveParent()
{
    if (const auto study = GetStudy())
        study->Remove(*this);
}
