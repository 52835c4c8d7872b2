/*
 * Converts DICOM files from one transfer syntax to another and checks pixels, header values and
 * error texts of the results. The fixture gives each test a folder of its own; most tests first
 * let a Python script fill it with kinds of files that the samples lack, then convert them, decode
 * source and result with DecodeFrames and compare. Lossless targets have to return equal pixels,
 * lossy ones pixels of nearly the same meaning after rescaling. Programs from outside, gdcmconv,
 * dciodvfy and pydicom, serve as a second opinion.
 */
#include "data/codecs/TransferSyntaxConverter.h"

#include "data/codecs/TestFrames.h"
#include "foundation/frames/FrameHeader.h"
#include "platform/Exception.h"
#include "support/TestFiles.h"

#include <gmock/gmock.h>

namespace {

// Files of kinds that the samples lack.
const char* const kMakeFiles = R"(
import sys, numpy as np, pydicom
from pydicom.encaps import encapsulate
folder = sys.argv[1] + '/'
random = np.random.default_rng(5)

def make(name, pixels, stored, signed=0, high=None, label='MONOCHROME2', frames=1, planar=None, **more):
    ds = pydicom.dcmread(pydicom.data.get_testdata_file('CT_small.dcm'))
    del ds.PixelPaddingValue, ds.RescaleSlope, ds.RescaleIntercept
    ds.Rows, ds.Columns = pixels.shape[-2:] if planar != 0 else pixels.shape[-3:-1]
    ds.SamplesPerPixel = 1 if planar is None else 3
    if planar is not None: ds.PlanarConfiguration = planar
    if frames > 1: ds.NumberOfFrames = frames
    ds.PhotometricInterpretation = label
    ds.BitsAllocated, ds.BitsStored, ds.HighBit = pixels.itemsize * 8, stored, stored - 1 if high is None else high
    ds.PixelRepresentation = signed
    data = pixels.tobytes()
    ds.PixelData = data + b'\0' * (len(data) % 2)
    ds['PixelData'].VR = 'OB' if pixels.itemsize == 1 else 'OW'
    for key, tag in ('smallest', 0x00280106), ('padding', 0x00280120):
        if key in more: ds.add_new(tag, 'SS', more.pop(key))
    for key, value in more.items(): setattr(ds, key, value)
    ds.save_as(folder + name)

make('odd_frames', random.integers(0, 256, (3, 33, 35), dtype=np.uint8), 8, frames=3)
make('planar_frames', random.integers(0, 256, (2, 3, 21, 17), dtype=np.uint8), 8, label='RGB', frames=2, planar=1)
make('ybr', random.integers(0, 256, (20, 30, 3), dtype=np.uint8), 8, label='YBR_FULL', planar=0)
make('overlay_in_pixels', random.integers(0, 65536, (40, 41), dtype=np.uint16), 12)
make('high_bits', random.integers(0, 4096, (40, 41), dtype=np.uint16) << 4, 12, high=15)
make('8_in_16', random.integers(0, 256, (40, 41), dtype=np.uint16), 8)
make('signed_12', (np.arange(4096, dtype=np.int16) - 2048).reshape(64, 64), 12, signed=1)
make('signed_8', random.integers(0, 256, (16, 18), dtype=np.uint8), 8, signed=1)
make('signed_16', np.linspace(-30000, 30000, 64 * 64).astype(np.int16).reshape(64, 64), 16, signed=1,
     RescaleSlope='-1', RescaleIntercept='-1', smallest=0)
make('narrow_16', np.stack([np.full((32, 32), 1000), np.arange(1024).reshape(32, 32) - 1001]).astype(np.int16), 16,
     signed=1, frames=2, RescaleSlope='0.5', RescaleIntercept='-524', padding=-2000)

def make_round(name, padding, lowest, highest, **more):
    y, x = np.mgrid[-32:32, -32:32]
    body = np.linspace(lowest, highest, 64 * 64).reshape(64, 64)
    make(name, np.where(x * x + y * y < 900, body, padding).astype(np.int16), padding=padding, **more)
make_round('padded_ct', -2000, -1000, 1200, stored=16, signed=1)
make_round('padded_at_0', 0, 1000, 4095, stored=16, signed=1)
make_round('padded_with_black', 4095, 0, 3000, stored=12, label='MONOCHROME1')
make_round('padded_beyond_its_bits', -3024, -1000, 1200, stored=12, signed=1)
)";

