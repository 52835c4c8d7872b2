// Lines that show where the slices of other series cut an image.
#pragma once

#include "filters/framework/ValueSetting.h"

#include <QColor>
#include <QLineF>

struct ScoutLine
{
    QLineF line; // in image points
    QColor colour;
    QString label{}; // at the start of the line; may be empty

    friend bool operator==(const ScoutLine&, const ScoutLine&) = default;
};

struct ScoutValues
{
    static constexpr char kSettingName[] = "TScoutFS";

    std::vector<ScoutLine> lines;

    friend bool operator==(const ScoutValues&, const ScoutValues&) = default;
};
using TScoutFS = TValueSetting<ScoutValues>;

// Draws the lines that a view's setting has; who shows or prints views works them out. A view without lines
// needs no setting.
class TScoutFilter : public TFilter
{
public:
    TScoutFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    std::shared_ptr<IFilterSetting> StartSetting(IViewItem&) override { return nullptr; }
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};
