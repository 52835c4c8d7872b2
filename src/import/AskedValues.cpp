/*
 * Keeps the table of values that can be asked for, and checks the bits of the setting against it.
 */
#include "import/AskedValues.h"

#include "frame/config/exchange/ScanConfig.h"

std::span<const AskedValue> AskedValues()
{
    // Static, since the returned span points into it after the call.
    static constexpr AskedValue kValues[] = {
        {1, text::ImageComment, tag::ImageComments},
        {2, text::BodyPart, tag::BodyPartExamined, "Body.txt"},
        {4, text::ViewPosition, tag::ViewPosition, "Position.txt"},
        {8, text::BodyPartThickness, tag::BodyPartThickness},
        {16, text::KV, tag::KVP},
        {32, text::MA, tag::XRayTubeCurrent},
        {64, text::DurationInMs, tag::ExposureTime},
        {512, text::Exposure, tag::Exposure},
        {128, text::DoseIndicator, tag::RelativeXRayExposure},
        {256, text::DoseAreaProduct, tag::ImageAndFluoroscopyAreaDoseProduct},
    };
    return kValues;
}

bool IsAnyValueAsked()
{
    // A setting of 1024 matches no entry and gives false; 1026 contains bit 2 and gives true.
    return std::ranges::any_of(AskedValues(),
        [](const AskedValue& value) { return (ScanConfig().HeaderModifierField & value.bit) != 0; });
}