// Holds uncompressed syntaxes as well, since a change of byte order or of the header's form must
// not touch the pixel values either.
constexpr const char* kLosslessSyntaxes[] = {syntax::PrivateBzip, syntax::JpegLossless,
    syntax::JpegLosslessFirst, syntax::Jpeg2000Lossless, syntax::ExplicitBigEndian,
    syntax::ImplicitLittleEndian};

// Path only builds a name in the folder. A test that uses the script's files has to call MakeFiles
// first.
class TransferSyntaxConverter : public testing::Test
{
protected:
    QString Path(const QString& name) const { return m_folder.filePath(name); }
    QString Convert(const QString& source, const char* transferSyntax, int quality = 100)
    {
        // The counter gives each result a new name. A result can therefore be the source of the
        // next conversion, and earlier results stay readable.
        const QString target = Path(QString("converted%1.dcm").arg(++m_count));
        ConvertTransferSyntax(source, target, transferSyntax, quality);
        return target;
    }
    void MakeFiles() { RunPython(kMakeFiles, {m_folder.path()}); }

private:
    QTemporaryDir m_folder;
    int m_count = 0;
};

// What a judge of DICOM objects finds wrong with the converted file and not with its source.
QStringList NewErrors(const QString& converted, const QString& source)
{
    // The program may end with an error code here, because sources can have faults of their own.
    // Messages are compared as whole lines, so only what the conversion added remains; an empty
    // list is a pass.
    const QStringList known = RunProgram("dciodvfy", {source}, true).split('\n');
    QStringList errors = RunProgram("dciodvfy", {converted}, true).split('\n');
    errors.removeIf([&](const QString& line) {
        // Ultrasound in colour is to be YBR when it is compressed; ours is RGB, and says so.
        return !line.startsWith("Error") || known.contains(line) || line.contains("enumerated value <RGB>");
    });
    return errors;
}

// Turns a refusal into its text, so that a test can compare it. Only EAbort is caught; an
// exception of another kind fails the test, and a call that succeeds gives a text that matches
// none of the expected messages.
QString RefusalOf(const std::function<void()>& call)
{
    try {
        call();
    } catch (const EAbort& error) {
        return error.Message();
    }
    return "no refusal";
}

}

