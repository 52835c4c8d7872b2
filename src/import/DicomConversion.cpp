/*
 * Turns a picture or a document on disk into a DICOM object and writes it to a target file. The
 * kind of the source picks the way: a picture is read into pixels with a layout and a transfer
 * syntax, while a document goes whole into one element. Both ways take their common attributes
 * from DescribeNewObject and then add their own. The source is read before the target is opened.
 */
#include "import/DicomConversion.h"

#include "data/codecs/PictureFormats.h"
#include "data/codecs/conversion/EncapsulatedPixels.h"
#include "data/items/Documents.h"
#include "database/store/FoundImages.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/files/CommitFile.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/frames/FrameHeader.h"

#include <QFile>
#include <QFileInfo>

namespace {

void DescribeContent(TDataset& data, const PictureContent& picture)
{
    DescribePixels(data, picture.layout);
    // Without a ratio above 0 the three attributes are left out together. A ratio of 12.5 is
    // written as "12.50".
    if (picture.lossyRatio > 0) {
        data.SetString(tag::LossyImageCompression, QStringLiteral("01"));
        data.SetString(tag::LossyImageCompressionRatio, QString::number(picture.lossyRatio, 'f', 2));
        data.SetString(tag::LossyImageCompressionMethod, QLatin1String(picture.lossyMethod));
    }
}

void SaveWithStream(TDicomObject& object, const PictureContent& picture, const QString& target)
{
    // QSaveFile replaces the target only at the commit, so an exception on the way leaves an
    // existing target as it was.
    QSaveFile file(target);
    if (!file.open(QIODevice::WriteOnly))
        throw EStreamError(
            QStringLiteral("The file %1 can't be written: %2").arg(target, file.errorString()));
    // The attributes go first and the pixels follow in the same stream, since DICOM orders
    // elements by ascending tag and pixel data comes near the end. Finish must come before the
    // commit, which closes the file.
    object.SaveToStreamAs(file, picture.transferSyntax);
    EncapsulatedPixelWriter pixels(file, 1);
    pixels.Append(picture.pixels);
    pixels.Finish();
    if (!CommitFile(file))
        throw EStreamError(
            QStringLiteral("The file %1 can't be written: %2").arg(target, file.errorString()));
}

void ConvertPicture(const PictureFormat& format, const QString& source, const TDBPatient& patient,
    const QString& target, const TDBStudy& study)
{
    PictureContent picture = format.read(source);
    const QDateTime time = GetFileDateTime(source).value_or(QDateTime::currentDateTime());
    TDicomObject object;
    TDataset& data = object.Data();
    DescribeNewObject(data, "1.2.840.10008.5.1.4.1.1.7", "OT", time, patient, study);
    data.SetString(tag::AcquisitionDate, DateToDicomDate(time.date()));
    data.SetString(tag::AcquisitionTime, TimeToDicomTime(time.time()));
    data.SetString(tag::ConversionType, QStringLiteral("WSD"));
    data.SetString(tag::PatientOrientation, {});
    data.SetString(tag::Laterality, {});
    DescribeContent(data, picture);
    if (picture.transferSyntax != QLatin1String(syntax::ImplicitLittleEndian))
        return SaveWithStream(object, picture, target);
    // DICOM values have an even length: 3 x 3 pixels of 8 bits make 9 bytes and get a tenth.
    if (picture.pixels.size() % 2 != 0)
        picture.pixels += '\0';
    data.Put(TElement::CreateFromData(
        tag::PixelData, std::move(picture.pixels), picture.layout.bitsAllocated <= 8 ? VR::OB : VR::OW));
    object.SaveToFileAs(target, picture.transferSyntax);
}

QByteArray ReadWhole(const QString& source)
{
    // Lengths have 32 bits and are even, and 0xFFFFFFFF is reserved for an undefined length. The
    // largest odd size that passes, 0xFFFFFFFD, still has room for its padding byte.
    constexpr qint64 kMostBytes = 0xFFFFFFFE; // that an element can hold
    QFile file(source);
    if (!file.open(QIODevice::ReadOnly))
        throw EAbort(QStringLiteral("The file %1 can't be read: %2").arg(source, file.errorString()));
    if (file.size() > kMostBytes)
        throw EAbort(QStringLiteral("The document is too large for a DICOM object."));
    QByteArray content = file.readAll();
    // readAll doesn't throw when reading breaks off but returns what it has, so the sizes are
    // compared.
    if (content.isEmpty() || content.size() != file.size())
        throw EAbort(QStringLiteral("The document is empty or can't be read to its end."));
    return content;
}

// Readers accept some bytes before the header and behind the end.
void RequireWholePdf(const QByteArray& content)
{
    // Shorter files are searched whole: first and last must not be asked for more bytes than there
    // are.
    constexpr qsizetype kTolerance = 1024;
    if (!content.first(std::min(kTolerance, content.size())).contains("%PDF-"))
        throw EAbort(QStringLiteral("Not a valid PDF file!"));
    if (!content.last(std::min(kTolerance, content.size())).contains("%%EOF"))
        throw EAbort(QStringLiteral("The PDF file is cut off."));
}

void ConvertDocument(const DocumentKind& kind, const QString& source, const TDBPatient& patient,
    const QString& target, const TDBStudy& study)
{
    const QDateTime now = QDateTime::currentDateTime();
    QByteArray content = ReadWhole(source);
    if (kind.mimeType == std::string_view("application/pdf"))
        RequireWholePdf(content);
    // Taken before the padding, so that a reader can cut the padding off again: a document of 1001
    // bytes fills 1002, but 1001 is recorded.
    const qsizetype length = content.size();
    if (length % 2 != 0)
        content += kind.padding;

    TDicomObject object;
    TDataset& data = object.Data();
    DescribeNewObject(data, "1.2.840.10008.5.1.4.1.1.104.1", kind.modality, now, patient, study);
    data.SetString(tag::AcquisitionDateTime, DateTimeToDicomDateTime(now));
    data.SetString(tag::ConversionType, QStringLiteral("SD"));
    data.SetString(tag::BurnedInAnnotation, QStringLiteral("NO"));
    data.SetString(tag::DocumentTitle, QFileInfo(source).fileName());
    data.MakeSequence(tag::ConceptNameCodeSequence);
    data.SetString(tag::MIMETypeOfEncapsulatedDocument, QLatin1String(kind.mimeType));
    data.SetInt(tag::EncapsulatedDocumentLength, length);
    data.Put(TElement::CreateFromData(tag::EncapsulatedDocument, std::move(content), VR::OB));
    object.SaveToFile(target);
}

}

