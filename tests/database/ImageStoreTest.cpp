/*
 * Checks what the image store does with stored images: deleting, handing out, listing, marking,
 * commenting and queueing them for sending. The tests fill a fresh database with Store, act
 * through m_store and then compare the table rows with the files on disk, since a deletion must
 * keep both in step even when a disk is away. File names carry a number for the series and an
 * extension for the image in it, so they depend on the order of storing. Archives, search paths
 * and the media requestor must be set before the call that is to use them.
 */
#include "database/StoreFixture.h"
#include "database/store/FoundImages.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/folders/OfflineCache.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "frame/config/folders/Paths.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/FullPath.h"
#include "interfaces/ImageNames.h"
#include "platform/DataFolder.h"
#include "support/WaitFor.h"

class ImageStore : public StoreFixture
{
protected:
    // Two studies of Jane with four images, and one of another patient.
    void StoreSome()
    {
        // The five images become I0000001.001, I0000001.002, I0000002.001, I0000003.001 and
        // I0000004.001. Just this first one has a study date, which the deletion log and the send
        // jobs later show for study 1.
        Store({.study = "1", .series = "1.1", .instance = "1.1.1", .others = {{tag::StudyDate, "20240110"}}});
        Store({.study = "1", .series = "1.1", .instance = "1.1.2"});
        Store({.study = "1", .series = "1.2", .instance = "1.2.1"});
        Store({.study = "2", .series = "2.1", .instance = "2.1.1"});
        Store({.patientName = "Roe", .study = "3", .series = "3.1", .instance = "3.1.1"});
        // The letter at index 4 is replaced: "0/1/I0000001.001" gives "0/1/P0000001.001" and
        // "0/1/M0000001.001". Together with the two thumbnails this makes eleven files.
        for (const QString image : {"0/1/I0000001.001", "0/4/I0000004.001"})
            for (const char companion : {'P', 'M'})
                Touch(m_application->GetPicDir() + image.left(4) + companion + image.mid(5));
        for (const QString thumbnail : {"0/1/S0000001.001", "0/2/S0000002.001"})
            Touch(m_application->GetSmallPicDir() + thumbnail);
    }

    static void Touch(const QString& path)
    {
        // Opening a file for writing doesn't create its folder, so that has to come first. The
        // file stays empty; its name is what counts.
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly)) << path.toStdString();
    }

    // Gives the row counts as patients, studies, series, images and log entries, so "2 3 4 5 0" is
    // the state after StoreSome.
    QString Rows() const
    {
        QStringList counts;
        for (const char* table : {"dicpat", "dicstud", "dicseries", "dicinstance", "deletelog"})
            counts << QString::number(Count(table));
        return counts.join(' ');
    }
};