TEST_F(TransferSyntaxConverter, LosslessRoundTripsAreExact)
{
    MakeFiles();
    // The made files cover odd frame sizes, separate colour planes, YBR colour, bits beside the
    // stored ones, values shifted to the upper bits, and signed values. The bits outside the
    // stored ones belong to the comparison too, as whole bytes are compared.
    QStringList files = {PydicomFile("CT_small.dcm"), PydicomFile("ExplVR_BigEnd.dcm"), Path("odd_frames"),
        Path("planar_frames"), Path("ybr"), Path("overlay_in_pixels"), Path("high_bits"), Path("8_in_16"),
        Path("signed_12"), Path("signed_8")};
    for (const char* name : {"compression/US1_UNC.dcm", "various/emri_small.dcm",
             "various/gdcm-US-ALOKA-16.dcm", "odd/byte_behind_pixels.dcm"})
        if (!SampleFile(name).isEmpty())
            files << SampleFile(name);

    for (const QString& file : files) {
        // Decoded once from the untouched source, and compared with both the converted file and
        // the one converted back.
        const auto original = DecodeFrames(file);
        TDicomObject source;
        source.LoadFromFile(file);
        for (const char* target : kLosslessSyntaxes) {
            // A sample may be stored in one of the targets already, for example in big endian.
            if (source.GetTransferSyntax() == target)
                continue;
            SCOPED_TRACE(file.toStdString() + " to " + target);
            const QString converted = Convert(file, target);
            // Starts from the converted file, so the decoder and the restored header are tested
            // together.
            const QString back = Convert(converted, syntax::ExplicitLittleEndian);
            EXPECT_TRUE(HaveSamePixels(DecodeFrames(converted), original));
            EXPECT_TRUE(HaveSamePixels(DecodeFrames(back), original));

            TDicomObject result;
            result.LoadFromFile(back);
            const PixelDescription& pixels = result.GetPixelDescription();
            const PixelDescription& expected = source.GetPixelDescription();
            EXPECT_EQ(pixels.photometricInterpretation, expected.photometricInterpretation);
            EXPECT_EQ(pixels.bitsStored, expected.bitsStored);
            EXPECT_EQ(pixels.highBit, expected.highBit);
            EXPECT_EQ(pixels.isSigned, expected.isSigned);
            // Without a loss it stays the same object, so the UID is kept. LossyFilesAreMarked
            // expects the opposite.
            EXPECT_EQ(
                result.Data().GetString(tag::SOPInstanceUID), source.Data().GetString(tag::SOPInstanceUID));

            // Path("") is the test's own folder, so files from the script are left out of this
            // check. So is the private syntax.
            if (target != syntax::PrivateBzip && !file.startsWith(Path(""))) {
                EXPECT_EQ(NewErrors(converted, file), QStringList());
            }
        }
    }
}

TEST_F(TransferSyntaxConverter, OtherProgramsReadTheSamePixels)
{
    MakeFiles();
    // Colour planes, an odd frame size and signed 8-bit values are included, where two programs
    // could easily differ in how they read the header.
    for (const QString& file : {PydicomFile("CT_small.dcm"), Path("odd_frames"), Path("planar_frames"),
             Path("8_in_16"), Path("signed_8")})
        for (const char* target : {syntax::JpegLossless, syntax::Jpeg2000Lossless, syntax::ExplicitBigEndian})
            EXPECT_TRUE(HaveSamePixels(DecodeElsewhere(Convert(file, target)), DecodeFrames(file)))
                << file.toStdString() << " to " << target;

    // The private frames are what the bzip2 program writes, and pydicom finds them by the offset table.
    const QString packed = Convert(Path("odd_frames"), syntax::PrivateBzip);
    // The frames have 33 * 35 = 1155 bytes each. Three of them make 3465, an odd number, so the
    // source ends with a filler byte that the slice leaves out. The search for BZh steps over
    // whatever precedes the bzip2 data in a frame.
    const QByteArray same = RunPython(R"(
import sys, bz2, pydicom
from pydicom.encaps import generate_pixel_data_frame
packed, source = (pydicom.dcmread(name) for name in sys.argv[1:])
frames = [bz2.decompress(f[f.index(b'BZh'):]) for f in generate_pixel_data_frame(packed.PixelData, 3)]
print(b''.join(frames) == source.PixelData[:3 * 33 * 35]))",
        {packed, Path("odd_frames")});
    EXPECT_EQ(same.trimmed(), "True");
}

