/*
 * Looks up the images that a set of identifiers selects and reports each with its path through
 * callbacks. The identifiers become keys, the keys settle the level, and both select the records.
 * The receiver can rely on the order: first the level item with the count, then file and record of
 * each image in turn, and at last the end, which is reported also when nothing was found.
 */
#include "database/store/DataBaseRetrieval.h"

#include "database/correct/FileExchange.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/texts/DisplayText.h"

namespace {

// The identifiers as the database has them, down to the level.
std::unique_ptr<TDataset> IdentifiersOf(const TImageRecord& record, ImageLevel level)
{
    // The levels above are included: for a series these are the patient, the study UID and the
    // series UID, but no SOP instance UID.
    auto identifiers = std::make_unique<TDataset>();
    identifiers->SetString(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 192"));
    identifiers->SetString(tag::PatientName, record.patientName);
    identifiers->SetString(tag::PatientID, record.patientID);
    if (level >= ImageLevel::Study)
        identifiers->SetString(tag::StudyInstanceUID, record.studyInstanceUID);
    if (level >= ImageLevel::Series)
        identifiers->SetString(tag::SeriesInstanceUID, record.seriesInstanceUID);
    if (level == ImageLevel::Image)
        identifiers->SetString(tag::SOPInstanceUID, record.sopInstanceUID);
    return identifiers;
}

// An element that is there names a patient also when it is empty.
TImageKeys ReadKeys(const TDataset& identifiers)
{
    TImageKeys keys{.studyInstanceUID = identifiers.GetString(tag::StudyInstanceUID),
        .seriesInstanceUID = identifiers.GetString(tag::SeriesInstanceUID),
        .sopInstanceUID = identifiers.GetString(tag::SOPInstanceUID)};
    if (identifiers.Find(tag::PatientName) || identifiers.Find(tag::PatientID))
        keys.patient = PatientIdentity{
            .id = identifiers.GetString(tag::PatientID), .name = identifiers.GetString(tag::PatientName)};
    if (identifiers.Find(tag::PatientBirthDate))
        keys.birthDate = DateOfDicomText(identifiers.GetString(tag::PatientBirthDate));
    return keys;
}

}

TDataBaseRetrieval::TDataBaseRetrieval(MediaRequestor requestor)
    : m_locator(std::move(requestor))
{
}

void TDataBaseRetrieval::Execute(const TDataset& identifiers)
{
    const TImageKeys keys = ReadKeys(identifiers);
    const ImageLevel level = LevelOf(keys);
    // Taken once, so that the undo and the search work on the same database.
    const ImageDatabase database = GetCurrentDatabase();
    TFileExchange::UndoBeforeReading(database.file);
    const std::vector<FoundImage> images = FindImages(SelectByKeys(keys, level), database);
    // Set before the first callback, so that GetItemCount already answers for this run.
    m_itemCount = static_cast<int>(images.size());

    // Without images there is no record to take the identifiers from.
    if (!images.empty() && m_onLevelItem)
        m_onLevelItem(*IdentifiersOf(images.front().record, level), m_itemCount);
    for (const FoundImage& image : images) {
        const auto path = m_locator.FindToOpen(image);
        if (m_onFile)
            m_onFile(image.file.name, path);
        if (m_onRecord)
            m_onRecord(image.record, path);
    }
    if (m_onEnd)
        m_onEnd();
}
