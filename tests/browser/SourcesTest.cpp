// Nobody gets another patient's images, and nothing leaves the screen that is still stored.

#include "browser/FakeSource.h"
#include "browser/retrieves/LateImages.h"
#include "browser/retrieves/Retrieves.h"
#include "browser/rows/Columns.h"
#include "browser/sources/DatabaseSource.h"
#include "browser/sources/NodeSource.h"
#include "browser/sources/ViewerWish.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/StudyLoader.h"
#include "database/StoreFixture.h"
#include "database/connection/Firebird.h"
#include "database/connection/FixedConnectionPool.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Messages.h"
#include "frame/config/folders/Paths.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "network/Provider.h"
#include "network/services/StorageReceiver.h"
#include "support/TestImageItem.h"
#include "support/WaitFor.h"

#include <future>

namespace {

// Two patients of the same name, of whom only the second has an ID. A search by name alone mixes
// them up, and their UIDs begin with 1 and 2 to show whose images have come.
const TestImage kJohn{
    .patientName = "Doe^John", .patientID = "", .study = "1", .series = "1.1", .instance = "1.1.1"};
const TestImage kOtherJohn{
    .patientName = "Doe^John", .patientID = "12", .study = "2", .series = "2.1", .instance = "2.1.1"};

// Columns without values, which ask for the attributes without limiting the search.
TQueryItems Columns(std::initializer_list<DicomTag> tags)
{
    TQueryItems columns;
    for (const DicomTag tag : tags)
        columns.push_back({tag, ColumnVR(tag), {}});
    return columns;
}

// Collects the answers as rows with tags and VRs. The values are expected in the order of the
// requested columns, one for each.
std::vector<TQueryItems> FindRows(TDicomSource& source, const FindRequest& request)
{
    std::vector<TQueryItems> rows;
    source.Find(request,
        [&](const FoundRow& found) {
            TQueryItems& row = rows.emplace_back(request.columns);
            for (std::size_t i = 0; i < row.size(); ++i)
                row[i].value = found.values[i];
        },
        {});
    return rows;
}

// The patient without an ID, and the studies that are listed below him.
std::pair<TQueryItems, QStringList> UnfoldJohn(TDicomSource& source)
{
    const auto patients =
        FindRows(source, {vkPatientView, 0, {}, Columns({tag::PatientName, tag::PatientID}), {}});
    EXPECT_EQ(patients.size(), 2);
    const auto john = std::ranges::find_if(
        patients, [](const TQueryItems& row) { return ValueOf(row, tag::PatientID).isEmpty(); });
    // EXPECT_EQ doesn't end the function, so the iterator has to be checked before it is used.
    if (john == patients.end())
        return {};
    QStringList studies;
    for (const TQueryItems& row :
        FindRows(source, {vkPatientView, 1, {*john}, Columns({tag::StudyInstanceUID}), {}}))
        studies << row.front().value;
    return {*john, studies};
}

const auto kNoNews = [](const MoveCounts&) {};

// A user who waits for all that he asked for.
struct FakeWish : IViewerWish
{
    // Notes the files before passing the request on, so a test can see what was asked for even if
    // nothing can be loaded.
    bool Add(const std::shared_ptr<TLoadAction>& request) override
    {
        requested << request->GetFileList();
        return GetLoadActions().Add(request);
    }
    // Notes the images that reach the viewer by their UIDs.
    void Gather(const TStudyTree& tree) override
    {
        for (const StoredImage& image : tree.GetImages())
            opened << image.record.sopInstanceUID;
    }
    void ShowEmpty(const TImageKeys&) override { }
    bool End() override { return true; }

    QStringList requested;
    QStringList opened;
};

class DatabaseSource : public StoreFixture
{
protected:
    // Delete would otherwise wait for a user to confirm it. The setting is shared, so the
    // destructor takes it back.
    DatabaseSource() { GUIConfig().SuppressDeleteConfimDialog = true; }
    ~DatabaseSource() override
    {
        StopLateImages(); // opened studies are looked after until the end of the program
        GUIConfig().SuppressDeleteConfimDialog = false;
    }

