/*
 * Checks how a DICOM view turns decoded frames into pictures: on screen through Render and Paint,
 * and for others through FilterInto, which must leave the view as it was. The fixture registers
 * the services and filters and puts views into small tiles. Test images have one grey per frame,
 * so the middle pixel tells which frame, window and filters a picture was made with. Old bytes in
 * pooled buffers and a red screen under the painter reveal pixels that were never written. Filters
 * that fail, or let another thread work during a render, cover errors and concurrent changes.
 */
#include "data/buffers/BufferAllocator.h"
#include "data/buffers/FilmFrames.h"
#include "filters/framework/Filter.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "platform/DataFolder.h"
#include "support/ScopedService.h"
#include "support/StandardFilters.h"
#include "support/TestImageItem.h"
#include "support/TestViews.h"
#include "support/WaitFor.h"
#include "viewer/views/DicomViewFactory.h"
#include "viewer/views/DicomViewItem.h"
#include "viewer/views/FilterThread.h"
#include "viewer/views/ViewItemCloner.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QFile>
#include <QPainter>

#include <gtest/gtest.h>

namespace {

// 167 is none of the greys that the tests expect in the middle of a picture, so finding it means
// that a buffer was handed on without being written.
constexpr std::uint8_t kLeftover = 0xA7; // in buffers that were used before

PixelDescription Description(int columns, int rows, int samples = 1)
{
    return {.rows = rows,
        .columns = columns,
        .samplesPerPixel = samples,
        .bitsAllocated = 8,
        .bitsStored = 8,
        .highBit = 7,
        .photometricInterpretation = samples == 1 ? "MONOCHROME2" : "RGB"};
}

// Every frame has one grey value: 40 times its number plus 50.
std::shared_ptr<TestImageItem> MakeImage(const PixelDescription& description, int frames = 1)
{
    auto image = std::make_shared<TestImageItem>(description, frames);
    image->modality = "CT";
    // The size is copied into the lambda because the description may be gone when a frame is
    // loaded later. The grey fits a byte up to frame 5, which gets 250; frame 6 would wrap from
    // 290 to 34.
    image->onLoadFrame = [size = description.FrameSize()](int frame, PixelBlockPtr& pixels) {
        pixels = std::make_shared<TPixelBlock>(size);
        std::ranges::fill(pixels->Bytes(), static_cast<std::uint8_t>(50 + 40 * frame));
        return TAcquisitionStatus::acqLoaded;
    };
    return image;
}

// Fails or raises when told to, else draws a white dot.
class TroubledFilter : public TFilter
{
public:
    // None draws and succeeds, Fails draws and then returns false, Raises throws before anything
    // is drawn.
    enum Trouble
    {
        None,
        Fails,
        Raises
    };
    std::atomic<Trouble> trouble = None;
    std::function<void()> meanwhile; // what another thread does while a view is rendered

    std::atomic<int> runs = 0;
    std::atomic<bool> drewForScreen = false;

    explicit TroubledFilter(std::string_view category = filtercategory::Annotations)
        : TFilter(filterid::Annotation, category, "Troubled Filter")
    {
    }
    bool ApplyFilter(IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting*) override
    {
        ++runs;
        drewForScreen = view->IsForScreen();
        if (trouble == Raises)
            throw Exception("Trouble");
        // Taken out before it runs, so the work happens in one render only. It is awaited here, in
        // the middle of the render: if the renderer held a lock that the work needs, the test
        // would hang.
        if (const auto work = std::exchange(meanwhile, nullptr))
            std::jthread{work}.join();
        // Four bytes are the first pixel of a 32-bit bitmap, so (0, 0) turns white. Fails gets
        // here as well, so a failed drawing has already left its mark.
        std::ranges::fill(destination.GetScanLine(0).first(4), 255);
        return trouble == None;
    }
};

// Makes every pixel brighter by 10.
class BrighteningFilter : public TFilter
{
public:
    bool fails = false;