TEST_F(TransferSyntaxConverter, LossyValuesKeepTheirMeaning)
{
    MakeFiles();
    struct Case
    {
        QString file;
        const char* target;
        // The syntax that is really used can differ from the one asked for: 12 stored bits turn
        // baseline into extended, and 8 bits turn extended into baseline.
        const char* written;
        double slope; // as written; 0: none
        double intercept;
        int stored;
    };
    // In signed_16 the old rescaling gives 29999 to -30001, so 4095 steps have to cover -60000. In
    // narrow_16 the values run from -1001 to 1000 and fit into 12 bits, so the slope stays 0.5 and
    // only the intercept moves: -1001 * 0.5 - 524 = -1024.5. In signed_12 the new values 0 and
    // 4095 stand for -2047 and 2046.
    const Case cases[] = {
        {Path("signed_12"), syntax::JpegBaseline, syntax::JpegExtended, 4093.0 / 4095, -2047, 12},
        {Path("signed_16"), syntax::JpegExtended, syntax::JpegExtended, -60000.0 / 4095, 29999, 12},
        {Path("narrow_16"), syntax::JpegExtended, syntax::JpegExtended, 0.5, -1024.5, 12},
        {Path("signed_8"), syntax::JpegExtended, syntax::JpegBaseline, 253.0 / 255, -127, 8},
        {Path("odd_frames"), syntax::JpegExtended, syntax::JpegBaseline, 0, 0, 8},
        {Path("signed_12"), syntax::Jpeg2000, syntax::Jpeg2000, 0, 0, 12},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.file.toStdString() + " to " + c.target);
        const QString converted = Convert(c.file, c.target, 100);
        TDicomObject object;
        object.LoadFromFile(converted);
        const TDataset& header = object.Data();
        EXPECT_EQ(object.GetTransferSyntax(), c.written);
        // GetFloat gives 0 for a missing element, so the rows with 0 also check that no rescaling
        // is written where none is needed.
        EXPECT_NEAR(header.GetFloat(tag::RescaleSlope), c.slope, 1e-9);
        EXPECT_NEAR(header.GetFloat(tag::RescaleIntercept), c.intercept, 1e-9);
        EXPECT_EQ(header.GetInt(tag::BitsStored), c.stored);
        EXPECT_EQ(header.GetInt(tag::HighBit), c.stored - 1);
        EXPECT_EQ(NewErrors(converted, c.file), QStringList());

        // Each pixel means what it meant before, within the step of the new range.
        TDicomObject original;
        original.LoadFromFile(c.file);
        // Reads a sample by the width and sign that its own header states, then applies its own
        // slope and intercept, or 1 and 0 without them. Source and result can thus be compared
        // although their stored numbers differ.
        const auto meaning = [](const TDicomObject& image, const TPixelBlock& pixels, std::size_t i) {
            const PixelDescription& layout = image.GetPixelDescription();
            const bool isSigned = layout.isSigned;
            const int value = layout.bitsAllocated == 8
                ? (isSigned ? static_cast<std::int8_t>(pixels.Bytes()[i]) : pixels.Bytes()[i])
                : (isSigned ? static_cast<std::int16_t>(pixels.Words()[i]) : pixels.Words()[i]);
            return value * image.Data().GetFloat(tag::RescaleSlope, 1)
                + image.Data().GetFloat(tag::RescaleIntercept, 0);
        };
        // Only the first frame is compared, also for the files with several.
        const PixelBlockPtr before = DecodeFrames(c.file)[0];
        const PixelBlockPtr after = DecodeFrames(converted)[0];
        // Three steps of the new range, but at least 3: about 44 for signed_16 with its step of
        // 14.65, and 3 for the others.
        const double tolerance = 3 * std::max(std::abs(c.slope), 1.0);
        for (std::int64_t i = 0; i < object.GetPixelDescription().PixelCount(); ++i)
            ASSERT_NEAR(meaning(original, *before, i), meaning(object, *after, i), tolerance)
                << "pixel " << i;
    }

    TDicomObject mapped;
    mapped.LoadFromFile(Convert(Path("signed_16"), syntax::JpegExtended));
    // The header value has to go through the same mapping as the pixels. The old 0 meant -1, and
    // (-1 - 29999) / (-60000 / 4095) is 2047.5, rounded to 2048.
    EXPECT_EQ(mapped.Data().GetInt(tag::SmallestImagePixelValue), 2048) << "the smallest value was 0";
    mapped.LoadFromFile(Convert(Path("narrow_16"), syntax::JpegExtended));
    // The file names -2000 as padding, but its pixels start at -1001.
    EXPECT_FALSE(mapped.Data().HasValue(tag::PixelPaddingValue))
        << "no pixel is padding, and none may become it";
}

