// Old studies leave the picture folder, and every image stays where it can be found.
#include "database/DatabaseTexts.h"
#include "database/OtherProgram.h"
#include "database/StoreFixture.h"
#include "database/archive/ArchiveErrors.h"
#include "database/archive/DiscArchive.h"
#include "database/archive/OnlineArchive.h"
#include "database/correct/Corrections.h"
#include "database/store/CopyImages.h"
#include "database/store/DeletedFiles.h"
#include "database/store/PictureFolder.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/folders/Paths.h"
#include "interfaces/ImageNames.h"
#include "support/TestFiles.h"

#include <QDir>
#include <QDirIterator>

#include <iostream>
#include <random>

namespace {

// Doesn't draw anything; it keeps what the tests need after a run. The label is the one fact a
// test can't predict, and Extract() needs it to open the disc that was written.
class Silence : public IArchiveProgress
{
public:
    void JobStarted(const ArchiveJob& job) override { label = job.label; }
    void ShowStatus(const QString& text) override // from several threads
    {
        // Guards the writers against each other. The tests read the status without the lock, which
        // works because they do so after the run has returned.
        const std::lock_guard lock(m_mutex);
        status = text;
    }
    void ShowProgress(qint64, qint64) override { }

    QString label;
    QString status;

private:
    std::mutex m_mutex;
};

// What the user set: an archive below the folder of the workstation.
TOnlineArchive UseArchive(const QString& folder)
{
    // The path ends with a slash, so tests append names like "0/1/I0000001.001" directly and use
    // chopped(1) when they rename or link the folder itself. Nothing is created here: a test that
    // needs the folder before the first run has to make it.
    const TOnlineArchive archive{"Large", folder + "/large/"};
    // Replaces the whole list, so archives that were configured before are no longer known.
    OnlineArchiveConfig().Archives = std::vector{archive};
    return archive;
}

OnlineArchiveResult RunOnline(const ImageDatabase& database, const TOnlineArchive& archive)
{
    return RunOnlineArchive({.database = database, .archive = archive}, {});
}

// The job is prepared in a folder "Archive" of the workstation. Tests change single fields of the
// result, such as the size of the disc, before they start the run.
DiscArchiveTask DiscTask(const QString& folder)
{
    return {.database = GetCurrentDatabase(), .archiveMainDir = folder + "/Archive/", .confirmLevel = 0};
}

// Makes missing parent folders and replaces the content of a file that exists. The file is closed
// on return, so the code under test sees all of it. A failed assertion leaves just this helper;
// the calling test goes on.
void WriteFile(const QString& path, const QByteArray& content)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly)) << path.toStdString();
    file.write(content);
}

}

TEST(ArchiveJobSettings, KeepFoldersWithBlanksAndLargeSizes)
{
    ArchiveJobSettings settings;
    settings.useCompression = false;
    // The blank and the comma would cut the path short if the text were split at them.
    settings.archiveDir = "/my pictures, old/0007-26.12.2026/";
    settings.mediaSizeInMB = 4480;
    // More than 32 bits can hold (4,294,967,295), so a size that passed through a 32-bit integer
    // would come back changed.
    settings.uncompressedSize = 5'000'000'000;
    const auto read = ArchiveJobSettings::FromText(settings.ToText());
    EXPECT_FALSE(read.useCompression);
    EXPECT_EQ(read.archiveDir, settings.archiveDir);
    EXPECT_EQ(read.uncompressedSize, settings.uncompressedSize);
    // Covers also what isn't compared by itself above, such as mediaSizeInMB.
    EXPECT_EQ(read.ToText(), settings.ToText());
}

// Each test stores images, brings the folders into the state that a crash, a missing disk or
// another workstation would leave, runs an archive, and then checks that rows and files still
// belong together. The configuration is shared by the whole process, so the destructor empties the
// lists of archives, databases and search paths; otherwise the next test would search folders of
// this one.
class Archive : public StoreFixture
{
protected:
    Archive()
    {
        FillDataFolder();
        // The trash of the test, not of its user. He is new: the folder isn't there yet.
        qputenv("XDG_DATA_HOME", m_folder.filePath("user").toUtf8());
    }
    ~Archive() override
    {
        OnlineArchiveConfig().Archives = std::vector<TOnlineArchive>();
        MultiDatabaseConfig().Databases = std::vector<TDatabaseItem>();
        GetPaths().SearchPaths = std::vector<TSearchPath>();
    }

    QString StoreOld(const QString& study, int number)
    {
        return Store({.study = study,
            .series = study + ".1",
            .instance = QStringLiteral("%1.1.%2").arg(study).arg(number),
            .others = {{tag::StudyDate, "20100203"}},
            .hasPixels = true});
    }
    // Every row of the database has a file with its image.
    static void ExpectAllThere(int count)
    {
        // Asks the current database alone. The files are looked for with the archives and search
        // paths configured at this moment, so a test must set them before it calls this.
        const std::vector<FoundImage> images = FindImages(TSqlFilter());
        // Doesn't stop at a wrong number, so that the loop can still name a file that is missing.
        EXPECT_EQ(images.size(), std::size_t(count));
        for (const FoundImage& image : images) {
            const auto path = GetPaths().FindFullPath(image.file, false);
            TDicomObject object;
            ASSERT_TRUE(path->IsResolved()) << image.file.name.toStdString();
            ASSERT_NO_THROW(object.LoadFromFile(path->GetFullImagePath()));
            // A file in the right place isn't enough: one that holds another image would pass the
            // checks above.
            EXPECT_EQ(object.Data().GetString(tag::SOPInstanceUID), image.record.sopInstanceUID);
        }
    }
    // The disc that was written, as the user finds it when it is in the drive.
    QString Extract(const QString& label) const
    {
        // One folder for each label, so several discs can be there at once, like several drives.
        const QString folder = m_folder.filePath("media/" + label);
        // The exit code isn't looked at. If the extraction fails, the files are missing and the
        // checks of the caller fail instead.
        QProcess::execute("xorriso",
            {"-osirrox", "on", "-indev", DataPath("Discs/" + label + ".iso"), "-extract", "/", folder});
        return folder + '/';
    }

    // Answers for the user while a test runs, and collects the texts, so that a test can count how
    // often he was told something.
    TMessageAnswers m_answers{Answer::No};
};

