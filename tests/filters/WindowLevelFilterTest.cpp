/*
 * Renders a row of four pixels through the window level filter and checks grey levels, colours and
 * the window it settles on. Open gives the view a new setting, which takes its window from the
 * header; where there is none, or frames differ, the window is chosen while rendering. Tools,
 * panel and filter calls change that setting, sometimes by putting a new one in its place. Hence
 * the checks look it up again after a change and render before they ask for what rendering
 * decides.
 */
#include "filters/windowlevel/WindowLevelFilter.h"
#include "filters/windowlevel/WindowLevelTool.h"

#include "FakeView.h"
#include "filters/framework/DualBuffer.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "filters/windowlevel/WindowLevelModule.h"
#include "foundation/frames/ItemOverrides.h"
#include "foundation/ini/Serializer.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/GUIManager.h"
#include "interfaces/MadePicture.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"

#include <QCoreApplication>

#include <gtest/gtest.h>

#include <thread>

namespace {

// Gives curves that can be told apart: the first pivot of number 4 lies at (0.4, 0.5).
class Curves : public ILUTContainer
{
public:
    QString GetServiceName() const override { return {}; }
    ToneCurve GetLutPivots(int index) const override
    {
        ToneCurve curve;
        curve.SetPivot(0, {0.1 * index, 0.5});
        return curve;
    }
};

// A view of 4 x 1 pixels with the values 0, 100, 1000 and 4000.
class WindowLevel : public testing::Test
{
protected:
    // Opens nothing yet, so that a test can first fill the header from which the window is taken.
    WindowLevel()
    {
        m_filter->SetID(0);
        m_image->dataset = &m_header;
        m_view->item = m_image;
        m_view->viewPort = &m_viewPort;
        m_viewPort.item = m_view;
        m_viewPort.resize(100, 100);
        std::ranges::copy(std::to_array<std::uint16_t>({0, 100, 1000, 4000}), m_source.GetWords(0).begin());
        m_image->SetPixelRange(0, {0, 4000});
    }

    // Asked for again after each change, because a drag puts a new setting in the place of the old
    // one.
    std::shared_ptr<TWindowLevelFS> Setting()
    {
        return std::dynamic_pointer_cast<TWindowLevelFS>(m_view->FindFilterSetting(filterid::WindowLevel));
    }
    // Comes after changes of the header: the new setting reads it once, here.
    void Open() { m_filter->CreateFilterSetting()->Reset(*m_view); }
    void SetHeaderWindow(const char* centre, const char* width)
    {
        m_header.SetString(tag::WindowCenter, centre);
        m_header.SetString(tag::WindowWidth, width);
    }
    // The red part of the pixels.
    std::vector<int> Render()
    {
        // Works on the calling thread and overwrites the target, so compare or copy the result
        // before the next rendering.
        EXPECT_TRUE(m_filter->ApplyFilter(m_view.get(), &m_source, m_target, Setting().get()));
        std::vector<int> levels;
        for (int x = 0; x < 4; ++x)
            levels.push_back(qRed(m_target.GetImage().pixel(x, 0)));
        return levels;
    }

    // The image keeps a pointer to it. As the first member it is destroyed last.
    TDataset m_header;
    const std::shared_ptr<TWindowLevelFilter> m_filter = std::make_shared<TWindowLevelFilter>();
    const std::shared_ptr<TestImageItem> m_image = std::make_shared<TestImageItem>(PixelDescription{.rows = 1,
        .columns = 4,
        .bitsAllocated = 16,
        .bitsStored = 12,
        .highBit = 11,
        .photometricInterpretation = QStringLiteral("MONOCHROME2")});
    // Not const, as one test puts a view with buffers of its own here.
    std::shared_ptr<FakeView> m_view = std::make_shared<FakeView>();
    TestSeriesArea m_area;
    TestViewPort m_viewPort{&m_area};
    TestBuffer m_source{4, 1, 2};
    TestBuffer m_target{4, 1, 4};
};

using Levels = std::vector<int>;

}

