/*
 * Checks which lines the scout service draws on one image for the slices shown in the area beside
 * it. The fixture registers the services, opens a window with two areas and fills them with
 * made-up images whose planes are known, so the row of every line can be worked out by hand. A
 * test then changes the shown view, the frame, the settings or the images, and Expect waits until
 * the lines read back from the filter setting match. Configuration and services are shared by the
 * whole process, so the destructor puts them back.
 */
#include "filters/scout/ScoutService.h"

#include "data/buffers/BufferAllocator.h"
#include "data/container/DataContainer.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/gui/GUIManager.h"
#include "support/StandardFilters.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"
#include "support/WaitFor.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/views/DicomViewFactory.h"
#include "viewer/views/FilterThread.h"
#include "viewer/window/ViewerWindows.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

constexpr int kSlices = 20;

// Two areas side by side: the left one shows a sagittal image, on which axial slices are horizontal lines.
class Scouts : public testing::Test
{
protected:
    Scouts()
    {
        // Everything is registered before InitializeAll, and windows are made only after it,
        // because their areas and views work with these services.
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        services.Register<IDataContainer2>(container);
        RegisterStandardFilters(services);
        const auto filter = std::make_shared<TScoutFilter>();
        services.Register<IFilter>(filter);
        services.Register<TFilterThreadV2>(std::make_shared<TFilterThreadV2>());
        services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
        services.Register<IGUIManager>(gui);
        services.Register<IViewerWindows>(windows);
        services.Register(std::make_shared<TScoutService>(filter));
        services.InitializeAll();

        IViewerWindow& window = windows->CreateViewerWindow();
        window.GetSeriesGrid().SetLayout(2, 1);
        left = window.GetSeriesGrid().GetSeriesArea(0);
        right = window.GetSeriesGrid().GetSeriesArea(1);

        AddImage(1, 1, {"0\\-49.5\\99.5", "0\\1\\0\\0\\0\\-1"});
        // As 7 and 20 have no common factor, i * 7 % 20 meets each index once: the slices arrive
        // as 1, 8, 15, 2 and so on. The expected lines therefore depend on sorting and not on the
        // order of arrival.
        for (int i = 0; i < kSlices; ++i) // in no order
            AddImage(2, (i * 7) % kSlices + 1, AxialPlane((i * 7) % kSlices));
        std::vector<Plane> planes;
        for (int i = 0; i < kSlices; ++i)
            planes.push_back(AxialPlane(i));
        AddFilm(3, planes);
        Series(1)->Connect(left);
        Series(2)->Connect(right);
        // Views count from 0, so this is slice 5, the focused line the tests start with.
        right->ShowView(4);
    }
    ~Scouts() override
    {
        // The tests change the global settings, which would otherwise carry over into the next
        // test.
        ScoutConfig().SetDefaults();
        while (windows->GetCount() > 0)
            windows->GetWindow(0)->Close();
        // Closed windows may be deleted through posted events. These are handled now, while the
        // container and the services still exist.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        // The images point to data sets owned by m_headers, which is destroyed before the
        // container, so the images have to go first.
        container->GetPatientsList().ClearAll();
        TPluginServices::Instance().Shutdown();
    }

    struct Plane
    {
        QByteArray position;
        QByteArray orientation;
    };
    // 4 mm apart; the first one 10 mm below the upper edge of the sagittal image.
    static Plane AxialPlane(int index)
    {
        // The sagittal image starts at z = 99.5 and runs downwards, so a plane at z lies at row
        // 100 - z. Index 0 is at z = 90 and row 10, index 4 at z = 74 and row 26, index 19 at z =
        // 14 and row 86.
        return {"-50\\-50\\" + QByteArray::number(90 - 4 * index), "1\\0\\0\\0\\1\\0"};
    }

    std::shared_ptr<TSeries> Series(int number)
    {
        // The same number leads to the same series each time. The UID has to agree with the one
        // Add writes into the image.
        return container->GetOrAddSeries(
            TDicomIdfrs::CreateForSeries("4711", "Roe", "1.2", QString("1.2.%1").arg(number)));
    }
    void AddImage(int series, int number, const Plane& plane) { Add(series, number, {plane}); }
    void AddFilm(int series, const std::vector<Plane>& planes) { Add(series, 1, planes); }

    // "label row" of each line on the left image, the focused one marked.
    QStringList Lines(ISeriesArea& area)
    {
        QStringList lines;
        const auto setting = std::dynamic_pointer_cast<TScoutFS>(
            area.GetViewPort(0)->GetViewItem()->FindFilterSetting(filterid::ScoutLines));
        // An image without a setting for scout lines counts as one without lines.
        for (const ScoutLine& line : setting ? setting->GetValues().lines : std::vector<ScoutLine>())
            lines << QStringLiteral("%1: %2%3")
                         .arg(line.label)
                         .arg(line.line.y1())
                         .arg(line.colour == ScoutConfig().FocusedLineColor ? "!" : "");
        return lines;
    }

    void Expect(ISeriesArea& area, const QStringList& lines)
    {
        // The lines may come later than the call that causes them, so the comparison is repeated
        // until it holds or the wait runs out.
        EXPECT_TRUE(WaitFor([&] { return Lines(area) == lines; })) << Lines(area).join(", ").toStdString();
    }

