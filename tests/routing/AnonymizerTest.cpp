/*
 * Checks that anonymised DICOM objects no longer name the patient, in attributes, nested items,
 * overlays or pixel data, and that they stay valid and keep their pictures. Some tests plant a
 * name in a file, anonymise it and let Python scripts, which read the result with pydicom, search
 * for what is left. Others build small datasets in memory and compare single values or raw pixel
 * bytes. Anonymize() works on the whole dataset, RemovePixelSecrets() on the pixel data alone, and
 * the latter returns whether it changed something. Where neither can be sure of the result, the
 * tests expect an exception.
 */
#include "routing/anonymous/Anonymizer.h"
#include "data/items/ImageFacts.h"
#include "export/DrawnPlanes.h"
#include "foundation/dicom/DicomObject.h"
#include "platform/Exception.h"
#include "routing/anonymous/PictureNotes.h"
#include "routing/anonymous/PixelSecrets.h"
#include "support/TestFiles.h"
#include "support/TestHeader.h"

#include <QBuffer>

#include <gtest/gtest.h>

namespace {

// Prints where the object still names the patient, and its UIDs.
constexpr char kSearch[] = R"(
import sys, pydicom
data = pydicom.dcmread(sys.argv[1])
def walk(items, path):
    for element in items:
        place = path + str(element.tag)
        if element.VR == 'SQ':
            for item in element.value:
                walk(item, place)
        elif path or element.tag != 0x7FE00010:
            value = str(element.value)
            if any(word in value for word in sys.argv[2:]):
                print(place, value)
            if element.tag.is_private:
                print(place, 'private')
walk(data.file_meta, '')
walk(data, '')
assert data.file_meta.MediaStorageSOPInstanceUID == data.SOPInstanceUID
data.pixel_array
)";

// Makes images that name Erika in their pixel data, where no attribute tells it.
constexpr char kHide[] = R"(
import io, sys, numpy, pydicom
from PIL import Image
from pydicom.encaps import encapsulate
from pydicom.pixel_data_handlers.rle_handler import rle_encode_frame
from pydicom.uid import ExplicitVRLittleEndian, JPEGBaseline8Bit, JPEG2000Lossless, MPEG4HP41, RLELossless
folder = sys.argv[1] + '/'
data = pydicom.dcmread(sys.argv[2])
y, x = numpy.mgrid[0:40, 0:60]
picture = Image.fromarray((x * 3 + y).astype('uint8'))
exif = Image.Exif()
exif[0x013B] = 'Erika' # the artist
def jpeg(**more):
    stream = io.BytesIO()
    picture.save(stream, 'JPEG', **more)
    return stream.getvalue()
photo = jpeg(exif=exif, comment=b'owner Erika')
pair = jpeg() + jpeg(exif=exif) # as cameras append a second picture
scans = jpeg(progressive=True)
at = scans.rindex(b'\xff\xda')
scans = scans[:at] + b'\xff\xfe\x00\x08Erika ' + scans[at:]
wavelets = io.BytesIO()
picture.save(wavelets, 'JPEG2000', no_jp2=True)
stream = wavelets.getvalue()
at = stream.index(b'\xff\x52') # a comment before the coding style
comment = b'\xff\x64\x00\x0a\x00\x01Erika '
tile = stream.index(b'\xff\x90') # its header has 12 bytes, among them its length
length = int.from_bytes(stream[tile + 6:tile + 10], 'big')
tiles = stream[:tile + 6] + (length + len(comment) if length else 0).to_bytes(4, 'big') + stream[tile + 10:tile + 12]
tiles += comment + stream[tile + 12:] + b'Erika '
stream = stream[:at] + comment + stream[at:]
def save(name, pixels, syntax, bits):
    data.Rows, data.Columns, data.BitsAllocated, data.BitsStored, data.HighBit = 40, 60, bits, bits, bits - 1
    data.PixelRepresentation = 0
    data.file_meta.TransferSyntaxUID = syntax
    data.PixelData = encapsulate([pixels] * 2) if syntax.is_compressed else pixels
    data.NumberOfFrames = 2 if syntax.is_compressed else 1
    data['PixelData'].VR = 'OB' if syntax.is_compressed else 'OW'
    data['PixelData'].is_undefined_length = syntax.is_compressed
    data.save_as(folder + name)
for name, frame in {'photo': photo, 'pair': pair, 'scans': scans}.items():
    save(name + '.dcm', frame, JPEGBaseline8Bit, 8)
file = io.BytesIO()
picture.save(file, 'JPEG2000', no_jp2=False)
file = file.getvalue()
at = file.index(b'jp2c') - 4 # a box before the picture
file = file[:at] + b'\0\0\0\x0exml Erika ' + file[at:]
for name, frame in {'wavelets': stream, 'tiles': tiles, 'file': file}.items():
    save(name + '.dcm', frame, JPEG2000Lossless, 8)
letters = Image.new('L', (60, 40)) # in the four bits above the grey values
letters.paste(1, (5, 5, 30, 20))
save('overlay.dcm', ((x * 60 + y) | numpy.array(letters).astype('uint16') << 13).astype('uint16').tobytes(),
    pydicom.uid.ExplicitVRLittleEndian, 16)