    // Puts an image into the container as if it were open, without storing it. With isStored false
    // it counts as one made here that exists nowhere else.
    void Load(const TestImage& image, bool isStored = true)
    {
        const auto item = std::make_shared<TestImageItem>(PixelDescription());
        item->identity = {image.patientName, image.patientID, image.study, image.series, image.instance};
        item->SetLoaded(isStored);
        const TDicomIdfrs identifiers = TDicomIdfrs::CreateForItem(*item);
        m_container->GetOrAddSeries(identifiers)->Add(std::make_shared<TInstance>(KeysOf(identifiers), item));
    }
    bool IsLoaded(const TestImage& image) const
    {
        return m_container->GetPatientsList().FindInstance(GetIDService().GetInstanceKey(image.instance))
            != nullptr;
    }

    // The store belongs to the fixture, so the pointer gets a deleter that does nothing; the
    // default one would delete a member.
    ScopedService<IDataBase> m_storeService{std::shared_ptr<IDataBase>(&m_store, [](IDataBase*) {})};
    // Declared before the service that is initialised from it, and therefore destroyed after it.
    std::shared_ptr<TDataContainer2> m_container = std::make_shared<TDataContainer2>();
    ScopedService<IDataContainer2> m_containerService{m_container};
    // The study of the image, as a row of the list.
    DeleteResult Delete(const TestImage& image)
    {
        return m_source.Delete(
            {.keys = {{tag::PatientName, VR::PN, image.patientName},
                 {tag::PatientID, VR::LO, image.patientID}, {tag::StudyInstanceUID, VR::UI, image.study}}},
            {});
    }
    std::shared_ptr<FakeWish> m_wish = std::make_shared<FakeWish>();
    // Refers into m_wish, which has to be declared first.
    QStringList& m_opened = m_wish->opened;
    TDicomDBSource m_source;
};

}

TEST_F(DatabaseSource, APatientWithoutIDHasOnlyHisOwnStudies)
{
    Store(kJohn);
    Store(kOtherJohn);
    const auto [john, studies] = UnfoldJohn(m_source);
    EXPECT_EQ(studies, QStringList("1"));
    m_source.Move({.viewKind = vkPatientView, .keys = john, .wish = m_wish}, kNoNews, {});
    // The images arrive through the event loop, which WaitFor keeps running.
    EXPECT_TRUE(WaitFor([this] { return !m_opened.isEmpty(); }));
    EXPECT_EQ(m_opened, QStringList("1.1.1"));

    // The stop is requested at the first news, when the study has been found but must no longer be
    // opened.
    std::stop_source cancelled;
    const MoveRequest study{.keys = {{tag::StudyInstanceUID, VR::UI, "2"}}, .wish = m_wish};
    m_source.Move(
        study, [&](const MoveCounts&) { cancelled.request_stop(); }, cancelled.get_token());
    // Gives an image that was sent all the same the chance to arrive; otherwise the check would
    // prove nothing.
    QCoreApplication::processEvents();
    EXPECT_EQ(m_opened, QStringList("1.1.1"));
    // The second image stored has the number 2. Its file goes while its row stays in the database,
    // so the study is still found and reading it has to fail with an error.
    ASSERT_TRUE(
        QFile::remove(StoredFiles().isEmpty() ? QString() : m_application->GetPicDir() + "0/2/I0000002.001"));
    EXPECT_THROW(m_source.Move(study, kNoNews, {}), EInOutError);

    // The same study with the same missing file now ends in EMoveCancelled, since the application
    // in force has another folder. The former one is put back afterwards.
    m_service.emplace(std::make_shared<TestApplication>(m_folder.filePath("Other")));
    EXPECT_THROW(m_source.Move(study, kNoNews, {}), EMoveCancelled) << "its copy in another database";
    m_service.emplace(m_application);
}

