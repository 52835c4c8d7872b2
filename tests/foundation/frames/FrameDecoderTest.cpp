/*
 * Compares frames as the decoder shows them with what pydicom and numpy compute from the same
 * files. One script writes files with unusual layouts, another prints the limits and values of
 * each frame as a stream of bytes, and Reference reads that stream in step with the loops here, so
 * both sides have to walk files, frames and pixels in the same order. FileImage joins a loaded
 * object, its decoder and an image item. Further tests cover truncated data, wrong signs, threads
 * and the choice of a codec.
 */
#include "foundation/frames/FrameDecoder.h"

#include "foundation/frames/FrameHeader.h"
#include "foundation/frames/RawFetch.h"
#include "support/ScopedService.h"
#include "support/TestBuffers.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"

#include <gtest/gtest.h>

namespace {

// Writes files with layouts that the samples lack into a folder.
const char* const kMakeFiles = R"(
import sys, numpy as np, pydicom
def make(name, pixels, stored, high, signed=0, interpretation='MONOCHROME2', planar=None, frames=1):
    ds = pydicom.dcmread(pydicom.data.get_testdata_file('CT_small.dcm'))
    ds.Modality = {'padded': 'CT', 'hot_spot': 'PT'}.get(name, 'OT')
    ds.Rows, ds.Columns = pixels.shape[-2:] if planar != 0 else pixels.shape[-3:-1]
    ds.SamplesPerPixel = 1 if planar is None else 3
    if planar is not None: ds.PlanarConfiguration = planar
    if frames > 1: ds.NumberOfFrames = frames
    ds.PhotometricInterpretation = interpretation
    ds.BitsAllocated, ds.BitsStored, ds.HighBit = pixels.itemsize * 8, stored, high
    ds.PixelRepresentation = signed
    data = pixels.tobytes()
    ds.PixelData = data + b'\0' * (len(data) % 2)
    if name == '8_announced_as_16': ds.BitsAllocated = 16
    ds.save_as(sys.argv[1] + '/' + name)
random = np.random.default_rng(1)
words = random.integers(0, 65536, (40, 33), dtype=np.uint16)
make('high_bits', words, 12, 15)
make('high_bits_signed', words, 12, 15, 1)
make('low_bits_signed', words, 10, 9, 1)
make('padded', np.where(words % 2, -2000, words % 1000).astype(np.int16), 16, 15, 1)
make('hot_spot', np.where(words > 65500, 32000, words % 3000), 16, 15)
make('8_in_16', words, 8, 7)
make('8_announced_as_16', words.astype(np.uint8), 8, 7)
make('odd_frames', random.integers(0, 256, (3, 255, 255), dtype=np.uint8), 8, 7, frames=3)
colours = random.integers(0, 256, (2, 3, 21, 17), dtype=np.uint8)
make('planar', colours, 8, 7, interpretation='RGB', planar=1, frames=2)
make('planar_ybr', colours[0], 8, 7, interpretation='YBR_FULL', planar=1)
)";

// Prints every frame as it is to be shown: its lowest and highest value, then 16-bit values or bytes of red,
// green and blue.
const char* const kShowFrames = R"(
import sys, numpy as np, pydicom
from pydicom.pixel_data_handlers.util import apply_color_lut, convert_color_space

