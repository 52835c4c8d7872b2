// Views that leave as DICOM files, and the directory of a disc.

#include "../tests/support/StandardFilters.h"
#include "data/buffers/BufferAllocator.h"
#include "data/items/DicomDataFactory.h"
#include "export/DicomDir.h"
#include "export/DicomExporter.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/SideMarker.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "viewer/views/DicomViewFactory.h"

#include <QDir>
#include <QGuiApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

namespace {

// Its pixels are noise between 0 and 4095.
void WriteImage(const QString& fileName, QSize size, int number)
{
    TDicomObject object;
    TDataset& data = object.Data();
    data.SetString(tag::SOPClassUID, QStringLiteral("1.2.840.10008.5.1.4.1.1.2"));
    data.SetString(tag::SOPInstanceUID, QStringLiteral("1.2.3.4.%1").arg(number));
    data.SetString(tag::PatientName, QStringLiteral("Doe^Jane"));
    data.SetString(tag::PatientID, QStringLiteral("7"));
    data.SetString(tag::StudyInstanceUID, QStringLiteral("1.2.3"));
    data.SetString(tag::SeriesInstanceUID, QStringLiteral("1.2.3.%1").arg(number / 500));
    data.SetString(tag::InstanceNumber, QString::number(number % 500));
    data.SetString(tag::Modality, QStringLiteral("CT"));
    data.SetString(tag::PhotometricInterpretation, QStringLiteral("MONOCHROME2"));
    data.SetInt(tag::SamplesPerPixel, 1);
    data.SetInt(tag::Rows, size.height());
    data.SetInt(tag::Columns, size.width());
    data.SetInt(tag::BitsAllocated, 16);
    data.SetInt(tag::BitsStored, 12);
    data.SetInt(tag::HighBit, 11);
    data.SetInt(tag::PixelRepresentation, 0);
    QByteArray pixels(qsizetype{2} * size.width() * size.height(), Qt::Uninitialized);
    // The sequence starts from the same seed in each call, so runs are comparable. Unsigned
    // arithmetic wraps at 32 bits, which the generator relies on.
    unsigned noise = 1;
    for (qsizetype i = 0; i < pixels.size(); i += 2) {
        noise = noise * 1664525 + 1013904223;
        // Low byte first: it gets bits 16 to 23. The shift by 28 leaves four bits for the high
        // byte, so the word is at most 0x0FFF = 4095, as 12 stored bits demand.
        pixels[i] = static_cast<char>(noise >> 16);
        pixels[i + 1] = static_cast<char>(noise >> 28);
    }
    data.Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
    object.SaveToFile(fileName);
}

// On screen, with a curve, a side marker and turned by a quarter; saved as a file.
void ExportRadiograph(benchmark::State& state)
{
    TPluginServices& services = TPluginServices::Instance();
    // The services are registered before InitializeAll, and the view is made only after it.
    services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
    services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
    RegisterStandardFilters(services);
    services.Register<IFilter>(std::make_shared<TMeasurementsFilter>());
    services.InitializeAll();
    {
        // This block ends before Shutdown, so that the view and its settings are released while
        // the services still exist.
        const QTemporaryDir folder;
        const QString source = folder.filePath(QStringLiteral("source"));
        WriteImage(source, {3000, 4000}, 1);
        const auto view =
            TDicomViewFactory().CreateViewItem(TDicomDataFactory().CreateItem({.fileName = source}), 0);
        view->SetRenderSize({1000, 1000});
        // The drawing on screen, 1000 * 1000 for a source of 3000 * 4000, is done before the
        // timing starts.
        view->Render(true);
        // The view must already have a transformation setting of this type, as the result of the
        // cast is used directly. The same goes for window and level below.
        EditValues(
            *std::dynamic_pointer_cast<TLTransformationFS>(view->FindFilterSetting(filterid::Transformation)),
            nullptr, [](TransformationValues& values) { values.orientation = Orientation(1); });
        EditValues(*std::dynamic_pointer_cast<TWindowLevelFS>(view->FindFilterSetting(filterid::WindowLevel)),
            nullptr, [](WindowLevelValues& values) { values.dynamic = 0.5; });
        EditValues(*FindMeasurements(*view), nullptr, [](MeasurementValues& values) {
            values.graphics = {{.kind = SideMarkerKind(), .label = QPointF(400, 400)}};
        });
        for (auto _ : state) {
            // Export and saving are timed together. The same file is overwritten in each
            // iteration, so the folder does not fill up.
            const auto result = TDicomExporter::ExportImage(view, {},
                {.includePreprocessingFilter = true,
                    .includeStandardFilter = true,
                    .includeMeasurementsOverlay = true,
                    .includeMarkers = true,
                    .includeMirrorRotate = true});
            result.object->SaveToFile(folder.filePath(QStringLiteral("export")));
        }
    }
    services.Shutdown();
}
BENCHMARK(ExportRadiograph)->Unit(benchmark::kMillisecond)->UseRealTime();

void WriteDirectory(benchmark::State& state)
{
    // 10000 images make 20 series of 500, all of one patient and one study.
    constexpr int kSlices = 10000;
    const QTemporaryDir folder;
    TStoreImages files;
    for (int i = 0; i < kSlices; ++i) {
        // Seven digits with leading zeros make names such as I0000042. That is eight characters,
        // the longest that DICOM allows for one part of a file ID.
        const QString name = folder.filePath(QStringLiteral("I%1").arg(i, 7, 10, QChar(u'0')));
        // The pictures are small, 32 KB of pixels each, since only the directory is timed and not
        // their writing.
        WriteImage(name, {128, 128}, i);
        files.AddFile(name, QStringLiteral("1.2.840.10008.5.1.4.1.1.2"), QString::number(i),
            QLatin1String(syntax::ExplicitLittleEndian));
    }
    for (auto _ : state)
        WriteDicomDir(files, folder.path(), {.institution = QString()});
}
BENCHMARK(WriteDirectory)->Unit(benchmark::kMillisecond)->UseRealTime();

}

int main(int argc, char** argv)
{
    // Has to be set before the application object, which chooses the platform plugin.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
