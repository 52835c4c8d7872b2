// Requests to show something, and what has come of them.
#pragma once

#include "data/container/TreeLevel.h"

#include <QStringList>

#include <atomic>
#include <functional>
#include <optional>
#include <set>
#include <shared_mutex>
#include <vector>

class IDataItem;

// Whether the image is, or lies in, what the node names. All its keys count: two patients may share a study.
bool IsPartOf(const NodeKeys& image, const NodeKeys& node);

// One request of the user or another part of the program. Files on their way to the screen are counted
// against it, also images that arrive from the network much later. May be used from any thread.
class TLoadAction
{
public:
    // Each file is an item that the action waits for.
    static std::shared_ptr<TLoadAction> CreateForFiles(const QStringList& files);
    // Keys of the identifier service. Nobody knows how many images these bring, so they are never pending and
    // match until they are removed from the list.
    static std::shared_ptr<TLoadAction> CreateForPatient(int key);
    static std::shared_ptr<TLoadAction> CreateForStudy(int key);
    static std::shared_ptr<TLoadAction> CreateForSeries(int key, int patientKey = -1);
    static std::shared_ptr<TLoadAction> CreateForInstance(int key);
    // Asks for nothing itself: keeps the moment of requests that can only be made later.
    static std::shared_ptr<TLoadAction> CreateWish();
    virtual ~TLoadAction() = default;

    // Before it is added. The request follows from a wish of the user that has waited in the list: it counts
    // as no newer than that, and whatever has become of the wish since holds for the request too.
    void Follow(std::shared_ptr<TLoadAction> wish) { m_wish = std::move(wish); }
    bool HasWishOf(const TLoadAction& other) const { return &Wish() == &other.Wish(); }
    bool IsOlderThan(const TLoadAction& other) const { return Wish().m_number < other.Wish().m_number; }

    const QStringList& GetFileList() const { return m_files; }
    NodeKeys GetKeys() const
    {
        NodeKeys keys = m_keys;
        keys.patient = m_patientKey;
        return keys;
    }
    // Rows of the database don't tell apart animals of one name without an ID: their images do.
    void TakePatientOf(const NodeKeys& image)
    {
        if (m_patientKey >= 0 && m_keys.series >= 0)
            m_patientKey = image.patient;
    }

    int GetExpectedCount() const { return m_expectedCount; } // -1: unknown
    void SetExpectedCount(int count) { m_expectedCount = count; }
    // Images from the network that were handed to the loader for it.
    int GetRequestedCount() const { return m_requestedCount; }
    void IncrementRequested() { ++m_requestedCount; }
    int GetLoadedCount() const { return m_loadedCount; }
    int GetFailedCount() const { return m_failedCount; }
    int GetSkippedCount() const { return m_skippedCount; } // loaded, but not shown at once
    void IncrementLoaded() { ++m_loadedCount; }
    void IncrementFailed() { ++m_failedCount; }
    void IncrementSkipped() { ++m_skippedCount; }

    // Some of what it waits for is still missing.
    bool IsPending() const;
    void Finish() { m_finished = true; }
    // Nothing more will come for it. Never so while the number of images isn't known.
    bool IsDone() const { return m_expectedCount >= 0 && !IsPending(); }

