/*
 * Checks how the settings of a view are kept in a small file of sections beside or apart from its
 * image, and when they are read back. A test opens a view, changes its window as a user would,
 * saves the state and opens the same name with a fresh image item, so that the value can't come
 * from the old item. Saving may return before the file is written; tests that look at the disk or
 * the log therefore finish the writing first. The services and the configuration are global, so
 * whatever a test changes there has to be put back.
 */
#include "viewer/views/CompanionFiles.h"

#include "data/buffers/BufferAllocator.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/SourceFile.h"
#include "support/ConfigFiles.h"
#include "support/StandardFilters.h"
#include "support/TestApplication.h"
#include "support/TestImageItem.h"
#include "support/TestLog.h"
#include "viewer/views/DicomViewItem.h"

#include <gtest/gtest.h>

#include <semaphore>

namespace {

// A section of the file is named by the id of the filter whose setting it holds.
const QString kWindowSection = QString::fromLatin1(filterid::WindowLevel);
const QString kPlaceSection = QString::fromLatin1(filterid::Transformation);

class CompanionFiles : public testing::Test
{
protected:
    // The members below are already there when this body runs, so Root() and the log can be used.
    // Services are registered before InitializeAll().
    CompanionFiles()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<ILogMessage>(log);
        services.Register<IApplication>(std::make_shared<TestApplication>(Root()));
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterStandardFilters(services);
        services.Register(std::make_shared<TCompanionFiles>());
        services.InitializeAll();
        OnlineArchiveConfig().Archives = {{"2001", Root() + "/Archive/"}};
    }
    ~CompanionFiles() override
    {
        TPluginServices::Instance().Shutdown();
        // The configuration outlives the fixture, and the folder named in it does not belong to
        // the next test.
        OnlineArchiveConfig().Archives = {};
    }
    // The folder above PIC, without a slash at its end; callers add their own.
    QString Root() const { return QFileInfo(files.Path("PIC")).path(); }

    // Gives a new item at each call and sets its name without writing an image there. Two items of
    // one name thus share nothing but what is found by that name.
    std::shared_ptr<TestImageItem> MakeImage(const QString& name) const
    {
        auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = 4,
            .columns = 4,
            .bitsAllocated = 16,
            .bitsStored = 16,
            .highBit = 15,
            .photometricInterpretation = "MONOCHROME2"});
        image->SetFileName(files.Path(name));
        image->modality = "CT";
        image->pictureFolder = Root() + "/PIC/";
        image->LoadBuffer(0);
        return image;
    }
    static std::shared_ptr<IViewItem> Open(const std::shared_ptr<TestImageItem>& image)
    {
        auto view = TDicomViewItem::Create(image, 0);
        view->LoadState();
        return view;
    }
    // The view must have this setting, as the cast is not checked. The tests read a window of 0 as
    // one that nobody has chosen.
    static double WindowOf(const IViewItem& view)
    {
        return std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(filterid::WindowLevel))
            ->GetValues()
            .window;
    }
    static double ZoomOf(const IViewItem& view)
    {
        return std::dynamic_pointer_cast<TLTransformationFS>(view.FindFilterSetting(filterid::Transformation))
            ->GetValues()
            .zoomFactor;
    }
    // As the user does it, with the settings that are shared by the views of a series.
    static void Choose(IViewItem& view, double window)
    {
        ReplaceSetting<TWindowLevelFS>(*GetWindowLevelFilter(), view, SettingScope::Chosen,
            [&](WindowLevelValues& values) { values.window = window; });
    }
    // To be called before a test looks at the file or the log, since SaveState() may leave the
    // writing for later.
    static void FinishWriting() { FindService<TCompanionFiles>()->Finalize(); }

    ConfigFiles files;
    std::shared_ptr<TestLog> log = std::make_shared<TestLog>();
};

}

