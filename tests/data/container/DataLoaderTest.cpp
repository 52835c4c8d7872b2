/*
 * Drives the container's loader with small text files whose words tell a fake factory which
 * patient, study, series and instance to make and how its pixels should behave. A request counts
 * each file as loaded or failed; the tests wait until it is no longer pending and then compare the
 * tree, the series in the fake windows, the log and the number of decoded frames. Log, allocator,
 * factory, views and windows are registered as services before the container is made, as the
 * loader works with them. Other tests cover corrected files, cancelling, memory limits and what is
 * brought to the front.
 */
#include "data/buffers/BufferAllocator.h"
#include "data/buffers/FilmFrames.h"
#include "data/container/CorrectedImages.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/StudyLoader.h"

#include "data/container/TestWindows.h"
#include "data/items/DicomItems.h"
#include "foundation/identity/IDService.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "interfaces/SourceFile.h"
#include "support/ScopedService.h"
#include "support/TestLog.h"
#include "support/WaitFor.h"

#include <QCoreApplication>
#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// Its file was written again since.
class ReplacedImage : public TestImageItem, public ISourceFile
{
public:
    using TestImageItem::TestImageItem;
    bool IsIntact() const override { return false; }
    // Takes over whose image it is from the item read anew, and leaves the pixels alone. The cast
    // to a reference throws if the other item isn't a TestImageItem.
    bool TakeHeader(const IDataItem& now) override
    {
        identity = dynamic_cast<const TestImageItem&>(now).identity;
        return true;
    }
};

// Reads files that hold "patient study series instance" and optional words: "broken" pixels, "other" ones, an
// "overlay" among their bits, a "torn" first frame, several "frames", an "unseen" kind, a file "replaced"
// later, one that is "corrected" before its pixels are read, the study's date at the end; a "report" in place
// of an image.
class TestFactory : public IDataItemFactory
{
public:
    QString GetServiceName() const override { return QStringLiteral("Test items"); }
    bool SupportsExtension(const QString&) const override { return false; }
    bool IsImageFactory() const override { return true; }
    std::shared_ptr<IDataItem> CreateItem(const ItemSource& source) override
    {
        QFile file(source.fileName);
        // A file that can't be opened gives an empty list and so ends in the same exception as one
        // with too few words.
        const QStringList words =
            file.open(QFile::ReadOnly) ? QString(file.readAll()).split(' ') : QStringList();
        if (words.size() < 4)
            throw Exception(QStringLiteral("no image"));
        if (words.contains("report"))
            return MakeReport(words);
        const PixelDescription pixels{.rows = 8,
            .columns = 8,
            .bitsAllocated = 16,
            .bitsStored = 12,
            .highBit = 11,
            .photometricInterpretation = "MONOCHROME2"};
        const int frames = words.contains("frames") ? 3 : 1;
        // Only these two words make an item that admits its file has changed. A plain
        // TestImageItem has no ISourceFile, which tests use to tell old items from new ones.
        std::shared_ptr<TestImageItem> item = words.contains("replaced") || words.contains("corrected")
            ? std::make_shared<ReplacedImage>(pixels, frames)
            : std::make_shared<TestImageItem>(pixels, frames);
        item->modality = words.contains("unseen") ? "RTDOSE" : "CT";
        item->identity = {words[0], words[0], words[1], words[2], words[3]};
        item->SetFileName(source.fileName);
        // The last word is tried as a date whatever it is. For "P S A 2" that is "2", which gives
        // an invalid date and thus an image without one.
        item->SetStudyDate(QDateTime::fromString(words.last(), Qt::ISODate));
        if (words.contains("broken"))
            item->onLoadFrame = [](int, PixelBlockPtr&) { return TAcquisitionStatus::acqCodecFailure; };
        // The correction happens inside the first attempt to read pixels: the file now names
        // patient R, and the attempt fails. The new text lacks the word "corrected", so an item
        // made from it is an ordinary one and the game ends there.
        if (words.contains("corrected"))
            item->onLoadFrame = [name = source.fileName](int, PixelBlockPtr&) {
                QFile now(name);
                EXPECT_TRUE(now.open(QFile::WriteOnly) && now.write("R S A 1") > 0);
                return TAcquisitionStatus::acqAccessFailure;
            };
        // Of 16 bits the pixels use the lower 12. The value 1 changes the picture itself, while
        // 0x8000 sets only bit 15, which lies above the highest used bit 11.
        if (words.contains("other") || words.contains("overlay"))
            item->onLoadFrame = [value = words.contains("other") ? 1 : 0x8000](int, PixelBlockPtr& pixels) {
                pixels = std::make_shared<TPixelBlock>(8 * 8 * 2);
                pixels->Words()[0] = static_cast<std::uint16_t>(value);
                return TAcquisitionStatus::acqLoaded;
            };
        // Wraps the reader that was chosen above, so this has to stay the last of these steps.
        // Only frame 0 fails; the others are passed on.
        if (words.contains("torn"))
            item->onLoadFrame = [decode = item->onLoadFrame](int frame, PixelBlockPtr& pixels) {
                return frame == 0 ? TAcquisitionStatus::acqCodecFailure : decode(frame, pixels);
            };
        return item;
    }

private:
    static std::shared_ptr<IDataItem> MakeReport(const QStringList& words)
    {
        auto object = std::make_unique<TDicomObject>();
        const DicomTag tags[] = {
            tag::PatientID, tag::StudyInstanceUID, tag::SeriesInstanceUID, tag::SOPInstanceUID};
        for (int i = 0; i < 4; ++i)
            object->Data().SetString(tags[i], words[i]);
        object->Data().SetString(tag::PatientName, words[0]);
        // Such a patient has no ID, only a name and a date of birth, which has to be the last
        // word: "Rex S A 1 report 20150101".
        if (words[0] == "Rex") {
            object->Data().SetString(tag::PatientID, "");
            object->Data().SetString(tag::PatientBirthDate, words.last());
        }
        object->Data().SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.88.67");
        return std::make_shared<TDicomDataSetObject>(std::move(object), QString());
    }
};

