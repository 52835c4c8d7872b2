#include "database/OtherProgram.h"
#include "database/StoreFixture.h"
#include "database/correct/Corrections.h"
#include "database/correct/FileExchange.h"
#include "database/correct/HeaderCorrection.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomObject.h"
#include "support/TestFiles.h"

#include <QCoreApplication>
#include <QDirIterator>
#include <QProcess>

#include <unistd.h>

namespace {

constexpr DicomTag kOtherNames = 0x00101001;
constexpr DicomTag kOriginalAttributes = 0x04000561;
constexpr char kVictimFolder[] = "CORRECTION_TEST_FOLDER";

QByteArray ReadAll(const QString& path)
{
    QFile file(path);
    EXPECT_TRUE(file.open(QFile::ReadOnly)) << path.toStdString();
    return file.readAll();
}

QString ValueIn(const QString& path, DicomTag tag)
{
    TDicomObject object;
    object.LoadFromFile(path);
    return object.Data().GetString(tag);
}

TDBPatient PatientNamed(const QString& name)
{
    TDBPatient patient;
    patient.LoadByNameAndID(name, "*");
    return patient;
}

TDBStudy StudyOf(const QString& uid)
{
    TDBStudy study;
    study.LoadByStudyInstanceUID(uid);
    return study;
}

}

class Correcting : public StoreFixture
{
protected:
    // All files of the picture folder with their contents.
    std::map<QString, QByteArray> Pictures() const
    {
        std::map<QString, QByteArray> files;
        QDirIterator walk(m_application->GetPicDir(), QDir::Files, QDirIterator::Subdirectories);
        while (walk.hasNext()) {
            const QString path = walk.next();
            files.emplace(path, ReadAll(path));
        }
        return files;
    }
    QStringList Kept() const { return QDir(m_backups).entryList(QDir::Files); }

    QString m_backups = m_folder.filePath("Original/");
};

TEST_F(Correcting, APatientsNameReachesTheRowAndEveryFile)
{
    const TestImage ct{.patientName = "Muller^Jorg", .others = {{0x00080080, "Clinic"}}};
    const QString first = Store(ct);
    const QString second = Store({.patientName = "Muller^Jorg", .series = "5", .instance = "6"});
    const QString other =
        Store({.patientName = "Muller^Jorg", .patientID = "8", .study = "9", .instance = "9"});
    const QByteArray original = ReadAll(first);
    const QByteArray untouched = ReadAll(other);

    m_store.AddSendJob(
        {.images = {.patientName = "Muller^Jorg", .patientID = "7", .studyInstanceUID = "1.2.3"},
            .aeTitle = "NODE",
            .host = "node",
            .port = 104});

    TDBPatient before = PatientNamed("Muller^Jorg");
    TDBPatient now = before;
    now.patientName = QString::fromUtf8("Müller^Jörg");
    TCorrection().ChangePatient(before, now);

    EXPECT_EQ(PatientNamed(now.patientName).id, before.id);
    EXPECT_EQ(Value("SELECT patientname FROM dicsendjob").toString(), now.patientName)
        << "or the job finds no images";
    for (const QString& path : {first, second}) {
        EXPECT_EQ(ValueIn(path, tag::PatientName), now.patientName);
        EXPECT_EQ(ValueIn(path, kOtherNames), before.patientName);
    }
    EXPECT_EQ(ReadAll(other), untouched);
    EXPECT_EQ(Kept().size(), 2) << "the originals, and no list";
    EXPECT_TRUE(std::ranges::any_of(
        Kept(), [&](const QString& name) { return ReadAll(m_backups + name) == original; }));
    EXPECT_EQ(Pictures().size(), 3U);
    EXPECT_EQ(Count("correction"), 0);
    EXPECT_EQ(
        Value("SELECT filesize FROM dicinstance WHERE tag00080018 = '6'").toInt(), QFileInfo(second).size());

    // Again: a second note, with only what changed this time.
    now.birthDate = QDate(1960, 2, 3);
    TCorrection().ChangePatient(PatientNamed(now.patientName), now);
    TDicomObject object;
    object.LoadFromFile(first);
    const TSequence* notes = object.Data().GetSequence(kOriginalAttributes);
    ASSERT_TRUE(notes);
    ASSERT_EQ(notes->GetCount(), 1) << "the file had no date of birth that could be noted";
    EXPECT_EQ(notes->GetItem(0).GetString(0x04000564), "Clinic");
    EXPECT_EQ(
        notes->GetItem(0).GetSequence(0x04000550)->GetItem(0).GetString(tag::PatientName), "Muller^Jorg");
    EXPECT_EQ(object.Data().GetString(tag::PatientBirthDate), "19600203");
}