overlay = pydicom.dcmread(folder + 'overlay.dcm')
overlay.BitsStored, overlay.HighBit = 12, 11
overlay.save_as(folder + 'overlay.dcm')
grey = numpy.array(picture)
save('behind.dcm', grey.tobytes() + b'Erika ', ExplicitVRLittleEndian, 8)
save('runs.dcm', rle_encode_frame(grey) + b'Erika ', RLELossless, 8)
save('runbits.dcm', rle_encode_frame(overlay.pixel_array), RLELossless, 16)
runs = pydicom.dcmread(folder + 'runbits.dcm')
runs.BitsStored, runs.HighBit = 12, 11
runs.save_as(folder + 'runbits.dcm')
save('video.dcm', b'\0\0\0\x18ftypisom\0\0\0\0isommp42\0\0\0\x16udta\0\0\0\x0e\xa9namErika ', MPEG4HP41, 8)
at = jpeg().index(b'\xff\xdb') # between two segments
save('stray.dcm', jpeg()[:at] + b'Erika ' + jpeg()[at:], JPEGBaseline8Bit, 8)
at = file.index(b'jp2c') - 4 # a box that tells its length in 64 bits
save('long.dcm', file[:at] + b'\0\0\0\1jp2c' + (len(file) - at + 8).to_bytes(8, 'big') + file[at + 8:],
    JPEG2000Lossless, 8)
at = file.index(b'jp2h') # holds further boxes
save('inner.dcm', file[:at - 1] + bytes([file[at - 1] + 14]) + b'jp2h\0\0\0\x0exml Erika ' + file[at + 4:],
    JPEG2000Lossless, 8)
at = stream.index(b'\xff\x52') # decoders skip what they don't know
save('unknown.dcm', stream[:at] + b'\xff\x65\0\x08Erika ' + stream[at:], JPEG2000Lossless, 8)
plain = jpeg() # its first segment has room for a small picture, of one by two pixels here
save('small.dcm', plain[:4] + b'\0\x16' + plain[6:18] + b'\1\2Erika ' + plain[20:], JPEGBaseline8Bit, 8)
save('colours.dcm', plain[:20] + b'\xff\xee\0\x14Adobe\0\x64\0\0\0\0\0Erika ' + plain[20:], JPEGBaseline8Bit, 8)
save('height.dcm', plain[:-2] + b'\xff\xdc\0\x0a\0\x28Erika ' + plain[-2:], JPEGBaseline8Bit, 8)
data.ExtendedOffsetTable = b'Erika   '
save('table.dcm', plain, JPEGBaseline8Bit, 8)
del data.ExtendedOffsetTable
table = pydicom.dcmread(folder + 'table.dcm') # of the frames, in both forms
table.PixelData = table.PixelData[:4] + b'\x0c\0\0\0' + table.PixelData[8:12] + b'  Erika ' + table.PixelData[16:]
table.save_as(folder + 'table.dcm')
data.PhotometricInterpretation, data.SamplesPerPixel, data.PlanarConfiguration = 'YBR_FULL_422', 3, 0
pairs = numpy.dstack([grey[:, ::2], grey[:, 1::2], grey[:, ::2] // 2, grey[:, ::2] // 3])
save('pairs.dcm', pairs.tobytes() + b'Erika ', ExplicitVRLittleEndian, 8)
)";

// Of the files in both folders, prints those in the second one that hide something. They must have the
// pictures of the first.
constexpr char kCompare[] = R"(
import os, sys, numpy, pydicom
for name in sorted(os.listdir(sys.argv[2])):
    before, after = pydicom.dcmread(os.path.join(sys.argv[1], name)), pydicom.dcmread(os.path.join(sys.argv[2], name))
    mask = (1 << before.BitsStored) - 1
    assert (before.pixel_array & mask == after.pixel_array & mask).all(), name
    hides = b'Erika' in open(after.filename, 'rb').read() or (after.pixel_array & ~mask).any()
    if hides: print(name)
)";

// Prints which errors of the first file the second one has not.
constexpr char kFindNewErrors[] = R"(
import collections, re, subprocess, sys
def errors(path):
    told = subprocess.run(['dciodvfy', path], capture_output=True, text=True, errors='replace').stderr
    return collections.Counter(re.sub('<[0-9.]+>', '', line) for line in told.splitlines() if line.startswith('Error'))
print('\n'.join((errors(sys.argv[2]) - errors(sys.argv[1])).elements()), end='')
)";

// Of many modules, most of them free text.
constexpr DicomTag kFieldsOfTheSite[] = {tag::StationAETitle, tag::RetrieveAETitle,
    tag::ClinicalTrialSiteName, tag::ClinicalTrialSubjectID, tag::CameraOwnerName,
    tag::SecondaryCaptureDeviceID, tag::ReasonForVisit, tag::RouteOfAdmissions, tag::ScheduledProcedureStepID,
    tag::SegmentDescription, tag::ContentDescription, tag::LabelText, tag::RTPlanLabel,
    tag::TreatmentMachineName, tag::StructureSetDescription, tag::EntityName};

}

