// What is loaded, who listens to it, and how files get there.
#pragma once

#include "interfaces/DataItem.h"
#include "platform/ObserverList.h"

#include <functional>
#include <memory>

class ISeriesArea;
class TDicomIdfrs;
class TInstance;
class TLoadAction;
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

    // The user asked for this patient, whose images are there or begin to come: whoever shows one patient at
    // a time shows this one.
    virtual void PatientRequested(const std::shared_ptr<TPatient>&) { }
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

// One file to load.
struct LoadItem
{
    QString fileName = {};
    QString thumbnailFileName = {}; // its stored thumbnail, if there is one
    std::shared_ptr<IFullPath> fullPath = {};
    std::shared_ptr<TLoadAction> action = {}; // counts it
    ItemIdentity identity = {};               // as far as known; pictures without texts of their own take it
    DataItemOptions options = {};
    bool loaded = false;          // stored already; else the user is asked about it before it goes
    QString studyRelation = {};   // "PRIMARY", "PRIOR1" to "PRIOR3"
    bool isOfTakenNumber = false; // another picture is open under its UID
    std::shared_ptr<IDataItem> replaced = {}; // gives its place to it; nothing is shown when that has gone
};

// Loads files in the background and files them in the data container.
class IDataLoader
{
public:
    virtual ~IDataLoader() = default;

    // From any thread. Files are loaded in the order in which they come.
    virtual void Load(const LoadItem& item) = 0;
    // The same, before all that wait: the user wants to see these now.
    virtual void LoadFirst(const std::vector<LoadItem>& items) = 0;
    // Loads the file before it returns. Gives the state of the last frame that was decoded, acqUnloaded
    // without one.
    virtual TAcquisitionStatus LoadNow(const LoadItem& item) = 0;
    // Makes an item from a file without filing it; null when nobody can read the file.
    virtual std::shared_ptr<IDataItem> CreateDataItem(const QString& fileName) = 0;
    // Brings a frame into memory. What is asked for again comes next.
    virtual void LoadPixels(const std::shared_ptr<IImageItem>& image, int frame) = 0;

    virtual void ClearQueue() = 0;
    virtual void ClearPixelQueue() = 0;
    // Main thread: forgets all that waits and returns when nothing is being loaded any more.
    virtual void CancelAll() = 0;
    // Main thread: the same, and ends the threads.
    virtual void Shutdown() = 0;

    // Main thread: called for the first image of a request that will be shown, before it gets its place.
    virtual void SetOnItemLoaded(
        std::function<void(const LoadItem&, const std::shared_ptr<IDataItem>&)> event) = 0;
};

// All that is loaded. Main thread only, but for the loader and for reading the tree.
class IDataContainer2 : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{AD244E9A-61C1-457A-82F3-B24A8AD42DAF}";

    virtual TPatientsList& GetPatientsList() = 0;
    virtual IDataLoader& GetDataLoader() = 0;

    virtual Subscription AddEventSink(IDataContainerEvents* listener) = 0;

    // By the keys of the identifiers. What is missing is added, respectively null.
    virtual std::shared_ptr<TPatient> GetOrAddPatient(const TDicomIdfrs& identifiers) = 0;
    virtual std::shared_ptr<TStudy> GetOrAddStudy(const TDicomIdfrs& identifiers) = 0;
    virtual std::shared_ptr<TSeries> GetOrAddSeries(const TDicomIdfrs& identifiers) = 0;
    virtual std::shared_ptr<TPatient> FindPatient(const TDicomIdfrs& identifiers) const = 0;
    virtual std::shared_ptr<TStudy> FindStudy(const TDicomIdfrs& identifiers) const = 0;
    // Without a patient key the series of any patient.
    virtual std::shared_ptr<TSeries> FindSeries(const TDicomIdfrs& identifiers) const = 0;
    // By its own key and the patient's. Without a patient key the instance of any patient.
    virtual std::shared_ptr<TInstance> FindInstance(const TDicomIdfrs& identifiers) const = 0;

    virtual void RemovePatient(const TDicomIdfrs& identifiers) = 0;
    virtual void RemoveStudy(const TDicomIdfrs& identifiers) = 0;
    virtual void RemoveSeries(const std::shared_ptr<TSeries>& series) = 0;
    // The current study stays in the tree when nothing is left in it.
    virtual void RemoveInstance(const TDicomIdfrs& identifiers) = 0;
    // Deletes also the file of an item that was scanned, captured or copied for viewing. Another item with
    // the same identity stays.
    virtual void RemoveDataItem(const std::shared_ptr<IDataItem>& item) = 0;

    // The patient and study that the user works on; -1 for none.
    virtual int GetCurrentPatientKey() const = 0;
    virtual void SetCurrentPatientKey(int key) = 0;
    virtual int GetCurrentStudyKey() const = 0;
    virtual void SetCurrentStudyKey(int key) = 0;

    virtual std::vector<std::shared_ptr<TInstance>> SelectInstances(
        const std::function<bool(const TInstance&)>& predicate) const = 0;
    // Those that are in no image store yet, but for images of a medium.
    virtual std::vector<std::shared_ptr<TInstance>> GetUnsavedInstances() const = 0;
    virtual bool HasUnsavedInstances() const = 0;

    // Writes which patients and studies are loaded, for support.
    virtual void DumpToText(const QString& fileName) const = 0;
};
