// Filter macros on real images.

#include "data/buffers/BufferAllocator.h"
#include "data/container/DataContainer.h"
#include "data/container/TestWindows.h"
#include "data/items/DicomDataFactory.h"
#include "filters/curves/LutContainer.h"
#include "filters/enhancement/HighPassFilter.h"
#include "filters/enhancement/NoiseReductionFilter.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/macros/MakroPages.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "frame/gui/GUIManager.h"
#include "support/ConfigFiles.h"
#include "support/ScopedService.h"
#include "support/StandardFilters.h"
#include "support/TestFiles.h"
#include "support/TestViews.h"
#include "viewer/views/DicomViewItem.h"
#include "viewer/views/StateFiles.h"

#include <gtest/gtest.h>

namespace {

// Each section is a macro and its numbered filters are the steps. The first names a filter that is
// not registered here, the second leaves out number 001, and the third names the macro filter
// itself. In a value such as 20;0;-50;50;201 the second number is the percentage that a slider
// changes.
constexpr char kMakros[] = R"([Sharpen]
Category=Image
Hint=Details stand out
LUTNumber=3
Filter#000.GUID={11111111-2222-3333-4444-555555555555}
Filter#000.Depth=7
Filter#001.GUID={67B3CECE-DA24-4913-94D3-A457A0BDC8CF}
Filter#001.Kernel=20;0;-50;50;201
Filter#001.Enhancement=30;0;-50;50;201

[2]
Name=Smooth@de
Filter#000.GUID={40E932B2-F26A-46B9-AB8A-EB6AB0271A00}
Filter#000.Noise Reduction=4
Filter#002.GUID={40E932B2-F26A-46B9-AB8A-EB6AB0271A00}

[3]
Filter#000.GUID={322D40DE-BDAF-4F2A-8B3D-DBD7D7EEAB09}
)";

// Sets up the filters that the macros name, a list of macros read from a file, and curve 3, which
// Sharpen asks for. Steps with unknown filters are dropped on reading, so the filters are
// registered before the list is loaded.
class FilterMakros : public testing::Test
{
protected:
    FilterMakros()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        services.Register<IGUIManager>(std::make_shared<TGUIManager>());
        services.Register<ILUTContainer>(m_curves);
        services.Register<IFilter>(std::make_shared<THighPassFilter>());
        services.Register<IFilter>(std::make_shared<TNoiseReductionFilter>());
        services.Register<IFilter>(std::make_shared<TFilterMakroFilter>());
        RegisterStandardFilters(services);
        services.Register(m_makros);
        services.InitializeAll();
        m_files.Write("makros.ini", kMakros);
        m_makros->LoadFromFile(m_files.Path("makros.ini"));
        // Curve 3 must differ from a straight line, or a macro with it could not be told by its
        // picture.
        ToneCurve bright;
        bright.SetPivot(0, {0.2, 0.9});
        m_curves->SetLutPivots(3, bright);
    }
    ~FilterMakros() override { TPluginServices::Instance().Shutdown(); }

    static std::shared_ptr<TDicomViewItem> Open()
    {
        const auto item = TDicomDataFactory().CreateItem({.fileName = PydicomFile("CT_small.dcm")});
        auto view = TDicomViewItem::Create(item, 0);
        view->SetRenderSize({200, 200});
        return view;
    }
    // Renders the view itself first and then filters into a buffer of the same size. The copy is
    // needed because the buffer goes when the function returns.
    static QImage Render(IViewItem& view)
    {
        const QSize size = view.GetRenderSize();
        const auto target = FindService<IBufferAllocator>()->AllocBitmapBuffer(size.width(), size.height());
        EXPECT_NE(view.Render(true), RenderResult::Failed);
        EXPECT_EQ(view.FilterInto(*target, true), RenderResult::Done);
        return target->GetImage().copy();
    }
    static std::shared_ptr<TWindowLevelFS> WindowOf(const IViewItem& view)
    {
        return std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(filterid::WindowLevel));
    }
    // The curve as shown, which may come from the macro. It is laid over a copy of the values, so
    // the number that the user chose stays untouched in the setting.
    static int CurveOf(const IViewItem& view)
    {
        WindowLevelValues values = WindowOf(view)->GetValues();
        ShowMakroCurve(view, values);
        return values.lutNumber;
    }

    const ConfigFiles m_files;
    const std::shared_ptr<TLutContainer> m_curves = std::make_shared<TLutContainer>();
    const std::shared_ptr<TFilterMakroList> m_makros = std::make_shared<TFilterMakroList>();
};

}

