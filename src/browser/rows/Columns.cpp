/*
 * Builds the sets of columns that a study browser begins with, and answers which set belongs to
 * which rows, which VR a column has and what the user can add. A starting column is joined from
 * two tables: kKnownColumns gives caption and width by tag, the presets give order and marks.
 * DirectoryColumns and DatabaseColumns pass their presets to MakeHeaders, which calls MakeColumn
 * for each entry. ColumnChoices draws on separate tables with captions of their own, but both ways
 * rely on ColumnVR. All tables are constant, so the functions need no order of calls.
 */
#include "browser/rows/Columns.h"

#include "browser/BrowserTexts.h"
#include "foundation/texts/Texts.h"

#include <algorithm>
#include <span>
#include <string_view>

namespace {

// The captions and widths of the columns that a browser begins with.
struct KnownColumn
{
    // The key of the table. The search stops at the first match, so a second row with the same tag
    // would have no effect.
    DicomTag tag;
    text::Number text;
    // Stands in when there is no usable translation. It is read as Latin-1.
    const char* caption;
    int width;
};
// The order of these rows doesn't matter, as the presets decide where a column stands. A tag has
// the same caption and width in each set that uses it: the sex of a patient is 38 pixels wide in
// directories and in the database.
constexpr KnownColumn kKnownColumns[] = {
    {tag::PatientName, text::PatientName, "Patient Name", 230},
    {tag::PatientSex, text::Sex, "Sex", 38},
    {tag::PatientID, text::PatientID, "Patient ID", 140},
    {tag::PatientBirthDate, text::Birthdate, "Birthdate", 86},
    {tag::StudyID, text::StudyID, "Study ID", 100},
    {tag::StudyDate, text::Date, "Date", 86},
    {tag::StudyTime, text::Time, "Time", 72},
    {tag::StudyDescription, text::StudyDescription, "Study Description", 230},
    {tag::AccessionNumber, text::AccessionNumberOfStudy, "Accession Number", 150},
    {tag::StudyInstanceUID, text::StudyInstanceUID, "Study Instance UID", 100},
    {tag::ReferringPhysicianName, text::ReferringPhysician, "Ref. Physician's Name", 230},
    {kPatientStudyRecord, text::DataSet, "DataSet", 100},
    {kPatientRecord, text::DataSet, "DataSet", 100},
    {kStudyRecord, text::DataSet, "DataSet", 100},
    {kSeriesRecord, text::DataSet, "DataSet", 100},
    {kImageRecord, text::DataSet, "DataSet", 100},
    {tag::Modality, text::Modality, "Modality", 70},
    {tag::SeriesNumber, text::SeriesNumber, "Series Number", 120},
    {tag::SeriesDescription, text::SeriesDescription, "Series Description", 230},
    {tag::PerformingPhysicianName, text::PerformingPhysician, "Perf. Physician's Name", 230},
    {tag::SeriesInstanceUID, text::SeriesInstanceUID, "Series Instance UID", 100},
    {tag::IconImageSequence, text::PreviewColumn, "Icon Image Sequence", 350},
    {tag::InstanceNumber, text::ImageNumber, "Image Number", 120},
    {tag::ContentDate, text::ImageDate, "Image Date", 86},
    {tag::ContentTime, text::ImageTime, "Image Time", 82},
    {tag::ImageComments, text::ImageComment, "Image Comments", 230},
    {tag::Rows, text::Rows, "Rows", 70},
    {tag::Columns, text::Columns, "Columns", 70},
    {tag::ImageType, text::ImageType, "Image Type", 90},
    {tag::ReferencedFileID, text::FileColumn, "Referenced File ID", 350},
    {tag::SOPInstanceUID, text::SOPInstanceUID, "SOP Instance UID", 350},
    {tag::NumberOfStudyRelatedInstances, text::ImageCount, "# Images", 72},
    {kProgressColumn, text::Progress, "Progress %", 100},
    {tag::StudyFiles, text::StudyFiles, "Study Filename(s)", 100},
    {tag::SeriesFile, text::SeriesFile, "Series Filename", 100},
    {tag::ImageFile, text::ImageFile, "Image Filename", 100},
    {tag::StudyState, text::Status, "Study State", 100},
};

// Marks: s ascending, d descending, c centred, r right-aligned, h hidden, k key, u unformatted.
struct PresetColumn
{
    DicomTag tag;
    // Letters can stand in any order. Without marks a column is visible, formatted, left-aligned,
    // unsorted and no key. "hk" hides a column that IsAskedFor still accepts, because it is a key.
    // "hu" on the icon leaves nothing that IsAskedFor looks for, so the costly icon isn't
    // requested while the column stays hidden.
    std::string_view marks;
};
using Preset = std::span<const PresetColumn>;

// The order of the entries is the order of the columns. Each directory set carries its own record
// column as a hidden key, so that the number comes with the row though nobody sees it.
constexpr PresetColumn kDirectoryPatientStudy[] = {{tag::PatientName, "sk"}, {tag::PatientSex, "c"},
    {tag::PatientID, "k"}, {tag::PatientBirthDate, "s"}, {tag::StudyID, ""}, {tag::StudyDate, "d"},
    {tag::StudyTime, ""}, {tag::StudyDescription, ""}, {tag::AccessionNumber, ""},
    {tag::StudyInstanceUID, "hk"}, {tag::ReferringPhysicianName, ""}, {kPatientStudyRecord, "hk"}};
constexpr PresetColumn kDirectoryPatient[] = {{tag::PatientName, "sk"}, {tag::PatientSex, "c"},
    {tag::PatientID, "k"}, {tag::PatientBirthDate, "s"}, {kPatientRecord, "hk"}};
constexpr PresetColumn kDirectoryStudy[] = {{tag::StudyID, ""}, {tag::StudyDate, "d"}, {tag::StudyTime, ""},
    {tag::StudyDescription, ""}, {tag::AccessionNumber, ""}, {tag::StudyInstanceUID, "hk"},
    {tag::ReferringPhysicianName, ""}, {kStudyRecord, "hk"}};
constexpr PresetColumn kDirectorySeries[] = {{tag::Modality, ""}, {tag::SeriesNumber, "sr"},
    {tag::SeriesDescription, ""}, {tag::PerformingPhysicianName, ""}, {tag::SeriesInstanceUID, "hk"},
    {kSeriesRecord, "hk"}, {tag::IconImageSequence, "hu"}};
// An image is named here by its number and its record. In kDatabaseImage the SOP Instance UID and
// the file name are the keys instead.
constexpr PresetColumn kDirectoryImage[] = {{tag::InstanceNumber, "srk"}, {tag::ContentDate, ""},
    {tag::ContentTime, ""}, {tag::ImageComments, "u"}, {tag::Rows, ""}, {tag::Columns, ""},
    {tag::ImageType, ""}, {tag::ReferencedFileID, ""}, {kImageRecord, "hk"}, {tag::IconImageSequence, "hu"}};

// The name is a key: a patient may have no ID.
constexpr PresetColumn kDatabasePatientStudy[] = {{tag::PatientName, "sk"}, {tag::PatientBirthDate, "s"},
    {tag::PatientSex, "c"}, {tag::StudyDescription, ""}, {kProgressColumn, ""}, {tag::PatientID, "k"},
    {tag::StudyID, ""}, {tag::StudyDate, "d"}, {tag::StudyTime, ""}, {tag::AccessionNumber, ""},
    {tag::StudyInstanceUID, "hk"}, {tag::ReferringPhysicianName, ""}, {tag::StudyFiles, "k"},
    {tag::StudyState, "k"}};
// The database sets have no record columns. A patient is named by name and ID alone, a study or
// series by its UID and files.
constexpr PresetColumn kDatabasePatient[] = {{tag::PatientName, "sk"}, {kProgressColumn, ""},
    {tag::PatientSex, "c"}, {tag::PatientID, "k"}, {tag::PatientBirthDate, "s"}};
constexpr PresetColumn kDatabaseStudy[] = {{tag::StudyDescription, ""}, {kProgressColumn, ""},
    {tag::StudyID, ""}, {tag::StudyDate, "d"}, {tag::StudyTime, ""}, {tag::AccessionNumber, ""},
    {tag::StudyInstanceUID, "hk"}, {tag::ReferringPhysicianName, ""},
    {tag::NumberOfStudyRelatedInstances, "r"}, {tag::StudyFiles, "k"}, {tag::StudyState, "k"}};
constexpr PresetColumn kDatabaseSeries[] = {{tag::Modality, ""}, {kProgressColumn, ""},
    {tag::SeriesNumber, "sr"}, {tag::SeriesDescription, ""}, {tag::PerformingPhysicianName, ""},
    {tag::SeriesInstanceUID, "hk"}, {tag::IconImageSequence, "hu"}, {tag::SeriesFile, "ku"}};
constexpr PresetColumn kDatabaseImage[] = {{tag::InstanceNumber, "sr"}, {tag::ContentDate, ""},
    {tag::ContentTime, ""}, {tag::ImageComments, "u"}, {tag::Rows, ""}, {tag::Columns, ""},
    {tag::ImageType, ""}, {tag::SOPInstanceUID, "hk"}, {tag::IconImageSequence, "hu"},
    {tag::ImageFile, "ku"}};

// The tables stand in the order of THeaderIndex.
constexpr std::array<Preset, 5> kDirectory = {
    kDirectoryPatientStudy, kDirectoryPatient, kDirectoryStudy, kDirectorySeries, kDirectoryImage};
// Position is all that links a preset to its THeaderIndex. Two swapped entries would still compile
// and pass AreKnown, but give rows the columns of another level.
constexpr std::array<Preset, 5> kDatabase = {
    kDatabasePatientStudy, kDatabasePatient, kDatabaseStudy, kDatabaseSeries, kDatabaseImage};

// Gives the end of the table for an unknown tag, not null, so callers have to compare with
// std::end before they read the result.
constexpr const KnownColumn* FindKnownColumn(DicomTag tag)
{
    return std::ranges::find(kKnownColumns, tag, &KnownColumn::tag);
}
// Evaluated by the compiler only, for the assertion below.
constexpr bool AreKnown(const std::array<Preset, 5>& presets)
{
    return std::ranges::all_of(presets, [](Preset preset) {
        return std::ranges::all_of(preset, [](const PresetColumn& column) {
            return FindKnownColumn(column.tag) != std::end(kKnownColumns);
        });
    });
}
// MakeColumn dereferences what it finds without a test and relies on this. A further array of
// presets has to be added here before it is given to MakeHeaders.
static_assert(AreKnown(kDirectory) && AreKnown(kDatabase), "a column lacks its row in kKnownColumns");

// Joins the marks of a preset with the row of its tag. {InstanceNumber, "srk"} becomes a visible,
// formatted key column, 120 pixels wide, right-aligned and sorted ascending, called "Image Number"
// if no translation is found.
TTagItem MakeColumn(const PresetColumn& preset)
{
    const KnownColumn& known = *FindKnownColumn(preset.tag);
    const auto isMarked = [&](char mark) { return preset.marks.find(mark) != std::string_view::npos; };
    const QString translated = Text(known.text);

    TTagItem column;
    column.tag = preset.tag;
    // An empty text or one that begins with '#' doesn't count as a translation, and the built-in
    // caption is taken.
    column.description =
        translated.isEmpty() || translated.startsWith(u'#') ? QString::fromLatin1(known.caption) : translated;
    column.headerWidth = known.width;
    // Where marks exclude each other the first one tested wins: 's' before 'd', and below 'c'
    // before 'r'.
    column.sortOrder = isMarked('s') ? soAscending : isMarked('d') ? soDescending : soNone;
    column.alignment = isMarked('c') ? alCenter : isMarked('r') ? alRight : alLeft;
    column.vr = ColumnVR(preset.tag);
    column.visible = !isMarked('h');
    column.keyValue = isMarked('k');
    column.format = !isMarked('u');
    return column;
}

THeaders MakeHeaders(const std::array<Preset, 5>& presets)
{
    THeaders headers;
    // The index of a preset is also the THeaderIndex of its set. Columns are appended to sets that
    // start empty, which keeps the order of the preset.
    for (std::size_t i = 0; i < presets.size(); ++i)
        std::ranges::transform(presets[i], std::back_inserter(headers[i]), MakeColumn);
    return headers;
}

// What the user can choose for a new column. Any attribute that the image database keeps can stand here.
struct Choice
{
    DicomTag tag;
    // Handed out as it stands, without a look at the translations, unlike the captions of the
    // starting columns.
    const char* caption;
};
constexpr Choice kProgressChoice = {kProgressColumn, "Progress %"};
// kProgressChoice must stay the last entry, because ColumnChoices cuts off the last one when it
// joins this table with kStudyChoices.
constexpr Choice kPatientChoices[] = {{tag::PatientName, "Patient Name"}, {tag::PatientID, "Patient ID"},
    {tag::PatientSex, "Patient Sex"}, {tag::PatientBirthDate, "Patient's Birth Date"},
    {tag::PatientBirthTime, "Patient's Birth Time"}, {tag::OtherPatientIDs, "Other Patient ID's"},
    {tag::OtherPatientNames, "Other Patient Names"},
    {tag::NumberOfPatientRelatedStudies, "Num. Pat. rel. Studies"},
    {tag::NumberOfPatientRelatedSeries, "Num. Pat. rel. Series"},
    {tag::NumberOfPatientRelatedInstances, "Num. Pat. rel. Instances"}, kProgressChoice};
constexpr Choice kStudyChoices[] = {{tag::StudyDate, "Study Date"}, {tag::StudyTime, "Study Time"},
    {tag::AccessionNumber, "Accession Number"}, {tag::StudyID, "Study ID"},
    {tag::StudyInstanceUID, "Study Instance UID"}, {tag::ModalitiesInStudy, "Modalities in Study"},
    {tag::ReferringPhysicianName, "Referring Physician's Name"}, {tag::StudyDescription, "Study Description"},
    {tag::NameOfPhysiciansReadingStudy, "Name of Physician(s) Reading Study"},
    {tag::AdmittingDiagnosesDescription, "Admitting Diagnoses Description"},
    {tag::PatientAge, "Patient's Age"}, {tag::PatientSize, "Patient's Size"},
    {tag::PatientWeight, "Patient's Weight"}, {tag::Occupation, "Occupation"},
    {tag::AdditionalPatientHistory, "Additional Patient History"},
    {tag::OtherStudyNumbers, "Other Study Numbers"}, {tag::NumberOfStudyRelatedSeries, "# Series"},
    {tag::NumberOfStudyRelatedInstances, "# Images"}, {tag::InterpretationAuthor, "Interpretation Author"},
    kProgressChoice, {tag::StudyFiles, "Study Filename(s)"}, {tag::StudyState, "Study State"}};
// kPatientStudyRecord doesn't stand for a record number here and in kImageChoices, but for an
// icon. ColumnChoices therefore gives it another VR.
constexpr Choice kSeriesChoices[] = {{tag::Modality, "Modality"}, {tag::SeriesDate, "Study Date"},
    {tag::SeriesTime, "Study Time"}, {tag::InstitutionName, "Institution Name"},
    {tag::InstitutionAddress, "Institution Address"}, {tag::SeriesDescription, "Series Description"},
    {tag::PerformingPhysicianName, "Performing Physician's Name"}, {tag::SeriesNumber, "Series Number"},
    {tag::SeriesInstanceUID, "Series Instance UID"},
    {tag::NumberOfSeriesRelatedInstances, "Num. Series rel. Instances"}, kProgressChoice,
    {kPatientStudyRecord, "Icon Image JPEG"}, {tag::SeriesFile, "Series Filename"},
    {tag::IconImageSequence, "Icon Image Sequence"}};
constexpr Choice kImageChoices[] = {{tag::ReferencedFileID, "Referenced File ID"},
    {tag::ReferencedSOPClassUIDInFile, "Ref. SOP Class UID in File"},
    {tag::ReferencedSOPInstanceUIDInFile, "Ref. SOP Instance UID in File"},
    {tag::ReferencedTransferSyntaxUIDInFile, "Ref. Transfer Syntax in File"}, {tag::ImageType, "Image Type"},
    {tag::SOPClassUID, "SOP Class UID"}, {tag::SOPInstanceUID, "SOP Instance UID"},
    {tag::ContentDate, "Image Date"}, {tag::ContentTime, "Image Time"}, {tag::InstanceNumber, "Image Number"},
    {tag::ImagePositionPatient, "Image Position Patient"},
    {tag::ImageOrientationPatient, "Image Orientation (Patient)"},
    {tag::FrameOfReferenceUID, "Frame of Reference UID"}, {tag::SamplesPerPixel, "Samples per Pixel"},
    {tag::PhotometricInterpretation, "Photometric Interpretation"}, {tag::Rows, "Rows"},
    {tag::Columns, "Columns"}, {tag::PixelSpacing, "Pixel Spacing"}, {tag::BitsAllocated, "Bits Allocated"},
    {tag::BitsStored, "Bits Stored"}, {tag::HighBit, "High Bit"},
    {tag::PixelRepresentation, "Pixel Representation"}, {tag::RescaleIntercept, "Rescale Intercept"},
    {tag::RescaleSlope, "Rescale Slope"}, kProgressChoice, {kPatientStudyRecord, "Icon Image JPEG"},
    {tag::ImageFile, "Image Filename"}, {tag::ImageComments, "Image Comments"},
    {tag::IconImageSequence, "Icon Image Sequence"}};

}

