/*
 * Translates between DICOM identifiers and the integer keys of the tree, and implements its levels
 * other than the series. Children are made with the keys of the levels above plus their own, and a
 * node leaves by asking its parent to remove it. The root keeps an index of the instances under a
 * mutex of its own, so that a search by key needs no walk through the levels.
 */
#include "data/container/PatientTree.h"

#include "foundation/dicom/SeriesOrder.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Log.h"

NodeKeys KeysOf(const TDicomIdfrs& identifiers)
{
    return {identifiers.GetPatientKey(), identifiers.GetStudyKey(), identifiers.GetSeriesKey(),
        identifiers.GetInstanceKey()};
}

TDicomIdfrs IdentifiersOf(const NodeKeys& keys)
{
    const TIDService& service = GetIDService();
    TDicomIdfrs result;
    // A negative key means that this level isn't given, and its identifier stays unset: with
    // patient 3, study 7 and the others -1, only the patient and the study UID are looked up.
    if (keys.patient >= 0) {
        const PatientIdentity patient = service.GetPatient(keys.patient);
        result.SetPatient(patient.id, patient.name);
    }
    if (keys.study >= 0)
        result.SetStudyInstanceUID(service.GetStudyUID(keys.study));
    if (keys.series >= 0)
        result.SetSeriesInstanceUID(service.GetSeriesUID(keys.series));
    if (keys.instance >= 0)
        result.SetSOPInstanceUID(service.GetInstanceUID(keys.instance));
    result.SetPatientKey(keys.patient); // several patients may have this name and no ID
    return result;
}

TInstance::TInstance(const NodeKeys& keys, std::shared_ptr<IDataItem> item)
    : TTreeNode(keys)
    , m_item(std::move(item))
{
}

TStudy::TStudy(const NodeKeys& keys)
    : TTreeNode(keys)
{
}

// A series that is there already is returned where it stands, even if the number of this image
// would place it elsewhere.
std::shared_ptr<TSeries> TStudy::GetOrAddByNumber(int key, const IImageItem& first)
{
    if (const auto known = Find(key))
        return known;
    const auto list = GetReadAccess();
    // The comparison is strict, so a new series goes behind those that rank the same. One that is
    // empty or starts with something other than an image is passed over; if none comes later, the
    // search ends at the list's end and the series is appended.
    const auto comesLater = [order = SeriesOrder(first.GetSeriesNumber())](const auto& other) {
        const auto instances = other->GetReadAccess();
        const auto image = instances.IsEmpty() ? nullptr : Supports<IImageItem>(instances[0]->GetDataItem());
        return image && SeriesOrder(image->GetSeriesNumber()) > order;
    };
    const auto series = MakeChild(key);
    Insert(static_cast<int>(std::ranges::find_if(list, comesLater) - list.begin()), series);
    return series;
}

QDateTime TStudy::GetDateTime() const
{
    // The copy is made before the lock ends, so no reader gets a half-written date.
    const std::lock_guard lock(m_dateMutex);
    return m_dateTime;
}

void TStudy::SetDateTime(const QDateTime& value)
{
    const std::lock_guard lock(m_dateMutex);
    m_dateTime = value;
}

std::shared_ptr<TSeries> TStudy::MakeChild(int key) const
{
    NodeKeys keys = GetKeys();
    keys.series = key;
    return std::make_shared<TSeries>(keys);
}

// A series that has left the tree isn't shown any more, unless it has gone to another study.
void TStudy::ChildRemoved(const std::shared_ptr<TSeries>& series)
{
    const bool isHere = series->GetStudy().get() == this;
    if (const auto connection = isHere ? series->GetConnection() : nullptr)
        series->Disconnect(connection->GetSeriesArea());
}

void TStudy::LeaveParent()
{
    if (const auto patient = GetPatient())
        patient->Remove(*this);
}

TPatient::TPatient(int key)
    : TTreeNode({.patient = key})
{
}

std::shared_ptr<TStudy> TPatient::MakeChild(int key) const
{
    return std::make_shared<TStudy>(NodeKeys{.patient = GetKey(), .study = key});
}

void TPatient::LeaveParent()
{
    if (const auto list = GetPatientsList())
        list->Remove(*this);
}

std::shared_ptr<TInstance> TPatientsList::FindInstance(int instanceKey, int patientKey) const
{
    const std::lock_guard lock(m_instancesMutex);
    // One key may have several entries. If patients 1 and 2 both have instance 7, asking for 7 and
    // 2 skips the entry of patient 1, while asking for 7 alone gives whichever comes first in the
    // range.
    const auto [first, last] = m_instances.equal_range(instanceKey);
    const auto found = std::find_if(first, last,
        [&](const auto& known) { return patientKey < 0 || known.second->GetKeys().patient == patientKey; });
    return found == last ? nullptr : found->second;
}

std::shared_ptr<TPatient> TPatientsList::MakeChild(int key) const
{
    return std::make_shared<TPatient>(key);
}

void TPatientsList::Remember(const std::shared_ptr<TInstance>& instance)
{
    const std::lock_guard lock(m_instancesMutex);
    m_instances.emplace(instance->GetKey(), instance);
}

void TPatientsList::Forget(const std::shared_ptr<TInstance>& instance)
{
    const std::lock_guard lock(m_instancesMutex);
    const auto [first, last] = m_instances.equal_range(instance->GetKey());
    // The key doesn't tell the entries apart, so the object itself is compared. One entry goes per
    // call, and an unknown instance changes nothing.
    const auto entry = std::find_if(first, last, [&](const auto& known) { return known.second == instance; });
    if (entry != last)
        m_instances.erase(entry);
}

void TPatientsList::LogListenerError(const std::exception& error)
{
    LogError(QStringLiteral("TPatientsList"), QString::fromUtf8(error.what()));
}