TEST_F(FilterMakros, AreReadAsFarAsTheyAreKnown)
{
    ASSERT_EQ(m_makros->GetMakros().size(), 3u);
    const auto sharpen = m_makros->FindByName("Sharpen");
    ASSERT_TRUE(sharpen);
    EXPECT_EQ(sharpen->lutNumber, 3);
    ASSERT_EQ(sharpen->steps.size(), 1u) << "one filter is of another version";
    const auto smooth = m_makros->FindByName("Smooth");
    ASSERT_TRUE(smooth);
    // Without a hint the name is used, and the part from the @ on is cut off the name.
    EXPECT_EQ(smooth->hint, "Smooth");
    EXPECT_EQ(smooth->category, "NoCategory");
    EXPECT_EQ(smooth->steps.size(), 1u) << "numbers end at a gap";
    const auto nameless = m_makros->FindByName("No Name (3)");
    ASSERT_TRUE(nameless);
    EXPECT_TRUE(nameless->steps.empty()) << "a macro is no part of a macro";
    // Names are compared with their case.
    EXPECT_FALSE(m_makros->FindByName("sharpen"));

    // A copy is changed, since the list still holds the original. Saving alters one number in the
    // file: the step with the unknown filter stays, and the known step keeps its number 001
    // although it is the first one in memory.
    auto stronger = *sharpen;
    stronger.steps.front().properties.front().relative->percent = 20;
    m_makros->Save(stronger);
    const QByteArray stored = m_files.Read("makros.ini");
    EXPECT_EQ(stored, QByteArray(kMakros).replace("Kernel=20;0;", "Kernel=20;20;"))
        << "what nobody here knows stays";
}

TEST_F(FilterMakros, StartFromTheImageAsItWas)
{
    const auto view = Open();
    const QImage plain = Render(*view);
    // A second view that has had no macro but Smooth. The first view gets Smooth after Sharpen and
    // must look the same, which shows that macros replace each other and do not add up.
    const auto alone = Open();
    ApplyFilterMakro({alone}, m_makros->FindByName("Smooth"));
    const QImage smooth = Render(*alone);
    EXPECT_NE(smooth, plain);

    ApplyFilterMakro({view}, nullptr); // there is none
    ApplyFilterMakro({view}, m_makros->FindByName("Sharpen"));
    EXPECT_EQ(CurveOf(*view), 3);
    EXPECT_NE(Render(*view), plain);
    ApplyFilterMakro({view}, m_makros->FindByName("Smooth"));
    EXPECT_EQ(Render(*view), smooth);
    // Taking the macro away has to give the first picture back, pixel for pixel.
    ApplyFilterMakro({view}, nullptr);
    EXPECT_EQ(Render(*view), plain);
}

TEST_F(FilterMakros, LeaveTheCurveThatTheUserChose)
{
    const auto view = Open();
    const auto choose = [&](int number) {
        EditValues(
            *WindowOf(*view), nullptr, [&](WindowLevelValues& values) { ChooseCurve(values, number); });
    };
    // The user has 5 and the macro shows 3. The 5 must remain below it in the setting, in a
    // neighbour that shares the setting, and in the file, so that it returns when the macro is
    // taken away.
    choose(5);
    ApplyFilterMakro({view}, m_makros->FindByName("Sharpen"));
    EXPECT_EQ(CurveOf(*view), 3);
    const auto neighbour = Open();
    neighbour->GetFilterSettings().PutSetting(WindowOf(*view)); // as a drag for the whole series does
    EXPECT_EQ(CurveOf(*neighbour), 5);
    const QString file = m_files.Path("view.ini");
    SaveFilterSettingsFile(view.get(), file);
    const auto again = Open();
    LoadFilterSettingsFile(again.get(), file);
    EXPECT_EQ(CurveOf(*again), 3);
    for (const auto& changed : {view, again}) {
        ApplyFilterMakro({changed}, nullptr);
        EXPECT_EQ(CurveOf(*changed), 5);
    }

    ApplyFilterMakro({view}, m_makros->FindByName("Sharpen"));
    // A choice made while the macro is active wins over its curve, and it stays when the macro
    // goes.
    choose(7);
    EXPECT_EQ(CurveOf(*view), 7);
    ApplyFilterMakro({view}, nullptr);
    EXPECT_EQ(CurveOf(*view), 7);
}

