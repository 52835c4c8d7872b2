/*
 * Turns loaded patient data and rows of the image database into one kind of plain list, so that
 * both can be joined. A loaded series is described by its first image, a stored one by its first
 * row. JoinStudies matches the two lists by study and by the series UID in the file, and
 * AddSeriesOf extends a list by the series of a single image. Whatever builds or changes a list
 * leaves it sorted, so callers can rely on the order.
 */
#include "viewer/protocols/HangableStudies.h"

#include "data/container/PatientTree.h"
#include "data/container/StudyLoader.h"
#include "data/items/DicomDataFactory.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/SeriesOrder.h"
#include "foundation/texts/DisplayText.h"

namespace {

QString TextOf(IImageItem& image, DicomTag tag)
{
    const TDataset* header = DatasetOf(&image);
    return header ? header->GetString(tag).trimmed() : QString();
}

HangableSeries Describe(IImageItem& image)
{
    return {.key = image.GetSeriesInstanceUID(),
        .storedUID = image.GetStoredSeriesInstanceUID(),
        .description = TextOf(image, tag::SeriesDescription),
        .number = image.GetSeriesNumber().trimmed(),
        .modality = image.GetModality(),
        .mammoView = image.GetMammoView()};
}

HangableSeries Describe(const TImageRecord& record)
{
    // A row knows only the UID in the file, so that serves as key too. The modality is put in
    // upper case because IsCompanion compares exactly.
    return {.key = record.seriesInstanceUID,
        .storedUID = record.seriesInstanceUID,
        .description = record.seriesDescription.trimmed(),
        .number = record.seriesNumber.trimmed(),
        .modality = record.modality.trimmed().toUpper()};
}

void Sort(HangableStudies& studies)
{
    // The UID decides between studies of the same time; without it their order could differ from
    // one call to the next.
    std::ranges::sort(studies, [](const HangableStudy& a, const HangableStudy& b) {
        return a.date != b.date ? a.date > b.date : a.uid < b.uid;
    });
    // Stable, so series whose numbers rank equal stay in the order in which they were added.
    for (HangableStudy& study : studies)
        std::ranges::stable_sort(
            study.series, {}, [](const HangableSeries& series) { return SeriesOrder(series.number); });
}

}

bool IsCompanion(const QString& modality)
{
    static const QStringList kCompanions{
        QStringLiteral("SR"), QStringLiteral("KO"), QStringLiteral("PR"), QStringLiteral("DOC")};
    return kCompanions.contains(modality);
}

std::shared_ptr<IImageItem> FirstImage(const TSeries& series)
{
    // Instances whose data item is no image are passed over, so a series that begins with a
    // document still yields its first picture.
    for (const auto& instance : series.GetReadAccess())
        if (auto image = Supports<IImageItem>(instance->GetDataItem()))
            return image;
    return nullptr;
}

HangableStudies GetLoadedStudies(const TPatient& patient)
{
    HangableStudies studies;
    for (const auto& loaded : patient.GetReadAccess()) {
        HangableStudy study{
            .uid = loaded->GetIdentifiers().GetStudyInstanceUID(), .date = loaded->GetDateTime()};
        for (const auto& series : loaded->GetReadAccess())
            if (const auto image = FirstImage(*series)) {
                study.description = TextOf(*image, tag::StudyDescription);
                study.series.push_back(Describe(*image));
            }
        if (!study.series.empty())
            studies.push_back(std::move(study));
    }
    Sort(studies);
    return studies;
}

HangableStudies GetStoredStudies(const TStudyTree& tree)
{
    HangableStudies studies;
    // The patient is taken from the first image below, so there has to be one.
    if (tree.IsEmpty())
        return studies;
    for (const TImageRecord* first : tree.GetStudiesOfPatient(tree.GetImages().front().record))
        studies.push_back({.uid = first->studyInstanceUID,
            .description = first->studyDescription.trimmed(),
            .date = {first->studyDate, TimeOfDicomText(first->studyTime)}});
    for (const TStudyTree::Series images : tree.GetSeries()) {
        const TImageRecord& first = images.front().record;
        const auto study = std::ranges::find(studies, first.studyInstanceUID, &HangableStudy::uid);
        if (study == studies.end())
            continue;
        const HangableSeries series = Describe(first);
        // When each image is shown alone, the series is entered once for each of them: 4 images
        // give 4 equal entries. JoinStudies counts on this.
        const bool isEachAlone = IsShownAlone(first.modality, ConfiguredSplitting());
        if (IsCompanion(series.modality))
            study->companions << series.storedUID;
        else
            study->series.insert(study->series.end(), isEachAlone ? images.size() : 1, series);
    }
    // Only now is it known which studies got a series. One that holds nothing but companions goes
    // as well.
    std::erase_if(studies, [](const HangableStudy& study) { return study.series.empty(); });
    Sort(studies);
    return studies;
}

HangableStudies JoinStudies(HangableStudies loaded, const HangableStudies& stored)
{
    for (const HangableStudy& study : stored) {
        const auto known = std::ranges::find(loaded, study.uid, &HangableStudy::uid);
        if (known == loaded.end()) {
            loaded.push_back(study);
            continue;
        }
        // Counts how many displayed series came from each stored one. Every stored entry uses up
        // one of them and is added only when none is left. With 1 of 4 single images loaded, the
        // first entry is skipped and 3 are added; a series entered once but displayed in 2 parts
        // adds nothing.
        std::map<QString, int> there;
        for (const HangableSeries& series : known->series)
            ++there[series.storedUID];
        for (const HangableSeries& series : study.series)
            if (there[series.storedUID]-- <= 0)
                known->series.push_back(series);
    }
    Sort(loaded);
    return loaded;
}

void AddSeriesOf(HangableStudies& studies, IImageItem& image)
{
    auto study = std::ranges::find(studies, image.GetStudyInstanceUID(), &HangableStudy::uid);
    if (study == studies.end())
        study = studies.insert(studies.end(),
            {.uid = image.GetStudyInstanceUID(),
                .description = TextOf(image, tag::StudyDescription),
                .date = image.GetStudyDate()});
    // Compared by the displayed key, not by the stored UID, so another part of a split series gets
    // an entry of its own.
    if (std::ranges::find(study->series, image.GetSeriesInstanceUID(), &HangableSeries::key)
        == study->series.end())
        study->series.push_back(Describe(image));
    Sort(studies);
}
