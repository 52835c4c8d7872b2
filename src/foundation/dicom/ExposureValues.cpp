/*
 * Reads and writes exposure attributes that an image holds both as a whole number and in
 * thousandths. A table pairs the two tags. Reading prefers the exact element as long as the whole
 * one agrees with it, and writing fills both from one text so that they do agree. Tags outside the
 * table pass through as plain text.
 */
#include "foundation/dicom/ExposureValues.h"

#include "platform/ValueText.h"

#include <cmath>

namespace {

constexpr double kThousandths = 1000;

constexpr std::pair<DicomTag, DicomTag> kExactTags[] = {
    {tag::ExposureTime, tag::ExposureTimeInuS},
    {tag::XRayTubeCurrent, tag::XRayTubeCurrentInuA},
    {tag::Exposure, tag::ExposureInuAs},
};

std::optional<DicomTag> ExactTag(DicomTag tag)
{
    const auto found = std::ranges::find(kExactTags, tag, &std::pair<DicomTag, DicomTag>::first);
    return found == std::end(kExactTags) ? std::nullopt : std::optional(found->second);
}

}

bool IsExposureValue(DicomTag tag)
{
    return ExactTag(tag).has_value();
}

QString GetExposureText(const TDataset& image, DicomTag tag)
{
    const auto exactTag = ExactTag(tag);
    if (!exactTag || !image.HasValue(*exactTag))
        return image.GetString(tag);
    const double exact = image.GetFloat(*exactTag) / kThousandths;
    // Some programs change the value in whole numbers alone: the exact one is out of date then.
    const bool isSame = !image.HasValue(tag) || std::abs(exact - image.GetFloat(tag)) < 1;
    // With 12500 in the exact element, a whole value of 12 differs by 0.5 and the text comes from
    // 12.5; a whole value of 20 differs by 7.5 and wins.
    return isSame ? FloatToText(exact) : image.GetString(tag);
}

void SetExposureText(TDataset& image, DicomTag tag, const QString& text)
{
    const auto exactTag = ExactTag(tag);
    if (!exactTag)
        return image.SetString(tag, text);
    const std::optional<double> value = FloatFromText(text);
    const auto rounded = [&](double factor) {
        const auto number = value ? std::llround(*value * factor) : 0;
        // For 0.4 the whole element is emptied and the exact one gets 400; a typed 0 is written as
        // 0 to both.
        return number != 0 || value == 0 ? QString::number(number) : QString(); // rather empty than a wrong 0
    };
    image.SetString(tag, rounded(1));
    image.SetString(*exactTag, rounded(kThousandths));
}
