/*
 * Takes images through the store, from the arrival of a file to its deletion, and checks rows and
 * files against each other. A test writes an image, passes it to a store opened on a database, and
 * reads the place from GetResult. On this path lie the numbering of files, the return of images
 * after a lost database, deletions that run beside imports, archives and other databases, copies
 * that are damaged or differ, and a picture folder whose disk is missing. The fixture makes the
 * test's database and folder the workstation's own, because parts of the store look there without
 * being told a path.
 */
#include "data/codecs/FrameCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "database/StoreFixture.h"
#include "database/correct/Corrections.h"
#include "database/store/DeletedFiles.h"
#include "database/store/ImageSelection.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/folders/OnlineArchiveConfig.h"
#include "interfaces/FullPath.h"
#include "support/TestFiles.h"

#include <QCryptographicHash>
#include <QDir>

#include <sys/stat.h>

namespace {

// Equal hashes stand for equal content. EXPECT_TRUE is used because ASSERT_TRUE can only stand in
// a function that returns nothing.
QByteArray Hash(const QString& path)
{
    QFile file(path);
    EXPECT_TRUE(file.open(QFile::ReadOnly)) << path.toStdString();
    return QCryptographicHash::hash(file.readAll(), QCryptographicHash::Sha1);
}

// A failed ASSERT_TRUE leaves this function only. The calling test goes on, with the failure
// recorded.
void WriteFile(const QString& path, const QByteArray& content)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly)) << path.toStdString();
    file.write(content);
}

}

class Storing : public StoreFixture
{
protected:
    // The one on display is the workstation's own.
    Storing()
    {
        DBPreferences().DBFile = m_file;
        DBPreferences().PicFolder = m_folder.path();
    }
    ~Storing() override
    {
        DBPreferences().DBFile = QString();
        DBPreferences().PicFolder = QString();
    }
};

TEST_F(Storing, ImagesGetTheirPlacesAndKeepTheirNumbers)
{
    const QString pictures = m_application->GetPicDir();
    // The name has the number of the series, and the extension that of the image within it. The
    // two folders are the last two digits of the series number, so 0000001 lies in 0/1 and the
    // next series in 0/2.
    EXPECT_EQ(Store({.instance = "1.1"}), pictures + "0/1/I0000001.001");
    EXPECT_EQ(Store({.instance = "1.2"}), pictures + "0/1/I0000001.002");
    EXPECT_EQ(Store({.series = "1.9", .instance = "1.3"}), pictures + "0/2/I0000002.001");
    // The same patient in other letters, and two others.
    Store({.patientName = "DOE^JANE ", .study = "2", .series = "2.1", .instance = "2.2"});
    Store({.patientID = "8", .study = "3", .series = "3.1", .instance = "3.2"});
    // In an SQL pattern the underscore stands for any one character and would match Doe^Jane. Here
    // it has to make a patient of its own.
    Store({.patientName = "D_e^Jane", .study = "4", .series = "4.1", .instance = "4.2"});
    // Patient 7 in both spellings counts once, then come patient 8 and D_e^Jane. The four studies
    // are 1.2.3, 2, 3 and 4.
    EXPECT_EQ(Count("dicpat"), 3);
    EXPECT_EQ(Count("dicstud"), 4);

    EXPECT_THROW(Store({.instance = "1.2"}), EDBStoreSOPInstanceAlreadyExists);
    EXPECT_EQ(StoredFiles().size(), 6);

    m_store.DeleteInstance({.sopInstanceUID = "1.2"}, true);
    EXPECT_EQ(Store({.instance = "1.2"}), pictures + "0/1/I0000001.003") << "numbers are never given twice";

    // A file that no row knows is newer than a restored database.
    WriteFile(pictures + "0/1/I0000001.004", "precious");
    // Extension 004 is passed over, because storing there would overwrite the file.
    EXPECT_EQ(Store({.instance = "1.5"}), pictures + "0/1/I0000001.005");
    // So are the measurements of an image that lies in an archive.
    WriteFile(pictures + "0/1/M0000001.006", "measured");
    // The M file has the series number and the extension that the next image would get, so 006 is
    // left out as well.
    EXPECT_EQ(Store({.instance = "1.6"}), pictures + "0/1/I0000001.007");
}