TEST_F(WindowLevel, BeginsWithTheWindowOfTheHeader)
{
    struct Case
    {
        const char* centre;
        const char* width;
        double window;
        double level;
    };
    // Of several widths the first one counts. A width of 0 or a missing centre makes the pair
    // useless, and both values stay 0, which leaves the choice to the rendering.
    const Case cases[] = {{"1000", "2000", 2000, 1000}, {"-600.5", "1600\\400", 1600, -600.5},
        {"0", "200", 200, 0}, {"1000", "0", 0, 0}, {"", "200", 0, 0}};
    for (const Case& c : cases) {
        SetHeaderWindow(c.centre, c.width);
        Open();
        EXPECT_EQ(Setting()->GetValues().window, c.window) << c.centre << ' ' << c.width;
        EXPECT_EQ(Setting()->GetValues().level, c.level) << c.centre << ' ' << c.width;
    }
}

TEST_F(WindowLevel, ChoosesAWindowForImagesWithoutOne)
{
    Open();
    // The window spans the pixel range from 0 to 4000: 100 gives 100 / 4000 x 255 = 6.4 and 1000
    // gives 63.75, both cut to whole numbers.
    EXPECT_EQ(Render(), (Levels{0, 6, 63, 255}));
    EXPECT_EQ(Setting()->GetValues().window, 4000);
    EXPECT_TRUE(m_view->IsUpToDate()) << "what it chose is what it shows";

    m_header.SetString(tag::RescaleSlope, "-2");
    m_header.SetString(tag::RescaleIntercept, "100");
    // The range is given in stored values. With the slope of -2 the ends 0 and 100 become 100 and
    // -100, which is a width of 200 around 0.
    m_filter->SetWindowFromRange(*m_view, {0, 100}, SettingScope::View);
    const WindowLevelValues values = Setting()->GetValues();
    EXPECT_EQ(std::pair(values.window, values.level), std::pair(200.0, 0.0));
    EXPECT_EQ(values.rangeHigh - values.rangeLow, 512);
    // The four pixels are now 100, -100, -1900 and -7900, so the first is at the top of the window
    // and the others at or below its bottom.
    EXPECT_EQ(Render(), (Levels{255, 0, 0, 0}));

    // One single value spans no window. The filter has to put up with that, since a choice tried
    // again at each rendering would keep the view out of date.
    m_image->SetPixelRange(0, {0, 0});
    Open();
    Render();
    EXPECT_TRUE(m_view->IsUpToDate()) << "an empty image isn't rendered again and again";
}

TEST_F(WindowLevel, AirIsBlackAmongTheColours)
{
    // The highest value of 12 bits. In MONOCHROME1 high values are dark, so air is the last pixel
    // there and the first one in MONOCHROME2.
    m_source.GetWords(0)[3] = 4095;
    const std::pair<const char*, int> kinds[] = {{"MONOCHROME1", 3}, {"MONOCHROME2", 0}};
    for (const auto& [kind, air] : kinds) {
        PixelDescription description = m_image->GetPixelDescription();
        description.photometricInterpretation = kind;
        m_view->item = std::make_shared<TestImageItem>(description);
        m_filter->SetWindowFromRange(*m_view, {0, 4095}, SettingScope::View);
        // A shift other than 0 shows the grey levels as colours, and then black has to be left to
        // the air.
        EditValues(*Setting(), nullptr, [](WindowLevelValues& values) { values.colourShift = 9; });
        Render();
        // Checks both ways: the air is black, and no other pixel is.
        for (int x = 0; x < 4; ++x)
            EXPECT_EQ(m_target.GetImage().pixel(x, 0) == qRgb(0, 0, 0), x == air) << kind << ' ' << x;
    }
}

