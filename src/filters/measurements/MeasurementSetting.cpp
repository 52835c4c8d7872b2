#include "filters/measurements/MeasurementSetting.h"

#include "interfaces/DataItem.h"
#include "interfaces/Serializer.h"
#include "interfaces/TransformInfo.h"

namespace {

const QString kPixelSize = QStringLiteral("PixelSize");

}

void TMeasurementsFS::Assign(const IFilterSetting& source)
{
    TValueSetting::Assign(source);
    MeasurementValues values = GetValues();
    values.selected.reset();
    values.draft.reset();
    SetValues(values);
    m_file = dynamic_cast<const TMeasurementsFS&>(source).m_file;
}

void TMeasurementsFS::ReadData(IDataReader& reader)
{
    const ReadPass pass(reader);
    MeasurementValues values;
    values.calibration = std::max(reader.ReadFloat(kPixelSize, 0), 0.0);
    values.graphics = m_file->Read(reader);
    SetValues(values);
}

void TMeasurementsFS::WriteData(IDataWriter& writer)
{
    const MeasurementValues values = GetValues();
    WritePass pass(writer);
    if (values.calibration > 0)
        writer.WriteFloat(kPixelSize, values.calibration);
    else
        writer.DeleteKey(writer.GetSection(), kPixelSize);
    m_file->Write(writer, values.graphics);
    pass.Commit();
}

std::shared_ptr<TMeasurementsFS> FindMeasurements(const IViewItem& view)
{
    return std::dynamic_pointer_cast<TMeasurementsFS>(view.FindFilterSetting(filterid::Measurements));
}

GraphicContext MakeGraphicContext(IViewItem& view, double calibration, std::optional<int> frame)
{
    const auto image = view.GetImageItem();
    const int measured = frame.value_or(view.GetFrameIndex());
    QSizeF pixelSize;
    if (calibration > 0)
        pixelSize = {calibration, calibration};
    else if (image)
        pixelSize = image->GetFrameFacts(measured).pixelSpacing;
    return {image, measured, pixelSize, view.GetTransformInfo(), DrawingStyle(view)};
}