    // The user has closed what these keys name while it was being loaded: the rest of it isn't wanted.
    void Refuse(const NodeKeys& closed);
    bool Refuses(const NodeKeys& image) const;
    // A stopped action takes no more images and lays out no windows.
    bool GetStopped() const { return m_stopped || Wish().m_stopped; }
    void SetStopped(bool stopped) { m_stopped = stopped; }
    // When all is loaded, its first series is brought to the front.
    bool GetShowWhenLoaded() const { return Wish().m_showWhenLoaded; }
    void SetShowWhenLoaded(bool show) { Wish().m_showWhenLoaded = show; }
    // Main thread: called once, before the first item gets its place in the tree and on the screen.
    using ItemEvent = std::function<void(const IDataItem& first)>;
    void SetOnFirstItem(ItemEvent event) { Wish().m_onFirstItem = std::move(event); }
    void TellFirstItem(const IDataItem& item)
    {
        Wish().m_hasBegun = true;
        if (const ItemEvent event = std::exchange(Wish().m_onFirstItem, {}))
            event(item);
    }
    // Since then the user has clicked on an image or paged through some. Main thread.
    bool HasUserTurned() const { return Wish().m_hasUserTurned; }
    void UserTurns() { Wish().m_hasUserTurned = Wish().m_hasBegun; }
    // He has turned to something else in its window, which it doesn't take back. Main thread.
    void Leave()
    {
        Wish().m_isLeft = true;
        SetShowWhenLoaded(false);
        SetOnFirstItem({});
    }
    bool IsLeft() const { return Wish().m_isLeft; }
    // What couldn't be loaded. Called once, when nothing more will come, in any thread.
    struct Failure
    {
        QString fileName;
        QString reason;
    };
    using EndEvent = std::function<void(const std::vector<Failure>&)>;
    void SetOnEnd(EndEvent event);
    void AddFailure(const QString& fileName, const QString& reason);
    void TellEnd();
    // Before it is added: the keys of the patients that may make room for what it brings. Unless set, all
    // may.
    void SetReplaced(std::set<int> patients) { Wish().m_replaced = std::move(patients); }
    bool Replaces(int patient) const { return !Wish().m_replaced || Wish().m_replaced->contains(patient); }
    // The number of the window in which it was asked for; -1: the first one.
    int GetWindowTag() const { return Wish().m_windowTag; }
    void SetWindowTag(int tag) { Wish().m_windowTag = tag; }

protected:
    TLoadAction(const NodeKeys& keys, int expectedCount, const QStringList& files = {});

private:
    static std::shared_ptr<TLoadAction> Create(
        const NodeKeys& keys, int expectedCount, const QStringList& files = {});
    const TLoadAction& Wish() const { return m_wish ? *m_wish : *this; }
    TLoadAction& Wish() { return m_wish ? *m_wish : *this; }

    const int m_number; // grows from one to the next
    std::shared_ptr<TLoadAction> m_wish;
    const QStringList m_files;
    const NodeKeys m_keys;
    std::atomic<int> m_patientKey;
    std::atomic<int> m_expectedCount;
    std::atomic<int> m_requestedCount = 0;
    std::atomic<int> m_loadedCount = 0;
    std::atomic<int> m_failedCount = 0;
    std::atomic<int> m_skippedCount = 0;
    std::atomic<bool> m_finished = false;
    std::atomic<bool> m_stopped = false;
    std::atomic<bool> m_showWhenLoaded = false;
    std::atomic<int> m_windowTag = -1;
    std::optional<std::set<int>> m_replaced;
    ItemEvent m_onFirstItem; // set before anything is loaded
    bool m_hasBegun = false;
    bool m_hasUserTurned = false;
    bool m_isLeft = false;
    mutable std::mutex m_mutex;
    std::vector<NodeKeys> m_refused;
    std::vector<Failure> m_failures;
    EndEvent m_onEnd;
};

// The requests that wait, in the order in which they came. May be used from any thread.
class TLoadActions2
{
public:
    using ActionPtr = std::shared_ptr<TLoadAction>;

    // False when the action is there already.
    bool Add(const ActionPtr& action);
    void Remove(const ActionPtr& action);
    void Clear();
    // Stops and removes what the user had asked for before.
    void DropOlder(const TLoadAction& than);
    std::vector<ActionPtr> GetAll() const;

    // The first action that asks for it; null when none does.
    ActionPtr FindBySeries(int key, int patientKey = -1) const
    {
        return FindByKey(&NodeKeys::series, {.patient = patientKey, .series = key}, false);
    }
    ActionPtr FindByStudy(int key, bool onlyPending = false) const
    {
        return FindByKey(&NodeKeys::study, {.study = key}, onlyPending);
    }
    ActionPtr FindByPatient(int key, bool onlyPending = false) const
    {
        return FindByKey(&NodeKeys::patient, {.patient = key}, onlyPending);
    }
    ActionPtr FindByFileName(const QString& fileName, bool onlyPending = false) const;
    void Refuse(const NodeKeys& closed);
    // The one that an arriving image belongs to: asked for by itself, by its series, its study or its
    // patient, and not closed since.
    ActionPtr FindForIdentifiers(const NodeKeys& keys, bool onlyPending = false) const;

private:
    ActionPtr FindByKey(int NodeKeys::*level, const NodeKeys& keys, bool onlyPending) const;
    template <class Predicate> ActionPtr FindFirst(bool onlyPending, Predicate matches) const;

    mutable std::shared_mutex m_mutex;
    std::vector<ActionPtr> m_actions;
};

// The one list of the program.
TLoadActions2& GetLoadActions();

// Tells all requests that the user works on an image. Where he does, he stays when the last image has come.
void UserTurnsToImage();

// More of the image's series is on its way.
bool IsBeingLoaded(const IDataItem& image);
