/*
 * Tests the conversion of pictures and documents to DICOM objects. The fixture supplies a patient,
 * a study and a temporary folder; Convert puts each object next to its source. Python scripts make
 * the pictures and compare the pixels of the result, so the check doesn't rest on the program's
 * own decoders. Documents must come back unchanged, and damaged files must raise an exception and
 * leave no object behind.
 */
#include "import/DicomConversion.h"
#include "data/codecs/PictureFormats.h"
#include "data/items/Documents.h"
#include "foundation/dicom/DicomObject.h"
#include "support/TestFiles.h"

#include <QFile>

#include <gtest/gtest.h>

namespace {

class DicomConversion : public testing::Test
{
protected:
    DicomConversion()
    {
        // The umlauts also check that the character set of the object fits its texts.
        patient.patientName = "Müller^Jörg";
        patient.patientID = "7";
        patient.birthDate = QDate(1960, 2, 1);
        patient.sex = u'm';
        study.studyInstanceUID = "1.2.3";
        study.studyDate = QDate(2024, 1, 10);
        study.studyTime = QTime(8, 30);
        study.studyDescription = "Knee";
    }

    QString Path(const QString& name) const { return m_folder.filePath(name); }
    void Write(const QString& name, const QByteArray& content) const
    {
        QFile file(Path(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(content) == content.size());
    }
    // Gives an empty array if the file can't be opened.
    QByteArray Read(const QString& name) const
    {
        QFile file(Path(name));
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }
    // Appends to the whole name, so that a.bmp and a.tif get different objects: a.bmp.dcm and
    // a.tif.dcm.
    QString Convert(const QString& name) const
    {
        ConvertToDicom(Path(name), patient, Path(name + ".dcm"), study);
        return Path(name + ".dcm");
    }
    TDBPatient patient;
    TDBStudy study;

private:
    QTemporaryDir m_folder;
};

// Makes pictures with soft colours of odd size.
const char kMakePictures[] = R"(
import sys, numpy
from PIL import Image
y, x = numpy.mgrid[0:61, 0:91]
rgb = numpy.dstack([x * 2, y * 3, 200 - x]).astype('uint8')
folder = sys.argv[1] + '/'
picture, grey = Image.fromarray(rgb), Image.fromarray(rgb[..., 0])
picture.save(folder + 'photo.JPG', quality=95)
picture.save(folder + 'rgb.jpeg', quality=95, subsampling=0)
grey.save(folder + 'grey.jpg', quality=95)
picture.save(folder + 'finer.jpg', quality=95, progressive=True)
exif = picture.getexif()
for held in 3, 5, 6, 8: # whole blocks, and not
    exif[0x112] = held
    picture.crop((0, 0, 80, 48)).save(folder + 'held%d.jpg' % held, quality=95, exif=exif)
    (grey if held == 6 else picture).save(folder + 'odd%d.jpg' % held, quality=95, exif=exif)
picture.save(folder + 'a.jp2')
picture.save(folder + 'lossy.jp2', irreversible=True, quality_mode='rates', quality_layers=[20])
picture.save(folder + 'a.tif')
grey.save(folder + 'grey.tiff')
picture.save(folder + 'a.bmp')
grey.save(folder + 'grey.bmp')
picture.quantize(64).save(folder + 'palette.bmp')
picture.convert('1').save(folder + 'bits.bmp')
)";

// The greatest difference of the object's pixels to those of the picture.
const char kCompare[] = R"(
import sys, numpy, pydicom
from pydicom.pixel_data_handlers.util import convert_color_space
from PIL import Image, ImageOps
data = pydicom.dcmread(sys.argv[1])
own = data.pixel_array
if data.PhotometricInterpretation.startswith('YBR'):
    own = convert_color_space(own, data.PhotometricInterpretation, 'RGB')
picture = ImageOps.exif_transpose(Image.open(sys.argv[2]))
if picture.mode == 'P':
    picture = picture.convert('RGB')
other = numpy.asarray(picture).astype(int)
print(abs(own.astype(int) - other).max() if own.shape == other.shape else own.shape)
)";

}

