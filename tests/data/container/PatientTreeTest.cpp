/*
 * Checks the tree of patients, studies, series and instances: lookup by key, the events sent to
 * listeners, and reading from other threads during changes. Most tests start from Tree, which
 * holds one branch with the keys 1, 2 and 3, and hang instances into its series. Listener turns
 * events into text, so a test can compare their order as well as their content. It is subscribed
 * after the tree has been set up, so that only the change under test is written down.
 */
#include "data/container/PatientTree.h"

#include "data/container/Fakes.h"

#include <gtest/gtest.h>

namespace {

// Writes down what is told, the innermost key of each node.
class Listener : public IDataContainerEvents
{
public:
    QStringList events;

    void InstanceAdded(const std::shared_ptr<TInstance>& node, int i) override
    {
        Note("+instance", *node, i);
    }
    void InstanceRemoved(const std::shared_ptr<TInstance>& node, int i) override
    {
        Note("-instance", *node, i);
    }
    // This event brings no index, so the 0 in the text is fixed and says nothing about the
    // position of the series.
    void InstancesCleared(TSeries& node) override { Note("cleared series", node, 0); }
    void SeriesAdded(const std::shared_ptr<TSeries>& node, int i) override { Note("+series", *node, i); }
    void SeriesRemoved(const std::shared_ptr<TSeries>& node, int i) override { Note("-series", *node, i); }
    void StudyRemoved(const std::shared_ptr<TStudy>& node, int i) override { Note("-study", *node, i); }
    void PatientRemoved(const std::shared_ptr<TPatient>& node, int i) override { Note("-patient", *node, i); }

private:
    template <class Node> void Note(const char* what, const Node& node, int index)
    {
        events << QStringLiteral("%1 %2 at %3").arg(what).arg(node.GetKey()).arg(index);
    }
};

// Only the instance key is set; the keys above it come from the place where the instance is hung.
// The image gets the same number, so sorting by instance number sorts by key as well.
std::shared_ptr<TInstance> NewInstance(int key)
{
    return std::make_shared<TInstance>(NodeKeys{.instance = key}, std::make_shared<NumberedImage>(key));
}

struct Tree
{
    // Has to be declared before series, whose initializer already uses it.
    std::shared_ptr<TPatientsList> patients = std::make_shared<TPatientsList>();
    std::shared_ptr<TSeries> series = patients->GetOrAdd(1)->GetOrAdd(2)->GetOrAdd(3);
};

}

TEST(PatientTree, FindsNodesByKeyAndKnowsWhereTheyHang)
{
    const Tree tree;
    // Asking again for the same path must return the existing nodes, not build a second branch.
    EXPECT_EQ(tree.patients->GetOrAdd(1)->GetOrAdd(2)->GetOrAdd(3), tree.series);
    EXPECT_EQ(tree.patients->GetCount(), 1);

    const auto instance = NewInstance(4);
    EXPECT_EQ(tree.series->Add(NewInstance(9)), 0);
    // Instances stay in order of arrival: key 4 goes behind key 9, to index 1.
    EXPECT_EQ(tree.series->Add(instance), 1);
    // The instance was made with key 4 alone; the other three were filled in when it was added.
    EXPECT_EQ(instance->GetKeys(), (NodeKeys{1, 2, 3, 4}));
    EXPECT_EQ(instance->GetSeries(), tree.series);
    EXPECT_EQ(tree.series->IndexOfKey(4), 1);
    EXPECT_EQ(tree.series->IndexOfKey(5), -1);
    EXPECT_EQ(tree.patients->FindInstance(4), instance);

    tree.series->RemoveByKey(4);
    EXPECT_EQ(tree.patients->FindInstance(4), nullptr);
    // One instance is left, at index 0, so index 1 is out of range.
    EXPECT_THROW(tree.series->Get(1), EListError);
}

TEST(PatientTree, AnEmptiedBranchLeavesTheTreeFromTheInside)
{
    const Tree tree;
    Listener listener;
    tree.series->Add(NewInstance(4));
    tree.series->Add(NewInstance(5));
    const Subscription subscription = tree.patients->GetEvents().Add(&listener);

    EXPECT_EQ(tree.series->RemoveByKey(4), 0);
    // The index is 0 again because instance 5 moved up when 4 went. It was the last one, so its
    // series, study and patient leave too, each reported after the node inside it.
    EXPECT_EQ(tree.series->RemoveByKey(5), 0);
    // The series is out of the tree by now but still held by the fixture. A key it no longer has
    // gives -1 and no event.
    EXPECT_EQ(tree.series->RemoveByKey(5), -1);
    EXPECT_EQ(listener.events,
        QStringList(
            {"-instance 4 at 0", "-instance 5 at 0", "-series 3 at 0", "-study 2 at 0", "-patient 1 at 0"}));
    EXPECT_EQ(tree.patients->GetCount(), 0);
}