TEST_F(CompanionFiles, HaveOnePlaceForWritingAndReading)
{
    // The first letter of the name becomes P, and the folders below the archive or the cache are
    // kept below PIC: Archive/6/7/I0001267.001 leads to PIC/6/7/P0001267.001. PIC-old shows that a
    // folder must match as a whole and not just by its beginning. A null stands for an image
    // without a place for writing.
    const std::pair<const char*, const char*> cases[] = {
        {"PIC/6/7/I0001267.001", "PIC/6/7/P0001267.001"},
        {"Archive/6/7/I0001267.001", "PIC/6/7/P0001267.001"},
        {"OfflineCache/6/7/I0001267.001", "PIC/6/7/P0001267.001"},
        {"PIC-old/6/7/I0001267.001", nullptr},
        {"Temp/I0001267.001", nullptr},
        {"PIC/scan.dcm", nullptr},
    };
    for (const auto& [image, companion] : cases)
        EXPECT_EQ(CompanionPath(*MakeImage(image), Companion::ViewSettings),
            companion ? std::optional(files.Path(companion)) : std::nullopt)
            << image;
}

TEST_F(CompanionFiles, OpenImagesAsTheyWereLeft)
{
    // A section that no filter here owns. It has to be at the head of the file still after the
    // view has been saved.
    const QString foreign = "[{11111111-2222-3333-4444-555555555555}]\r\nKey=1\r\n";
    for (const char* name :
        {"PIC/6/7/I0001267.001", "Archive/8/9/I0001289.001", "OfflineCache/I0001234.001"}) {
        const QString companion = *CompanionPath(*MakeImage(name), Companion::ViewSettings);
        files.Write(companion, foreign.toLatin1());
        const auto view = Open(MakeImage(name));
        Choose(*view, 350);
        view->SaveState();
        // Also when the file is still being written.
        const auto reopened = Open(MakeImage(name));
        EXPECT_EQ(WindowOf(*reopened), 350) << name;
        EXPECT_TRUE(files.Read(companion).startsWith(foreign.toLatin1())) << name;
        // The zoom was not touched, so its section is not written.
        EXPECT_TRUE(files.Section(companion, kPlaceSection).isEmpty()) << name;
    }
    FinishWriting();
    EXPECT_EQ(log->errors, QStringList());
}

// A file name may pass on to another image, while the first is open or later.
TEST_F(CompanionFiles, StayWithTheirImage)
{
    // An image that can say whether the file under its name is still its own.
    struct StoredImage : TestImageItem, ISourceFile
    {
        using TestImageItem::TestImageItem;
        bool IsIntact() const override { return isIntact; }
        bool isIntact = true;
    };
    const QString name = "PIC/6/7/I0001267.001";
    // All images opened here have the same file name and differ in their UID, so settings can be
    // told apart by the UID alone.
    const auto open = [&](const char* uid, bool isIntact = true) {
        const auto image = std::make_shared<StoredImage>(MakeImage(name)->GetPixelDescription());
        image->SetFileName(files.Path(name));
        image->pictureFolder = Root() + "/PIC/";
        image->identity.sopInstanceUID = uid;
        image->isIntact = isIntact;
        return Open(image);
    };
    const auto first = open("1.1");
    Choose(*first, 350);
    first->SaveState();
    EXPECT_EQ(WindowOf(*open("1.1")), 350);
    // The settings of 1.1 wait under this very name, but another UID must not get them.
    EXPECT_EQ(WindowOf(*open("1.2")), 0);

    const auto second = open("1.2");
    Choose(*second, 200);
    second->SaveState();
    // From here on the file itself is asked, not what waits to be written. It now belongs to 1.2,
    // so 1.1 finds nothing of its own.
    FindService<TCompanionFiles>()->Flush();
    EXPECT_EQ(WindowOf(*open("1.1")), 0);

    // This view is still open although its file has been replaced. Saving it must not put 100 over
    // the 200 of 1.2.
    const auto replaced = open("1.1", false);
    Choose(*replaced, 100);
    replaced->SaveState();
    EXPECT_EQ(WindowOf(*open("1.2")), 200) << "the file is another's now";
}