TEST_F(WindowLevel, AirOfSignedImagesIsBlackAmongTheColours)
{
    // Signed values lie in the buffer with 32768 added: these are -2000, -1000, 0 and 2047.
    std::ranges::copy(
        std::to_array<std::uint16_t>({30768, 31768, 32768, 34815}), m_source.GetWords(0).begin());
    // In MONOCHROME2 the padding of -2000 lies below the lowest value of the image and is as black
    // as the air at -1000.
    const std::pair<const char*, std::vector<bool>> kinds[] = {
        {"MONOCHROME1", {false, false, false, true}}, {"MONOCHROME2", {true, true, false, false}}};
    for (const auto& [kind, air] : kinds) {
        PixelDescription description = m_image->GetPixelDescription();
        description.photometricInterpretation = kind;
        description.isSigned = true;
        const auto image = std::make_shared<TestImageItem>(description);
        image->SetPixelRange(0, {-1000, 2047}); // without the padding of -2000
        m_view->item = image;
        m_filter->SetWindowFromRange(*m_view, {-1000, 2047}, SettingScope::View);
        EditValues(*Setting(), nullptr, [](WindowLevelValues& values) { values.colourShift = 9; });
        Render();
        for (int x = 0; x < 4; ++x)
            EXPECT_EQ(m_target.GetImage().pixel(x, 0) == qRgb(0, 0, 0), air[x]) << kind << ' ' << x;
    }
}

TEST_F(WindowLevel, HasSoftEndsAgainWhenOneIsChosenAfterAuto)
{
    SetHeaderWindow("1000", "2000");
    m_header.SetString(tag::VOILUTFunction, "SIGMOID");
    Open();
    // With soft ends the lowest pixel isn't quite black: 0 lies at the lower end of the window,
    // where a sigmoid is still above 0.
    const Levels soft = Render();
    m_filter->AutoWindow(*m_view, SettingScope::View);
    // The automatic window has hard ends, although the header still asks for a sigmoid.
    EXPECT_EQ(Render().front(), 0);
    EditValues(*Setting(), nullptr, [](WindowLevelValues& values) { ShowWindow(values, {2000, 1000}); });
    EXPECT_EQ(Render(), soft);

    // The same once more, this time with the window chosen by a drag instead of by its numbers.
    m_filter->AutoWindow(*m_view, SettingScope::View);
    // The tool is handed no filter, so the filter has to be registered as a service before the
    // mouse goes down.
    const ScopedService<IFilter> registered(m_filter);
    TWindowLevelTool tool;
    tool.MouseDown(m_viewPort, {{50, 50}, Qt::LeftButton, Qt::LeftButton, {}});
    tool.MouseUp(m_viewPort, {{60, 50}, Qt::LeftButton, {}, {}});
    EXPECT_GT(Render().front(), 0) << "dragged";
}

TEST_F(WindowLevel, ResetGivesEachImageItsOwnWindow)
{
    TDataset otherHeader;
    otherHeader.SetString(tag::WindowCenter, "-500");
    otherHeader.SetString(tag::WindowWidth, "1500");
    const auto other = std::make_shared<TestImageItem>(m_image->GetPixelDescription());
    other->dataset = &otherHeader;
    SetHeaderWindow("1000", "2000");
    Open();
    EditValues(*Setting(), nullptr, [](WindowLevelValues& v) {
        v.window = 7;
        v.lutNumber = 3;
        v.colourShift = 9;
        v.inverse = true;
    });
    m_filter->ResetWindow(*m_view);
    // One setting shared by two images, as in views that are kept alike. After the reset it
    // mustn't hold on to the window of whichever image was rendered first.
    const auto shared = Setting();
    const auto windowOf = [&](const std::shared_ptr<TestImageItem>& image) {
        m_view->item = image;
        m_view->Settings().PutSetting(shared);
        Render();
        return Setting()->GetValues();
    };
    EXPECT_EQ(windowOf(other).window, 1500);
    // Back to the first image, so a width of 1500 left over from the other one would show here.
    const WindowLevelValues own = windowOf(m_image);
    EXPECT_EQ(own.window, 2000);
    EXPECT_EQ(own.level, 1000);
    EXPECT_EQ(own.lutNumber, 0);
    EXPECT_EQ(own.colourShift, 0);
    // The reset clears curve and colours but keeps the inversion.
    EXPECT_TRUE(own.inverse);
}

