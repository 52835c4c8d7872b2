// How an image lies in its view.
#pragma once

#include "filters/framework/ValueSetting.h"
#include "foundation/frames/Resampling.h"
#include "interfaces/Geometry.h"
#include "interfaces/TransformInfo.h"

// The side of the view at which the edge of the image lies.
enum class Lean : std::uint8_t
{
    None,
    Left,
    Right
};

struct TransformationValues
{
    static constexpr char kSettingName[] = "TLTransformationFS";

    double zoomFactor = 1; // 1 shows the whole image
    QPointF centre{};      // pan in image pixels, from the middle or from the edge that the image leans on
    Orientation orientation{};
    // How an image lies that hangs beside another; set by whoever places them
    Lean lean = Lean::None;
    QSizeF room{};         // millimetres across and down the screen that zoom 1 shows; empty: the whole image
    bool isChosen = false; // by the user, for every image that has the setting
    bool preview = false;  // a drag is going on: quick before beautiful
    // How images are enlarged. Previews are interpolated as colours.
    Interpolation greyInterpolation = Interpolation::Bicubic;
    Interpolation colourInterpolation = Interpolation::Bilinear;

    friend bool operator==(const TransformationValues&, const TransformationValues&) = default;
};

// The image point in the middle of a view whose placement is known but for its pan.
QPointF PanOf(const TransformationValues& values, const TTransformInfo::Placement& placement);

class TLTransformationFS : public TValueSetting<TransformationValues>, public IDataReadWrite
{
public:
    using TValueSetting::TValueSetting;

    void Reset(IViewItem& view) override;
    void Assign(const IFilterSetting& source) override; // keeps the own interpolation

    void ReadData(IDataReader& reader) override; // a value that can't be used leaves the current one
    void WriteData(IDataWriter& writer) override;
};