// The database begins anew, and its folders have what it doesn't know.
TEST_F(Storing, ImagesOfALostDatabaseComeBackWhereTheyLie)
{
    const QString pictures = m_application->GetPicDir();
    QStringList lost;
    // Each image has a patient, a study and a series of its own, so the three get the series
    // numbers 1 to 3 and the folders 0/1 to 0/3.
    for (const char* series : {"1", "2", "3"})
        lost << Store({.patientID = series, .study = series, .series = series, .instance = series});
    WriteFile(pictures + "0/3/M0000003.001", "measured");
    // Series number 4 is known from a thumbnail alone. No picture lies in 0/4, so a look into the
    // picture folder would not be enough to see that the number is taken.
    const QString thumbnails = m_application->GetSmallPicDir() + "0/4";
    ASSERT_TRUE(QDir().mkpath(thumbnails));
    WriteFile(thumbnails + "/S0000004.001", "of a study in an archive");
    {
        const IConnection connection = GetConnection();
        // The order runs from the images up to the patients, so that no row is left pointing to a
        // parent that has gone.
        for (const char* table : {"dicinstance", "dicseries", "dicstud", "dicpat"})
            TSqlQuery(connection, QStringLiteral("DELETE FROM %1").arg(table)).Exec();
        // With the counter set back, the database by itself would give out the numbers of the lost
        // files again.
        TSqlQuery(connection, "ALTER TABLE dicseries ALTER COLUMN id RESTART WITH 0").Exec();
    }
    const QString other = Store({.patientID = "8", .study = "8", .series = "8", .instance = "8"});
    for (const char* taken : {"0000001", "0000002", "0000003", "0000004"})
        EXPECT_FALSE(other.contains(taken)) << other.toStdString();

    // Versions before this one gave such names.
    TSqlQuery(GetConnection(), "UPDATE dicseries SET seriesfilename = 'I0000003'").Exec();
    TSqlQuery(GetConnection(), "UPDATE dicinstance SET fileext = 2").Exec();
    // File and row now agree that I0000003 belongs to the series of the new image. The third lost
    // file, I0000003.001, is of another series and can't come back under its old name.
    ASSERT_TRUE(QFile::rename(other, pictures + "0/3/I0000003.002"));
    const auto store = m_store.OpenStore(m_file);
    for (const QString& file : lost) {
        store->Store(file);
        const QString stored = store->GetResult().storagePath;
        // The first two are taken over in place. The third gets another name, and nothing stays
        // behind at the old one.
        EXPECT_EQ(stored == file, file != lost[2]) << stored.toStdString();
        EXPECT_EQ(QFile::exists(file), file != lost[2]);
        EXPECT_THROW(store->Store(stored), EDBStoreSOPInstanceAlreadyExists);
        // An import removes its source when the store has the image. Here the source is the stored
        // file itself, so removing it would lose the image.
        m_store.ImportFile(stored);
        EXPECT_TRUE(QFile::exists(stored));
    }
    // Six files are the three lost images, the one of patient 8, the measurements and the
    // thumbnail.
    QStringList files = StoredFiles();
    EXPECT_EQ(files.size(), 6) << files.join(' ').toStdString();
    // Apart from the first letter, the measurements must now have the name of the third image,
    // which was stored last. They have moved along with it.
    EXPECT_EQ(
        files.filter("M00").value(0).mid(1), QFileInfo(store->GetResult().storagePath).fileName().mid(1));
}

// They were deleted while their disk wasn't there, so that the files are still to be removed.
TEST_F(Storing, DeletedImagesThatAreImportedAgainStay)
{
    const QString file = Store({.instance = "1.1"});
    const QString deleted = Store({.instance = "1.2"});
    const QString measured = m_application->GetPicDir() + "0/1/M0000001.001";
    WriteFile(measured, "measured");
    // Without the slash at its end the path can be renamed. While the folder is away, the deletion
    // can take the rows but can't reach the files, and so they remain noted for later.
    const QString folder = m_application->GetPicDir().chopped(1);
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk"));
    m_store.DeleteStudy({.studyInstanceUID = "1.2.3"}, true);
    ASSERT_TRUE(QFile::rename(folder + ".disk", folder));
    const auto store = m_store.OpenStore(m_file);
    store->Store(file);
    EXPECT_EQ(store->GetResult().storagePath, file);

    // The note still names both images. The one that has a row again must keep its file and its
    // measurements, the other one loses its file, and no note may be left over.
    RemoveDeletedFiles(GetCurrentDatabase());
    EXPECT_TRUE(QFile::exists(file) && QFile::exists(measured));
    EXPECT_FALSE(QFile::exists(deleted));
    EXPECT_EQ(Count("deletion"), 0);
}

TEST_F(Storing, WhatIsImportedWhileItIsBeingDeletedIsThereOrNot)
{
    const QString file = Store({});
    // The file stays without a row, as after a deletion that has yet to remove its files.
    TSqlQuery(GetConnection(), "DELETE FROM dicinstance").Exec();
    std::vector<DeletedImage> deleted(5000, {"I0000001", 999, "1.9"}); // it is the last of many
    deleted.push_back({"I0000001", 1, "1.2.3.4.5"});
    NoteDeletedFiles(GetConnection(), deleted);
    {
        // The thread is joined at the end of this block, so the check below sees both the deletion
        // and the import finished.
        const std::jthread deletion([] { RemoveDeletedFiles(GetCurrentDatabase()); });
        const auto store = m_store.OpenStore(m_file);
        try {
            store->Store(file);
        } catch (const Exception&) { // the deletion was quicker
        }
    }
    // Either side may win the race. What must not happen is a row without its file or a file
    // without its row.
    EXPECT_EQ(QFile::exists(file), Count("dicinstance") == 1);
}