TEST_F(FilterMakros, FollowTheirSliders)
{
    const auto view = Open();
    const auto second = Open();
    const auto other = Open();
    const auto windows = std::make_shared<TestWindows>(1);
    const ScopedService<IViewerWindows> service(windows);
    // Tuning reaches the views by way of this service, so they have to stand in one of its areas.
    windows->grid.areas[0]->views = {view, second, other};
    const auto sharpen = m_makros->FindByName("Sharpen");
    ApplyFilterMakro({view}, sharpen);
    ApplyFilterMakro({second}, sharpen);
    const QImage usual = Render(*view);
    // A new object, because the views and the list share the old one. Afterwards the list must
    // hold this very pointer.
    auto stronger = std::make_shared<FilterMakro>(*sharpen);
    stronger->steps.front().properties.back().relative->percent = 50;
    TuneActiveMakro(stronger);
    EXPECT_NE(Render(*view), usual);
    // The second view was not named in the call and follows because it has the same macro.
    EXPECT_EQ(Render(*second), Render(*view));
    EXPECT_FALSE(GetFilterMakro(*other)) << "only views that have it";
    EXPECT_EQ(m_makros->FindByName("Sharpen"), stronger);
}

TEST_F(FilterMakros, ComeBackWithTheirImages)
{
    const QString file = m_files.Path("view.ini");
    const auto view = Open();
    ApplyFilterMakro({view}, m_makros->FindByName("Sharpen"));
    SaveFilterSettingsFile(view.get(), file);
    const auto again = Open();
    LoadFilterSettingsFile(again.get(), file);
    // Pointers are compared: the loaded view must refer to the macro in the list, not to a copy of
    // it.
    EXPECT_EQ(GetFilterMakro(*again), m_makros->FindByName("Sharpen"));
    EXPECT_EQ(Render(*again), Render(*view));

    // Of another workstation: its name stays with the image.
    m_files.Write("view.ini", "[FilterMakroSettings]\r\nMakroName=Knee\r\nMakroSectionName=Knee\r\n");
    const auto foreign = Open();
    LoadFilterSettingsFile(foreign.get(), file);
    // No macro of the list is called Knee, so the view has none. Saving must still write the name,
    // or it would be lost for the workstation that knows it.
    EXPECT_FALSE(GetFilterMakro(*foreign));
    SaveFilterSettingsFile(foreign.get(), file);
    EXPECT_TRUE(m_files.Section("view.ini", "FilterMakroSettings").contains("MakroName=Knee"));
}

TEST_F(FilterMakros, HoldNoMemoryForImagesThatLeftTheScreen)
{
    const auto allocator = FindService<IBufferAllocator>();
    // Returns the bytes in use while the view still exists, so what it holds after
    // ReleaseBuffers() is counted.
    const auto used = [&](const FilterMakroPtr& makro, bool isBusy) {
        const auto view = Open();
        ApplyFilterMakro({view}, makro);
        EXPECT_EQ(view->Render(true), RenderResult::Done);
        if (isBusy)
            view->Lock();
        // Released from another thread, as this one may hold the lock. ReleaseBuffers() must not
        // wait for that lock, or join() would never return; what it can't free then has to be gone
        // after Unlock().
        std::thread([&] { view->ReleaseBuffers(); }).join();
        if (isBusy)
            view->Unlock();
        return allocator->GetBytesInUse();
    };
    // What remains without a macro is the measure, so buffers that are kept in any case do no
    // harm.
    const auto plain = used(nullptr, false);
    EXPECT_EQ(used(m_makros->FindByName("Sharpen"), false), plain);
    EXPECT_EQ(used(m_makros->FindByName("Sharpen"), true), plain) << "left while it was rendered";
}