TEST_F(Archive, TakesOldImagesOfSeveralDatabasesIntoOneFolder)
{
    const TOnlineArchive archive = UseArchive(m_folder.path());
    // The slash can't be part of a folder's name. The archive has to replace it, as the expected
    // "Pets_2" below shows.
    TDatabaseItem other{"Pets/2", m_folder.filePath("Other/Other.gdb"), m_folder.filePath("Other")};
    CreateImageDatabase(other.databaseFilepath);
    MultiDatabaseConfig().Databases = std::vector{other};

    const QString own = StoreOld("1.2", 1);
    // Measurements lie beside the image under the same number, with M in place of I. They must
    // stay when the image goes.
    WriteFile(m_application->GetPicDir() + "0/1/M0000001.001", "measured");
    // Dated today, so the run has to leave it alone.
    const QString young = Store({.study = "5",
        .series = "5.1",
        .instance = "5.1.1",
        .others = {{tag::StudyDate, QDate::currentDate().toString("yyyyMMdd")}}});
    const QString source = m_folder.filePath("source.dcm");
    TestImage{.instance = "9.9", .others = {{tag::StudyDate, "20110101"}}}.Write(source);
    const auto store = m_store.OpenStoreOn(&other);
    store->Store(source);
    // The point of the test: both databases have a file of this name, and they share one archive.
    // Were the names different, nothing could collide and the test would prove nothing.
    ASSERT_EQ(QFileInfo(store->GetResult().storagePath).fileName(), QFileInfo(own).fileName());

    EXPECT_EQ(RunOnline(GetCurrentDatabase(), archive).moved, 1);
    const ImageDatabase pets{other.databaseFilepath, PicturesOf(other), SmallPicsOf(other)};
    EXPECT_EQ(RunOnline(pets, archive).moved, 1);
    // What was moved before isn't counted or moved again.
    EXPECT_EQ(RunOnline(pets, archive).moved, 0);

    EXPECT_FALSE(QFile::exists(own));
    EXPECT_TRUE(QFile::exists(young));
    EXPECT_TRUE(QFile::exists(m_application->GetPicDir() + "0/1/M0000001.001"));
    // The old image is now found in the archive and the young one in the picture folder. That of
    // the other database doesn't count here.
    ExpectAllThere(2);
    EXPECT_EQ(GetPaths().FindFullPath(pets.FileOf("I0000001.001", "9.9"), false)->GetFullImagePath(),
        archive.path + "Pets_2/0/1/I0000001.001");

    // The files still lie in "Pets_2" although no database has that name any more. They have to be
    // found nevertheless, so the present name alone can't lead to the folder.
    other.name = "Animals";
    MultiDatabaseConfig().Databases = std::vector{other};
    EXPECT_TRUE(GetPaths().FindFullPath(pets.FileOf("I0000001.001", "9.9"), false)->IsResolved());
}

// Six studies, each in a state of its own, go through a single run. Studies 1, 3 and 5 can be
// finished: their copy belongs to this archive or can be written anew. Studies 2, 4 and 6 must
// stay, because something that isn't known to be a copy of this workstation lies in their place.
TEST_F(Archive, NeverDestroysAnImage)
{
    const QString pictures = m_application->GetPicDir();
    const TOnlineArchive archive = UseArchive(m_folder.path());
    const QString taken = StoreOld("1", 1);   // a killed run had copied it
    const QString foreign = StoreOld("2", 1); // another file has its name
    const QString moved = StoreOld("3", 1);   // a killed run had deleted it, but not marked the row
    const QString shared = StoreOld("4", 1);  // another workstation got the same image, and archived it there
    const QString corrected = StoreOld("5", 1); // a killed run had copied it, and its patient was corrected
    const QString other = StoreOld("6", 1);     // in place of that copy, there is another image since
    QDir().mkpath(archive.path + "0/1");
    QDir().mkpath(archive.path + "0/3");
    ASSERT_TRUE(QFile::copy(taken, archive.path + "0/1/I0000001.001"));
    QByteArray begun;
    // The list of copies that a run had begun, one full path per line. Study 4 isn't in it,
    // although the same image lies in its place: that tells a copy of another workstation from
    // one's own. Study 3 isn't in it either; there the original is gone, and just the row has to
    // follow.
    for (const char* copy : {"0/1/I0000001.001", "0/5/I0000005.001", "0/6/I0000006.001"})
        begun += (archive.path + copy + '\n').toUtf8();
    WriteFile(pictures + "Archiving.txt", begun);
    for (const char* study : {"5", "6"})
        QDir().mkpath(archive.path + "0/" + study);
    // The same instance as in the database, but with the name from before the correction. The copy
    // is outdated, not foreign.
    TestImage{.patientName = "Former", .instance = "5.1.1", .hasPixels = true}.Write(
        archive.path + "0/5/I0000005.001");
    // Instance "7" where the list promises 6.1.1. The list alone must not be enough to overwrite a
    // file.
    TestImage{.instance = "7"}.Write(archive.path + "0/6/I0000006.001");
    QDir().mkpath(archive.path + "0/4");
    ASSERT_TRUE(QFile::copy(shared, archive.path + "0/4/I0000004.001"));
    WriteFile(archive.path + "0/2/I0000002.001", "the only copy of somebody's image");
    ASSERT_TRUE(QFile::rename(moved, archive.path + "0/3/I0000003.001"));
    // Empty, so it doesn't tell who holds the lock. The next run must still get past it.
    WriteFile(archive.path + "Archive.lock", ""); // it was killed while it took the lock

    const OnlineArchiveResult result = RunOnline(GetCurrentDatabase(), archive);
    // Studies 1, 3 and 5. For study 3 no file moves any more, but its row is brought up to date,
    // and that counts.
    EXPECT_EQ(result.moved, 3);
    // Studies 2, 4 and 6, whose files stay in the picture folder.
    EXPECT_EQ(result.failed, 3);
    EXPECT_TRUE(result.isShared);
    EXPECT_FALSE(QFile::exists(taken));
    EXPECT_TRUE(QFile::exists(foreign));
    EXPECT_TRUE(QFile::exists(shared)) << "the other one goes when it is deleted there";
    EXPECT_FALSE(QFile::exists(corrected));
    EXPECT_TRUE(QFile::exists(other));
    QFile left(pictures + "Archiving.txt");
    ASSERT_TRUE(left.open(QFile::ReadOnly));
    // Settled entries are taken out of the list. That of study 6 stays because its place is still
    // taken by another image.
    EXPECT_EQ(left.readAll(), archive.path + "0/6/I0000006.001");
    // The length of the text written above: the foreign file is neither replaced nor cut.
    EXPECT_EQ(QFileInfo(archive.path + "0/2/I0000002.001").size(), 33);
    ExpectAllThere(6);
    TDicomObject archived;
    archived.LoadFromFile(archive.path + "0/5/I0000005.001");
    // The name from the database, not "Former": the outdated copy was written again before the
    // file in the picture folder was deleted.
    EXPECT_EQ(archived.Data().GetString(tag::PatientName), "Doe^Jane");

    // The archive is the picture folder itself, under another name.
    QFile::remove(archive.path + "0/2/I0000002.001");
    // A link can't be made while something has its name, so the folder has to go first.
    QDir(archive.path).removeRecursively();
    ASSERT_TRUE(QFile::link(pictures, archive.path.chopped(1)));
    // Source and target would be the same file. A run that found its "copy" there and then deleted
    // the source would destroy the only one.
    EXPECT_THROW(RunOnline(GetCurrentDatabase(), archive), EArchiveException);
    // On this system, that would be below the folder in which the program was started.
    EXPECT_THROW(RunOnline(GetCurrentDatabase(), {"Old", "C:\\Archive\\"}), EArchiveException);
    EXPECT_TRUE(QFile::exists(foreign));
}