def display_range(values):
    bins = np.bincount(values.ravel() >> 6, minlength=1024)
    rare = max(values.size // 5000, 10)
    start = 3
    for b in range(15, 101):
        if (bins[b:b + 4] < 10).all(): start = b + 3
    low, high = values.min(), 100
    for limit in (rare, rare // 4):
        above = np.flatnonzero(bins[start:1011] > limit)
        if above.size:
            low = (above[0] + start) << 6
            break
    above = np.flatnonzero(bins[3:] > rare)
    if above.size: high = (above[-1] + 4) << 6
    if low < 100 and high < 250: low = 1
    return (low, high) if high >= low + 512 else (values.min(), values.max())

def grey(ds, frame):
    bits = ds.BitsStored
    values = (frame.astype(np.int64) & 0xFFFF) >> (ds.HighBit + 1 - bits) & (1 << bits) - 1
    offset = 32768 if ds.PixelRepresentation else 0
    if offset: values = np.where(values >> bits - 1, values - (1 << bits), values) + offset
    plain = ds.Modality in ('CT', 'MR', 'US', 'PT', 'NM')
    image = values
    if 'PixelPaddingValue' in ds:
        padding = [ds.PixelPaddingValue, ds.get('PixelPaddingRangeLimit', ds.PixelPaddingValue)]
        image = values[(values < min(padding) + offset) | (values > max(padding) + offset)]
    low, high = (image.min(), image.max()) if plain else display_range(image)
    return (low - offset, high - offset), values.astype('<u2')

def colour(ds, frame):
    if ds.PhotometricInterpretation == 'PALETTE COLOR':
        frame = apply_color_lut(frame, ds)
        if frame.itemsize == 2: frame = frame >> 8
    elif ds.PhotometricInterpretation.startswith('YBR_FULL'):
        frame = convert_color_space(frame, 'YBR_FULL', 'RGB')
    return (0, 0), frame.astype(np.uint8)

for path in sys.argv[1:]:
    ds = pydicom.dcmread(path, force=True)
    ds.file_meta.setdefault('TransferSyntaxUID', pydicom.uid.ImplicitVRLittleEndian)
    if ds.BitsAllocated == 16 and len(ds.PixelData) < ds.Rows * ds.Columns * 2: ds.BitsAllocated = 8
    frames = ds.pixel_array
    if int(ds.get('NumberOfFrames', 1)) == 1: frames = frames[None]
    is_colour = ds.SamplesPerPixel == 3 or ds.PhotometricInterpretation == 'PALETTE COLOR'
    for frame in frames:
        limits, shown = (colour if is_colour else grey)(ds, frame)
        sys.stdout.buffer.write(np.array(limits, '<i4').tobytes() + shown.tobytes())
)";

// A DICOM file as an image item.
struct FileImage
{
    // The decoder and the item can only be built once the file is loaded, which is why both are
    // optional. The item keeps a pointer into the object and its callback holds this, so an image
    // must not be copied or moved.
    explicit FileImage(const QString& file)
    {
        object.LoadFromFile(file);
        decoder.emplace(object);
        item.emplace(object.GetPixelDescription(), static_cast<int>(object.GetFrames().size()));
        item->dataset = &object.Data();
        item->modality = object.Data().GetString(tag::Modality);
        item->SetFileName(file);
        item->onLoadFrame = [this](int frame, PixelBlockPtr& pixels) {
            return decoder->DecodeFrame(frame, &*item, pixels);
        };
    }

    TDicomObject object;
    std::optional<TFrameDecoder> decoder;
    std::optional<TestImageItem> item;
};

bool IsShownUncompressed(const QString& file)
{
    TDicomObject object;
    try {
        object.LoadFromFile(file);
    } catch (const Exception&) {
        return false;
    }
    return object.IsComplete() && !object.GetFrames().empty() && !object.IsEncapsulated()
        && GetDisplayFormat(object.GetPixelDescription()) != DisplayFormat::None;
}

// Values of 16 bits for grey pictures, else red, green and blue.
std::vector<int> ShownValues(IImgBuffer& buffer)
{
    // Goes row by row, pixel by pixel, red before green and blue: the order in which numpy writes
    // its arrays, so the values can be compared one by one.
    std::vector<int> values;
    for (int y = 0; y < buffer.GetHeight(); ++y) {
        if (buffer.GetBytesPerPixel() == 2) {
            values.insert(values.end(), buffer.GetWords(y).begin(), buffer.GetWords(y).end());
            continue;
        }
        const auto row = reinterpret_cast<const QRgb*>(buffer.GetScanLine(y).data());
        for (int x = 0; x < buffer.GetWidth(); ++x)
            values.insert(values.end(), {qRed(row[x]), qGreen(row[x]), qBlue(row[x])});
    }
    return values;
}

// Reads what the Python program printed.
class Reference
{
public:
    explicit Reference(const QByteArray& bytes)
        : m_bytes(bytes)
    {
    }

    template <class Number> int Next()
    {
        Number number = 0;
        if (m_position + qsizetype(sizeof(Number)) > m_bytes.size())
            throw Exception("The reference is too short");
        // Copied, since numbers needn't be aligned: a frame of the planar file has 8 bytes of
        // limits and 21 * 17 * 3 = 1071 bytes of colours, so the next one starts at an odd
        // distance.
        std::memcpy(&number, m_bytes.constData() + m_position, sizeof(Number));
        m_position += sizeof(Number);
        return number;
    }
    bool IsAtEnd() const { return m_position == m_bytes.size(); }

private:
    QByteArray m_bytes;
    qsizetype m_position = 0;
};

class DicomFrames : public testing::Test
{
private:
    // A member of the fixture, so it outlasts the images that a test body creates.
    ScopedService<IBufferAllocator> m_allocator{std::make_shared<TestBufferAllocator>()};
};

}

