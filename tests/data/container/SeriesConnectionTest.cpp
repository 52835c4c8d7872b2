/*
 * Connects series of fake images to areas and checks that the views follow the instances through
 * adding, removing, sorting, splitting and moving to another area. SeriesOf builds such a series
 * and Numbers reads the image numbers back in view order. The fixture registers the view factory
 * before a test calls Connect and brings two areas that log their events. Within a test the checks
 * build on each other, as series and areas are carried along.
 */
#include "data/container/SeriesConnection.h"

#include "data/container/Fakes.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/IDService.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "support/ScopedService.h"

#include <QRegularExpression>

#include <gtest/gtest.h>

#include <QRegularExpression>

namespace {

// Keys are the image number plus 100, so image 1 is found or removed by key 101.
std::shared_ptr<TSeries> SeriesOf(const std::vector<int>& instanceNumbers, int key = 3)
{
    auto series = std::make_shared<TSeries>(NodeKeys{.series = key});
    for (const int number : instanceNumbers)
        series->Add(std::make_shared<TInstance>(
            NodeKeys{.instance = number + 100}, std::make_shared<NumberedImage>(number)));
    return series;
}

std::vector<int> Numbers(const TViewsList& views)
{
    std::vector<int> numbers;
    for (const auto& view : views.GetReadAccess())
        numbers.push_back(view->GetImageItem()->GetInstanceNumber());
    return numbers;
}

class SeriesConnection : public testing::Test
{
protected:
    ScopedService<IViewFactory> m_factory{std::make_shared<TestViewFactory>()};
    ConnectedArea m_area;
    ConnectedArea m_otherArea;
};

}

TEST_F(SeriesConnection, ViewsFollowTheInstances)
{
    const auto series = SeriesOf({1, 2});
    const auto connection = series->Connect(&m_area);
    EXPECT_EQ(Numbers(connection->GetViews()), std::vector({1, 2}));
    series->Add(std::make_shared<TInstance>(NodeKeys{.instance = 103}, std::make_shared<NumberedImage>(3)));
    series->RemoveByKey(101);
    // The numbers are view positions: image 3 comes in at 2, then image 1 leaves 0, which moves
    // key 103 up to 1. The views made by Connect raise no events of their own.
    EXPECT_EQ(m_area.events, QStringList({"attached", "added 2", "removed 0"}));
    EXPECT_EQ(Numbers(connection->GetViews()), std::vector({2, 3}));
    EXPECT_EQ(connection->GetViews().IndexOfKey(103), 1);
    EXPECT_EQ(connection->GetViews().Get(1)->GetOwner(), &m_area);
}

TEST_F(SeriesConnection, ASeriesIsInOneAreaAndAnAreaShowsOneSeries)
{
    const auto series = SeriesOf({1});
    const auto connection = series->Connect(&m_area);
    EXPECT_EQ(series->Connect(&m_area), connection);

    const auto view = std::static_pointer_cast<StatefulView>(connection->GetViews().Get(0));
    const auto image = view->GetImageItem();
    image->LoadBuffer(0);
    // A series has one connection at most, so this empties the first area. The old view, kept
    // alive by the pointer above, has saved its state once and is marked as being destroyed.
    series->Connect(&m_otherArea);
    EXPECT_EQ(m_area.GetConnection(), nullptr);
    EXPECT_EQ(connection->GetSeries(), nullptr);
    EXPECT_EQ(view->savedStates, 1);
    EXPECT_TRUE(view->destroying);
    EXPECT_EQ(image->AcquireBuffer(0), nullptr) << "pixels nobody shows are given up";

    const auto other = SeriesOf({5, 6});
    // The newcomer pushes the first series out, so Disconnect has nothing to undo and returns
    // false.
    other->Connect(&m_otherArea);
    EXPECT_EQ(series->GetConnection(), nullptr);
    EXPECT_EQ(m_otherArea.GetConnection(), other->GetConnection());
    EXPECT_FALSE(series->Disconnect(&m_otherArea));

    other->ClearAll();
    EXPECT_EQ(m_otherArea.GetConnection(), nullptr);
}