// Lossy coding spreads a single padding value over its neighbours. The result therefore states a
// range of padding, and the test asks of each pixel whether it is padding before and after; the
// two answers have to agree, so image pixels may not fall into the range either.
TEST_F(TransferSyntaxConverter, LossesDoNotTurnPaddingIntoImage)
{
    MakeFiles();
    for (const char* name : {"padded_ct", "padded_at_0", "padded_with_black"})
        for (const char* target : {syntax::JpegExtended, syntax::Jpeg2000}) {
            SCOPED_TRACE(std::string(name) + " to " + target);
            const QString converted = Convert(Path(name), target, 80);
            EXPECT_EQ(NewErrors(converted, Path(name)), QStringList());
            TDicomObject before, after;
            before.LoadFromFile(Path(name));
            after.LoadFromFile(converted);
            const auto wasPadding = [&](std::uint16_t word) {
                // The header value is brought to 16 unsigned bits like the pixel words, so -2000
                // is compared as 63536.
                return word == std::uint16_t(before.Data().GetInt(tag::PixelPaddingValue));
            };
            const auto padding = ReadPadding(after.Data());
            ASSERT_TRUE(padding);
            const auto isPadding = [&](std::uint16_t word) {
                // The sign is taken from the converted header, as the result may store unsigned
                // values where the source had signed ones.
                const int value = after.GetPixelDescription().isSigned ? std::int16_t(word) : word;
                return value >= padding->minimum && value <= padding->maximum;
            };
            // Compares two yes-or-no answers per pixel through the projections, not the pixel
            // values.
            EXPECT_TRUE(std::ranges::equal(DecodeFrames(Path(name))[0]->Words(),
                DecodeFrames(converted)[0]->Words(), {}, wasPadding, isPadding));
        }
    // The padding of -3024 lies outside the -2048 to 2047 that 12 signed bits can hold, so the
    // conversion has to refuse the file.
    EXPECT_THROW(Convert(Path("padded_beyond_its_bits"), syntax::Jpeg2000, 80), EAbort);
}

TEST_F(TransferSyntaxConverter, LossyFilesAreMarked)
{
    QString file = PydicomFile("CT_small.dcm");
    TDicomObject source;
    source.LoadFromFile(file);
    // One bit for each of the 128 x 128 pixels makes 2048 bytes. The overlay is there to show
    // below that a lossy conversion doesn't carry it over.
    source.Data().Add(TElement::CreateFromData(tag::OverlayData, QByteArray(2048, 0), VR::OW));
    source.SaveToFile(Path("overlay.dcm"));

    TDicomObject first;
    first.LoadFromFile(Convert(Path("overlay.dcm"), syntax::JpegExtended, 80));
    const QString uid = first.Data().GetString(tag::SOPInstanceUID);
    // A lossy copy is another object and needs a UID of its own. The file's meta header has to
    // name the same new one.
    EXPECT_NE(uid, source.Data().GetString(tag::SOPInstanceUID));
    EXPECT_EQ(uid, first.Data().GetString(tag::MediaStorageSOPInstanceUID));
    EXPECT_EQ(first.Data().Find(tag::OverlayData), nullptr);
    EXPECT_EQ(first.Data().GetString(tag::LossyImageCompression), "01");
    // The ratio is counted from the raw size, 2 bytes for 128 x 128 pixels or 32768, to the size
    // of the coded frame.
    const double ratio = 2.0 * 128 * 128 / static_cast<double>(first.ReadFrameBytes(0).size());
    EXPECT_NEAR(first.Data().GetFloat(tag::LossyImageCompressionRatio), ratio, 0.01);

    TDicomObject second;
    second.LoadFromFile(Convert(first.GetFileName(), syntax::Jpeg2000, 70));
    // A second loss adds to the record instead of replacing it: the first ratio stays at index 0,
    // and the new one follows at index 1. It is again counted from the raw size, though the source
    // was compressed.
    EXPECT_EQ(second.Data().GetFloat(tag::LossyImageCompressionRatio),
        first.Data().GetFloat(tag::LossyImageCompressionRatio));
    EXPECT_NEAR(second.Data().GetFloat(tag::LossyImageCompressionRatio, 0, 1),
        2.0 * 128 * 128 / static_cast<double>(second.ReadFrameBytes(0).size()), 0.01);
    EXPECT_NE(second.Data().GetString(tag::SOPInstanceUID), uid);
}