class ImageViews : public TestViewFactory
{
public:
    // Whatever isn't an image is accepted, reports included. Of the images only the "unseen" kind
    // is refused, so it can be in the container without ever getting a window.
    int Accepts(const IDataItem& item) const override
    {
        const auto* const image = dynamic_cast<const IImageItem*>(&item);
        return !image || image->GetModality() != "RTDOSE";
    }
};

class DataLoader : public testing::Test
{
protected:
    // Files are named 1, 2, 3 and so on, which gives each content a file of its own. The latest
    // can be found again by m_fileCount.
    QString MakeFile(const QByteArray& content)
    {
        QFile file(m_folder.filePath(QString::number(++m_fileCount)));
        if (!file.open(QFile::WriteOnly) || file.write(content) != content.size())
            ADD_FAILURE() << "can't write " << qPrintable(file.fileName());
        return file.fileName();
    }
    // Loads files of these contents with one request, and returns when all were counted.
    std::shared_ptr<TLoadAction> Load(const QByteArrayList& contents)
    {
        // The list of files is empty because the request needs only their number. It has to be set
        // before the first file is handed over, or the request couldn't tell when it is complete.
        const auto action = TLoadAction::CreateForFiles({});
        action->SetExpectedCount(static_cast<int>(contents.size()));
        for (const QByteArray& content : contents)
            m_loader.Load({.fileName = MakeFile(content), .action = action, .loaded = true});
        EXPECT_TRUE(WaitFor([&] { return !action->IsPending(); }));
        return action;
    }
    // The order is that of the tree and not of the numbers, so tests can see in which order images
    // were filed.
    QStringList LoadedInstances() const
    {
        QStringList uids;
        m_container->GetPatientsList().ForEachInstance([&](const std::shared_ptr<TInstance>& instance) {
            uids << instance->GetDataItem()->GetSOPInstanceUID();
        });
        return uids;
    }
    // Gives one entry for each area, with an empty text for a free one, so that the position of a
    // series can be checked as well.
    QStringList ShownSeries() const
    {
        QStringList result;
        for (const auto& area : m_windows->grid.areas) {
            const auto connection = area->GetConnection();
            result << (connection ? connection->GetSeries()->GetIdentifiers().GetSeriesInstanceUID()
                                  : QString());
        }
        return result;
    }