// Whatever the user chooses for a column is an attribute that can be asked for, from the patient down.
TEST_F(DatabaseSource, AnswersEveryColumn)
{
    Store(kJohn);
    // The row found at each level is the parent of the next, from the patient down to the image.
    std::vector<TQueryItems> above;
    for (const THeaderIndex header : {PatientHeader, StudyHeader, SeriesHeader, ImageHeader}) {
        std::map<DicomTag, std::string> captions;
        TQueryItems columns;
        for (const ColumnChoice& choice : ColumnChoices(header)) {
            SCOPED_TRACE(choice.caption);
            EXPECT_STRNE(choice.caption, "");
            EXPECT_NE(choice.vr, VR::UN) << "no such attribute";
            // try_emplace doesn't insert a tag that is there already, which shows a column that is
            // offered twice.
            EXPECT_TRUE(captions.try_emplace(choice.tag, choice.caption).second) << "it stands there twice";
            columns.push_back({choice.tag, choice.vr, {}});
        }
        // Asks for all columns of the level at once. One image is stored, so each level has
        // exactly one row.
        const auto rows =
            FindRows(m_source, {vkPatientView, DepthOfHeader(vkPatientView, header), above, columns, {}});
        ASSERT_EQ(rows.size(), 1) << header;
        above.push_back(rows.front());
    }
}

// As the databases on archive discs are.
TEST_F(DatabaseSource, StudiesOpenFromADatabaseThatCannotBeWrittenTo)
{
    Store(kJohn);
    // Firebird changes this mode only while nobody else is connected, so the connections kept in
    // the pool have to go first.
    GetConnectionPool().DropIdleConnections(m_file);
    SetDatabaseReadOnly(m_file);
    // Opening a study normally notes in the database that it was seen. Here this can't be written,
    // and the images have to come nonetheless.
    m_source.Move({.keys = {{tag::StudyInstanceUID, VR::UI, kJohn.study}}, .wish = m_wish}, kNoNews, {});
    EXPECT_TRUE(WaitFor([this] { return !m_opened.isEmpty(); }));
}