    explicit BrighteningFilter(std::string_view id)
        : TFilter(id, filtercategory::Enhancement, "Brightening Filter")
    {
    }
    bool ApplyFilter(IViewItem*, IImgBuffer* source, IImgBuffer& destination, IFilterSetting*) override
    {
        // A filter that is applied twice by mistake shows as 20 instead of 10. With fails set, the
        // destination has been filled all the same.
        for (int y = 0; y < source->GetHeight(); ++y)
            std::ranges::transform(source->GetWords(y), destination.GetWords(y).begin(),
                [](int value) { return static_cast<std::uint16_t>(value + 10); });
        return !fails;
    }
};

struct RepaintingViewPort : TestViewPort
{
    // Atomic, as the filter thread may ask for a repaint while the test thread reads the count.
    std::atomic<int> repaints = 0;
    void Invalidate() override { ++repaints; }
};

class Views : public testing::Test
{
protected:
    Views()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterStandardFilters(services);
        services.Register<IFilter>(troubled);
        services.Register<IFilter>(brighter);
        services.Register<IFilter>(brightest);
        services.Register<TFilterThreadV2>(std::make_shared<TFilterThreadV2>());
        services.InitializeAll();
    }
    // Runs before the members are destroyed, so the filters and the view port still exist while
    // the services shut down.
    ~Views() override { TPluginServices::Instance().Shutdown(); }

    // A view in a tile, with the whole range of grey.
    std::shared_ptr<TDicomViewItem> Show(const std::shared_ptr<TestImageItem>& image, TestViewPort& viewPort)
    {
        image->LoadBuffer(0);
        auto view = TDicomViewItem::Create(image, 0);
        // With window 256 and level 128 a stored grey comes out unchanged: 50 stays 50 on the
        // screen. A view without a window setting skips this step.
        if (const auto window =
                std::dynamic_pointer_cast<TWindowLevelFS>(view->FindFilterSetting(filterid::WindowLevel)))
            EditValues(*window, nullptr, [](WindowLevelValues& v) {
                v.window = 256;
                v.level = 128;
            });
        view->SetStateLoaded(false);
        viewPort.resize(40, 30);
        viewPort.item = view;
        view->SetViewPort(&viewPort);
        return view;
    }
    static QImage Paint(IViewItem& view)
    {
        QImage screen(view.GetRenderSize(), QImage::Format_RGB32);
        // Red stays where the view paints nothing. Its green part is 0, so Middle(), which reads
        // green, can't mistake an unpainted screen for one of the expected greys.
        screen.fill(Qt::red);
        QPainter painter(&screen);
        view.Paint(painter);
        return screen;
    }
    static int Middle(const QImage& picture)
    {
        return qGreen(picture.pixel(picture.width() / 2, picture.height() / 2));
    }

    // The pool hands these bytes out again.
    static void FillPool(QSize size)
    {
        const auto allocator = FindService<IBufferAllocator>();
        // Keeps all sixteen buffers alive until they are filled. If each were released at once,
        // the pool could give out the same one again, and others would stay without the pattern.
        std::vector<std::shared_ptr<IImgBuffer>> used;
        for (int i = 0; i < 8; ++i) {
            used.push_back(allocator->AllocImgBuffer(size.width(), size.height(), 2));
            used.push_back(allocator->AllocBitmapBuffer(size.width(), size.height()));
        }
        for (const auto& buffer : used)
            std::ranges::fill(buffer->GetMemory(), kLeftover);
    }
    static bool HasLeftovers(const QImage& picture)
    {
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                if (qRed(picture.pixel(x, y)) == kLeftover && qGreen(picture.pixel(x, y)) == kLeftover)
                    return true;
        return false;
    }