// Plants the patient's name, ID, birth date and some words of the site in as many kinds of places
// as possible. The script then prints each place where one of them is left, so an empty output is
// the proof.
TEST(Anonymizer, NothingNamesThePatient)
{
    const QTemporaryDir folder;
    const QString source = folder.filePath("source.dcm");
    const QString target = folder.filePath("anonymous.dcm");
    TDicomObject image;
    image.LoadFromFile(PydicomFile("CT_small.dcm"));
    TDataset& data = image.Data();
    data.SetString(tag::PatientName, "Mustermann^Erika");
    data.SetString(tag::PatientID, "PID-4711");
    data.SetString(tag::PatientBirthDate, "19640812");
    data.SetString(tag::SeriesDescription, "Thorax Mustermann");
    data.SetString(tag::BodyPartExamined, "MUSTERMANN"); // a field that stays
    // A private attribute. The script reports these whatever their value, so they have to be gone
    // altogether.
    data.Put(TElement::CreateFromString(0x00091010, "Mustermann", VR::LO));
    TDataset& nested = data.MakeSequence(tag::ReferencedImageSequence).Add();
    nested.SetString(tag::PatientName, "Mustermann^Erika");
    // The item refers to the image itself. Its UID has to be replaced by the same new one, or the
    // reference would lead nowhere.
    nested.SetString(tag::ReferencedSOPInstanceUID, data.GetString(tag::SOPInstanceUID));
    // The script leaves out pixel data at the top level only, so this value is searched like a
    // text.
    nested.Put(TElement::CreateFromData(tag::PixelData, "Erika ", VR::OW)); // a small picture
    nested.SetString(tag::ImagingServiceRequestComments, "for PID-4711, born 19640812");
    for (const DicomTag tag : kFieldsOfTheSite)
        data.Put(TElement::CreateFromString(tag, "Ward Seven"));
    data.Put(TElement::CreateFromString(0x00189FFE, "Ward Seven", VR::LO)); // no standard knows it
    image.SaveToFile(source);
    const QString instance = data.GetString(tag::SOPInstanceUID);

    // Loaded from the file and not taken from the image above, which has to keep its original
    // values for the comparisons below.
    TDicomObject copy;
    copy.LoadFromFile(source);
    Anonymize(copy.Data(), "key");
    copy.SaveToFile(target);
    // The search minds the case, hence the name in two spellings. "ustermann" also finds it
    // whatever its first letter is. The original instance UID is searched too, and the script ends
    // with checks that the file's meta header names the same instance as the dataset and that the
    // pixels can be decoded.
    EXPECT_EQ(RunPython(kSearch,
                  {target, "ustermann", "MUSTERMANN", "Erika", "4711", "19640812", "Seven", instance}),
        "");

    // References still lead to the image, and the images of a job to each other.
    const TDataset& anonymous = copy.Data();
    EXPECT_EQ(anonymous.GetSequence(tag::ReferencedImageSequence)
                  ->GetItem(0)
                  .GetString(tag::ReferencedSOPInstanceUID),
        anonymous.GetString(tag::SOPInstanceUID));
    TDicomObject again;
    again.LoadFromFile(source);
    Anonymize(again.Data(), "key");
    EXPECT_EQ(again.Data().GetString(tag::SeriesInstanceUID), anonymous.GetString(tag::SeriesInstanceUID));
    EXPECT_EQ(again.Data().GetString(tag::PatientID), anonymous.GetString(tag::PatientID));
    // This UID tells the kind of the object and not which one it is, so it has to stay.
    EXPECT_EQ(again.Data().GetString(tag::SOPClassUID), data.GetString(tag::SOPClassUID));

    // Workstations that forward it to each other know it again.
    Anonymize(again.Data(), "another key");
    // With another key an original would get other values. That these are the same shows that data
    // which are anonymous already keep theirs.
    EXPECT_EQ(again.Data().GetString(tag::SOPInstanceUID), anonymous.GetString(tag::SOPInstanceUID));
    EXPECT_EQ(again.Data().GetString(tag::PatientID), anonymous.GetString(tag::PatientID));
}

// Each file has the patient's name in another corner of its pixel data: in comments and metadata
// of the compressed picture, between its segments, behind its end or in unused bits. The name has
// to go while the picture stays as it was, value by value.
TEST(Anonymizer, NothingIsHiddenInThePixels)
{
    const QTemporaryDir videos;
    const QTemporaryDir sources;
    const QTemporaryDir targets;
    RunPython(kHide, {sources.path(), PydicomFile("CT_small.dcm")});
    // The video is kept apart, as it is refused and not cleaned, and the comparison decodes each
    // file of the folder.
    ASSERT_TRUE(QFile::rename(sources.filePath("video.dcm"), videos.filePath("video.dcm")));
    const QStringList names = QDir(sources.path()).entryList(QDir::Files, QDir::Name);
    // Compares the folder with itself. As the script prints the files that hide something, all
    // names have to come out. Without this, a file that hides nothing would pass the real check
    // below unnoticed.
    EXPECT_EQ(RunPython(kCompare, {sources.path(), sources.path()}), names.join('\n') + '\n');
    for (const QString& name : names) {
        TDicomObject image;
        image.LoadFromFile(sources.filePath(name));
        Anonymize(image.Data(), "key");
        image.SaveToFile(targets.filePath(name));
    }
    EXPECT_EQ(RunPython(kCompare, {sources.path(), targets.path()}).toStdString(), "");

    TDicomObject photo; // some devices write it in place of the pixels
    photo.LoadFromFile(sources.filePath("photo.dcm"));
    // Puts the bare JPEG stream in as one value, without the items that frames are wrapped in.
    photo.Data().Put(TElement::CreateFromData(tag::PixelData, photo.ReadFrameBytes(0), VR::OB));
    EXPECT_TRUE(RemovePixelSecrets(photo.Data()));
    EXPECT_FALSE(photo.Data().Find(tag::PixelData)->GetRawData().contains("Erika"));

    // A frame that shows nothing is no reason to keep back the others.
    const auto item = [](QByteArray bytes) {
        // The length of an item has to be even, so an odd one gets a zero at its end.
        bytes += QByteArray(bytes.size() % 2, '\0');
        // The tag of an item, then its length in four bytes, lowest first. Only the lower two are
        // filled in, so this works for less than 65536 bytes.
        return QByteArray::fromHex("feff00e0") + char(bytes.size()) + char(bytes.size() >> 8)
            + QByteArray(2, '\0') + bytes;
    };
    TDicomObject loop;
    loop.LoadFromFile(sources.filePath("photo.dcm"));
    const QByteArray frame = loop.ReadFrameBytes(0);
    // Everything before the start of the scan: the headers with the name, but no picture.
    const QByteArray cutOff = frame.first(frame.indexOf("\xFF\xDA"));
    ASSERT_TRUE(cutOff.contains("Erika"));
    TElement& frames = *loop.Data().Find(tag::PixelData);
    loop.Data().SetInt(tag::NumberOfFrames, 4);
    // The first, empty item is the offset table. The four frames are a whole one, one without a
    // scan, one with a fill byte ahead of its first marker, and one of two zeros.
    frames.SetRawData(
        item({}) + item(frame) + item(cutOff) + item("\xFF" + frame) + item(QByteArray(2, '\0')));
    EXPECT_TRUE(RemovePixelSecrets(loop.Data()));
    EXPECT_FALSE(frames.GetRawData().contains("Erika"));
    const QByteArray pixels = frame.sliced(cutOff.size());
    // The scans of the whole frame and of the one with the fill byte have to survive unchanged.
    // The other two have none.
    EXPECT_EQ(frames.GetRawData().count(pixels), 2);
    loop.Data().SetInt(tag::NumberOfFrames, 1);
    // Now the only frame shows nothing. There is no picture left to keep, so this is an error and
    // not a cleaned image.
    frames.SetRawData(item({}) + item(cutOff));
    EXPECT_THROW(RemovePixelSecrets(loop.Data()), EDamagedFrame);

    TDicomObject video; // may have a title, and whatever is heard
    video.LoadFromFile(videos.filePath("video.dcm"));
    video.Data().SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.77.1.1.1");
    // Another exception than for pictures that somebody could look through.
    EXPECT_THROW(Anonymize(video.Data(), "key"), ENeverAnonymous);
}