TEST_F(Storing, OthersStoreWhileImagesAreDeletedFromASlowShare)
{
    std::vector<TOnlineArchive> archives; // to look into all of them takes its time
    for (int i = 0; i < 500; ++i)
        archives.push_back({QString::number(i), m_folder.filePath(QStringLiteral("%1/").arg(i))});
    OnlineArchiveConfig().Archives = archives;
    // Declared before the thread and therefore destroyed after it: the deletion is joined first
    // and keeps its archives until it ends.
    const auto tidy = qScopeGuard([] { OnlineArchiveConfig().Archives = std::vector<TOnlineArchive>(); });
    std::vector<DeletedImage> deleted(150, {"I0000001", 1, "1.9"});
    NoteDeletedFiles(GetConnection(), deleted);
    std::atomic<bool> isDone = false;
    const std::jthread deletion([&] {
        RemoveDeletedFiles(GetCurrentDatabase());
        isDone = true;
    });
    int turns = 0;
    // Each turn waits for the access, holds it for ten milliseconds and gives it back at the end
    // of the loop body. If the deletion kept the access to itself all the time, there would hardly
    // be a turn. At least six are asked for.
    for (; !isDone; ++turns) {
        const TStoreAccess access(m_file);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_GT(turns, 5) << "incoming images wait long";
}

TEST_F(Storing, ValuesReachTheirColumnsWhateverAnImageHolds)
{
    Store({.patientName = QString::fromUtf8("Müller^Jörg") + QString(300, 'x'),
        .instance = "1.1",
        .others = {{tag::StudyDate, "20240229"}, {tag::StudyTime, "235958.123"}, {tag::SeriesNumber, " 12 "},
            {tag::InstanceNumber, "one"}, {tag::PatientSex, "male"}, {tag::PatientBirthDate, "1975"},
            {tag::StudyDescription, "a 'quoted' \\ text"}}});
    // The numbers used to read the row below are the positions in this list, counted from 0.
    TSqlQuery row(GetConnection(),
        "SELECT tag00100010, tag00080020, tag00080030, tag00200011, tag00200013, tag00100040, tag00100030, "
        "tag00081030, tag00280010, tag00020010, archived, archivestatus, tag79270100"
            + JoinedTables(ImageLevel::Image));
    ASSERT_TRUE(row.ExecFirst());
    // The column takes 255 characters. The name has eleven before the filling, so 244 of the 300 x
    // remain. Umlauts count as one character each, not as two bytes.
    EXPECT_EQ(row.GetText(0), QString::fromUtf8("Müller^Jörg") + QString(244, 'x'));
    EXPECT_EQ(row.GetDateTime(1), QDateTime(QDate(2024, 2, 29), QTime(0, 0)));
    // The fraction of the second is dropped.
    EXPECT_EQ(row.GetText(2), "235958");
    EXPECT_EQ(row.GetText(3), "12");
    EXPECT_TRUE(row.IsNull(4)) << "queries sort by its value";
    // The word is brought down to its first letter, in upper case.
    EXPECT_EQ(row.GetText(5), "M");
    // A year alone is no complete date, and the column stays empty instead of getting a made-up
    // day.
    EXPECT_TRUE(row.IsNull(6));
    EXPECT_EQ(row.GetText(7), "a 'quoted' \\ text");
    EXPECT_EQ(row.GetInt(8), 16);
    EXPECT_EQ(row.GetText(9), syntax::ExplicitLittleEndian);
    EXPECT_EQ(row.GetText(10), "F");
    EXPECT_FALSE(row.IsNull(11));
    EXPECT_EQ(row.GetInt(12), 0);
}

TEST_F(Storing, WhatCannotBeStoredLeavesNothing)
{
    const QString source = m_folder.filePath("bad");
    WriteFile(source, "no image");
    const auto store = m_store.OpenStore(m_file);
    // The same store is used for all the failures, so one of them must not spoil the next attempt.
    EXPECT_THROW(store->Store(source), Exception);
    EXPECT_THROW(store->Store(m_folder.filePath("none")), EDBStore);
    // Without a series the image can't be given a place, though its patient has been read by then.
    TestImage{.series = ""}.Write(source);
    EXPECT_THROW(store->Store(source), EDBStore);
    EXPECT_EQ(store->GetResult().GetPatientName(), "Doe^Jane") << "known as far as it was read";
    EXPECT_EQ(store->GetResult().storagePath, "");
    // DICOM allows 64 characters for a UID, and this one has 65.
    TestImage{.instance = QString(65, '1')}.Write(source);
    EXPECT_THROW(store->Store(source), EDBStore) << "an identifier cut short is another one";
    // The picture folder can't take the file.
    ASSERT_TRUE(QDir().mkpath(m_application->GetPicDir() + "0"));
    // A file with the name of the folder 0/1 keeps that folder from being made.
    WriteFile(m_application->GetPicDir() + "0/1", "in the way");
    TestImage().Write(source);
    EXPECT_THROW(store->Store(source), Exception);

    // The only file is the obstacle itself. No table may have a row, although the last image was
    // in order and failed only because of its place.
    EXPECT_EQ(StoredFiles(), QStringList("1"));
    EXPECT_EQ(Count("dicpat") + Count("dicstud") + Count("dicseries") + Count("dicinstance"), 0);
}

TEST_F(Storing, OtherDatabasesHaveTheirOwnFolders)
{
    const TDatabaseItem item{"Other", m_folder.filePath("other.gdb"), m_folder.filePath("Other")};
    CreateImageDatabase(item.databaseFilepath);
    const QString source = m_folder.filePath("source.dcm");
    TestImage().Write(source);

    // The store is opened on the item itself, which at this point is in no configuration. Its
    // image folder decides where the picture goes, and the workstation's own database gets no row.
    const auto store = m_store.OpenStoreOn(&item);
    store->Store(source);
    EXPECT_EQ(store->GetResult().storagePath, m_folder.filePath("Other/PIC/0/1/I0000001.001"));
    EXPECT_EQ(Count("dicinstance"), 0);
    EXPECT_THROW(m_store.OpenStoreOn(nullptr), Exception);

    // The lambda is called at once: it writes the configuration and returns its path for loading.
    MultiDatabaseConfig().LoadFromFile([&] {
        const QString file = m_folder.filePath("Database.ini");
        WriteFile(file,
            ("[Databases]\nDatabase#1.Name=Other\nDatabase#1.DatabaseFilepath=" + item.databaseFilepath
                + "\nDatabase#1.ImageDirectory=" + item.imageDirectory + "\n")
                .toUtf8());
        return file;
    }());
    TestImage{.instance = "2"}.Write(source);
    // The path with the host in front has to lead to the entry loaded above. That it did shows in
    // the place: the same folder and series, with the next number 002.
    const auto byFile = m_store.OpenStore("localhost:" + item.databaseFilepath);
    byFile->Store(source);
    EXPECT_EQ(byFile->GetResult().storagePath, m_folder.filePath("Other/PIC/0/1/I0000001.002"));
}

TEST_F(Storing, ArchivesTakeRowsForFilesThatLieOnTheMedium)
{
    const QString archive = m_folder.filePath("Archive.gdb");
    CreateImageDatabase(archive);
    // For an archive the name of the file supplies the numbers. I0001267 is the series, its last
    // two digits give the path \\6\\7, and the extension 01A is read as hexadecimal, which makes
    // 26.
    const QString file = m_folder.filePath("I0001267.01A");
    const auto store = m_store.OpenStore(archive);
    TestImage().Write(file);
    EXPECT_THROW(store->Store(file), EDBStore) << "it has no picture folder";
    store->StoreForArchive(file);
    EXPECT_EQ(store->GetResult().storagePath, "\\6\\7");
    EXPECT_THROW(store->StoreForArchive(file), EDBStoreSOPInstanceAlreadyExists);
    // From a name of another form no numbers can be taken, so there is nothing to write into the
    // row.
    EXPECT_THROW(store->StoreForArchive(m_folder.filePath("x.dcm")), EDBStore);

    TSqlQuery row(GetConnection(archive),
        "SELECT seriesfilename, seriespathnum, fileext" + JoinedTables(ImageLevel::Image));
    ASSERT_TRUE(row.ExecFirst());
    EXPECT_EQ(row.GetText(0), "I0001267");
    EXPECT_EQ(row.GetText(1), "\\6\\7");
    EXPECT_EQ(row.GetInt(2), 26);
    // The image stays on the medium. Only rows were made, and no copy lies in the picture folder.
    EXPECT_TRUE(StoredFiles().isEmpty());
}

TEST_F(Storing, ImportedFilesGoWhenTheStoreHasThem)
{
    const QString source = m_folder.filePath("received.dcm");
    TestImage().Write(source);
    const QByteArray hash = Hash(source);
    EXPECT_EQ(Hash(m_store.ImportFile(source).storagePath), hash);
    EXPECT_FALSE(QFile::exists(source));

    // The same image a second time is no error: the stored file stays as it is, and the source is
    // removed all the same.
    TestImage().Write(source);
    EXPECT_EQ(Hash(m_store.ImportFile(source).storagePath), hash) << "sent twice";
    EXPECT_FALSE(QFile::exists(source));
    TestImage().Write(source);
    // The copy is now ten bytes short. It must not take the place of the longer file, and yet the
    // import counts as done.
    QFile::resize(source, QFileInfo(source).size() - 10);
    EXPECT_EQ(Hash(m_store.ImportFile(source).storagePath), hash) << "cut off the second time";
    EXPECT_FALSE(QFile::exists(source));

    // The UID is the stored one but the patient differs, so this can't be taken for a repetition.
    TestImage{.patientName = "Another"}.Write(source);
    EXPECT_THROW(m_store.ImportFile(source), EDBStoreSOPInstanceAlreadyExists);
    WriteFile(source, "no image");
    EXPECT_THROW(m_store.ImportFile(source), Exception);
    EXPECT_FALSE(QFile::exists(source));
    // Files that were refused are not thrown away but moved to this folder. Both had the same
    // name, so one of them got a number before the extension.
    EXPECT_EQ(QDir(m_application->GetCriticalImagesDir()).entryList(QDir::Files),
        QStringList({"received(2).dcm", "received.dcm"}));
}

// Another program hands over an image that another database or an archive keeps.
TEST_F(Storing, ImportedFilesStayWhereTheyAreKept)
{
    const TDatabaseItem other{"Other", m_folder.filePath("Other/DB.gdb"), m_folder.filePath("Other")};
    const TOnlineArchive archive{"Archive", m_folder.filePath("Archive/")};
    MultiDatabaseConfig().Databases = std::vector{other};
    OnlineArchiveConfig().Archives = std::vector{archive};
    // Runs even if an assertion ends the test early, so that later tests don't find these folders
    // configured.
    const auto tidy = qScopeGuard([] {
        MultiDatabaseConfig().Databases = std::vector<TDatabaseItem>();
        OnlineArchiveConfig().Archives = std::vector<TOnlineArchive>();
    });
    // Gives the workstation a row for this UID, which the second case repeats and the third one
    // contradicts with another patient.
    Store({.instance = "known"});
    const struct
    {
        const char* name;
        TestImage image;
        bool isImported;
    } cases[] = {
        {"new", {.instance = "new"}, true},
        {"known", {.instance = "known"}, true},
        {"under the UID of another patient", {.patientName = "Case^1", .instance = "known"}, false},
    };
    // Both folders see the same three cases. In the second round even the new image is known, as
    // the first round stored it, and that must not throw either.
    for (const QString& folder : {PicturesOf(other), archive.path})
        for (const auto& c : cases) {
            const QString kept = folder + "0/1/I0000001.001";
            ASSERT_TRUE(QDir().mkpath(QFileInfo(kept).path()));
            c.image.Write(kept);
            if (c.isImported)
                EXPECT_NO_THROW(m_store.ImportFile(kept)) << c.name;
            else
                EXPECT_THROW(m_store.ImportFile(kept), EDBStoreSOPInstanceAlreadyExists);
            EXPECT_TRUE(QFile::exists(kept)) << c.name;
        }
}

// What arrives after a cut-off transfer of an image.
TEST_F(Storing, TemporaryFilesBecomeStoredOnesButFilesOfTheUserNever)
{
    const auto statusOf = [](const QString& path) {
        // The word struct is needed, because stat alone means the function of that name.
        struct stat status = {};
        EXPECT_EQ(stat(QFile::encodeName(path).constData(), &status), 0) << path.toStdString();
        return status;
    };
    const QString file = m_folder.filePath("arrived");
    const auto store = m_store.OpenStore(m_file);
    const auto write = [&](const QString& instance) {
        TestImage{.instance = instance}.Write(file);
        // Only the owner may read the arriving file, which is narrower than what a stored file
        // should allow. The comparison of the modes below depends on it.
        QFile::setPermissions(file, QFile::ReadOwner | QFile::WriteOwner);
    };
    write("1.1");
    store->Store(file);
    // Store makes a copy: the stored file has an inode of its own, and the user's file is left
    // alone.
    const struct stat copied = statusOf(store->GetResult().storagePath);
    EXPECT_NE(copied.st_ino, statusOf(file).st_ino);

    QFile::remove(file);
    write("1.2");
    store->StoreTemporary(file);
    const struct stat taken = statusOf(store->GetResult().storagePath);
    // The same inode under both names means that the file wasn't copied but linked into the
    // folder. The name it arrived under remains and can be removed later without harm to the
    // stored image.
    EXPECT_EQ(taken.st_ino, statusOf(file).st_ino);
    EXPECT_EQ(taken.st_mode, copied.st_mode) << "other users of the folder can read it as well";

    // The image has been stored by now, so a second attempt is refused, and the file has to be
    // there still for the removal that follows.
    EXPECT_THROW(store->StoreTemporary(file), EDBStoreSOPInstanceAlreadyExists);
    EXPECT_TRUE(QFile::remove(file));
    EXPECT_EQ(StoredFiles(), (QStringList{"I0000001.001", "I0000001.002"}));
}

TEST_F(Storing, CompleteImagesReplaceDamagedOnes)
{
    const QString source = m_folder.filePath("source.dcm");
    const QString whole = m_folder.filePath("whole.dcm");
    QFile::copy(PydicomFile("CT_small.dcm"), whole);
    const auto writePart = [&](qint64 size) {
        QFile file(whole);
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        WriteFile(source, file.read(size));
    };
    const auto store = m_store.OpenStore(m_file);
    // The image has 128 by 128 pixels of two bytes, which makes 32768 bytes. A part of 20000 bytes
    // can't have them all, and the later one of 15000 has still fewer.
    writePart(20000);
    store->Store(source);
    const QString stored = store->GetResult().storagePath;
    writePart(15000);
    EXPECT_THROW(store->Store(source), EDBStoreSOPInstanceAlreadyExists) << "damaged too";

    // A complete image of the same UID but another patient. Being whole isn't enough to replace a
    // damaged file, which must keep its 20000 bytes.
    TDicomObject other;
    other.LoadFromFile(whole);
    other.Data().SetString(tag::PatientName, "Another");
    other.SaveToFile(source);
    EXPECT_THROW(store->Store(source), EDBStoreSOPInstanceAlreadyExists) << "of another patient";
    EXPECT_EQ(QFileInfo(stored).size(), 20000);

    store->Store(whole);
    // The replacement goes to the old path and doesn't get a new number.
    EXPECT_EQ(store->GetResult().storagePath, stored) << "its companions belong to that name";
    EXPECT_EQ(Hash(stored), Hash(whole));
    // The row has to follow the file, or it would still give the size of the damaged one.
    EXPECT_EQ(Value("SELECT filesize FROM dicinstance").toLongLong(), QFileInfo(whole).size());
    EXPECT_THROW(store->Store(whole), EDBStoreSOPInstanceAlreadyExists);
    // The row is still there but its file isn't, so the image must not be refused as known.
    ASSERT_TRUE(QFile::remove(stored));
    store->Store(whole);
    EXPECT_EQ(Hash(stored), Hash(whole)) << "a lost file comes back";
    WriteFile(stored, {});
    store->Store(whole);
    EXPECT_EQ(Hash(stored), Hash(whole)) << "and an empty one";

    // Now a sound file of another image lies at the path that the row names. It may neither be
    // overwritten nor be taken for the wanted image.
    ASSERT_TRUE(QFile::remove(stored) && QFile::copy(PydicomFile("MR_small.dcm"), stored));
    try {
        store->Store(whole);
        ADD_FAILURE() << "it isn't there";
    } catch (const EDBStore& error) {
        // The general error is asked for here. The more special one would tell the caller that the
        // image is in the store.
        EXPECT_EQ(dynamic_cast<const EDBStoreSOPInstanceAlreadyExists*>(&error), nullptr);
    }
    EXPECT_EQ(Hash(stored), Hash(PydicomFile("MR_small.dcm"))) << "it may be the only copy";
    EXPECT_EQ(StoredFiles().size(), 1);
}

// Whether it comes from a node, a folder or another database.
TEST_F(Storing, ArrivingImagesAreComparedWithTheStoredOnes)
{
    const QString plain = syntax::ExplicitLittleEndian;
    const QString lossy = syntax::Jpeg2000;
    constexpr int kQuality = 80;
    enum Content
    {
        Sound,
        Changed,
        Expanded, // after it was compressed with losses
        Marked,   // a letter was burned in
        Damaged   // in the middle of the pixels
    };
    // Makes a copy of one CT image with the wanted content and transfer syntax. The pixels are
    // changed before the conversion, so that they go through the compression, and the damage comes
    // last, because it has to hit the bytes as they lie in the file. The SOP Instance UID stays
    // the same throughout, as otherwise the store would have nothing to compare.
    const auto write = [&](const QString& syntax, Content content) {
        const QString source = m_folder.filePath("whole.dcm");
        const QString file = m_folder.filePath("written.dcm");
        TDicomObject image;
        image.LoadFromFile(PydicomFile("CT_small.dcm"), {.loadPixelData = true});
        QByteArray pixels = image.Data().Find(tag::PixelData)->GetRawData();
        // Flips the lowest bit of a single byte, so that even the smallest difference has to be
        // noticed.
        if (content == Changed)
            pixels[10000] = char(pixels[10000] ^ 1);
        // Covers 12 rows of 3 pixels. The index goes to the second, higher byte of a pixel, which
        // for row 40 and column 60 is 2 * (128 * 40 + 60) + 1 = 10361. The value 7 there makes
        // each of them at least 1792, a change meant to stand out from the losses of a
        // compression.
        for (int row = 40; content == Marked && row < 52; ++row)
            for (int column = 60; column < 63; ++column)
                pixels[2 * (128 * row + column) + 1] = '\x07';
        image.Data().Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OW));
        image.SaveToFile(source);
        if (content == Expanded) {
            ConvertTransferSyntax(source, file, lossy, kQuality);
            // QFile::rename doesn't overwrite, so the old file has to go first.
            QFile::remove(source);
            QFile::rename(file, source);
        }
        ConvertTransferSyntax(source, file, syntax, kQuality);
        if (syntax == lossy
            || content == Expanded) { // it is a new image for the converter, but not for every console
            TDicomObject written;
            written.LoadFromFile(file);
            written.Data().SetString(tag::SOPInstanceUID, image.Data().GetString(tag::SOPInstanceUID));
            written.SaveToFile(file);
        }
        if (content == Damaged) {
            TDicomObject written;
            written.LoadFromFile(file);
            // Overwrites the first range of the first frame in place and keeps its length. The
            // header and the structure of the file stay intact, and only decoding the pixels can
            // reveal the damage.
            const auto& frame = written.GetFrames().front().ranges.front();
            QFile damaged(file);
            EXPECT_TRUE(damaged.open(QFile::ReadWrite) && damaged.seek(frame.offset));
            damaged.write(QByteArray(frame.length, '\x11'));
        }
        return file;
    };
    enum Answer
    {
        Known,
        Refused,
        Stored
    };
    // Each row gives the form of the stored image, then that of the arriving one, then the answer.
    // Known keeps the stored file, Refused keeps it too but reports another image under the same
    // UID, and Stored replaces it. A sound image replaces a damaged one, and an original replaces
    // one that has been through a lossy compression, but never the other way round.
    const struct
    {
        const char* name;
        QString stored;
        Content storedContent;
        QString arriving;
        Content content;
        Answer answer;
    } cases[] = {
        {"compressed elsewhere", plain, Sound, syntax::Jpeg2000Lossless, Sound, Known},
        {"expanded elsewhere", syntax::JpegLosslessFirst, Sound, plain, Sound, Known},
        {"changed", plain, Sound, plain, Changed, Refused},
        {"changed and compressed", plain, Sound, syntax::JpegLosslessFirst, Changed, Refused},
        {"sound at last", syntax::JpegLosslessFirst, Damaged, syntax::JpegLosslessFirst, Sound, Stored},
        {"sound and expanded", syntax::Jpeg2000Lossless, Damaged, plain, Sound, Stored},
        {"damaged, or not readable here", plain, Sound, syntax::Jpeg2000Lossless, Damaged, Refused},
        {"lossy elsewhere", plain, Sound, lossy, Sound, Known},
        {"the original of a lossy one", lossy, Sound, plain, Sound, Stored},
        {"the original of one that was lossy once", plain, Expanded, plain, Sound, Stored},
        {"expanded from a lossy one", lossy, Sound, plain, Expanded, Known},
        {"changed, and the stored one is lossy", lossy, Sound, plain, Marked, Refused},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const auto store = m_store.OpenStore(m_file);
        store->Store(write(each.stored, each.storedContent));
        const QString stored = store->GetResult().storagePath;
        const QByteArray before = Hash(stored);
        for (int again = 0; again < 2; ++again) { // a second known image takes another way
            const QString arriving = write(each.arriving, each.content);
            Answer answer = Stored;
            try {
                store->Store(arriving);
            } catch (const EDBStoreSOPInstanceOfAnother&) {
                answer = Refused;
            } catch (const EDBStoreSOPInstanceAlreadyExists&) {
                answer = Known;
            }
            // An image that was stored in the first round is the stored one in the second and is
            // therefore known. The other answers must not change.
            EXPECT_EQ(answer, again && each.answer == Stored ? Known : each.answer);
            EXPECT_EQ(Hash(stored), each.answer == Stored ? Hash(arriving) : before);
        }
        // All cases share one UID, so the next one needs it to be free again.
        m_store.DeleteInstance({.sopInstanceUID = store->GetResult().sopInstanceUID}, true);
    }
}