TEST_F(WindowLevel, ValuesBelowOneHaveAWindowToo)
{
    // 4000 x 0.00025 = 1, so the whole image lies between 0 and 1. The levels are the same as
    // without a slope, because the window shrinks with the values.
    m_header.SetString(tag::RescaleSlope, "0.00025");
    Open();
    EXPECT_EQ(Render(), (Levels{0, 6, 63, 255}));
    EXPECT_EQ(Setting()->GetValues().window, 1);
    EXPECT_EQ(Setting()->GetValues().level, 0.5);

    // With a window of its own an image is opened before its pixels are known.
    SetHeaderWindow("0.5", "1");
    // The range is unknown while the view is opened and known when it is rendered. The window of
    // the header must survive that.
    m_image->SetPixelRange(0, {});
    Open();
    m_image->SetPixelRange(0, {0, 4000});
    EXPECT_EQ(Render(), (Levels{0, 6, 63, 255}));
    EXPECT_TRUE(m_view->IsUpToDate());

    const ScopedService<IFilter> registered(m_filter);
    TWindowLevelTool tool;
    tool.MouseDown(m_viewPort, {{50, 50}, Qt::LeftButton, Qt::LeftButton, {}});
    tool.MouseUp(m_viewPort, {{60, 46}, Qt::LeftButton, {}, {}});
    // A pixel of the mouse is worth one step of the slope, not a whole unit: 1 + 10 x 0.00025, and
    // 4 pixels up give 0.5 - 4 x 0.00025.
    EXPECT_EQ(Setting()->GetValues().window, 1.0025);
    EXPECT_EQ(Setting()->GetValues().level, 0.499);
}

TEST_F(WindowLevel, FramesHaveTheWindowOfTheirHeaderUntilTheUserChoosesOne)
{
    for (const char* width : {"1000", "2000"}) {
        // Each round adds an item to the same sequence: the first belongs to frame 0 with a width
        // of 1000, the second to frame 1 with 2000.
        TDataset& window = m_header.MakeSequence(tag::PerFrameFunctionalGroupsSequence)
                               .Add()
                               .MakeSequence(tag::FrameVOILUTSequence)
                               .Add();
        window.SetString(tag::WindowCenter, "500");
        window.SetString(tag::WindowWidth, width);
    }
    Open();
    Render();
    EXPECT_EQ(Setting()->GetValues().window, 1000);
    m_view->frame = 1;
    Render();
    EXPECT_EQ(Setting()->GetValues().window, 2000);
    // From here on the width is the user's, and going back to frame 0 mustn't bring its 1000 back.
    EditValues(*Setting(), nullptr, [](WindowLevelValues& v) { v.window = 300; });
    m_view->frame = 0;
    Render();
    EXPECT_EQ(Setting()->GetValues().window, 300);
}

TEST_F(WindowLevel, MarginsAreBlackAlsoWhenInverted)
{
    SetHeaderWindow("2000", "4000");
    Open();
    // The image covers the columns 1 and 2 of the view; 0 and 3 are margin.
    m_view->transform = std::make_shared<TTransformInfo>(
        TTransformInfo::Placement{.imageSize = {2, 1}, .viewSize = {4, 1}, .shown = QRect(1, 0, 2, 1)});
    EditValues(*Setting(), nullptr, [](WindowLevelValues& v) { v.inverse = true; });
    // The pixels 100 and 1000 give 255 - 6 = 249 and 255 - 63 = 192. Were the first column treated
    // as image, its 0 would turn into white.
    EXPECT_EQ(Render(), (Levels{0, 249, 192, 0}));
}