// Devices fill the bits above a value below zero with its sign, or leave them empty.
TEST(Anonymizer, PixelsStayHoweverTheyAreStored)
{
    // Writes each value as 16 bits, lower byte first. With 12 bits stored, -5 becomes FB FF with
    // its sign above the value, while 0xFFB becomes FB 0F, the same value with empty bits above.
    const auto words = [](std::initializer_list<int> values) {
        QByteArray bytes;
        for (const int value : values)
            bytes += QByteArray(1, char(value)) + char(value >> 8);
        return bytes;
    };
    // Upper bits that are all sign or all empty are left alone, and so is a mix of both. Other
    // bits are letters and go. In "letters above one sign" only the top bit is unused: 0x7FFB
    // lacks the sign that its neighbours have and becomes -5, and 0x8005 has one that its value
    // doesn't call for and becomes 5.
    const struct
    {
        const char* name;
        const char* kind;
        int samples;
        int allocated;
        int stored;
        bool isSigned;
        int frames;
        // The length may differ from what the header suggests. For six pixels, YBR_FULL_422 takes
        // 12 bytes if pairs share their colours and 18 if each pixel has its own. Frames of 6
        // bytes may be filled up to 8, and six single bits take one byte per frame.
        QByteArray pixels; // three by two
        // Has to follow the pixels, which it is copied from if a case names no other result. Such
        // a case has to stay as it is.
        QByteArray clean = pixels;
    } cases[] = {
        {"signs", "MONOCHROME2", 1, 16, 12, true, 1, words({-5, 5, -2048, 0, -1, 7})},
        {"no signs", "MONOCHROME2", 1, 16, 12, true, 1, words({0xFFB, 5, 0x800, 0, 0xFFF, 7})},
        {"signs of bytes", "MONOCHROME2", 1, 16, 8, true, 1, words({-5, 5, -128, 0, -1, 7})},
        {"no signs of bytes", "MONOCHROME2", 1, 16, 8, true, 1, words({0xFB, 5, 0x80, 0, 0xFF, 7})},
        {"letters above signs", "MONOCHROME2", 1, 16, 8, true, 1, words({-5, 0x4005, -128, 0x4000, -1, 7}),
            words({-5, 5, -128, 0, -1, 7})},
        {"letters above one sign", "MONOCHROME2", 1, 16, 15, true, 1,
            words({-5, -7, 0x7FFB, 0x8005 - 0x10000, -1, 7}), words({-5, -7, -5, 5, -1, 7})},
        {"letters above long values", "MONOCHROME2", 1, 32, 16, false, 1,
            words({5, 0, 6, 0x100, 7, 0, 8, 0, 9, 0, 10, 0}), words({5, 0, 6, 0, 7, 0, 8, 0, 9, 0, 10, 0})},
        {"signs and no signs", "MONOCHROME2", 1, 16, 12, true, 1, words({-5, 5, 0x800, 0, 0xFFF, 7})},
        {"one byte each", "MONOCHROME2", 1, 16, 8, false, 1, "abcdef"},
        {"frames at multiples of four bytes", "MONOCHROME2", 1, 8, 8, false, 2, {"abcdef\0\0ghijkl\0\0", 16}},
        {"colours of pairs", "YBR_FULL_422", 3, 8, 8, false, 1, "abcdefghijkl"},
        {"colours of pixels", "YBR_FULL_422", 3, 8, 8, false, 1, "abcdefghijklmnopqr"},
        {"bits", "MONOCHROME2", 1, 1, 1, false, 2, "ab"},
    };
    for (const auto& c : cases) {
        TDicomObject image;
        TDataset& data = image.Data();
        data.SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.2");
        data.SetString(tag::SOPInstanceUID, "1.2.3");
        data.SetString(tag::PhotometricInterpretation, c.kind);
        data.SetInt(tag::SamplesPerPixel, c.samples);
        data.SetInt(tag::NumberOfFrames, c.frames);
        data.SetInt(tag::Rows, 2);
        data.SetInt(tag::Columns, 3);
        data.SetInt(tag::BitsAllocated, c.allocated);
        data.SetInt(tag::BitsStored, c.stored);
        data.SetInt(tag::HighBit, c.stored - 1);
        data.SetInt(tag::PixelRepresentation, c.isSigned);
        QBuffer file;
        file.open(QIODevice::ReadWrite);
        // Saved before the pixel data are put in, so that the stream ends where the compressed
        // ones are appended below.
        image.SaveToStreamAs(file, syntax::ExplicitLittleEndian);

        data.Put(TElement::CreateFromData(tag::PixelData, c.pixels, c.allocated > 8 ? VR::OW : VR::OB));
        // The result tells whether something was removed, so it has to be false for pixels that
        // were clean already.
        EXPECT_EQ(RemovePixelSecrets(data), c.pixels != c.clean) << c.name;
        EXPECT_EQ(data.Find(tag::PixelData)->GetRawData().toHex(), c.clean.toHex()) << c.name;
        // The run lengths below are laid out for six values of 16 bits in one sample.
        if (c.samples > 1 || c.allocated != 16 || c.pixels.size() != 12)
            continue;

        // The same in run lengths: the upper bytes of all pixels, then the lower ones.
        const auto runs = [](const QByteArray& pixels) {
            // An empty offset table, then an item of 0x50 = 80 bytes. It starts with a header of
            // 64 bytes: the number of segments, which is 2, their offsets 64 and 72, and 52 zeros
            // for the unused rest. The two segments of 8 bytes follow.
            QByteArray value = QByteArray::fromHex("feff00e000000000feff00e050000000020000004000000048000000")
                + QByteArray(52, 0);
            // Place 1 is the upper byte of a value, as the lower one comes first in memory.
            for (const int place : {1, 0}) {
                // A count of 5 announces 6 bytes that are copied as they are. With the count that
                // makes 7, so a zero fills each segment up to an even 8.
                value += 5;
                for (int i = place; i < 12; i += 2)
                    value += pixels[i];
                value += '\0';
            }
            return value;
        };
        // The tag of the pixel data, the type OB and an undefined length. The bytes behind the
        // runs are the delimiter that such a length needs.
        file.write(QByteArray::fromHex("e07f10004f420000ffffffff") + runs(c.pixels)
            + QByteArray::fromHex("feffdde000000000"));
        file.seek(0);
        image.LoadFromStream(file);
        // The header was written for an uncompressed syntax, so the undefined length has to be
        // enough to tell that these are frames.
        ASSERT_TRUE(image.IsEncapsulated()) << c.name;
        EXPECT_EQ(RemovePixelSecrets(image.Data()), c.pixels != c.clean) << c.name;
        // Compared byte by byte, so the cleaned values have to be packed into the same runs as
        // before.
        EXPECT_EQ(image.Data().Find(tag::PixelData)->GetRawData().toHex(), runs(c.clean).toHex()) << c.name;
    }
}