TEST_F(DicomConversion, PicturesKeepTheirColours)
{
    // Most pictures are 91 by 61 pixels, which isn't a multiple of the JPEG block size. Only the
    // "held" ones are cut to 80 by 48, that is 5 by 3 blocks of 16 pixels. These can be turned and
    // stay JPEG, while the "odd" ones end up uncompressed.
    RunPython(kMakePictures, {Path("")});
    const struct
    {
        const char* name;
        const char* photometric;
        // The one ending in 4.50 is baseline JPEG, the other is uncompressed. The progressive
        // finer.jpg is expected as baseline as well.
        const char* syntax;
        // Tells of the picture's past, not of the object's syntax: lossy.jp2 and the odd JPEGs are
        // stored uncompressed but have already lost detail.
        bool isLossy;
        int greatestError = 2; // turned colours are spread a little otherwise
    } pictures[] = {
        {"photo.JPG", "YBR_FULL_422", "1.2.840.10008.1.2.4.50", true},
        {"rgb.jpeg", "YBR_FULL_422", "1.2.840.10008.1.2.4.50", true},
        {"grey.jpg", "MONOCHROME2", "1.2.840.10008.1.2.4.50", true},
        {"finer.jpg", "YBR_FULL_422", "1.2.840.10008.1.2.4.50", true},
        {"held3.jpg", "YBR_FULL_422", "1.2.840.10008.1.2.4.50", true},
        {"held5.jpg", "YBR_FULL_422", "1.2.840.10008.1.2.4.50", true, 3},
        {"held6.jpg", "YBR_FULL_422", "1.2.840.10008.1.2.4.50", true, 3},
        {"held8.jpg", "YBR_FULL_422", "1.2.840.10008.1.2.4.50", true, 3},
        {"odd6.jpg", "MONOCHROME2", "1.2.840.10008.1.2", true},
        {"odd8.jpg", "RGB", "1.2.840.10008.1.2", true},
        {"a.jp2", "RGB", "1.2.840.10008.1.2", false},
        {"lossy.jp2", "RGB", "1.2.840.10008.1.2", true},
        {"a.tif", "RGB", "1.2.840.10008.1.2", false},
        {"grey.tiff", "MONOCHROME2", "1.2.840.10008.1.2", false},
        {"a.bmp", "RGB", "1.2.840.10008.1.2", false},
        {"grey.bmp", "MONOCHROME2", "1.2.840.10008.1.2", false},
        {"palette.bmp", "RGB", "1.2.840.10008.1.2", false},
    };
    // Holds addresses of formats, which are compared below with those in the list. A readable
    // format that is added without a picture in this test fails there.
    std::set<const PictureFormat*> tried;
    for (const auto& picture : pictures) {
        SCOPED_TRACE(picture.name);
        tried.insert(FindPictureFormat(picture.name));
        const QString object = Convert(picture.name);
        EXPECT_EQ(DicomErrors(object).toStdString(), "");
        // The script prints one number, or the shape of the pixels if it differs from that of the
        // picture, for example "(61, 91, 3)".
        const QByteArray difference = RunPython(kCompare, {object, Path(picture.name)}).trimmed();
        EXPECT_LE(difference.toInt(), picture.greatestError) << difference.constData();
        // Needed besides the comparison above: toInt gives 0 for a printed shape, which would pass
        // as no difference at all.
        EXPECT_FALSE(difference.startsWith('('));

        TDicomObject read;
        read.LoadFromFile(object);
        const TDataset& data = read.Data();
        EXPECT_EQ(data.GetString(tag::PhotometricInterpretation), picture.photometric);
        EXPECT_EQ(read.GetTransferSyntax(), picture.syntax);
        EXPECT_EQ(data.GetString(tag::LossyImageCompression) == "01", picture.isLossy);
        EXPECT_EQ(data.GetString(tag::PatientName), patient.patientName);
        EXPECT_EQ(data.GetString(tag::PatientSex), "M");
        EXPECT_EQ(data.GetString(tag::StudyTime), "083000") << "that of the study, not of the file";
    }
    for (const PictureFormat& format : PictureFormats())
        EXPECT_TRUE(!format.read || tried.contains(&format)) << format.name << " lacks a picture here";
}