    QTemporaryDir m_folder;
    int m_fileCount = 0;
    std::shared_ptr<TestLog> m_log = std::make_shared<TestLog>();
    std::shared_ptr<TestWindows> m_windows = std::make_shared<TestWindows>(3);
    ScopedService<ILogMessage> m_logService{m_log};
    ScopedService<IBufferAllocator> m_allocator{std::make_shared<TBufferAllocator>()};
    ScopedService<IDataItemFactory> m_factory{std::make_shared<TestFactory>()};
    ScopedService<IViewFactory> m_views{std::make_shared<ImageViews>()};
    ScopedService<IViewerWindows> m_windowsService{m_windows};
    std::shared_ptr<TestPlacement> m_placement = std::make_shared<TestPlacement>(m_windows->grid);
    ScopedService<ISeriesPlacement> m_placementService{m_placement};
    // Members are destroyed in reverse order, so the container goes before the services declared
    // above it. Keep it below them, as its loader may still be at work when a test ends.
    std::shared_ptr<TDataContainer2> m_container = std::make_shared<TDataContainer2>();
    // Belongs to the container and must not be used once that has been reset.
    IDataLoader& m_loader = m_container->GetDataLoader();
};

}

TEST_F(DataLoader, AnImageWhoseFileWasWrittenAgainGivesItsPlaceToTheNewOne)
{
    Load({"P S A 1 replaced", "P S B 2", "P S B 3 replaced"});
    // Images 1 and 3 replace items whose files had changed, which makes two loaded. Image 2 is a
    // mere copy of an intact one and isn't counted as loaded.
    const auto again = Load({"P S A 1", "P S B 2", "P S B 3"});
    EXPECT_EQ(again->GetLoadedCount(), 2);
    EXPECT_EQ(LoadedInstances().size(), 3);
    EXPECT_EQ(ShownSeries(), QStringList({"A", "B", ""}));
    m_container->GetPatientsList().ForEachInstance([](const std::shared_ptr<TInstance>& instance) {
        EXPECT_FALSE(Supports<ISourceFile>(instance->GetDataItem()));
    });
}

TEST_F(DataLoader, AnImageOfAnotherPatientStandsForItselfUnlessItsFileWasCorrected)
{
    Load({"P S A 1"});
    // All numbers are the same and only the patient differs. Since the file of the first image is
    // intact, both stay, each with a series A and a window of its own.
    EXPECT_EQ(Load({"Q S A 1"})->GetLoadedCount(), 1);
    EXPECT_EQ(LoadedInstances(), QStringList({"1", "1"}));
    EXPECT_EQ(ShownSeries(), QStringList({"A", "A", ""}));

    // Another workstation corrects whose image it is.
    Load({"P T B 2 replaced"});
    // Opens the file that Load has just made and writes another patient into it, under the same
    // name.
    QFile file(m_folder.filePath(QString::number(m_fileCount)));
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("R T B 2") > 0);
    // Closing writes out what is still buffered; without it the loader could find an empty file.
    file.close();
    m_loader.LoadNow({.fileName = file.fileName(), .loaded = true});
    QCoreApplication::processEvents();
    EXPECT_EQ(LoadedInstances(), QStringList({"1", "1", "2"}));
}