    std::shared_ptr<TDataContainer2> container = std::make_shared<TDataContainer2>();
    std::shared_ptr<TGUIManager> gui = std::make_shared<TGUIManager>();
    std::shared_ptr<TViewerWindows> windows = std::make_shared<TViewerWindows>();
    ISeriesArea* left = nullptr;
    ISeriesArea* right = nullptr;

private:
    void Add(int series, int number, const std::vector<Plane>& planes)
    {
        auto header = MakeHeader({{tag::PixelSpacing, "1\\1"}});
        // One item for each frame, so that a film carries a plane per frame and a single image has
        // just one.
        for (const Plane& plane : planes) {
            TDataset& groups = header->MakeSequence(tag::PerFrameFunctionalGroupsSequence)
                                   .Add()
                                   .MakeSequence(tag::PlanePositionSequence)
                                   .Add();
            groups.SetString(tag::ImagePositionPatient, plane.position);
            groups.SetString(tag::ImageOrientationPatient, plane.orientation);
        }
        PixelDescription description;
        description.rows = description.columns = 100;
        description.bitsAllocated = description.bitsStored = 8;
        description.highBit = 7;
        description.photometricInterpretation = "MONOCHROME2";
        const auto image = std::make_shared<TestImageItem>(description, static_cast<int>(planes.size()));
        image->dataset = header.get();
        image->modality = "CT";
        image->instanceNumber = number;
        image->seriesNumber = QString::number(series);
        // All images share this frame of reference. Without it, positions in different series
        // could not be compared, and the last step of the first test relies on that.
        image->frameOfReferenceUID = "1.2.3";
        image->identity.studyInstanceUID = "1.2";
        image->identity.seriesInstanceUID = QString("1.2.%1").arg(series);
        // Moving the pointer leaves the data set at its address, so image->dataset stays valid.
        m_headers.push_back(std::move(header));
        // The growing number of headers gives each instance a key of its own, across all series.
        const int key = static_cast<int>(m_headers.size());
        Series(series)->Add(std::make_shared<TInstance>(NodeKeys{.instance = key}, image));
    }

    std::vector<std::unique_ptr<TDataset>> m_headers;
};

}

TEST_F(Scouts, ShowTheEndsOfAStackAndWhereTheUserIs)
{
    // The list holds the last slice, the first one and then the focused one, which is drawn above
    // the others if they overlap.
    Expect(*left, {"20: 86", "1: 10", "5: 26!"});
    Expect(*right, {});
    right->ShowView(19);
    // A focused slice that is also an end of the stack gets one line and not two.
    Expect(*left, {"1: 10", "20: 86!"});

    // The frames of a film are slices like others.
    Series(3)->Connect(right);
    right->ShowView(0);
    Expect(*left, {"20: 86", "1: 10!"});
    right->GetViewPort(0)->GetViewItem()->SetFrameIndex(4);
    gui->SetActiveViewPort(right->GetViewPort(0));
    Expect(*left, {"20: 86", "1: 10", "5: 26!"});

    // Now the user is in the left area, so its own lines go. The right one gets a line from it
    // only with the mode InAllSeries.
    left->ShowView(0);
    Expect(*left, {});
    Expect(*right, {});
    ScoutConfig().ScoutMode = ScoutLines::InAllSeries;
    // Seen from an axial slice the sagittal image is an upright line, so the number is one of its
    // ends and not a row: y = 50 lies at 50 + 50 + 0.5 = 100.5.
    Expect(*right, {"1: 100.5!"});
    ScoutConfig().ScoutMode = ScoutLines::None;
    Expect(*right, {});

    // The line is brought back first, so that its going can be put down to the cleared frame of
    // reference.
    ScoutConfig().ScoutMode = ScoutLines::InAllSeries;
    Expect(*right, {"1: 100.5!"});
    const auto image = left->GetViewPort(0)->GetViewItem()->GetImageItem();
    std::dynamic_pointer_cast<TestImageItem>(image)->frameOfReferenceUID.clear();
    ScoutConfig().ShowSeriesNo = true; // any change
    Expect(*right, {});
}

TEST_F(Scouts, FollowTheFrameOfAFilmThatIsNotActive)
{
    ScoutConfig().ScoutMode = ScoutLines::InAllSeries;
    // The second frame starts 5 mm lower, so every line moves up by 5 rows: 86 becomes 81.
    AddFilm(4, {{"0\\-49.5\\99.5", "0\\1\\0\\0\\0\\-1"}, {"0\\-49.5\\94.5", "0\\1\\0\\0\\0\\-1"}});
    Series(4)->Connect(left);
    Expect(*left, {"20: 86", "1: 10", "5: 26!"});
    dynamic_cast<TSeriesArea&>(*left).ShowFrame(*left->GetViewPort(0)->GetViewItem(), 1);
    Expect(*left, {"20: 81", "1: 5", "5: 21!"});
}

TEST_F(Scouts, ASeriesWithoutNumberIsNotTheFirst)
{
    // This slice is in no area and has no series number. The lines must go on coming from series 2
    // alone.
    AddImage(5, 1, AxialPlane(0));
    const auto image = Series(5)->Get(0)->GetDataItem();
    std::dynamic_pointer_cast<TestImageItem>(image)->seriesNumber.clear();
    right->ShowView(5);
    Expect(*left, {"20: 86", "1: 10", "6: 30!"});
}

TEST_F(Scouts, ForgetImagesThatWereTakenOffTheArea)
{
    Expect(*left, {"20: 86", "1: 10", "5: 26!"});
    // With slice 20 gone the stack ends at slice 19, which lies at z = 18 and so at row 82.
    right->GetConnection()->GetViews().DeleteView(19);
    Expect(*left, {"19: 82", "1: 10", "5: 26!"});
}