// Letters above the values go. Values that need more bits than their header tells are no letters.
TEST(Anonymizer, PicturesStayWhoseValuesExceedTheirHeader)
{
    constexpr int kSize = 64;
    // From 900 to less than 1364, which needs 11 bits. A header that tells 10 allows 1023 at most.
    const auto grey = [](int x, int y) { return 900 + 4 * x + 3 * y + x * y % 23; };
    // A disc with a radius of 30 in the middle, as scanners with a round field give. Outside of it
    // lies the padding.
    const auto isInside = [](int x, int y) { return (x - 32) * (x - 32) + (y - 32) * (y - 32) < 900; };
    // Upright bars, three pixels wide with gaps of three, stand for letters. They all lie within
    // the disc: the farthest has 17² + 11² = 410, less than 900.
    const auto isLetter = [](int x, int y) { return y > 20 && y < 40 && x > 20 && x < 50 && x % 6 < 3; };
    enum Outcome
    {
        Stays,
        Clean,
        Refused
    };
    // What decides is the pattern of the bits that the header doesn't account for. Values that go
    // on smoothly beyond the limit stay, as does one padding value around the picture. Bits set
    // apart above the grey values are letters and are cut off. Where bright spots could be either,
    // or letters replaced the values, the picture is refused. Cutting 0x8000 to 12 bits would
    // leave 0, and the letters would still be readable in black.
    const struct
    {
        const char* name;
        int stored;
        bool isSigned;
        std::pair<int, int> padding; // none for 0
        std::function<int(int, int)> value;
        Outcome outcome;
    } cases[] = {
        {"more bits", 10, false, {}, grey, Stays},
        {"letters", 12, false, {}, [&](int x, int y) { return grey(x, y) | isLetter(x, y) << 12; }, Clean},
        {"letters over black", 12, false, {}, [&](int x, int y) { return isLetter(x, y) << 12; }, Clean},
        {"letters above more bits", 10, false, {},
            [&](int x, int y) { return grey(x, y) | isLetter(x, y) << 14; }, Clean},
        {"unnamed padding", 12, false, {}, [&](int x, int y) { return isInside(x, y) ? grey(x, y) : 63536; },
            Stays},
        {"unnamed padding below zero", 12, true, {},
            [&](int x, int y) { return isInside(x, y) ? grey(x, y) - 1900 : -3024; }, Stays},
        {"a range of padding", 12, false, {63536, 63540},
            [&](int x, int y) { return isInside(x, y) ? grey(x, y) : 63536 + x % 5; }, Stays},
        {"letters within padding", 12, false, {},
            [&](int x, int y) { return isInside(x, y) ? grey(x, y) | isLetter(x, y) << 13 : 63536; }, Clean},
        {"bright parts of one value", 10, false, {},
            [&](int x, int y) { return isLetter(x, y) ? 2047 : 990 + x * y % 23; }, Refused},
        {"letters in place of values", 12, false, {},
            [&](int x, int y) { return isLetter(x, y) ? 0x8000 : grey(x, y) + 800; }, Refused},
    };
    for (const auto& c : cases) {
        QByteArray pixels;
        QByteArray clean;
        for (int i = 0; i < kSize * kSize; ++i) {
            const int x = i % kSize;
            const int y = i / kSize;
            const int value = c.value(x, y);
            // Only the four top bits of the letters are expected to go. In "letters above more
            // bits" the eleventh bit of the grey values therefore has to stay, although the header
            // tells 10.
            const int letters = c.outcome == Clean && isLetter(x, y) && isInside(x, y) ? 0xF000 : 0;
            pixels += QByteArray(1, char(value)) + char(value >> 8);
            clean += QByteArray(1, char(value)) + char((value & ~letters) >> 8);
        }
        TDataset data;
        for (const auto& [tag, number] : {std::pair(tag::Rows, kSize), {tag::Columns, kSize},
                 {tag::SamplesPerPixel, 1}, {tag::BitsAllocated, 16}, {tag::BitsStored, c.stored},
                 {tag::HighBit, c.stored - 1}, {tag::PixelRepresentation, int(c.isSigned)}})
            data.SetInt(tag, number);
        if (c.padding.first != 0) {
            data.SetInt(tag::PixelPaddingValue, c.padding.first);
            data.SetInt(tag::PixelPaddingRangeLimit, c.padding.second);
        }
        data.Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
        // The pixels aren't compared after a refusal, as only the exception counts.
        if (c.outcome == Refused) {
            EXPECT_THROW(RemovePixelSecrets(data), EAbort) << c.name;
            continue;
        }
        EXPECT_EQ(RemovePixelSecrets(data), c.outcome == Clean) << c.name;
        EXPECT_TRUE(data.Find(tag::PixelData)->GetRawData() == clean) << c.name;
    }
}

