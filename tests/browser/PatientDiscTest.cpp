// Discs for patients, from the list of their images to the printed password.
#include "browser/discs/CreatePatientMediumForm.h"
#include "browser/discs/PasswordSheet.h"
#include "browser/discs/PatientCDBurnThread.h"
#include "browser/export/CollectedFiles.h"
#include "data/container/DataContainer.h"
#include "database/StoreFixture.h"
#include "database/records/DiscPasswords.h"
#include "export/ExportRun.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/services/Messages.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "print/TestPrintServer.h"
#include "print/paper/PrinterSetupDialog.h"
#include "support/TestFiles.h"

#include <QApplication>
#include <QPushButton>
#include <QRandomGenerator>

namespace {

// The discs are written by a single thread object that outlives each test, so the fixture has to
// leave it idle and its folders empty. Two databases are in play: m_own, which keeps the
// passwords, and the one of StoreFixture, which is on display.
class PatientDiscs : public StoreFixture
{
protected:
    PatientDiscs()
    {
        FillDataFolder();
        CreateImageDatabase(m_own);
        DBPreferences().DBFile = m_own;
        qputenv("CUPS_SERVER", "nowhere"); // no sheet is printed
    }
    ~PatientDiscs() override
    {
        // The jobs use the folders and the database of this fixture. They must have ended before
        // these go.
        WaitFor([] { return TPatientCDBurnThread::Instance().GetJobs().empty(); });
        TPatientCDBurnThread::Instance().Stop();
        qunsetenv("CUPS_SERVER");
        qputenv("PATH", m_path);
        DataDir("CD").removeRecursively();
        DataDir("Discs").removeRecursively();
        DataDir("PatientDiscs").removeRecursively();
    }

    static QDir DataDir(const QString& name) { return QDir(DataPath(name)); }
    // Hidden files are included, so that no remnant goes unnoticed. A folder that doesn't exist
    // gives an empty list too.
    static QStringList Entries(const QString& folder)
    {
        return QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    }
    ImageToExport MakeImage(const QString& patient)
    {
        // The file is named after the patient, so a second image for the same one overwrites the
        // first. The instance UIDs still differ: 1.2.1, 1.2.2 and so on.
        const QString file = m_folder.filePath(patient + ".dcm");
        TestImage{.patientName = patient + "^Jane",
            .instance = "1.2." + QString::number(++m_images),
            .hasPixels = true}
            .Write(file);
        return {file, "1.2." + QString::number(m_images)};
    }
    // For the patients of the images. Empty when there is none.
    static PatientDisc Make(const std::vector<ImageToExport>& images, bool isEncrypted)
    {
        TPatientMediumOptions options;
        options.copyCDFolder = true;
        for (const ImageToExport& image : images) {
            TDicomObject object;
            object.LoadFromFile(image.fileName);
            JoinPatient(options.patients, PatientOf(object.Data()));
        }
        PatientDisc disc;
        TExportRun run;
        // The run works on the local variables by reference, so they have to stay until it has
        // ended. If it fails, the disc remains as it was created, with no folder.
        run.Start(int(images.size()),
            [&] { disc = MakePatientDisc(run, images, options, isEncrypted, DiscSettings::Get()); });
        EXPECT_TRUE(WaitFor([&] { return !run.IsRunning(); }));
        return disc;
    }
    static void Write(PatientDisc disc)
    {
        // Hands the disc over to the queue and returns. What the caller still needs of it, such as
        // the label, must be copied before.
        TPatientCDBurnThread::Instance().Start(std::move(disc), DiscSettings::Get());
    }
    static void WaitForDiscs()
    {
        EXPECT_TRUE(WaitFor([] { return TPatientCDBurnThread::Instance().GetJobs().empty(); }));
    }
    // What the disc holds, in a folder.
    QString Extract(const QString& label) const
    {
        const QString folder = m_folder.filePath("extracted/" + label);
        // Unpacks the whole ISO image, so a test sees what a reader of the disc would see.
        QProcess::execute("xorriso",
            {"-osirrox", "on", "-indev", DataPath("Discs/" + label + ".iso"), "-extract", "/", folder});
        return folder + '/';
    }
    // The passwords that the list shows.
    QStringList GetListed() const
    {
        // Rows marked as deleted don't count, as they are withdrawn passwords.
        TSqlQuery query(GetConnection(m_own), "SELECT passwordtext FROM patcdpassword WHERE isdeleted = 0");
        query.Exec();
        QStringList passwords;
        while (query.Next())
            passwords << query.GetText(0);
        return passwords;
    }
    // A program in place of one that the workstation starts.
    void Replace(const QString& path, const QByteArray& script) const
    {
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        // Overwrites a file that is there, so a real program has to be moved away first. Some
        // tests also use this to make plain files, for which the first line doesn't matter.
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("#!/bin/sh\n" + script) > 0);
        file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }

    const QString m_own = m_folder.filePath("own.gdb"); // while another database is on display
    const QByteArray m_path = qgetenv("PATH");
    const ScopedService<IDataContainer2> m_container{std::make_shared<TDataContainer2>()};
    // Declared for the whole fixture, so its texts add up over a test. Tests that need another
    // answer create their own.
    TMessageAnswers m_answers{Answer::No};
    int m_images = 0;
};

}

TEST_F(PatientDiscs, EncryptedOnesOpenWithTheirListedPassword)
{
    const ImageToExport image = MakeImage("Doe");
    TDicomObject noise; // like a compressed picture
    noise.LoadFromFile(image.fileName);
    // 4 MiB of random numbers, which hardly shrink. An archiver might store such data as it is,
    // and the check further down would find that. The fixed seed gives the same bytes in each run.
    QByteArray bytes(4 << 20, Qt::Uninitialized);
    QRandomGenerator(1).fillRange(reinterpret_cast<quint32*>(bytes.data()), bytes.size() / 4);
    noise.Data().Put(TElement::CreateFromData(0x00091001, bytes, VR::OB));
    noise.SaveToFile(image.fileName);
    // Something for the CD folder, whose content is copied to each disc.
    Replace(DataPath("CD/viewer"), "");
    PatientDisc disc = Make({image}, true);
    ASSERT_NE(disc.folder, nullptr);
    // The disc is moved away below, so its label and password are kept here.
    const QString label = disc.label;
    const QString password = disc.password;
    EXPECT_EQ(password.size(), 10);
    Write(std::move(disc));
    WaitForDiscs();
    ASSERT_EQ(m_answers.Texts().size(), 1);
    EXPECT_TRUE(m_answers.Texts().front().contains(DataPath("Discs/" + label + ".iso")));
    // The failed print doesn't stop the disc: the same message names the finished file and the
    // missing sheet.
    EXPECT_TRUE(m_answers.Texts().front().contains("#52914")) << "the sheet isn't printed";

    ASSERT_EQ(GetListed().size(), 1);
    // The list doesn't hold the password in plain text. RevealPassword() turns the entry back.
    EXPECT_FALSE(GetListed().front().contains(password));
    EXPECT_EQ(RevealPassword(GetListed().front()), password);
    EXPECT_EQ(Count("patcdpassword"), 0) << "in the database on display";
    const QString folder = Extract(label);
    EXPECT_EQ(Entries(folder), QStringList("Data.zip"));
    // A DICOM file has "DICM" after its first 128 bytes. Finding it in an image and in the
    // DICOMDIR shows that the password really decrypts the data, and that a program other than the
    // archiver can do so.
    EXPECT_EQ(RunPython("import sys, zipfile\n"
                        "archive = zipfile.ZipFile(sys.argv[1])\n"
                        "archive.setpassword(sys.argv[2].encode())\n"
                        "for name in '0/0/I0000000', 'DICOMDIR':\n"
                        "    print(archive.open(name).read(132)[128:])",
                  {folder + "Data.zip", password}),
        "b'DICM'\nb'DICM'\n");
    // The cipher falls when some of what it hides is known: the viewer, how an image begins, or a whole file.
    PatientDisc open = Make({image}, false);
    // Prints each entry that isn't encrypted, and each encrypted one that is stored uncompressed
    // or has the checksum of the Patient.cd of an open disc with the same image. Only the two
    // folders and the viewer may appear, and they are to be readable. So Patient.cd has to differ
    // from what could be made from the same image elsewhere.
    EXPECT_EQ(RunPython("import sys, zipfile, zlib\n"
                        "known = zlib.crc32(open(sys.argv[2], 'rb').read())\n"
                        "for file in sorted(zipfile.ZipFile(sys.argv[1]).infolist(), key=str):\n"
                        "    if not file.flag_bits & 1:\n"
                        "        print('open:', file.filename)\n"
                        "    elif file.compress_type != zipfile.ZIP_DEFLATED or file.CRC == known:\n"
                        "        print('known:', file.filename)",
                  {folder + "Data.zip", open.folder->GetDisc() + "/Patient.cd"}),
        "open: 0/\nopen: 0/0/\nopen: viewer\n");
    // Releasing the disc deletes its working folder. That of the encrypted one went with its job.
    open = {};
    EXPECT_EQ(Entries(DataPath("PatientDiscs")), QStringList());

    // The key is that of another workstation.
    const QString stored = GetListed().front();
    QFile::remove(DataPath("Config/DiscPasswords.key"));
    EXPECT_THROW(RevealPassword(stored), Exception);
    // Text that isn't in the encrypted form is returned as it is, even without the key.
    EXPECT_EQ(RevealPassword("Old3rPassw"), "Old3rPassw");
}

