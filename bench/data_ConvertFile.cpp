// A file of several gigabytes is converted. The memory that this takes must not grow with the file.
#include "data/codecs/TransferSyntaxConverter.h"
#include "data/codecs/conversion/EncapsulatedPixels.h"
#include "foundation/dicom/DicomObject.h"

#include <QFile>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

#include <sys/resource.h>

namespace {

// Converts a file of 400 MB and one of 4,000 MB to another transfer syntax and reports the peak
// memory of the process beside the size of the file. MakeFile writes the header normally and the
// pixel element by hand, so that the large frames never have to exist in memory. ConvertFile makes
// the source before the measured loop and reads the peak after it.
constexpr int kSide = 2048;
// A frame has 8,388,608 bytes. The 64-bit factor keeps the products with the number of frames from
// overflowing an int, as 500 frames have 4,194,304,000 bytes.
constexpr std::int64_t kFrameSize = std::int64_t{2} * kSide * kSide;

// The frames are a hole in the file: all black, and nothing on the disk.
void MakeFile(const QString& name, int frames)
{
    TDicomObject object;
    TDataset& header = object.Data();
    header.SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.7.3");
    header.SetString(tag::SOPInstanceUID, "1.2.3");
    header.SetInt(tag::SamplesPerPixel, 1);
    header.SetString(tag::PhotometricInterpretation, "MONOCHROME2");
    header.SetString(tag::NumberOfFrames, QString::number(frames));
    header.SetInt(tag::Rows, kSide);
    header.SetInt(tag::Columns, kSide);
    header.SetInt(tag::BitsAllocated, 16);
    header.SetInt(tag::BitsStored, 16);
    header.SetInt(tag::HighBit, 15);
    header.SetInt(tag::PixelRepresentation, 0);

    QFile file(name);
    if (!file.open(QIODevice::WriteOnly))
        throw EStreamError("No file can be made in the temporary folder.");
    object.SaveToStreamAs(file, "1.2.840.10008.1.2.1");
    WriteTag(file, tag::PixelData);
    // In explicit little endian, OW is followed by two reserved bytes and a length of 32 bits.
    // That length limits the file to 511 frames of this size.
    WriteBytes(file, std::to_array<std::uint8_t>({'O', 'W', 0, 0}));
    WriteUInt32(file, static_cast<std::uint32_t>(kFrameSize * frames));
    // Growing the file leaves a gap that reads as zeros. It begins right after the length and
    // fills exactly what the length promises.
    file.resize(file.pos() + kFrameSize * frames);
}

void ConvertFile(benchmark::State& state, const char* transferSyntax)
{
    const QTemporaryDir folder;
    const int frames = static_cast<int>(state.range(0));
    MakeFile(folder.filePath("source.dcm"), frames);
    for (auto _ : state)
        ConvertTransferSyntax(folder.filePath("source.dcm"), folder.filePath("target.dcm"), transferSyntax);

    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    state.counters["FileMB"] = static_cast<double>(kFrameSize * frames >> 20);
    // Linux gives the peak in kilobytes and for the whole life of the process, so it can't fall.
    // That is why the smaller file runs first: a higher figure after the larger one shows growth.
    state.counters["PeakMemoryMB"] = static_cast<double>(usage.ru_maxrss >> 10);
}

BENCHMARK_CAPTURE(ConvertFile, ToJpegLossless, "1.2.840.10008.1.2.4.70")
    ->Arg(50)
    ->Arg(500)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