TEST_F(CompanionFiles, LetTheUserGoOnWhileADriveIsSlow)
{
    // IsIntact() blocks until the test releases the semaphore, as a slow drive would. After a
    // minute it gives up with false, so a failing test ends instead of hanging.
    struct SlowImage : TestImageItem, ISourceFile
    {
        using TestImageItem::TestImageItem;
        bool IsIntact() const override { return answer.try_acquire_for(std::chrono::minutes(1)); }
        mutable std::counting_semaphore<> answer{0};
    };
    // The name in Temp serves only to get a pixel description; the real name is set on the next
    // line.
    const auto image = std::make_shared<SlowImage>(MakeImage("Temp/a.dcm")->GetPixelDescription());
    image->SetFileName(files.Path("PIC/6/7/I0001267.001"));
    image->pictureFolder = Root() + "/PIC/";
    const auto view = Open(image);
    Choose(*view, 350);
    view->SaveState();
    // Neither opening another image nor opening the same one may wait for the answer that is still
    // held back.
    EXPECT_EQ(WindowOf(*Open(MakeImage("PIC/6/7/I0001267.002"))), 0);
    EXPECT_EQ(WindowOf(*Open(MakeImage("PIC/6/7/I0001267.001"))), 350) << "it isn't in the file yet";
    // Without this, whoever waits in IsIntact() would be held for the rest of the minute.
    image->answer.release();
}

// Written by programs of a country with commas; beside the image, as on a patient disc.
TEST_F(CompanionFiles, AreReadWithDecimalCommas)
{
    files.Write("Disc/P0001267.001",
        QStringLiteral("[%1]\r\nWindow=350,5\r\nLevel=40\r\n[%2]\r\nZoomFactor=2,5\r\n")
            .arg(kWindowSection, kPlaceSection)
            .toLatin1());
    // Both numbers can be held exactly in binary, so they are compared without a tolerance.
    const auto view = Open(MakeImage("Disc/I0001267.001"));
    EXPECT_EQ(WindowOf(*view), 350.5);
    EXPECT_EQ(ZoomOf(*view), 2.5);
}

// A scanner has numbered the images of a PET/CT so, and they may be large.
TEST_F(CompanionFiles, AreNoImagesOfThatName)
{
    // Replacing the first letter of CT1.dcm gives PT1.dcm, which is an image here: 128 bytes and
    // then DICM. The section behind that mark would yield a window of 350 if the file were read as
    // settings.
    files.Write(
        "Disc/PT1.dcm", QByteArray(128, '\0') + "DICM\r\n[" + kWindowSection.toLatin1() + "]\r\nWindow=350");
    EXPECT_EQ(WindowOf(*Open(MakeImage("Disc/CT1.dcm"))), 0) << "nobody has chosen one";
}

TEST_F(CompanionFiles, AreNotWrittenWithoutAChangeOfTheUser)
{
    const auto view = Open(MakeImage("PIC/6/7/I0001267.001"));
    view->SetRenderSize({40, 40});
    ASSERT_EQ(view->Render(true), RenderResult::Done); // chooses a window of its own
    view->SaveState();
    FinishWriting();
    // Not even the folder may be made when there is nothing to write.
    EXPECT_FALSE(QFileInfo::exists(files.Path("PIC/6")));
}

TEST_F(CompanionFiles, KeepWhatTheUserDidNotWantToSee)
{
    const QByteArray stored =
        QStringLiteral("[%1]\r\nWindow=350\r\nLevel=40\r\n").arg(kWindowSection).toLatin1();
    files.Write("PIC/6/7/P0001267.001", stored);
    // The view opens without the stored window, so its user can't know that there is one. The 100
    // chosen below must not replace it.
    GUIConfig().LoadUserWindowLevel = false;
    const auto view = Open(MakeImage("PIC/6/7/I0001267.001"));
    EXPECT_NE(WindowOf(*view), 350);
    Choose(*view, 100);
    view->SaveState();
    FinishWriting();
    // Put back before the check, as the configuration is shared with the other tests.
    GUIConfig().LoadUserWindowLevel = true;
    EXPECT_EQ(files.Read("PIC/6/7/P0001267.001"), stored);
}

TEST_F(CompanionFiles, TakeNewMeasurementsBesideThoseThatTheUserDidNotWantToSee)
{
    // The fixture leaves this filter out, so it is added here and InitializeAll() is called once
    // more to take it in.
    TPluginServices::Instance().Register<IFilter>(std::make_shared<TMeasurementsFilter>());
    TPluginServices::Instance().InitializeAll();
    const QString name = "PIC/6/7/I0001267.001";
    // Adds one distance and returns how many the view had before. The first call finds 0 and
    // stores 1; the second finds 0 as loading is off, yet its distance joins the hidden one; the
    // third finds 2.
    const auto draw = [&](double x) {
        const auto view = Open(MakeImage(name));
        const auto setting = FindMeasurements(*view);
        const std::size_t before = setting->GetValues().graphics.size();
        EditValues(*setting, view.get(), [&](MeasurementValues& values) {
            values.graphics.push_back({.kind = FindGraphicKind("TKVUDistance"), .points = {{0, 0}, {x, 3}}});
        });
        view->SaveState();
        return before;
    };
    EXPECT_EQ(draw(1), 0u);
    GUIConfig().LoadUserMeasurements = false;
    EXPECT_EQ(draw(2), 0u);
    GUIConfig().LoadUserMeasurements = true;
    EXPECT_EQ(draw(3), 2u);
}

