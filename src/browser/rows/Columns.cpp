#include "browser/rows/Columns.h"

#include "foundation/texts/Texts.h"

#include <algorithm>
#include <span>
#include <string_view>

namespace {

struct KnownColumn
{
    DicomTag tag;
    const char* text; // its number
    const char* caption;
    int width;
};
constexpr KnownColumn kKnownColumns[] = {
    {0x00100010, "#10000", "Patient Name", 230},
    {0x00100040, "#10001", "Sex", 38},
    {0x00100020, "#10003", "Patient ID", 140},
    {0x00100030, "#10002", "Birthdate", 86},
    {0x00200010, "#10004", "Study ID", 100},
    {0x00080020, "#10005", "Date", 86},
    {0x00080030, "#10006", "Time", 72},
    {0x00081030, "#10007", "Study Description", 230},
    {0x00080050, "#01350", "Accession Number", 150},
    {0x0020000D, "#10009", "Study Instance UID", 100},
    {0x00080090, "#10010", "Ref. Physician's Name", 230},
    {kPatientStudyRecord, "#10012", "DataSet", 100},
    {kPatientRecord, "#10012", "DataSet", 100},
    {kStudyRecord, "#10012", "DataSet", 100},
    {kSeriesRecord, "#10012", "DataSet", 100},
    {kImageRecord, "#10012", "DataSet", 100},
    {0x00080060, "#10013", "Modality", 70},
    {0x00200011, "#10014", "Series Number", 120},
    {0x0008103E, "#10015", "Series Description", 230},
    {0x00081050, "#10016", "Perf. Physician's Name", 230},
    {0x0020000E, "#10017", "Series Instance UID", 100},
    {0x00880200, "#10018", "Icon Image Sequence", 350},
    {0x00200013, "#10019", "Image Number", 120},
    {0x00080023, "#10020", "Image Date", 86},
    {0x00080033, "#10021", "Image Time", 82},
    {0x00204000, "#10033", "Image Comments", 230},
    {0x00280010, "#10022", "Rows", 70},
    {0x00280011, "#10023", "Columns", 70},
    {0x00080008, "#10024", "Image Type", 90},
    {0x00041500, "#10026", "Referenced File ID", 350},
    {0x00080018, "#10025", "SOP Instance UID", 350},
    {0x00201208, "#10027", "# Images", 72},
    {kProgressColumn, "#10011", "Progress %", 100},
    {kStudyFilenames, "#10028", "Study Filename(s)", 100},
    {kSeriesFilename, "#10029", "Series Filename", 100},
    {kImageFilename, "#10030", "Image Filename", 100},
    {kStudyState, "#10031", "Study State", 100},
};

// Marks: s ascending, c centred, r right-aligned, h hidden, k key, u unformatted.
struct PresetColumn
{
    DicomTag tag;
    std::string_view marks;
};
using Preset = std::span<const PresetColumn>;

constexpr PresetColumn kDirectoryPatientStudy[] = {{0x00100010, "sk"}, {0x00100040, "c"}, {0x00100020, "k"},
    {0x00100030, "s"}, {0x00200010, ""}, {0x00080020, "s"}, {0x00080030, ""}, {0x00081030, ""},
    {0x00080050, ""}, {0x0020000D, "hk"}, {0x00080090, ""}, {kPatientStudyRecord, "hk"}};
constexpr PresetColumn kDirectoryPatient[] = {
    {0x00100010, "sk"}, {0x00100040, "c"}, {0x00100020, "k"}, {0x00100030, "s"}, {kPatientRecord, "hk"}};
constexpr PresetColumn kDirectoryStudy[] = {{0x00200010, ""}, {0x00080020, "s"}, {0x00080030, ""},
    {0x00081030, ""}, {0x00080050, ""}, {0x0020000D, "hk"}, {0x00080090, ""}, {kStudyRecord, "hk"}};
constexpr PresetColumn kDirectorySeries[] = {{0x00080060, ""}, {0x00200011, "sr"}, {0x0008103E, ""},
    {0x00081050, ""}, {0x0020000E, "hk"}, {kSeriesRecord, "hk"}, {0x00880200, "hu"}};
constexpr PresetColumn kDirectoryImage[] = {{0x00200013, "srk"}, {0x00080023, ""}, {0x00080033, ""},
    {0x00204000, "u"}, {0x00280010, ""}, {0x00280011, ""}, {0x00080008, ""}, {0x00041500, ""},
    {kImageRecord, "hk"}, {0x00880200, "hu"}};

// The name is a key: a patient may have no ID.
constexpr PresetColumn kDatabasePatientStudy[] = {{0x00100010, "sk"}, {0x00100030, "s"}, {0x00100040, "c"},
    {0x00081030, ""}, {kProgressColumn, ""}, {0x00100020, "k"}, {0x00200010, ""}, {0x00080020, "s"},
    {0x00080030, ""}, {0x00080050, ""}, {0x0020000D, "hk"}, {0x00080090, ""}, {kStudyFilenames, "k"},
    {kStudyState, "k"}};
constexpr PresetColumn kDatabasePatient[] = {
    {0x00100010, "sk"}, {kProgressColumn, ""}, {0x00100040, "c"}, {0x00100020, "k"}, {0x00100030, "s"}};
constexpr PresetColumn kDatabaseStudy[] = {{0x00081030, ""}, {kProgressColumn, ""}, {0x00200010, ""},
    {0x00080020, "s"}, {0x00080030, ""}, {0x00080050, ""}, {0x0020000D, "hk"}, {0x00080090, ""},
    {0x00201208, "r"}, {kStudyFilenames, "k"}, {kStudyState, "k"}};
constexpr PresetColumn kDatabaseSeries[] = {{0x00080060, ""}, {kProgressColumn, ""}, {0x00200011, "sr"},
    {0x0008103E, ""}, {0x00081050, ""}, {0x0020000E, "hk"}, {0x00880200, "hu"}, {kSeriesFilename, "ku"}};
constexpr PresetColumn kDatabaseImage[] = {{0x00200013, "sr"}, {0x00080023, ""}, {0x00080033, ""},
    {0x00204000, "u"}, {0x00280010, ""}, {0x00280011, ""}, {0x00080008, ""}, {0x00080018, "hk"},
    {0x00880200, "hu"}, {kImageFilename, "ku"}};

TTagItem MakeColumn(const PresetColumn& preset)
{
    const auto& known = *std::ranges::find(kKnownColumns, preset.tag, &KnownColumn::tag);
    const auto isMarked = [&](char mark) { return preset.marks.find(mark) != std::string_view::npos; };
    const QString text = QString::fromLatin1(known.text);
    const QString translated = Translated(text);

    TTagItem column;
    column.tag = preset.tag;
    column.description =
        translated.isEmpty() || translated.startsWith(u'#') ? QString::fromLatin1(known.caption) : translated;
    column.headerWidth = known.width;
    column.sortOrder = isMarked('s') ? soAscending : soNone;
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
    for (std::size_t i = 0; i < presets.size(); ++i)
        std::ranges::transform(presets[i], std::back_inserter(headers[i]), MakeColumn);
    return headers;
}

struct Choice
{
    DicomTag tag;
    const char* caption;
};
constexpr Choice kProgressChoice = {kProgressColumn, "Progress %"};
constexpr Choice kPatientChoices[] = {{0x00100010, "Patient Name"}, {0x00100020, "Patient ID"},
    {0x00100040, "Patient Sex"}, {0x00100030, "Patient's Birth Date"}, {0x00100032, "Patient's Birth Time"},
    {0x00101000, "Other Patient ID's"}, {0x00101001, "Other Patient Names"},
    {0x00201200, "Num. Pat. rel. Studies"}, {0x00201202, "Num. Pat. rel. Series"},
    {0x00201204, "Num. Pat. rel. Instances"}, kProgressChoice};
constexpr Choice kStudyChoices[] = {{0x00080020, "Study Date"}, {0x00080030, "Study Time"},
    {0x00080050, "Accession Number"}, {0x00200010, "Study ID"}, {0x0020000D, "Study Instance UID"},
    {0x00080061, "Modalities in Study"}, {0x00080090, "Referring Physician's Name"},
    {0x00081030, "Study Description"}, {0x00081060, "Name of Physician(s) Reading Study"},
    {0x00081080, "Admitting Diagnoses Description"}, {0x00101010, "Patient's Age"},
    {0x00101020, "Patient's Size"}, {0x00101030, "Patient's Weight"}, {0x00102180, "Occupation"},
    {0x001021B0, "Additional Patient History"}, {0x00201070, "Other Study Numbers"}, {0x00201206, "# Series"},
    {0x00201208, "# Images"}, {0x4008010C, "Interpretation Author"}, kProgressChoice,
    {kStudyFilenames, "Study Filename(s)"}, {kStudyState, "Study State"}};
constexpr Choice kSeriesChoices[] = {{0x00080060, "Modality"}, {0x00080021, "Study Date"},
    {0x00080031, "Study Time"}, {0x00080080, "Institution Name"}, {0x00080081, "Institution Address"},
    {0x0008103E, "Series Description"}, {0x00081050, "Performing Physician's Name"},
    {0x00200011, "Series Number"}, {0x0020000E, "Series Instance UID"},
    {0x00201209, "Num. Series rel. Instances"}, kProgressChoice, {kPatientStudyRecord, "Icon Image JPEG"},
    {kSeriesFilename, "Series Filename"}, {0x00880200, "Icon Image Sequence"}};
constexpr Choice kImageChoices[] = {{0x00041500, "Referenced File ID"},
    {0x00041510, "Ref. SOP Class UID in File"}, {0x00041511, "Ref. SOP Instance UID in File"},
    {0x00041512, "Ref. Transfer Syntax in File"}, {0x00080008, "Image Type"}, {0x00080016, "SOP Class UID"},
    {0x00080018, "SOP Instance UID"}, {0x00080023, "Image Date"}, {0x00080033, "Image Time"},
    {0x00200013, "Image Number"}, {0x00200032, "Image Position Patient"},
    {0x00200037, "Image Orientation (Patient)"}, {0x00200052, "Frame of Reference UID"},
    {0x00280002, "Samples per Pixel"}, {0x00280004, "Photometric Interpretation"}, {0x00280010, "Rows"},
    {0x00280011, "Columns"}, {0x00280030, "Pixel Spacing"}, {0x00280100, "Bits Allocated"},
    {0x00280101, "Bits Stored"}, {0x00280102, "High Bit"}, {0x00280103, "Pixel Representation"},
    {0x00281052, "Rescale Intercept"}, {0x00281053, "Rescale Slope"}, kProgressChoice,
    {kPatientStudyRecord, "Icon Image JPEG"}, {kImageFilename, "Image Filename"},
    {0x00204000, "Image Comments"}, {0x00880200, "Icon Image Sequence"}};

}

