/*
 * Checks which part of a picture is rendered again after a filter setting changes, and how such
 * changes are counted and told to listeners. The fixture lays four stages over a raw and an
 * overlay buffer and shares their map with the settings list of a FakeView. Tests put, edit,
 * switch off or remove settings and then ask for the index of the first stage to run, which is -1
 * when nothing is pending. RenderAll plays the run in between and has to come before the next
 * change is judged. The last test numbers filters through the global services instead.
 */
#include "filters/framework/Filter.h"
#include "filters/framework/FilterList.h"
#include "filters/framework/FilterSetting.h"

#include "FakeView.h"
#include "filters/framework/DualBuffer.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/Exception.h"
#include "support/ScopedService.h"

#include <QCoreApplication>
#include <QThread>

#include <gtest/gtest.h>

#include <future>

namespace {

// The number is set by hand because no filter list does it here. It matters, as filters of one
// stage run in the order of their numbers.
std::shared_ptr<TFilter> MakeFilter(int id, std::string_view filterID, std::string_view category)
{
    auto filter = std::make_shared<TFilter>(filterID, category, QStringLiteral("test"));
    filter->SetID(id);
    return filter;
}

// A view with the stages of a grey image from the raw buffer to the overlay.
class FilterSettings : public testing::Test
{
protected:
    FilterSettings()
    {
        // The stages get the indices 0 to 3 in this order, each with the buffer it reads and the
        // one it writes. Enhancement works in place on the raw buffer and the overlays work in
        // place on theirs, which is why a change there has to start at an earlier stage.
        m_map->AddCategory(filtercategory::RawFetch, nullptr, m_raw);
        m_map->AddCategory(filtercategory::Enhancement, m_raw, m_raw);
        m_map->AddCategory(filtercategory::WindowLevel, m_raw, m_overlay);
        m_map->AddCategory(filtercategory::Overlays, m_overlay, m_overlay);
    }

    std::shared_ptr<IFilterSetting> Put(const std::shared_ptr<TFilter>& filter)
    {
        auto setting = filter->CreateFilterSetting();
        m_view.GetFilterSettings().PutSetting(setting);
        return setting;
    }
    // As the buffer chain does after a run.
    void RenderAll()
    {
        m_view.Settings().FirstPendingIndex();
        // Each setting is marked with its present change count, so that a later edit is told apart
        // from what the picture already shows.
        for (const auto& stage : m_map->Entries())
            for (const auto& setting : m_view.Settings().BeginStage(stage.category))
                m_view.Settings().MarkApplied(*setting, setting->GetChangeCount());
        m_raw->ResetChangeCount();
        m_overlay->ResetChangeCount();
    }

    std::shared_ptr<TDualBuffer> m_raw = std::make_shared<TDualBuffer>(bufferkind::Raw, true, QString());
    std::shared_ptr<TDualBuffer> m_overlay =
        std::make_shared<TDualBuffer>(bufferkind::Overlay, false, QString());
    std::shared_ptr<TFilterCategoryMap> m_map = std::make_shared<TFilterCategoryMap>();
    // Members are made in the order of declaration, so the map has to stand above the view. The
    // view shares it and thus sees the categories that the constructor body adds afterwards.
    FakeView m_view{m_map};
    const std::shared_ptr<TFilter> m_enhance = MakeFilter(1, "enhance", filtercategory::Enhancement);
    const std::shared_ptr<TFilter> m_window = MakeFilter(2, "window", filtercategory::WindowLevel);
    const std::shared_ptr<TFilter> m_lines = MakeFilter(3, "lines", filtercategory::Overlays);
    const std::shared_ptr<TFilter> m_marks = MakeFilter(4, "marks", filtercategory::Overlays);
};

// An edit that alters nothing still counts as a change. Without a view it only touches the
// setting; with one it would also put the setting into that view's list.
void Touch(IFilterSetting& setting, IViewItem* view = nullptr)
{
    EditSetting(setting, view, [](IFilterSetting&) {});
}

class Recorder : public IFilterEvents
{
public:
    void FilterChanged(const std::shared_ptr<IFilterSetting>& setting) override
    {
        EXPECT_EQ(QThread::currentThread(), qApp->thread());
        settings.push_back(setting);
    }
    std::vector<std::shared_ptr<IFilterSetting>> settings;
};

}

TEST_F(FilterSettings, AChangeStartsRenderingAtTheStageThatWritesItsBuffer)
{
    const auto enhance = Put(m_enhance);
    const auto window = Put(m_window);
    const auto lines = Put(m_lines);
    EXPECT_EQ(m_view.Settings().FirstPendingIndex(), -1);
    EXPECT_FALSE(m_view.Settings().HasPendingWork());

    // Drawings can't be taken back: the picture below them is made again too.
    Touch(*lines);
    EXPECT_TRUE(m_view.Settings().HasPendingWork());
    // The lines belong to stage 3, but stage 2 is the one that fills the overlay buffer afresh.
    EXPECT_EQ(m_view.Settings().FirstPendingIndex(), 2);
    RenderAll();
    EXPECT_EQ(m_view.Settings().FirstPendingIndex(), -1);

    { // a picture that enhancement must not work on twice
        m_raw->SetOnAllocBuffer([](IDualBuffer&) { return std::make_shared<TestBuffer>(1, 1, 2); });
        BufferWriter(*m_raw).Publish();
    }
    Touch(*window);
    Touch(*enhance);
    // The window alone would start at 2. Enhancement would spoil its own result if it ran on it
    // again, so the raw picture is dropped and fetched anew at 0, and the earliest start wins.
    EXPECT_EQ(m_view.Settings().FirstPendingIndex(), 0);
    EXPECT_FALSE(m_raw->HasImage());
    RenderAll();

    // What was switched off or removed is still in the picture; then it is skipped until it comes back.
    const std::pair<std::function<void()>, std::function<void()>> switches[] = {
        {[&] { window->SetActive(false); }, [&] { window->SetActive(true); }},
        {[&] { m_window->SetEnabled(false); }, [&] { m_window->SetEnabled(true); }},
        {[&] { m_view.Settings().RemoveSetting("window"); }, [&] { m_view.Settings().PutSetting(window); }}};
    for (const auto& [off, on] : switches) {
        off();
        EXPECT_EQ(m_view.Settings().FirstPendingIndex(), 2);
        RenderAll();
        // Here the picture no longer holds this setting, so an edit needs no rendering. No view is
        // passed, or the edit would bring the removed setting back.
        Touch(*window);
        EXPECT_EQ(m_view.Settings().FirstPendingIndex(), -1);
        on();
        EXPECT_EQ(m_view.Settings().FirstPendingIndex(), 2);
        RenderAll();
        EXPECT_EQ(m_view.Settings().FirstPendingIndex(), -1);
    }
}