TEST_F(DicomFrames, LookAsPydicomAndNumpyComputeThem)
{
    const QTemporaryDir folder;
    // The files have values in the upper bits of a word, signed values of 10 and 12 bits, padding
    // of -2000, a few very bright pixels, a header that announces 16 bits for 8, frames of odd
    // size and colours in separate planes. The random numbers have a fixed seed, so a failure can
    // be repeated.
    RunPython(kMakeFiles, {folder.path()});
    QStringList files;
    for (const QString& name : QDir(folder.path()).entryList(QDir::Files))
        files << folder.filePath(name);
    ASSERT_EQ(files.size(), 10);
    files += PydicomFiles() + SampleFiles();
    // Has to happen before the second script runs, since its output names no files: a file on one
    // side only would shift everything after it.
    files.removeIf([](const QString& file) { return !IsShownUncompressed(file); });

    // With 12 bits stored and high bit 15, the script shifts 0xABC5 right by 4 to 0xABC. Signed
    // values are raised by 32768, so -2000 is shown as 30768, but the limits are printed without
    // that offset and leave out padding. For modalities other than CT, MR, US, PT and NM they come
    // from a histogram with bins of 64 values, so that rare extremes don't widen them.
    Reference reference(RunPython(kShowFrames, files));
    for (const QString& file : files) {
        SCOPED_TRACE(file.toStdString());
        FileImage image(file);
        for (int frame = 0; frame < image.item->GetFrameCount(); ++frame) {
            image.item->LoadBuffer(frame);
            const auto buffer = image.item->GetImageBuffer(frame);
            ASSERT_TRUE(buffer) << "frame " << frame;
            // The limits precede the values in the stream; for colours they are 0 and 0.
            const int minimum = reference.Next<std::int32_t>();
            const int maximum = reference.Next<std::int32_t>();
            EXPECT_EQ(image.item->GetPixelRange(frame), (PixelRange{minimum, maximum}));

            const bool isGrey = buffer->GetBytesPerPixel() == 2;
            // One check of the largest difference replaces a message for each pixel. Grey values
            // have to be exact, while colours may differ by 1, since converting YBR to RGB
            // involves rounding.
            int largestDifference = 0;
            for (const int shown : ShownValues(*buffer)) {
                const int expected =
                    isGrey ? reference.Next<std::uint16_t>() : reference.Next<std::uint8_t>();
                largestDifference = std::max(largestDifference, std::abs(shown - expected));
            }
            EXPECT_LE(largestDifference, isGrey ? 0 : 1) << "frame " << frame;
        }
    }
    // Bytes left over would mean that the script printed more frames or pixels than were shown
    // here.
    EXPECT_TRUE(reference.IsAtEnd());
}

TEST_F(DicomFrames, OfCutOffFilesShowWhatIsThere)
{
    FileImage image(PydicomFile("MR_truncated.dcm"));
    image.item->LoadBuffer(0);
    const auto pixels = image.item->AcquireBuffer(0);
    ASSERT_TRUE(pixels);
    // 64 * 64 pixels of 2 bytes are 8192 bytes, of which the file has 8130. The block has the full
    // size nevertheless, and only the stored part is compared.
    ASSERT_EQ(pixels->Size(), 64u * 64 * 2);
    const QByteArray stored = image.object.ReadFrameBytes(0);
    ASSERT_EQ(stored.size(), 8130);
    EXPECT_EQ(std::memcmp(pixels->Bytes().data(), stored.constData(), stored.size()), 0);
    EXPECT_TRUE(image.item->GetImageBuffer(0));
}

// Some writers say so of signed streams.
TEST_F(DicomFrames, OfStreamsThatAreSignedKeepTheirSignWhenTheHeaderDeniesIt)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("denied");
    TDicomObject object;
    object.LoadFromFile(PydicomFile("MR_small_jp2klossless.dcm"), {.loadPixelData = true});
    for (const int bits : {12, 16}) {
        object.Data().SetInt(tag::BitsStored, bits);
        object.Data().SetInt(tag::HighBit, bits - 1);
        // Set before the padding value, which is then stored unsigned: 0x10000 - 2000 is 63536,
        // the same 16 bits as -2000. After loading it has to be read as signed again, whichever
        // number of bits the header announces, since the stream decides.
        object.Data().SetInt(tag::PixelRepresentation, 0);
        object.Data().SetInt(tag::PixelPaddingValue, 0x10000 - 2000);
        object.SaveToFile(file);
        const FileImage image(file);
        EXPECT_EQ(ReadPadding(image.object.Data()), (PixelRange{-2000, -2000})) << bits;
        EXPECT_TRUE(image.object.GetPixelDescription().isSigned) << bits;
        EXPECT_EQ(image.object.GetPixelDescription().bitsStored, 16) << bits;
    }
}

