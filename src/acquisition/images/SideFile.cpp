/*
 * Turns the values that stand in text files beside an image into DICOM attributes. ReadSideFile
 * first settles whether an old file counts and leaves the reading to ReadPixelHeader, which brings
 * three text forms into one TIniFile. SetSideValues looks the values up there and hands each to
 * SetMakersValue, which chooses the way of writing by tag and VR. Files that the user has refused
 * stand in GetFormerSideFiles, and both readers consult it before they open anything.
 */
#include "acquisition/images/SideFile.h"

#include "acquisition/AcquisitionTexts.h"
#include "acquisition/images/FormerFiles.h"
#include "acquisition/images/ScannedImage.h"
#include "acquisition/run/ScanBackup.h"
#include "acquisition/run/ScanLog.h"
#include "foundation/dicom/CodeText.h"
#include "foundation/dicom/ExposureValues.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "platform/AnsiText.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "platform/ValueText.h"

#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

namespace {

// 1 MiB; what follows in a longer file is ignored without a message.
constexpr qint64 kLargest = 1 << 20;

std::optional<double> LeadingNumber(const QString& text)
{
    // Anchored at the start: "70 kV" gives "70", but "kV 70" gives nothing. Digits must follow a
    // comma or point, so of "12." only "12" is taken.
    static const QRegularExpression number(QStringLiteral(R"(^\s*[-+]?\d*[.,]?\d+([eE][-+]?\d+)?)"));
    const QRegularExpressionMatch match = number.match(text);
    return match.hasMatch() ? FloatFromText(match.captured().trimmed()) : std::nullopt;
}

// What lies in the folder before a program is started here is passed over. Where a program runs on another
// computer, an old file may lend an image the exposure of another patient: the user is asked about each once.
bool MayBelongTo(const ScanFile& image, const QString& path)
{
    static TFormerFiles accepted;
    // True means only that there is nothing to ask. It is returned for a file refused earlier,
    // too, so callers must still look into GetFormerSideFiles.
    if (!image.scanner.program.isEmpty() || !QFileInfo(path).isFile() || !IsMuchOlder(path, image.path)
        || IsBackup(QFileInfo(path).path()) || GetFormerSideFiles().Contain(path) || accepted.Contain(path))
        return true;
    const bool isWanted = AskYesNo(Text(text::ExposureFileIsOld) + QStringLiteral("\n\n%1\n\n").arg(path)
        + Text(text::UseValuesNevertheless));
    (isWanted ? accepted : GetFormerSideFiles()).Add(path);
    return isWanted;
}

bool IsHeading(QStringView line)
{
    return line.startsWith(u'[') && line.endsWith(u']');
}

TIniFile FromSections(const QString& content)
{
    // The UTF-8 byte order mark in front tells the encoding of the bytes that follow.
    return TIniFile("\xEF\xBB\xBF" + content.toUtf8());
}

// Drops the headings and puts a single one on top, so "[A]", "kV=70" becomes "[Image]", "kV=70".
// Keys are then looked up under kNoSection.
TIniFile FromLines(const QString& content)
{
    QStringList lines = content.split(u'\n');
    lines.removeIf([](const QString& line) { return IsHeading(line.trimmed()); });
    lines.prepend(u'[' + QLatin1String(kNoSection) + u']');
    return FromSections(lines.join(u'\n'));
}

TIniFile FromPairs(const QString& content)
{
    TIniFile file;
    QString name;
    // A heading is kept as the name for just the next line: "[kV]", "70", "80" stores 70 and
    // passes over 80. An empty line after the heading counts as an empty value, and of two
    // headings in a row the second wins.
    for (const QString& text : content.split(u'\n')) {
        const QString line = text.trimmed();
        if (IsHeading(line))
            name = line.sliced(1).chopped(1);
        else if (const QString key = std::exchange(name, {}); !key.isEmpty())
            file.SetValue(QLatin1String(kNoSection), key, line);
    }
    return file;
}

}

QString SideFile(const QString& imageFile, const QString& extension)
{
    const QFileInfo image(imageFile);
    // Only the last extension is replaced: "a.b.tif" with ".ini" gives "a.b.ini".
    return ResolvePath(image.path() + u'/' + image.completeBaseName() + extension);
}

TIniFile ReadSideFile(const ScanFile& image, const QString& extension, SideForm form)
{
    return MayBelongTo(image, SideFile(image.path, extension)) ? ReadPixelHeader(image, extension, form)
                                                               : TIniFile();
}

TIniFile ReadPixelHeader(const ScanFile& image, const QString& extension, SideForm form)
{
    const QString path = SideFile(image.path, extension);
    QFile file(path);
    WriteScanLog(QStringLiteral("Read Image Header-Data: ") + path);
    if (GetFormerSideFiles().Contain(path) || !file.open(QFile::ReadOnly)) {
        WriteScanLog(QStringLiteral("File %1 not found (using default values)").arg(path));
        return {};
    }
    const QString content = DecodeText(file.read(kLargest));
    return form == SideForm::Sections ? FromSections(content)
        : form == SideForm::Lines     ? FromLines(content)
                                      : FromPairs(content);
}

QString ReadSideText(const ScanFile& image, const QString& path)
{
    constexpr qsizetype kLongest = 255;
    QFile file(path);
    if (!MayBelongTo(image, path) || GetFormerSideFiles().Contain(path) || !file.open(QFile::ReadOnly))
        return {};
    // Cut before the white space is joined, so the result may be shorter than 255 characters even
    // if the file holds more.
    return DecodeText(file.read(kLargest)).left(kLongest).simplified();
}

std::optional<double> SideNumber(const TIniFile& file, const char* section, const char* key)
{
    return LeadingNumber(file.Value(QLatin1String(section), QString::fromUtf8(key)).value_or(QString()));
}

void SetSideValues(TDataset& image, const TIniFile& file, std::span<const SideValue> values)
{
    // A key that is missing arrives as an empty text, which leaves the attribute as it was.
    for (const SideValue& value : values)
        SetMakersValue(image, value.tag,
            file.Value(QLatin1String(value.section), QLatin1String(value.key)).value_or(QString()),
            value.factor);
}

void SetMakersValue(TDataset& image, DicomTag tag, const QString& text, double factor)
{
    const VR vr = DicomDictVR(tag);
    const QString value = text.simplified();
    const std::optional<double> number = LeadingNumber(value);
    // For IS and DS a negative number ends in the last branch, which excludes both, so nothing is
    // written. With a factor of 1000, "2.5 mAs" becomes 2500 in an IS attribute, while a plain
    // text attribute keeps the whole "2.5 mAs" without the factor.
    const bool isKnown = number && *number >= 0; // some programs write -1
    if (IsExposureValue(tag) && isKnown)
        SetExposureText(image, tag, FloatToText(*number * factor));
    else if (vr == VR::IS && isKnown)
        image.SetInt(tag, std::llround(*number * factor));
    else if (vr == VR::DS && isKnown)
        image.SetFloat(tag, *number * factor);
    else if (const QString kept = vr == VR::CS ? CodeOf(value) : value;
             vr != VR::IS && vr != VR::DS && !kept.isEmpty())
        image.SetString(tag, kept);
}
