// Moving through images: playing, the magnifying glass, and leaving a long series.
#include "RunningViews.h"
#include "data/codecs/PictureFormats.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "data/container/PatientTree.h"
#include "data/items/DicomDataFactory.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/PluginServices.h"
#include "frame/gui/GUIManager.h"
#include "platform/DataFolder.h"
#include "support/TestApplication.h"
#include "support/TestImageItem.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/stack/Magnifier.h"
#include "viewer/stack/Prefetch.h"
#include "viewer/views/CompanionFiles.h"
#include "viewer/views/FilterThread.h"
#include "viewer/window/ViewerWindows.h"

#include <QTemporaryDir>

namespace {

// A window with one series area, filled by the given images.
class OpenSeries
{
public:
    // Times the stack viewer in a real window: playing compressed slices, moving the magnifier
    // over a large image and disconnecting a series of 2000 images. OpenSeries is the common
    // ground: it makes a window with one area, fills a series, connects it and serves the events,
    // and its destructor takes the window down again. The images come either from one compressed
    // file on disk or from MakeImage, which makes pixels on demand. The services that main
    // registers must be there before the first window is made.
    explicit OpenSeries(const std::vector<std::shared_ptr<IImageItem>>& images)
        : m_window(FindService<IViewerWindows>()->CreateViewerWindow())
    {
        m_window.GetSeriesGrid().SetLayout(1, 1);
        m_window.GetWidget()->resize(1280, 1024);
        m_window.GetWidget()->show();
        // The series is filled before it is connected, so the area meets it complete. Instance
        // numbers start at 1 and follow the order of the images.
        for (int i = 0; i < std::ssize(images); ++i)
            m_series->Add(std::make_shared<TInstance>(NodeKeys{.instance = i + 1}, images[i]));
        m_series->Connect(&Area());
        QCoreApplication::processEvents();
    }
    ~OpenSeries()
    {
        m_window.Close();
        // The window is deleted here and not in some later event loop, where it would fall into
        // the next measurement. The series is a member and outlives this body, so it is still
        // there while the window goes.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    TSeriesArea& Area() const
    {
        // The reference cast throws std::bad_cast if area 0 is of another type.
        return dynamic_cast<TSeriesArea&>(*m_window.GetSeriesGrid().GetSeriesArea(0));
    }
    TSeries& Series() { return *m_series; }

private:
    // Not owned: the reference is dead once the destructor has closed the window and sent the
    // deferred deletions.
    IViewerWindow& m_window;
    const std::shared_ptr<TSeries> m_series = std::make_shared<TSeries>(NodeKeys{.series = 1});
};

// Slopes with the noise of a real slice.
void FillSlice(std::span<std::uint16_t> pixels, int columns)
{
    unsigned noise = 1;
    for (int i = 0; std::uint16_t & pixel : pixels) {
        noise = noise * 1664525 + 1013904223;
        // Row plus column plus six bits of noise, 0 to 63. With 512 columns, pixel 1000 lies in
        // row 1, column 488, and gets 489 plus noise; the largest value of a 512 * 512 slice is
        // 511 + 511 + 63 = 1085, which fits the 12 stored bits.
        pixel = static_cast<std::uint16_t>(i / columns + i % columns + (noise >> 26));
        ++i;
    }
}

// One compressed file stands for all slices: each is decoded on its own.
std::vector<std::shared_ptr<IImageItem>> MakeCompressedSlices(const QTemporaryDir& folder, int count)
{
    constexpr int kSide = 512;
    TDicomObject object;
    TDataset& header = object.Data();
    header.SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.2");
    header.SetString(tag::SOPInstanceUID, "1.2.3");
    header.SetString(tag::Modality, "CT");
    header.SetInt(tag::SamplesPerPixel, 1);
    header.SetString(tag::PhotometricInterpretation, "MONOCHROME2");
    header.SetInt(tag::Rows, kSide);
    header.SetInt(tag::Columns, kSide);
    header.SetInt(tag::BitsAllocated, 16);
    header.SetInt(tag::BitsStored, 12);
    header.SetInt(tag::HighBit, 11);
    header.SetInt(tag::PixelRepresentation, 0);
    std::vector<std::uint16_t> pixels(kSide * kSide);
    FillSlice(pixels, kSide);

    // The native file is just the source for the conversion; the images below read the compressed
    // one.
    const QString native = folder.filePath("native.dcm");
    const QString compressed = folder.filePath("compressed.dcm");
    QFile file(native);
    if (!file.open(QIODevice::WriteOnly))
        throw Exception(QStringLiteral("No file can be made in the temporary folder."));
    object.SaveToStreamAs(file, "1.2.840.10008.1.2.1");
    // The dataset holds no pixels, so they are appended by hand behind the saved header: eight
    // fixed bytes, the length in bytes as 32 bits, then the values. The length is 512 * 512 * 2 =
    // 524288. Length and pixels go out in the machine's byte order, which has to be little endian
    // to agree with the transfer syntax of the header.
    const auto size = static_cast<std::uint32_t>(pixels.size() * 2);
    file.write(QByteArray::fromHex("e07f10004f570000"));
    file.write(reinterpret_cast<const char*>(&size), sizeof size);
    file.write(reinterpret_cast<const char*>(pixels.data()), size);
    // Closing flushes what QFile has buffered; the converter opens the file by its name and would
    // otherwise find it cut short.
    file.close();
    // The target syntax is JPEG 2000 lossless.
    ConvertTransferSyntax(native, compressed, "1.2.840.10008.1.2.4.90");

    std::vector<std::shared_ptr<IImageItem>> images;
    TDicomDataFactory factory;
    for (int i = 0; i < count; ++i)
        images.push_back(Supports<IImageItem>(factory.CreateItem({.fileName = compressed})));
    return images;
}

void PlayCompressedSlices(benchmark::State& state)
{
    // Outlives the series of each pass, whose images refer to the compressed file in this folder.
    const QTemporaryDir folder;
    const int wanted = static_cast<int>(state.range(0));
    for (auto _ : state) {
        OpenSeries series(MakeCompressedSlices(folder, 500));
        TCine& cine = series.Area().GetCine();
        cine.SetFrameRate(wanted);
        cine.StartCine();
        QEventLoop loop;
        // The cine runs on the event loop, so the loop is kept going for ten seconds and then
        // left. The time of the pass is therefore mostly fixed, and the counters carry the result.
        QTimer::singleShot(10000, &loop, &QEventLoop::quit);
        loop.exec();
        state.counters["ImagesASecond"] = cine.GetMeasuredFrameRate();
        state.counters["Images"] = series.Area().GetPosition();
        // Read while the series is still open, so it shows what pixel memory playing has taken up,
        // in units of 2^20 bytes.
        state.counters["PixelsMB"] = static_cast<double>(TPixelBlock::TotalBytes() >> 20);
    }
}
// One pass already takes over ten seconds, so the library is kept from repeating it.
BENCHMARK(PlayCompressedSlices)->Arg(30)->Arg(60)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

std::shared_ptr<TestImageItem> MakeImage(QSize size, const QString& modality)
{
    auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = size.height(),
        .columns = size.width(),
        .bitsAllocated = 16,
        .bitsStored = 12,
        .highBit = 11,
        .photometricInterpretation = QStringLiteral("MONOCHROME2")});
    image->modality = modality;
    image->onLoadFrame = [size](int, PixelBlockPtr& pixels) {
        // Starting with a std::size_t makes the whole product that wide. For 3328 * 4096 pixels it
        // is 27262976 bytes. The size is captured by value, since the loader may run after
        // MakeImage has returned.
        pixels = std::make_shared<TPixelBlock>(std::size_t{2} * size.width() * size.height());
        FillSlice(pixels->Words(), size.width());
        return TAcquisitionStatus::acqLoaded;
    };
    return image;
}

