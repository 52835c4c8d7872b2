#include "data/container/ImageOrder.h"
#include "data/container/SeriesConnection.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/GUIManager.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

namespace {

// The active viewport showed what has gone now; those who follow it hear of the area's first one.
void ResetActiveViewPort(ISeriesArea& area)
{
    const auto gui = FindService<IGUIManager>();
    const IViewPort* active = gui ? gui->GetActiveViewPort() : nullptr;
    if (!active || active->GetSeriesArea() != &area)
        return;
    for (int i = 0; i < area.GetViewPortCount(); ++i)
        area.GetViewPort(i)->SetViewItem(nullptr);
    gui->SetActiveViewPort(nullptr);
    gui->SetActiveViewPort(area.GetViewPort(0));
}

void GiveUpPixels(IImageItem& image)
{
    for (int frame = 0; frame < image.GetFrameCount(); ++frame) {
        image.AdoptBuffer(frame);
        image.ClearBufferIntf(frame);
    }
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
    if (const auto shown = area->GetConnection()) {
        if (shown == m_connection)
            return shown;
        if (const auto series = shown->GetSeries())
            series->Disconnect(area);
    }

    m_connection = std::make_shared<TSeries2SAConnection>(shared_from_this(), area, active);
    if (buildViews)
        m_connection->AddSeriesViews();
    m_connection->Attach();
    return m_connection;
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

std::shared_ptr<ISeries2SAConnection> TSeries::GetConnection() const
{
    return m_connection;
}

void TSeries::DropConnection()
{
    const auto connection = std::exchange(m_connection, nullptr);
    if (!connection)
        return;
    for (const auto& view : connection->GetViews().GetReadAccess()) {
        try {
            view->SaveState();
            if (const auto image = view->GetImageItem())
                GiveUpPixels(*image);
        } catch (const std::exception& error) {
            LogWarning(QStringLiteral("TSeries"), QString::fromUtf8(error.what()));
        }
        view->InitDestroy();
    }
    connection->Detach();
    if (const auto allocator = FindService<IBufferAllocator>())
        allocator->ReleaseCachedBuffers();
}

void TSeries::SortByInstanceNumber(bool descending)
{
    Reorder([descending](auto& instances) { ::SortByInstanceNumber(instances, descending); });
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
        connection->GetViews().RemoveViewByKey(instance->GetKey());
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
