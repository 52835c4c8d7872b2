/*
 * Derives two facts from a data set: the key that groups images into displayed series, and the
 * number of a mammographic view. The key is the Series Instance UID with suffixes chosen by
 * modality and splitting rules, so images with equal keys come together. The suffix functions
 * return an empty string when they have nothing to add, which lets GetSeriesKey simply join them.
 */
#include "data/items/ImageFacts.h"

#include "foundation/frames/FrameHeader.h"

namespace {

QString UpperText(const TDataset& data, DicomTag tag)
{
    return data.GetString(tag).toUpper();
}

struct ViewCode
{
    const char* scheme;
    const char* code;
    // The result for the left side; the right side's is one higher.
    int leftView;
};

constexpr ViewCode kMammographyViews[] = {
    {"SNM3", "R-10242", 1}, // cranio-caudal
    {"SRT", "R-10242", 1},
    {"SCT", "399162004", 1},
    {"SNM3", "R-10226", 3}, // medio-lateral oblique
    {"SRT", "R-10226", 3},
    {"SCT", "399368009", 3},
};

QString SingleImageSuffix(const TDataset& data)
{
    // A missing number counts as 0: series 3 without an instance number gives "#3-0". When both
    // are 0 or missing there is no suffix, and such images share the plain UID.
    const auto number = [&](DicomTag tag) {
        const QString text = data.GetString(tag);
        return text.isEmpty() ? QStringLiteral("0") : text;
    };
    const QString series = number(tag::SeriesNumber);
    const QString instance = number(tag::InstanceNumber);
    return series == QLatin1String("0") && instance == QLatin1String("0") ? QString()
                                                                          : '#' + series + '-' + instance;
}

QString SeriesNumberSuffix(const TDataset& data, bool partLocalizers)
{
    if (!data.HasValue(tag::SeriesNumber))
        return {};
    const TElement* type = data.Find(tag::ImageType);
    // A localizer of series 3 gets "~L3" and the other images "~3", which parts them although
    // their UID is the same.
    const bool isLocalizer = partLocalizers && type
        && type->GetAsString().contains(QLatin1String("LOCALIZER"), Qt::CaseInsensitive);
    return (isLocalizer ? QStringLiteral("~L") : QStringLiteral("~")) + data.GetString(tag::SeriesNumber);
}

QString EchoSuffix(const TDataset& data)
{
    const bool isXBone = UpperText(data, tag::SequenceName) == QLatin1String("XBONE");
    return isXBone && data.HasValue(tag::EchoNumbers) ? '#' + QString::number(data.GetInt(tag::EchoNumbers))
                                                      : QString();
}

QString TemporalSuffix(const TDataset& data)
{
    return data.GetInt(tag::NumberOfTemporalPositions) > 1 && data.HasValue(tag::TemporalPositionIdentifier)
        ? '#' + data.GetString(tag::TemporalPositionIdentifier)
        : QString();
}

QString MRSuffix(const TDataset& data, const SeriesSplitting& rules)
{
    // The echo goes first. The temporal position counts only when the echo gives nothing, so a key
    // gets one of them at most.
    const QString echo = rules.byXBoneEcho ? EchoSuffix(data) : QString();
    return echo.isEmpty() && rules.byTemporalPosition ? TemporalSuffix(data) : echo;
}

}

bool IsShownAlone(const QString& modality, const SeriesSplitting& rules)
{
    // Compares with capitals, so the modality has to come in upper case, as GetSeriesKey passes
    // it.
    return modality == QLatin1String("MG") || modality == QLatin1String("CR")
        || (modality == QLatin1String("US") && rules.singleUltrasound)
        || (modality == QLatin1String("XA") && rules.singleAngiograms)
        || (modality == QLatin1String("RF") && rules.singleFluoroscopy);
}

QString GetSeriesKey(const TDataset& data, const SeriesSplitting& rules)
{
    const QString uid = data.GetString(tag::SeriesInstanceUID);
    const QString modality = UpperText(data, tag::Modality);
    if (IsShownAlone(modality, rules))
        return uid + SingleImageSuffix(data);
    if (modality != QLatin1String("MR"))
        return uid + SeriesNumberSuffix(data, true);
    // Echo 2 of an XBONE series with number 5 ends in "~5#2" when parted by echo.
    return uid + SeriesNumberSuffix(data, !rules.keepMRLocalizers) + MRSuffix(data, rules);
}

int GetMammoView(const TDataset& data, bool isMultiFrame)
{
    const TSequence* codes = data.GetSequence(tag::ViewCodeSequence);
    if (!codes || codes->GetCount() == 0)
        return 0;
    // Only the first view code counts.
    const TDataset& code = codes->GetItem(0);
    const auto view = std::ranges::find_if(kMammographyViews,
        [scheme = UpperText(code, tag::CodingSchemeDesignator), value = UpperText(code, tag::CodeValue)](
            const ViewCode& known) {
            return scheme == QLatin1String(known.scheme) && value == QLatin1String(known.code);
        });

    // Multi-frame images are judged by the laterality of their first frame.
    const TElement* laterality =
        isMultiFrame ? FindFrameElement(data, 0, tag::FrameLaterality) : data.Find(tag::ImageLaterality);
    const QString side = laterality ? laterality->GetAsString().trimmed().toUpper() : QString();
    if (view == std::end(kMammographyViews) || (side != QLatin1String("L") && side != QLatin1String("R")))
        return 0;
    // A right medio-lateral oblique view gives 3 + 1 = 4.
    return side == QLatin1String("L") ? view->leftView : view->leftView + 1;
}