// The disk of the folder isn't mounted at first, and later it is.
TEST_F(Storing, NothingIsWrittenInThePlaceOfAMissingDisk)
{
    const QString folder = m_application->GetPicDir().chopped(1);
    const QString first = Store({.instance = "1"});
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk"));
    EXPECT_THROW(Store({.instance = "2"}), EDBStore);
    // An empty folder is what remains of a mount point without its disk. A file written into it
    // would be hidden as soon as the disk is mounted, so its mere existence must not be enough for
    // the store.
    ASSERT_TRUE(QDir().mkpath(folder));
    EXPECT_THROW(Store({.instance = "2"}), EDBStore);
    EXPECT_TRUE(QDir(folder).isEmpty());

    // QDir::rmdir removes empty folders only, so this fails if anything was written in the
    // meantime.
    ASSERT_TRUE(QDir().rmdir(folder) && QFile::rename(folder + ".disk", folder));
    EXPECT_TRUE(QFile::exists(Store({.instance = "2"})));
    EXPECT_TRUE(QFile::exists(first));
}

// The image comes late, and is about to be stored under the patient whom a correction has named.
TEST_F(Storing, NothingIsWrittenInThePlaceOfADiskThatHasJustGone)
{
    // Uses a question of the running correction as the moment at which the disk goes away. The
    // picture folder is renamed and an empty one put in its place, after storing has begun and
    // before the image has got its place.
    struct Application : TestApplication
    {
        using TestApplication::TestApplication;
        QString GetTempDir() const override // asked for by the correction
        {
            const QString folder = GetPicDir().chopped(1);
            EXPECT_TRUE(QFile::rename(folder, folder + ".disk") && QDir().mkpath(folder));
            return TestApplication::GetTempDir();
        }
    };
    Store({.instance = "1"});
    TDBPatient patient;
    patient.LoadByNameAndID("*", "7");
    TDBPatient corrected = patient;
    corrected.patientName = "Roe^Rita";
    // The correction gives patient 7 a new name. The second image still comes with the old one,
    // and so the correction has to be applied to it on its way into the store.
    TCorrection().ChangePatient(patient, corrected);
    // Put in place only after the first image and the correction are done, so that neither of them
    // sets off the loss of the disk.
    m_service.emplace(
        std::make_shared<Application>(m_folder.path(), qEnvironmentVariable("DATABASE_TEST_SERVER")));
    EXPECT_THROW(Store({.instance = "2"}), EDBStoreUnavailable);
    EXPECT_TRUE(QDir(m_application->GetPicDir()).isEmpty());
    // The row of the first image is left, and the second one has added none.
    EXPECT_EQ(Count("dicinstance"), 1);
}