TEST_F(SeriesConnection, LocalizersAreLeftOutWhereTheUserSkipsThem)
{
    TDataset data;
    data.SetString(tag::Modality, "MR");
    data.SetString(tag::SeriesDescription, "3-plane Survey");
    const auto localizer = std::make_shared<NumberedImage>();
    localizer->dataset = &data;
    const auto series = SeriesOf({1});
    series->Add(std::make_shared<TInstance>(NodeKeys{.instance = 7}, localizer));

    // " survey " matches "3-plane Survey", so neither case nor the blanks around a keyword count.
    GUIConfig().LocalizerKeywords = QStringList({"scout", " survey "});
    EXPECT_EQ(series->Connect(&m_area, true, false)->GetViews().GetCount(), 2);
    GUIConfig().SkipLocalizersInMR = true;
    // The other area makes the views anew; the same one would give back its existing connection.
    // The localizer drops out here, and true as last argument brings it back below.
    EXPECT_EQ(series->Connect(&m_otherArea, true, false)->GetViews().GetCount(), 1);
    EXPECT_EQ(series->Connect(&m_area, true, true)->GetViews().GetCount(), 2);
    GUIConfig().SkipLocalizersInMR = false;
}

TEST_F(SeriesConnection, ViewsAreSortedByImageNumber)
{
    const auto add = [](TSeries& series, int number) {
        series.Add(std::make_shared<TInstance>(
            NodeKeys{.instance = number + 100}, std::make_shared<NumberedImage>(number)));
    };
    const auto series = SeriesOf({5, 1, 3});
    const auto connection = series->Connect(&m_area);
    TViewsList& views = connection->GetViews();
    add(*series, 2);
    EXPECT_EQ(Numbers(views), std::vector({1, 2, 3, 5}));
    views.SetDescending(true);
    views.Sort();
    add(*series, 4);
    EXPECT_EQ(Numbers(views), std::vector({5, 4, 3, 2, 1}));

    // Loaded goes by arrival: 5, 1, 3 from SeriesOf, then 2, 4 and 6. Descending is still set but
    // doesn't turn this order round.
    views.SetSortType(ViewSortType::Loaded);
    views.Sort();
    add(*series, 6);
    EXPECT_EQ(Numbers(views), std::vector({5, 1, 3, 2, 4, 6}));

    m_area.events.clear();
    {
        // Both removals are reported as one "changed". The check stands after the closing brace,
        // when update is gone.
        const ViewsUpdate update(views);
        views.RemoveViewByKey(101);
        views.DeleteView(0);
    }
    EXPECT_EQ(m_area.events, QStringList({"changed"}));
}

TEST_F(SeriesConnection, SlicesWithoutNumbersFollowEachOtherAsTheyLieInThePatient)
{
    class Slice : public NumberedImage
    {
    public:
        explicit Slice(double z)
            : m_z(z)
        {
        }
        FrameFacts GetFrameFacts(int) const override
        {
            return {.plane = ImagePlane{{0, 0, m_z}, {1, 0, 0}, {0, 1, 0}}};
        }

    private:
        double m_z;
    };
    const auto series = SeriesOf({});
    const auto add = [&](double z) {
        series->Add(std::make_shared<TInstance>(
            NodeKeys{.instance = static_cast<int>(z)}, std::make_shared<Slice>(z)));
    };
    const auto positions = [](const TViewsList& views) {
        std::vector<double> places;
        for (const auto& view : views.GetReadAccess())
            places.push_back(view->GetImageItem()->GetImagePlane(0)->position.z);
        return places;
    };
    // Two slices are there before connecting and one comes after, which covers the first sorting
    // as well as insertion.
    add(30);
    add(10);
    TViewsList& views = series->Connect(&m_area)->GetViews();
    add(20);
    EXPECT_EQ(positions(views), std::vector<double>({10, 20, 30}));
    views.SetDescending(true);
    views.Sort();
    EXPECT_EQ(positions(views), std::vector<double>({30, 20, 10}));
}