// Real files of other makers: nothing but the corrected attributes differs, pixels and unknown elements
// included.
TEST_F(Correcting, EverythingElseInAFileStaysAsItIs)
{
    QStringList pairs; // of originals and corrected files
    QStringList refused;
    for (const char* name : {"CT_small.dcm", "ExplVR_BigEnd.dcm", "JPEG2000.dcm", "MR_truncated.dcm",
             "SC_rgb_rle_2frame.dcm", "image_dfl.dcm", "reportsi.dcm", "rtplan.dcm", "test-SR.dcm"}) {
        const QString source = PydicomFile(name);
        const auto store = m_store.OpenStore(m_file);
        try {
            store->Store(source);
        } catch (const Exception& error) {
            ADD_FAILURE() << name << ": " << error.what();
            continue;
        }
        const TUIDSet& image = store->GetResult();
        TDBStudy study;
        study.LoadByStudyInstanceUID(image.studyInstanceUID, {}, image.patientName, image.patientID);
        TDBPatient before;
        before.LoadByID(study.patientDBID);
        TDBPatient now = before;
        now.patientName = QString::fromUtf8("Müller^Jörg");
        now.patientID = QString::number(pairs.size());
        const QByteArray stored = ReadAll(image.storagePath);
        try {
            TCorrection().ChangePatient(before, now);
            pairs << source << image.storagePath;
        } catch (const Exception& error) {
            EXPECT_EQ(ReadAll(image.storagePath), stored) << error.what();
            refused << QFileInfo(source).fileName() + " " + error.Message();
            m_store.DeletePatient({.patientName = before.patientName, .patientID = before.patientID}, true);
        }
    }
    EXPECT_EQ(refused.join('\n').toStdString(), "");
    const QByteArray differences = RunPython(R"(
import sys, pydicom
for i in range(1, len(sys.argv), 2):
    try:
        old, new = (pydicom.dcmread(f, force=True) for f in sys.argv[i:i+2])
        assert str(new.PatientName) == 'Müller^Jörg', new.PatientName
        assert new.PatientID == str(i - 1)
        if old.get('PatientName'):
            assert str(old.PatientName) in str(new.OtherPatientNames), new.OtherPatientNames
        if 'PatientID' in old:
            notes = new.OriginalAttributesSequence
            assert len(notes) == len(old.get('OriginalAttributesSequence', [])) + 1
            assert notes[-1].ModifiedAttributesSequence[0].PatientID == old.PatientID
        for data in (old, new, old.file_meta, new.file_meta):
            for tag in [tag for tag in data.keys() if tag.element == 0]: del data[tag]
        for tag in (0x00100010, 0x00100020, 0x00101000, 0x00101001, 0x04000561, 0x00080005):
            for data in (old, new):
                if tag in data: del data[tag]
        old.file_meta.TransferSyntaxUID = old.file_meta.TransferSyntaxUID.replace('1.2.1.99', '1.2.1') # deflated
        assert old.file_meta == new.file_meta, (old.file_meta, new.file_meta)
        for tag in set(old.keys()) | set(new.keys()):
            assert old[tag] == new[tag], tag
    except Exception as error:
        print(sys.argv[i], type(error), error)
)",
        pairs);
    EXPECT_EQ(differences.toStdString(), "");
}

TEST_F(Correcting, AStudyGetsOnlyWhatTheUserChanged)
{
    const QString first = Store({.others = {{0x00081010, "CT1"}, {tag::StudyTime, "101112.25"}}});
    const QString second = Store({.series = "5", .instance = "6", .others = {{0x00081010, "CT2"}}});
    const TDBStudy before = StudyOf("1.2.3");
    TDBStudy now = before;
    now.studyDescription = "Knee";
    TCorrection().ChangeStudy(before, now);
    EXPECT_EQ(StudyOf("1.2.3").studyDescription, "Knee");
    EXPECT_EQ(ValueIn(first, tag::StudyDescription), "Knee");
    EXPECT_EQ(ValueIn(first, tag::StudyTime), "101112.25");
    EXPECT_EQ(ValueIn(second, 0x00081010), "CT2");

    // Somebody else was quicker.
    now.studyDescription = "Hip";
    EXPECT_THROW(TCorrection().ChangeStudy(before, now), Exception);
    EXPECT_EQ(ValueIn(first, tag::StudyDescription), "Knee");
}

