// The tree of what is loaded: patients, their studies, series and instances.
#pragma once

#include "data/container/TreeLevel.h"
#include "platform/ObserverList.h"

#include <QDateTime>

class IDataItem;
class IFilterSetting;
class IImageItem;
class ISeriesArea;
class TSeries2SAConnection;

// A loaded file at its place in the tree.
class TInstance : public TTreeNode<TSeries, &NodeKeys::instance>,
                  public std::enable_shared_from_this<TInstance>
{
public:
    TInstance(const NodeKeys& keys, std::shared_ptr<IDataItem> item);

    std::shared_ptr<TSeries> GetSeries() const { return GetParent(); }
    const std::shared_ptr<IDataItem>& GetDataItem() const { return m_item; }

    // An instance has nothing below it: here calls for the whole tree end.
    template <class Action> void ForEachInstance(const Action& action) { action(shared_from_this()); }
    void ParentChanged() { }
    void ClearAll() { }

private:
    const std::shared_ptr<IDataItem> m_item;
};

// A series and the connection to the area that shows it. While connected, the views of that area follow the
// instances.
class TSeries : public TTreeNode<TStudy, &NodeKeys::series>, public TTreeLevel<TSeries, TInstance>
{
public:
    static constexpr auto kAdded = &IDataContainerEvents::InstanceAdded;
    static constexpr auto kRemoved = &IDataContainerEvents::InstanceRemoved;
    static constexpr auto kCleared = &IDataContainerEvents::InstancesCleared;

    explicit TSeries(const NodeKeys& keys);

    std::shared_ptr<TStudy> GetStudy() const { return GetParent(); }

    // Shows the series in an area, which gives up what it showed; the series leaves the area where it was.
    // It opens at the image that was the first one in the former area. Without views the area stays empty
    // until instances arrive. A connection that isn't active leaves out MR localizers when the user wants to
    // skip them.
    std::shared_ptr<ISeries2SAConnection> Connect(
        ISeriesArea* area, bool buildViews = true, bool active = true);
    // The views keep their state in their companion files and go; pixels are given up when memory is short.
    // False when the area shows something else.
    bool Disconnect(ISeriesArea* area);
    // The new instance stands and is shown where the former one was, as the user has left that. Another image
    // than the former one shows itself as it was stored.
    void Replace(const TInstance& former, const std::shared_ptr<TInstance>& instance);
    // Brings an image back that was taken off the area.
    void ShowInstance(const TInstance& instance);
    // Null while no area shows the series.
    std::shared_ptr<ISeries2SAConnection> GetConnection() const;
    // Gives it to all views of the area, also to those that come later.
    void ShareSetting(const std::shared_ptr<IFilterSetting>& setting);

    // Moves the instances first to last, in either order, into a new series of its own key, which becomes the
    // last one of the study. When nothing is left here, this series leaves the tree.
    std::shared_ptr<TSeries> SplitSeries(int first, int last);

    // Sorts the images. Other items keep their places.
    void SortByInstanceNumber(bool descending = false);

    // The UID of the series that its images are stored in when their pixels have changed; empty before the
    // first of them.
    const QString& GetChangedSeriesUID() const { return m_changedSeriesUID; }
    void SetChangedSeriesUID(const QString& uid) { m_changedSeriesUID = uid; }

private:
    friend class TTreeLevel<TSeries, TInstance>;
    void ChildAdded(const std::shared_ptr<TInstance>& instance);
    void ChildRemoved(const std::shared_ptr<TInstance>& instance);
    void ChildrenCleared();
    void LeaveParent();
    void ItemsChanged() override;

    struct Place
    {
        std::weak_ptr<IDataItem> item;
        int frame = 0;
    };

    void DropConnection();
    void KeepLastPlace();
    void GoToLastPlace();

    std::shared_ptr<TSeries2SAConnection> m_connection;
    Place m_lastPlace; // where the user had paged to when the series left the screen
    QString m_changedSeriesUID;
};