    std::shared_ptr<TroubledFilter> troubled = std::make_shared<TroubledFilter>();
    std::shared_ptr<BrighteningFilter> brighter = std::make_shared<BrighteningFilter>("{1}");
    std::shared_ptr<BrighteningFilter> brightest = std::make_shared<BrighteningFilter>("{2}");
    RepaintingViewPort viewPort;
};

}

// The screen of the tests is a small one.
TEST(MonitorDPI, IsReplacedWhenTheScreenIsTooSmall)
{
    // A stored 70 is kept, while 96 and 0 both have to be answered with kMonitorDPI. The file is
    // read back because the answer must be stored there too.
    const std::pair<const char*, int> cases[] = {{"70", 70}, {"96", kMonitorDPI}, {"0", kMonitorDPI}};
    for (const auto& [stored, dpi] : cases) {
        QFile file(DataPath(kDisplayIni));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(QByteArray("[DISPLAY_CHARACTERISTIC]\r\nMonitorDPI=") + stored + "\r\n");
        file.close();
        EXPECT_EQ(ReadMonitorDPI(), dpi) << stored;
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        EXPECT_TRUE(file.readAll().contains("MonitorDPI=" + QByteArray::number(dpi))) << stored;
        file.close();
        file.remove();
    }
}

TEST_F(Views, ShowTheirFrameAndWhatChangesIt)
{
    const auto view = Show(MakeImage(Description(20, 20), 3), viewPort);
    EXPECT_EQ(view->GetRenderSize(), QSize(40, 30));
    EXPECT_NEAR(Middle(Paint(*view)), 50, 1);
    EXPECT_EQ(view->Render(), RenderResult::NothingToDo);

    // -1 goes back to the last frame, number 2, whose grey is 50 + 2 * 40 = 130. Frame 3 lands on
    // frame 0 and its 50, which the inversion below turns into 255 - 50 = 205.
    const std::pair<int, int> frames[] = {{1, 90}, {-1, 130}, {3, 50}}; // past the end comes the first
    for (const auto& [frame, grey] : frames) {
        view->SetFrameIndex(frame);
        EXPECT_NEAR(Middle(Paint(*view)), grey, 1) << frame;
    }

    const auto window =
        std::dynamic_pointer_cast<TWindowLevelFS>(view->FindFilterSetting(filterid::WindowLevel));
    const auto placed = view->GetTransformInfo();
    EditValues(*window, nullptr, [](WindowLevelValues& v) { v.inverse = true; });
    EXPECT_NEAR(Middle(Paint(*view)), 205, 1);
    EXPECT_EQ(view->GetTransformInfo(), placed) << "the image wasn't placed again";

    viewPort.resize(60, 60);
    view->ViewPortChanged(viewPort);
    EXPECT_EQ(Paint(*view).size(), QSize(60, 60));
    EXPECT_NEAR(Middle(Paint(*view)), 205, 1);
}

TEST_F(Views, AreRenderedForOthersWithoutBeingChanged)
{
    for (const int samples : {1, 3}) {
        const auto view = Show(MakeImage(Description(20, 20, samples)), viewPort);
        const QImage before = Paint(*view);
        const auto transform = view->GetTransformInfo();

        // Also at the size that the view has already.
        for (const QSize size : {QSize(200, 100), view->GetRenderSize()}) {
            FillPool(size);
            const auto target =
                FindService<IBufferAllocator>()->AllocBitmapBuffer(size.width(), size.height());
            for (const bool withDrawings : {false, true}) {
                std::ranges::fill(target->GetMemory(), kLeftover);
                EXPECT_EQ(view->FilterInto(*target, withDrawings, {}, 96), RenderResult::Done);
                EXPECT_NEAR(Middle(target->GetImage()), 50, 1);
                EXPECT_FALSE(HasLeftovers(target->GetImage()));
                // The corner lies beside the square image, so it is white only if TroubledFilter
                // has drawn its dot.
                EXPECT_EQ(qGreen(target->GetImage().pixel(0, 0)) == 255, withDrawings);
            }
            EXPECT_FALSE(troubled->drewForScreen);
        }
        EXPECT_EQ(view->GetRenderSize(), before.size());
        EXPECT_EQ(view->GetTransformInfo(), transform);
        EXPECT_EQ(Paint(*view), before);
        // The exports have left the flag false. It is true now because the last Paint() ran the
        // drawing again, for the screen.
        EXPECT_TRUE(troubled->drewForScreen);
        view->InitDestroy();
    }
}