TEST_F(ImageStore, DeletesWhatTheKeysNameAndNothingElse)
{
    StoreSome();
    ASSERT_EQ(Rows().toStdString(), "2 3 4 5 0");

    // Without the identifier of the level nothing is meant.
    EXPECT_EQ(m_store.DeletePatient({}, true), 0);
    // Deleting knows no wildcards: the * is compared as a character. Otherwise a key meant for a
    // search could remove several patients.
    EXPECT_EQ(m_store.DeletePatient({.patient = {{"7", "Doe*"}}}, true), 0);
    // An empty ID stands for a patient without one, not for whichever ID there is.
    EXPECT_EQ(m_store.DeletePatient({.patient = {{"", "Doe^Jane"}}}, true), 0)
        << "another patient of that name";
    EXPECT_EQ(m_store.DeleteStudy({.patient = {{"7", "Doe^Jane"}}}, true), 0);
    EXPECT_EQ(m_store.DeleteSeries({.studyInstanceUID = "1"}, true), 0);
    EXPECT_EQ(m_store.DeleteInstance({.studyInstanceUID = "1", .seriesInstanceUID = "1.1"}, true), 0);
    // Study 1 exists but belongs to Doe^Jane. Keys that contradict each other must match nothing,
    // rather than let the UID win.
    EXPECT_EQ(m_store.DeleteStudy({.patient = {{"", "Roe"}}, .studyInstanceUID = "1"}, true), 0);
    ASSERT_EQ(Rows().toStdString(), "2 3 4 5 0");

    // The suffix ~2 of the series UID is ignored. The result counts deleted rows, here the image
    // alone, because its series still has 1.1.2.
    EXPECT_EQ(m_store.DeleteInstance(
                  {.studyInstanceUID = "1", .seriesInstanceUID = "1.1~2", .sopInstanceUID = "1.1.1"}, true),
        1);
    EXPECT_EQ(Rows().toStdString(), "2 3 4 4 1");
    // The P and M files go with their image. The thumbnail S0000001.001 goes too although the
    // series remains.
    EXPECT_EQ(StoredFiles().join(' ').toStdString(),
        "I0000001.002 I0000002.001 I0000003.001 I0000004.001 M0000004.001 P0000004.001 S0000002.001")
        << "a thumbnail must not show a deleted image";

    // Two rows go, the series and its one image, but the log gets a single entry per deletion. The
    // false ends up as F in its manuallydeleted column.
    EXPECT_EQ(m_store.DeleteSeries({.seriesInstanceUID = "1.2#3"}, false), 2);
    EXPECT_EQ(Rows().toStdString(), "2 3 3 3 2");
    EXPECT_EQ(m_store.DeleteInstance({.sopInstanceUID = "1.1.2"}, true), 2)
        << "the series goes with its last image";
    // Its series went one after the other above, and the study row stayed behind; now that row is
    // the one deleted.
    EXPECT_EQ(m_store.DeleteStudy({.studyInstanceUID = "1"}, true), 1) << "a study without images";
    EXPECT_EQ(m_store.DeleteStudy({.studyInstanceUID = "3"}, true), 4) << "and its patient";
    // Case and the trailing blank of the name don't matter. The four rows are the patient, study
    // 2, its series and its image.
    EXPECT_EQ(m_store.DeletePatient({.patient = {{"7", "doe^jane "}}}, true), 4);
    EXPECT_EQ(Rows().toStdString(), "0 0 0 0 6");
    EXPECT_EQ(StoredFiles(), QStringList());

    TSqlQuery log(GetConnection(),
        "SELECT patientname, studyinstanceuid, seriesinstanceuid, sopinstanceuid, manuallydeleted, "
        "instancecount, info FROM deletelog ORDER BY id");
    QStringList lines;
    // Each line joins the seven columns with |, and levels below the deleted one stay empty. The
    // last entry has the name as stored, not as typed for the deletion, and no date because study
    // 2 has none.
    for (log.Exec(); log.Next();) {
        QStringList line;
        for (int i = 0; i < 7; ++i)
            line << log.GetText(i);
        lines << line.join('|');
    }
    EXPECT_EQ(lines.value(0).toStdString(), "Doe^Jane|1|1.1|1.1.1|T|1|2024-01-10");
    EXPECT_EQ(lines.value(1).toStdString(), "Doe^Jane|1|1.2||F|1|2024-01-10");
    EXPECT_EQ(lines.value(5).toStdString(), "Doe^Jane||||T|1|");
}

// The program was killed, or the disk with the images wasn't there.
TEST_F(ImageStore, TheNextStartRemovesWhatADeletionHasLeft)
{
    StoreSome();
    // The path ends in a slash, which has to go before ".disk" can be appended to the folder's own
    // name.
    const QString folder = m_application->GetPicDir().chopped(1);
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk"));
    // The rows go although the files can't be reached: one study, two series and three images make
    // six. The files still to be removed are remembered in the table deletion.
    EXPECT_EQ(m_store.DeleteStudy({.studyInstanceUID = "1"}, true), 6);
    EXPECT_EQ(m_store.DeleteStudy({.studyInstanceUID = "3"}, true), 4);
    ASSERT_TRUE(QFile::rename(folder + ".disk", folder));
    EXPECT_EQ(StoredFiles().size(), 11);
    // The cleaning up may still be running when Initialize returns, so the test waits for the
    // table to become empty before it looks at the files. What remains is the one image of study
    // 2.
    m_store.Initialize();
    EXPECT_TRUE(WaitFor([&] { return Count("deletion") == 0; }));
    EXPECT_EQ(StoredFiles(), QStringList("I0000003.001"));
}