class TStudy : public TTreeNode<TPatient, &NodeKeys::study>, public TTreeLevel<TStudy, TSeries>
{
public:
    static constexpr auto kAdded = &IDataContainerEvents::SeriesAdded;
    static constexpr auto kRemoved = &IDataContainerEvents::SeriesRemoved;
    static constexpr auto kCleared = &IDataContainerEvents::SeriesListCleared;

    explicit TStudy(const NodeKeys& keys);

    std::shared_ptr<TPatient> GetPatient() const { return GetParent(); }

    // The series of that key. A new one stands among the others by the number that its first image tells.
    std::shared_ptr<TSeries> GetOrAddByNumber(int key, const IImageItem& first);

    // When the study was made; invalid until an image told it.
    QDateTime GetDateTime() const;
    void SetDateTime(const QDateTime& value);

private:
    friend class TTreeLevel<TStudy, TSeries>;
    std::shared_ptr<TSeries> MakeChild(int key) const;
    void ChildRemoved(const std::shared_ptr<TSeries>& series);
    void LeaveParent();

    mutable std::mutex m_dateMutex;
    QDateTime m_dateTime;
};

class TPatient : public TTreeNode<TPatientsList, &NodeKeys::patient>, public TTreeLevel<TPatient, TStudy>
{
public:
    static constexpr auto kAdded = &IDataContainerEvents::StudyAdded;
    static constexpr auto kRemoved = &IDataContainerEvents::StudyRemoved;
    static constexpr auto kCleared = &IDataContainerEvents::StudiesCleared;

    explicit TPatient(int key);

    std::shared_ptr<TPatientsList> GetPatientsList() const { return GetParent(); }

private:
    friend class TTreeLevel<TPatient, TStudy>;
    std::shared_ptr<TStudy> MakeChild(int key) const;
    void LeaveParent();
};

// The root. It knows all instances below it by their keys, and the listeners.
class TPatientsList : public TTreeLevel<TPatientsList, TPatient>
{
public:
    static constexpr auto kAdded = &IDataContainerEvents::PatientAdded;
    static constexpr auto kRemoved = &IDataContainerEvents::PatientRemoved;
    static constexpr auto kCleared = &IDataContainerEvents::PatientsCleared;

    // Listeners are not owned.
    ObserverList<IDataContainerEvents>& GetEvents() { return m_events; }

    // Without a patient the instance may belong to any. Files of two patients may bear the same UID, as an
    // anonymous copy and its original do. Null when there is none. From any thread.
    std::shared_ptr<TInstance> FindInstance(int instanceKey, int patientKey = -1) const;

    // The levels below call these.
    std::shared_ptr<TPatientsList> GetRoot() { return shared_from_this(); }
    NodeKeys GetKeys() const { return {}; }
    template <class Node> void Register(Node& node)
    {
        node.ForEachInstance([this](const std::shared_ptr<TInstance>& instance) { Remember(instance); });
    }
    template <class Node> void Unregister(Node& node)
    {
        node.ForEachInstance([this](const std::shared_ptr<TInstance>& instance) { Forget(instance); });
    }
    // An error of one listener doesn't keep the others from being told.
    template <class Event, class... Arguments> void Tell(Event event, Arguments&&... arguments)
    {
        m_events.Notify([&](IDataContainerEvents& listener) {
            try {
                (listener.*event)(arguments...);
            } catch (const std::exception& error) {
                LogListenerError(error);
            }
        });
    }

private:
    friend class TTreeLevel<TPatientsList, TPatient>;
    std::shared_ptr<TPatient> MakeChild(int key) const;
    void LeaveParent() { }

    void Remember(const std::shared_ptr<TInstance>& instance);
    void Forget(const std::shared_ptr<TInstance>& instance);
    static void LogListenerError(const std::exception& error);

    ObserverList<IDataContainerEvents> m_events;
    mutable std::mutex m_instancesMutex;
    std::unordered_multimap<int, std::shared_ptr<TInstance>> m_instances;
};