TEST_F(Views, EnhanceThePixelsOfTheirFrameOnce)
{
    const auto view = Show(MakeImage(Description(20, 20), 2), viewPort);
    const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(20, 20);
    const auto setting = brighter->CreateFilterSetting();
    setting->Changed(nullptr);
    EXPECT_EQ(view->FilterInto(*target, false, {setting}, 96), RenderResult::Done);
    EXPECT_NEAR(Middle(target->GetImage()), 60, 1);
    EXPECT_NEAR(Middle(Paint(*view)), 50, 1) << "that was for others";

    // Now the settings belong to the view, so screen and export both show 50 + 10 + 10 = 70. An
    // export that applied the filters again to pixels already brightened would show 90.
    brighter->CreateFilterSetting()->Reset(*view);
    brightest->CreateFilterSetting()->Reset(*view);
    EXPECT_NEAR(Middle(Paint(*view)), 70, 1);
    EXPECT_EQ(view->FilterInto(*target, false, {}, 96), RenderResult::Done);
    EXPECT_NEAR(Middle(target->GetImage()), 70, 1);

    // The failing filter has already written its pixels. The next attempt must not count them or
    // those of the other filter twice: frame 1 gives 90 + 10 + 10 = 110, not 120.
    brightest->fails = true;
    view->SetFrameIndex(1);
    EXPECT_EQ(view->Render(), RenderResult::Failed);
    brightest->fails = false;
    EXPECT_NEAR(Middle(Paint(*view)), 110, 1);
}

TEST_F(Views, AreBlackBesideTheImage)
{
    // Low values are bright in MONOCHROME1, so a background that is filled with zeros before the
    // conversion would come out white.
    PixelDescription inverted = Description(20, 20);
    inverted.photometricInterpretation = "MONOCHROME1";
    for (const PixelDescription& description : {Description(20, 20), inverted, Description(20, 20, 3)}) {
        const auto view = Show(MakeImage(description), viewPort);
        const auto transform =
            std::dynamic_pointer_cast<TLTransformationFS>(view->FindFilterSetting(filterid::Transformation));
        // In the middle, partly outside, and gone.
        for (const double centre : {0.0, 0.5, 8.0, 1000.0}) {
            // Grey 50 isn't black, inverted or not. Black at (20, 15) therefore means that the
            // image is elsewhere, which is expected at centre 1000 only; at 8 it still reaches
            // that pixel.
            EditValues(*transform, nullptr, [&](TransformationValues& v) {
                v.zoomFactor = 0.5;
                v.centre = {centre, centre};
            });
            // The pool is made dirty before the view gives up its buffers, so that the next
            // picture is made in buffers with old bytes.
            FillPool(view->GetRenderSize());
            view->ReleaseBuffers();
            const QImage picture = Paint(*view);
            EXPECT_FALSE(HasLeftovers(picture)) << centre;
            EXPECT_EQ(picture.pixel(39, 0), qRgb(0, 0, 0)) << centre;
            EXPECT_EQ(picture.pixel(20, 15) == qRgb(0, 0, 0), centre == 1000) << centre;
        }
        view->InitDestroy();
    }
}

