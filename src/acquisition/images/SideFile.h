// What the makers' programs write beside their images: sizes, and how the exposure was made.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "foundation/ini/IniFile.h"

struct ScanFile;

enum class SideForm
{
    Sections, // an ini file
    Lines,    // the same without sections
    Pairs     // a line with a name in brackets, the next one with its value
};

// The section of values that have none in the file.
inline constexpr char kNoSection[] = "Image";

// The file beside an image that has its name but for the extension, as ".ini", in any case of letters. It may
// not be there.
QString SideFile(const QString& imageFile, const QString& extension);

// Reads the side file. The result is empty when there is none or it can't be read; the image comes without
// its values then. The user is asked about a file that may be of an earlier patient.
TIniFile ReadSideFile(const ScanFile& image, const QString& extension, SideForm form);
// The same for the file that tells the size of plain pixels. It counts however old it is, as nobody can read
// the pixels without it.
TIniFile ReadPixelHeader(const ScanFile& image, const QString& extension, SideForm form);
// A file that holds a single text, such as the body part.
QString ReadSideText(const ScanFile& image, const QString& path);

// The number that a value begins with; a unit may follow.
std::optional<double> SideNumber(const TIniFile& file, const char* section, const char* key);

// Which value becomes which attribute.
struct SideValue
{
    const char* section;
    const char* key;
    DicomTag tag;
    double factor = 1;
};
void SetSideValues(TDataset& image, const TIniFile& file, std::span<const SideValue> values);

// Writes a single value. An empty text is left out, and so is one that should be a number and is none, or is
// below 0.
void SetMakersValue(TDataset& image, DicomTag tag, const QString& text, double factor = 1);