// A killed run had copied the images. Since then their files were damaged, as a failing disk leaves them.
TEST_F(Archive, NoDamagedFileReplacesAGoodCopy)
{
    const TOnlineArchive archive = UseArchive(m_folder.path());
    const auto contentOf = [](const QString& path) {
        QFile file(path);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    };
    // Each case changes the bytes in place. The first leaves nothing readable. The second keeps
    // everything up to and including the patient's name, whose 8 characters are the 8 in the sum,
    // so the beginning still reads well. The third inverts the last byte: size and header stay the
    // same, and just a comparison of the samples can notice it.
    const std::pair<const char*, std::function<void(QByteArray&)>> cases[] = {
        {"all is gone", [](QByteArray& file) { file.fill('\0'); }},
        {"the end is gone", [](QByteArray& file) { file.chop(file.size() - file.indexOf("Doe^Jane") - 8); }},
        {"the last sample", [](QByteArray& file) { file.back() = char(~file.back()); }},
    };
    int study = 0;
    for (const auto& [name, damage] : cases) {
        SCOPED_TRACE(name);
        const QString stored = StoreOld(QString::number(++study), 1);
        // Both places get the number of the study: 2 gives "0/2/I0000002.001".
        const QString copy = archive.path + QStringLiteral("0/%1/I000000%1.001").arg(study);
        QDir().mkpath(QFileInfo(copy).path());
        ASSERT_TRUE(QFile::copy(stored, copy));
        // With this entry the copy counts as one's own, and a run might write it again from the
        // damaged file. Without it the run would leave the copy alone for another reason, and the
        // test would show nothing.
        WriteFile(m_application->GetPicDir() + "Archiving.txt", copy.toUtf8());
        const QByteArray good = contentOf(copy);
        QByteArray content = good;
        damage(content);
        WriteFile(stored, content);

        // The studies of the earlier cases are still waiting with their damaged files, so this run
        // must refuse those, too.
        EXPECT_EQ(RunOnline(GetCurrentDatabase(), archive).moved, 0);
        EXPECT_EQ(contentOf(copy), good);
        EXPECT_TRUE(QFile::exists(stored));
    }
}

// There is only the folder in which it is mounted.
TEST_F(Archive, TakesNothingWithoutItsDisk)
{
    const TOnlineArchive archive = UseArchive(m_folder.path());
    StoreOld("1", 1);
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), archive).moved, 1);
    const QString folder = archive.path.chopped(1);
    // Plays the unmounting: the filled folder steps aside as ".disk", and an empty mount point
    // remains.
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk") && QDir().mkpath(folder));
    const QString image = StoreOld("2", 1);
    EXPECT_THROW(RunOnline(GetCurrentDatabase(), archive), EArchiveException);
    EXPECT_TRUE(QFile::exists(image));
    // Not even a mark or a lock may be left, or the folder would look like an archive next time.
    // It would also make the rmdir() below fail.
    EXPECT_TRUE(QDir(folder).isEmpty());

    // The mount point must go first, since a folder can't be renamed to a name that is taken.
    ASSERT_TRUE(QDir().rmdir(folder) && QFile::rename(folder + ".disk", folder));
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), archive).moved, 1);
    ExpectAllThere(2);

    // An older version has archived them: nothing marks the folder.
    const TOnlineArchive old{"Old", m_folder.filePath("old/")};
    OnlineArchiveConfig().Archives = std::vector{old};
    StoreOld("3", 1);
    // The database has archived images, but none of them is in the folder that is configured now.
    // The run must not take that for a new archive and begin there.
    EXPECT_THROW(RunOnline(GetCurrentDatabase(), old), EArchiveException);
    // Now the images are in the configured folder, but without the file that marks it. The run has
    // to accept them as the proof instead.
    ASSERT_TRUE(QFile::rename(folder, old.path.chopped(1)) && QFile::remove(old.path + "PictureFolder.txt"));
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), old).moved, 1);
    ExpectAllThere(3);
}

// An older version has archived, too, and its archive has no mark yet.
TEST_F(Archive, MissesEachOfItsDisks)
{
    const TOnlineArchive full{"Full", m_folder.filePath("full/")};
    const TOnlineArchive made{"Active", m_folder.filePath("made/")};
    const TOnlineArchive active{"Active", m_folder.filePath("active/")};
    OnlineArchiveConfig().Archives = std::vector{full, made};
    StoreOld("1", 1);
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), full).moved, 1);
    StoreOld("2", 1);
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), made).moved, 1);
    const QString folder = active.path.chopped(1);
    // The images were archived to "made/" and lie in "active/" from here on. So the program has
    // had no run on this path, and without the mark nothing in the folder names it as an archive.
    ASSERT_TRUE(QFile::rename(made.path.chopped(1), folder));
    ASSERT_TRUE(QFile::remove(active.path + "PictureFolder.txt"));
    OnlineArchiveConfig().Archives = std::vector{full, active};
    const QString image = StoreOld("3", 1);

    const auto unmount = [&] { return QFile::rename(folder, folder + ".disk") && QDir().mkpath(folder); };
    ASSERT_TRUE(unmount());
    EXPECT_THROW(RunOnline(GetCurrentDatabase(), active), EArchiveException) << "never seen before";
    ASSERT_TRUE(QDir().rmdir(folder) && QFile::rename(folder + ".disk", folder));
    // The disk is there during this start, unlike in the check before. After it is unmounted
    // again, the empty folder must still be refused.
    TImageStore().Initialize(); // a start of the program
    ASSERT_TRUE(unmount());
    EXPECT_THROW(RunOnline(GetCurrentDatabase(), active), EArchiveException);
    // The file of study 2 is on the disk that is away. The study disappears from the database, but
    // a row in "deletion" has to remember the file until it can be reached.
    m_store.DeleteStudy({.studyInstanceUID = "2"}, true);
    EXPECT_EQ(Count("deletion"), 1) << "the file waits for the archive";
    EXPECT_TRUE(QFile::exists(image));
    EXPECT_TRUE(QDir(folder).isEmpty());
}