TEST_F(DatabaseSource, StudiesOpenWhileAnotherWorkstationHangsInACorrection)
{
    Store(kJohn);
    const IConnection other = GetConnection(m_file);
    // Kept in an optional so that the transaction can be ended at a chosen moment.
    std::optional<TSqlTransaction> correction(other);
    // The change isn't committed, so the row of the study stays locked for other writers.
    TSqlQuery(other, "UPDATE dicstud SET tag00081030 = 'Knee'").Exec();
    // Runs on another thread, as a Move that waited for the lock would hang the test.
    auto opening = std::async(std::launch::async, [this] {
        m_source.Move({.keys = {{tag::StudyInstanceUID, VR::UI, kJohn.study}}, .wish = m_wish}, kNoNews, {});
    });
    EXPECT_EQ(opening.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    // Frees the row. This also has to come before the end of the test, because the future waits
    // for its thread in the destructor and a blocked Move would never return.
    correction.reset();
    // State 1 marks the study as seen. It can be written only after the lock has gone, so opening
    // must not depend on it.
    const auto isSeen = [&] {
        TSqlQuery study(other, "SELECT tag79270100 FROM dicstud");
        return study.ExecFirst() && study.GetInt(0) == 1;
    };
    EXPECT_TRUE(WaitFor([&] { return !m_opened.isEmpty() && isSeen(); }));
}

TEST_F(DatabaseSource, ImagesStayLoadedUntilTheDatabaseHasDeletedThem)
{
    Store(kJohn);
    Load(kJohn);
    Load(kOtherJohn);
    // Stands for a request that is still loading and may bring images of both patients.
    const auto loading = TLoadAction::CreateForFiles({"more of both"});
    GetLoadActions().Add(loading);
    // Asks the request about an image that hasn't come yet, with the patient, study and series of
    // the given one.
    const auto mayCome = [&](const TestImage& image) {
        return !loading->Refuses(KeysOf(TDicomIdfrs::CreateForInstance(
            image.patientID, image.patientName, image.study, image.series, "still to come")));
    };
    // This image is loaded but was not stored. As the database deletes nothing, it has to stay on
    // the screen.
    EXPECT_EQ(Delete(kOtherJohn), DeleteResult::Refused) << "it isn't stored there";
    EXPECT_TRUE(IsLoaded(kOtherJohn));
    EXPECT_EQ(Delete(kJohn), DeleteResult::Deleted);
    // The request still runs and could bring back what has just been deleted, so it must refuse
    // this study but go on with the other.
    EXPECT_FALSE(mayCome(kJohn));
    EXPECT_TRUE(mayCome(kOtherJohn));
    GetLoadActions().Clear();
    EXPECT_FALSE(IsLoaded(kJohn));
    EXPECT_TRUE(IsLoaded(kOtherJohn));
    EXPECT_EQ(StoredFiles(), QStringList());
}

TEST_F(DatabaseSource, WhatIsDeletedIsNotRetrievedAnyMore)
{
    Store(kJohn);
    const auto node = std::make_shared<FakeSource>();
    node->node = "ARCHIVE";
    // Holds the retrieve until Release(), so the deletion happens while it is under way.
    node->Hang();
    const auto rowOf = [](const TestImage& image) {
        return MoveRequest{.keys = {{tag::PatientName, VR::PN, image.patientName},
                               {tag::StudyInstanceUID, VR::UI, image.study}},
            .target = MoveTarget::Database};
    };
    // The rows keep this order: the first is the study that is deleted, the second stays wanted.
    const RetrievePtr retrieve = TRetrieves::Instance().Start(node, {rowOf(kJohn), rowOf(kOtherJohn)});
    EXPECT_EQ(Delete(kJohn), DeleteResult::Deleted);
    node->Release();
    ASSERT_TRUE(WaitFor([] { return TRetrieves::Instance().GetLasting().empty(); }));
    EXPECT_EQ(retrieve->GetRows()[0].state, msCancelled);
    EXPECT_EQ(retrieve->GetRows()[1].state, msFinished) << "the others still come";
    EXPECT_FALSE(retrieve->GetProblem().isEmpty()) << "the user hears of it";
}

// A part of a study would look whole.
TEST_F(DatabaseSource, WhatAKilledProgramWasRetrievingIsOfferedAgain)
{
    QDir(m_folder.path()).mkpath("Temp");
    const QDir notes(m_folder.filePath("Temp"));
    const auto listNotes = [&] { return notes.entryList({"Retrieve-*.json"}, QDir::Files); };
    const std::vector<MoveRequest> rest{{.viewKind = vkPatientView,
        .depth = 1,
        .keys = {{tag::PatientName, VR::PN, "Doe^Jane"}, {tag::PatientID, VR::LO, "7"},
            {tag::StudyInstanceUID, VR::UI, "1.2"}}}};
    {
        // The note exists as long as this object does and is removed at the end of the block.
        TRetrieveNote note({"TESTS", "ARCHIVE", "127.0.0.1", 1});
        note.Write(rest);
        ASSERT_EQ(listNotes().size(), 1);
        const TMessageAnswers user;
        ResumeRetrieves();
        EXPECT_EQ(user.Texts(), QStringList()) << "it is under way";
        // The copy has no living TRetrieveNote behind it, like the note of a program that was
        // killed before it could remove it.
        ASSERT_TRUE(QFile::copy(notes.filePath(listNotes()[0]), notes.filePath("Retrieve-killed.json")));
    }
    EXPECT_EQ(listNotes(), QStringList("Retrieve-killed.json"));
    RetrievePtr ended;
    // Declared after the pointer that the lambda sets, so it is destroyed first and takes the
    // connection with it before the pointer goes.
    const auto listener = std::make_unique<QObject>();
    QObject::connect(&TRetrieves::Instance(), &TRetrieves::Ended, listener.get(),
        [&](const RetrievePtr& retrieve) { ended = retrieve; });
    const TMessageAnswers user{Answer::Yes};
    ResumeRetrieves();
    // The question names the patient as people write it: "Doe^Jane" with the ID 7 becomes "Doe,
    // Jane (7)".
    EXPECT_TRUE(user.Texts().join(' ').contains("Doe, Jane (7)")) << user.Texts().join(' ').toStdString();
    ASSERT_TRUE(WaitFor([&] { return ended != nullptr; }));
    EXPECT_EQ(ended->GetTarget(), MoveTarget::Database);
    EXPECT_EQ(ended->GetRows()[0].state, msFailure) << "there is no such node";
    // The first text is the question whether to go on, the second the failure.
    EXPECT_EQ(user.Texts().size(), 2) << "which the user hears";
    // Once taken up, the note is gone and the rest isn't offered again, even though the retrieve
    // failed.
    EXPECT_EQ(listNotes(), QStringList());
}

TEST_F(DatabaseSource, PatientsWhoShareAStudyStayWhenTheOtherIsDeleted)
{
    // The twin has another ID but shares study and series with John, so a deletion that goes by
    // the study UID alone would hit both. Each of them also gets an image that is loaded but not
    // stored.
    TestImage twin = kJohn;
    twin.patientID = "17";
    twin.instance = "1.1.2";
    TestImage drawn = twin;
    drawn.instance = "made here";
    TestImage drawnOnJohn = kJohn;
    drawnOnJohn.instance = "made here, too";
    for (const TestImage& image : {kJohn, twin}) {
        Store(image);
        Load(image);
    }
    Load(drawn, false);
    Load(drawnOnJohn, false);
    const auto loading = TLoadAction::CreateForFiles({"more of both"});
    GetLoadActions().Add(loading);

    EXPECT_EQ(Delete(kJohn), DeleteResult::Deleted);
    EXPECT_FALSE(IsLoaded(kJohn));
    // Both images of the twin stay, the stored one as well as the drawn one.
    EXPECT_TRUE(IsLoaded(twin) && IsLoaded(drawn));
    EXPECT_TRUE(IsLoaded(drawnOnJohn)) << "nobody has it yet";
    // John was stored first and had number 1; the file of the twin has number 2.
    EXPECT_EQ(StoredFiles().join(u' '), "I0000002.001");
    // The study goes on loading for the twin, though it was deleted for John.
    EXPECT_FALSE(loading->Refuses(KeysOf(TDicomIdfrs::CreateForInstance(
        twin.patientID, twin.patientName, twin.study, twin.series, "still to come"))));
    GetLoadActions().Clear();
}

TEST_F(DatabaseSource, OthersWithoutIDStillComeWhenOneIsDeleted)
{
    // Has the name of John and no ID either; the date of birth is what tells them apart.
    TestImage other = kJohn;
    other.study = "3";
    other.series = "3.1";
    other.instance = "3.1.1";
    other.others = {{tag::PatientBirthDate, "20180101"}};
    TestImage john = kJohn;
    john.others = {{tag::PatientBirthDate, "20150101"}};
    for (const TestImage& image : {john, other})
        Store(image);
    const auto loading = TLoadAction::CreateForFiles({"more of both"});
    GetLoadActions().Add(loading);
    const auto mayCome = [&](const TestImage& image) {
        return !loading->Refuses(KeysOf(TDicomIdfrs::CreateForInstance(
            image.patientID, image.patientName, image.study, image.series, "still to come")));
    };
    // Names the patient by the date of 2018. A deletion that ignored the date would take the
    // studies of both.
    const MoveRequest patient{.viewKind = vkPatientView,
        .keys = {{tag::PatientName, VR::PN, john.patientName}, {tag::PatientID, VR::LO, ""},
            {tag::PatientBirthDate, VR::DA, "20180101"}}};
    const auto node = std::make_shared<FakeSource>();
    node->node = "ARCHIVE";
    node->Hang();
    // Neither row is the deleted patient: one has another name, the other has the same name but
    // was born in 2015. Both have to finish.
    const RetrievePtr retrieve = TRetrieves::Instance().Start(node,
        {{.viewKind = vkPatientView,
             .keys = {{tag::PatientName, VR::PN, "Roe^Rita"}, {tag::PatientID, VR::LO, ""}},
             .target = MoveTarget::Database},
            {.viewKind = vkPatientView,
                .keys = {{tag::PatientName, VR::PN, john.patientName}, {tag::PatientID, VR::LO, ""},
                    {tag::PatientBirthDate, VR::DA, "20150101"}},
                .target = MoveTarget::Database}});
    EXPECT_EQ(m_source.Delete(patient, {}), DeleteResult::Deleted);
    node->Release();
    ASSERT_TRUE(WaitFor([] { return TRetrieves::Instance().GetLasting().empty(); }));
    for (const TRetrieve::Row& row : retrieve->GetRows())
        EXPECT_EQ(row.state, msFinished);
    EXPECT_TRUE(mayCome(john));
    EXPECT_FALSE(mayCome(other));
    // John was stored first, so the file with number 1 is the one that stays.
    EXPECT_EQ(StoredFiles().join(u' '), "I0000001.001");
    GetLoadActions().Clear();
}

// Every workstation names its files alike.
TEST_F(DatabaseSource, FilesThatAnotherWorkstationNamesAreLookedAtFirst)
{
    const QString name = "I0000001.001";
    Store(kOtherJohn); // has that name here
    TPaths& paths = GetPaths();
    std::vector<TSearchPath> shares;
    // Both shares get a file of the same name, but only the second holds the wanted study. The
    // wrong one comes first, so taking the first file that fits by name would show another
    // patient's image.
    for (const auto& [folder, image] : {std::pair("Share1", kOtherJohn), std::pair("Share2", kJohn)}) {
        QDir().mkpath(m_folder.filePath(folder));
        image.Write(m_folder.filePath(folder) + '/' + name);
        shares.emplace_back(m_folder.filePath(folder), false, Qt::blue, folder);
    }
    paths.SearchPaths = shares;
    paths.UsePathsForQR = true;
    // No node is started in this test, so the images have to come from the shares.
    TDicomQRSource source({"KORVU", "PEER", "127.0.0.1", 1});
    // The name is given without its extension and still has to find I0000001.001.
    MoveRequest study{.keys = {{tag::StudyInstanceUID, VR::UI, "1"}, {tag::StudyFiles, VR::LO, "I0000001"}},
        .wish = m_wish};
    MoveCounts counts;
    const auto notify = [&](const MoveCounts& news) { counts = news; };
    source.Move(study, notify, {});
    // The file in Share1 was looked at and passed over.
    EXPECT_EQ(m_wish->requested, QStringList(m_folder.filePath("Share2/") + name));
    EXPECT_EQ(counts, (MoveCounts{.completed = 1}));

    // Only the first of the three names lies in a share, so one image is completed and two fail.
    study.keys.back().value = "I0000001.001, I0000002.001, I0000003.001";
    source.Move(study, notify, {});
    EXPECT_EQ(counts, (MoveCounts{.completed = 1, .failed = 2}));
    // The loader is stopped before its requests are cleared and the folder with the files goes
    // away.
    m_container->GetDataLoader().Shutdown();
    GetLoadActions().Clear();
    // The paths are shared with other tests, which must not look into these folders.
    paths.SearchPaths = {};
    paths.UsePathsForQR = false;
}

TEST_F(DatabaseSource, ANodeSendsOnlyWhatBelongsToThePatient)
{
    REQUIRE_PROVIDER();
    QStringList received;
    bool isTold = false;
    std::mutex mutex;
    // Counts an arriving image for the load requests only when isTold is set. Otherwise it arrives
    // without their knowledge, which looks to the viewer as if it had gone to another computer.
    TStorageReceiver receiver([&](const ReceivedImage& image) {
        const std::lock_guard lock(mutex);
        received << image.sopInstanceUID;
        for (const auto& request : GetLoadActions().GetAll())
            if (isTold)
                request->IncrementRequested();
        return StoreStatus::Success;
    });
    ReceiverSettings settings;
    // The system picks the port, so the receiver has to be started before the provider can be told
    // where to send.
    settings.port = ReceiverSettings::kAnyFreePort;
    settings.maxDiskUsage = 100;
    receiver.Start(settings);

    const QString archive = m_folder.filePath("Archive");
    QDir().mkpath(archive);
    for (TestImage image : {kJohn, kOtherJohn}) {
        const QString file = archive + '/' + image.study;
        // The study number ends the date: study 1 is of 20240101, study 2 of 20240102.
        image.others = {{tag::StudyDate, "2024010" + image.study}};
        image.Write(file);
        TDicomObject whole;
        whole.LoadFromFile(file);
        // Gives the file pixels that agree with its header: at 8 bits each takes one byte, so 16 *
        // 8 of them make 128 bytes.
        whole.Data().SetInt(tag::BitsAllocated, 8);
        whole.Data().Put(TElement::CreateFromData(tag::PixelData, QByteArray(16 * 8, 0), VR::OB));
        whole.SaveToFile(file);
    }
    const TProvider provider("0000", {archive, "TESTS", QString::number(receiver.GetPort())});
    TDicomQRSource source(provider.Node());
    const auto [john, studies] = UnfoldJohn(source);
    EXPECT_EQ(studies, QStringList("1"));
    // Asks for patients by the date of a study. Only the John with the ID 12 was there on the
    // second day.
    TQueryItems ofThatDay = Columns({tag::PatientName, tag::PatientID, tag::StudyDate});
    ofThatDay.back().value = "20240102";
    const auto found = FindRows(source, {vkPatientView, 0, {}, ofThatDay, {}});
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(ValueOf(found.front(), tag::PatientID), kOtherJohn.patientID);

    // The node is told to send a patient who has no ID, and the other John must not come along.
    source.Move({.viewKind = vkPatientView, .keys = john, .target = MoveTarget::Database}, kNoNews, {});
    EXPECT_EQ(received, QStringList("1.1.1"));
    // Without viewKind the same keys are meant as a study, and they hold no study UID. The count
    // below shows that nothing was sent.
    EXPECT_THROW(source.Move({.keys = john, .target = MoveTarget::Database}, kNoNews, {}), EAbort)
        << "a study without its UID";
    EXPECT_EQ(received.size(), 1);

    const MoveRequest toViewer{.viewKind = vkPatientView, .keys = john, .wish = m_wish};
    EXPECT_THROW(source.Move(toViewer, kNoNews, {}), EAbort) << "the images went to another computer";
    // From now on the receiver reports the images to the waiting request, and the same Move
    // succeeds.
    isTold = true;
    EXPECT_NO_THROW(source.Move(toViewer, kNoNews, {}));
    const TQueryItems nobody{{tag::PatientName, VR::PN, "Nobody"}};
    EXPECT_THROW(
        source.Move({.viewKind = vkPatientView, .keys = nobody, .wish = m_wish}, kNoNews, {}), EAbort)
        << "he has no studies there any more";
    // The receiver goes first, as its callback uses the load requests and the local variables of
    // this test.
    receiver.Stop();
    GetLoadActions().Clear();
}