// Image 3 came when the first one had been corrected already. The file of the second one wasn't.
TEST_F(DataLoader, ACorrectedSeriesGoesToItsPatientAndKeepsItsPlace)
{
    // Patients P and R both have a series A at first, with images 1 and 2 in one and image 3 in
    // the other, so two windows show an "A".
    Load({"P S A 1 replaced", "P S A 2", "R S A 3", "P T B 4"});
    ASSERT_EQ(ShownSeries(), QStringList({"A", "A", "B"}));
    const auto study = TDicomIdfrs::CreateForStudy("P", "P", "S");
    m_container->SetCurrentPatientKey(study.GetPatientKey());
    m_container->SetCurrentStudyKey(study.GetStudyKey());
    const auto first = m_container->FindInstance(TDicomIdfrs::CreateForInstance("P", "P", "S", "A", "1"));
    const auto series = first->GetSeries();

    // Image 1 moves to R and its series goes with it, keeping the first window. Image 3 joins it
    // there, which makes the count 2 and frees the second window. Image 2 has to stay with P, in
    // another series.
    TakeCorrections(*m_container, {{first, m_loader.CreateDataItem(MakeFile("R S A 1"))}});
    EXPECT_EQ(ShownSeries(), QStringList({"A", "", "B"}));
    EXPECT_EQ(m_windows->grid.areas[0]->GetConnection()->GetSeries(), series);
    EXPECT_EQ(series->GetCount(), 2);
    for (const auto& [patient, image] : {std::pair("R", "1"), {"P", "2"}, {"R", "3"}, {"P", "4"}}) {
        // Searches by the number of the image alone, so that the patient it is found under is a
        // result and not a condition.
        const auto known = m_container->GetPatientsList().FindInstance(GetIDService().GetInstanceKey(image));
        ASSERT_TRUE(known) << image;
        EXPECT_EQ(known->GetIdentifiers().GetPatientID(), patient) << image;
        EXPECT_EQ(m_container->FindSeries(known->GetIdentifiers()), known->GetSeries()) << image;
    }
    // P was the current patient, and the choice follows the corrected study to R.
    EXPECT_EQ(IdentifiersOf({.patient = m_container->GetCurrentPatientKey()}).GetPatientID(), "R");
}

TEST_F(DataLoader, AnImageThatIsCorrectedWhileItIsReadIsReadAnew)
{
    // The first read fails after the file has been rewritten for R. The loader has to start over
    // with the new file, and the failed attempt must not show up in the count.
    EXPECT_EQ(Load({"P S A 1 corrected"})->GetFailedCount(), 0);
    const auto known = m_container->GetPatientsList().FindInstance(GetIDService().GetInstanceKey("1"));
    ASSERT_TRUE(known);
    EXPECT_EQ(known->GetIdentifiers().GetPatientID(), "R");
}

TEST_F(DataLoader, ARequestIsForTheAnimalWhoseImagesCome)
{
    Load({"Rex S A 1 report 20150101"});
    // The key is made from the name alone, as no date of birth is known at this point. By itself
    // it can't tell the two animals called Rex apart.
    const auto request = TLoadAction::CreateForSeries(
        GetIDService().GetSeriesKey("B"), TDicomIdfrs::CreateForStudy("", "Rex", "T").GetPatientKey());
    m_loader.LoadNow({.fileName = MakeFile("Rex T B 2 report 20190101"), .action = request});
    QCoreApplication::processEvents();
    ASSERT_EQ(m_container->GetPatientsList().GetCount(), 2);
    // The image born in 2019 becomes a second patient, and the request has to take over that
    // patient's key instead of pointing to the Rex of 2015.
    EXPECT_EQ(request->GetKeys().patient, m_container->GetPatientsList().Get(1)->GetKey());
}

TEST_F(DataLoader, TellsWhenAnotherPictureHasTheNumberOfAnOpenOne)
{
    Load({"P S A 1", "P S A 2"});
    // Returns only the warnings that this one file adds, as the log keeps those of earlier loads.
    const auto warnings = [&](const char* content) {
        const qsizetype before = m_log->warnings.size();
        Load({content});
        return m_log->warnings.size() - before;
    };
    EXPECT_EQ(warnings("P S A 1"), 0) << "a copy";
    EXPECT_EQ(warnings("P S A 1 overlay"), 0) << "in a bit that the pixels don't use";
    EXPECT_EQ(warnings("P S A 1 other"), 1);
    // The other picture was reported but not filed: the one that is open keeps its number.
    EXPECT_EQ(LoadedInstances(), QStringList({"1", "2"}));
    // The first image 3 is of the kind that no view accepts, so the second one may take its number
    // although the pixels differ.
    Load({"P S B 3 unseen"});
    EXPECT_EQ(Load({"P S B 3 other"})->GetLoadedCount(), 1) << "the place of one that can't be shown";
}