TEST_F(DicomConversion, DocumentsComeBackByteForByte)
{
    std::vector<QImage> thumbnails;
    for (const DocumentKind& kind : DocumentKinds()) {
        SCOPED_TRACE(kind.extension);
        // In capitals, so the kind must be found whatever the case of the extension.
        const QString name = "a" + QString(kind.extension).toUpper();
        // These are 31 bytes, an odd number, while DICOM pads values to an even length. The added
        // byte must not come back with the document, and the line breaks at the end must not be
        // cut off.
        Write(name, "%PDF-1.4\n1 0 obj\nendobj\n%%EOF\n\n");
        const QString object = Convert(name);
        EXPECT_EQ(ReadDocument(object), Read(name));
        TDicomObject read;
        read.LoadFromFile(object);
        EXPECT_EQ(read.Data().GetString(tag::DocumentTitle), name);
        EXPECT_EQ(FindDocumentKind(read.Data()), &kind) << "another kind has its type";
        thumbnails.push_back(GetDocumentPicture(read.Data()));
        // The list already holds this thumbnail, so a count of one means that no earlier kind has
        // the same.
        EXPECT_EQ(std::ranges::count(thumbnails, thumbnails.back()), 1) << "another kind has its thumbnail";
    }
    EXPECT_EQ(DicomErrors(Path("a.PDF.dcm")).toStdString(), "");
    Write("report.tmp", "word");
    // The name ends in .tmp and doesn't tell the kind, so a function of its own is used.
    WordDocumentToDicom(Path("report.tmp"), patient, Path("report.dcm"), study);
    EXPECT_EQ(ReadDocument(Path("report.dcm")), "word");
}

TEST_F(DicomConversion, DamagedFilesRaiseAndLeaveNothing)
{
    RunPython(kMakePictures, {Path("")});
    Write("whole.pdf", "%PDF-1.4\nlong text\n%%EOF\n");
    for (const char* name :
        {"photo.JPG", "finer.jpg", "a.jp2", "a.tif", "a.bmp", "grey.bmp", "palette.bmp", "whole.pdf"}) {
        const QByteArray whole = Read(name);
        // An empty file, a piece of the beginning, and a file without its end. Of the 25 bytes of
        // whole.pdf, 0.7 leaves 17, so the closing %%EOF is missing.
        for (const double part : {0.0, 0.02, 0.7}) {
            // The prefix leaves the extension as it is, so the file still goes to the reader of
            // its format.
            const QString cut = QStringLiteral("cut_") + name;
            Write(cut, whole.first(qsizetype(double(whole.size()) * part)));
            EXPECT_THROW(Convert(cut), EAbort) << name << part;
            EXPECT_FALSE(QFile::exists(Path(cut + ".dcm")));
        }
    }
    QByteArray huge = Read("a.bmp");
    // Width and height of a bitmap are four bytes each from offset 18, lowest byte first. Both
    // become 2147483647, far more than the file has pixels for.
    huge.replace(18, 8, QByteArray("\xFF\xFF\xFF\x7F\xFF\xFF\xFF\x7F", 8));
    Write("huge.bmp", huge);
    EXPECT_THROW(Convert("huge.bmp"), EAbort);
    huge = Read("finer.jpg");
    // FF C2 begins the frame header of a progressive JPEG. Two bytes of marker, two of length and
    // one of precision come before height and width, hence the 5. Both become 65500, which makes
    // over four thousand million pixels.
    huge.replace(huge.indexOf("\xFF\xC2") + 5, 4, QByteArray("\xFF\xDC\xFF\xDC", 4));
    Write("huge.jpg", huge);
    EXPECT_THROW(Convert("huge.jpg"), EAbort);
    // An undamaged bitmap, but with one bit per pixel, which isn't converted.
    EXPECT_THROW(Convert("bits.bmp"), EAbort);
    EXPECT_THROW(Convert("picture.png"), EAbort);
}
