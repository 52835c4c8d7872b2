// The cross on the planes of a reconstruction.
#pragma once

#include "filters/framework/ValueSetting.h"
#include "filters/interaction/DragTool.h"
#include "viewer/mpr/CrossDrag.h"

class TMPRInstance;

struct CrossValues
{
    static constexpr char kSettingName[] = "TMPROverlayFS";

    QPointF centre;                      // image point where the planes meet
    std::array<QPointF, 2> lines;        // directions on the image in which the other planes cut it
    CrossHandle hot = CrossHandle::None; // under the pointer
    bool showsRing = false;

    friend bool operator==(const CrossValues&, const CrossValues&) = default;
};
using TMPROverlayFS = TValueSetting<CrossValues>;

// Draws where the other two planes cut a plane, and lets the user drag and turn them there. Other images have
// no cross.
class TMPROverlayFilter : public TFilter, public DragTool
{
public:
    static constexpr std::string_view kFilterID = "{DAE9ADE9-F04A-439F-ADBE-057F2642B2C3}";

    TMPROverlayFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    std::shared_ptr<IFilterSetting> StartSetting(IViewItem&) override { return nullptr; }
    bool IsApplicable(IViewPort& viewPort, const MouseInput& input) const override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;

protected:
    bool Begin(const Start& start) override;
    void Move(QPoint position) override;
    void End() override;

private:
    std::weak_ptr<TMPRInstance> m_dragged;
};

// What of the cross lies at a point of the view.
CrossHandle HandleAt(const IViewItem& view, const CrossValues& cross, QPointF position);
