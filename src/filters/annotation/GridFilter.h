// A measuring grid over the image.
#pragma once

#include "filters/framework/ValueSetting.h"

#include <QColor>

struct GridValues
{
    static constexpr char kSettingName[] = "TGridFS";

    double spacing = 5;      // centimetres in the patient
    QColor colour = Qt::red; // a black grid inverts what is under it
    QPointF offset{};        // from the middle of the image, in percent of the spacing
};
using TGridFS = TValueSetting<GridValues>;

// Views begin with an inactive setting: who activates it shows the grid.
class TGridFilter : public TFilter
{
public:
    TGridFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    std::shared_ptr<IFilterSetting> StartSetting(IViewItem& view) override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};
