/*
 * Checks which area of the window a newly loaded series is put into, and how areas left free are
 * filled from the series already there. Load goes through the steps for the first image of a
 * series: it asks for room, lays out the grid for the first series, places the series and only
 * then adds the image to it. The results are read back as a row of series names, with a dash for a
 * free area. The window starts with three areas, and its views take anything but structured
 * reports.
 */
#include "viewer/grid/SeriesPlacement.h"

#include "data/container/DataContainer.h"
#include "data/container/TestWindows.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "support/ScopedService.h"

#include <gtest/gtest.h>

namespace {

class Mammogram : public NumberedImage
{
public:
    explicit Mammogram(int view)
        : m_view(view)
    {
        modality = "MG";
    }
    int GetMammoView() const override { return m_view; }

private:
    int m_view; // 0: an unknown one
};

class ImageViews : public TestViewFactory
{
public:
    int Accepts(const IDataItem& item) const override
    {
        return dynamic_cast<const IImageItem&>(item).GetModality() != "SR";
    }
};

class Placement : public testing::Test
{
protected:
    // As the loader does with the first image of a series. False when there is no room.
    bool Load(const QString& patient, const QString& series, const std::shared_ptr<NumberedImage>& image)
    {
        const auto identifiers = TDicomIdfrs::CreateForInstance(patient, patient, "S", series, series);
        const auto node = m_container->GetOrAddSeries(identifiers);
        const bool hasRoom = m_placement.HasRoom(*node, *image);
        // Only the first series of the first study may change the grid; later ones have to fit
        // into what is there.
        if (hasRoom && m_container->GetPatientsList().GetReadAccess()[0]->Get(0)->GetCount() == 1)
            m_placement.LayOut(*image);
        if (hasRoom)
            m_placement.Place(*node, *image);
        // The image is kept even if there was no room: the series is then loaded but not shown.
        node->Add(std::make_shared<TInstance>(KeysOf(identifiers), image));
        return hasRoom;
    }
    // From area to area.
    static QString ShownIn(const TestGrid& grid)
    {
        QStringList names;
        for (const auto& area : grid.areas) {
            const auto connection = area->GetConnection();
            names << (connection ? connection->GetSeries()->GetIdentifiers().GetSeriesInstanceUID() : "-");
        }
        return names.join(' ');
    }
    QString TakeShown()
    {
        // The names have to be read before the container is emptied, as that also frees the areas
        // for the next case.
        const QString names = ShownIn(m_windows->grid);
        m_container->GetPatientsList().ClearAll();
        return names;
    }

    TSeriesPlacement m_placement;
    std::shared_ptr<TestWindows> m_windows = std::make_shared<TestWindows>(3);
    std::shared_ptr<TDataContainer2> m_container = std::make_shared<TDataContainer2>();
    // Members are made in the order they are declared, so m_windows has to stand above the service
    // that registers it.
    ScopedService<IViewerWindows> m_windowsService{m_windows};
    ScopedService<IViewFactory> m_views{std::make_shared<ImageViews>()};
};

}

TEST_F(Placement, GivesFreeAreasToSeriesOfTheShownPatient)
{
    const auto image = std::make_shared<NumberedImage>();
    for (const char* series : {"A", "B"})
        EXPECT_TRUE(Load("P", series, image));
    // Q is refused although the third area is free, because the window shows P. E is refused
    // further on because nothing is free any more.
    EXPECT_FALSE(Load("Q", "C", image));
    EXPECT_TRUE(Load("P", "D", image));
    EXPECT_FALSE(Load("P", "E", image));
    EXPECT_EQ(TakeShown(), "A B D");

    GUIConfig().MixPatientMode = true;
    // An area that is being updated is passed over, so A goes to the second one. C may stand
    // beside it, as patients may be mixed for now.
    m_windows->grid.areas[0]->updating = true;
    Load("P", "A", image);
    Load("Q", "C", image);
    // The setting is global and has to be put back for the tests that follow.
    GUIConfig().MixPatientMode = false;
    EXPECT_EQ(TakeShown(), "- A C");
}

TEST_F(Placement, FillsFreeAreasWithImagesThatNoWindowShows)
{
    const auto add = [&](const char* series, const char* modality, const char* patient = "P") {
        const auto image = std::make_shared<NumberedImage>();
        image->modality = modality;
        const auto identifiers = TDicomIdfrs::CreateForInstance(patient, patient, "S", series, series);
        const auto node = m_container->GetOrAddSeries(identifiers);
        node->Add(std::make_shared<TInstance>(KeysOf(identifiers), image));
        return node;
    };
    const TestGrid other(1);
    const TestGrid grid(4);
    // Only D is left to be filled in: A and E are shown here, C is shown in another window, and B
    // is a report that no view accepts. The last area stays free.
    add("A", "CT")->Connect(grid.GetSeriesArea(0));
    add("B", "SR");
    add("C", "CT")->Connect(other.GetSeriesArea(0));
    add("D", "CT");
    add("E", "CT")->Connect(grid.GetSeriesArea(1));
    FillFollowingAreas(grid);
    EXPECT_EQ(ShownIn(grid), "A E D -");
    EXPECT_EQ(ShownIn(other), "C");

    const TestGrid mixed(4);
    add("F", "CT")->Connect(mixed.GetSeriesArea(0));
    add("X", "CT", "Q")->Connect(mixed.GetSeriesArea(1));
    add("G", "CT");
    FillFollowingAreas(mixed);
    EXPECT_EQ(ShownIn(mixed), "F X G -") << "another patient stays";
    // The grids are local and go before the container does, so the series have to let go of the
    // areas here.
    m_container->GetPatientsList().ClearAll();
}

TEST_F(Placement, HangsMammogramsByTheirView)
{
    struct Case
    {
        std::vector<std::pair<const char*, int>> series;
        const char* shown;
    };
    // A known view belongs in area 4 - view, counted from 0: view 4 in the first area and view 1
    // in the last. That takes four areas, so the first mammogram must also have changed the grid
    // of three.
    const Case cases[] = {
        {{{"A", 1}, {"B", 2}, {"C", 3}, {"D", 4}, {"E", 0}}, "D C B A"},
        // An unknown view takes what is free, until the view comes that belongs there.
        {{{"E", 0}, {"A", 1}, {"D", 4}, {"B", 2}}, "D E B A"},
        {{{"E", 0}, {"A", 1}, {"D", 4}, {"B", 2}, {"C", 3}}, "D C B A"},
        // So does the second image of a view.
        {{{"A", 1}, {"F", 1}, {"D", 4}, {"B", 2}}, "D F B A"},
    };
    for (const Case& c : cases) {
        for (const auto& [series, view] : c.series)
            Load("P", series, std::make_shared<Mammogram>(view));
        EXPECT_EQ(TakeShown(), c.shown);
    }
}