TEST_F(Correcting, AStudyMovesToAnotherPatientAndBack)
{
    const QString file = Store({.others = {{tag::PatientBirthDate, "19500102"}, {tag::PatientSex, "F"}}});
    Store({.patientName = "Roe", .patientID = "9", .study = "8", .series = "8.1", .instance = "8.2"});
    const TDBPatient wrong = PatientNamed("Doe^Jane");
    TCorrection().MoveStudy(StudyOf("1.2.3"), PatientNamed("Roe"));
    EXPECT_EQ(Count("dicpat"), 1) << "the one without studies is gone";
    EXPECT_EQ(Count("dicinstance WHERE dicpatid = " + QString::number(PatientNamed("Roe").id)), 2);
    EXPECT_EQ(ValueIn(file, tag::PatientName), "Roe");
    EXPECT_EQ(ValueIn(file, tag::PatientBirthDate), "") << "not that of the wrong patient";

    TDBPatient again = wrong;
    again.id = -1;
    again.Save();
    TCorrection().MoveStudy(StudyOf("1.2.3"), again);
    EXPECT_EQ(Count("dicpat"), 2);
    EXPECT_EQ(ValueIn(file, tag::PatientName), "Doe^Jane");
    EXPECT_EQ(ValueIn(file, tag::PatientBirthDate), "19500102");

    // A second copy of the study under the other patient can't be joined.
    Store({.patientName = "Roe", .patientID = "9", .series = "7", .instance = "7.1"});
    TDBStudy study;
    study.LoadByStudyInstanceUID("1.2.3", {}, "Doe^Jane", "7");
    const auto pictures = Pictures();
    EXPECT_THROW(TCorrection().MoveStudy(study, PatientNamed("Roe")), Exception);
    EXPECT_EQ(Pictures(), pictures);
}

TEST_F(Correcting, OneFileThatCannotBeCorrectedKeepsAllAsTheyAre)
{
    QStringList files;
    for (int i = 1; i <= 50; ++i)
        files << Store({.instance = "1.2." + QString::number(i)});
    const TDBPatient before = PatientNamed("Doe^Jane");
    TDBPatient now = before;
    now.patientName = "Doe^John";
    auto pictures = Pictures();
    const auto expectUnchanged = [&](const char* what, const std::function<void()>& correct) {
        try {
            correct();
            ADD_FAILURE() << what << ": no error";
        } catch (const Exception& error) {
            EXPECT_TRUE(error.Message().contains(files[29])) << what << ": " << error.what();
        }
        EXPECT_TRUE(Pictures() == pictures) << what;
        EXPECT_EQ(Kept(), QStringList()) << what;
        EXPECT_EQ(Value("SELECT tag00100010 FROM dicpat").toString(), "Doe^Jane") << what;
    };

    expectUnchanged("a file can't take its place", [&] {
        TFileExchange exchange(m_file, m_backups);
        for (const QString& file : files)
            exchange.Add(file, [&](const QString& target) {
                if (file != files[29])
                    QFile::copy(files[0], target);
            });
        ChangeImages(m_file, [&](const IConnection& connection, TSqlTransaction& transaction) {
            exchange.Commit(connection, transaction, [&] { TDBPatient(now).Save(connection); });
        });
    });
    expectUnchanged("the rows can't be changed", [&] {
        TFileExchange exchange(m_file, m_backups);
        for (const QString& file : files)
            exchange.Add(file, [&](const QString& target) { QFile::copy(files[0], target); });
        ChangeImages(m_file, [&](const IConnection& connection, TSqlTransaction& transaction) {
            exchange.Commit(connection, transaction, [&] {
                TDBPatient(now).Save(connection);
                EXPECT_EQ(ReadAll(files[1]), ReadAll(files[0])) << "all are replaced by now";
                throw Exception(files[29]);
            });
        });
    });

    // Cut off in the middle of its header.
    QFile damaged(files[29]);
    ASSERT_TRUE(damaged.resize(damaged.size() / 2));
    pictures[files[29]] = ReadAll(files[29]);
    expectUnchanged("a damaged file", [&] { TCorrection().ChangePatient(before, now); });
    ASSERT_TRUE(damaged.remove());
    pictures.erase(files[29]);
    expectUnchanged("a missing file", [&] { TCorrection().ChangePatient(before, now); });
}

TEST_F(Correcting, ImagesMayComeAndGoMeanwhile)
{
    Store({});
    Store({.instance = "3.1"});
    const TDBPatient before = PatientNamed("Doe^Jane");
    TDBPatient now = before;
    now.patientName = "Doe^John";
    TCorrection correction;
    QString late;
    correction.onProgress = [&](int) {
        if (!late.isEmpty())
            return;
        late = Store({.instance = "2.1"});
        m_store.DeleteInstance({.studyInstanceUID = "1.2.3", .sopInstanceUID = "3.1"}, true);
    };
    correction.ChangePatient(before, now);
    EXPECT_EQ(ValueIn(late, tag::PatientName), "Doe^John");
    EXPECT_EQ(Count("dicpat"), 1);
    EXPECT_EQ(Pictures().size(), 2U);
    EXPECT_EQ(Kept().size(), 2);
}

