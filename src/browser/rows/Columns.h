// The columns of the study browser: what is asked for and shown of each kind of row.
#pragma once

#include "foundation/dicom/Dictionary.h"
#include "interfaces/DataBase.h"

#include <QFlags>

#include <array>

// The numbers of all of these are stored.
enum TSortOrder
{
    soNone,
    soAscending,
    soDescending
};
enum TDSAlignment
{
    alLeft,
    alCenter,
    alRight
};
enum THeaderIndex
{
    PatientStudyHeader, // the top rows of vkPatientStudyView
    PatientHeader,
    StudyHeader,
    SeriesHeader,
    ImageHeader
};

struct TTagItem
{
    DicomTag tag = 0;
    QString description = {}; // the caption
    int headerWidth = 0;      // pixels, for a font of usual size
    TSortOrder sortOrder = soNone;
    TDSAlignment alignment = alLeft;
    VR vr = VR::LO; // decides how values are shown and sorted
    bool visible = true;
    bool keyValue = false; // names the row when it is retrieved or deleted
    bool format = true;    // dates, times and names are made readable

    bool operator==(const TTagItem&) const = default;
};
using TTagItems = std::vector<TTagItem>;
using THeaders = std::array<TTagItems, 5>; // by THeaderIndex

enum TDSOption
{
    dsDragReorder = 1 << 0,
    dsColumnSizing = 1 << 1,
    dsAllowSorting = 1 << 2,
    dsAllowMultiselect = 1 << 3,
    dsAllowDelete = 1 << 4,
    dsHeaderHighlight = 1 << 5,  // rows of other levels than the one whose columns are shown are dimmed
    dsIncreaseFontSize = 1 << 6, // the top rows have larger letters
    dsLoadOnDblClick = 1 << 7    // else a double click unfolds
};
Q_DECLARE_FLAGS(TDSOptions, TDSOption)
Q_DECLARE_OPERATORS_FOR_FLAGS(TDSOptions)

// All that the user can change in a list, and finds again after a restart.
struct BrowserLayout
{
    TViewKind viewKind = vkPatientStudyView;
    TDSOptions options = {dsDragReorder | dsColumnSizing | dsAllowSorting | dsAllowMultiselect | dsAllowDelete
        | dsIncreaseFontSize};
    THeaders headers;

    bool operator==(const BrowserLayout&) const = default;
};

// The set of columns for rows of that depth, where 0 are the top rows. There is nothing below images.
std::optional<THeaderIndex> HeaderOfDepth(TViewKind viewKind, int depth);
int DepthOfHeader(TViewKind viewKind, THeaderIndex header);

// Columns of our own, beside those of DICOM.
inline constexpr DicomTag kProgressColumn = 0x77777010; // what has come of retrieving the row
// The numbers by which a source finds its own record of a row again.
inline constexpr DicomTag kPatientStudyRecord = 0x77777011;
inline constexpr DicomTag kPatientRecord = 0x77777012;
inline constexpr DicomTag kStudyRecord = 0x77777013;
inline constexpr DicomTag kSeriesRecord = 0x77777014;
inline constexpr DicomTag kImageRecord = 0x77777015;

// Columns with the names of stored files, parted by commas. "file@medium" is a file that lies on an archive
// medium.
inline bool IsFilenameColumn(DicomTag tag)
{
    return tag >= tag::StudyFiles && tag <= tag::ImageFile;
}

// Whether the source is asked for the column. It isn't for columns that nobody sees: each may cost the
// reading of a file.
inline bool IsAskedFor(const TTagItem& column)
{
    return column.visible || column.keyValue || column.sortOrder != soNone || IsFilenameColumn(column.tag);
}

VR ColumnVR(DicomTag tag);

// The columns that a browser begins with, with captions in the user's language.
THeaders DirectoryColumns(); // of a DICOMDIR
THeaders DatabaseColumns();  // of the image database and of other nodes

// What the user can choose for new columns.
struct ColumnChoice
{
    DicomTag tag;
    const char* caption;
    VR vr;
};
std::vector<ColumnChoice> ColumnChoices(THeaderIndex header);