TEST_F(Views, MayBeChangedWhileTheyAreRendered)
{
    FindService<TFilterThreadV2>()->Pause();
    const auto image = MakeImage(Description(1100, 1100));
    image->modality = "CR";
    const auto view = Show(image, viewPort);
    ASSERT_EQ(view->Render(), RenderResult::Done);
    const QImage before = Paint(*view);
    const auto window = view->FindFilterSetting(filterid::WindowLevel);
    const auto transform = view->GetTransformInfo();

    // The user sees nothing of a picture that is made for others, with a setting of its own.
    const auto inverted = std::dynamic_pointer_cast<TWindowLevelFS>(window->Clone());
    EditValues(*inverted, nullptr, [](WindowLevelValues& v) { v.inverse = true; });
    const auto changed = std::dynamic_pointer_cast<TWindowLevelFS>(window->Clone());
    EditValues(*changed, nullptr, [](WindowLevelValues& v) { v.level = 78; });
    // Runs in another thread in the middle of FilterInto(). It must find the view's own window,
    // transform and size, not those of the export, and then it replaces the window for good.
    troubled->meanwhile = [&] {
        EXPECT_EQ(view->FindFilterSetting(filterid::WindowLevel), window);
        EXPECT_EQ(view->GetTransformInfo(), transform);
        EXPECT_EQ(view->GetRenderSize(), before.size());
        view->GetFilterSettings().PutSetting(changed);
    };
    const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(90, 70);
    image->SetLoaded(false); // new: it will be stored with the window that the user saw
    EXPECT_EQ(view->FilterInto(*target, true, {inverted}, 96), RenderResult::Done);
    QCoreApplication::processEvents();
    EXPECT_FALSE(image->UserValue().has_value());
    EXPECT_NEAR(Middle(target->GetImage()), 205, 1);
    EXPECT_EQ(Paint(*view), before) << "stays until the view is rendered again";
    EXPECT_EQ(view->FindFilterSetting(filterid::WindowLevel), changed);

    // A new size comes with the next picture.
    troubled->meanwhile = [&] { view->SetRenderSize(QSize(60, 50), kMonitorDPI); };
    // The size changes during the first render, so that picture is outdated at once and the second
    // render must be Done as well, not NothingToDo. With level 78 the grey is 50 - 78 + 128 = 100.
    EXPECT_EQ(view->Render(), RenderResult::Done);
    EXPECT_EQ(view->Render(), RenderResult::Done);
    EXPECT_EQ(Paint(*view).size(), QSize(60, 50));
    EXPECT_NEAR(Middle(Paint(*view)), 100, 1);
}

TEST_F(Views, LoadPixelsThatWereGivenUp)
{
    const auto image = MakeImage(Description(1100, 60), 2);
    image->modality = "CR";
    const auto view = Show(image, viewPort);
    const auto giveUp = [&](int frame) {
        image->AdoptBuffer(frame);
        image->ClearBufferIntf(frame);
    };
    giveUp(0);
    EXPECT_EQ(view->Render(), RenderResult::Done);

    // Frames that are still there aren't decoded again.
    for (const int frame : {1, 0, 1}) {
        view->SetFrameIndex(frame);
        EXPECT_EQ(view->Render(), RenderResult::Done);
    }
    // Three decodings: frame 0 in Show(), frame 0 again after it was given up, and frame 1 at its
    // first turn. The later turns of 0 and 1 find their pixels.
    EXPECT_EQ(image->decodedFrames, 3);

    // The tile tells of one that can't be read.
    giveUp(1);
    image->onLoadFrame = [](int, PixelBlockPtr&) { return TAcquisitionStatus::acqCodecFailure; };
    view->Invalidate();
    // Set to zero after Invalidate(), so that only the failed render counts, which has to ask for
    // exactly one repaint.
    viewPort.repaints = 0;
    EXPECT_EQ(view->Render(), RenderResult::Failed);
    EXPECT_EQ(viewPort.repaints, 1);
    EXPECT_EQ(Paint(*view).pixel(0, 0), qRgb(255, 0, 0)) << "no picture is painted";
}