// Counts down from the set of the top rows. In vkPatientView depth 0 is PatientHeader and depth 3
// is ImageHeader. In vkPatientStudyView depth 0 is PatientStudyHeader, depth 1 is StudyHeader + 1,
// thus SeriesHeader, and depth 3 gives 5, which is beyond ImageHeader and so nothing.
std::optional<THeaderIndex> HeaderOfDepth(TViewKind viewKind, int depth)
{
    // The joined rows take the place of studies at the top, so only this depth needs a case of its
    // own. Deeper rows follow the sum below.
    if (viewKind == vkPatientStudyView && depth == 0)
        return PatientStudyHeader;
    const int header = (viewKind == vkPatientView ? PatientHeader : StudyHeader) + depth;
    return header <= ImageHeader ? std::optional(static_cast<THeaderIndex>(header)) : std::nullopt;
}

// The reverse of HeaderOfDepth. Sets that lie above the first one of the view count as top rows:
// PatientStudyHeader in vkPatientStudyView gives 0 - 2, which is raised to 0, while SeriesHeader
// gives 3 - 2 = 1.
int DepthOfHeader(TViewKind viewKind, THeaderIndex header)
{
    return std::max(0, header - (viewKind == vkPatientView ? PatientHeader : StudyHeader));
}

// Our own columns are settled here, since their tags aren't DICOM attributes. The dictionary is
// asked only for what remains.
VR ColumnVR(DicomTag tag)
{
    if (tag == tag::StudyState)
        return VR::SL;
    // Relies on the record tags being consecutive, from 0x77777011 to 0x77777015. kProgressColumn
    // lies just below them and must stay outside, as it holds text.
    if (tag >= kPatientStudyRecord && tag <= kImageRecord)
        return VR::UL;
    return tag == kProgressColumn || IsFilenameColumn(tag) ? VR::LO : DicomDictVR(tag);
}

