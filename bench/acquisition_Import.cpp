// A scanner's picture of 30 megabytes becomes a turned DICOM file: 200 ms, and less than 100 MB of memory
// beside what the program has.
#include "acquisition/run/ScanImport.h"
#include "frame/config/exchange/ScanConfig.h"
#include "support/ScopedService.h"
#include "support/TestApplication.h"
#include "support/TestTiff.h"

#include <QCoreApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

#include <malloc.h>

namespace {

// Since it was reset; in megabytes
std::int64_t PeakMemory()
{
    // The kernel gives the peak in kilobytes, as in "VmHWM: 123456 kB". The text after the label
    // is cut at its first space, and the shift by 10 turns 123456 into 120. If the file can't be
    // read, the result is 0.
    QFile status("/proc/self/status");
    const QByteArray text = status.open(QFile::ReadOnly) ? status.readAll() : QByteArray();
    return text.mid(text.indexOf("VmHWM:") + 6).simplified().split(' ').first().toLongLong() >> 10;
}

void ResetPeakMemory()
{
    // Freed heap goes back to the system first. Otherwise it would count as memory in use and hide
    // an equal amount that the conversion takes.
    malloc_trim(0);
    // Writing 5 here sets the peak to what the process occupies now.
    QFile references("/proc/self/clear_refs");
    if (!references.open(QFile::WriteOnly) || references.write("5") != 1)
        throw EStreamError("The peak of the memory can't be reset.");
}

void ConvertScan(benchmark::State& state)
{
    const QTemporaryDir folder;
    qputenv("KORVU_DATA", folder.path().toUtf8());
    const ScopedService<IApplication> application(std::make_shared<TestApplication>(folder.path()));
    const QString source = folder.filePath("a.tif");
    {
        // The block closes the file, so its content is complete before the conversion reads it.
        QFile file(source);
        if (!file.open(QFile::WriteOnly) || file.write(MakeTiff({.columns = 3500, .rows = 4300})) < 0)
            throw EStreamError("No file can be made in the temporary folder.");
    }
    ScanConfig().RotateImage = 1;
    ScanOrder order;
    order.scanner.type = 14;
    const ScannerDriver& driver = *FindScannerDriver(order.scanner.type);
    ResetPeakMemory();
    // Directly after the reset the peak equals the present use. What it has risen by after the
    // loop is the extra memory of the conversion.
    const std::int64_t before = PeakMemory();
    for (auto _ : state)
        ConvertScan(driver, {source, order.scanner}, order, folder.filePath("a.dcm"));
    state.counters["ExtraMemoryMB"] = static_cast<double>(PeakMemory() - before);
}
BENCHMARK(ConvertScan)->Unit(benchmark::kMillisecond)->UseRealTime()->MinTime(2);

}

int main(int argc, char* argv[])
{
    const QCoreApplication qt(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