TEST_F(DataLoader, WhatWasTakenOffTheScreenComesBackWhenItIsOpenedAgain)
{
    Load({"P S A 1", "P S A 2", "P S B 3"});
    const auto& areas = m_windows->grid.areas;
    // Takes away one of the two images in the first area, and below it the whole series in the
    // second. Both remain in the container, so opening them again has to restore the display
    // without new instances.
    areas[0]->GetConnection()->GetViews().RemoveViewByKey(GetIDService().GetInstanceKey("1"));
    areas[1]->GetConnection()->GetSeries()->Disconnect(areas[1].get());
    EXPECT_EQ(ShownSeries(), QStringList({"A", "", ""}));
    Load({"P S A 1", "P S B 3"});
    EXPECT_EQ(areas[0]->GetConnection()->GetViews().GetCount(), 2);
    EXPECT_EQ(ShownSeries(), QStringList({"A", "B", ""}));
}

TEST_F(DataLoader, FilesAreFiledInOrderAndEachFailureIsCountedAndLoggedOnce)
{
    // Only the number of names matters, six for the six files below. Names and files needn't
    // match.
    const auto action = TLoadAction::CreateForFiles({"a", "b", "c", "d", "e", "f"});
    m_loader.Load({.fileName = m_folder.filePath("missing"), .action = action});
    m_loader.Load({.fileName = MakeFile("nonsense"), .action = action});
    m_loader.Load({.fileName = MakeFile("P S A 2"), .action = action});
    m_loader.Load({.fileName = MakeFile("P S A 3 broken frames"), .action = action});
    m_loader.Load({.fileName = MakeFile("P S A 1"), .action = action});
    // A second copy of image 2 counts as failed but logs nothing. This is why there are four
    // failures and only three errors.
    m_loader.Load({.fileName = MakeFile("P S A 2"), .action = action});
    EXPECT_TRUE(WaitFor([&] { return !action->IsPending(); }));

    EXPECT_EQ(action->GetLoadedCount(), 2);
    EXPECT_EQ(action->GetFailedCount(), 4);
    EXPECT_EQ(LoadedInstances(), QStringList({"2", "1"}));
    QStringList errors;
    // Keeps the text before the first hyphen, as what follows may differ from run to run with the
    // file's name.
    for (const QString& error : m_log->errors)
        errors << error.section('-', 0, 0).trimmed();
    // Image 3 has three broken frames, yet there must be a single entry for it. The order is that
    // in which the files were requested.
    EXPECT_EQ(errors, QStringList({"File not found:", "Unknown Fileformat", "Unable to decode Pixeldata"}));
}

TEST_F(DataLoader, LoadNowFilesBeforeItReturns)
{
    EXPECT_EQ(m_loader.LoadNow({.fileName = MakeFile("P S A 1")}), TAcquisitionStatus::acqLoaded);
    // No events are processed in between, so the image must have been filed within the call
    // itself.
    EXPECT_EQ(LoadedInstances(), QStringList("1"));
    EXPECT_EQ(m_loader.LoadNow({.fileName = "missing"}), TAcquisitionStatus::acqUnloaded);
}

TEST_F(DataLoader, RequestsLeaveTheListWhenTheyAreDone)
{
    const auto files = TLoadAction::CreateForFiles({"a", "b"});
    const auto dropped = TLoadAction::CreateForFiles({"c", "d"});
    const auto study = TLoadAction::CreateForStudy(1); // nobody knows how many images will come
    for (const auto& action : {files, dropped, study})
        GetLoadActions().Add(action);
    // A missing file counts too: it is the first of the two that this request waits for, and image
    // 2 below completes it.
    m_loader.LoadNow({.fileName = "missing", .action = files});
    m_loader.LoadNow({.fileName = MakeFile("P S A 1"), .action = study});
    EXPECT_EQ(GetLoadActions().GetAll(), (std::vector{files, dropped, study}));
    m_loader.LoadNow({.fileName = MakeFile("P S A 2"), .action = files});
    EXPECT_EQ(GetLoadActions().GetAll(), (std::vector{dropped, study}));

    for (int i = 3; i < 5; ++i)
        m_loader.Load({.fileName = MakeFile("P S A " + QByteArray::number(i)), .action = dropped});
    // Drops the request whose files are still on their way. The one for the study has no known end
    // and isn't ended by this either.
    m_loader.CancelAll();
    EXPECT_EQ(GetLoadActions().GetAll(), std::vector{study});
    // The list doesn't belong to the fixture, so what is left in it would be met by the next test.
    GetLoadActions().Clear();
}

