// CT slices for the benchmarks of the image store.
#pragma once

#include "../tests/support/ScopedService.h"
#include "../tests/support/TestApplication.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/store/ImageStore.h"
#include "foundation/dicom/DicomObject.h"

#include <QCoreApplication>
#include <QDir>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

#include <unistd.h>

// Makes CT slices on disk and measures how fast an image store files them. WriteSlices saves the
// files, which differ in their UIDs and instance numbers but share one picture; EmptyStore then
// supplies a new database with its services for each pass of StoreSlices, so that no pass meets
// the slices of an earlier one. Making and removing the store happen while the clock is paused.
// MeasureStores is the frame around such benchmarks and sets the data folder before anything asks
// for it.
inline constexpr int kSlices = 1000;
inline constexpr int kSeries = 4;

// 512 x 512 pixels of 16 bits, which the caller adds with the UIDs of series and slice.
inline void DescribeSlice(TDicomObject& slice, int bitsStored)
{
    slice.SetTransferSyntax(syntax::ExplicitLittleEndian);
    TDataset& data = slice.Data();
    data.SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.2");
    data.SetString(tag::PatientName, "Doe^Jane");
    data.SetString(tag::PatientID, "7");
    data.SetString(tag::StudyInstanceUID, "1.2.3");
    data.SetString(tag::Modality, "CT");
    data.SetInt(tag::Rows, 512);
    data.SetInt(tag::Columns, 512);
    data.SetInt(tag::SamplesPerPixel, 1);
    data.SetString(tag::PhotometricInterpretation, "MONOCHROME2");
    data.SetInt(tag::BitsAllocated, 16);
    data.SetInt(tag::BitsStored, bitsStored);
    // The sample lies at the low end of its 16-bit word: 12 stored bits make bit 11 the highest.
    data.SetInt(tag::HighBit, bitsStored - 1);
    data.SetInt(tag::PixelRepresentation, 0);
}

inline QStringList WriteSlices(const QString& folder, int slicesOfEach = kSlices / kSeries)
{
    // One object serves for all files. The pixels are put in once, and the loop replaces just the
    // two UIDs and the number before each save.
    TDicomObject slice;
    DescribeSlice(slice, 12);
    TDataset& data = slice.Data();
    QByteArray pixels(512 * 512 * 2, '\0');
    // A row has 1024 bytes, so i / 1024 is the row and i % 1024 / 2 the column. The low byte gets
    // their sum modulo 256, the high byte stays 0: at i = 2054, row 2 and column 3 give 5.
    for (int i = 0; i < pixels.size(); i += 2)
        pixels[i] = static_cast<char>(i / 1024 + i % 1024 / 2);
    data.Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
    QStringList files;
    for (int i = 0; i < kSeries * slicesOfEach; ++i) {
        data.SetString(tag::SeriesInstanceUID, QStringLiteral("1.2.3.%1").arg(i / slicesOfEach));
        data.SetString(tag::SOPInstanceUID, QStringLiteral("1.2.3.%1.%2").arg(i / slicesOfEach).arg(i));
        data.SetString(tag::InstanceNumber, QString::number(i % slicesOfEach + 1));
        files << folder + QStringLiteral("/%1.dcm").arg(i);
        slice.SaveToFile(files.back());
    }
    ::sync(); // else the disk is busy with them while time counts
    return files;
}

// An image store over a database and folders of its own.
struct EmptyStore
{
    EmptyStore() { CreateImageDatabase(application->GetDatabaseFile()); }
    // This runs before the members are destroyed, so the idle connections are gone when the folder
    // with the database is removed.
    ~EmptyStore() { GetConnectionPool().DropIdleConnections(); }

    // The order of the members matters: the folder must exist before the application that gets its
    // path, and both services are withdrawn before the objects they stand for are released.
    const QTemporaryDir folder;
    const std::shared_ptr<TestApplication> application = std::make_shared<TestApplication>(folder.path());
    const std::shared_ptr<TImageStore> store = std::make_shared<TImageStore>();
    const ScopedService<IApplication> applicationService{application};
    const ScopedService<IDataBase> storeService{store};
};

// Files the slices one after another on one thread.
inline void StoreSlices(benchmark::State& state)
{
    const QTemporaryDir sources;
    const QStringList files = WriteSlices(sources.path());
    for (auto _ : state) {
        state.PauseTiming();
        // Being optional, the store can be taken down by reset() below while the clock is paused,
        // not at the end of the loop's body when it runs again.
        std::optional<EmptyStore> database(std::in_place);
        const auto target = database->store->OpenStore(database->application->GetDatabaseFile());
        state.ResumeTiming();

        for (const QString& file : files)
            target->Store(file);

        state.PauseTiming();
        database.reset();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kSlices);
}

// The body of main() where nothing has a window.
inline int MeasureStores(int argc, char* argv[])
{
    const QTemporaryDir dataFolder;
    qputenv("KORVU_DATA", dataFolder.path().toUtf8());
    const QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
