// Brings loaded reports of CAD programs together with the mammograms that they describe.
#pragma once

#include "filters/annotation/CADReport.h"
#include "foundation/services/Throttle.h"
#include "frame/config/ConfigBase.h"
#include "interfaces/DataContainer.h"

// What was found on the mammogram, or on an image that it was made from, also by turning that. Null when the
// report doesn't know them. The function finds the header of a loaded image, to see how it lies.
using FindDataset = std::function<const TDataset*(const QString& sopInstanceUID)>;
CADReportedImagePtr FindResult(
    const CADReport& report, IDataItem& mammogram, const FindDataset& findLoaded = {});

// Reports and mammograms may come and go in any order. Of several reports about an image the latest counts.
// Main thread only.
class TCADResults : public IRegisteredInterface,
                    private IDataContainerEvents,
                    private IConfigChangeNotification
{
public:
    static constexpr char IID[] = "{C18359D8-E1E7-4A96-8962-41877ECDA344}";

    TCADResults();

    QString GetServiceName() const override { return QStringLiteral("ICyclopusState"); }
    void Initialize() override;
    void Finalize() override;

private:
    void InstanceAdded(const std::shared_ptr<TInstance>& instance, int index) override;
    void InstanceRemoved(const std::shared_ptr<TInstance>&, int) override { Removed(); }
    void InstancesCleared(TSeries&) override { Removed(); }
    void SeriesRemoved(const std::shared_ptr<TSeries>&, int) override { Removed(); }
    void SeriesListCleared(TStudy&) override { Removed(); }
    void StudyRemoved(const std::shared_ptr<TStudy>&, int) override { Removed(); }
    void StudiesCleared(TPatient&) override { Removed(); }
    void PatientRemoved(const std::shared_ptr<TPatient>&, int) override { Removed(); }
    void PatientsCleared(TPatientsList&) override { Removed(); }
    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;

    void Removed();
    void Link();

    std::vector<std::weak_ptr<TInstance>> m_reports;
    std::vector<std::weak_ptr<TInstance>> m_mammograms;
    TThrottle m_link;
    TThrottle m_paint;
    std::vector<Subscription> m_subscriptions;
};
