// What is drawn on a picture after window and level.

#include "../tests/support/TestImageItem.h"
#include "filters/FakeView.h"
#include "filters/annotation/AnnotationFilter.h"
#include "filters/overlay/OverlayFilter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "platform/DataFolder.h"
#include "support/TestHeader.h"

#include <QGuiApplication>

#include <benchmark/benchmark.h>

namespace {

PixelDescription Describe(QSize size)
{
    PixelDescription description;
    description.rows = size.height();
    description.columns = size.width();
    description.bitsAllocated = 16;
    description.bitsStored = 12;
    description.highBit = 11;
    description.photometricInterpretation = QStringLiteral("MONOCHROME2");
    return description;
}

// Shows the whole image.
class ShownImage
{
public:
    ShownImage(QSize image, QSize screen, Orientation orientation = {})
        : m_item(std::make_shared<TestImageItem>(Describe(image)))
        , m_picture(screen.width(), screen.height(), 4)
    {
        // The item gets a bare pointer, while m_header stays the owner. The item must not be asked
        // for its header once this object is gone.
        m_item->dataset = m_header.get();
        view->item = m_item;
        // The scale fits the turned image into the screen. A 3328 * 4096 image on 2048 * 2560 gets
        // 2048 / 3328 = 0.615 upright; turned by a quarter it is 4096 wide and gets 2048 / 4096 =
        // 0.5.
        const QSizeF turned = orientation.Map(QSizeF(image));
        view->transform = std::make_shared<TTransformInfo>(TTransformInfo::Placement{.imageSize = image,
            .viewSize = screen,
            .orientation = orientation,
            .scale = std::min(screen.width() / turned.width(), screen.height() / turned.height())});
    }

    // Lets a benchmark add elements, which has to happen before Draw, where the filter starts its
    // setting from the view.
    TDataset& Header() { return *m_header; }
    void Draw(benchmark::State& state, TFilter& filter)
    {
        filter.SetID(0);
        const auto setting = filter.StartSetting(*view);
        // The picture is source and target at once, so each iteration draws over the result of the
        // last one. A missing setting or a refusal by the filter is reported as an error, as a run
        // that draws nothing would look fast.
        for (auto _ : state)
            if (!setting || !filter.ApplyFilter(view.get(), &m_picture, m_picture, setting.get()))
                state.SkipWithError("nothing was drawn");
    }

    const std::shared_ptr<FakeView> view = std::make_shared<FakeView>();

private:
    const std::unique_ptr<TDataset> m_header = MakeHeader(
        {{tag::PatientName, "ROE^JANE"}, {tag::PatientID, "4711"}, {tag::PatientBirthDate, "19700203"},
            {tag::PatientSex, "F"}, {tag::StudyDate, "20240506"}, {tag::StudyDescription, "Head and neck"},
            {tag::SeriesDescription, "Axial, 3 mm"}, {tag::SeriesNumber, "2"}, {tag::InstanceNumber, "17"},
            {tag::PixelSpacing, "0.5\\0.5"}, {tag::ImagePositionPatient, "0\\0\\0"},
            {tag::ImageOrientationPatient, "1\\0\\0\\0\\1\\0"}, {tag::InstitutionName, "Test clinic"},
            {tag::KVP, "120"}, {tag::SliceThickness, "3"}, {tag::SliceLocation, "-17.5"}});
    const std::shared_ptr<TestImageItem> m_item;
    TestBuffer m_picture;
};

void Annotations(benchmark::State& state)
{
    ShownImage image({512, 512}, {1920, 1200});
    const auto filter = std::make_shared<TAnnotationFilter>();
    image.Draw(state, *filter);
}

// Text and a filled region, as programs that search mammograms add them.
void Overlay(benchmark::State& state, Orientation orientation)
{
    const QSize size(3328, 4096);
    ShownImage image(size, {2048, 2560}, orientation);
    image.Header().SetInt(tag::OverlayRows, size.height());
    image.Header().SetInt(tag::OverlayColumns, size.width());
    // One bit stands for one pixel: 3328 * 4096 / 8 = 1703936 bytes, 416 for a row. The first
    // quarter is set completely and fills rows 0 to 1023.
    QByteArray bits(size.width() * size.height() / 8, '\0');
    for (int i = 0; i < bits.size() / 4; ++i)
        bits[i] = '\xFF';
    // In the rest, every seventh byte has two of its eight bits set. As 416 is not a multiple of
    // 7, the dots shift from one row to the next instead of forming columns.
    for (int i = bits.size() / 4; i < bits.size(); i += 7)
        bits[i] = '\x11';
    image.Header().Put(TElement::CreateFromData(tag::OverlayData, bits, VR::OW));
    const auto filter = std::make_shared<TImgOverlayFilter>();
    image.Draw(state, *filter);
}

BENCHMARK(Annotations)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Overlay, Upright, Orientation())->UseRealTime()->Unit(benchmark::kMillisecond);
// The same overlay turned by a quarter, to compare with the upright one.
BENCHMARK_CAPTURE(Overlay, Turned, Orientation(1))->UseRealTime()->Unit(benchmark::kMillisecond);

}

int main(int argc, char* argv[])
{
    // Chosen before the application object is made, so that no display is needed.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    FillDataFolder(); // the layouts of the texts
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