TEST_F(PatientDiscs, LeaveNothingWhenTheyFail)
{
    const QString archiver = m_folder.filePath("bin/7zz");
    // The folder comes first in the path, so the scripts below are found before the real archiver.
    qputenv("PATH", m_folder.filePath("bin").toUtf8() + ':' + m_path);
    // An error, a crash after half a file was written, and a success without any archive. The last
    // one shows that the exit code alone doesn't prove a disc.
    for (const char* script : {"exit 2", "echo > half.zip; kill -9 $$", "exit 0"}) {
        Replace(archiver, script);
        EXPECT_EQ(Make({MakeImage("Doe")}, true).folder, nullptr) << script;
        EXPECT_EQ(Entries(DataPath("PatientDiscs")), QStringList()) << script;
    }
    // The next discs need the real archiver again, as now the writer is to fail.
    qputenv("PATH", m_path);

    const QString writer = DataPath("Burning/Archive/Mediawriter");
    ASSERT_TRUE(QFile::rename(writer, writer + ".real"));
    Replace(writer, "exit 1");
    Write(Make({MakeImage("Doe")}, true));
    // The password is listed as soon as the disc is queued, and is withdrawn when the writing
    // fails.
    EXPECT_EQ(GetListed().size(), 1);
    WaitForDiscs();
    EXPECT_EQ(GetListed(), QStringList());
    EXPECT_TRUE(m_answers.Texts().back().contains("#52913"));

    // The program ends while one is being written and another waits.
    Replace(writer, "exec sleep 100");
    for (const char* patient : {"Doe", "Roe"})
        Write(Make({MakeImage(patient)}, true));
    EXPECT_EQ(GetListed().size(), 2);
    // Has to end the running job and drop the waiting one, and withdraw the passwords of both.
    TPatientCDBurnThread::Instance().Stop();
    EXPECT_EQ(GetListed(), QStringList());
    EXPECT_EQ(Entries(DataPath("PatientDiscs")), QStringList());
    // QFile::rename() doesn't overwrite, so the script must go before the real writer can return.
    QFile::remove(writer);
    ASSERT_TRUE(QFile::rename(writer + ".real", writer));
}