// Another workstation on this database has none, or one of its own.
TEST_F(Archive, KeepsNothingThatIsDeletedWhereNobodyKnowsIt)
{
    const TOnlineArchive archive = UseArchive(m_folder.path());
    const TOnlineArchive other{"Other", m_folder.filePath("other/")};
    ASSERT_TRUE(QDir().mkpath(other.path));
    // Makes the second archive a valid one without a run, so that it is present and known, yet
    // holds nothing of this database.
    MarkArchive(other, true);
    const auto hasImages = [&] {
        // Images begin with I, so the files that the archive keeps for itself don't count.
        return QDirIterator(archive.path, {"I*"}, QDir::Files, QDirIterator::Subdirectories).hasNext();
    };
    // Once the workstation knows no archive, once a different one. Each turn ends with the study
    // and its file gone, which is why the next one can store study "1" again.
    for (const auto& known : {std::vector<TOnlineArchive>(), std::vector{other}}) {
        OnlineArchiveConfig().Archives = std::vector{archive};
        StoreOld("1", 1);
        EXPECT_EQ(RunOnline(GetCurrentDatabase(), archive).moved, 1);
        // Changed after the run: from here the test acts as the other workstation, which can't
        // tell where the file is.
        OnlineArchiveConfig().Archives = known;
        m_store.DeleteStudy({.studyInstanceUID = "1"}, true);
        EXPECT_EQ(Count("deletion"), 1);
        EXPECT_TRUE(hasImages());
        // The row that waits belongs to an archive unknown here. It must not keep this workstation
        // from starting its own.
        EXPECT_FALSE(DoArchivedFilesWait(GetCurrentDatabase())) << "here, a new archive can begin";

        OnlineArchiveConfig().Archives = std::vector{archive};
        // Back on the workstation that knows the archive: it removes the file, and then the row
        // has done its duty.
        RemoveDeletedFiles(GetCurrentDatabase());
        EXPECT_EQ(Count("deletion"), 0);
        EXPECT_FALSE(hasImages());
    }
}

// An older version has archived the only study, and the disk is away when this one first starts.
TEST_F(Archive, MissesADiskThatItHasNeverSeen)
{
    const TOnlineArchive made{"Large", m_folder.filePath("made/")};
    const TOnlineArchive archive{"Large", m_folder.filePath("large/")};
    OnlineArchiveConfig().Archives = std::vector{made};
    StoreOld("1", 1);
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), made).moved, 1);
    const QString disk = made.path.chopped(1);
    const QString folder = archive.path.chopped(1);
    // The folder "made/" now plays the disk that isn't mounted, and the empty folder its mount
    // point. Without the mark, nothing but the database can tell that something is missing.
    ASSERT_TRUE(QFile::remove(made.path + "PictureFolder.txt") && QDir().mkpath(folder));
    OnlineArchiveConfig().Archives = std::vector{archive};
    TImageStore().Initialize();

    // With the only archived study gone, no image points to the archive any more. The row in
    // "deletion" is the last trace of it, and the run below has to refuse because of that.
    m_store.DeleteStudy({.studyInstanceUID = "1"}, true);
    EXPECT_EQ(Count("deletion"), 1) << "the file waits for the archive";
    const QString image = StoreOld("2", 1);
    EXPECT_THROW(RunOnline(GetCurrentDatabase(), archive), EArchiveException);
    EXPECT_TRUE(QFile::exists(image));
    EXPECT_TRUE(QDir(folder).isEmpty());

    ASSERT_TRUE(QDir().rmdir(folder) && QFile::rename(disk, folder));
    // With the disk back, the same run archives study 2 and also removes the file that was
    // waiting. Hence the empty table and the single file below.
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), archive).moved, 1);
    EXPECT_EQ(Count("deletion"), 0);
    int files = 0;
    // The body only steps on; the files are counted in the head of the loop.
    for (QDirIterator left(folder, {"I*"}, QDir::Files, QDirIterator::Subdirectories); left.hasNext();
         ++files)
        left.next();
    EXPECT_EQ(files, 1) << "that of the deleted study is gone";
    ExpectAllThere(1);
}

TEST_F(Archive, ANewOneFollowsALostOne)
{
    const TOnlineArchive lost{"Lost", m_folder.filePath("lost/")};
    const TOnlineArchive next{"Next", m_folder.filePath("next/")};
    const TOnlineArchive third{"Third", m_folder.filePath("third/")};
    OnlineArchiveConfig().Archives = std::vector{lost};
    m_store.Initialize();
    StoreOld("1", 1);
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), lost).moved, 1);
    // The lost archive stays configured, but its folder is gone with all images. The folder of the
    // next one is made in advance, that of the third is not.
    ASSERT_TRUE(QDir(lost.path).removeRecursively() && QDir().mkpath(next.path));
    OnlineArchiveConfig().Archives = std::vector{lost, next, third};
    StoreOld("2", 1);
    // The images of the lost archive can't be found, and still a new archive may begin. Otherwise
    // one broken disk would end the archiving for good.
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), third).moved, 1) << "its folder wasn't there yet";

    // The disk is away in its first night.
    const QString folder = next.path.chopped(1);
    ASSERT_TRUE(QFile::rename(folder, folder + ".disk") && QDir().mkpath(folder));
    StoreOld("3", 1);
    // The folder was empty when it was made, too, so being empty can't be the reason to refuse.
    // The program has to know from before that a disk belongs here.
    EXPECT_THROW(RunOnline(GetCurrentDatabase(), next), EArchiveException);
    ASSERT_TRUE(QDir().rmdir(folder) && QFile::rename(folder + ".disk", folder));
    EXPECT_EQ(RunOnline(GetCurrentDatabase(), next).moved, 1);
}

TEST_F(Archive, LeavesStudiesThatWaitToBeSent)
{
    // Places a send job at the worst moment: the disc is written and checked, but the files in the
    // picture folder aren't deleted yet. A run that looked for send jobs just at its beginning
    // would delete an image that is still to be sent.
    class SendWhenWritten : public Silence
    {
    public:
        explicit SendWhenWritten(std::function<void()> send)
            : m_send(std::move(send))
        {
        }
        // Replaces the method of Silence, so the status isn't kept here.
        void ShowStatus(const QString& text) override
        {
            if (text == Text(text::TheMediumWasChecked))
                m_send();
        }

    private:
        const std::function<void()> m_send;
    };
    const auto send = [this](const TImageKeys& images) {
        m_store.AddSendJob(
            {.images = images, .priority = "MED", .aeTitle = "PACS", .host = "pacs", .port = 104});
    };
    const QString queued = StoreOld("1", 1);
    const QString gone = StoreOld("2", 1);
    const QString late = StoreOld("3", 1);
    // Names a single image, while the job for study 3 names the whole study. Both kinds must
    // protect the files.
    send({.sopInstanceUID = "1.1.1"});
    SendWhenWritten progress([&] { send({.studyInstanceUID = "3"}); });
    RunDiscArchive(DiscTask(m_folder.path()), progress, {});
    EXPECT_TRUE(QFile::exists(queued));
    EXPECT_FALSE(QFile::exists(gone));
    EXPECT_TRUE(QFile::exists(late));
    // Studies 1 and 3. The late one is on the disc already, but its row isn't tied to the job, so
    // a later run takes it again.
    EXPECT_EQ(Value("SELECT COUNT(*) FROM dicinstance WHERE archivejobid IS NULL").toInt(), 2);
    // Both still wait to be sent, so nothing is left to archive.
    EXPECT_THROW(RunDiscArchive(DiscTask(m_folder.path()), progress, {}), EArchiveEmpty);
}