TEST_F(DicomFrames, AreSharedByThreads)
{
    FileImage image(PydicomFile("rtdose.dcm"));
    const int frameCount = image.item->GetFrameCount();
    ASSERT_EQ(frameCount, 15);
    std::vector<QByteArray> expected;
    for (int frame = 0; frame < frameCount; ++frame)
        expected.push_back(image.object.ReadFrameBytes(frame));

    // Each thread goes through the 15 frames 20 times, starting one frame after the thread before
    // it, so that they can meet at the same frame.
    const auto work = [&](int start) {
        for (int i = start; i < start + 300; ++i) {
            const int frame = i % frameCount;
            image.item->LoadBuffer(frame);
            const auto pixels = image.item->AcquireBuffer(frame);
            image.item->AdoptBuffer(frame);
            // There may be no block at this moment, but one that is there has to be complete. The
            // stored chars are compared as unsigned bytes, since a signed char would turn 255 into
            // -1.
            ASSERT_TRUE(!pixels
                || std::ranges::equal(pixels->Bytes(), expected[frame], {}, {},
                    [](char byte) { return static_cast<std::uint8_t>(byte); }));
        }
    };
    // Declared last, so the threads are joined before the image, the expected bytes and the lambda
    // go.
    std::vector<std::jthread> threads;
    for (int start = 0; start < 3; ++start)
        threads.emplace_back(work, start);
}

namespace {

// Takes what the test gives it as the picture of any stream.
class TestCodec : public IDataItemFactory
{
public:
    std::function<std::shared_ptr<IDataItem>(const ItemSource&)> onCreate;
    bool decodesStreams = true;
    int calls = 0;

    QString GetServiceName() const override { return QStringLiteral("Test codec"); }
    std::shared_ptr<IDataItem> CreateItem(const ItemSource& source) override
    {
        // Counted before the call, so that a codec that throws counts too.
        ++calls;
        return onCreate(source);
    }
    bool SupportsExtension(const QString&) const override { return false; }
    bool IsImageFactory() const override { return decodesStreams; }
};

}

TEST(CompressedFrames, AreDecodedByTheFirstCodecThatCan)
{
    const auto filesOnly = std::make_shared<TestCodec>();
    const auto foreign = std::make_shared<TestCodec>();
    const auto decoding = std::make_shared<TestCodec>();
    // Has no onCreate, so even one call would throw; it has to be skipped because it isn't an
    // image factory.
    filesOnly->decodesStreams = false;
    // An exception means that this codec can't decode the stream, and the next one is asked.
    foreign->onCreate = [](const ItemSource&) -> std::shared_ptr<IDataItem> { throw Exception("foreign"); };
    std::vector<QByteArray> streams;
    decoding->onCreate = [&](const ItemSource& source) {
        streams.push_back(source.bytes);
        return std::make_shared<TestImageItem>(*source.expected);
    };

    const QString file = PydicomFile("SC_rgb_rle_2frame.dcm");
    TDicomObject object;
    object.LoadFromFile(file);
    TFrameDecoder decoder(object);
    PixelBlockPtr pixels;
    EXPECT_EQ(decoder.DecodeFrame(0, nullptr, pixels), TAcquisitionStatus::acqCodecNotAvailableFailure);

    // Codecs are asked in the order in which they are registered here, so the foreign one fails
    // once before the third is found.
    const ScopedService<IDataItemFactory> first(filesOnly);
    const ScopedService<IDataItemFactory> second(foreign);
    const ScopedService<IDataItemFactory> third(decoding);
    for (int frame = 0; frame < 2; ++frame) {
        EXPECT_EQ(decoder.DecodeFrame(frame, nullptr, pixels), TAcquisitionStatus::acqLoaded);
        EXPECT_EQ(pixels->Size(), 30000u);
        EXPECT_EQ(streams.back(), object.ReadFrameBytes(frame));
    }
    EXPECT_EQ(filesOnly->calls, 0);
    EXPECT_EQ(foreign->calls, 1) << "the codec of the first frame decodes all";

    // A picture with one row too few is refused, as is no picture at all; both are failures of the
    // codec, not the absence of one.
    decoding->onCreate = [](const ItemSource& source) {
        PixelDescription smaller = *source.expected;
        --smaller.rows;
        return std::make_shared<TestImageItem>(smaller);
    };
    EXPECT_EQ(decoder.DecodeFrame(0, nullptr, pixels), TAcquisitionStatus::acqCodecFailure);
    decoding->onCreate = [](const ItemSource&) { return nullptr; };
    EXPECT_EQ(decoder.DecodeFrame(0, nullptr, pixels), TAcquisitionStatus::acqCodecFailure);
    // Only frames 0 and 1 exist. The codec would still return nothing here, so the different
    // status shows that the index is checked on its own.
    EXPECT_EQ(decoder.DecodeFrame(2, nullptr, pixels), TAcquisitionStatus::acqAccessFailure);
}
