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

    // The index is the place in the parent; of something that was removed, its former place.
    virtual void InstanceAdded(const std::shared_ptr<TInstance>&, int /*index*/) { }
    virtual void InstanceRemoved(const std::shared_ptr<TInstance>&, int /*index*/) { }
    virtual void InstancesChanged(TSeries&) { } // the instances have another order now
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
    // Both are null once the series is disconnected.
    virtual std::shared_ptr<TSeries> GetSeries() const = 0;
    virtual ISeriesArea* GetSeriesArea() const = 0;
    // An active connection shows MR localizers even when the user wants to skip them.
    virtual bool GetActive() const = 0;
    virtual void SetActive(bool active) = 0;
};

// One file to load.
struct LoadItem
{
    QString fileName = {};
    QString thumbnailFileName = {}; // its stored thumbnail, if there is one
    std::shared_ptr<IFullPath> fullPath = {};
    std::shared_ptr<TLoadAction> action = {}; // the request against which the item counts
    // As far as it is known; a picture without texts of its own gets these.
    ItemIdentity identity = {};
    DataItemOptions options = {};
    // The image is stored already; otherwise the user is asked before it is closed.
    bool loaded = false;
    QString studyRelation = {};   // "PRIMARY", "PRIOR1" to "PRIOR3"
    bool isOfTakenNumber = false; // an image with the same UID, but another picture, is open
    // The new item takes the place of this one; when that was closed, nothing is shown.
    std::shared_ptr<IDataItem> replaced = {};
};

// Loads files in the background and files them in the data container.
class IDataLoader
{
public:
    virtual ~IDataLoader() = default;

    // From any thread. Files are loaded in the order in which they come.
    virtual void Load(const LoadItem& item) = 0;
    // The user wants to see these now: they come before all that wait.
    virtual void LoadFirst(const std::vector<LoadItem>& items) = 0;
    // Loads the file before it returns. Gives the state of the last frame that was decoded, acqUnloaded
    // without one.
    virtual TAcquisitionStatus LoadNow(const LoadItem& item) = 0;
    // Makes an item from a file without filing it; null when nobody can read the file.
    virtual std::shared_ptr<IDataItem> CreateDataItem(const QString& fileName) = 0;
    // Brings a frame into memory. A frame that is asked for again comes next.
    virtual void LoadPixels(const std::shared_ptr<IImageItem>& image, int frame) = 0;

    virtual void ClearQueue() = 0;
    virtual void ClearPixelQueue() = 0;
    // Main thread: forgets all that waits and returns when nothing is being loaded any more.
    virtual void CancelAll() = 0;
    // Main thread: does what CancelAll does, and ends the threads.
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

    // All these go by the keys of the identifiers. What is missing is added by GetOrAdd, and null from Find.
    virtual std::shared_ptr<TPatient> GetOrAddPatient(const TDicomIdfrs& identifiers) = 0;
    virtual std::shared_ptr<TStudy> GetOrAddStudy(const TDicomIdfrs& identifiers) = 0;
    virtual std::shared_ptr<TSeries> GetOrAddSeries(const TDicomIdfrs& identifiers) = 0;
    virtual std::shared_ptr<TPatient> FindPatient(const TDicomIdfrs& identifiers) const = 0;
    virtual std::shared_ptr<TStudy> FindStudy(const TDicomIdfrs& identifiers) const = 0;
    // Without a patient key the series may belong to any patient.
    virtual std::shared_ptr<TSeries> FindSeries(const TDicomIdfrs& identifiers) const = 0;
    // Only the keys of the instance and of the patient count. Without a patient key the instance may belong
    // to any patient.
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
    // The instances that are in no image store yet, except for images of a medium.
    virtual std::vector<std::shared_ptr<TInstance>> GetUnsavedInstances() const = 0;
    virtual bool HasUnsavedInstances() const = 0;

    // Writes which patients and studies are loaded, for support.
    virtual void DumpToText(const QString& fileName) const = 0;
};
