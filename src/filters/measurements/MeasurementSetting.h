// What the user has drawn on an image and measured there.
#pragma once

#include "filters/framework/ValueSetting.h"
#include "filters/measurements/GraphicsFile.h"

struct MeasurementValues
{
    static constexpr char kSettingName[] = "TMeasurementsFS";

    std::vector<Graphic> graphics{}; // in the order in which they are drawn
    double calibration = 0;          // millimetres a pixel, as the user entered it; 0: as the image says
    bool onlyMarkers = false;        // a film has its "R" also when measurements aren't printed

    // In the user's hand: neither stored nor copied.
    std::optional<std::size_t> selected{};
    std::optional<Graphic> draft{}; // its last point follows the pointer
};

// Each view has its own. The graphics stay with the image, in a file beside those of the image store.
class TMeasurementsFS : public TValueSetting<MeasurementValues>, public IDataReadWrite
{
public:
    using TValueSetting::TValueSetting;

    void Assign(const IFilterSetting& source) override;

    void ReadData(IDataReader& reader) override;
    void WriteData(IDataWriter& writer) override;
    QString GetSection() const override { return QStringLiteral("General"); }

private:
    std::shared_ptr<TGraphicsFile> m_file = std::make_shared<TGraphicsFile>(); // one for all copies
};

std::shared_ptr<TMeasurementsFS> FindMeasurements(const IViewItem& view);

// The size of a pixel of the shown frame, in millimetres: as the user has calibrated the view, else as the
// image says. Empty when unknown.
QSizeF PixelSizeOf(const IViewItem& view);

// The picture of the view as a graphic sees it that belongs to the frame, or to all frames.
GraphicContext MakeGraphicContext(IViewItem& view, double calibration, std::optional<int> frame = {});
