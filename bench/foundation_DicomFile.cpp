// Reading the header of a CT slice, and saving an object of 500 MB.

#include "foundation/dicom/DicomObject.h"

#include <QFile>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// 512 x 512 pixels of 16 bits a frame, with the elements that scanners write.
void MakeSlice(const QString& fileName, int frames)
{
    TDicomObject object;
    object.SetTransferSyntax(QLatin1String(syntax::ExplicitLittleEndian));
    TDataset& data = object.Data();
    data.SetString(tag::SOPClassUID, QStringLiteral("1.2.840.10008.5.1.4.1.1.2"));
    data.SetString(tag::PatientName, QStringLiteral("Doe^John"));
    data.SetInt(tag::Rows, 512);
    data.SetInt(tag::Columns, 512);
    data.SetInt(tag::BitsAllocated, 16);
    data.SetInt(tag::BitsStored, 16);
    data.SetInt(tag::NumberOfFrames, frames);
    // About 200 more, a fifth of them in items.
    for (int i = 0; i < 160; ++i)
        data.Put(
            TElement::CreateFromData(MakeTag(0x0019, 0x1000 + i), QByteArray(8 + i % 40 * 2, ' '), VR::LO));
    TSequence& sequence = data.MakeSequence(tag::ReferencedImageSequence);
    for (int i = 0; i < 20; ++i) {
        TDataset& item = sequence.Add();
        item.SetString(tag::ReferencedSOPClassUID, QStringLiteral("1.2.840.10008.5.1.4.1.1.2"));
        item.SetString(tag::ReferencedSOPInstanceUID, QStringLiteral("1.2.3.%1").arg(i));
    }
    data.Put(TElement::CreateFromData(tag::PixelData, QByteArray(qsizetype(frames) * 512 * 512 * 2, '\1')));
    object.SaveToFile(fileName);
}

void ReadHeader(benchmark::State& state)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("slice.dcm"));
    MakeSlice(file, 1);
    for (auto _ : state) {
        TDicomObject object;
        object.LoadFromFile(file);
        benchmark::DoNotOptimize(object.GetFrames().size());
    }
}
BENCHMARK(ReadHeader)->Unit(benchmark::kMicrosecond);

// Pixel data that is still in its file is copied in pieces: the memory in use must not grow with the object.
void SaveLargeObject(benchmark::State& state)
{
    const QTemporaryDir folder;
    const QString source = folder.filePath(QStringLiteral("source.dcm"));
    const QString target = folder.filePath(QStringLiteral("target.dcm"));
    {
        // In a process of its own, so that the peak below is that of saving alone.
        const pid_t child = fork();
        if (child == 0) {
            MakeSlice(source, 1000);
            _exit(0);
        }
        waitpid(child, nullptr, 0);
    }
    for (auto _ : state) {
        TDicomObject object;
        object.LoadFromFile(source);
        object.SaveToFile(target);
    }
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    state.counters["peak MB"] = double(usage.ru_maxrss) / 1024;
}
BENCHMARK(SaveLargeObject)->Unit(benchmark::kMillisecond)->Iterations(3);

}

BENCHMARK_MAIN();