// A folder is imported again, while others work with its images.
TEST_F(Storing, KnownImagesAreSkippedAsLongAsTheyAreStored)
{
    QStringList files;
    for (const char* instance : {"1.1", "1.2", "1.3"}) {
        files << m_folder.filePath(instance);
        TDicomObject image;
        image.LoadFromFile(PydicomFile("CT_small.dcm"));
        image.Data().SetString(tag::SOPInstanceUID, instance);
        image.SaveToFile(files.back());
        m_store.OpenStore(m_file)->Store(files.back());
    }
    // One store for all the files, as when a folder is imported, so it may remember what it has
    // seen before.
    const auto store = m_store.OpenStore(m_file);
    for (const QString& file : files) {
        EXPECT_THROW(store->Store(file), EDBStoreSOPInstanceAlreadyExists);
        EXPECT_TRUE(QFile::exists(store->GetResult().storagePath)) << "where its companions may go";
    }
    // Deletes the image past the open store. Whatever the store remembers of it, it must notice
    // this and take the file again instead of skipping it.
    m_store.DeleteInstance({.sopInstanceUID = "1.2"}, false);
    store->Store(files[1]);
    EXPECT_EQ(Value("SELECT COUNT(*) FROM dicinstance").toInt(), 3);
}

// A transfer may end between two elements. What the header lacked then comes with the whole image.
TEST_F(Storing, CompleteImagesFillTheGapsOfCutOffHeaders)
{
    const QString source = m_folder.filePath("source.dcm");
    TDicomObject image;
    image.LoadFromFile(PydicomFile("CT_small.dcm"));
    image.SaveToFile(source);
    QFile file(source);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    const QByteArray whole = file.readAll();
    // These are the tags as they stand in a little-endian file, low byte first: 20 00 10 00 is
    // group 0020, element 0010.
    for (const char* firstMissing : {"20001000", "e07f1000"}) { // the study's ID, the pixels
        // Ends the file right before the tag. Elements come in ascending order, so the first cut
        // also takes the series number, tag 0020,0011, which is checked below together with the
        // study's ID.
        WriteFile(source, whole.first(whole.lastIndexOf(QByteArray::fromHex(firstMissing))));
        const auto store = m_store.OpenStore(m_file);
        store->Store(source);
        WriteFile(source, whole);
        // The rows exist already from the cut-off file, so the columns that were empty have to be
        // filled in and not just the file replaced.
        ASSERT_NO_THROW(store->Store(source)) << firstMissing;
        EXPECT_EQ(Hash(store->GetResult().storagePath), Hash(source));
        EXPECT_EQ(Value("SELECT tag00200010 FROM dicstud"), "1CT1");
        EXPECT_EQ(Value("SELECT tag00200011 FROM dicseries"), "1");
        m_store.DeleteInstance({.sopInstanceUID = store->GetResult().sopInstanceUID}, true);
    }
}

