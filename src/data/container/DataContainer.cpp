/*
 * Keeps the tree of patients, studies, series and images, and the keys of the current patient and
 * study. Lookups and additions go down the tree level by level with the keys of the identifiers,
 * and removals empty a node before they detach it from its parent. The loader belongs to the
 * container and files what it has read back into this tree. The rest of the program gets the
 * container through GetDataContainer2.
 */
#include "data/container/DataContainer.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/DataItem.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTextStream>

// One of these options is enough. RemoveDataItem deletes files by this answer, so an option added
// here puts the files of such items up for deletion.
bool OwnsFile(const IDataItem& item)
{
    constexpr DataItemOptions kOwned = {DataItemOption::Scanned, DataItemOption::VideoFrame,
        DataItemOption::TemporaryFile, DataItemOption::TemporaryCopy};
    return bool(item.GetOptions() & kOwned);
}

bool IsUnsaved(const IDataItem& item)
{
    return !item.GetLoaded() && !item.GetOptions().testFlag(DataItemOption::FromMedium);
}

TDataContainer2::TDataContainer2() = default;

TDataContainer2::~TDataContainer2()
{
    // The loader's threads must end first, as they file images into the tree that is cleared next.
    m_loader.Shutdown();
    m_patients->ClearAll();
}

QString TDataContainer2::GetServiceName() const
{
    return QStringLiteral("Data ContainerV2");
}

Subscription TDataContainer2::AddEventSink(IDataContainerEvents* listener)
{
    return m_patients->GetEvents().Add(listener);
}

std::shared_ptr<TPatient> TDataContainer2::GetOrAddPatient(const TDicomIdfrs& identifiers)
{
    return m_patients->GetOrAdd(identifiers.GetPatientKey());
}

// Creates the patient too when he is missing, so a mere question should go to FindStudy, which
// adds nothing.
std::shared_ptr<TStudy> TDataContainer2::GetOrAddStudy(const TDicomIdfrs& identifiers)
{
    return GetOrAddPatient(identifiers)->GetOrAdd(identifiers.GetStudyKey());
}

std::shared_ptr<TSeries> TDataContainer2::GetOrAddSeries(const TDicomIdfrs& identifiers)
{
    return GetOrAddStudy(identifiers)->GetOrAdd(identifiers.GetSeriesKey());
}

std::shared_ptr<TPatient> TDataContainer2::FindPatient(const TDicomIdfrs& identifiers) const
{
    return m_patients->Find(identifiers.GetPatientKey());
}

std::shared_ptr<TStudy> TDataContainer2::FindStudy(const TDicomIdfrs& identifiers) const
{
    const auto patient = FindPatient(identifiers);
    return patient ? patient->Find(identifiers.GetStudyKey()) : nullptr;
}

// With a patient key only the named patient and study are searched, and a series that hangs
// elsewhere isn't found. With a negative one all patients are gone through and the first series
// with the key is returned.
std::shared_ptr<TSeries> TDataContainer2::FindSeries(const TDicomIdfrs& identifiers) const
{
    if (identifiers.GetPatientKey() >= 0) {
        const auto study = FindStudy(identifiers);
        return study ? study->Find(identifiers.GetSeriesKey()) : nullptr;
    }
    for (const auto& patient : m_patients->GetReadAccess())
        for (const auto& study : patient->GetReadAccess())
            if (auto series = study->Find(identifiers.GetSeriesKey()))
                return series;
    return nullptr;
}

std::shared_ptr<TInstance> TDataContainer2::FindInstance(const TDicomIdfrs& identifiers) const
{
    return m_patients->FindInstance(identifiers.GetInstanceKey(), identifiers.GetPatientKey());
}

void TDataContainer2::RemovePatient(const TDicomIdfrs& identifiers)
{
    if (const auto patient = FindPatient(identifiers)) {
        patient->ClearAll();
        m_patients->Remove(*patient);
    }
}