TEST_F(DataLoader, SeriesAreShownAsFarAsThereIsRoom)
{
    // Four series compete for three areas. D gets none but is loaded all the same, and image 3
    // joins A instead of claiming another area.
    Load({"P S A 1", "P S B 2", "P S A 3", "P S C 4", "P S D 5"});
    EXPECT_EQ(ShownSeries(), QStringList({"A", "B", "C"}));
    EXPECT_EQ(LoadedInstances().size(), 5);
    m_container->GetPatientsList().ClearAll();
    EXPECT_EQ(ShownSeries(), QStringList({"", "", ""}));
}

TEST_F(DataLoader, AStudyKeepsTheDateThatOneOfItsImagesTold)
{
    // The second image has no valid date and must not overwrite the one that the first gave to the
    // study.
    Load({"P S A 1 2020-05-06", "P S A 2"});
    EXPECT_EQ(m_container->GetPatientsList().Get(0)->Get(0)->GetDateTime().date(), QDate(2020, 5, 6));
}

TEST_F(DataLoader, TheFirstShownImageMayLayOutTheWindow)
{
    int calls = 0;
    m_loader.SetOnItemLoaded([&](const LoadItem&, const std::shared_ptr<IDataItem>& item) {
        ++calls;
        EXPECT_EQ(item->GetSOPInstanceUID(), "1");
        // Shrinks the window to one area while loading is under way. Series B then finds no room,
        // and the callback isn't called for it.
        m_windows->grid.SetLayout(1, 1);
    });
    Load({"P S A 1", "P S B 2"});
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(ShownSeries(), QStringList("A"));
}

TEST_F(DataLoader, PixelsAreDecodedAheadWithinTheMemoryLimits)
{
    // Adds up the frames and then empties the container, so that the same image can be loaded anew
    // by the next step instead of being taken for a copy.
    const auto decodedFrames = [&] {
        int count = 0;
        for (const auto& instance : m_container->SelectInstances([](const TInstance&) { return true; }))
            count += std::static_pointer_cast<TestImageItem>(instance->GetDataItem())->decodedFrames;
        m_container->GetPatientsList().ClearAll();
        return count;
    };
    Load({"P S A 1 frames"});
    EXPECT_EQ(decodedFrames(), 3);

    GUIConfig().LoadMultiframeOnDemand = true;
    Load({"P S A 1 frames"});
    EXPECT_EQ(decodedFrames(), 1);
    // Frame 0 fails, so a further one is tried. That makes two attempts, after which the third
    // frame is left for later.
    Load({"P S A 1 torn frames"});
    EXPECT_EQ(decodedFrames(), 2) << "one that can be shown is enough";
    // The setting outlives this step and would spoil the counts below.
    GUIConfig().LoadMultiframeOnDemand = false;
    {
        // A frame has 8 * 8 pixels of 2 bytes, which is 128 bytes. There is room for two, so the
        // third isn't decoded ahead.
        const ScopedService<TFilmFrames> films(std::make_shared<TFilmFrames>(2 * 128));
        Load({"P S A 1 frames"});
        EXPECT_EQ(decodedFrames(), 2);
    }

    auto& loader = static_cast<TDataLoader&>(m_loader);
    // Without any memory to spare nothing is decoded ahead, but the images still have to be filed
    // and counted as loaded.
    loader.SetPhysicalMemory(0);
    EXPECT_EQ(Load({"P S A 1 frames", "P S A 2"})->GetLoadedCount(), 2);
    EXPECT_EQ(decodedFrames(), 0);

    // Frames of 128 bytes: the second one passes the limit for further frames.
    loader.SetPhysicalMemory((TPixelBlock::TotalBytes() + 200) * 10 / 7);
    Load({"P S A 1 frames"});
    EXPECT_EQ(decodedFrames(), 2);
}

