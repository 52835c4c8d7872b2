/*
 * Counts what each request still waits for and finds the request to which an arriving image
 * belongs. The shared list searches by file name or by keys, from the instance up to the patient.
 * What the user closes is noted in the actions themselves, so later searches by key pass them over
 * for those images. An action that follows a wish keeps its events and its window there, which is
 * why it must follow before it is added.
 */
#include "data/container/LoadActions.h"

#include "foundation/identity/DicomIdfrs.h"
#include "foundation/identity/IDService.h"
#include "interfaces/DataItem.h"

#include <algorithm>
#include <array>

// A negative key in the node fits anything. A node that names only patient 3 and study 7 holds the
// image 3, 7, 12, 40, but not 4, 7, 12, 40.
bool IsPartOf(const NodeKeys& image, const NodeKeys& node)
{
    return std::ranges::all_of(
        std::array{&NodeKeys::patient, &NodeKeys::study, &NodeKeys::series, &NodeKeys::instance},
        [&](const auto key) { return node.*key < 0 || node.*key == image.*key; });
}

namespace {

int NextNumber()
{
    // Atomic, because two threads may make requests at once and their age is compared by this
    // number.
    static std::atomic<int> last = 0;
    return ++last;
}

}

TLoadAction::TLoadAction(const NodeKeys& keys, int expectedCount, const QStringList& files)
    : m_number(NextNumber())
    , m_files(files)
    , m_keys(keys)
    , m_patientKey(keys.patient)
    , m_expectedCount(expectedCount)
{
}

std::shared_ptr<TLoadAction> TLoadAction::Create(
    const NodeKeys& keys, int expectedCount, const QStringList& files)
{
    return std::shared_ptr<TLoadAction>(new TLoadAction(keys, expectedCount, files));
}

std::shared_ptr<TLoadAction> TLoadAction::CreateForFiles(const QStringList& files)
{
    return Create({}, static_cast<int>(files.size()), files);
}

std::shared_ptr<TLoadAction> TLoadAction::CreateForPatient(int key)
{
    return Create({.patient = key}, -1);
}

std::shared_ptr<TLoadAction> TLoadAction::CreateForStudy(int key)
{
    return Create({.study = key}, -1);
}

std::shared_ptr<TLoadAction> TLoadAction::CreateForSeries(int key, int patientKey)
{
    return Create({.patient = patientKey, .series = key}, -1);
}

std::shared_ptr<TLoadAction> TLoadAction::CreateForInstance(int key)
{
    return Create({.instance = key}, -1);
}

std::shared_ptr<TLoadAction> TLoadAction::CreateWish()
{
    return Create({}, -1);
}

bool TLoadAction::IsPending() const
{
    // Failures count too, or one unreadable file would keep the request waiting. Of 3 expected, 2
    // loaded and 1 failed give 3 < 3, so nothing is missing. An expected count of -1 is never
    // above the sum.
    return !m_finished && m_loadedCount + m_failedCount < m_expectedCount;
}

void TLoadAction::Refuse(const NodeKeys& closed)
{
    const std::lock_guard lock(m_mutex);
    m_refused.push_back(closed);
}

bool TLoadAction::Refuses(const NodeKeys& image) const
{
    // Asked before the own lock is taken, so that the mutexes of both actions aren't held
    // together.
    if (m_wish && m_wish->Refuses(image))
        return true;
    const std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_refused, [&](const NodeKeys& closed) { return IsPartOf(image, closed); });
}

void TLoadAction::TellFirstItem(const IDataItem& item)
{
    Wish().m_hasBegun = true;
    // Taken out before the call, so it runs once for all requests that share the wish, however
    // many items follow.
    if (const ItemEvent event = std::exchange(Wish().m_onFirstItem, {}))
        event(item);
    if (!dynamic_cast<const IImageItem*>(&item))
        return;
    if (const ItemEvent event = std::exchange(Wish().m_onFirstImage, {}))
        event(item);
}

void TLoadAction::SetOnEnd(EndEvent event)
{
    const std::lock_guard lock(m_mutex);
    m_onEnd = std::move(event);
}

void TLoadAction::AddFailure(const QString& fileName, const QString& reason)
{
    // Counts the file as failed here; calling IncrementFailed for it as well would count it twice.
    ++m_failedCount;
    const std::lock_guard lock(m_mutex);
    m_failures.push_back({fileName, reason});
}