TEST_F(PatientDiscs, AreWrittenOneAfterTheOther)
{
    QStringList labels;
    {
        // Occupies the writer until the end of the block, so the four discs queue up behind it.
        const TMediaWriterExe archive{std::stop_token()};
        for (const char* patient : {"Doe", "Roe", "Poe", "Moe"}) {
            PatientDisc disc = Make({MakeImage(patient)}, false);
            labels << disc.label;
            Write(std::move(disc));
        }
        const auto& jobs = TPatientCDBurnThread::Instance().GetJobs();
        EXPECT_TRUE(WaitFor([&] { return jobs.front()->status == "#52900"; })) << "why it waits";
        // Cancels Moe's disc, the last in the queue. Its label is removed from the list below, so
        // three are left.
        TPatientCDBurnThread::Instance().Cancel(*jobs.back());
        EXPECT_EQ(Entries(DataPath("Discs")), QStringList());
    }
    WaitForDiscs();
    labels.removeLast();
    EXPECT_EQ(Entries(DataPath("Discs")).size(), 3);
    // The labels are in the order of the patients. Each disc must name its own one, which shows
    // that the waiting jobs weren't mixed up.
    for (const char* patient : {"Doe", "Roe", "Poe"}) {
        QFile summary(Extract(labels.takeFirst()) + "Patient.cd");
        EXPECT_TRUE(
            summary.open(QFile::ReadOnly) && summary.readAll().contains(QByteArray("Name=") + patient))
            << patient;
    }
}

TEST_F(PatientDiscs, GoToTheUsersOwnProgram)
{
    const QString program = m_folder.filePath("write");
    const QString path = m_folder.filePath("export");
    const QString robot = m_folder.filePath("robot");
    const QString seen = m_folder.filePath("seen");
    // The script lists the files in the folder that is its second argument, then sets the exit
    // code in MediaWriter.ini to 1 where it was 0.
    Replace(program,
        "find \"$2\" -type f | sort > " + seen.toUtf8() + "\nsed -i s/ExitCode=0/ExitCode=1/ "
            + DataPath("Burning/MediaWriter.ini").toUtf8());
    GUIConfig().ExportPath = path;
    GUIConfig().CDCommand = program + " -all " + path;
    // Returns the files that the program found, or an empty string if it wasn't started, as there
    // is no list then.
    const auto write = [&] {
        Write(Make({MakeImage("Doe")}, false));
        WaitForDiscs();
        QFile list(seen);
        return list.open(QFile::ReadOnly) ? QString::fromUtf8(list.readAll()) : QString();
    };
    EXPECT_EQ(write(), path + "/0/0/I0000000\n" + path + "/DICOMDIR\n" + path + "/Patient.cd\n");
    EXPECT_EQ(Entries(path), QStringList()) << "the next patient's disc must not have them";

    // Otherwise the list of the first disc would be taken for that of the second.
    QFile::remove(seen);
    // A file that no disc put there. The export must stop before it empties the folder, so the
    // program isn't started and the letter stays.
    Replace(path + "/letter.txt", "the user's");
    EXPECT_EQ(write(), "");
    EXPECT_TRUE(m_answers.Texts().back().contains("Refused to delete folder"));
    EXPECT_TRUE(m_answers.Texts().back().endsWith("#12060")) << "he may empty the folder and go on";
    EXPECT_EQ(Entries(path), QStringList("letter.txt"));

    // The command names no folder this time, so the script gets its second argument from the
    // workstation.
    GUIConfig().CDCommand = program + " -robot";
    GUIConfig().CDRobotTempFolder = robot;
    const QString found = write();
    ASSERT_EQ(Entries(robot).size(), 2);
    // The robot's folder has one entry for the disc and one with ".DICOMDIR" added to the same
    // name. The shorter name is sorted first.
    const QString disc = robot + '/' + Entries(robot).front();
    EXPECT_TRUE(found.startsWith(disc + "/0/0/I0000000\n"));
    EXPECT_TRUE(QFile::exists(disc + ".DICOMDIR/DICOMDIR"));
    EXPECT_EQ(Entries(path), QStringList("letter.txt"));

    GUIConfig().CDCommand = "nowhere.exe";
    // A missing program is found when the settings are read, before a disc is made.
    EXPECT_THROW(DiscSettings::Get(), Exception);
}

