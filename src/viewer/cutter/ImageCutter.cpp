/*
 * Writes a rectangular part of an image to a new DICOM file, in one of two ways. CutShownFrame
 * builds a new dataset around pixels from the buffer of the view and copies only chosen elements,
 * while CutStoredImage reads the file of the item and keeps its dataset apart from what the cut
 * changes. Both expect a rectangle within the image, as PartToCut makes it, and raise when they
 * can't cut. The identifiers from NameAnew go into the file and back to the caller, who can find
 * the new instance by them.
 */
#include "viewer/cutter/ImageCutter.h"

#include "data/codecs/TransferSyntaxConverter.h"
#include "data/items/FollowFile.h"
#include "filters/measurements/MeasurementSetting.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/frames/FrameHeader.h"
#include "foundation/frames/ItemOverrides.h"
#include "platform/Exception.h"
#include "platform/TempFile.h"

#include <QFile>
#include <QScopeGuard>

namespace {

constexpr char kSecondaryCapture[] = "1.2.840.10008.5.1.4.1.1.7";

// What a picture of a frame keeps of its source: who and what is seen, when and by whom.
constexpr DicomTag kKept[] = {tag::SpecificCharacterSet, tag::StudyDate, tag::ContentDate, tag::StudyTime,
    tag::ContentTime, tag::AccessionNumber, tag::Manufacturer, tag::InstitutionName,
    tag::ReferringPhysicianName, tag::StationName, tag::StudyDescription, tag::ManufacturerModelName,
    tag::DerivationDescription, tag::PatientName, tag::PatientID, tag::PatientBirthDate, tag::PatientSex,
    tag::BodyPartExamined, tag::SecondaryCaptureDeviceManufacturer, tag::SoftwareVersions,
    tag::StudyInstanceUID, tag::StudyID, tag::SeriesNumber, tag::InstanceNumber, tag::PatientOrientation,
    tag::Laterality};
// These must be in the file even when nothing is known. CutShownFrame adds them empty where the
// source has none.
constexpr DicomTag kRequired[] = {tag::StudyDate, tag::StudyTime, tag::AccessionNumber, tag::Manufacturer,
    tag::ReferringPhysicianName, tag::PatientName, tag::PatientID, tag::PatientBirthDate, tag::PatientSex,
    tag::StudyID, tag::SeriesNumber, tag::InstanceNumber, tag::PatientOrientation};

// One side of a rectangle. An odd one grows at its end or, at the edge of the image, at its start.
void MakeEven(int& start, int& end, int length)
{
    // The end is exclusive. In a length of 10, 3 to 8 becomes 3 to 9, and 5 to 10 becomes 4 to 10.
    if ((end - start) % 2 != 0)
        end < length - 1 ? ++end : --start;
    // An image of odd length that is taken whole stays odd: 0 to 9 of 9 becomes -1 to 9 and is
    // brought back to 0 here.
    start = std::max(start, 0);
    end = std::min(end, length);
}

// PartToCut gives an empty rectangle when the drawn one misses the image. It is refused here,
// before a file is written.
void CheckPart(const QRect& part)
{
    if (part.isEmpty())
        throw Exception(QStringLiteral("Could not create image from empty region!"));
}

// BitsAllocated must be right in the dataset before this call, since it decides between OB and OW.
// DICOM wants values of even length, so 3 x 3 pixels of one byte are stored as 10 bytes.
void PutPixels(TDataset& image, const QByteArray& pixels, QSize size)
{
    image.SetInt(tag::Rows, size.height());
    image.SetInt(tag::Columns, size.width());
    const bool isBytes = image.GetInt(tag::BitsAllocated) == 8;
    image.Put(TElement::CreateFromData(
        tag::PixelData, pixels.size() % 2 == 0 ? pixels : pixels + '\0', isBytes ? VR::OB : VR::OW));
}

// The study keeps its identifier, so the cut becomes a new series within the same study.
CutImage NameAnew(TDataset& image)
{
    CutImage cut{NewDicomUID(), NewDicomUID()};
    image.SetString(tag::SOPInstanceUID, cut.sopInstanceUID);
    image.SetString(tag::SeriesInstanceUID, cut.seriesInstanceUID);
    return cut;
}

// Radiographs tell their side with the image, not with the series. A part of the body that has no sides must
// not have the element.
void PutSide(TDataset& image, const TDataset& source)
{
    // A side that Laterality already tells wins. Of the image's own side only L and R are taken
    // over, as the series knows no value for both. The empty element is added only when neither it
    // nor a body part is there.
    const QString side = source.GetString(tag::ImageLaterality);
    if (image.HasValue(tag::Laterality))
        return;
    if (side == u"L" || side == u"R")
        image.SetString(tag::Laterality, side);
    else if (!image.Find(tag::Laterality) && !image.HasValue(tag::BodyPartExamined))
        image.SetString(tag::Laterality, {});
}

// Greys get the values of the file back, colours are those of the screen.
void PutShownPixels(TDataset& image, IImgBuffer& buffer, const QRect& part, const PixelDescription& source)
{
    // Two bytes per pixel mean grey words, anything else is read as QRgb further down.
    const bool isGrey = buffer.GetBytesPerPixel() == 2;
    image.SetInt(tag::SamplesPerPixel, isGrey ? 1 : 3);
    image.SetString(
        tag::PhotometricInterpretation, isGrey ? source.photometricInterpretation : QStringLiteral("RGB"));
    if (!isGrey)
        image.SetInt(tag::PlanarConfiguration, 0);
    const int bits = isGrey ? 16 : 8;
    // The words are written whole, so all 16 bits are declared as stored, even if the source used
    // fewer.
    image.SetInt(tag::BitsAllocated, bits);
    image.SetInt(tag::BitsStored, bits);
    image.SetInt(tag::HighBit, bits - 1);
    image.SetInt(tag::PixelRepresentation, isGrey && source.isSigned);

    QByteArray pixels;
    // Three bytes per pixel suffice for both kinds, as greys take two. The wide type keeps the
    // product from overflowing an int.
    pixels.reserve(qsizetype{3} * part.width() * part.height());
    // Held over all rows, so that they belong to the same state of the buffer.
    const ReadGuard guard(buffer.GetSync());
    for (int y = part.top(); y <= part.bottom(); ++y) {
        if (isGrey) {
            for (std::uint16_t word : buffer.GetWords(y).subspan(part.left(), part.width())) {
                // The buffer holds signed values moved up by 0x8000, and flipping the top bit
                // undoes that: 0x8000 becomes 0 and 0x7FFF becomes 0xFFFF, which is -1. The low
                // byte goes first, as the file is little endian.
                word = source.isSigned ? word ^ 0x8000 : word;
                pixels.append(static_cast<char>(word)).append(static_cast<char>(word >> 8));
            }
            continue;
        }
        const auto* row = reinterpret_cast<const QRgb*>(buffer.GetScanLine(y).data());
        for (int x = part.left(); x <= part.right(); ++x)
            pixels.append(static_cast<char>(qRed(row[x])))
                .append(static_cast<char>(qGreen(row[x])))
                .append(static_cast<char>(qBlue(row[x])));
    }
    PutPixels(image, pixels, part.size());
}

// Colours get the spacing only, because window and rescale apply to grey values.
void PutFacts(TDataset& image, const TDataset& source, const FrameFacts& facts, QSizeF pixelSize, bool isGrey)
{
    DescribeSpacing(image, pixelSize);
    if (!isGrey)
        return;
    for (const DicomTag padding :
        {tag::PixelPaddingValue, tag::PixelPaddingRangeLimit}) // marks padding in the part, too
        if (const TElement* element = source.Find(padding))
            image.Put(element->Clone());
    if (facts.window) {
        image.SetFloat(tag::WindowCenter, facts.window->centre);
        image.SetFloat(tag::WindowWidth, facts.window->width);
        if (facts.hasSoftEnds)
            image.SetString(tag::VOILUTFunction, QStringLiteral("SIGMOID"));
    }
    // A slope of 1 with an intercept of 0 changes no value and is left out.
    if (facts.rescale.slope == 1 && facts.rescale.intercept == 0)
        return;
    image.SetFloat(tag::RescaleIntercept, facts.rescale.intercept);
    image.SetFloat(tag::RescaleSlope, facts.rescale.slope);
    image.SetString(tag::RescaleType, source.GetString(tag::RescaleType, QStringLiteral("US")));
}

// Moves numbers that count columns and rows in turn, or only one of both.
void MoveNumbers(TDataset& image, DicomTag tag, std::initializer_list<int> by)
{
    // With {20, 10} the numbers 100, 120, 50, 60 become 80, 110, 30, 50, and with a single number
    // all are moved by that. A missing element is left missing. Places count from 1 and
    // part.left() from 0, so with a left of 10 column 11 becomes 1, while a result of 0 or less
    // lies outside the part.
    TElement* element = image.Find(tag);
    for (int i = 0; element && i < element->GetVM(); ++i)
        if (const auto number = element->AsInt(i))
            element->SetIntValue(*number - by.begin()[i % by.size()], i);
}

// Whatever points at a place of the image points there still.
void MovePlaces(TDataset& image, const QRect& part)
{
    const int x = part.left();
    const int y = part.top();
    // Overlays lie in the 16 even groups from 0x6000 to 0x601E. One with its own data keeps its
    // bits and size, and only its origin moves. One without data, but with more than one bit
    // allocated, sits in unused bits of the pixels.
    for (DicomTag group = 0x60000000; group < 0x60200000; group += 0x00020000) {
        const bool isInPixels = image.GetInt(group + 0x0100) > 1 && !image.HasValue(group + 0x3000);
        if (!isInPixels) {
            MoveNumbers(image, group + 0x0050, {y, x});
            continue;
        }
        image.SetInt(group + 0x0010, part.height()); // an overlay within the pixels was cut with them
        image.SetInt(group + 0x0011, part.width());
    }

    // Shutter and collimator have the same elements at the same distances from their shape: left,
    // right, upper and lower edge, centre of the circle, corners of the polygon. The radius is a
    // length and stays.
    for (const DicomTag edges : {tag::ShutterShape, tag::CollimatorShape}) {
        MoveNumbers(image, edges + 0x02, {x});
        MoveNumbers(image, edges + 0x04, {x});
        MoveNumbers(image, edges + 0x06, {y});
        MoveNumbers(image, edges + 0x08, {y});
        MoveNumbers(image, edges + 0x10, {y, x});
        MoveNumbers(image, edges + 0x20, {y, x});
    }

    // The plane is read before the position is overwritten, as it rests on the old one. The
    // position means the middle of the first pixel, hence the half: a part at 10, 20 starts at the
    // point 10.5, 20.5.
    const auto plane = ReadFrameFacts(image, 0).plane;
    TElement* position = image.Find(tag::ImagePositionPatient);
    if (!plane || !position || plane->spacing.isEmpty())
        return;
    const Vector3 moved = plane->ToPatient(part.topLeft() + QPointF(0.5, 0.5));
    int i = 0;
    for (const double coordinate : {moved.x, moved.y, moved.z})
        position->SetFloatValue(coordinate, i++);
}

// Colours that are stored once for each two pixels, for every pixel. Pixels lie in the order Y Y Cb Cr.
QByteArray SeparatePairs(const QByteArray& pairs, std::int64_t pixels)
{
    QByteArray separate;
    separate.reserve(3 * pixels);
    for (std::int64_t i = 0; i < pixels; ++i) {
        // Dividing first gives both pixels of a pair the same four bytes. Pixel 3 has its pair at
        // 4, so it takes its Y from byte 5 and the colours from bytes 6 and 7.
        const std::int64_t pair = i / 2 * 4;
        separate.append(pairs[pair + i % 2]).append(pairs[pair + 2]).append(pairs[pair + 3]);
    }
    return separate;
}

// Cuts the part out of each row, and out of each plane when the colours lie apart.
QByteArray CutRows(const QByteArray& frame, const PixelDescription& pixels, const QRect& part)
{
    // Samples that lie together are copied as one pixel of several bytes, separate planes one
    // after the other with one sample per pixel.
    const bool hasPlanes = pixels.samplesPerPixel > 1 && pixels.planarConfiguration == 1;
    const int planes = hasPlanes ? pixels.samplesPerPixel : 1;
    const qsizetype pixel = qsizetype{pixels.BytesPerSample()} * (hasPlanes ? 1 : pixels.samplesPerPixel);
    // The copying below doesn't check its offsets, so a short frame must stop here.
    if (frame.size() < pixels.FrameSize())
        throw Exception(QStringLiteral("No Pixeldata found!"));
    QByteArray cut;
    cut.reserve(planes * pixel * part.width() * part.height());
    // With planes of 50 rows and 100 columns of bytes, row 2 from column 10 in plane 1 starts at
    // (50 + 2) * 100 + 10 = 5210.
    for (int plane = 0; plane < planes; ++plane)
        for (int y = part.top(); y <= part.bottom(); ++y)
            cut.append(frame.constData()
                    + ((qsizetype{plane} * pixels.rows + y) * pixels.columns + part.left()) * pixel,
                part.width() * pixel);
    return cut;
}

void CheckCuttable(const TDicomObject& object)
{
    if (!object.IsComplete())
        throw Exception(
            object.GetReadError().isEmpty() ? QStringLiteral("No Pixeldata found!") : object.GetReadError());
    if (object.GetNumberOfFrames() != 1)
        throw Exception(QStringLiteral("Invalid Image Object! Multiframe Images cannot be cut!"));
    const int bits = object.GetPixelDescription().bitsAllocated;
    if (bits != 8 && bits != 16)
        throw Exception(QStringLiteral("Invalid Image Format. BitsAllocated should be in Range [8..16]"));
}

}