TEST_F(Archive, BringsStudiesToADiscAndFindsThemThere)
{
    const QString image = StoreOld("1.2", 1);
    StoreOld("1.2", 2);
    const QString lost = StoreOld("1.3", 1);
    // The row stays without a file. Such an image must neither stop the run nor be listed as
    // archived.
    ASSERT_TRUE(QFile::remove(lost));
    // The images must be taken although they don't have the status of newly stored ones.
    TSqlQuery(GetConnection(), "UPDATE dicinstance SET archivestatus = 30").Exec(); // by an older program
    const QByteArray foreign = "a disc of another workstation";
    // Takes the name that the coming disc would get. The run must not write over it.
    WriteFile(DataPath("Discs/" + GetNextMediumLabel(GetCurrentDatabase()) + ".iso"), foreign);

    Silence progress;
    RunDiscArchive(DiscTask(m_folder.path()), progress, {});
    EXPECT_FALSE(QFile::exists(image));
    // Looked for by its size, since it doesn't matter under which name it survives.
    EXPECT_TRUE(std::ranges::any_of(QDir(DataPath("Discs")).entryInfoList(QDir::Files),
        [&](const QFileInfo& disc) { return disc.size() == foreign.size(); }));
    // The folder in which the disc was prepared is removed after success.
    EXPECT_FALSE(QFile::exists(m_folder.filePath("Archive/" + progress.label)));
    const std::vector<FoundImage> images = FindImages(TSqlFilter());
    // The lines below use fixed positions, so a wrong number has to end the test here.
    ASSERT_EQ(images.size(), 3U);
    EXPECT_EQ(images[0].mediaLabel, progress.label);
    EXPECT_EQ(images[2].mediaLabel, "") << "the file was lost before: no disc has it";

    const QString disc = Extract(progress.label);
    QFile content(disc + "Content.txt");
    ASSERT_TRUE(content.open(QFile::ReadOnly));
    EXPECT_TRUE(content.readAll().contains("Patient: Doe, Jane, 7"));
    QProcess reader;
    reader.start("isql-fb", {"-q", "-user", "SYSDBA", disc + "Archive.gdb"});
    // Counts, then tries to delete. The count shows that the database on the disc lists the two
    // images that are really on it, without the lost one; the refused deletion shows that it can
    // be used from a medium that can't be written.
    reader.write("SET HEADING OFF; SELECT 'images', COUNT(*) FROM dicinstance; DELETE FROM dicinstance;");
    reader.closeWriteChannel();
    ASSERT_TRUE(reader.waitForFinished());
    EXPECT_EQ(reader.readAllStandardOutput().simplified(), "images 2");
    EXPECT_TRUE(reader.readAllStandardError().contains("read-only"));

    // From here the extracted folder is searched like a drive with the disc in it.
    GetPaths().SearchPaths = std::vector{TSearchPath(disc, false, Qt::blue, "Drive")};
    const auto found = GetPaths().FindFullPath(images[0].file, false);
    ASSERT_TRUE(found->HasMediaInfo()) << "measurements are kept in the picture folder";
    EXPECT_EQ(found->GetMediaInfo()->GetMediaLabel(), progress.label);
    // The row without a file would make the next check fail. After this, two rows are left, and
    // both are on the disc.
    m_store.DeleteInstance({.sopInstanceUID = "1.3.1.1"}, true);
    ExpectAllThere(2);
    // Files that went to a disc aren't destroyed at once, but put into the trash of the user, and
    // the last status tells him so.
    EXPECT_TRUE(QFileInfo::exists(m_folder.filePath("user/Trash/files/I0000001.001")));
    EXPECT_TRUE(progress.status.contains(Text(text::ArchivedImagesInTrash)));
}

TEST_F(Archive, LeavesOutFilesThatHoldAnotherImage)
{
    StoreOld("1.2", 1);
    const QString mistaken = StoreOld("1.2", 2);
    // The order matters: the file is removed first, because QFile::copy() doesn't overwrite.
    // Afterwards it is readable, but holds the image of study 1.3.
    ASSERT_TRUE(QFile::remove(mistaken) && QFile::copy(StoreOld("1.3", 1), mistaken));
    Silence progress;
    RunDiscArchive(DiscTask(m_folder.path()), progress, {});
    EXPECT_TRUE(QFile::exists(mistaken));
    // Only the row whose file is wrong. The right image beside it and study 1.3 have gone to the
    // disc.
    EXPECT_EQ(Value("SELECT COUNT(*) FROM dicinstance WHERE archivejobid IS NULL").toInt(), 1);
}

TEST_F(Archive, NamesOfDatabasesGiveLabelsThatADiscCanHold)
{
    // Chosen so that simple ways to shorten a name fail. The first two differ only after 21
    // characters, the third has letters outside ASCII, and the last two consist of nothing else,
    // so dropping those letters would leave both empty.
    const std::vector<TDatabaseItem> databases{
        {"Veterinary hospital, small animals", m_file, m_folder.filePath("Small")},
        {"Veterinary hospital, farm animals", m_file, m_folder.filePath("Farm")},
        {QStringLiteral("Zv\u011b\u0159inec"), m_file, m_folder.filePath("Zoo")},
        {QStringLiteral("\u041b\u0435\u0432"), m_file, m_folder.filePath("Lion")},
        {QStringLiteral("\u0420\u044b\u0441"), m_file, m_folder.filePath("Lynx")}};
    MultiDatabaseConfig().Databases = databases;
    // The locale belongs to the whole process and would change dates and numbers in later tests.
    const auto restore = qScopeGuard([usual = QLocale()] { QLocale::setDefault(usual); });
    QLocale::setDefault(QLocale("ar_EG")); // its dates have other digits
    QSet<QString> labels;
    for (const TDatabaseItem& item : databases) {
        const QString label = GetNextMediumLabel({m_file, PicturesOf(item), SmallPicsOf(item)});
        // The volume name of an ISO 9660 disc has room for 32 characters.
        EXPECT_LE(label.toUtf8().size(), 32);
        // In UTF-8 just ASCII characters take one byte each, so equal sizes mean that there are no
        // others.
        EXPECT_EQ(label.toUtf8().size(), label.size()) << "the system would show another one";
        labels << label;
    }
    // A set keeps equal labels once, so it is smaller than the list if two databases share one.
    EXPECT_EQ(labels.size(), databases.size());
}

