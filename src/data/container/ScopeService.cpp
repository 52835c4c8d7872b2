#include "data/container/ScopeService.h"

#include "data/container/PatientTree.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/ViewItem.h"

namespace {

bool Reaches(ViewScope scope, const NodeKeys& from, const TSeries& series)
{
    const NodeKeys keys = series.GetKeys();
    return scope == ViewScope::Patient
        || (keys.study == from.study && (scope == ViewScope::Study || keys.series == from.series));
}

}

void TScopeService::ApplyToScope(IViewItem& view, const std::shared_ptr<IFilterSetting>& setting)
{
    // The changed view gets the setting even when its image isn't in the tree.
    view.GetFilterSettings().PutSetting(setting);
    const auto item = view.GetDataItem();
    const auto container = FindService<IDataContainer2>();
    if (!item || !container || m_scope == ViewScope::Instance)
        return;
    const NodeKeys keys = KeysOf(TDicomIdfrs::CreateForItem(*item));
    if (!container->GetPatientsList().FindInstance(keys.instance, keys.patient))
        return; // a picture made from a series lies otherwise than its images
    const auto patient = container->GetPatientsList().Find(keys.patient);
    if (!patient)
        return;
    for (const auto& study : patient->GetReadAccess())
        for (const auto& series : study->GetReadAccess())
            if (Reaches(m_scope, keys, *series))
                series->ShareSetting(setting);
}
