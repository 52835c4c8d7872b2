// The one home of everything that is loaded.
#pragma once

#include "data/container/DataLoader.h"
#include "data/container/PatientTree.h"
#include "interfaces/DataContainer.h"

class TDataContainer2 : public IDataContainer2
{
public:
    TDataContainer2();
    ~TDataContainer2() override;

    QString GetServiceName() const override;

    TPatientsList& GetPatientsList() override { return *m_patients; }
    IDataLoader& GetDataLoader() override { return m_loader; }

    Subscription AddEventSink(IDataContainerEvents* listener) override;

    std::shared_ptr<TPatient> GetOrAddPatient(const TDicomIdfrs& identifiers) override;
    std::shared_ptr<TStudy> GetOrAddStudy(const TDicomIdfrs& identifiers) override;
    std::shared_ptr<TSeries> GetOrAddSeries(const TDicomIdfrs& identifiers) override;
    std::shared_ptr<TPatient> FindPatient(const TDicomIdfrs& identifiers) const override;
    std::shared_ptr<TStudy> FindStudy(const TDicomIdfrs& identifiers) const override;
    std::shared_ptr<TSeries> FindSeries(const TDicomIdfrs& identifiers) const override;
    std::shared_ptr<TInstance> FindInstance(const TDicomIdfrs& identifiers) const override;

    void RemovePatient(const TDicomIdfrs& identifiers) override;
    void RemoveStudy(const TDicomIdfrs& identifiers) override;
    void RemoveSeries(const std::shared_ptr<TSeries>& series) override;
    void RemoveInstance(const TDicomIdfrs& identifiers) override;
    void RemoveDataItem(const std::shared_ptr<IDataItem>& item) override;

    int GetCurrentPatientKey() const override { return m_currentPatientKey; }
    void SetCurrentPatientKey(int key) override { m_currentPatientKey = key; }
    int GetCurrentStudyKey() const override { return m_currentStudyKey; }
    void SetCurrentStudyKey(int key) override { m_currentStudyKey = key; }

    std::vector<std::shared_ptr<TInstance>> SelectInstances(
        const std::function<bool(const TInstance&)>& predicate) const override;
    std::vector<std::shared_ptr<TInstance>> GetUnsavedInstances() const override;
    bool HasUnsavedInstances() const override { return !GetUnsavedInstances().empty(); }

    void DumpToText(const QString& fileName) const override;

private:
    const std::shared_ptr<TPatientsList> m_patients = std::make_shared<TPatientsList>();
    int m_currentPatientKey = -1;
    int m_currentStudyKey = -1;
    TDataLoader m_loader{*this};
};

// Whether the item is in no image store yet, and comes from no medium that keeps it.
bool IsUnsaved(const IDataItem& item);
// Whether the item's file was made for this program alone. The file is deleted with the item.
bool OwnsFile(const IDataItem& item);

// The data container of the program. Raises when none is registered.
IDataContainer2& GetDataContainer2();