void TLoadAction::TellEnd()
{
    std::unique_lock lock(m_mutex);
    const EndEvent event = std::exchange(m_onEnd, {});
    const std::vector<Failure> failures = m_failures;
    // The event runs without the lock, as it may call this action again and the mutex isn't
    // recursive. A second TellEnd finds no event and does nothing.
    lock.unlock();
    if (event)
        event(failures);
}

bool TLoadActions2::Add(const ActionPtr& action)
{
    const std::unique_lock lock(m_mutex);
    if (!action || std::ranges::find(m_actions, action) != m_actions.end())
        return false;
    m_actions.push_back(action);
    return true;
}

void TLoadActions2::Remove(const ActionPtr& action)
{
    const std::unique_lock lock(m_mutex);
    std::erase(m_actions, action);
}

void TLoadActions2::Clear()
{
    const std::unique_lock lock(m_mutex);
    m_actions.clear();
}

void TLoadActions2::DropOlder(const TLoadAction& than)
{
    // Walks a copy, because Remove takes the lock and changes the list. The age is that of the
    // wish: request 9, which follows wish 4, is dropped when request 6 is given.
    for (const ActionPtr& action : GetAll())
        if (action->IsOlderThan(than)) {
            action->SetStopped(true);
            Remove(action);
        }
}

std::vector<TLoadActions2::ActionPtr> TLoadActions2::GetAll() const
{
    const std::shared_lock lock(m_mutex);
    return m_actions;
}

template <class Predicate>
TLoadActions2::ActionPtr TLoadActions2::FindFirst(bool onlyPending, Predicate matches) const
{
    // The predicate runs under this lock, so it must not add or remove actions.
    const std::shared_lock lock(m_mutex);
    const auto found = std::ranges::find_if(m_actions,
        [&](const ActionPtr& action) { return (!onlyPending || action->IsPending()) && matches(*action); });
    return found == m_actions.end() ? nullptr : *found;
}

TLoadActions2::ActionPtr TLoadActions2::FindByKey(
    int NodeKeys::*level, const NodeKeys& keys, bool onlyPending) const
{
    if (keys.*level < 0)
        return nullptr;
    // The action must name this level itself, and its other keys must fit, too. A series request
    // for patient 3 isn't found by the series alone, since -1 isn't 3.
    return FindFirst(onlyPending, [&](const TLoadAction& action) {
        return action.GetKeys().*level == keys.*level && IsPartOf(keys, action.GetKeys())
            && !action.Refuses(keys);
    });
}

void TLoadActions2::Refuse(const NodeKeys& closed)
{
    // Requests that are added later don't learn of this, unless they follow a wish that was in the
    // list.
    for (const ActionPtr& action : GetAll())
        action->Refuse(closed);
}

TLoadActions2::ActionPtr TLoadActions2::FindByFileName(const QString& fileName, bool onlyPending) const
{
    return FindFirst(
        onlyPending, [&](const TLoadAction& action) { return action.GetFileList().contains(fileName); });
}

TLoadActions2::ActionPtr TLoadActions2::FindForIdentifiers(const NodeKeys& keys, bool onlyPending) const
{
    if (auto action = FindByKey(&NodeKeys::instance, keys, onlyPending))
        return action;
    // A series request is found whether it is pending or not, whatever the caller has asked for.
    if (auto action = FindByKey(&NodeKeys::series, keys, false))
        return action;
    if (auto action = FindByKey(&NodeKeys::study, keys, onlyPending))
        return action;
    return FindByKey(&NodeKeys::patient, keys, onlyPending);
}

TLoadActions2& GetLoadActions()
{
    static TLoadActions2 actions;
    return actions;
}

void UserTurnsToImage()
{
    for (const auto& action : GetLoadActions().GetAll())
        action->UserTurns();
}

// Requests name the stored series.
bool IsBeingLoaded(const IDataItem& image, bool orStillSent)
{
    if (GetLoadActions().FindByFileName(image.GetFileName(), true))
        return true;
    const NodeKeys shown = KeysOf(TDicomIdfrs::CreateForItem(image));
    NodeKeys stored = shown;
    stored.series = GetIDService().GetSeriesKey(StripSeriesUIDSuffix(image.GetSeriesInstanceUID()));
    return std::ranges::any_of(GetLoadActions().GetAll(), [&](const auto& action) {
        const NodeKeys& asked = action->GetKeys();
        const bool isForImages = std::max({asked.study, asked.series, asked.instance}) >= 0;
        return isForImages && !action->GetStopped() && (IsPartOf(shown, asked) || IsPartOf(stored, asked))
            && (action->IsPending() || (orStillSent && !action->IsDone()));
    });
}