TEST_F(PatientDiscs, RemoveOnlyWhatKilledProgramsLeft)
{
    const QString folder = m_folder.filePath("discs");
    // Only this folder has both a name made of date and time and a lock. The next one lacks the
    // lock and "Letters" lacks the name, so both must stay.
    Replace(folder + "/20260101-120000/Images/0/0/I0000000", "left");
    QFile lock(folder + "/20260101-120000/Disc.lock"); // names no running program
    ASSERT_TRUE(lock.open(QFile::WriteOnly));
    lock.close();
    // Ten seconds back, so that the lock doesn't look as if a program had just created it.
    SetFileDateTime(lock.fileName(), QDateTime::currentDateTime().addSecs(-10));
    Replace(folder + "/20260101-120001/DICOMDIR", "the user's");
    Replace(folder + "/Letters/Disc.lock", "");
    const TDiscFolder other(folder);
    // Made while the first one is in use. It must choose another name and must not take the other
    // for a remnant.
    const TDiscFolder disc(folder);
    EXPECT_NE(disc.GetName(), other.GetName());
    EXPECT_TRUE(QDir(other.GetDisc()).exists());
    EXPECT_EQ(Entries(folder), (QStringList{"20260101-120001", other.GetName(), disc.GetName(), "Letters"}));
}

TEST_F(PatientDiscs, HoldOthersOnlyWhenTheUserWantsThat)
{
    // The answer to whether a new list is wanted, and the images listed then: Yes leaves only
    // Roe's, No puts both into one list, and Cancel keeps only Doe's.
    const std::tuple<Answer, int> cases[] = {{Answer::Yes, 1}, {Answer::No, 2}, {Answer::Cancel, 1}};
    for (const auto& [answer, count] : cases) {
        const TMessageAnswers answers{answer};
        TCreatePatientMediumForm form(nullptr);
        const auto& files = *form.findChild<TCollectedFiles*>();
        const auto add = [&](const char* patient) {
            form.AddFiles({MakeImage(patient).fileName});
            QCoreApplication::processEvents();
        };
        add("Doe");
        EXPECT_EQ(answers.Texts(), QStringList());
        add("Roe");
        EXPECT_EQ(answers.Texts().size(), 1);
        ASSERT_EQ(files.GetImages().size(), count);
        // Yes and Cancel both leave one image, so its file has to tell which.
        EXPECT_EQ(files.GetImages().back().fileName.endsWith("Doe.dcm"), answer == Answer::Cancel);
    }
}

TEST_F(PatientDiscs, AreMadeOnceByADoubleClick)
{
    // Five seconds, so that the second click surely counts as part of a double click.
    QApplication::setDoubleClickInterval(5000);
    TCreatePatientMediumForm form(nullptr);
    form.AddFiles({MakeImage("Doe").fileName});
    QCoreApplication::processEvents();
    for (auto* button : form.findChildren<QPushButton*>())
        for (int click = 0; click < 2 && button->isDefault(); ++click)
            button->click();
    WaitForDiscs();
    EXPECT_EQ(m_answers.Texts().size(), 1) << "one that was written";
}