// Two overlays are put in and differ in their label only. The one with the label of measurements
// stays with its size and its bits, the other goes. A description is free text and goes even from
// the one that stays.
TEST(Anonymizer, MeasurementsStayOtherOverlaysGo)
{
    TDataset data;
    data.SetString(tag::PatientName, "Doe");
    QImage drawing(16, 8, QImage::Format_Grayscale8);
    drawing.fill(Qt::white);
    ASSERT_TRUE(PutOverlay(data, drawing)); // of another program, or with a typed text
    // Lands in the next group, 0x6002, as the first overlay has taken 0x6000. The tags below rely
    // on this.
    ASSERT_TRUE(PutOverlay(data, drawing, kMeasurementsLabel));
    data.SetString(0x60020022, "of Jane"); // a description, which we don't write
    Anonymize(data, "key");
    EXPECT_FALSE(data.Find(tag::OverlayData));
    EXPECT_EQ(data.GetInt(0x60020010), 8);
    EXPECT_TRUE(data.Find(0x60023000));
    EXPECT_FALSE(data.Find(0x60020022));
}

// The patient bears a word of the standard.
TEST(Anonymizer, RequiredValuesStay)
{
    // The same word may be a fixed term in one attribute and a name in another: "AXIAL" stays in
    // the image type, but a model called "Axial 3000" is replaced. Labels are free text, so the
    // name is found there despite underscores, digits or a missing space. Short names count as
    // whole words only: "Li" doesn't make "Liver" a mention.
    const struct
    {
        const char* patient;
        DicomTag tag;
        const char* value;
        // Empty where the attribute loses its value and gets no substitute.
        const char* anonymous;
    } cases[] = {
        {"Axial^Primary", tag::ImageType, "ORIGINAL\\PRIMARY\\AXIAL", "ORIGINAL\\PRIMARY\\AXIAL"},
        {"Lin^Wei", tag::PixelIntensityRelationship, "LIN", "LIN"},
        {"Axial^Primary", tag::ManufacturerModelName, "Axial 3000", "ANONYMOUS"},
        {"Doe^Jane", tag::BodyPartExamined, "DOE", ""},
        {"Doe^Jane", tag::ContentLabel, "JANE", "ANONYMOUS"},
        {"Doe^Jane", tag::ContentLabel, "JANE_DOE", "ANONYMOUS"},
        {"Doe^Jane", tag::SegmentLabel, "JANE_DOE", "ANONYMOUS"},
        {"Doe^Jane", tag::SegmentLabel, "Jane2024", "ANONYMOUS"},
        {"Doe^Jane", tag::SegmentLabel, "JaneDoe", "ANONYMOUS"},
        {"Wu^Li", tag::SegmentLabel, "Wu Li", "ANONYMOUS"},
        {"Wu^Li", tag::SegmentLabel, "Liver", "Liver"},
        {"Wu^Li^^Mr", tag::SegmentLabel, "MR brain", "MR brain"},
    };
    for (const auto& [patient, tag, value, anonymous] : cases) {
        TDataset data;
        data.SetString(tag::PatientName, patient);
        data.SetString(tag, value);
        Anonymize(data, "key");
        EXPECT_EQ(data.GetString(tag), anonymous) << value;
    }
}