TEST_F(ImageStore, DeletesFilesOfItsArchivesButNotOfTheUsersFolders)
{
    const QString own = Store({.instance = "1"});
    const QString archived = Store({.instance = "2"});
    const QString foreign = Store({.instance = "3"});
    // Keeps the last 17 characters of the path, the folders and the file name, so
    // ".../0/1/I0000001.002" goes to "Archive/0/1/I0000001.002". The target folder is made first
    // because renaming doesn't create it.
    const auto moveTo = [this](const QString& file, const QString& folder) {
        const QString target = m_folder.filePath(folder) + file.last(QString("/0/1/I0000001.001").size());
        EXPECT_TRUE(QDir().mkpath(QFileInfo(target).path()) && QFile::rename(file, target));
        return target;
    };
    const QString inArchive = moveTo(archived, "Archive");
    const QString onShare = moveTo(foreign, "Share");
    // Both folders are known to the program, but in different roles: files in an archive belong to
    // the store, files under a search path belong to the user.
    OnlineArchiveConfig().Archives = {{"Old", m_folder.filePath("Archive/")}};
    GetPaths().SearchPaths = {TSearchPath(m_folder.filePath("Share"), false, Qt::blue, "Share")};
    m_store.DeleteStudy({.studyInstanceUID = "1.2.3"}, true);
    EXPECT_FALSE(QFile::exists(own));
    EXPECT_FALSE(QFile::exists(inArchive));
    EXPECT_TRUE(QFile::exists(onShare));
    // The file on the share isn't left waiting for a later try either, or a later deletion would
    // still meet it.
    EXPECT_EQ(Count("deletion"), 0);

    // Its disk comes back later.
    const QString away = moveTo(Store({.instance = "4"}), "Archive");
    const QString folder = m_folder.filePath("Archive");
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk"));
    m_store.DeleteStudy({.studyInstanceUID = "1.2.3"}, true);
    ASSERT_TRUE(QFile::rename(folder + ".disk", folder));
    EXPECT_TRUE(QFile::exists(away));
    // No restart is needed: deleting a further study also removes the file that the earlier
    // deletion couldn't reach.
    Store({.instance = "5"});
    m_store.DeleteStudy({.studyInstanceUID = "1.2.3"}, true);
    EXPECT_FALSE(QFile::exists(away));
    EXPECT_EQ(Count("deletion"), 0);
}

// Another workstation on the same data folder has added it and moved images there.
TEST_F(ImageStore, FindsAndDeletesFilesInAnArchiveThatIsNew)
{
    const QString image = Store({.instance = "1"});
    // The list is read here while it is still empty. The lookup below therefore has to notice the
    // settings file that appears afterwards.
    EXPECT_TRUE(OnlineArchiveConfig().FindAllArchives().empty());
    const QString archived = m_folder.filePath("New/0/1/I0000001.001");
    ASSERT_TRUE(QDir().mkpath(QFileInfo(archived).path()) && QFile::rename(image, archived));
    const QString settings = DataPath(kArchiveIni);
    ASSERT_TRUE(QDir().mkpath(QFileInfo(settings).path()));
    // A failing ASSERT returns from the test at once; the guard removes the settings then too, so
    // that later tests don't find this archive.
    const auto tidy = qScopeGuard([&] { QFile::remove(settings); });
    QFile file(settings);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("[ONLINEARCHIVE_ARCHIVELIST]\nOnlineArchive#1.Name=New\nOnlineArchive#1.Path="
        + m_folder.filePath("New/").toUtf8() + '\n');
    // Closing writes out what is still buffered, so the lookup reads the complete settings.
    file.close();

    const ImageFile row = GetCurrentDatabase().FileOf("I0000001.001", "1");
    EXPECT_EQ(GetPaths().FindFullPath(row, false)->GetFullImagePath(), archived);
    m_store.DeleteStudy({.studyInstanceUID = "1.2.3"}, true);
    EXPECT_FALSE(QFile::exists(archived));
}