TEST_F(CompanionFiles, AreLeftOutWhereTheSettingsSaySo)
{
    TGUIGeneralConfig& config = GUIConfig();
    struct Case
    {
        const char* name;
        ConfigValue<bool>* setting;
        int instanceNumber;
        const char* modality;
        bool isWritten;
    };
    // The second setting concerns CT and MR only: instance 2 of an MR is left out, while instance
    // 2 of a CR is written.
    const Case cases[] = {
        {"none at all", &config.DoNotWritePFiles, 1, "CT", false},
        {"the first slice", &config.OnlyWritePFilesForCTorMRFirstImage, 1, "CT", true},
        {"another slice", &config.OnlyWritePFilesForCTorMRFirstImage, 2, "MR", false},
        {"another radiograph", &config.OnlyWritePFilesForCTorMRFirstImage, 2, "CR", true},
    };
    for (int i = 0; const Case& c : cases) {
        // Each case has a file name of its own, so none can read what an earlier one has left.
        const QString name = InstanceFileName(QStringLiteral("PIC/6/7/I0001267"), ++i);
        const auto image = MakeImage(name);
        image->instanceNumber = c.instanceNumber;
        image->modality = QLatin1String(c.modality);
        *c.setting = true;
        const auto view = Open(image);
        Choose(*view, 350);
        view->SaveState();
        // A new item is opened, so a window of 350 can only have come by way of the companion.
        EXPECT_EQ(WindowOf(*Open(MakeImage(name))) == 350, c.isWritten) << c.name;
        *c.setting = false;
    }
}

TEST_F(CompanionFiles, CarryAViewUnderAnyName)
{
    const auto view = Open(MakeImage("Temp/a.dcm"));
    Choose(*view, 350);
    const QString file = files.Path("Disc/P0000001.001");
    SaveFilterSettingsFile(view.get(), file);
    const auto other = Open(MakeImage("Temp/b.dcm"));
    // A missing file is no error and leaves the view as it is.
    LoadFilterSettingsFile(other.get(), files.Path("Disc/missing.001"));
    EXPECT_EQ(WindowOf(*other), 0);
    LoadFilterSettingsFile(other.get(), file);
    EXPECT_EQ(WindowOf(*other), 350);
    // With no view there is nothing to save, and with no filter for measurements there are none
    // either; both are reported by an exception instead of an empty file.
    EXPECT_THROW(SaveFilterSettingsFile(nullptr, file), Exception);
    EXPECT_THROW(SaveMeasurementsFile(other.get(), file), Exception) << "this program has no measurements";
}

// Wherever its file lies.
TEST_F(CompanionFiles, AreNotNeededWhileTheImageIsLoaded)
{
    // A name in Temp has no companion path, so the window can only stay with the item. The same
    // item gives 350 again after its view is gone, a new item of that name gives 0.
    const auto image = MakeImage("Temp/scan.dcm");
    const auto view = Open(image);
    Choose(*view, 350);
    view->SaveState();
    view->InitDestroy();
    EXPECT_EQ(WindowOf(*Open(image)), 350);
    EXPECT_EQ(WindowOf(*Open(MakeImage("Temp/scan.dcm"))), 0);
}

TEST_F(CompanionFiles, ThatCannotBeWrittenAreLogged)
{
    // The folder PIC/6/7 can't be made while a file has the name PIC/6. The failure is met during
    // writing, long after SaveState() was called, so the log is where it shows, and just once.
    files.Write("PIC/6", "a file in place of the folder");
    const auto view = Open(MakeImage("PIC/6/7/I0001267.001"));
    Choose(*view, 350);
    view->SaveState();
    FinishWriting();
    EXPECT_EQ(log->errors.size(), 1);
}