TEST_F(Views, KeepTheFramesOfAFilmThatWereSeenLast)
{
    // Two bytes per pixel are counted although the source has 8 bits, so a frame takes 800 bytes
    // and the limit of 3200 holds four.
    constexpr int kFrameSize = 20 * 20 * 2;
    const auto films = std::make_shared<TFilmFrames>(4 * kFrameSize);
    const ScopedService<TFilmFrames> service(films);
    const auto image = MakeImage(Description(20, 20), 5);
    const auto inMemory = [&] {
        std::vector<int> frames;
        for (int frame = 0; frame < image->GetFrameCount(); ++frame)
            if (image->GetImageBuffer(frame))
                frames.push_back(frame);
        return frames;
    };
    RepaintingViewPort otherTile;
    const auto other = Show(image, otherTile); // stays at the first frame
    Paint(*other);
    const auto view = Show(image, viewPort);
    image->decodedFrames = 0;
    // Frames 0 to 3 fill the limit. For frame 4 one has to go: 0 was loaded first but is still
    // shown in the other tile, so it is 1. Frame 3 is then still in memory, which makes four
    // decodings for five turns.
    for (const int frame : {1, 2, 3, 4, 3}) {
        view->SetFrameIndex(frame);
        EXPECT_NEAR(Middle(Paint(*view)), 50 + 40 * frame, 1);
    }
    EXPECT_EQ(inMemory(), std::vector({0, 2, 3, 4}));
    EXPECT_EQ(image->decodedFrames, 4);

    films->ReleaseOthers();
    // Only frames that a view shows survive: 0 in the other tile and 3 in this one. Once the other
    // view is destroyed, nothing holds 0 any longer.
    EXPECT_EQ(inMemory(), std::vector({0, 3}));
    other->InitDestroy();
    films->ReleaseOthers();
    EXPECT_EQ(inMemory(), std::vector({3}));
}

TEST_F(Views, AreCopiedWithTheirSettings)
{
    const ScopedService<IViewFactory> factory(std::make_shared<TDicomViewFactory>());
    const auto view = Show(MakeImage(Description(20, 20), 2), viewPort);
    const auto windowOf = [](IViewItem& item) {
        return std::dynamic_pointer_cast<TWindowLevelFS>(item.FindFilterSetting(filterid::WindowLevel));
    };
    EditValues(*windowOf(*view), nullptr, [](WindowLevelValues& v) { v.inverse = true; });
    // Switched off so that the copy has to take over this as well: an active annotation would put
    // a white dot at (0, 0) of the copy's picture and make it differ.
    view->FindFilterSetting(filterid::Annotation)->SetActive(false);
    const QImage before = Paint(*view);

    const auto copy = TViewItemCloner::CloneViewItem(view);
    EXPECT_EQ(copy->GetDataItem(), view->GetDataItem());
    const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(40, 30);
    EXPECT_EQ(copy->FilterInto(*target, true), RenderResult::Done);
    EXPECT_EQ(target->GetImage(), before);
    // Changes to the copy must not reach the original: they share the data item, but neither the
    // window setting nor the frame index.
    EditValues(*windowOf(*copy), nullptr, [](WindowLevelValues& v) { v.inverse = false; });
    copy->SetFrameIndex(1);
    EXPECT_EQ(Paint(*view), before);

    EXPECT_THROW(TViewItemCloner::CloneViewItem(nullptr), Exception);
    view->InitDestroy();
    EXPECT_THROW(TViewItemCloner::CloneViewItem(view), Exception);
}

