// A large radiograph is decoded and encoded, in one thread and in several, and by another program for
// comparison.
#include "data/codecs/Jpeg2000Codec.h"
#include "data/codecs/JpegCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "foundation/dicom/DicomObject.h"

#include <QProcess>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

#include <random>

namespace {

// Smooth shapes and the noise of a detector, 12 bits.
struct Radiograph
{
    // The size of the pixels comes from the layout, which therefore has to be declared first. The
    // fixed seed gives the same picture in each run, and so the same work for the codecs.
    Radiograph()
        : layout(DescribePicture(3328, 4096, 1, 12))
        , pixels(layout.FrameSize())
    {
        std::mt19937 random(1);
        std::normal_distribution<float> noise(0, 6);
        auto* words = reinterpret_cast<std::uint16_t*>(pixels.data());
        for (int y = 0; y < layout.rows; ++y)
            for (int x = 0; x < layout.columns; ++x) {
                // The shape stays between 700 and 2900, and the noise has a deviation of 6. The
                // clamp makes sure that even a rare outlier fits into 12 bits.
                const float shape =
                    1800 + 900 * std::sin(x * 0.003f) * std::cos(y * 0.002f) + 200 * std::sin(x * 0.05f);
                *words++ = static_cast<std::uint16_t>(std::clamp(shape + noise(random), 0.0f, 4095.0f));
            }
    }

    PixelDescription layout;
    std::vector<std::uint8_t> pixels;
};

const Radiograph& GetRadiograph()
{
    // Built at the first call. Threads that arrive together wait until one of them has finished
    // it.
    static const Radiograph radiograph;
    return radiograph;
}

// Measures decoding alone: the stream comes from the given encoder and is made once, however many
// threads and runs use it.
void Decode(benchmark::State& state, QByteArray (*encode)(), DecodedPicture (*decode)(ByteSpan))
{
    static std::map<void*, QByteArray> streams;
    static std::mutex mutex;
    // The encoder's address is the key, so each encoder has one stream. The lock is held while
    // encoding; the first thread does the work and the others then find a stream that isn't empty.
    const QByteArray stream = [&] {
        const std::lock_guard lock(mutex);
        QByteArray& made = streams[reinterpret_cast<void*>(encode)];
        return made.isEmpty() ? made = encode() : made;
    }();
    for (auto _ : state)
        benchmark::DoNotOptimize(decode(BytesOf(stream)));
    // Pixels count as items, 13,631,488 for a picture, and the counts of several threads are added
    // up. The rate thus shows how decoding scales.
    state.SetItemsProcessed(state.iterations() * GetRadiograph().layout.PixelCount());
}

QByteArray EncodeLossless()
{
    return CompressJPGLossless(GetRadiograph().pixels, GetRadiograph().layout, 1);
}
QByteArray EncodeLossy()
{
    return CompressJPGLossy(GetRadiograph().pixels, GetRadiograph().layout, 90);
}
QByteArray EncodeJpeg2000()
{
    return CompressJPEG2KLossless(GetRadiograph().pixels, GetRadiograph().layout, 8);
}

// These lambdas capture nothing and so turn into the function pointers that Decode takes. They
// also settle the second argument of the JPEG 2000 decoder, which differs between the two.
const auto kDecodeJpeg = [](ByteSpan stream) { return DecompressJPGImage(stream); };
const auto kDecodeJpeg2000 = [](ByteSpan stream) { return DecompressJPEG2K(stream, 1); };
const auto kDecodeJpeg2000Together = [](ByteSpan stream) { return DecompressJPEG2K(stream, 8); };

// Runs with 1, 2, 4 and 8 threads, each of which decodes the whole picture for itself.
BENCHMARK_CAPTURE(Decode, JpegLossless, EncodeLossless, kDecodeJpeg)
    ->ThreadRange(1, 8)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Decode, JpegTwelveBits, EncodeLossy, kDecodeJpeg)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Decode, Jpeg2000, EncodeJpeg2000, kDecodeJpeg2000)
    ->ThreadRange(1, 8)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
// One thread of the benchmark calls the decoder here, with 8 as its second argument. Next to the
// runs above this compares sharing one picture with decoding several side by side.
BENCHMARK_CAPTURE(Decode, Jpeg2000SharedByThreads, EncodeJpeg2000, kDecodeJpeg2000Together)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void Encode(benchmark::State& state, QByteArray (*encode)())
{
    // Makes the picture before the loop, so that the first encoding isn't charged with it.
    GetRadiograph();
    for (auto _ : state)
        benchmark::DoNotOptimize(encode());
}

BENCHMARK_CAPTURE(Encode, JpegLossless, EncodeLossless)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Encode, JpegTwelveBits, EncodeLossy)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Encode, Jpeg2000, EncodeJpeg2000)->UseRealTime()->Unit(benchmark::kMillisecond);

// From a compressed file to an uncompressed one.
void ExpandFile(benchmark::State& state, const char* transferSyntax, bool elsewhere)
{
    // The radiograph is written uncompressed and then compressed with the program's own converter,
    // both before the loop. Either way of expanding thus starts from a file made in the same
    // manner.
    const QTemporaryDir folder;
    TDicomObject object;
    const PixelDescription& layout = GetRadiograph().layout;
    object.Data().SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.7");
    object.Data().SetString(tag::SOPInstanceUID, "1.2.3");
    object.Data().SetInt(tag::SamplesPerPixel, 1);
    object.Data().SetString(tag::PhotometricInterpretation, layout.photometricInterpretation);
    object.Data().SetInt(tag::Rows, layout.rows);
    object.Data().SetInt(tag::Columns, layout.columns);
    object.Data().SetInt(tag::BitsAllocated, 16);
    // The 12 bits of the radiograph in words of 16, with the highest at bit 11.
    object.Data().SetInt(tag::BitsStored, 12);
    object.Data().SetInt(tag::HighBit, 11);
    object.Data().SetInt(tag::PixelRepresentation, 0);
    object.Data().Add(TElement::CreateFromData(tag::PixelData,
        QByteArray(reinterpret_cast<const char*>(GetRadiograph().pixels.data()), layout.FrameSize()),
        VR::OW));
    object.SaveToFileAs(folder.filePath("native.dcm"), "1.2.840.10008.1.2.1");
    ConvertTransferSyntax(folder.filePath("native.dcm"), folder.filePath("compressed.dcm"), transferSyntax);

    // The other program is started anew in each pass and waited for, so its time includes the
    // start of a process. Both ways read the compressed file from the disk and write the expanded
    // one.
    for (auto _ : state)
        if (elsewhere)
            QProcess::execute(
                "gdcmconv", {"--raw", folder.filePath("compressed.dcm"), folder.filePath("expanded.dcm")});
        else
            ConvertTransferSyntax(
                folder.filePath("compressed.dcm"), folder.filePath("expanded.dcm"), "1.2.840.10008.1.2.1");
}

BENCHMARK_CAPTURE(ExpandFile, JpegLossless, "1.2.840.10008.1.2.4.70", false)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
// Real time is essential for this comparison, since the processor time of this process leaves out
// what the child process uses.
BENCHMARK_CAPTURE(ExpandFile, JpegLosslessByGdcmconv, "1.2.840.10008.1.2.4.70", true)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ExpandFile, Jpeg2000, "1.2.840.10008.1.2.4.90", false)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ExpandFile, Jpeg2000ByGdcmconv, "1.2.840.10008.1.2.4.90", true)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