void TDataContainer2::RemoveStudy(const TDicomIdfrs& identifiers)
{
    if (const auto study = FindStudy(identifiers)) {
        study->ClearAll();
        study->GetPatient()->Remove(*study);
    }
}

// Null is accepted, and a series that hangs in no study is left as it is, with its images.
void TDataContainer2::RemoveSeries(const std::shared_ptr<TSeries>& series)
{
    if (const auto study = series ? series->GetStudy() : nullptr) {
        series->ClearAll();
        study->Remove(*series);
    }
}

void TDataContainer2::RemoveInstance(const TDicomIdfrs& identifiers)
{
    if (const auto series = FindSeries(identifiers))
        series->RemoveByKey(identifiers.GetInstanceKey());
    // The current study may have gone with its last image. It is put back, empty, so that it stays
    // open for new images. The check against 0 keeps -1, which stands for nobody, from matching
    // and creating a study.
    if (identifiers.GetPatientKey() == m_currentPatientKey && identifiers.GetStudyKey() == m_currentStudyKey
        && m_currentStudyKey >= 0)
        GetOrAddStudy(identifiers);
}

void TDataContainer2::RemoveDataItem(const std::shared_ptr<IDataItem>& item)
{
    if (!item)
        return;
    const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*item);
    // The tree may hold a newer item under the same identifiers, for instance after the image was
    // loaded anew. That one stays, and only the given item's own file is deleted below.
    if (const auto known = FindInstance(identifiers); known && known->GetDataItem() == item)
        RemoveInstance(identifiers);
    if (OwnsFile(*item))
        QFile::remove(item->GetFileName());
}

// The images are gathered in a list of their own, so a caller may remove them from the tree while
// going through it.
std::vector<std::shared_ptr<TInstance>> TDataContainer2::SelectInstances(
    const std::function<bool(const TInstance&)>& predicate) const
{
    std::vector<std::shared_ptr<TInstance>> result;
    m_patients->ForEachInstance([&](const std::shared_ptr<TInstance>& instance) {
        if (predicate(*instance))
            result.push_back(instance);
    });
    return result;
}

std::vector<std::shared_ptr<TInstance>> TDataContainer2::GetUnsavedInstances() const
{
    return SelectInstances([](const TInstance& instance) { return IsUnsaved(*instance.GetDataItem()); });
}

// Appends to the file and creates its folder if needed. An empty name or a file that can't be
// opened ends it without a message.
void TDataContainer2::DumpToText(const QString& fileName) const
{
    if (fileName.isEmpty())
        return;
    QDir().mkpath(QFileInfo(fileName).path());
    QFile file(fileName);
    if (!file.open(QIODevice::Append | QIODevice::Text))
        return;

    QTextStream text(&file);
    const auto write = [&](const QString& line) {
        text << QLocale().toString(QDateTime::currentDateTime(), QLocale::ShortFormat) << ": " << line
             << '\n';
    };
    const auto patients = m_patients->GetReadAccess();
    write(QStringLiteral("Number of Patients: %1").arg(patients.Count()));
    // The numbers are positions that start at 0, not keys: the second study of the first patient
    // is written as Patient[0].Study[1].
    for (int i = 0; i < patients.Count(); ++i) {
        const auto studies = patients[i]->GetReadAccess();
        write(QStringLiteral("Patient[%1] = %2").arg(i).arg(patients[i]->GetIdentifiers().GetPatientID()));
        write(QStringLiteral("Number of Studies: %1").arg(studies.Count()));
        for (int j = 0; j < studies.Count(); ++j)
            write(QStringLiteral("Patient[%1].Study[%2] = %3")
                      .arg(i)
                      .arg(j)
                      .arg(studies[j]->GetIdentifiers().GetStudyInstanceUID()));
    }
    // A line with nothing but the time parts this dump from the next one.
    write({});
}

// The service is looked up at every call, and the reference returned doesn't keep the container
// alive.
IDataContainer2& GetDataContainer2()
{
    const auto container = FindService<IDataContainer2>();
    if (!container)
        throw Exception(QStringLiteral("IDataContainer2 not registerd."));
    return *container;
}