// The glass follows the mouse and is painted.
void MoveMagnifier(benchmark::State& state)
{
    const auto image = MakeImage({3328, 4096}, QStringLiteral("MG"));
    image->LoadBuffer(0);
    OpenSeries series({image});
    IViewPort& viewPort = *series.Area().GetViewPort(0);
    // Waits for the first rendering of the image, which would otherwise be counted with the first
    // moves.
    while (!viewPort.GetViewItem()->IsUpToDate())
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    TMagnifierFilter magnifier;
    MouseInput input{{300, 300}, Qt::LeftButton, Qt::LeftButton, {}};
    magnifier.MouseDown(viewPort, input);
    for (auto _ : state) {
        // The position stays within 300 to 499 and jumps by about a hundred: 300, 407, 314, 421,
        // 328. So the glass has a new place to paint at every move.
        input.position.setX(300 + (input.position.x() + 7) % 200);
        magnifier.MouseMove(viewPort, input);
        QCoreApplication::processEvents();
    }
    // Ends the drag begun by MouseDown while the view port still exists; the series is destroyed
    // after the magnifier.
    magnifier.MouseLost();
}
BENCHMARK(MoveMagnifier)->UseRealTime()->Unit(benchmark::kMillisecond);

// How long the main thread is held up; the files are written afterwards.
void LeaveSeries(benchmark::State& state, bool isChanged)
{
    const QString pictures = FindService<IApplication>()->GetPicDir();
    std::vector<std::shared_ptr<IImageItem>> images;
    // Made once for all passes, unlike the window and the series. What a pass leaves behind in the
    // images has to be cleared before the next.
    for (int i = 1; i <= 2000; ++i) {
        const auto image = MakeImage({16, 16}, QStringLiteral("CT"));
        image->pictureFolder = pictures;
        image->SetFileName(pictures + "6/7/" + InstanceFileName("I0001267", i));
        images.push_back(image);
    }
    for (auto _ : state) {
        state.PauseTiming();
        OpenSeries series(images);
        if (isChanged) {
            // A single setting is put into every view, so with isChanged each image leaves with a
            // window of 350 that differs from the untouched case.
            const auto setting = std::make_shared<TWindowLevelFS>(GetWindowLevelFilter());
            EditValues(*setting, nullptr, [](WindowLevelValues& values) { values.window = 350; });
            for (const auto& view : series.Area().GetViewList())
                view->GetFilterSettings().PutSetting(setting);
        }
        state.ResumeTiming();
        // The step under measurement: the series leaves its area while the window is still open.
        series.Series().Disconnect(&series.Area());
        state.PauseTiming();
        // The images are shared by the passes. Without this, settings kept from one pass would be
        // found by the next, which then wouldn't start from the same state.
        for (const auto& image : images)
            image->LastViewSettings().clear();
        state.ResumeTiming();
    }
}
// Paused time doesn't count towards the library's minimum, so without a fixed number it could
// repeat the costly opening of 2000 images many times.
BENCHMARK_CAPTURE(LeaveSeries, Untouched, false)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LeaveSeries, WithAnotherWindow, true)
    ->Iterations(3)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}

int main(int argc, char* argv[])
{
    return MeasureViews(argc, argv, [](TPluginServices& services) {
        // LeaveSeries asks this service for the picture folder.
        services.Register<IApplication>(std::make_shared<TestApplication>(GetExeDir()));
        // The codecs are needed both to compress the slice and to decode it while playing.
        RegisterCodecFactories();
        RegisterDicomDataFactory();
        services.Register(std::make_shared<TFilterThreadV2>());
        services.Register<IGUIManager>(std::make_shared<TGUIManager>());
        services.Register<IViewerWindows>(std::make_shared<TViewerWindows>());
        services.Register(std::make_shared<TPrefetch>());
        services.Register(std::make_shared<TCompanionFiles>());
    });
}
