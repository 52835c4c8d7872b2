/*
 * Carries a mouse drag into the transformation setting of a view. Begin makes the movement and the
 * setting that Move and End edit without a check, so both need a Begin that returned true. The
 * preview flag holds from Begin to End, which also lets go of the setting.
 */
#include "filters/transform/TransformTool.h"

#include "filters/transform/TransformationFilter.h"

bool TTransformTool::Begin(const Start& start)
{
    if (!start.view || !start.view->FindFilterSetting(filterid::Transformation))
        return false;
    m_movement.emplace(*start.view->GetTransformInfo(), start.position, m_kind == Zoom);
    m_setting = ReplaceSetting<TLTransformationFS>(
        *GetLTransformFilter(), *start.view, ScopeOf(start.viewPort), [](TransformationValues& values) {
            // From now on a small radiograph no longer opens pixel for pixel because of its size.
            values.isChosen = true;
            values.preview = true;
        });
    return true;
}

void TTransformTool::Move(QPoint position)
{
    EditValues(
        *m_setting, nullptr, [&](TransformationValues& values) { m_movement->Move(values, position); });
}

void TTransformTool::End()
{
    // Without preview, enlarged grey images are drawn with their own interpolation again.
    EditValues(*m_setting, nullptr, [](TransformationValues& values) { values.preview = false; });
    m_setting = nullptr;
}