TEST_F(TransferSyntaxConverter, FramesMayLieInSeveralFragments)
{
    // Builds three files from one frame repeated three times: two fragments per frame with an
    // offset table, the same without one, and an extended offset table. Without a table the reader
    // has to find the frame limits by other means.
    RunPython(R"(
import sys, pydicom
from pydicom.encaps import encapsulate, encapsulate_extended, generate_pixel_data_frame
ds = pydicom.dcmread(pydicom.data.get_testdata_file('JPGExtended.dcm'))
frame = next(generate_pixel_data_frame(ds.PixelData, 1))
ds.NumberOfFrames = 3
for name, table in ('table', True), ('no_table', False):
    ds.PixelData = encapsulate([frame] * 3, fragments_per_frame=2, has_bot=table)
    ds.save_as(sys.argv[1] + '/' + name)
ds.PixelData, ds.ExtendedOffsetTable, ds.ExtendedOffsetTableLengths = encapsulate_extended([frame] * 3)
ds.save_as(sys.argv[1] + '/long_table'))",
        {Path("")});
    const PixelBlockPtr frame = DecodeFrames(PydicomFile("JPGExtended.dcm"))[0];
    for (const char* name : {"table", "no_table", "long_table"})
        EXPECT_TRUE(HaveSamePixels(
            DecodeFrames(Convert(Path(name), syntax::ExplicitLittleEndian)), {frame, frame, frame}))
            << name;
}

TEST_F(TransferSyntaxConverter, IconsFollowTheirImage)
{
    // Puts a copy of the compressed image into the file as its icon, with the same coded bytes.
    RunPython(R"(
import sys, pydicom
ds = pydicom.dcmread(pydicom.data.get_testdata_file('JPGExtended.dcm'))
icon = pydicom.Dataset()
for name in 'Rows Columns SamplesPerPixel PhotometricInterpretation BitsAllocated BitsStored HighBit PixelRepresentation PixelData'.split():
    setattr(icon, name, getattr(ds, name))
icon['PixelData'].VR = 'OB'
icon['PixelData'].is_undefined_length = True
ds.IconImageSequence = [icon]
ds.save_as(sys.argv[1]))",
        {Path("icon.dcm")});
    TDicomObject object;
    object.LoadFromFile(Convert(Path("icon.dcm"), syntax::ExplicitLittleEndian));
    const PixelBlockPtr pixels = DecodeFrames(Path("icon.dcm"))[0];
    // An icon left in its compressed form would be unreadable under the new syntax, so its raw
    // bytes have to equal the decoded pixels.
    const TElement* icon = object.Data().GetSequence(tag::IconImageSequence)->GetItem(0).Find(tag::PixelData);
    ASSERT_TRUE(icon);
    EXPECT_TRUE(std::ranges::equal(BytesOf(icon->GetRawData()), pixels->Bytes()));
}