TEST_F(DataLoader, CancellingInTheMiddleLeavesWholeItemsAndAWorkingLoader)
{
    // Meanwhile the filter thread and others look at what is there.
    const std::jthread reader([this](std::stop_token stop) {
        while (!stop.stop_requested())
            m_container->GetPatientsList().ForEachInstance([](const std::shared_ptr<TInstance>& instance) {
                // An instance must never be visible with identifiers that don't match its item,
                // not even while it is being filed.
                EXPECT_EQ(instance->GetIdentifiers().GetSOPInstanceUID(),
                    instance->GetDataItem()->GetSOPInstanceUID());
                Supports<IImageItem>(instance->GetDataItem())->GetImageBuffer(0);
            });
    });
    for (int round = 0; round < 5; ++round) {
        for (int i = 0; i < 300; ++i)
            m_loader.Load({.fileName = MakeFile("P S A " + QByteArray::number(i) + " frames")});
        // The rounds wait for 0, 20, 40, 60 and 80 images, so cancelling hits the loader at
        // different stages, the first time perhaps before anything was filed.
        ASSERT_TRUE(WaitFor([&] { return LoadedInstances().size() >= 20 * round; }));
        m_loader.CancelAll();
        const qsizetype loaded = LoadedInstances().size();
        EXPECT_LT(loaded, 300);
        // Gives events that were posted before the cancelling a chance to run. None of them may
        // file another image now.
        QCoreApplication::processEvents();
        EXPECT_EQ(LoadedInstances().size(), loaded);
        m_container->GetPatientsList().ClearAll();
    }
    Load({"P S A 1"});
    EXPECT_EQ(LoadedInstances(), QStringList("1"));
}

TEST_F(DataLoader, ClosingInTheMiddleEndsCleanly)
{
    for (int i = 0; i < 300; ++i)
        m_loader.Load({.fileName = MakeFile("P S A " + QByteArray::number(i))});
    EXPECT_TRUE(WaitFor([&] { return LoadedInstances().size() >= 20; }));
    // Destroys the container, and the loader with it, while files are still waiting.
    m_container.reset();
}

TEST_F(DataLoader, FramesThatViewsWaitForComeFirst)
{
    std::mutex mutex;
    std::vector<int> order;
    std::atomic<bool> started = false;
    std::atomic<bool> go = false;
    const auto image = std::make_shared<TestImageItem>(PixelDescription(), 4);
    image->onLoadFrame = [&](int frame, PixelBlockPtr&) {
        started = true;
        // Holds up frame 0 until all other requests are in the queue, so that the order depends on
        // the queue and not on timing.
        EXPECT_TRUE(WaitFor([&] { return go.load(); }));
        const std::lock_guard lock(mutex);
        order.push_back(frame);
        return TAcquisitionStatus::acqAccessFailure;
    };
    m_loader.LoadPixels(image, 0);
    EXPECT_TRUE(WaitFor([&] { return started.load(); }));
    // Frame 2 is asked for twice, which moves it ahead of 1 and 3. It is still read only once: the
    // result is 0, 2, 1, 3.
    for (const int frame : {1, 2, 3, 2})
        m_loader.LoadPixels(image, frame);
    go = true;
    EXPECT_TRUE(WaitFor([&] { return image->decodedFrames >= 4; }));
    // The reader refers to variables of this test, and the order is compared without the lock, so
    // no work may be left behind.
    m_loader.CancelAll();
    EXPECT_EQ(order, std::vector({0, 2, 1, 3}));
}