TEST_F(Archive, TakesUpAnImageThatCameBack)
{
    const QString source = m_folder.filePath("whole.dcm");
    TDicomObject whole;
    whole.LoadFromFile(PydicomFile("CT_small.dcm"));
    whole.SaveToFile(source);
    const auto store = m_store.OpenStore(m_file);
    store->Store(source);
    const QString image = store->GetResult().storagePath;
    Silence progress;
    RunDiscArchive(DiscTask(m_folder.path()), progress, {});
    ASSERT_FALSE(QFile::exists(image));

    // Imported again from the disc, in a drive that is searched.
    const QString disc = Extract(progress.label);
    GetPaths().SearchPaths = std::vector{TSearchPath(disc, false, Qt::blue, "Drive")};
    const QString onDisc = disc + ImageSubFolder(QFileInfo(image).fileName()) + QFileInfo(image).fileName();
    // A folder now has the name of the file, and since it isn't empty, it can't simply be removed.
    // So storing fails at the point where the file should be put in place.
    ASSERT_TRUE(QDir().mkpath(image + "/in the way"));
    EXPECT_THROW(store->Store(onDisc), Exception);
    // The row may be changed only after the file has arrived. Otherwise the image would be
    // expected in the picture folder and no longer be looked for on the disc.
    EXPECT_EQ(FindImages(TSqlFilter()).at(0).mediaLabel, progress.label) << "it is still only there";
    ASSERT_TRUE(QDir(image).removeRecursively());
    TDBPatient patient; // is corrected meanwhile, but not on the disc
    patient.LoadByNameAndID("*", "1CT1");
    TDBPatient corrected = patient;
    corrected.patientName = "Roe^Rita";
    TCorrection().ChangePatient(patient, corrected);
    store->Store(onDisc);
    // It returns to its former name, so whatever else belongs to that number fits again.
    EXPECT_EQ(store->GetResult().storagePath, image);
    // The file on the disc has the old name; the corrected one in the database wins.
    EXPECT_EQ(store->GetResult().patient->name, "Roe^Rita");
    // The image is in the picture folder again, so from now on it is an ordinary duplicate. It was
    // accepted before because it was only on the disc.
    EXPECT_THROW(store->Store(source), EDBStoreSOPInstanceAlreadyExists);
    GetPaths().SearchPaths = std::vector<TSearchPath>();

    // From a copy of the disc that isn't searched: no file tells who he was.
    ASSERT_TRUE(QFile::remove(image));
    // Puts the row back into the state of an image that is only on the last disc.
    TSqlQuery(GetConnection(),
        "UPDATE dicinstance SET archivestatus = 80, archivejobid = (SELECT MAX(id) FROM archivejob)")
        .Exec();
    // First back to the name that the disc has, then to a new one. The image must follow the last
    // correction although its own name was valid again in between.
    for (const char* name : {"CompressedSamples^CT1", "Roe^Anna"}) {
        patient.LoadByNameAndID("*", "1CT1");
        corrected = patient;
        corrected.patientName = name;
        TCorrection().ChangePatient(patient, corrected);
    }
    store->Store(onDisc);
    EXPECT_EQ(store->GetResult().storagePath, image);
    EXPECT_EQ(store->GetResult().patient->name, "Roe^Anna");

    EXPECT_EQ(RunOnline(GetCurrentDatabase(), UseArchive(m_folder.path())).moved, 1);
    // It is in the online archive now, so nobody may be asked to insert the disc any more.
    EXPECT_EQ(FindImages(TSqlFilter()).at(0).mediaLabel, "");
    ExpectAllThere(1);
}