// Every real file goes the whole way and leaves no trace.
TEST_F(Storing, RealFilesAreStoredFoundHandedOutAndDeleted)
{
    struct Stored
    {
        QString source;
        TUIDSet identity;
    };
    std::vector<Stored> images;
    // A missing UID means never stored, false means stored but damaged, and true means that a
    // whole image is there. The branches below read their expectation from this.
    QHash<QString, bool> isWhole; // by SOP Instance UID
    for (const QString& source : SampleFiles() + PydicomFiles()) {
        TDicomObject object;
        try {
            object.LoadFromFile(source);
        } catch (const Exception&) {
            continue;
        }
        const TDataset& data = object.Data();
        const QString instance = data.GetString(tag::SOPInstanceUID);
        const bool isImage = !instance.isEmpty() && data.HasValue(tag::SOPClassUID)
            && data.HasValue(tag::StudyInstanceUID) && data.HasValue(tag::SeriesInstanceUID);
        const QByteArray before = Hash(source);
        const auto store = m_store.OpenStore(m_file);
        // A file without the needed UIDs is refused. A complete one replaces a damaged one of the
        // same UID, any other repetition is refused as known, and a new one is stored byte for
        // byte. Asking with true as the default keeps unknown UIDs out of the second branch.
        if (!isImage) {
            EXPECT_THROW(store->Store(source), Exception) << source.toStdString();
        } else if (object.IsComplete() && !isWhole.value(instance, true)) {
            EXPECT_NO_THROW(store->Store(source)) << source.toStdString();
            isWhole[instance] = true;
        } else if (isWhole.contains(instance)) {
            EXPECT_THROW(store->Store(source), EDBStoreSOPInstanceAlreadyExists) << source.toStdString();
        } else {
            ASSERT_NO_THROW(store->Store(source)) << source.toStdString();
            // Only the first file of a UID is noted, so each stored image is looked up once below.
            images.push_back({source, store->GetResult()});
            // Somebody has written into the stream of the latter.
            isWhole[instance] = object.IsComplete() && !source.endsWith("embedded-sequence-delimiter.dcm");
            EXPECT_EQ(Hash(store->GetResult().storagePath), before) << source.toStdString();
        }
        EXPECT_EQ(Hash(source), before) << source.toStdString();
    }
    // With no samples at hand the loops below would check nothing and still pass.
    ASSERT_GT(images.size(), 50u);

    for (const auto& [source, identity] : images) {
        SCOPED_TRACE(source.toStdString());
        TDicomObject object;
        object.LoadFromFile(source);
        const TDataset& data = object.Data();
        const std::pair<DicomTag, QString> study(tag::StudyInstanceUID, identity.studyInstanceUID);
        // Each key is combined with the UID of the study, so that exactly one study must answer
        // however many share the patient, the date or the modality.
        for (const std::pair<DicomTag, QString>& key :
            std::initializer_list<std::pair<DicomTag, QString>>{{tag::PatientName, identity.GetPatientName()},
                {tag::PatientID, identity.GetPatientID()}, {tag::StudyDate, data.GetString(tag::StudyDate)},
                {tag::ModalitiesInStudy, data.GetString(tag::Modality)}, {tag::StudyState, "0"}})
            EXPECT_EQ(Find("STUDY", {study, key}).size(), 1) << std::hex << key.first;

        const auto retrieval = m_store.CreateRetrieval();
        TDataset keys;
        keys.SetString(tag::SOPInstanceUID, identity.sopInstanceUID);
        QString path;
        retrieval->SetOnRecord([&](const TImageRecord& record, const std::shared_ptr<IFullPath>& found) {
            EXPECT_EQ(record.studyInstanceUID, identity.studyInstanceUID);
            path = found->GetFullImagePath();
        });
        retrieval->Execute(keys);
        EXPECT_EQ(path, identity.storagePath);
    }

    ExpectSound(m_path);
    // Images of the same study ask for its deletion again when it has already gone, and that must
    // not throw.
    for (const auto& [source, identity] : images)
        m_store.DeleteStudy({.studyInstanceUID = identity.studyInstanceUID}, true);
    EXPECT_EQ(Count("dicpat") + Count("dicstud") + Count("dicseries") + Count("dicinstance"), 0);
    EXPECT_EQ(StoredFiles(), QStringList());
}