TEST_F(DataLoader, WhatTheUserAskedForComesToTheFront)
{
    struct Listener : IDataContainerEvents
    {
        QStringList requested;
        void PatientRequested(const std::shared_ptr<TPatient>& patient) override
        {
            requested << patient->GetIdentifiers().GetPatientID();
        }
    } listener;
    // Declared after the listener and therefore destroyed before it, so that the subscription
    // never outlasts the object it points to.
    const Subscription subscription = m_container->AddEventSink(&listener);
    const auto action = TLoadAction::CreateForFiles({"a", "b", "c"});
    action->SetShowWhenLoaded(true);
    m_loader.Load({.fileName = MakeFile("P S A 1"), .action = action});
    m_loader.Load({.fileName = MakeFile("Q S B 1"), .action = action});
    m_loader.Load({.fileName = MakeFile("Q S B 2"), .action = action});
    ASSERT_TRUE(WaitFor([&] { return !listener.requested.isEmpty() && !action->IsPending(); }));
    m_loader.CancelAll();
    // Only the last call counts, as P may have been asked for when its image came first.
    EXPECT_EQ(listener.requested.last(), "Q");

    listener.requested.clear();
    const auto former = TLoadAction::CreateForFiles({"c"});
    former->SetShowWhenLoaded(true);
    // The call that withdraws the wish isn't given this request, so it has to be in the list to be
    // found.
    GetLoadActions().Add(former);
    m_loader.Load({.fileName = MakeFile("R S C 1"), .action = former});
    LeaveFormerRequests(-1);
    EXPECT_TRUE(WaitFor([&] { return !former->IsPending(); }));
    m_loader.CancelAll();
    EXPECT_TRUE(listener.requested.isEmpty()) << "the user has turned to other images";
}

TEST_F(DataLoader, AReportOpensWhenNothingElseWasAskedFor)
{
    const auto open = [this](const QByteArrayList& contents) {
        // Clears the result of the previous call, so that an empty answer really means that no
        // report was opened.
        m_placement->shownDocument = {};
        const auto action = TLoadAction::CreateForFiles(QStringList(contents.size()));
        action->SetShowWhenLoaded(true);
        for (const QByteArray& content : contents)
            m_loader.Load({.fileName = MakeFile(content), .action = action});
        // Waits for the wish to be withdrawn and not just for the files, because the report opens
        // after the last of them was counted.
        EXPECT_TRUE(WaitFor([&] { return !action->GetShowWhenLoaded(); }));
        return m_placement->shownDocument ? m_placement->shownDocument->GetSOPInstanceUID() : QString();
    };
    EXPECT_EQ(open({"P S R 1 report", "P S R 2 report"}), "1");
    EXPECT_EQ(open({"P S R 2 report"}), "2") << "it is loaded already";
    // A weak pointer doesn't keep the item alive. It can expire only when both the container and
    // the placement have let go of the old item, which shows that the report was read anew.
    const std::weak_ptr<IDataItem> former = m_placement->shownDocument;
    EXPECT_EQ(open({"P S R 2 report"}), "2");
    EXPECT_TRUE(former.expired()) << "its file may have changed";
    // With an image in the same request the report is loaded but stays closed, and the image gets
    // the window.
    EXPECT_EQ(open({"P S R 3 report", "P S A 4"}), "");
    EXPECT_EQ(ShownSeries(), QStringList({"A", "", ""}));
}

// As when the user closes the window at that moment.
TEST_F(DataLoader, WhoIsToldOfTheLastImageMayCancel)
{
    struct Listener : IDataContainerEvents
    {
        IDataLoader* loader;
        bool hasCancelled = false;
        void PatientRequested(const std::shared_ptr<TPatient>&) override
        {
            // Cancels from within the notification. The flag is set only after this has returned,
            // so a loader that waited for itself would make the test fail.
            loader->CancelAll();
            hasCancelled = true;
        }
    } listener;
    listener.loader = &m_loader;
    const Subscription subscription = m_container->AddEventSink(&listener);
    const auto action = TLoadAction::CreateForFiles({"a"});
    action->SetShowWhenLoaded(true);
    m_loader.Load({.fileName = MakeFile("P S A 1"), .action = action});
    EXPECT_TRUE(WaitFor([&] { return listener.hasCancelled; }));
    // Cancelling once more, now from outside and with nothing left to do, must work as well.
    m_loader.CancelAll();
}