// Every database begins with I0000001.001. Both workstations have their pictures on a share; cache and
// archive are common to them.
TEST_F(ImageStore, DatabasesSideBySideNeverTouchEachOthersFiles)
{
    // Each workstation has its own data folder but is given the same cache folder, so that copies
    // of equally named files can collide.
    struct Workstation : TestApplication
    {
        Workstation(const QString& folder, const QString& cache)
            : TestApplication(folder)
            , cache(cache)
        {
        }
        QString GetOfflineCacheDir() const override { return cache; }
        QString cache;
    };
    if (!qEnvironmentVariableIsEmpty("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "for files that the program opens itself";
    // Changes the fixture over to another workstation: the service is rebuilt for the new
    // application and the file of the database changes with it. Coming back to a workstation finds
    // its database there and keeps it, which the return to A at the end relies on.
    const auto workAt = [&](const QString& name) {
        m_application =
            std::make_shared<Workstation>(m_folder.filePath(name), m_folder.filePath("OfflineCache/"));
        m_service.reset();
        m_service.emplace(m_application);
        m_file = m_application->GetDatabaseFile();
        if (!QFile::exists(m_file))
            CreateImageDatabase(m_file);
    };
    // Whose picture a look at the only image of the database shows.
    const auto shown = [&](const QString& instance) {
        // This text remains if the image has no record or if its file isn't found, so both count
        // as nothing shown.
        QString patient = "no file";
        const auto retrieval = m_store.CreateRetrieval();
        retrieval->SetOnRecord([&](const TImageRecord&, const std::shared_ptr<IFullPath>& path) {
            if (!path->IsResolved())
                return;
            GetOfflineCache().AddFile(path->GetFullImagePath()); // as the loader does
            TDicomObject image;
            image.LoadFromFile(path->GetFullImagePath());
            patient = image.Data().GetString(tag::PatientName);
        });
        TDataset keys;
        keys.SetString(tag::SOPInstanceUID, instance);
        retrieval->Execute(keys);
        return patient.toStdString();
    };
    const QString archive = m_folder.filePath("Archive/");
    OnlineArchiveConfig().Archives = {{"Old", archive}};
    // Empties the list of archives however the test ends, since it would otherwise name a folder
    // of this test to the next one.
    const auto done = qScopeGuard([] { OnlineArchiveConfig().Archives = {}; });

    // Unescaped, the name is \\A, which looks like the beginning of a path on a network share.
    workAt("\\\\A");
    const QString fileOfA = Store({.patientName = "A", .study = "1", .instance = "1.1"});
    EXPECT_EQ(shown("1.1"), "A");
    workAt("\\\\B");
    const QString fileOfB = Store({.patientName = "B", .study = "2", .instance = "2.1"});
    // The rest of the test means something only if both files have the same name.
    ASSERT_EQ(QFileInfo(fileOfA).fileName(), QFileInfo(fileOfB).fileName());
    EXPECT_EQ(shown("2.1"), "B") << "not the copy of the other's image";
    // The first look has put a copy of B's own image into the cache beside A's, so this one has to
    // choose between two of the same name.
    EXPECT_EQ(shown("2.1"), "B");

    // Rewrites the file in its place while the cache still holds the copy with the old name.
    TestImage{.patientName = "B corrected", .study = "2", .instance = "2.1"}.Write(fileOfB);
    EXPECT_EQ(shown("2.1"), "B corrected") << "not the copy of its old state";
    const QString away = m_folder.filePath("away");
    ASSERT_TRUE(QDir().rename(m_folder.filePath("\\\\B/PIC"), away));
    EXPECT_EQ(shown("2.1"), "B corrected") << "the share is gone, the copy is not";
    // The share must be back before the next step, which removes B's file from it.
    ASSERT_TRUE(QDir().rename(away, m_folder.filePath("\\\\B/PIC")));

    // The other's image is in the common archive, and this one's file got lost.
    const QString archived = archive + "0/1/" + QFileInfo(fileOfA).fileName();
    ASSERT_TRUE(QDir().mkpath(archive + "0/1") && QFile::rename(fileOfA, archived));
    // With B's file and the cache gone, the one file of this name left within reach is A's in the
    // archive. B must neither show it nor delete it.
    ASSERT_TRUE(QFile::remove(fileOfB) && QDir(m_application->GetOfflineCacheDir()).removeRecursively());
    EXPECT_EQ(shown("2.1"), "no file");
    m_store.DeleteStudy({.studyInstanceUID = "2"}, true);
    EXPECT_TRUE(QFile::exists(archived));
    workAt("\\\\A");
    EXPECT_EQ(shown("1.1"), "A");
    m_store.DeleteStudy({.studyInstanceUID = "1"}, true);
    EXPECT_FALSE(QFile::exists(archived));
}

TEST_F(ImageStore, HandsOutImagesInOrderAndAsksForDiscsOnce)
{
    // Stored out of order on purpose. By number series 9 comes before 10 and in it image 9 before
    // 10, so I0000002.002 is handed out first and I0000001.001 last.
    Store({.series = "2", .instance = "2.1", .others = {{tag::SeriesNumber, "10"}}});
    Store({.series = "1",
        .instance = "1.2",
        .others = {{tag::SeriesNumber, "9"}, {tag::InstanceNumber, "10"}}});
    Store(
        {.series = "1", .instance = "1.1", .others = {{tag::SeriesNumber, "9"}, {tag::InstanceNumber, "9"}}});
    Store({.study = "other", .series = "3", .instance = "3.1"});

    QStringList calls;
    // Runs a retrieval and writes its callbacks down in the order they come: the level item with
    // its number of files, then file name and record for each image, then the end. A ? marks an
    // image whose file wasn't found.
    const auto retrieve = [&](const std::vector<std::pair<DicomTag, QString>>& keys) {
        calls.clear();
        TDataset identifiers;
        for (const auto& [tag, value] : keys)
            identifiers.SetString(tag, value);
        const auto retrieval = m_store.CreateRetrieval();
        retrieval->SetOnLevelItem([&](const TDataset& item, int files) {
            calls << QString("%1/%2/%3:%4")
                         .arg(item.GetString(tag::PatientID), item.GetString(tag::StudyInstanceUID),
                             item.GetString(tag::SeriesInstanceUID))
                         .arg(files);
        });
        retrieval->SetOnFile([&](const QString& name, const std::shared_ptr<IFullPath>&) { calls << name; });
        retrieval->SetOnRecord([&](const TImageRecord& record, const std::shared_ptr<IFullPath>& path) {
            calls << record.sopInstanceUID + (path->IsResolved() ? "" : "?");
        });
        retrieval->SetOnEnd([&] { calls << "end"; });
        retrieval->Execute(identifiers);
        return retrieval->GetItemCount();
    };

    EXPECT_EQ(retrieve({{tag::StudyInstanceUID, "1.2.3"}}), 3);
    EXPECT_EQ(
        calls.join(' ').toStdString(), "7/1.2.3/:3 I0000002.002 1.1 I0000002.001 1.2 I0000001.001 2.1 end");
    EXPECT_EQ(retrieve({{tag::SeriesInstanceUID, "2"}, {tag::StudyInstanceUID, "1.2.3"}}), 1);
    EXPECT_EQ(calls.value(0).toStdString(), "7/1.2.3/2:1");
    // The fourth image is the one in the study "other", as the patient's keys reach across
    // studies.
    EXPECT_EQ(retrieve({{tag::PatientName, "Doe^Jane"}, {tag::PatientID, "7"}}), 4);
    // No keys mean no images rather than the whole database, and the end is still reported.
    EXPECT_EQ(retrieve({}), 0);
    EXPECT_EQ(calls.join(' ').toStdString(), "end");

    // The second series is on a disc that isn't there.
    const int job = Value("INSERT INTO archivejob (medialabel) VALUES ('0007') RETURNING id").toInt();
    // Every image gets the disc, including 2.1, whose file is still in the picture folder. That
    // one must be found without asking for the disc.
    TSqlQuery(GetConnection(), "UPDATE dicinstance SET archivejobid = :job").Bind("job", job).Exec();
    const QString drive = m_folder.filePath("drive/");
    ASSERT_TRUE(
        QDir().rename(m_application->GetPicDir() + "0/2", drive + "0/2") || QDir().mkpath(drive + "0"));
    // Folder 0/2 holds both files of series 1. They move to a place that no search path leads to
    // yet.
    ASSERT_TRUE(QDir().rename(m_application->GetPicDir() + "0/2", drive + "0/2"));
    int requests = 0;
    // Refuses the first time and agrees the second. Refusing ends the retrieval with an exception;
    // agreeing while the disc is still absent lets it go on, with the two images marked as not
    // found. Two images miss the same disc, yet there is one request per retrieval.
    m_store.SetMediaRequestor([&](const QString& label, const std::function<bool()>& isThere) {
        EXPECT_EQ(label, "0007");
        EXPECT_FALSE(isThere());
        return ++requests == 2;
    });
    EXPECT_THROW(retrieve({{tag::StudyInstanceUID, "1.2.3"}}), EMediaRequestAbortException);
    EXPECT_EQ(retrieve({{tag::StudyInstanceUID, "1.2.3"}}), 3);
    EXPECT_EQ(
        calls.join(' ').toStdString(), "7/1.2.3/:3 I0000002.002 1.1? I0000002.001 1.2? I0000001.001 2.1 end");
    EXPECT_EQ(requests, 2);
    // Now the files are found through the search path, so the disc isn't asked for again.
    GetPaths().SearchPaths = {TSearchPath(drive, false, Qt::blue, "Drive")};
    retrieve({{tag::StudyInstanceUID, "1.2.3"}});
    EXPECT_FALSE(calls.join(' ').contains('?'));
    EXPECT_EQ(requests, 2);
}

TEST_F(ImageStore, ListsFilesStatesAndComments)
{
    StoreSome();
    const QString pictures = m_application->GetPicDir();
    // The row of the image stays, which separates what the database lists from what is on disk.
    ASSERT_TRUE(QFile::remove(pictures + "0/1/I0000001.001"));

    QStringList files;
    const auto collect = [&files](const QString& file) { files << QFileInfo(file).fileName(); };
    const int study = Value("SELECT id FROM dicstud WHERE tag0020000D = '1'").toInt();
    // The last argument decides whether missing files are listed too. The P, M and thumbnail files
    // aren't part of the list in either case.
    m_store.ListStoredFiles(-1, study, collect, true);
    EXPECT_EQ(files.join(' ').toStdString(), "I0000001.001 I0000001.002 I0000002.001");
    files.clear();
    m_store.ListStoredFiles(-1, study, collect, false);
    EXPECT_EQ(files.join(' ').toStdString(), "I0000001.002 I0000002.001");
    files.clear();
    // With -1 for both ids nothing is selected, instead of everything.
    m_store.ListStoredFiles(-1, -1, collect, true);
    EXPECT_EQ(files.size(), 0);

    QStringList images;
    m_store.ForEachImage({.seriesInstanceUID = "1.1"},
        [&](const QString& file, const QString& sopClass, const QString& instance, const QString& syntax) {
            images << QFileInfo(file).fileName() + ' ' + sopClass.right(1) + ' ' + instance + ' '
                    + syntax.right(3);
        });
    EXPECT_EQ(images.join('|').toStdString(), "I0000001.001 2 1.1.1 2.1|I0000001.002 2 1.1.2 2.1")
        << "missing ones too";
    QString first;
    // The first image of the series has lost its file, so the next one that exists is given.
    EXPECT_TRUE(m_store.GetFirstSeriesFile({.seriesInstanceUID = "1.1~1"}, first));
    EXPECT_EQ(first, pictures + "0/1/I0000001.002");
    EXPECT_FALSE(m_store.GetFirstSeriesFile({.seriesInstanceUID = "9"}, first));

    EXPECT_TRUE(m_store.StudyExists({.patient = {{"7", "DOE^jane"}}, .studyInstanceUID = "1"}));
    EXPECT_FALSE(m_store.StudyExists({.patient = {{"", "Roe"}}, .studyInstanceUID = "1"}));
    EXPECT_FALSE(m_store.StudyExists({.patient = {{"7", "Doe^Jane"}}}));

    // The result is the state after the call. With true a lower state doesn't replace a higher
    // one, so the third call leaves 2 in place; an unknown study gives -1.
    EXPECT_EQ(m_store.UpdateStudyState({.studyInstanceUID = "1"}, 1, true), 1);
    EXPECT_EQ(m_store.UpdateStudyState({.studyInstanceUID = "1"}, 2, false), 2);
    EXPECT_EQ(m_store.UpdateStudyState({.studyInstanceUID = "1"}, 1, true), 2)
        << "opened again, still reported";
    EXPECT_EQ(m_store.UpdateStudyState({.studyInstanceUID = "9"}, 1, false), -1);
    EXPECT_EQ(Value("SELECT SUM(tag79270100) FROM dicstud").toInt(), 2);

    // Umlauts and the line break have to survive storing. The comment is set under "1.1#2" and
    // read back under "1.1", which name the same series.
    m_store.SetSeriesComment({.seriesInstanceUID = "1.1#2"}, QString::fromUtf8("Größe\nprüfen"));
    EXPECT_EQ(m_store.GetSeriesComment({.seriesInstanceUID = "1.1"}), QString::fromUtf8("Größe\nprüfen"));
    EXPECT_EQ(m_store.GetSeriesComment({.seriesInstanceUID = "1.2"}), "");
    EXPECT_THROW(m_store.SetSeriesComment({.seriesInstanceUID = "9"}, "x"), Exception);
}

// A console has sent two images before the patient's ID was typed in, and the others after it.
TEST_F(ImageStore, PatientsWhoShareAStudyAreKeptApart)
{
    // The same study and series UID for four patients, one without an ID and two whose IDs differ
    // just in case. The counts tell them apart, though a1 and A1 have to be separated by their
    // keys.
    const std::pair<QString, int> patients[] = {{"", 2}, {"17", 3}, {"a1", 1}, {"A1", 1}};
    int image = 0;
    for (const auto& [id, count] : patients)
        for (int i = 0; i < count; ++i)
            Store({.patientID = id, .study = "1", .series = "1.1", .instance = QString::number(++image)});
    const auto keysOf = [](const QString& id) {
        return TImageKeys{.patient = {{id, "Doe^Jane"}}, .studyInstanceUID = "1", .seriesInstanceUID = "1.1"};
    };
    const auto countOf = [&](const QString& id) {
        int images = 0;
        m_store.ForEachImage(keysOf(id), [&](auto...) { ++images; });
        return images;
    };

    for (const auto& [id, count] : patients) {
        SCOPED_TRACE(id.toStdString());
        const TImageKeys keys = keysOf(id);
        EXPECT_EQ(countOf(id), count);
        m_store.SetSeriesComment(keys, "of " + id);
        // If the patients shared one study row, a1 would get back the 3 that 17 has left there
        // instead of its own 1, because a higher state is kept.
        EXPECT_EQ(m_store.UpdateStudyState(keys, count, true), count) << "another one was seen";
        m_store.AddSendJob({.images = keys, .aeTitle = "PACS"});
        // The highest id is the job just added, and its number of images must not include those of
        // the others.
        EXPECT_EQ(Value("SELECT FIRST 1 instances FROM dicsendjob ORDER BY id DESC").toInt(), count);

        const auto retrieval = m_store.CreateRetrieval();
        TDataset identifiers;
        identifiers.SetString(tag::PatientName, "Doe^Jane");
        identifiers.SetString(tag::PatientID, id);
        identifiers.SetString(tag::StudyInstanceUID, "1");
        retrieval->Execute(identifiers);
        EXPECT_EQ(retrieval->GetItemCount(), count);
    }
    // Read in a second loop, after the last comment was written; a comment that went to another
    // patient's series would show up here.
    for (const auto& [id, count] : patients)
        EXPECT_EQ(m_store.GetSeriesComment(keysOf(id)), "of " + id);

    // Deletes at three different levels, series, study and patient. Each time the shared UIDs
    // would reach the others' images if the patient in the keys were ignored.
    m_store.DeleteSeries(keysOf("a1"), true);
    m_store.DeleteStudy(keysOf(""), true);
    EXPECT_EQ(countOf("") + countOf("a1"), 0);
    EXPECT_EQ(countOf("17"), 3);
    m_store.DeletePatient(keysOf("17"), true);
    EXPECT_EQ(countOf("A1"), 1);
    EXPECT_EQ(Count("dicinstance"), 1);
}

TEST_F(ImageStore, QueuesJobsForImagesAndFiles)
{
    StoreSome();
    TSendJobRequest request{.images = {.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1"},
        .priority = "HIGH",
        .description = BuildJobDescription("PACS", "Browser"),
        .aeTitle = "PACS",
        .host = "pacs",
        .port = 104,
        .retries = 3,
        .delayMinutes = 5};
    m_store.AddSendJob(request);
    request.images = {.patient = {{"", "Doe^Jane"}}};
    // With a file name the job is for that file: it counts as one instance, and the path is stored
    // in the column instanceuid.
    request.fileName = m_path;
    m_store.AddSendJob(request);
    request.fileName = m_folder.filePath("none");
    EXPECT_THROW(m_store.AddSendJob(request), Exception);
    // The name must be empty again, or the job would still be about the file and not about the
    // unknown study.
    request.fileName.clear();
    request.images = {.studyInstanceUID = "9"};
    EXPECT_THROW(m_store.AddSendJob(request), Exception);

    TSqlQuery jobs(GetConnection(),
        "SELECT description, status, instances, maxretries, retries, interval, studydate, studyuid, "
        "instanceuid, lastretried FROM dicsendjob ORDER BY id");
    ASSERT_TRUE(jobs.ExecFirst());
    EXPECT_EQ(jobs.GetText(0), "Browser -> PACS");
    EXPECT_EQ(jobs.GetText(1), "Pending");
    // Study 1 has three images in two series. Its date comes from the one image that was stored
    // with it.
    EXPECT_EQ(jobs.GetInt(2), 3);
    EXPECT_EQ(jobs.GetInt(3), 3);
    EXPECT_EQ(jobs.GetInt(4), 0);
    EXPECT_EQ(jobs.GetInt(5), 5);
    EXPECT_EQ(jobs.GetDateTime(6).date(), QDate(2024, 1, 10));
    EXPECT_EQ(jobs.GetText(7), "1");
    EXPECT_TRUE(jobs.IsNull(9));
    ASSERT_TRUE(jobs.Next());
    EXPECT_EQ(jobs.GetInt(2), 1);
    EXPECT_EQ(jobs.GetText(8), m_path);
    // The two requests that threw have left no job behind.
    EXPECT_FALSE(jobs.Next());
}