// Also where enlarging has mixed the value of the margin with others, and only there.
TEST_F(WindowLevel, BesideAReformattedVolumeItIsBlack)
{
    // Has to be there before the pixel block below is made, which needs memory for its pixels.
    const ScopedService<IBufferAllocator> allocator(std::make_shared<TestBufferAllocator>());
    // A picture made from a volume, with 0 as the value of what lies beside the volume.
    struct Plane : TestImageItem, IMadePicture
    {
        using TestImageItem::TestImageItem;
        FrameFacts GetFrameFacts(int) const override { return {.padding = PixelRange{0, 0}}; }
        QSizeF GetContentSize() const override { return {}; }
        std::shared_ptr<IDataItem> MakeCopy() override { return nullptr; }
        void TakeNames(IDataItem&) override { }
    };
    const auto plane = std::make_shared<Plane>(m_image->GetPixelDescription());
    plane->onLoadFrame = [](int, PixelBlockPtr& pixels) {
        // Four pixels of two bytes.
        pixels = std::make_shared<TPixelBlock>(4 * 2);
        std::ranges::copy(std::to_array<std::uint16_t>({0, 0, 1000, 4000}), pixels->Words().begin());
        return TAcquisitionStatus::acqLoaded;
    };
    plane->LoadBuffer(0);
    // The enlarged buffer now disagrees with the frame at two places. Pixel 1 is 100 there but
    // margin in the frame, as after mixing, and has to be black. Pixel 2 is 0 there but 1000 in
    // the frame, so it isn't margin.
    m_source.GetWords(0)[2] = 0;
    m_view->item = plane;
    // Image and view have the same size, so that each pixel of the view belongs to the pixel of
    // the frame with the same number.
    m_view->transform =
        std::make_shared<TTransformInfo>(TTransformInfo::Placement{.imageSize = {4, 1}, .viewSize = {4, 1}});
    Open();
    // From -4000 to 4000, so that a 0 of the image itself is a middle grey of about 127 and can't
    // be taken for the black margin.
    EditValues(*Setting(), nullptr, [](WindowLevelValues& v) {
        v.window = 8000;
        v.level = 0;
    });
    const Levels levels = Render();
    EXPECT_EQ(levels[0], 0);
    EXPECT_EQ(levels[1], 0);
    EXPECT_GT(levels[2], 100);
    EXPECT_GT(levels[3], 100);
}

TEST_F(WindowLevel, ADragChangesWidthAndCentre)
{
    SetHeaderWindow("1000", "2000");
    Open();
    // Kept to see that the drag works on a copy.
    const auto before = Setting();
    const ScopedService<IFilter> registered(m_filter);
    TWindowLevelTool tool;
    tool.MouseDown(m_viewPort, {{50, 50}, Qt::LeftButton, Qt::LeftButton, {}});
    tool.MouseMove(m_viewPort, {{60, 45}, {}, Qt::LeftButton, {}});
    // To the right is wider and upwards is a lower centre, a unit for each pixel.
    EXPECT_EQ(Setting()->GetValues().window, 2010);
    EXPECT_EQ(Setting()->GetValues().level, 995);
    // Counted from where the button went down, not from the last move: 20 - 50 = -30 makes 1970.
    tool.MouseUp(m_viewPort, {{20, 90}, Qt::LeftButton, {}, {}});
    EXPECT_EQ(Setting()->GetValues().window, 1970) << "the last place counts";
    // The drag is over, so a move without a button changes nothing.
    tool.MouseMove(m_viewPort, {{90, 90}, {}, {}, {}});
    EXPECT_EQ(Setting()->GetValues().window, 1970);
    EXPECT_EQ(before->GetValues().window, 2000) << "views that shared the old setting keep it";
}