// Names and numbers of the patient, as people and devices write them into labels.
TEST(Anonymizer, TextsNameThePatientInNoSpelling)
{
    // The source is the attribute that tells the name or number, and each text is tried as a label
    // beside it. Accents may be dropped or spelled out, so "Müller" is also "Muller" and
    // "MUELLER", but a part such as "Muell" is no mention. Numbers are compared without their
    // separators: "12-34567" is found in "1234567", but not within the longer "1123456789". A
    // birth date is found with day and month in either order and with a short year, but not by its
    // year alone.
    const struct
    {
        DicomTag source;
        const char* value;
        std::vector<const char*> mentions;
        std::vector<const char*> others;
    } cases[] = {
        {tag::PatientName, "Müller^Jörg",
            {"Müller", "MUELLER_JOERG", "Muller Jorg", "Mu\u0308ller", "Knie Jörg"}, {"Muell", "Mull"}},
        {tag::PatientName, "Mueller^Joerg", {"Müller", "JÖRG2"}, {}},
        {tag::PatientName, "Meier-Schmidt^Anna", {"MEIER_LEBER", "Meier Schmidt", "MeierSchmidt"}, {}},
        {tag::PatientName, "García López^José", {"GARCIA_JOSE", "Lopez"}, {"Joseph"}},
        {tag::PatientName, "O'Brien^Sean", {"OBRIEN", "O’Brien", "O Brien"}, {}},
        {tag::PatientName, "OBrien^Sean", {"O'Brien"}, {}},
        {tag::PatientName, "Weiß^Eva", {"Weiss", "WEISS_EVA"}, {"white"}},
        {tag::PatientName, "Łukasz^Sørensen", {"Lukasz", "SORENSEN", "Soerensen"}, {}},
        {tag::PatientName, "Wang^Xiaodong=王^小东", {"王小东"}, {}},
        {tag::PatientName, "Yamada^Tarou=山田^太郎=やまだ^たろう", {"山田太郎", "やまだ"}, {}},
        {tag::PatientName, "Hong^Gildong=洪^吉洞=홍^길동", {"홍길동"}, {}},
        {tag::PatientName, "Παπάς^Νίκος", {"ΠΑΠΑΣ"}, {}},
        {tag::PatientName, "Han^Dong", {"Han"}, {"Hand", "HAND"}}, // a name with an initial may be any word
        {tag::PatientName, "Doe^Jane 12.03.1961", {"DOE", "12 03 1961"}, {"Slice 12"}},
        {tag::PatientName, "PANCREAS_CT_0001", {"Pancreas-CT 0001"}, {"Pancreas", "CT"}}, // of a trial
        {tag::PatientBirthName, "Schulze", {"SCHULZE_KNIE"}, {}},
        {tag::OtherPatientNames, "Roe^Jane\\Smith^Jane", {"Roe", "Smith"}, {}},
        {tag::ResponsiblePerson, "Schulze^Tom", {"Schulze"}, {}},
        {tag::PatientID, "12-34567", {"12-34567", "1234567", "ID12-34567", "12 34567 left"},
            {"34567", "1123456789"}},
        {tag::PatientID, "1234567", {"12-34567"}, {}},
        {tag::PatientID, "12-3", {"12-3", "123"}, {"1.2.3", "T123"}},
        {tag::OtherPatientIDs, "4711-A\\815-B", {"4711A", "815-b"}, {"815"}},
        {tag::AccessionNumber, "A2024/117", {"A2024117"}, {"2024"}},
        {tag::PatientBirthDate, "19610312",
            {"19610312", "12.03.1961", "1961-03-12", "born 12. 3. 1961", "03/12/1961", "12.03.61"},
            {"1961", "12.03"}},
    };
    // Makes a new dataset for each text, so that no mention can affect the next one.
    const auto copyOf = [](const auto& c, const char* text) {
        TDataset data;
        data.SetString(c.source, c.value);
        data.SetString(tag::SegmentLabel, text);
        Anonymize(data, "key");
        return data.GetString(tag::SegmentLabel);
    };
    for (const auto& c : cases) {
        // The whole label is replaced, not just the name in it: nothing of "Knie Jörg" is left.
        for (const char* text : c.mentions)
            EXPECT_EQ(copyOf(c, text), "ANONYMOUS") << text << " of " << c.value;
        // The counterpart: labels that only resemble the patient's data have to come through
        // unchanged, or useful texts would be lost.
        for (const char* text : c.others)
            EXPECT_EQ(copyOf(c, text), text) << "for " << c.value;
    }

    // Further IDs may also come in a sequence, one level down, and have to be found there for a
    // label at the top.
    TDataset data;
    data.MakeSequence(tag::OtherPatientIDsSequence).Add().SetString(tag::PatientID, "12-34567");
    data.SetString(tag::SegmentLabel, "1234567");
    Anonymize(data, "key");
    EXPECT_EQ(data.GetString(tag::SegmentLabel), "ANONYMOUS");
}