TEST(PatientTree, ClearingTellsOnceForEachLevelThatHeldSomething)
{
    const Tree tree;
    const auto patient = tree.patients->Get(0);
    tree.series->Add(NewInstance(4));
    tree.series->Add(NewInstance(5));
    // A second series without instances; clearing it must not be reported.
    patient->Get(0)->GetOrAdd(30);
    Listener listener;
    const Subscription subscription = tree.patients->GetEvents().Add(&listener);

    patient->ClearAll();
    const int changes = patient->GetChangeCount();
    // Nothing is left to clear, so this call may neither send an event nor raise the change count.
    patient->ClearAll();
    EXPECT_EQ(listener.events, QStringList({"cleared series 3 at 0"}));
    EXPECT_EQ(patient->GetChangeCount(), changes);
    // Clearing keeps the patient in the tree, whereas removing the last instance one by one takes
    // it out.
    EXPECT_EQ(tree.patients->GetCount(), 1);
    EXPECT_EQ(tree.patients->FindInstance(4), nullptr);
}

TEST(PatientTree, ABranchBringsItsInstancesAlong)
{
    const Tree tree;
    // Filled while it hangs nowhere, so the patient list can't find its instance until the series
    // is added to a study.
    const auto series = std::make_shared<TSeries>(NodeKeys{.series = 7});
    const auto instance = NewInstance(4);
    series->Add(instance);
    EXPECT_EQ(tree.patients->FindInstance(4), nullptr);

    const auto study = tree.patients->Get(0)->Get(0);
    study->Add(series);
    EXPECT_EQ(tree.patients->FindInstance(4), instance);
    // The instance takes the keys of its new parents, 1 and 2, although it was put into the series
    // before.
    EXPECT_EQ(instance->GetKeys(), (NodeKeys{1, 2, 7, 4}));
    study->Remove(*series);
    EXPECT_EQ(tree.patients->FindInstance(4), nullptr);
}

TEST(PatientTree, AListenerMayFailOrLeaveWhileItIsTold)
{
    struct Failing : IDataContainerEvents
    {
        // The exception must neither reach the caller of GetOrAdd nor keep the later listeners
        // from being told.
        void SeriesAdded(const std::shared_ptr<TSeries>&, int) override { throw Exception("no"); }
    } failing;
    struct Leaving : IDataContainerEvents
    {
        Subscription subscription;
        // Ends its own subscription from inside the call, so the set of listeners changes while it
        // is being gone through.
        void SeriesAdded(const std::shared_ptr<TSeries>&, int) override { subscription.End(); }
    } leaving;
    Listener last;

    const Tree tree;
    auto& events = tree.patients->GetEvents();
    const Subscription first = events.Add(&failing);
    leaving.subscription = events.Add(&leaving);
    const Subscription third = events.Add(&last);
    // The same listener is added a second time but has to be told only once.
    const Subscription again = events.Add(&last);
    tree.patients->Get(0)->Get(0)->GetOrAdd(8);
    // Series 3 is at index 0, so the new one comes at 1.
    EXPECT_EQ(last.events, QStringList({"+series 8 at 1"}));
}

TEST(PatientTree, IsReadWhileItChanges)
{
    const Tree tree;
    std::atomic<bool> done = false;
    // A jthread joins when it is destroyed. Declared after tree and done, the readers end before
    // either of them goes away.
    std::vector<std::jthread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            while (!done) {
                int count = 0;
                tree.patients->ForEachInstance([&](const std::shared_ptr<TInstance>& instance) {
                    // An instance may be taken out while the reader visits it, so it counts only
                    // if it has the key of series 3 and still finds its series.
                    count += instance->GetKeys().series == 3 && instance->GetSeries() ? 1 : 0;
                });
                // A reader may meet any state between empty and full. A round never holds more
                // than the 400 instances with keys 100 to 499.
                EXPECT_LE(count, 400);
                // Key 250 comes and goes with each round, so either answer is right and the result
                // is dropped.
                tree.patients->FindInstance(250);
            }
        });
    for (int round = 0; round < 20; ++round) {
        for (int key = 100; key < 500; ++key)
            tree.series->Add(NewInstance(key));
        for (int key = 300; key < 400; ++key)
            tree.series->RemoveByKey(key);
        // Odd rounds sort descending and put 499 first, even rounds ascending with 100 first.
        tree.series->SortByInstanceNumber(round % 2);
        // Taken before the clearing, the snapshot must keep its 300 instances, 400 added less 100
        // removed, and their order.
        const auto snapshot = tree.series->GetReadAccess();
        tree.series->ClearAll();
        EXPECT_EQ(snapshot.Count(), 300);
        EXPECT_EQ(snapshot[0]->GetKey(), round % 2 ? 499 : 100);
    }
    // The readers look at nothing else to stop; without this their join would wait forever.
    done = true;
}