THeaders DirectoryColumns()
{
    return MakeHeaders(kDirectory);
}

THeaders DatabaseColumns()
{
    return MakeHeaders(kDatabase);
}

// The choices come in the order of the tables. A header outside the enumeration gives an empty
// list.
std::vector<ColumnChoice> ColumnChoices(THeaderIndex header)
{
    std::vector<ColumnChoice> result;
    const auto add = [&](std::span<const Choice> choices) {
        // As a choice kPatientStudyRecord is the icon, a sequence. ColumnVR would answer UL, which
        // is right only for the record column of a directory.
        for (const auto& [tag, caption] : choices)
            result.push_back({tag, caption, tag == kPatientStudyRecord ? VR::SQ : ColumnVR(tag)});
    };
    switch (header) {
    case PatientStudyHeader:
        // Both tables contain the progress column. Without its last entry the patient table adds
        // 10 of its 11 choices, and progress is offered once, among those of the study.
        add(std::span(kPatientChoices).first(std::size(kPatientChoices) - 1));
        add(kStudyChoices);
        break;
    case PatientHeader:
        add(kPatientChoices);
        break;
    case StudyHeader:
        add(kStudyChoices);
        break;
    case SeriesHeader:
        add(kSeriesChoices);
        break;
    case ImageHeader:
        add(kImageChoices);
        break;
    }
    return result;
}