TEST_F(SeriesConnection, SplitInstancesKeepTheirOrderAndTheStudyInTheTree)
{
    // first and last are positions from 0, both included, in either order; staying and moved hold
    // image numbers. So 2 to 4 moves images 3, 4 and 5.
    struct Case
    {
        const char* name;
        int first;
        int last;
        std::vector<int> staying;
        std::vector<int> moved;
    };
    const Case kCases[] = {
        {"from the middle", 2, 4, {1, 2, 6}, {3, 4, 5}},
        {"the other way round", 5, 2, {1, 2}, {3, 4, 5, 6}},
        {"everything", 0, 5, {}, {1, 2, 3, 4, 5, 6}},
    };
    const auto numbers = [](const TSeries& series) {
        std::vector<int> result;
        for (const auto& instance : series.GetReadAccess())
            result.push_back(instance->GetKey() - 100);
        return result;
    };
    for (const Case& c : kCases) {
        const auto patients = std::make_shared<TPatientsList>();
        const auto study = patients->GetOrAdd(1)->GetOrAdd(2);
        // The UID already ends in a split number, and the new series may differ from it in just
        // the last two digits, with no second "Split: " appended.
        const int key = GetIDService().GetSeriesKey("1.2.3~4Split: 01");
        const auto series = SeriesOf({1, 2, 3, 4, 5, 6}, key);
        study->Add(series);
        // Fetched before the split: view 3 belongs to image 4, which moves in all three cases.
        const auto views = series->Connect(&m_area)->GetViews().GetReadAccess();
        // Positions end at 5, so 6 is refused, and nothing has moved when the real split begins.
        EXPECT_THROW(series->SplitSeries(0, 6), Exception);

        const auto split = series->SplitSeries(c.first, c.last);
        EXPECT_EQ(numbers(*series), c.staying) << c.name;
        EXPECT_EQ(numbers(*split), c.moved) << c.name;
        EXPECT_EQ(split->Get(0)->GetSeries(), split) << c.name;
        EXPECT_EQ(split->Get(0)->GetKeys().series, split->GetKey()) << c.name;
        // An emptied series leaves the study and its area, while the patient stays in the tree.
        EXPECT_EQ(study->GetCount(), c.staying.empty() ? 1 : 2) << c.name;
        EXPECT_EQ(patients->GetCount(), 1) << c.name;
        EXPECT_EQ(static_cast<StatefulView&>(*views[3]).savedStates, 1) << "what the user did stays";
        EXPECT_EQ(m_area.GetConnection() == nullptr, c.staying.empty()) << c.name;
        const QString uid = split->Get(0)->GetDataItem()->GetSeriesInstanceUID();
        EXPECT_EQ(QString(uid).remove(QRegularExpression("\\d\\d$")), "1.2.3~4Split: ") << c.name;
        m_area.AttachConnection(nullptr);
    }
}

TEST_F(SeriesConnection, AnInstanceThatNobodyShowsStaysInTheSeries)
{
    struct Refusing : TestViewFactory
    {
        int Accepts(const IDataItem& item) const override
        {
            return dynamic_cast<const NumberedImage&>(item).GetInstanceNumber() == 1 ? 0 : 1;
        }
    };
    // The fixture's factory takes image 1, as the tests above show, so the services are cleared
    // before Refusing is registered.
    TPluginServices::Instance().Shutdown();
    const ScopedService<IViewFactory> refusing(std::make_shared<Refusing>());
    const auto series = SeriesOf({1, 2});
    EXPECT_EQ(Numbers(series->Connect(&m_area)->GetViews()), std::vector({2}));
    EXPECT_EQ(series->GetCount(), 2);
}