QRect PartToCut(const QRect& drawn, QSize image)
{
    const QRect part = drawn & QRect({}, image);
    if (part.isEmpty())
        return {};
    // QRect counts its right and bottom as the last pixel within, MakeEven wants the one after. A
    // part from 3 with a width of 7 has 9 as its right, so the end is 10 and grows to 11.
    int left = part.left(), right = part.right() + 1, top = part.top(), bottom = part.bottom() + 1;
    MakeEven(left, right, image.width());
    MakeEven(top, bottom, image.height());
    return {left, top, right - left, bottom - top};
}

CutImage CutShownFrame(IViewItem& view, const QRect& part, const QString& fileName)
{
    CheckPart(part);
    const auto image = view.GetImageItem();
    const auto buffer = image ? image->GetImageBuffer(view.GetFrameIndex()) : nullptr;
    const TDataset* source = DatasetOf(image.get());
    if (!buffer || !source)
        throw Exception(QStringLiteral("No Pixeldata found!"));

    TDicomObject object;
    TDataset& data = object.Data();
    for (const DicomTag tag : kKept)
        if (const TElement* element = source->Find(tag))
            data.Put(element->Clone());
    for (const DicomTag tag : kRequired)
        if (!data.Find(tag))
            data.Put(TElement::CreateFromData(tag, {}));
    // Needs the kept elements in place, because it looks at the side and the body part in the new
    // dataset.
    PutSide(data, *source);
    const CutImage cut = NameAnew(data);
    data.SetString(tag::SOPClassUID, QLatin1String(kSecondaryCapture));
    data.SetString(tag::Modality, QStringLiteral("OT"));
    data.SetString(tag::ConversionType, QStringLiteral("WSD"));
    PutShownPixels(data, *buffer, part, image->GetPixelDescription());
    // The pixel size is the one that the view measures with, so its calibration goes into the cut.
    const auto drawn = FindMeasurements(view);
    const GraphicContext measured = MakeGraphicContext(view, drawn ? drawn->GetValues().calibration : 0);
    PutFacts(data, *source, image->GetFrameFacts(view.GetFrameIndex()), measured.pixelSize,
        buffer->GetBytesPerPixel() == 2);
    object.SaveToFileAs(fileName, QLatin1String(syntax::ExplicitLittleEndian));
    return cut;
}

