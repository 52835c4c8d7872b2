// What is loaded: the tree of patients and those who listen to it.
#pragma once

#include <memory>

class ISeriesArea;
class TInstance;
class TPatient;
class TPatientsList;
class TSeries;
class TStudy;
class TViewsList;

// Told after each change of the tree, in the thread that changed it, which is the main thread. Handlers do
// nothing unless a listener overrides them.
class IDataContainerEvents
{
public:
    virtual ~IDataContainerEvents() = default;

    // The index is the place in the parent; of something removed, the former one.
    virtual void InstanceAdded(const std::shared_ptr<TInstance>&, int /*index*/) { }
    virtual void InstanceRemoved(const std::shared_ptr<TInstance>&, int /*index*/) { }
    virtual void InstancesChanged(TSeries&) { } // sorted
    virtual void InstancesCleared(TSeries&) { }
    virtual void SeriesAdded(const std::shared_ptr<TSeries>&, int /*index*/) { }
    virtual void SeriesRemoved(const std::shared_ptr<TSeries>&, int /*index*/) { }
    virtual void SeriesListCleared(TStudy&) { }
    virtual void StudyAdded(const std::shared_ptr<TStudy>&, int /*index*/) { }
    virtual void StudyRemoved(const std::shared_ptr<TStudy>&, int /*index*/) { }
    virtual void StudiesCleared(TPatient&) { }
    virtual void PatientAdded(const std::shared_ptr<TPatient>&, int /*index*/) { }
    virtual void PatientRemoved(const std::shared_ptr<TPatient>&, int /*index*/) { }
    virtual void PatientsCleared(TPatientsList&) { }
};

// What links a series to the area that shows it. Main thread only.
class ISeries2SAConnection
{
public:
    virtual ~ISeries2SAConnection() = default;

    // The views that the area pages through; empty once disconnected.
    virtual TViewsList& GetViews() = 0;
    // Both null once disconnected.
    virtual std::shared_ptr<TSeries> GetSeries() const = 0;
    virtual ISeriesArea* GetSeriesArea() const = 0;
    // Shows MR localizers too, when they are to be skipped elsewhere.
    virtual bool GetActive() const = 0;
    virtual void SetActive(bool active) = 0;
};
