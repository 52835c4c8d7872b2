/*
 * Checks how a keyed list orders its items, finds them and reports its changes. A list of integers
 * opens up the protected methods of KeyedList and turns its callbacks into text. One test runs a
 * table of steps on a single list and compares the text told, the content and the change count
 * after each. The other wraps changes in nested updates, where the separate reports have to melt
 * into one.
 */
#include "data/container/KeyedList.h"

#include <gtest/gtest.h>

namespace {

// Writes down what it is told.
class Numbers : public KeyedList<int>
{
public:
    using KeyedList::BeginUpdate;
    using KeyedList::Clear;
    using KeyedList::EndUpdate;
    using KeyedList::Exchange;
    using KeyedList::Insert;
    using KeyedList::Reorder;
    using KeyedList::ReorderByArrival;

    // Found by its value
    void Add(int value, bool descending = false)
    {
        const auto item = std::make_shared<int>(value);
        // Order goes by the tens only, while the key is the whole value. So 30, 31 and 32 are
        // equal for sorting but can be found one by one. A new item goes behind its equals: 32
        // added to "10 30" lands at 2. Descending, 33 added to "31 32 10" also lands at 2, behind
        // the thirties and before the 10.
        Insert(PlaceFor(*item, descending, [](int number) { return number / 10; }), value, item);
    }
    std::string Show() const
    {
        std::string text;
        for (const auto& item : GetReadAccess())
            text += std::to_string(*item) + ' ';
        return text;
    }
    // Hands over the text and leaves an empty one, so the next call returns only what was told
    // since.
    std::string Told() { return std::exchange(m_told, {}); }

private:
    void ItemAdded(const ItemPtr& item, int index) override { Note("added", *item, index); }
    void ItemRemoved(const ItemPtr& item, int index) override { Note("removed", *item, index); }
    // The former items are passed in, so their number can still be told after the list has let
    // them go.
    void ItemsCleared(const Items& former) override { m_told += "cleared " + std::to_string(former.Count()); }
    void ItemsChanged() override { m_told += "changed"; }
    void Note(const char* what, int item, int index)
    {
        // Nothing separates two reports. A second one would run into the first and fail the
        // comparison with a single expected text.
        m_told += std::string(what) + ' ' + std::to_string(item) + " at " + std::to_string(index);
    }

    std::string m_told;
};

}

TEST(KeyedList, TellsOfEachChangeAndOfNothingElse)
{
    Numbers list;
    // The rows share one list, and each starts from what the row before left, so they can't be
    // moved or removed singly. Exchange puts 5 in the place of 10 without a report, and 5 also
    // takes over the arrival rank of 10. That is why ordering by arrival gives 5 32 31 33.
    const struct
    {
        std::function<void()> change;
        const char* told;
        const char* shown;
    } steps[] = {
        {[&] { list.Clear(); }, "", ""},
        {[&] { list.Add(30); }, "added 30 at 0", "30 "},
        {[&] { list.Add(10); }, "added 10 at 0", "10 30 "},
        {[&] { list.Add(32); }, "added 32 at 2", "10 30 32 "}, // behind its equal
        {[&] { list.Add(31); }, "added 31 at 3", "10 30 32 31 "},
        {[&] { EXPECT_EQ(list.Remove(7), -1); }, "", "10 30 32 31 "},
        {[&] { EXPECT_EQ(list.RemoveByKey(7), -1); }, "", "10 30 32 31 "},
        {[&] { EXPECT_EQ(list.RemoveByKey(30), 1); }, "removed 30 at 1", "10 32 31 "},
        {[&] { EXPECT_THROW(list.Delete(3), EListError); }, "", "10 32 31 "},
        {[&] { list.Reorder([](auto& items) { std::ranges::reverse(items); }); }, "changed", "31 32 10 "},
        {[&] { list.Reorder([](auto&) {}); }, "", "31 32 10 "},
        {[&] { list.Add(33, true); }, "added 33 at 2", "31 32 33 10 "},
        {[&] { list.Exchange(3, 5, std::make_shared<int>(5)); }, "", "31 32 33 5 "},
        {[&] { list.ReorderByArrival(); }, "changed", "5 32 31 33 "}, // it came when 10 had come
        {[&] { list.Clear(); }, "cleared 4", ""},
    };
    for (const auto& step : steps) {
        const int changes = list.GetChangeCount();
        const std::string before = list.Show();
        step.change();
        EXPECT_EQ(list.Told(), step.told) << before;
        EXPECT_EQ(list.Show(), step.shown) << before;
        // The count has to grow exactly when the content shown differs. The silent Exchange must
        // raise it, while a key not found, an index out of range or a Reorder that moves nothing
        // must not.
        EXPECT_EQ(list.GetChangeCount() > changes, before != step.shown) << before;
    }
    EXPECT_EQ(list.Find(5), nullptr);
}

TEST(KeyedList, TellsOfAnUpdateOnce)
{
    Numbers list;
    // Makes the change two levels deep. The inner EndUpdate has to stay silent, and the result is
    // what the outer one tells.
    const auto update = [&](const std::function<void()>& change) {
        list.BeginUpdate();
        list.BeginUpdate();
        change();
        list.EndUpdate();
        EXPECT_EQ(list.Told(), "") << "the outer one goes on";
        list.EndUpdate();
        return list.Told();
    };
    EXPECT_EQ(update([] {}), "");
    EXPECT_EQ(update([&] { EXPECT_EQ(list.RemoveByKey(1), -1); }), "");
    // Two additions and a deletion give a single "changed", with no word of the single items.
    EXPECT_EQ(update([&] {
        list.Add(1);
        list.Add(2);
        list.Delete(0);
    }),
        "changed");
    EXPECT_EQ(list.Show(), "2 ");
    // Once the outer update has ended, changes are reported singly again.
    list.Add(3);
    EXPECT_EQ(list.Told(), "added 3 at 1");
    // No update is open here, so an EndUpdate without its BeginUpdate throws.
    EXPECT_THROW(list.EndUpdate(), Exception);
}