// The studies were filed under somebody else when they went to the disc.
TEST_F(Archive, NobodyIsShownOrHandedOutUnderTheNameOnADisc)
{
    const auto database = std::make_shared<TImageStore>();
    const ScopedService<IDataBase> service(database);
    const TDatabaseItem other{"Other", m_folder.filePath("Other/Other.gdb"), m_folder.filePath("Other")};
    CreateImageDatabase(other.databaseFilepath);
    const auto nameIn = [](const QString& file) {
        TDicomObject image;
        image.LoadFromFile(file);
        return image.Data().GetString(tag::PatientName).toStdString();
    };
    // The caller asks with the ID and name after the correction, which the file on the disc
    // doesn't have.
    const auto keysOf = [](const QString& study) {
        return TImageKeys{.patient = {{"8", "Roe^Berta"}}, .studyInstanceUID = study};
    };
    // What a viewer does: ask for a study and take the path that is reported for its image.
    const auto open = [&](const QString& study) {
        TDataset identifiers;
        identifiers.SetString(tag::StudyInstanceUID, study);
        QString file;
        const auto retrieval = database->CreateRetrieval();
        retrieval->SetOnRecord([&](const TImageRecord&, const std::shared_ptr<IFullPath>& path) {
            file = path->GetFullImagePath();
        });
        retrieval->Execute(identifiers);
        return file;
    };
    const auto handOut = [&](const QString& study) {
        QString file;
        database->ForEachImage(
            keysOf(study), [&](const QString& name, const auto&, const auto&, const auto&) { file = name; });
        return file;
    };
    const auto copy = [&](const QString& study) {
        const CopiedImages result = CopyImagesTo(other, keysOf(study), [](int, int) {}, {});
        // The first image that the other database gets has this path, so the test can look at the
        // copy. An empty text stands for a failure.
        return result.failures.isEmpty() ? other.imageDirectory + "/PIC/0/1/I0000001.001" : QString();
    };
    // Three ways by which a file leaves the database, each with a study of its own. An image that
    // one way has brought back to the picture folder can't help the next.
    const std::pair<const char*, std::function<QString(const QString&)>> ways[] = {
        {"1.2", open}, {"1.3", handOut}, {"1.4", copy}};

    for (const auto& [study, way] : ways)
        Store({.study = study,
            .series = QString(study) + ".1",
            .instance = study,
            .others = {{tag::StudyDate, "20100203"}},
            .hasPixels = true});
    // Neither ID nor a family name: these animals can be told apart by their date of birth alone.
    const auto storeRex = [&](const char* study, const char* birthDate, const QString& date) {
        Store({.patientName = "Rex",
            .patientID = "",
            .study = study,
            .series = QString(study) + ".1",
            .instance = study,
            .others = {{tag::PatientBirthDate, birthDate}, {tag::StudyDate, date}},
            .hasPixels = true});
    };
    storeRex("1.6", "20150101", "20100203");
    storeRex("1.7", "", "20100203");
    Silence progress;
    RunDiscArchive(DiscTask(m_folder.path()), progress, {});
    const QString disc = Extract(progress.label);
    GetPaths().SearchPaths = std::vector{TSearchPath(disc, false, Qt::blue, "Drive")};
    Store({.patientName = "Roe^Berta", .patientID = "8", .study = "5", .series = "5.1", .instance = "5.1.1"});
    TDBPatient berta;
    berta.LoadByNameAndID("*", "8");
    // Only the database changes. The disc goes on naming the former patient, and from here each
    // way has to notice the difference.
    for (const auto& [uid, way] : ways) {
        TDBStudy study;
        study.LoadByStudyInstanceUID(uid);
        TCorrection().MoveStudy(study, berta);
    }
    // Of animals without an ID, only the date of birth tells which one it is.
    storeRex("6", "20200202", DateToDicomDate(QDate::currentDate()));
    TDBStudy ofOtherRex;
    ofOtherRex.LoadByStudyInstanceUID("6");
    TDBPatient otherRex;
    otherRex.LoadByID(ofOtherRex.patientDBID);
    TDBStudy ofRex;
    ofRex.LoadByStudyInstanceUID("1.6");
    // Two animals, as their dates of birth differ. If they were taken for one, moving the study
    // would change nothing.
    ASSERT_NE(ofRex.patientDBID, otherRex.id);
    TCorrection().MoveStudy(ofRex, otherRex);

    // As long as the disk of the images isn't there, they can't be stored.
    const QString pictures = m_application->GetPicDir().chopped(1);
    // Without this folder no file with the right name can be made from the one on the disc.
    ASSERT_TRUE(QFile::rename(pictures, pictures + ".disk"));
    // The viewer may still show the file of the disc, but the user gets a message about it. The
    // other two ways give nothing away, since no one would see a warning there.
    EXPECT_TRUE(open("1.2").startsWith(disc));
    QCoreApplication::processEvents();
    EXPECT_EQ(m_answers.Texts().size(), 1);
    EXPECT_FALSE(QFile::exists(handOut("1.3")));
    EXPECT_EQ(copy("1.4"), "");
    ASSERT_TRUE(QFile::rename(pictures + ".disk", pictures));

    // The folder is back, so the images can be taken from the disc and given the name that is
    // valid now.
    for (const auto& [study, way] : ways)
        EXPECT_EQ(nameIn(way(study)), "Roe^Berta") << study;
    TDicomObject rex;
    rex.LoadFromFile(open("1.6"));
    EXPECT_EQ(rex.Data().GetString(tag::PatientBirthDate), "20200202");
    // This animal has no date of birth in the file or the database, so there is no contradiction,
    // and the image needn't be brought back.
    EXPECT_TRUE(open("1.7").startsWith(disc)) << "no date speaks against nothing";
    QCoreApplication::processEvents();
    // Still the one message from above: nothing was shown under a wrong name since.
    EXPECT_EQ(m_answers.Texts().size(), 1);
    // Five studies from the disc, that of Berta, and that of the other Rex.
    ExpectAllThere(7);
}

// Images lay in the picture folder itself once, and their companions beside them.
TEST_F(Archive, KeepsMeasurementsOfAnOlderLayout)
{
    const QString pictures = m_application->GetPicDir();
    const TOnlineArchive archive = UseArchive(m_folder.path());
    for (const int number : {1, 2}) {
        const QString name = QStringLiteral("0000001.00%1").arg(number);
        // Brings the file up from 0/1 into the picture folder, where the older layout had it.
        ASSERT_TRUE(QFile::rename(StoreOld("1.2", number), pictures + 'I' + name));
        WriteFile(pictures + 'M' + name, "measured");
        // The first image goes to the online archive, the second to a disc, because both have to
        // take care of the companion.
        if (number == 1) {
            EXPECT_EQ(RunOnline(GetCurrentDatabase(), archive).moved, 1);
        } else {
            Silence progress;
            RunDiscArchive(DiscTask(m_folder.path()), progress, {});
        }
        EXPECT_FALSE(QFile::exists(pictures + 'I' + name));
        EXPECT_FALSE(QFile::exists(pictures + 'M' + name));
        EXPECT_TRUE(QFile::exists(pictures + "0/1/M" + name)) << "where they are looked for";
    }
}

TEST_F(Archive, GoesOnWithoutABadFile)
{
    const QString unreadable = StoreOld("1", 1);
    ASSERT_TRUE(QFile::remove(unreadable));
    // The link exists and has a target, but opening it for reading fails.
    ASSERT_TRUE(QFile::link("/proc/sys/net/ipv4/route/flush", unreadable)); // even root can only write it
    const QString fixed = StoreOld("2", 1);
    const QString good = StoreOld("3", 1);
    // Sets the flag that forbids deletion even to root. It needs the rights and a file system that
    // supports it; elsewhere the test is skipped.
    if (QProcess::execute("chattr", {"+i", fixed}) != 0)
        GTEST_SKIP() << "needs a file that can't be deleted";
    // Without this the folder of the test couldn't be removed. It is declared after the flag is
    // set and also works when an assertion ends the test early.
    const auto atEnd = qScopeGuard([&] { QProcess::execute("chattr", {"-i", fixed}); });

    const DiscArchiveTask task = DiscTask(m_folder.path());
    Silence progress;
    EXPECT_THROW(RunDiscArchive(task, progress, {}), EArchiveRemoveFailed);
    // The error is reported at the end of the work: a file that can't be deleted doesn't keep the
    // others from being dealt with.
    EXPECT_FALSE(QFile::exists(good));
    EXPECT_THROW(RunDiscArchive(task, progress, {}), EArchiveRemoveFailed) << "tried once more";

    const QString first = progress.label;
    const QString next = StoreOld("4", 1);
    // No exception any more: the file that can't be deleted must not block new studies for good,
    // and they get a disc of their own.
    RunDiscArchive(task, progress, {});
    EXPECT_NE(progress.label, first);
    EXPECT_FALSE(QFile::exists(next));
    EXPECT_TRUE(QFile::exists(fixed));
}