TEST_F(WindowLevel, ADragChangesOnlyWhatItShows)
{
    const ScopedService<IFilter> registered(m_filter);
    // Opens the view again before each drag, so that one result doesn't build on the other.
    const auto drag = [&](QPoint by) {
        Open();
        TWindowLevelTool tool;
        tool.MouseDown(m_viewPort, {{50, 50}, Qt::LeftButton, Qt::LeftButton, {}});
        tool.MouseUp(m_viewPort, {QPoint(50, 50) + by, Qt::LeftButton, {}, {}});
        return GreyWindow{Setting()->GetValues().window, Setting()->GetValues().level};
    };
    m_header.SetString(tag::RescaleSlope, "100");
    SetHeaderWindow("300000", "200000");
    const GreyWindow wider = drag({20, 0});
    EXPECT_GT(wider.width, 200000);
    // A drag straight to the side mustn't touch the centre, not even by rounding.
    EXPECT_EQ(wider.centre, 300000) << "of positron emission";

    // The image now has a table of its own that takes the place of the window. A drag would change
    // numbers that nobody sees, so it has to do nothing.
    m_header.MakeSequence(tag::VOILUTSequence).Add();
    ViewerInternalConfig().UseFirstLut = true;
    EXPECT_EQ(drag({20, 20}), (GreyWindow{200000, 300000})) << "the image shows its own table";
    // The configuration is shared by all tests of the program and has to be put back.
    ViewerInternalConfig().UseFirstLut = false;
}

TEST_F(WindowLevel, TheLastPictureShowsTheLastChange)
{
    const auto overlay = std::make_shared<TDualBuffer>(bufferkind::Overlay, false, QString());
    // The view is made anew on this map, so that its settings have a category and a buffer to be
    // rendered for.
    const auto map = std::make_shared<TFilterCategoryMap>();
    map->AddCategory(filtercategory::WindowLevel, nullptr, overlay);
    m_view = std::make_shared<FakeView>(map);
    m_view->item = m_image;
    SetHeaderWindow("500", "1000");
    Open();

    std::atomic<bool> finished = false;
    std::thread renderer([&] {
        // Both conditions are needed: finished comes after the last change, and a change still
        // pending then has to be rendered before the thread may end.
        while (!finished || m_view->Settings().FirstPendingIndex() >= 0) {
            overlay->ResetChangeCount();
            for (const auto& setting : m_view->Settings().GetActiveSettings(filtercategory::WindowLevel)) {
                // Read before rendering. A change made meanwhile raises the count, so marking this
                // older one as applied leaves the newer change pending. Read afterwards, the count
                // would cover a change that the picture doesn't show.
                const int count = setting->GetChangeCount();
                EXPECT_TRUE(m_filter->ApplyFilter(m_view.get(), &m_source, m_target, setting.get()));
                m_view->Settings().MarkApplied(*setting, count);
            }
        }
    });
    // Changes the setting from this thread while the other one renders it. Now and then the window
    // is also set from a range, which must not win over the edit that follows.
    for (int level = 0; level <= 300; ++level) {
        if (level % 10 == 0)
            m_filter->SetWindowFromRange(*m_view, {0, 1000 + level}, SettingScope::View);
        EditValues(*Setting(), m_view.get(), [&](WindowLevelValues& v) {
            v.window = 200;
            v.level = level;
        });
    }
    finished = true;
    // Past this point the target and the settings belong to this thread alone.
    renderer.join();
    EXPECT_EQ(qRed(m_target.GetImage().pixel(1, 0)), 0); // 100 is below 200 to 400
    EditValues(*Setting(), nullptr, [&](WindowLevelValues& v) { v.level = 100; });
    // The window from 0 to 200 puts 100 in the middle: 127.5, cut to 127.
    EXPECT_EQ(Render()[1], 127);
}