// Runs in a program of its own, until that is killed.
TEST(CorrectingVictim, DISABLED_CorrectsForEver)
{
    const ScopedService<IApplication> application(
        std::make_shared<TestApplication>(qEnvironmentVariable(kVictimFolder)));
    for (int i = 0;; ++i) {
        TDBPatient before;
        before.LoadByNameAndID("*", "7");
        TDBPatient now = before;
        now.patientName = "Doe^" + QString::number(i);
        TCorrection().ChangePatient(before, now);
        if (i == 0) {
            puts("working");
            fflush(stdout);
        }
    }
}

// With the files exchanged and the rows not committed.
TEST(CorrectingVictim, DISABLED_DiesInTheMiddle)
{
    const QString folder = qEnvironmentVariable(kVictimFolder);
    const auto application = std::make_shared<TestApplication>(folder);
    const ScopedService<IApplication> service(application);
    const QString database = application->GetDatabaseFile();
    TFileExchange exchange(database, folder + "/Original/");
    for (const char* name : {"I0000001.001", "I0000001.002", "I0000001.003"}) {
        const QString file = application->GetPicDir() + "0/1/" + name;
        exchange.Add(file, [&](const QString& target) {
            TDICOMObjModifier modifier(file);
            modifier.SetValue(tag::PatientName, "Doe^Dead");
            modifier.SaveToFile(target);
        });
    }
    ChangeImages(database, [&](const IConnection& connection, TSqlTransaction& transaction) {
        exchange.Commit(connection, transaction, [] { _exit(0); });
    });
}

TEST_F(Correcting, WhatOthersDidAfterAProgramWasKilledStays)
{
    if (qEnvironmentVariableIsSet("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "the other program opens the file itself";
    QStringList files;
    for (const char* uid : {"1.1", "1.2", "1.3"})
        files << Store({.instance = uid});
    GetConnectionPool().DropIdleConnections();
    OtherProgram victim("--gtest_filter=CorrectingVictim.DISABLED_DiesInTheMiddle",
        std::map<QString, QString>{{kVictimFolder, m_folder.path()}});
    ASSERT_TRUE(victim.process.waitForFinished());
    ASSERT_EQ(ValueIn(files[0], tag::PatientName), "Doe^Dead") << victim.process.readAll().constData();

    // Another workstation corrects one of the images and deletes the next.
    TDICOMObjModifier modifier(files[0]);
    modifier.SetValue(tag::PatientName, "Doe^Other");
    modifier.SaveToFile(files[0] + ".other");
    QFile::remove(files[0]);
    QFile::rename(files[0] + ".other", files[0]);
    QFile::remove(files[1]);

    TFileExchange::Recover(m_backups);
    EXPECT_EQ(ValueIn(files[0], tag::PatientName), "Doe^Other");
    EXPECT_EQ(ValueIn(files[2], tag::PatientName), "Doe^Jane");
    EXPECT_EQ(Pictures().size(), 2U);
}

TEST_F(Correcting, AKilledProgramLeavesRowsAndFilesTogether)
{
    if (qEnvironmentVariableIsSet("DATABASE_TEST_SERVER"))
        GTEST_SKIP() << "the other program opens the file itself";
    QStringList files;
    for (int i = 1; i <= 40; ++i)
        files << Store({.instance = "1.2." + QString::number(i)});
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(kVictimFolder, m_folder.path());
    int unfinished = 0;
    for (int round = 0; round < 6; ++round) {
        GetConnectionPool().DropIdleConnections();
        QProcess victim;
        victim.setProcessEnvironment(environment);
        victim.start(QCoreApplication::applicationFilePath(),
            {"--gtest_also_run_disabled_tests", "--gtest_filter=CorrectingVictim.*"});
        while (!victim.readAllStandardOutput().contains("working"))
            ASSERT_TRUE(victim.waitForReadyRead(30000)) << victim.readAllStandardError().constData();
        victim.waitForFinished(13 * round); // another moment each time
        victim.kill();
        victim.waitForFinished();

        unfinished += static_cast<int>(QDir(m_backups).entryList({"*.exchange"}).size());
        TFileExchange::Recover(m_backups);
        const QString name = Value("SELECT tag00100010 FROM dicpat").toString();
        for (const QString& file : files)
            ASSERT_EQ(ValueIn(file, tag::PatientName), name) << file.toStdString() << " in round " << round;
        EXPECT_EQ(Pictures().size(), files.size());
        EXPECT_EQ(QDir(m_backups).entryList({"*.exchange"}), QStringList());
    }
    EXPECT_GT(unfinished, 0) << "no kill came in the middle of a correction";
}