TEST_F(FilterSettings, AChangeDuringRenderingIsNotLost)
{
    const auto old = Put(m_window);
    const int applied = old->GetChangeCount();
    Touch(*old);
    // The count was read before the edit, as by a run that began earlier. Marking it must leave
    // the newer change pending.
    m_view.Settings().MarkApplied(*old, applied);
    EXPECT_EQ(m_view.Settings().FirstPendingIndex(), 2);
    RenderAll();

    const auto replacement = Put(m_window);
    Touch(*replacement);
    // A run may finish with a setting that has been replaced meanwhile. Even a higher count of the
    // old one says nothing about the new one of the same filter.
    m_view.Settings().MarkApplied(*old, old->GetChangeCount() + 5);
    EXPECT_EQ(m_view.Settings().FirstPendingIndex(), 2);
}

TEST_F(FilterSettings, FiltersOfAStageRunInTheirOrder)
{
    const auto marks = Put(m_marks);
    const auto lines = Put(m_lines);
    Put(m_window);
    using Settings = std::vector<std::shared_ptr<IFilterSetting>>;
    // They were put in the opposite order; the numbers 3 and 4 decide.
    EXPECT_EQ(m_view.Settings().GetActiveSettings(filtercategory::Overlays), (Settings{lines, marks}));
    lines->SetActive(false);
    EXPECT_EQ(m_view.Settings().GetActiveSettings(filtercategory::Overlays), Settings{marks});
}

TEST_F(FilterSettings, AnEditIsCountedSharedAndToldInTheMainThreadAlsoWhenItFails)
{
    Recorder listener;
    // The same listener subscribes twice, is told once for each edit, and hears of edits until
    // both subscriptions have ended.
    Subscription first = m_window->AddListener(&listener);
    Subscription second = m_window->AddListener(&listener);
    const auto setting = m_window->CreateFilterSetting();

    // The edit fails halfway and may have changed something already. So the setting is put into
    // the view, counted and told all the same, and the exception still reaches the caller.
    EXPECT_THROW(EditSetting(*setting, &m_view, [](IFilterSetting&) { throw EAbort(QString()); }), EAbort);
    EXPECT_EQ(m_view.FindFilterSetting("window"), setting);
    EXPECT_EQ(setting->GetChangeCount(), 1);
    EXPECT_EQ(listener.settings.size(), 1u);
    // Another thread asks for the write access, so one still held by the main thread after the
    // exception would show.
    EXPECT_TRUE(std::async(std::launch::async, [&] { return setting->GetSync().TryBeginWrite(); }).get());
    std::async(std::launch::async, [&] { setting->GetSync().EndWrite(); }).get();

    std::async(std::launch::async, [&] { Touch(*setting); }).get();
    // The worker has finished, but the listener is called in the main thread, which has to process
    // its events first.
    QCoreApplication::processEvents();
    EXPECT_EQ(listener.settings.size(), 2u);
    first.End();
    Touch(*setting);
    EXPECT_EQ(listener.settings.size(), 3u);
    second.End();
    Touch(*setting);
    EXPECT_EQ(listener.settings.size(), 3u);
}

TEST_F(FilterSettings, CopiesNeverLowerTheChangeCount)
{
    const auto changed = m_window->CreateFilterSetting();
    Touch(*changed);
    Touch(*changed);
    EXPECT_EQ(changed->Clone()->GetChangeCount(), 2);
    // The assigned setting has a count of 0. Taking it over could repeat a count that was already
    // marked as rendered, and the change would go unseen.
    changed->Assign(*m_window->CreateFilterSetting());
    EXPECT_EQ(changed->GetChangeCount(), 2);
}

TEST(FilterList, NumbersFiltersOnceInTheOrderOfRegistration)
{
    auto& services = TPluginServices::Instance();
    const auto first = std::make_shared<TFilter>("first", "category", QString());
    const auto second = std::make_shared<TFilter>("second", "category", QString());
    services.Register<IFilter>(first);
    services.Register<IFilter>(second);
    TFilterList list;
    list.Rebuild();
    EXPECT_EQ(first->GetID(), 0);
    EXPECT_EQ(FindFilter("second"), second);
    services.Unregister<IFilter>(first);
    list.Rebuild();
    // The second filter keeps its number although the first is gone, since settings already in use
    // are ordered by it.
    EXPECT_EQ(second->GetID(), 1);
    services.Shutdown();
}