void DescribeNewObject(TDataset& data, const char* sopClass, const char* modality, const QDateTime& time,
    const TDBPatient& patient, const TDBStudy& study)
{
    // Two calls of NewDicomUID name the object and its series, so converting one file twice gives
    // two objects in two series. What ties them to the patient and the study is set by the second
    // loop.
    const std::pair<DicomTag, QString> values[] = {
        {tag::SpecificCharacterSet, QStringLiteral("ISO_IR 100")},
        {tag::SOPClassUID, QLatin1String(sopClass)},
        {tag::SOPInstanceUID, NewDicomUID()},
        {tag::ContentDate, DateToDicomDate(time.date())},
        {tag::ContentTime, TimeToDicomTime(time.time())},
        {tag::Modality, QLatin1String(modality)},
        {tag::Manufacturer, QStringLiteral("KORVU DICOM")},
        {tag::SeriesInstanceUID, NewDicomUID()},
        {tag::SeriesNumber, QStringLiteral("1")},
        {tag::InstanceNumber, QStringLiteral("1")},
    };
    for (const auto& [tag, value] : values)
        data.SetString(tag, value);
    for (const auto& [tag, value] : ValuesForNewImage(patient, study))
        data.SetString(tag, value);
}

bool IsPictureFile(const QString& fileName)
{
    const PictureFormat* format = FindPictureFormat(fileName);
    // A format can be known and still have no function to read it. ConvertPicture calls that
    // function unchecked, so this test has to come before it.
    return format && format->read;
}

bool CanBeConverted(const QString& fileName)
{
    return IsPictureFile(fileName) || FindDocumentKind(fileName);
}

void ConvertToDicom(
    const QString& source, const TDBPatient& patient, const QString& target, const TDBStudy& study)
{
    // IsPictureFile has already found the format, which is why the pointer is used without another
    // test.
    if (IsPictureFile(source))
        ConvertPicture(*FindPictureFormat(source), source, patient, target, study);
    else if (const DocumentKind* document = FindDocumentKind(source))
        ConvertDocument(*document, source, patient, target, study);
    else
        throw EAbort(QStringLiteral("Files of this kind can't be converted."));
}

void WordDocumentToDicom(
    const QString& source, const TDBPatient& patient, const QString& target, const TDBStudy& study)
{
    // The made-up name serves only to look up the document kind; the source's own extension plays
    // no part.
    ConvertDocument(*FindDocumentKind(QStringLiteral("x.doc")), source, patient, target, study);
}