TEST_F(Views, NeverShowAPictureThatFailed)
{
    const auto view = Show(MakeImage(Description(20, 20), 2), viewPort);
    // In this category the filter helps to make the image itself, so its failure fails the whole
    // render. A failing annotation is treated differently, as the next test shows.
    const auto broken = std::make_shared<TroubledFilter>(filtercategory::WindowLevel);
    broken->SetID(GetFilterList()->GetCount());
    broken->CreateFilterSetting()->Reset(*view);
    for (const auto trouble : {TroubledFilter::Fails, TroubledFilter::Raises}) {
        // Each round starts with a good picture of frame 0, so that there is an old one that could
        // wrongly be shown when frame 1 fails.
        broken->trouble = TroubledFilter::None;
        view->SetFrameIndex(0);
        EXPECT_NEAR(Middle(Paint(*view)), 50, 1);

        broken->trouble = trouble;
        FillPool(view->GetRenderSize());
        view->SetFrameIndex(1);
        EXPECT_EQ(view->Render(), RenderResult::Failed);
        EXPECT_EQ(Paint(*view).pixel(20, 15), qRgb(255, 0, 0)) << "nothing is painted, nor the last frame";
        const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(50, 50);
        EXPECT_EQ(view->FilterInto(*target, true, {}, 96), RenderResult::Failed);
    }
    broken->trouble = TroubledFilter::None;
    // No Invalidate() is needed: the failed picture must not count as finished, and the next
    // Paint() renders frame 1 by itself.
    EXPECT_NEAR(Middle(Paint(*view)), 90, 1);
    EXPECT_FALSE(HasLeftovers(Paint(*view)));
}

TEST_F(Views, ShowTheirImageWhenADrawingFails)
{
    const auto view = Show(MakeImage(Description(20, 20), 2), viewPort);
    for (const auto trouble : {TroubledFilter::Fails, TroubledFilter::Raises}) {
        troubled->trouble = trouble;
        view->Invalidate();
        const int runs = troubled->runs;
        EXPECT_EQ(view->Render(), RenderResult::Done);
        EXPECT_NEAR(Middle(Paint(*view)), 50, 1);
        EXPECT_TRUE(view->IsUpToDate());
        EXPECT_EQ(troubled->runs, runs + 1) << "not tried again for the same picture";
        // On the screen the image counts even without its drawing, but an export that lacks one is
        // reported as failed, so the caller can't take it for complete.
        const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(50, 50);
        EXPECT_EQ(view->FilterInto(*target, true, {}, 96), RenderResult::Failed);
    }
}

TEST_F(Views, ArePaintedAgainWhenAnotherThreadHasDecodedThem)
{
    const auto image = MakeImage(Description(20, 20));
    const auto view = Show(image, viewPort);
    image->AdoptBuffer(0);
    image->ClearBufferIntf(0);
    ASSERT_EQ(image->AcquireBuffer(0), nullptr);

    std::atomic<bool> isDecoding = false;
    std::atomic<bool> goOn = false;
    image->onLoadFrame = [&, decode = image->onLoadFrame](int frame, PixelBlockPtr& pixels) {
        isDecoding = true;
        goOn.wait(false);
        return decode(frame, pixels);
    };
    std::jthread loader([&] { image->LoadBuffer(0); });
    // EXPECT rather than ASSERT: returning early would leave the loader waiting for goOn, and the
    // destructor of the jthread would join it forever. Paint() must come back without pixels too;
    // if it waited for the decoder, the test would hang, since goOn is set only afterwards.
    EXPECT_TRUE(WaitFor([&] { return isDecoding.load(); }));
    EXPECT_EQ(Paint(*view).pixel(20, 15), qRgb(255, 0, 0)) << "nothing to paint yet";
    goOn = true;
    goOn.notify_all();
    loader.join();

    viewPort.repaints = 0;
    EXPECT_TRUE(WaitFor([&] { return viewPort.repaints > 0; }));
    EXPECT_NEAR(Middle(Paint(*view)), 50, 1);
}