CutImage CutStoredImage(IDataItem& item, const QRect& part, const QString& fileName)
{
    CheckPart(part);
    FollowFile(item);
    auto object = std::make_unique<TDicomObject>();
    object->LoadFromFile(item.GetFileName());
    CheckCuttable(*object);
    QString decoded;
    // Declared after object and decoded, so it runs while both still exist, also when something
    // below raises.
    const auto ended = qScopeGuard([&] {
        object.reset(); // closes the file before it is removed
        if (!decoded.isEmpty())
            QFile::remove(decoded);
    });
    // Rows can't be cut out of compressed pixels, so a decoded copy is read instead. Its name is
    // set before the conversion, so that a half-written file is removed too.
    if (object->IsCompressed()) {
        decoded = GetTempFileName(QStringLiteral("Decoded*.dcm"));
        ConvertTransferSyntax(item.GetFileName(), decoded, QLatin1String(syntax::ExplicitLittleEndian));
        object = std::make_unique<TDicomObject>();
        object->LoadFromFile(decoded);
        CheckCuttable(*object);
    }

    TDataset& data = object->Data();
    const PixelDescription& layout = object->GetPixelDescription();
    QByteArray frame = object->ReadFrameBytes(0);
    // Colours stored for pairs take two bytes per pixel instead of three: 100 pixels come as 200
    // bytes and leave SeparatePairs as 300. The interpretation must then say that each pixel has
    // its own colours.
    const std::int64_t stored = layout.StoredFrameSize(frame.size());
    if (stored < layout.FrameSize() && frame.size() >= stored) {
        frame = SeparatePairs(frame, layout.PixelCount());
        data.SetString(tag::PhotometricInterpretation, QStringLiteral("YBR_FULL"));
    }
    // Needs the columns of the whole image, so it runs before PutPixels writes those of the part.
    const QByteArray pixels = CutRows(frame, layout, part);
    // Merged before NameAnew and MovePlaces, so that the new identifiers prevail and merged places
    // are moved as well.
    MergeOverrides(item, data);
    const CutImage cut = NameAnew(data);
    // The icon would still show the whole image.
    data.Remove(tag::IconImageSequence);
    MovePlaces(data, part);
    PutPixels(data, pixels, part.size());
    object->SaveToFileAs(fileName, QLatin1String(syntax::ExplicitLittleEndian));
    return cut;
}