std::optional<THeaderIndex> HeaderOfDepth(TViewKind viewKind, int depth)
{
    if (viewKind == vkPatientStudyView && depth == 0)
        return PatientStudyHeader;
    const int header = (viewKind == vkPatientView ? PatientHeader : StudyHeader) + depth;
    return header <= ImageHeader ? std::optional(static_cast<THeaderIndex>(header)) : std::nullopt;
}

int DepthOfHeader(TViewKind viewKind, THeaderIndex header)
{
    return std::max(0, header - (viewKind == vkPatientView ? PatientHeader : StudyHeader));
}

VR ColumnVR(DicomTag tag)
{
    if (tag == kStudyState)
        return VR::SL;
    if (tag >= kPatientStudyRecord && tag <= kImageRecord)
        return VR::UL;
    return tag == kProgressColumn || IsFilenameColumn(tag) ? VR::LO : DicomDictVR(tag);
}

THeaders DirectoryColumns()
{
    return MakeHeaders(
        {kDirectoryPatientStudy, kDirectoryPatient, kDirectoryStudy, kDirectorySeries, kDirectoryImage});
}

THeaders DatabaseColumns()
{
    return MakeHeaders(
        {kDatabasePatientStudy, kDatabasePatient, kDatabaseStudy, kDatabaseSeries, kDatabaseImage});
}

std::vector<ColumnChoice> ColumnChoices(THeaderIndex header)
{
    std::vector<ColumnChoice> result;
    const auto add = [&](std::span<const Choice> choices) {
        for (const auto& [tag, caption] : choices)
            result.push_back({tag, caption, tag == kPatientStudyRecord ? VR::SQ : ColumnVR(tag)});
    };
    switch (header) {
    case PatientStudyHeader:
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