TEST_F(Views, RenderInTheirThreadWhileTheUserWorks)
{
    std::vector<std::unique_ptr<RepaintingViewPort>> tiles;
    std::vector<std::shared_ptr<TDicomViewItem>> views;
    for (int i = 0; i < 4; ++i) {
        const auto image = MakeImage(Description(1100, 300), 2);
        image->modality = "CR";
        tiles.push_back(std::make_unique<RepaintingViewPort>());
        views.push_back(Show(image, *tiles.back()));
        ASSERT_TRUE(views.back()->UsesFilterThread());
    }
    const auto thread = FindService<TFilterThreadV2>();

    tiles[0]->repaints = 0;
    thread->Enqueue(views[0]);
    const QDeadlineTimer firstPicture(20000);
    // No events are processed here, so the repaint has to be asked for by another thread than this
    // one.
    while (tiles[0]->repaints == 0 && !firstPicture.hasExpired())
        std::this_thread::yield();
    EXPECT_GT(tiles[0]->repaints, 0) << "the picture is ready, and nobody paints it";
    EXPECT_TRUE(views[0]->IsUpToDate());

    // Whatever it meets, a finished picture is one of the image.
    const auto exportPicture = [](IViewItem& view) {
        const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(30, 20);
        std::ranges::fill(target->GetMemory(), kLeftover);
        const RenderResult result = view.FilterInto(*target, true, {}, 96);
        if (result == RenderResult::PixelsMissing)
            return; // just being decoded by another thread
        EXPECT_EQ(result, RenderResult::Done);
        const int grey = Middle(target->GetImage());
        EXPECT_TRUE(std::abs(grey - 50) <= 1 || std::abs(grey - 90) <= 1) << grey;
        EXPECT_FALSE(HasLeftovers(target->GetImage()));
    };
    // Has its own pointers to views 1 to 3. View 0 is left out because the loop below destroys and
    // replaces it, and reading that element of the shared vector meanwhile would be a race.
    std::jthread exporter([&, views = std::vector(views.begin() + 1, views.end())](std::stop_token stop) {
        for (int i = 0; !stop.stop_requested(); ++i)
            exportPicture(*views[i % views.size()]);
    });

    const QDeadlineTimer end(1500);
    // Four views and five actions have no common divisor, so within 20 turns each view meets each
    // action.
    for (int i = 0; !end.hasExpired(); ++i) {
        TDicomViewItem& view = *views[i % views.size()];
        const auto transform =
            std::dynamic_pointer_cast<TLTransformationFS>(view.FindFilterSetting(filterid::Transformation));
        switch (i % 5) {
        case 0:
            view.SetRenderSize(QSize(40 + i % 7, 30), kMonitorDPI);
            break;
        case 1:
            view.SetFrameIndex(i / 5 % 2);
            break;
        case 2:
            EditValues(*transform, nullptr, [&](TransformationValues& v) { v.zoomFactor = 1 + i % 3; });
            break;
        case 3:
            Paint(view);
            break;
        default:
            exportPicture(view);
        }
        thread->Enqueue(views[i % views.size()]);
        // Every fiftieth turn view 0 is destroyed without waiting for the filter thread, which may
        // still have it in its queue. A new image and view take over its tile.
        if (i % 50 == 49) { // one goes while it may be rendered
            views[0]->InitDestroy();
            const auto image = MakeImage(Description(1100, 300), 2);
            image->modality = "CR";
            views[0] = Show(image, *tiles[0]);
        }
    }
    // Assigning an empty jthread asks the old one to stop and joins it. That has to happen before
    // the views it exports are destroyed below.
    exporter = {};
    // In the end each shows its last state.
    for (const auto& view : views) {
        // Frame 1 has grey 90. Its picture may take a while to come from the filter thread, so
        // painting is repeated for up to 20 seconds. The check after the loop tells success from a
        // timeout.
        view->SetFrameIndex(1);
        const QDeadlineTimer deadline(20000);
        while (std::abs(Middle(Paint(*view)) - 90) > 1 && !deadline.hasExpired())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_NEAR(Middle(Paint(*view)), 90, 1);
        view->InitDestroy();
    }
}
