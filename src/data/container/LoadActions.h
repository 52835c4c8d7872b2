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
    // A wish asks for nothing itself. It keeps the moment for requests that can only be made later.
    static std::shared_ptr<TLoadAction> CreateWish();
    virtual ~TLoadAction() = default;

    // To be called before the request is added, when it follows from a wish of the user that has waited in
    // the list. The request counts as no newer than the wish, and whatever has become of that since holds for
    // it, too.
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
    // A former version has kept one row for all animals of one name without an ID. Their images tell them
    // apart.
    void TakePatientOf(const NodeKeys& image)
    {
        if (m_patientKey >= 0 && m_keys.series >= 0)
            m_patientKey = image.patient;
    }

    int GetExpectedCount() const { return m_expectedCount; } // -1: unknown
    void SetExpectedCount(int count) { m_expectedCount = count; }
    // How many images from the network were handed to the loader for this request.
    int GetRequestedCount() const { return m_requestedCount; }
    void IncrementRequested() { ++m_requestedCount; }
    int GetLoadedCount() const { return m_loadedCount; }
    int GetFailedCount() const { return m_failedCount; }
    int GetSkippedCount() const { return m_skippedCount; } // loaded, but not shown at once
    void IncrementLoaded() { ++m_loadedCount; }
    void IncrementFailed() { ++m_failedCount; }
    void IncrementSkipped() { ++m_skippedCount; }

    // Whether something of what the request waits for is still missing.
    bool IsPending() const;
    void Finish() { m_finished = true; }
    // Whether nothing more will come for the request. Never true while the number of images isn't known.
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
    // The same for the first image: reports may come before it.
    void SetOnFirstImage(ItemEvent event) { Wish().m_onFirstImage = std::move(event); }
    void TellFirstItem(const IDataItem& item);
    // Whether the user has clicked on an image, or paged through some, since the first item came. Main
    // thread.
    bool HasUserTurned() const { return Wish().m_hasUserTurned; }
    void UserTurns() { Wish().m_hasUserTurned = Wish().m_hasBegun; }
    // The user has turned to something else in the window of the request, which doesn't take it back. Main
    // thread.
    void Leave()
    {
        Wish().m_isLeft = true;
        SetShowWhenLoaded(false);
        SetOnFirstItem({});
        SetOnFirstImage({});
    }
    bool IsLeft() const { return Wish().m_isLeft; }
    // The event is called once, when nothing more will come, with all that couldn't be loaded. Any thread.
    struct Failure
    {
        QString fileName;
        QString reason;
    };
    using EndEvent = std::function<void(const std::vector<Failure>&)>;
    void SetOnEnd(EndEvent event);
    void AddFailure(const QString& fileName, const QString& reason);
    void TellEnd();
    // To be called before the request is added: only patients with these keys make room for what it brings.
    // Otherwise all may.
    void SetReplaced(std::set<int> patients) { Wish().m_replaced = std::move(patients); }
    bool Replaces(int patient) const { return !Wish().m_replaced || Wish().m_replaced->contains(patient); }
    // The number of the window in which the request was made; -1 for the first one.
    int GetWindowTag() const { return Wish().m_windowTag; }
    void SetWindowTag(int tag) { Wish().m_windowTag = tag; }

protected:
    TLoadAction(const NodeKeys& keys, int expectedCount, const QStringList& files = {});

private:
    static std::shared_ptr<TLoadAction> Create(
        const NodeKeys& keys, int expectedCount, const QStringList& files = {});
    const TLoadAction& Wish() const { return m_wish ? *m_wish : *this; }
    TLoadAction& Wish() { return m_wish ? *m_wish : *this; }

    const int m_number; // a later request has a higher number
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
    ItemEvent m_onFirstImage;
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
    // Stops and removes all requests that are older than this one.
    void DropOlder(const TLoadAction& than);
    std::vector<ActionPtr> GetAll() const;

    // Each finds the first action that asks for what has the key; null when none does.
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
    // The action to which an arriving image belongs, because it asks for the image, its series, its study or
    // its patient, and the user hasn't closed that since.
    ActionPtr FindForIdentifiers(const NodeKeys& keys, bool onlyPending = false) const;

private:
    ActionPtr FindByKey(int NodeKeys::*level, const NodeKeys& keys, bool onlyPending) const;
    template <class Predicate> ActionPtr FindFirst(bool onlyPending, Predicate matches) const;

    mutable std::shared_mutex m_mutex;
    std::vector<ActionPtr> m_actions;
};

// The list that the whole program shares.
TLoadActions2& GetLoadActions();

// Tells all requests that the user works on an image. He stays there when the last image of a request has
// come.
void UserTurnsToImage();

// Whether further images of the series are on their way. A station that sends a study tells only at the end
// that it has sent all.
bool IsBeingLoaded(const IDataItem& image, bool orStillSent = false);