TEST_F(TransferSyntaxConverter, RefusesWhatItCantConvert)
{
    const QString ct = PydicomFile("CT_small.dcm");
    const QString packed = Path("packed.dcm");
    // First shows that the private conversion works in both directions, also to big endian. The
    // packed file is then the source for cases that have to be refused.
    ConvertPrivateCompression(ct, packed, syntax::PrivateBzip);
    ConvertPrivateCompression(packed, Path("unpacked.dcm"), syntax::ExplicitBigEndian);
    EXPECT_TRUE(HaveSamePixels(DecodeFrames(Path("unpacked.dcm")), DecodeFrames(ct)));

    struct Case
    {
        // A plain function pointer keeps no default arguments, so small lambdas without captures
        // wrap the calls and supply the quality or the stop token.
        void (*convert)(const QString&, const QString&, const QString&);
        QString source;
        const char* target;
        const char* message;
    };
    constexpr auto any = [](const QString& from, const QString& to, const QString& uid) {
        ConvertTransferSyntax(from, to, uid);
    };
    constexpr auto archived = [](const QString& from, const QString& to, const QString& uid) {
        ConvertPrivateCompression(from, to, uid);
    };
    constexpr auto stopped = [](const QString& from, const QString& to, const QString& uid) {
        // The stop is requested before the conversion begins, so the result doesn't depend on
        // timing.
        std::stop_source stop;
        stop.request_stop();
        ConvertPrivateCompression(from, to, uid, stop.get_token());
    };
    const Case cases[] = {
        {any, ct, "1.2.840.10008.1.2.5", "Invalid destination transfersyntax!"},
        {any, PydicomFile("MR_small_RLE.dcm"), syntax::ExplicitLittleEndian,
            "Unable to convert DICOM image with transfersyntax 1.2.840.10008.1.2.5"},
        {any, PydicomFile("rtplan.dcm"), syntax::Jpeg2000, "Image doesn't contain any pixel data!"},
        {any, PydicomFile("rtdose.dcm"), syntax::Jpeg2000,
            "Cannot compress image: BitsAllocated = 32 <> 8,16"},
        {any, PydicomFile("SC_rgb_small_odd.dcm"), syntax::Jpeg2000,
            "Cannot compress big endian 8 bit image with odd height and width!"},
        {any, PydicomFile("MR_truncated.dcm"), syntax::Jpeg2000, "Invalid DICOM source image file!"},
        {any, PydicomFile("JPEG2000-embedded-sequence-delimiter.dcm"), syntax::ExplicitLittleEndian,
            "Fatal decompression error at frame 0/1"},
        {archived, packed, syntax::PrivateBzip,
            "Cannot compress already compressed images to Korvu ZIP format!"},
        {archived, packed, syntax::JpegBaseline, "Invalid destination transfersyntax!"},
        {archived, ct, syntax::ImplicitLittleEndian,
            "Unable to decompress DICOM image with transfersyntax other than "
            "1.3.6.1.4.1.77417.10008.1.2.4.1"},
        {stopped, ct, syntax::PrivateBzip, "Compressing was stopped."},
    };
    for (const Case& c : cases) {
        // All cases share one target name. That works because a refusal must not leave a file
        // behind, which the next check makes sure of; a leftover would also spoil the cases after
        // it.
        EXPECT_EQ(RefusalOf([&] { c.convert(c.source, Path("refused.dcm"), c.target); }), c.message)
            << c.source.toStdString();
        EXPECT_FALSE(QFile::exists(Path("refused.dcm")));
    }

    if (const QString palette = SampleFile("various/gdcm-US-ALOKA-16.dcm"); !palette.isEmpty()) {
        // Fixes no text, only that the lossy conversion is refused. The same sample is among the
        // files that LosslessRoundTripsAreExact converts.
        EXPECT_NE(RefusalOf([&] { any(palette, Path("refused.dcm"), syntax::JpegBaseline); }), "no refusal");
    }
}

TEST_F(TransferSyntaxConverter, TheSameSyntaxMeansTheSameFile)
{
    const QString source = PydicomFile("test-SR.dcm");
    // The space behind the UID has to be ignored, or the syntax would count as another one. A
    // structured report has no pixels, so the file must be copied before pixel data is asked for;
    // the copy has to match byte for byte.
    const QString copy = Convert(source, "1.2.840.10008.1.2.1 ");
    QFile a(source);
    QFile b(copy);
    ASSERT_TRUE(a.open(QIODevice::ReadOnly) && b.open(QIODevice::ReadOnly));
    EXPECT_EQ(a.readAll(), b.readAll());
}
