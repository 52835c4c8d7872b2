/*
 * Drives a whole scan through the fixture: a test puts images or a script into a temporary folder,
 * changes ScanConfig, scans, and looks at the files that came, the messages shown and what is left
 * on disk. The cases cover what is read from an image, backups and their reuse, images left by
 * others, and scans that fail half way. Many tests scan several times in a row, and the later
 * scans depend on what the earlier ones left in the folders.
 */
#include "ScannerFixture.h"
#include "acquisition/run/ScanBackup.h"
#include "data/items/UnsavedScans.h"
#include "support/TestTiff.h"

#include <QLockFile>

namespace {

// A line for each image
QStringList Describe(const QStringList& files)
{
    // Reads the finished files with pydicom, so that the result is judged by another DICOM reader
    // than the program's own. A file without PixelSpacing prints None.
    const char program[] =
        "import pydicom, sys\n"
        "for f in sys.argv[1:]:\n"
        "  d = pydicom.dcmread(f)\n"
        "  print(d.pixel_array.tolist(), d.get('PixelSpacing'), d.PhotometricInterpretation)";
    return QString::fromUtf8(RunPython(program, files).trimmed()).split('\n');
}

TEST_F(Scanner, TurnsImagesAsTheyAreSetUp)
{
    // Modes 0 to 3 turn the image clockwise by 0, 90, 180 and 270 degrees; 4 to 7 swap top and
    // bottom first and then turn in the same way. PixelSpacing names the distance of rows before
    // that of columns, so it changes from [0.2, 0.1] to [0.1, 0.2] with each quarter turn.
    const char* const kTurned[] = {
        "[[100, 200, 300], [400, 500, 600]] [0.2, 0.1]",
        "[[400, 100], [500, 200], [600, 300]] [0.1, 0.2]",
        "[[600, 500, 400], [300, 200, 100]] [0.2, 0.1]",
        "[[300, 600], [200, 500], [100, 400]] [0.1, 0.2]",
        "[[400, 500, 600], [100, 200, 300]] [0.2, 0.1]",
        "[[100, 400], [200, 500], [300, 600]] [0.1, 0.2]",
        "[[300, 200, 100], [600, 500, 400]] [0.2, 0.1]",
        "[[600, 300], [500, 200], [400, 100]] [0.1, 0.2]",
    };
    QStringList all;
    for (int mode = 0; mode < 8; ++mode) {
        ScanConfig().RotateImage = mode;
        Write("images/a.tif", MakeTiff({}));
        Scan();
        ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
        EXPECT_EQ(DicomErrors(files.first()), "");
        // The files are gathered so that Python has to start only once for all eight.
        all += files;
    }
    const QStringList found = Describe(all);
    for (int mode = 0; mode < 8; ++mode)
        EXPECT_EQ(found[mode], QString(kTurned[mode]) + " MONOCHROME2") << mode;
}

TEST_F(Scanner, KnowsWhatATiffSays)
{
    // With one column the two rows hold 100 and 200. A resolution without an absolute unit gives
    // only the shape of the pixels, so no spacing may be written, just as when there is no
    // resolution. The last case expects a message instead of an image.
    const struct
    {
        const char* name;
        Tiff tiff;
        QString expected; // or the reason why it doesn't come
    } kCases[] = {
        {"white is zero", {.columns = 1, .photometric = 0}, "[[100], [200]] [0.2, 0.1] MONOCHROME1"},
        {"only the shape of its pixels", {.columns = 1, .unit = 1}, "[[100], [200]] None MONOCHROME2"},
        {"no resolution", {.columns = 1, .resolution = 0}, "[[100], [200]] None MONOCHROME2"},
        {"8 bits", {.bits = 8}, "Invalid Pixel Size: 8 bit data not supported!"},
    };
    for (const auto& [name, tiff, expected] : kCases) {
        Write("images/a.tif", MakeTiff(tiff));
        Scan();
        const QString found = files.isEmpty() ? LastMessage() : Describe(files).first();
        EXPECT_TRUE(found.endsWith(expected)) << name << ": " << found.toStdString();
        EXPECT_EQ(QDir(Path("images")).count(), 2) << name; // the folder and its parent
    }
}

TEST_F(Scanner, ADamagedImageKeepsNoOtherBack)
{
    Write("images/a.tif", MakeTiff({}));
    // Without its last byte the file can't be read whole. The b.ini next to it has to go into the
    // backup together with its image.
    Write("images/b.tif", MakeTiff({}).chopped(1));
    Write("images/b.ini", "[x]");
    Write("images/c.tiff", MakeTiff({})); // of the same scan
    Scan();
    EXPECT_EQ(files.size(), 2);
    const QString place = Path("backup/ScanBackup01/");
    EXPECT_TRUE(LastMessage().contains(place + "b.tif")) << LastMessage().toStdString();
    EXPECT_EQ(QDir(place).entryList(QDir::Files),
        QStringList({"a.tif", "b.ini", "b.tif", "c.tiff", "Patient.txt"}));

    // Importing reads the same folder again: the two good images come once more, and the originals
    // stay in the backup.
    files.clear();
    scanner.ImportBackup(order, *ReadBackup(place));
    ASSERT_TRUE(WaitFor([this] { return files.size() == 2; }));
    EXPECT_TRUE(QFile::exists(place + "a.tif"));
}

// The list of backups is open while the next patient's images take the place of one.
TEST_F(Scanner, BringsNoBackupThatWasReplaced)
{
    // With room for one backup, the second scan reuses the folder that chosen points to. Its path
    // is still valid then but holds other images, so importing has to notice the change, show one
    // message and bring nothing.
    ScanConfig().MaxBackup = 1;
    // These letters are missing from Latin-1, so the name only comes back from the backup if it
    // was written in an encoding that has them.
    order.patient.patientName = QStringLiteral("Wa\u0142\u0119sa");
    Write("images/a.tif", MakeTiff({}));
    Scan();
    const ScanBackup chosen = ListBackups().front();
    EXPECT_EQ(chosen.patientName, order.patient.patientName);
    Write("images/a.tif", MakeTiff({}));
    Scan();
    files.clear();
    scanner.ImportBackup(order, chosen);
    ASSERT_TRUE(WaitFor([this] { return answers.Texts().size() == 1; }));
    EXPECT_EQ(files.size(), 0);
}

TEST_F(Scanner, KeepsABackupUntilAPatientHasItsImages)
{
    ScanConfig().MaxBackup = 2;
    // Returning false says that no patient has taken the images. Their backups must then outlast
    // MaxBackup: three are kept here although the limit is 2.
    TScanner refused([](const QStringList&, const ScanOrder&) { return false; });
    order.scanner = GetScannerSetup();
    for (const char* name : {"images/r1.tif", "images/r2.tif", "images/r3.tif"}) {
        Write(name, MakeTiff({}));
        refused.Scan(order);
        ASSERT_TRUE(WaitFor([&] { return !refused.IsBusy(); }));
    }
    const auto scanTwice = [this] {
        for (int i = 0; i < 2; ++i) {
            Write("images/a.tif", MakeTiff({}));
            Scan();
        }
    };
    // Sorted, because the order of the backup folders doesn't matter here, only which images are
    // still there.
    const auto kept = [] {
        QStringList names;
        for (const ScanBackup& backup : ListBackups())
            names += QDir(backup.folder).entryList({"*.tif"});
        names.sort();
        return names.join(' ');
    };
    // The second a.tif replaces the first, as that one has reached its patient and may go; r1 to
    // r3 stay.
    scanTwice();
    EXPECT_EQ(kept(), "a.tif r1.tif r2.tif r3.tif");
    files.clear();
    // Once r1.tif has been imported, its folder is free as well. The next two scans then take the
    // place of r1.tif and of the old a.tif, which leaves two a.tif beside r2.tif and r3.tif.
    scanner.ImportBackup(order, *ReadBackup(BackupFolder(1)));
    ASSERT_TRUE(WaitFor([this] { return files.size() == 1 && !scanner.IsBusy(); }));
    scanTwice();
    EXPECT_EQ(kept(), "a.tif a.tif r2.tif r3.tif");
    EXPECT_EQ(answers.Texts(), QStringList());
}

TEST_F(Scanner, AsksAboutImagesThatAnEarlierScanHasLeft)
{
    // The script gets the image folder as its first argument. The file "started" shows afterwards
    // whether it was run at all.
    Write("scan.sh", "touch \"$1/started\"; cp \"$1/../new.tif\" \"$1\"");
    Write("new.tif", MakeTiff({}));
    ScanConfig().SettingsOf(kGeneric).ScanExePath = Path("scan.sh");
    const struct
    {
        Answer answer;
        int images;
        bool starts;
        // The last case puts the backup below scan.sh, which is a file, so the folder can't be
        // created and old.tif can't be moved away.
        const char* backup = "backup";
    } kCases[] = {{Answer::Yes, 2, true}, {Answer::No, 1, true}, {Answer::Cancel, 0, false},
        {Answer::No, 1, true, "scan.sh/nowhere"}};
    // Yes brings the old image together with the new one, No only the new one, and Cancel doesn't
    // even start the program. The answers belong to one case each, so no case uses up those of the
    // next.
    for (const auto& [answer, images, starts, backup] : kCases) {
        ScanConfig().ImageBackupPath = Path(backup);
        QFile::remove(Path("images/started"));
        Write("images/old.tif", MakeTiff({}));
        const TMessageAnswers user({answer});
        Scan();
        EXPECT_EQ(files.size(), images) << int(answer);
        EXPECT_EQ(QFile::exists(Path("images/started")), starts);
        // The first text is the question itself. What follows may name old.tif only where there is
        // no backup folder to move it to.
        const QStringList stuck = user.Texts().mid(1);
        EXPECT_EQ(stuck.join('\n').contains("old.tif"), !QDir(Path(backup)).exists());
    }
}

// Those that share a data folder have one folder for the images of all their scanners.
TEST_F(Scanner, AsksWhileAnotherWorkstationScansIntoTheFolder)
{
    // The image is copied before "started" appears, so whoever sees the mark can rely on the image
    // being there. With exec the shell becomes the sleep, so the process that was started is the
    // one that keeps running.
    Write("scan.sh", "cp \"$1/../new.tif\" \"$1/a.tif\"; touch \"$1/started\"; exec sleep 60");
    Write("new.tif", MakeTiff({}));
    ScanConfig().SettingsOf(kGeneric).ScanExePath = Path("scan.sh");
    TScanner other([](const QStringList&, const ScanOrder&) { return true; });
    ScanOrder others = order;
    others.scanner = GetScannerSetup();
    other.Scan(others);
    ASSERT_TRUE(WaitFor([this] { return QFile::exists(Path("images/started")); }));

    // Emptied only after the other scanner has started its script. From here on the test's own
    // scanner has no program and just takes what lies in the folder.
    ScanConfig().SettingsOf(kGeneric).ScanExePath = QString();
    // Cancel leaves the other's image where it is, and Ok takes it. After other.Cancel() nobody
    // else uses the folder, so the third scan asks nothing and the count stays at 2.
    const TMessageAnswers user({Answer::Cancel, Answer::Ok});
    Scan();
    EXPECT_EQ(files.size(), 0) << "it is of the other's patient";
    Scan();
    EXPECT_EQ(files.size(), 1);
    EXPECT_EQ(user.Texts().size(), 2);
    other.Cancel();
    Write("images/a.tif", MakeTiff({}));
    Scan();
    EXPECT_EQ(files.size(), 1);
    EXPECT_EQ(user.Texts().size(), 2);
}

TEST_F(Scanner, TakesOverWhatAKilledWorkstationHasLeft)
{
    // Three folders with the same database note: one with an image and no lock, one whose lock is
    // held, and one without any image. Only the first is taken over; the last is removed.
    for (const char* folder : {"Temp/Scans-killed", "Temp/Scans-running", "Temp/Scans-empty"}) {
        QDir().mkpath(Path(folder));
        Write(QString(folder) + "/Database.txt", "other.gdb");
    }
    Write("Temp/Scans-killed/SCAN1.~dcm", "image");
    Write("Temp/Scans-running/SCAN2.~dcm", "image");
    // QLockFile refuses a second lock even within one process, so this object can stand for
    // another workstation that is still running.
    QLockFile running(Path("Temp/Scans-running/Workstation.lock"));
    ASSERT_TRUE(running.tryLock());
    const QString left = Path("Temp/Scans-killed/SCAN1.~dcm");
    EXPECT_EQ(TakeOverUnsavedScans(), QStringList(left));
    EXPECT_EQ(TakeOverUnsavedScans(), QStringList()) << "it has them now";
    EXPECT_EQ(DatabaseOfScan(left), "other.gdb");
    EXPECT_FALSE(QFile::exists(Path("Temp/Scans-empty")));
    // Gives up the claim on the folder, after which the same image can be taken over again.
    LeaveUnsavedScans();
    EXPECT_EQ(TakeOverUnsavedScans(), QStringList(left)) << "the next one";
    LeaveUnsavedScans();
}

TEST_F(Scanner, BringsAnImageOnceThatCantBeMovedAway)
{
    // Nothing can be created below /proc, not even by root, so the image has to stay in the
    // scanner's folder after it was brought.
    ScanConfig().ImageBackupPath = "/proc/nowhere";
    Write("images/a.tif", MakeTiff({}));
    Scan();
    EXPECT_EQ(files.size(), 1);
    EXPECT_TRUE(LastMessage().contains("a.tif")) << LastMessage().toStdString();
    Scan();
    EXPECT_EQ(files.size(), 0) << "it would come to the next patient";
    // The same name with other content must count as a new image, so remembering the name alone
    // wouldn't do.
    Write("images/a.tif", MakeTiff({.rows = 3}));
    Scan();
    EXPECT_EQ(files.size(), 1) << "another one of its name";
}

TEST_F(Scanner, TriesAnImageAgainOnlyForItsOwnStudy)
{
    constexpr int kTwain = 12;
    ScanConfig().ImageBackupPath = "/proc/nowhere";
    ScanConfig().ScannerType = kTwain;
    ScanConfig().SettingsOf(kTwain).ImagePath = Path("images");
    ScanConfig().SettingsOf(kTwain).ScanExePath = Path("scan.sh");
    // Raw pixels with two bytes each: 30 x 20 x 2 = 1200 bytes, with the size given by a.ini. cp
    // -p keeps their time, which lies 5 seconds back.
    Write("a.dat", QByteArray(30 * 20 * 2, 'x'));
    Write("a.ini", "Width=30\nHeight=20\n");
    Write("scan.sh", "cp -p a.* images");
    // A file named Temp keeps the folder of that name from being created, so the first scan fails
    // after the script has delivered its image.
    Write("Temp", "in the way, as a full disk is");
    Scan();
    EXPECT_EQ(files.size(), 0);
    ASSERT_TRUE(QFile::remove(Path("Temp")));
    Write("scan.sh", "true");
    // The script does nothing any more, so whatever comes now is the image left from before. It
    // must not come to study 1.2.4, comes once to its own study 1.2.3, and doesn't come again
    // after that.
    const ScanOrder own = std::exchange(order, ScanOrder());
    order.study.studyInstanceUID = "1.2.4";
    Scan();
    EXPECT_EQ(files.size(), 0);
    order = own;
    Scan();
    EXPECT_EQ(files.size(), 1) << LastMessage().toStdString();
    Scan();
    EXPECT_EQ(files.size(), 0) << "he has it";
}

// The script of a new installation, with the device that SANE (package sane-utils) brings for tests.
TEST_F(Scanner, FetchesPicturesOfTheSystemsScanners)
{
    QDir().mkpath(Path("sane"));
    // Only the test backend is listed, so real scanners connected to the machine play no part.
    Write("sane/dll.conf", "test");
    qputenv("SANE_CONFIG_DIR", Path("sane").toUtf8());
    // The script inherits the options through the environment. 254 dots per inch make 25.4 / 254 =
    // 0.1 mm, the spacing expected below.
    qputenv("KORVU_SCAN_OPTIONS", "-d test:0 --mode Gray --depth 16 --resolution 254 --test-picture Grid");
    ScanConfig().SettingsOf(kGeneric).ScanExePath = SourceFile("resources/Scanning/Scan");
    Scan();
    ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
    EXPECT_TRUE(Describe(files).first().endsWith("[0.1, 0.1] MONOCHROME2"));

    qputenv("KORVU_SCAN_OPTIONS", "-d test:9");
    Scan();
    EXPECT_EQ(files.size(), 0);
    EXPECT_TRUE(LastMessage().contains("scanimage")) << "its own words: " << LastMessage().toStdString();
}

TEST_F(Scanner, WaitsForFilesThatGrowOrGetTheirNameLast)
{
    // Written without setting the time back, so the files look fresh. a.tif has 50 bytes at first,
    // 100 after 0.5 s and all of them after 1.2 s, while new.tif gets its last name after 0.6 s.
    // Two files and no message mean that no part was read too early and that the renamed file
    // didn't come twice.
    const QByteArray tiff = MakeTiff({});
    WriteNow("images/a.tif", tiff.first(50));
    WriteNow("images/new.tif", tiff);
    QTimer::singleShot(500, [&] { WriteNow("images/a.tif", tiff.first(100)); });
    QTimer::singleShot(600, [&] { QFile::rename(Path("images/new.tif"), Path("images/b.tif")); });
    QTimer::singleShot(1200, [&] { WriteNow("images/a.tif", tiff); });
    Scan();
    EXPECT_EQ(files.size(), 2) << LastMessage().toStdString();
    EXPECT_EQ(answers.Texts(), QStringList());
}

}