TEST(Anonymizer, ImagesStayValid)
{
    const QTemporaryDir folder;
    const QString target = folder.filePath("anonymous.dcm");
    // Different kinds of objects and encodings: compressed and plain images, big endian, doses,
    // plans, structures and a waveform.
    for (const char* name : {"693_J2KI", "CT_small", "ExplVR_BigEnd", "JPEG2000", "MR_small",
             "SC_rgb_rle_2frame", "liver_1frame", "rtdose", "rtplan", "rtstruct", "waveform_ecg"}) {
        const QString source = PydicomFile(QLatin1String(name) + ".dcm");
        TDicomObject image;
        image.LoadFromFile(source);
        // The last argument tells that somebody has looked at the picture. Without it, kinds that
        // often have letters in them are refused.
        Anonymize(image.Data(), "key", true);
        image.SaveToFile(target);
        // Only errors that the source hasn't got are printed, so samples that aren't quite valid
        // themselves can be used. The script needs the program dciodvfy.
        EXPECT_EQ(RunPython(kFindNewErrors, {source, target}).toStdString(), "") << name;
    }
}

// Also those of a patient whose ID looks like a number or code of theirs.
TEST(Anonymizer, MammogramsKeepTheirPlaceAndWindow)
{
    // The patient's ID is the number in the code of the view and also the window width. Replacing
    // each match would lose the view and spoil the contrast.
    TDataset data;
    data.SetString(tag::PatientName, "Doe^Jane");
    data.SetString(tag::PatientID, "10226");
    data.SetString(tag::ImageLaterality, "R");
    data.SetString(tag::WindowWidth, "10226");
    TDataset& view = data.MakeSequence(tag::ViewCodeSequence).Add();
    view.SetString(tag::CodingSchemeDesignator, "SNM3");
    view.SetString(tag::CodeValue, "R-10226");
    // The view has to be recognised beforehand, or finding it the same afterwards would prove
    // nothing.
    ASSERT_EQ(GetMammoView(data, false), 4);
    Anonymize(data, "key");
    EXPECT_EQ(GetMammoView(data, false), 4);
    EXPECT_EQ(data.GetString(tag::WindowWidth), "10226");
}

// Covers what can't be cleaned by going through the attributes: letters in the picture, enclosed
// documents, speech and frames that can't be counted. The first cases pass true for a picture that
// was looked at, and are refused even so.
TEST(Anonymizer, RefusesWhatMayNameThePatientUnseen)
{
    // The first tag says that the picture has letters burned in, the second holds an enclosed
    // document.
    for (const auto& [tag, text] : {std::pair(0x00280301u, "YES"), std::pair(0x00420011u, "%PDF")}) {
        TDataset data;
        data.SetString(tag::PatientName, "Doe");
        data.Put(TElement::CreateFromData(tag, text));
        EXPECT_THROW(Anonymize(data, "key", true), EAbort) << text;
    }
    EXPECT_THROW(Anonymize(*MakeHeader({{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.9.4.1"}}), "key", true),
        ENeverAnonymous)
        << "speech";
    TDicomObject frames; // their number reads "1A"
    frames.LoadFromFile(PydicomFile("badVR.dcm"));
    EXPECT_THROW(Anonymize(frames.Data(), "key", true), EAbort);

    // Some kinds often have letters in their pictures: somebody has to look.
    const struct
    {
        const char* sopClass;
        const char* burnedIn;
        bool isRefused;
    } kinds[] = {
        {"1.2.840.10008.5.1.4.1.1.3", "", true}, {"1.2.840.10008.5.1.4.1.1.6.1", "", true},
        {"1.2.840.10008.5.1.4.1.1.6.1", "NO", false}, {"1.2.840.10008.5.1.4.1.1.7", "", true},
        {"1.2.840.10008.5.1.4.1.1.77.1.4", "", true}, {"1.2.840.10008.5.1.4.1.1.77.1.5.1", "", true},
        {"1.2.840.10008.5.1.4.1.1.77.1.5.5", "", true}, // photos of eyes with a wide field
        {"1.2.840.10008.5.1.4.1.1.77.1.7", "", true},   // photos of the skin
        {"1.2.840.10008.5.1.4.1.1.77.1", "", true},     // photos of older cameras
        {"1.2.840.10008.5.1.4.1.1.2", "", false},
        {"1.2.840.10008.5.1.4.1.1.30", "", false},       // a map of values
        {"1.2.840.10008.5.1.4.1.1.66.1", "", false},     // a registration
        {"1.2.840.10008.5.1.4.1.1.66.4", "", false},     // a segmentation
        {"1.2.840.10008.5.1.4.1.1.77.1.5.4", "", false}, // slices of an eye
    };
    // Each kind is tried unchecked and checked. The refused ones have to pass once somebody has
    // looked, and the others in both rounds.
    for (const auto& kind : kinds)
        for (const bool isChecked : {false, true}) {
            const auto data = MakeHeader({{tag::SOPClassUID, kind.sopClass}, {tag::PatientName, "Doe"}});
            // Left out altogether if empty, as an attribute without a value would be another case.
            if (*kind.burnedIn)
                data->SetString(tag::BurnedInAnnotation, kind.burnedIn);
            if (kind.isRefused && !isChecked)
                EXPECT_THROW(Anonymize(*data, "key", isChecked), EAbort) << kind.sopClass;
            else
                EXPECT_NO_THROW(Anonymize(*data, "key", isChecked)) << kind.sopClass;
        }
    // The class alone is one for radiographs. It is the modality "OT" that gives the film away, so
    // both have to be looked at.
    const auto scan = MakeHeader(
        {{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.1"}, {tag::Modality, "OT"}, {tag::PatientName, "Doe"}});
    EXPECT_THROW(Anonymize(*scan, "key"), EAbort) << "a film that is stored like a radiograph";
    // Without a class the modality has to decide alone.
    EXPECT_TRUE(OftenHasLetters({}, "US")) << "of a row that is older than the column";
}