// As is usual for animals.
TEST_F(PatientDiscs, TellNamesakesWithoutAnIDApart)
{
    std::vector<ImageToExport> images;
    // Studies 1 and 2 have the same birth date, but the first image of study 2 doesn't tell it.
    // Study 3 has another date, and studies 4 and 5 have none.
    for (const auto& [study, birthDate] :
        {std::pair("1", "20200102"), {"2", ""}, {"2", "20200102"}, {"3", "20210304"}, {"4", ""}, {"5", ""}}) {
        const QString uid = QStringLiteral("1.2.3.%1").arg(images.size());
        const QString file = m_folder.filePath(uid);
        TestImage{.patientName = "Rex",
            .patientID = "",
            .study = study,
            .instance = uid,
            .others = {{tag::PatientBirthDate, birthDate}},
            .hasPixels = true}
            .Write(file);
        images.push_back({file, uid});
    }
    const PatientDisc one = Make({images.begin(), images.begin() + 3}, false);
    EXPECT_EQ(one.patients.all.size(), 1u) << "the last image tells whose the study is";
    EXPECT_EQ(one.patients.birthDate, QDate(2020, 1, 2));
    const PatientDisc disc = Make(images, false);
    // One born in 2020, one in 2021, and one without a date, who stands for studies 4 and 5. The
    // name is common to them and is given once; the dates differ, so there is none for the disc.
    EXPECT_EQ(disc.patients.all.size(), 3u);
    EXPECT_EQ(disc.patients.names, "Rex");
    EXPECT_EQ(disc.patients.birthDate, QDate());
    EXPECT_EQ(m_answers.Texts(), QStringList());

    // Nobody knows whether the last two are one.
    TCreatePatientMediumForm form(nullptr);
    QList<qsizetype> questions; // a new list?
    for (const ImageToExport& image : images) {
        form.AddFiles({image.fileName});
        QCoreApplication::processEvents();
        questions << m_answers.Texts().size();
    }
    // A running total, with each question answered by No, which keeps one list. The third image
    // asks nothing, as its study is listed already. The last one asks again, since a missing date
    // proves nothing.
    EXPECT_EQ(questions, QList<qsizetype>({0, 1, 1, 2, 3, 4}));
}

TEST_F(PatientDiscs, KeepTheirListUntilTheProgramEnds)
{
    auto window = std::make_unique<QWidget>();
    // Asks for the form anew each time, so it shows whether the list is still the same.
    const auto count = [&window] {
        QCoreApplication::processEvents();
        return ShowPatientMediumForm(window.get()).findChild<TCollectedFiles*>()->GetImages().size();
    };
    ShowPatientMediumForm(window.get()).AddFiles({MakeImage("Doe").fileName});
    EXPECT_EQ(count(), 1);

    // Before the user is asked for a new list
    Replace(m_folder.filePath("picture.jpg"), "no image");
    // The file can't be read as an image. The one message is about that, and the list remains as
    // it was.
    ShowPatientMediumForm(window.get()).AddFiles({m_folder.filePath("picture.jpg")});
    EXPECT_EQ(m_answers.Texts().size(), 1);
    EXPECT_EQ(count(), 1);

    // The form was shown for this window but must not be deleted with it.
    window.reset();
    EXPECT_EQ(count(), 1);
    // The form would outlive the test and show Doe's image to later ones.
    delete &ShowPatientMediumForm(nullptr);
}

TEST_F(PatientDiscs, HaveAPrintedPassword)
{
    if (!TestPrintServer::HasFilters())
        GTEST_SKIP() << "The print server's filters can't run here.";
    const TestPrintServer server;
    TPBPrinterSetupDialog printer;
    printer.SetSetup({.printer = "Paper"});
    // The sheet is printed with the saved setup. The file is removed again below, so that other
    // tests don't print to this printer.
    printer.SaveSetup();
    bool isPrinted = false;
    // Prints outside the main thread. The join comes before the result is read, so a plain bool is
    // enough.
    std::thread([&] {
        isPrinted = PrintPasswordSheet({"00042 26.12.2026", "Doe, Jane", "3 Feb 1990", "aB3dE6gH9k"}, {});
    }).join();
    QFile::remove(DataPath("PrinterSetup.cfg"));
    EXPECT_TRUE(isPrinted);
    // Turns the printed PDF back into text. The layout option keeps the gaps between the columns,
    // on which the expected lines rely.
    const QString text = TestPrintServer::Run("pdftotext", {"-layout", server.WaitForOutput(), "-"});
    for (const char* line : {"Name of Patient: Doe, Jane", "Date of Birth:   3 Feb 1990",
             "Medium-Name:     00042 26.12.2026", "Password: aB3dE6gH9k"})
        EXPECT_TRUE(text.contains(line)) << line << qPrintable(text);
}