TEST_F(WindowLevel, ThePanelLeavesTheNextImageItsWindow)
{
    const ScopedService<IFilter> filter(m_filter);
    const auto gui = std::make_shared<TGUIManager>();
    const ScopedService<IGUIManager> service(gui);
    TWindowLevelModule panel(nullptr);
    panel.show();
    // The second window is 800 times as wide as the first. The panel's controls are still set for
    // the small values when it arrives, and must not write a limited or rounded number back into
    // the view.
    for (const auto& [slope, width] : {std::pair("0.001", "0.5"), {"1", "400"}}) {
        // No view is active while image and setting change, so the panel meets the new window at
        // once when the view port is activated.
        gui->SetActiveViewPort(nullptr);
        m_header.SetString(tag::RescaleSlope, slope);
        SetHeaderWindow("0", width);
        Open();
        gui->SetActiveViewPort(&m_viewPort);
        EXPECT_EQ(Setting()->GetValues().window, QString(width).toDouble());
    }
}

TEST_F(WindowLevel, AnUnstoredImageIsStoredWithItsWindow)
{
    SetHeaderWindow("1000", "2000");
    Open();
    Render();
    // What rendering wants to store is done later from the event loop, so the events have to run
    // before the check.
    QCoreApplication::processEvents();
    EXPECT_FALSE(m_image->UserValue().has_value());
    // As long as the image counted as loaded, its window wasn't stored. Now the same rendering has
    // to leave centre and width in its overrides.
    m_image->SetLoaded(false);
    Render();
    QCoreApplication::processEvents();
    EXPECT_EQ(OverridesOf(*m_image).GetString(tag::WindowCenter), "1000");
    EXPECT_EQ(OverridesOf(*m_image).GetString(tag::WindowWidth), "2000");
}

TEST_F(WindowLevel, IsStoredWithTheNumberOfItsCurve)
{
    // The file holds the number of the curve, and reading needs this service to get the curve for
    // it.
    const ScopedService<ILUTContainer> curves(std::make_shared<Curves>());
    const QTemporaryDir folder;
    TDataSerializer file(folder.filePath("view.ini"), QStringLiteral("Window"));
    Open();
    EditValues(*Setting(), nullptr, [](WindowLevelValues& v) {
        v.window = 350;
        v.level = -40.25;
        v.lutNumber = 4;
        v.dynamic = 0.5;
        v.inverse = true;
        v.voiLut = 1;
    });
    Setting()->WriteData(file.GetWriter());
    const auto read = std::dynamic_pointer_cast<TWindowLevelFS>(m_filter->CreateFilterSetting());
    read->ReadData(file.GetReader());
    // Starts from what was written, then takes over what isn't stored, so that the whole struct
    // can be compared and a forgotten field shows up.
    WindowLevelValues expected = Setting()->GetValues();
    // The edit set just the number 4; reading fetches the curve that belongs to it.
    expected.curve.SetPivot(0, {0.4, 0.5});
    expected.choice = read->GetValues().choice; // not stored, nor is what follows
    expected.headerFrame = read->GetValues().headerFrame;
    expected.rangeLow = read->GetValues().rangeLow;
    expected.rangeHigh = read->GetValues().rangeHigh;
    expected.isRangeKnown = read->GetValues().isRangeKnown;
    EXPECT_EQ(read->GetValues(), expected);
    {
        const ReadPass pass(file.GetReader());
        EXPECT_EQ(file.GetReader().ReadString("Window", {}), "350") << "whole numbers are written as such";
    }

    // There is no curve 9. The service here would answer with a pivot at 0.9, so finding 0.4 shows
    // that the number is refused and the curve read before is kept.
    EditValues(*Setting(), nullptr, [](WindowLevelValues& v) { v.lutNumber = 9; });
    Setting()->WriteData(file.GetWriter());
    read->ReadData(file.GetReader());
    EXPECT_EQ(read->GetValues().curve, expected.curve);
}