TEST_F(Archive, KeepsTheOriginalsOfADiscThatCantBeReadBack)
{
    const QString image = StoreOld("1.2", 1);
    // The writer spoils one byte of the patient's name.
    const QString writer = DataPath("Burning/Archive/Mediawriter");
    ASSERT_TRUE(QFile::rename(writer, writer + ".real"));
    // Runs the real writer first. If the first argument begins with "PATH=", it looks up the byte
    // position of the first "Doe^Jane" in the disc and puts an X there, which gives "Xoe^Jane".
    // With notrunc the rest of the file stays, so its size tells nothing and just reading back the
    // content can find the damage.
    WriteFile(writer,
        "#!/bin/sh\nsh \"$0.real\" \"$@\" || exit 1\n"
        "case $1 in PATH=*)\n"
        "    for disc in \"$(dirname \"$0\")\"/../../Discs/*.iso; do\n"
        "        place=$(grep -abo 'Doe^Jane' \"$disc\" | head -n 1 | cut -d: -f1)\n"
        "        printf X | dd of=\"$disc\" bs=1 seek=\"$place\" conv=notrunc 2> /dev/null\n"
        "    done;;\nesac\n");

    Silence progress;
    EXPECT_THROW(RunDiscArchive(DiscTask(m_folder.path()), progress, {}), EArchiveVerifyFailed);
    EXPECT_TRUE(QFile::exists(image));
    // As long as the disc isn't proved to be good, no row may point to it.
    EXPECT_EQ(Value("SELECT COUNT(*) FROM dicinstance WHERE archivejobid IS NOT NULL").toInt(), 0);
    // The script has to go first, since QFile::rename() doesn't replace a file.
    QFile::remove(writer);
    ASSERT_TRUE(QFile::rename(writer + ".real", writer));

    const QString spoiled = progress.label;
    RunDiscArchive(DiscTask(m_folder.path()), progress, {});
    EXPECT_NE(progress.label, spoiled) << "no label is given twice";
    EXPECT_FALSE(QFile::exists(image));
}

TEST_F(Archive, SpreadsALargeStudyOverDiscs)
{
    // 12 << 20 is 12,582,912 characters, so the four come to 50,331,648 before anything else is on
    // the disc.
    const QString text(12 << 20, 'x'); // four of them are more than a disc holds
    for (int i = 1; i <= 4; ++i)
        Store({.instance = QStringLiteral("1.2.%1").arg(i),
            .others = {{tag::StudyDate, "20100203"}, {tag::TextValue, text}}});
    DiscArchiveTask task = DiscTask(m_folder.path());
    task.mediaSizeInMB = 50;
    // A text of equal letters would shrink to almost nothing, and all four would fit on one disc.
    task.useCompression = false;

    QSet<QString> labels;
    Silence progress;
    for (int disc = 0; disc < 2; ++disc) {
        RunDiscArchive(task, progress, {});
        labels << progress.label;
    }
    // Two discs were enough, and no image was left behind between them.
    EXPECT_THROW(RunDiscArchive(task, progress, {}), EArchiveEmpty);
    // Each image is looked for on the disc that its own row names, not on just any of them.
    for (const FoundImage& image : FindImages(TSqlFilter()))
        EXPECT_TRUE(
            QFile::exists(Extract(image.mediaLabel) + ImageSubFolder(image.file.name) + image.file.name));
    EXPECT_EQ(labels.size(), 2);
}

// Arguments: the folder of the workstation, and the kind of archive.
TEST(OtherProgram, DISABLED_Archives)
{
    const QStringList arguments = ProgramArguments();
    const ScopedService<IApplication> service(std::make_shared<TestApplication>(arguments[0]));
    const TOnlineArchive archive = UseArchive(arguments[0]);
    // std::endl also flushes, so the text reaches the waiting process before the work starts.
    std::cout << "begins" << std::endl;
    Silence progress;
    try {
        // Any other exception lets this test fail, and the exit code then tells the process that
        // started it.
        if (arguments[1] == "disc")
            RunDiscArchive(DiscTask(arguments[0]), progress, {});
        else
            RunOnline(GetCurrentDatabase(), archive);
    } catch (const EArchiveEmpty&) { // killed when all was done
    }
}

// Starts the same archive again and again and kills it after a growing time, until one run gets to
// its end. It covers steps that no test above has set up by hand.
TEST_F(Archive, GoesOnAfterItWasKilled)
{
    constexpr int kImages = 30;
    for (const QString& kind : {QString("online"), QString("disc")}) {
        for (int i = 0; i < kImages; ++i)
            StoreOld(QStringLiteral("%1.%2").arg(kind == "disc" ? 2 : 1).arg(i % 5 + 1), i);
        // A fixed seed gives the same sequence of numbers each time the test runs.
        std::minstd_rand random(7);
        int kills = 0;
        for (bool isDone = false; !isDone;) {
            OtherProgram other("Archives", QStringList{m_folder.path(), kind});
            // Counts the time from the start of the work, not of the process. It also ends if the
            // process has gone or says nothing for a minute.
            while (other.process.waitForReadyRead(60000) && !other.process.readAll().contains("begins")) { }
            // Longer from time to time, so that each step is met and the end is reached.
            const int least = static_cast<int>(4 * std::pow(1.4, kills));
            isDone = other.process.waitForFinished(least + static_cast<int>(random() % least));
            if (!isDone) {
                ++kills;
                other.process.kill();
                other.process.waitForFinished();
                ASSERT_EQ(other.process.state(), QProcess::NotRunning);
            } else {
                EXPECT_EQ(other.process.exitCode(), 0) << other.process.readAll().constData();
            }
            // Checked after each kill, not just at the end: at no moment may an image be without
            // its file. For discs, this has to wait until they are extracted below.
            if (kind == "online") {
                UseArchive(m_folder.path());
                ExpectAllThere(kImages);
            }
        }
        // If the first run had finished, nothing would have been tested.
        EXPECT_GT(kills, 0);
        std::cout << kind.toStdString() << ": killed " << kills << " times" << std::endl;
    }

    std::vector<TSearchPath> discs;
    for (const QFileInfo& disc : QDir(DataPath("Discs")).entryInfoList({"*.iso"}))
        discs.emplace_back(Extract(disc.completeBaseName()), false, Qt::blue, disc.completeBaseName());
    GetPaths().SearchPaths = discs;
    // Neither kind may leave an image in a state between stored and archived.
    EXPECT_EQ(Value("SELECT COUNT(*) FROM dicinstance WHERE archivestatus < 80").toInt(), 0);
    EXPECT_EQ(Value("SELECT COUNT(*) FROM dicinstance WHERE archived = 'T'").toInt(), kImages);
    // COUNT(DISTINCT) leaves out NULL, so 0 means that each job has a label and no two share one,
    // not even after a kill.
    EXPECT_EQ(Value("SELECT COUNT(*) - COUNT(DISTINCT medialabel) FROM archivejob").toInt(), 0);
    // All 60: the online ones from the archive, the others from the discs that are searched now.
    ExpectAllThere(2 * kImages);
}
