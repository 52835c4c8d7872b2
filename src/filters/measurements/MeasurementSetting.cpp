/*
 * Keeps the measurements of a view, reads and writes them through a TGraphicsFile, and prepares
 * the context in which graphics are measured and drawn. The calibration kept here decides the
 * pixel size wherever one is asked for.
 */
#include "filters/measurements/MeasurementSetting.h"

#include "filters/drawing/ImageTexts.h"
#include "interfaces/DataItem.h"
#include "interfaces/Serializer.h"
#include "interfaces/TransformInfo.h"

namespace {

QSizeF PixelSize(const IImageItem* image, int frame, double calibration)
{
    // A calibration counts alike in both directions and goes before the image's own spacing. With
    // 0 the image decides, and without an image the size is empty.
    if (calibration > 0)
        return {calibration, calibration};
    return image ? image->GetFrameFacts(frame).pixelSpacing : QSizeF();
}

}

void TMeasurementsFS::Assign(const IFilterSetting& source)
{
    TValueSetting::Assign(source);
    MeasurementValues values = GetValues();
    // An index or a half-drawn graphic belongs to the view where the user is at work, so the copy
    // starts without them.
    values.selected.reset();
    values.draft.reset();
    SetValues(values);
    m_file = dynamic_cast<const TMeasurementsFS&>(source).m_file;
}

void TMeasurementsFS::ReadData(IDataReader& reader)
{
    const ReadPass pass(reader);
    MeasurementValues values;
    // The calibration is read before the graphics, in the order in which WriteData writes them.
    values.calibration = m_file->ReadCalibration(reader);
    values.graphics = m_file->Read(reader);
    SetValues(values);
}

void TMeasurementsFS::WriteData(IDataWriter& writer)
{
    const MeasurementValues values = GetValues();
    WritePass pass(writer);
    m_file->WriteCalibration(writer, values.calibration);
    m_file->Write(writer, values.graphics);
    pass.Commit();
}

std::shared_ptr<TMeasurementsFS> FindMeasurements(const IViewItem& view)
{
    return std::dynamic_pointer_cast<TMeasurementsFS>(view.FindFilterSetting(filterid::Measurements));
}

QSizeF PixelSizeOf(const IViewItem& view)
{
    const auto setting = FindMeasurements(view);
    return PixelSize(
        view.GetImageItem().get(), view.GetFrameIndex(), setting ? setting->GetValues().calibration : 0);
}

GraphicContext MakeGraphicContext(IViewItem& view, double calibration, std::optional<int> frame)
{
    const auto image = view.GetImageItem();
    const int measured = frame.value_or(view.GetFrameIndex());
    using Texts = std::optional<std::vector<QRectF>>;
    // The texts are searched for at the first call only; copies of the function share the result.
    // It refers to the view, so the context mustn't outlive it.
    const auto findTexts = [&view, known = std::make_shared<Texts>()] {
        if (!*known)
            *known = FindTextsOn(view);
        return **known;
    };
    return {.image = image,
        .frame = measured,
        .pixelSize = PixelSize(image.get(), measured, calibration),
        .isAtDetector = calibration <= 0 && image && image->GetFrameFacts(measured).isMagnified,
        .transform = view.GetTransformInfo(),
        .style = DrawingStyle(view),
        .findTexts = findTexts};
}
