/*
 * Changes the data of patients and studies through TCorrection and checks that the rows and the
 * headers of the stored files end up alike, or that both stay as they were when something fails.
 * The usual path is to store small images, correct or move them, and compare ValueIn() a file with
 * the rows. Some tests go on storing images afterwards to see whose they become. The last ones run
 * this test program again as a victim that dies during a TFileExchange, and expect Recover(), or
 * the next work on the images, to bring rows and files together.
 */
#include "database/OtherProgram.h"
#include "database/StoreFixture.h"
#include "database/correct/Corrections.h"
#include "database/correct/FileExchange.h"
#include "database/correct/HeaderCorrection.h"
#include "database/store/StoreAccess.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomObject.h"
#include "interfaces/ImageNames.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"

#include <QCoreApplication>
#include <QDirIterator>
#include <QProcess>

#include <unistd.h>

namespace {

// The victims get their orders through these environment variables: the parent puts them into the
// map for OtherProgram, the victim reads them at its start. The moment is "replaced" or
// "committed". The number selects the folder of the workstation and, in the endless victim, which
// attribute it changes.
constexpr char kVictimFolder[] = "CORRECTION_TEST_FOLDER";
constexpr char kVictimMoment[] = "CORRECTION_TEST_MOMENT";
constexpr char kVictimNumber[] = "CORRECTION_TEST_NUMBER";

// A file that can't be opened is reported as a failure and gives an empty array. ASSERT_TRUE can't
// be used, since it returns without a value.
QByteArray ReadAll(const QString& path)
{
    QFile file(path);
    EXPECT_TRUE(file.open(QFile::ReadOnly)) << path.toStdString();
    return file.readAll();
}

// Loads the file anew at each call, so it shows what is on the disk now and not what a correction
// holds in memory. An attribute that the file lacks comes back as an empty text.
QString ValueIn(const QString& path, DicomTag tag)
{
    TDicomObject object;
    object.LoadFromFile(path);
    return object.Data().GetString(tag);
}

// The ID "*" matches any, and the name may have a wildcard too, as in "Doe*". It is meant for
// moments when one patient fits.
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
        // Sorted by path, so comparing two of these maps finds renamed, added and lost files as
        // well as changed contents. The pattern I* leaves out the companions, whose names begin
        // with M.
        std::map<QString, QByteArray> files;
        QDirIterator walk(m_application->GetPicDir(), {"I*"}, QDir::Files, QDirIterator::Subdirectories);
        while (walk.hasNext()) {
            const QString path = walk.next();
            files.emplace(path, ReadAll(path));
        }
        return files;
    }
    QStringList Kept() const { return QDir(m_backups).entryList(QDir::Files); }

    // The originals of replaced files end up here, together with the list of an exchange while
    // that is unfinished. An empty Kept() therefore means that a failed correction has tidied up
    // completely.
    QString m_backups = m_folder.filePath("Original/");
};

TEST_F(Correcting, APatientsNameReachesTheRowAndEveryFile)
{
    // Three images share the patient's name, but the third has the ID 8 and so belongs to another
    // patient. It must keep its bytes while the first two are rewritten.
    const TestImage ct{.patientName = "Muller^Jorg", .others = {{tag::InstitutionName, "Clinic"}}};
    const QString first = Store(ct);
    const QString second = Store({.patientName = "Muller^Jorg", .series = "5", .instance = "6"});
    const QString other =
        Store({.patientName = "Muller^Jorg", .patientID = "8", .study = "9", .instance = "9"});
    const QByteArray original = ReadAll(first);
    const QByteArray untouched = ReadAll(other);

    m_store.AddSendJob({.images = {.patient = {{"7", "Muller^Jorg"}}, .studyInstanceUID = "1.2.3"},
        .aeTitle = "NODE",
        .host = "node",
        .port = 104});

    TSqlQuery(GetConnection(),
        "INSERT INTO worklistscu (patientname, patientid, studyinstanceuid) "
        "VALUES ('Muller^Jorg', '7', '1.2.3')")
        .Exec();

    TDBPatient before = PatientNamed("Muller^Jorg");
    // ChangePatient() gets the patient twice: as he was when the user opened him, and as he should
    // be. What differs between the two is what gets corrected, so "now" starts as a copy.
    TDBPatient now = before;
    now.patientName = QString::fromUtf8("Müller^Jörg");
    TCorrection().ChangePatient(before, now);

    EXPECT_EQ(PatientNamed(now.patientName).id, before.id);
    EXPECT_EQ(Value("SELECT patientname FROM worklistscu").toString(), now.patientName)
        << "or the closed study isn't sent to where its order says";
    EXPECT_EQ(Value("SELECT patientname FROM dicsendjob").toString(), now.patientName)
        << "or the job finds no images";
    for (const QString& path : {first, second}) {
        EXPECT_EQ(ValueIn(path, tag::PatientName), now.patientName);
        EXPECT_EQ(ValueIn(path, tag::OtherPatientNames), before.patientName);
    }
    EXPECT_EQ(ReadAll(other), untouched);
    EXPECT_EQ(Kept().size(), 2) << "the originals, and no list";
    // The test doesn't rely on the names under which the originals are kept, but looks for the
    // exact bytes of the first file among them.
    EXPECT_TRUE(std::ranges::any_of(
        Kept(), [&](const QString& name) { return ReadAll(m_backups + name) == original; }));
    EXPECT_EQ(Pictures().size(), 3U);
    EXPECT_EQ(Count("correction"), 0);
    // A longer name makes the file grow, so the size in the row has to follow the rewritten file.
    EXPECT_EQ(
        Value("SELECT filesize FROM dicinstance WHERE tag00080018 = '6'").toInt(), QFileInfo(second).size());

    // Again: a second note, with only what changed this time.
    now.birthDate = QDate(1960, 2, 3);
    // The former state is loaded again, since the first correction has changed the row and a state
    // that is out of date would be refused.
    TCorrection().ChangePatient(PatientNamed(now.patientName), now);
    TDicomObject object;
    object.LoadFromFile(first);
    const TSequence* notes = object.Data().GetSequence(tag::OriginalAttributesSequence);
    ASSERT_TRUE(notes);
    // The single note is that of the first correction, with "Muller^Jorg" as the former value and
    // the institution of the image as its source. The new date of birth has no former value and so
    // adds no second note.
    ASSERT_EQ(notes->GetCount(), 1) << "the file had no date of birth that could be noted";
    EXPECT_EQ(notes->GetItem(0).GetString(tag::SourceOfPreviousValues), "Clinic");
    EXPECT_EQ(notes->GetItem(0)
                  .GetSequence(tag::ModifiedAttributesSequence)
                  ->GetItem(0)
                  .GetString(tag::PatientName),
        "Muller^Jorg");
    EXPECT_EQ(object.Data().GetString(tag::PatientBirthDate), "19600203");
}

TEST_F(Correcting, StationsThatKeepTheFormerDataAreNamed)
{
    Store({});
    Store({.patientName = "Roe", .patientID = "9", .study = "8", .series = "8.1", .instance = "8.2"});
    const struct
    {
        const char* station;
        int protocol;
        const char* status;
        const char* study;
        const char* series = "";
        const char* instance = "";
    } jobs[] = {{"ARCHIVE", 0, "Finished", "1.2.3"}, {"COMPRESSED", 2, "Finished", ""},
        {"ALL_GO_AGAIN", 0, "Finished", "1.2.3"}, {"ALL_GO_AGAIN", 0, "Sending", ""},
        {"SOME_GO_AGAIN", 0, "Finished", "1.2.3"}, {"SOME_GO_AGAIN", 0, "Pending", "1.2.3", "1.2.3.4"},
        {"AGAIN", 0, "Failed", "1.2.3"}, {"MAIL", 1, "Finished", "1.2.3"},
        {"ANONYMOUS", 32, "Finished", "1.2.3"}, {"PICTURES", 0, "Finished", "", "", "FN_DICOMSend1"}};
    for (const auto& [station, protocol, status, study, series, instance] : jobs) {
        m_store.AddSendJob({.images = {.patient = {{"7", "Doe^Jane"}},
                                .studyInstanceUID = study,
                                .seriesInstanceUID = series},
            .aeTitle = station,
            .host = "node",
            .port = 104,
            .protocol = protocol});
        // AddSendJob() isn't given a status or an instance here, so both are set afterwards in the
        // row with the highest ID, which is that of the job just added.
        TSqlQuery(GetConnection(),
            "UPDATE dicsendjob SET status = :status, instanceuid = :instance WHERE id = (SELECT MAX(id) FROM "
            "dicsendjob)")
            .Bind("status", status)
            .Bind("instance", instance)
            .Exec();
    }
    const auto find = [&](const QString& column, int id) {
        TSqlFilter studies;
        studies.Add(column + QStringLiteral(" = %1"), id);
        return FindReceivers(studies, GetCurrentDatabase()).join(' ').toStdString();
    };
    // The names come sorted and without repetition: PICTURES stands before SOME_GO_AGAIN, although
    // its job was added last.
    EXPECT_EQ(find("pat.id", PatientNamed("Doe^Jane").id), "ARCHIVE COMPRESSED PICTURES SOME_GO_AGAIN");
    EXPECT_EQ(find("pat.id", PatientNamed("Roe").id), "");
    Store({.study = "9", .series = "9.1", .instance = "9.2"}); // the pictures may be of that one
    // The job of PICTURES names no study. With a second study of the patient its pictures can't be
    // assigned any more, so a search by study leaves the station out. COMPRESSED names none
    // either, but got the whole patient and stays in the list.
    EXPECT_EQ(find("stud.id", StudyOf("1.2.3").id), "ARCHIVE COMPRESSED SOME_GO_AGAIN");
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
        // The patient is given along with the study UID, since one UID may belong to studies of
        // several patients.
        TDBStudy study;
        study.LoadByStudyInstanceUID(image.studyInstanceUID, {}, image.patient);
        TDBPatient before;
        before.LoadByID(study.patientDBID);
        TDBPatient now = before;
        now.patientName = QString::fromUtf8("Müller^Jörg");
        // The list grows by two for each corrected file, so the IDs are 0, 2, 4 and so on. The
        // script below steps through its arguments from 1 by twos and expects i - 1, which are the
        // same numbers: the third pair begins at i = 5 and has the ID 4. A refused file adds
        // nothing, so its number is used again.
        now.patientID = QString::number(pairs.size());
        const QByteArray stored = ReadAll(image.storagePath);
        try {
            TCorrection().ChangePatient(before, now);
            pairs << source << image.storagePath;
        } catch (const Exception& error) {
            // A refusal may not have touched the stored file. The patient is deleted then, so that
            // the following files don't meet his rows. Refusals are gathered and reported together
            // after the loop, where none is expected.
            EXPECT_EQ(ReadAll(image.storagePath), stored) << error.what();
            refused << QFileInfo(source).fileName() + " " + error.Message();
            m_store.DeletePatient({.patient = {{before.patientID, before.patientName}}}, true);
        }
    }
    EXPECT_EQ(refused.join('\n').toStdString(), "");
    // The script gets original and corrected file in turn and prints a line only for a pair that
    // fails, so empty output means success. It first checks the new name and ID, the former name
    // among the other names, and one more note with the former ID. Then it removes group lengths
    // and the attributes that a correction may change, and compares everything left, including the
    // file meta information. The transfer syntax is adapted beforehand, as a deflated original is
    // stored without the deflation.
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
    const std::pair<DicomTag, QString> wrong{tag::AccessionNumber, "17"};
    // The two series come from different stations, and the time has a fraction of a second. Both
    // would suffer if a correction wrote all attributes of the study instead of the changed ones.
    const QString first =
        Store({.others = {{tag::StationName, "CT1"}, {tag::StudyTime, "101112.25"}, wrong}});
    const QString second = Store({.series = "5", .instance = "6", .others = {{tag::StationName, "CT2"}}});
    const TDBStudy before = StudyOf("1.2.3");
    TDBStudy now = before;
    now.studyDescription = "Knee";
    now.accessionNumber = "71";
    TCorrection().ChangeStudy(before, now);
    EXPECT_EQ(StudyOf("1.2.3").studyDescription, "Knee");
    EXPECT_EQ(ValueIn(first, tag::StudyDescription), "Knee");
    EXPECT_EQ(ValueIn(first, tag::StudyTime), "101112.25");
    EXPECT_EQ(ValueIn(second, tag::StationName), "CT2");

    // More of it arrives, and a whole image in the place of a damaged one.
    for (const TestImage& image : {TestImage{.instance = "7", .others = {{tag::StationName, "CT3"}, wrong}},
             TestImage{.others = {{tag::StationName, "CT3"}, wrong}, .hasPixels = true}}) {
        // Both images arrive with the accession number 17 and must leave the store with 71, while
        // their station CT3 stays. The first is a new instance. The second has the same UIDs as
        // the very first image and is accepted in its place because it has pixels, which that one
        // lacks.
        const QString late = Store(image);
        EXPECT_EQ(ValueIn(late, tag::StudyDescription), "Knee");
        EXPECT_EQ(ValueIn(late, tag::AccessionNumber), "71");
        EXPECT_EQ(ValueIn(late, tag::StationName), "CT3");
    }

    // Somebody else was quicker.
    now.studyDescription = "Hip";
    // "before" still has the state from before the first correction, but the row says "Knee" by
    // now. The difference shows that somebody has changed the study in between, so neither the row
    // nor the file may change.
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
    // Count() puts its argument behind FROM, so a condition can follow the table. The two images
    // are the moved one and the one that Roe had before.
    EXPECT_EQ(Count("dicinstance WHERE dicpatid = " + QString::number(PatientNamed("Roe").id)), 2);
    EXPECT_EQ(ValueIn(file, tag::PatientName), "Roe");
    EXPECT_EQ(ValueIn(file, tag::PatientBirthDate), "") << "not that of the wrong patient";

    // The first move deleted the row of this patient, so his former ID is of no use. With -1
    // Save() inserts him as a new one. The study then takes its date of birth from that row, as
    // the file had lost it.
    TDBPatient again = wrong;
    again.id = -1;
    again.Save();
    TCorrection().MoveStudy(StudyOf("1.2.3"), again);
    EXPECT_EQ(Count("dicpat"), 2);
    EXPECT_EQ(ValueIn(file, tag::PatientName), "Doe^Jane");
    EXPECT_EQ(ValueIn(file, tag::PatientBirthDate), "19500102");

    // The disk of the online archive isn't there: the files would keep the former patient.
    ASSERT_TRUE(QFile::rename(file, file + ".away"));
    // With the file out of reach the move has to fail as a whole. Both patients remain, and the
    // rows still name the one whose data the file has.
    EXPECT_THROW(TCorrection().MoveStudy(StudyOf("1.2.3"), PatientNamed("Roe")), Exception);
    EXPECT_EQ(Count("dicpat"), 2);
    ASSERT_TRUE(QFile::rename(file + ".away", file));
}

// The patient's ID was typed in at the console between two transfers.
TEST_F(Correcting, TwoPartsOfAStudyBecomeOne)
{
    // The store belongs to the fixture. The deleter that does nothing keeps the shared pointer
    // from destroying it when the service ends.
    const ScopedService<IDataBase> images{std::shared_ptr<IDataBase>(&m_store, [](IDataBase*) {})};
    const auto store = [&](const char* patientID, const char* series, const char* instance) {
        return Store({.patientID = patientID, .series = series, .instance = instance});
    };
    // Makes the companion of an image from its path: the first letter of the file name gives way
    // to M, the folder and the rest stay.
    const auto write = [](const QString& image, const QByteArray& text) {
        const QFileInfo file(image);
        QFile companion(file.path() + "/M" + file.fileName().mid(1));
        EXPECT_TRUE(companion.open(QFile::WriteOnly) && companion.write(text) == text.size());
    };
    // Moves the part that came without a patient ID to the patient with the ID 7, who has a study
    // with the same UID. This isn't a plain move but a merger, in which series and file names of
    // the two parts can collide.
    const auto join = [] {
        TDBStudy study;
        study.LoadByStudyInstanceUID("1.2.3", {}, {{"", "Doe^Jane"}});
        TDBPatient target;
        target.LoadByNameAndID("Doe^Jane", "7");
        TCorrection().MoveStudy(study, target);
    };
    // Each image where its row says, with what the user measured in it.
    const auto expectOne = [&](int count, const char* what) {
        EXPECT_EQ(Count("dicpat"), 1) << what;
        EXPECT_EQ(Count("dicstud"), 1) << what;
        EXPECT_EQ(Count("dicseries"), 2) << what;
        EXPECT_EQ(Pictures().size(), count) << what;
        // An empty filter selects all images. The path is worked out from each row and the UID
        // read from the file found there, so two files whose names were exchanged in the merger
        // are noticed, which a mere count wouldn't show.
        const std::vector<FoundImage> images = FindImages(TSqlFilter());
        EXPECT_EQ(images.size(), count) << what;
        for (const FoundImage& image : images) {
            const QString file = GetPaths().FindFullPath(image.file, false)->GetFullImagePath();
            EXPECT_EQ(ValueIn(file, tag::SOPInstanceUID), image.record.sopInstanceUID) << what;
            EXPECT_EQ(ValueIn(file, tag::PatientID), "7") << what;
            const QFileInfo info(file);
            const QString companion = info.path() + "/M" + info.fileName().mid(1);
            // The images 5.1 and 5.11 get companions with their own UID as content. The last digit
            // therefore tells whether a companion must exist and what it has to contain, and a
            // companion that went to the wrong image is found too.
            const bool isMeasured = image.record.sopInstanceUID.endsWith('1');
            EXPECT_EQ(QFile::exists(companion) ? ReadAll(companion) : QByteArray(),
                isMeasured ? image.record.sopInstanceUID.toUtf8() : QByteArray())
                << what;
        }
    };

    // The paths are remembered as a program with an open study would have them. The series 5 is in
    // both parts and 6 just in the one without an ID, so that one series is merged and the other
    // moved as a whole.
    const std::map<QString, QString> opened{
        {"5.1", store("", "5", "5.1")}, {"5.2", store("", "5", "5.2")}, {"6.2", store("", "6", "6.2")}};
    write(opened.at("5.1"), "5.1");
    write(store("7", "5", "5.11"), "5.11");
    m_store.SetSeriesComment({.patient = {{"", "Doe^Jane"}}, .seriesInstanceUID = "5"}, "first");
    m_store.SetSeriesComment({.patient = {{"7", "Doe^Jane"}}, .seriesInstanceUID = "5"}, "second");
    TSqlQuery(GetConnection(), "INSERT INTO journal (sopinstanceuid, lastname) VALUES ('5.2', 'Doe')").Exec();
    join();
    expectOne(4, "joined");
    // Either the former path still leads to the same image, or it is free and FindMoved() knows
    // where the image went. The one thing that may not happen is that another image has taken the
    // path, since its reader would then show the wrong picture without an error.
    for (const auto& [uid, file] : opened)
        EXPECT_EQ(ValueIn(QFile::exists(file) ? file : GetPaths().FindMoved(file, uid)->GetFullImagePath(),
                      tag::SOPInstanceUID),
            uid)
            << "who has opened it looks for the former file";
    // The series has a comment in both parts. None is lost: that of the target comes first, that
    // of the joined part in the next line.
    EXPECT_EQ(m_store.GetSeriesComment({.seriesInstanceUID = "5"}), "second\nfirst");
    EXPECT_EQ(Value("SELECT patientid FROM journal").toString(), "7");
    // The console still sends under both IDs. With these three the one study has 4 + 3 = 7 images,
    // still in two series.
    store("", "5", "5.3");
    store("7", "5", "5.4");
    store("", "6", "6.3");
    expectOne(7, "what comes late, under either name");

    // A disc knows its images by the names that they had.
    TSqlQuery(GetConnection(), "INSERT INTO archivejob (id, medialabel) VALUES (1, 'DISC1')").Exec();
    // Marks the image as archived on the disc and deletes its file. It returns the name in the
    // row, which is then the only way to find the image on the disc and so has to survive the
    // merger. The image must exist, as the first result is taken unchecked.
    const auto putOnDisc = [&](const QString& instance) {
        TSqlQuery(GetConnection(),
            "UPDATE dicinstance SET archivestatus = 80, archivejobid = 1 WHERE tag00080018 = :uid")
            .Bind("uid", instance)
            .Exec();
        const FoundImage image = FindImages(SelectByKeys({.sopInstanceUID = instance}, ImageLevel::Image))[0];
        EXPECT_TRUE(QFile::remove(GetPaths().FindFullPath(image.file, false)->GetFullImagePath()));
        return image.file.name;
    };
    // In the first round one part has an image on a disc, and the merger has to work around its
    // fixed name. In the second both parts have one in the series 5, the merger must fail, and
    // files that were already renamed have to get their names back.
    for (const bool areBoth : {false, true}) {
        for (const auto& [path, content] : Pictures())
            QFile::remove(path);
        for (const char* table : {"dicinstance", "dicseries", "dicstud", "dicpat"})
            TSqlQuery(GetConnection(), QString("DELETE FROM ") + table).Exec();
        if (areBoth) { // its files have other names by the time of the error
            store("", "4", "4.1");
            store("7", "4", "4.2");
        }
        store("", "5", "5.2");
        store("", "5", "5.3");
        store("7", "5", "5.4");
        store("7", "6", "6.2");
        store("7", "5", "5.5");
        const QString onDisc = putOnDisc("5.2");
        if (areBoth)
            putOnDisc("5.5");
        const auto before = Pictures();
        if (areBoth) {
            EXPECT_THROW(join(), Exception);
            // Compares paths and contents, so a file that kept its bytes but not its name counts
            // as a failure.
            EXPECT_EQ(Pictures(), before);
            EXPECT_EQ(Count("dicstud"), 2);
            continue;
        }
        join();
        EXPECT_EQ(Count("dicinstance"), 5);
        EXPECT_EQ(
            FindImages(SelectByKeys({.sopInstanceUID = "5.2"}, ImageLevel::Image))[0].file.name, onDisc);
        // The image on the disc has no file here, which would fail the check of all files. Without
        // it 4 of the 5 images are left, still in the series 5 and 6.
        TSqlQuery(GetConnection(), "DELETE FROM dicinstance WHERE archivestatus = 80").Exec();
        expectOne(4, "the others");
    }
}

// The worklist entry of Jones was used for Smith by mistake, so that his own examination has the same study
// UID. The times are minutes from the correction, by the clock of the device.
TEST_F(Correcting, TheRestOfAMovedStudyFollowsItButNoOtherExamination)
{
    // Minutes relative to the correction, negative ones before it. An empty value means that the
    // image lacks the date and the time altogether, which isn't the same as 0.
    struct Times
    {
        std::optional<int> study;
        std::optional<int> image;
    };
    const QDateTime now = QDateTime::currentDateTime();
    // The name serves as the patient's ID too, so Smith and Jones differ in both. The study time
    // and the acquisition time are added only if they are given.
    const auto store = [&](const char* name, const char* series, const char* instance, const Times& times) {
        TestImage image{.patientName = name, .patientID = name, .series = series, .instance = instance};
        const auto add = [&](DicomTag date, DicomTag time, const std::optional<int>& minutes) {
            if (!minutes)
                return;
            // The offset is applied to date and time together, so that a test running shortly
            // after midnight gets the day before: at 00:10, -40 gives 23:30 of yesterday.
            const QDateTime then = now.addSecs(60 * *minutes);
            image.others.emplace_back(date, DateToDicomDate(then.date()));
            image.others.emplace_back(time, TimeToDicomTime(then.time()));
        };
        add(tag::StudyDate, tag::StudyTime, times.study);
        add(tag::AcquisitionDate, tag::AcquisitionTime, times.image);
        return Store(image);
    };
    // "first" describes the image that is moved to Smith, "late" the one that arrives as Jones
    // afterwards. With {-40, -38} and {-40, -10} the study time is the same and the late image was
    // made before the correction, so it follows to Smith. With {-20, -2} and {-20, 2} it was made
    // after it and stays with Jones. With {-80, -78} and {-50, -48} it is older than the
    // correction, but its study time differs, which makes it another examination. When the times
    // tell nothing, Jones keeps it.
    const struct
    {
        const char* name;
        Times first;
        Times late;
        const char* owner;
        // By default the late image opens a series that the moved study doesn't have. The last
        // case uses the series 1, which was moved, and that alone decides for Smith where the
        // times are silent.
        const char* series = "2";
    } cases[] = {
        {"a series from before the correction", {-40, -38}, {-40, -10}, "Smith"},
        {"the next patient of a busy room, with the time of the entry", {-20, -2}, {-20, 2}, "Jones"},
        {"the next patient of a busy room, without a study time", {{}, -2}, {{}, 2}, "Jones"},
        {"the device doesn't tell when the image was made", {-40, {}}, {-40, {}}, "Jones"},
        {"its clock is an hour ahead", {20, 56}, {20, 59}, "Jones"},
        {"his own examination", {-20, -18}, {10, 12}, "Jones"},
        {"his own one, and the clock is an hour behind", {-80, -78}, {-50, -48}, "Jones"},
        {"his own one, for which the device goes on with the study", {-20, -18}, {-20, 10}, "Jones"},
        {"nothing tells", {}, {}, "Jones"},
        {"nothing tells, but the series is known", {}, {}, "Smith", "1"},
    };
    const auto ownerOf = [](const QString& file) { return ValueIn(file, tag::PatientName).toStdString(); };
    for (const auto& [name, first, late, owner, series] : cases) {
        SCOPED_TRACE(name);
        // Smith needs a study of his own, so that he is in the database before the study of Jones
        // is moved to him.
        Store(
            {.patientName = "Smith", .patientID = "Smith", .study = "8", .series = "8.1", .instance = "8.2"});
        store("Jones", "1", "1.1", first);
        TCorrection().MoveStudy(StudyOf("1.2.3"), PatientNamed("Smith"));
        EXPECT_EQ(ownerOf(store("Jones", series, "2.1", late)), owner);
        EXPECT_EQ(ownerOf(store("Jones", "1", "1.2", first)), "Smith") << "whatever came in between";
        // An image with the study time of the moved one, made a minute before the correction, goes
        // to Smith in all of the cases, even after the late image has created a study for Jones
        // with the same UID.
        EXPECT_EQ(ownerOf(store("Jones", "3", "3.1", {first.study, -1})), "Smith")
            << "and what is surely older";
        for (const char* patient : {"Smith", "Jones"})
            m_store.DeletePatient({.patient = {{patient, patient}}}, true);
    }

    // Another workstation has corrected it, and sends it when his own examination is here.
    Store({.patientName = "Smith", .patientID = "Smith", .study = "8", .series = "8.1", .instance = "8.2"});
    const QString moved = store("Jones", "1", "1.1", {-20, -18});
    TCorrection().MoveStudy(StudyOf("1.2.3"), PatientNamed("Smith"));
    const QString sent = m_folder.filePath("sent.dcm");
    ASSERT_TRUE(QFile::copy(moved, sent));
    m_store.DeletePatient({.patient = {{"Smith", "Smith"}}}, true);
    // Smith and what was known of his correction have been deleted here, so just the file itself
    // can tell. The own examination of Jones has the same study UID and is stored first. The
    // arriving file must go to Smith nevertheless, without taking that examination along.
    const QString own = store("Jones", "2", "2.1", {10, 12});
    const auto other = m_store.OpenStore(m_file);
    other->Store(sent);
    EXPECT_EQ(ownerOf(own), "Jones");
    EXPECT_EQ(ownerOf(other->GetResult().storagePath), "Smith");
}

// The examination goes on, and the console knows nothing of the correction.
TEST_F(Correcting, AllThatComesOfAStudyFollowsAPatientWhoseDataWereWrong)
{
    struct Person
    {
        const char* patientName;
        const char* id;
        const char* birthDate;
    };
    // A corrected patient is followed in all of these cases. The flag matters when the study was
    // moved to a patient who existed before: there the two persons must resemble each other
    // enough. "A wrong ID" and "two IDs of one name" both turn 7 into 8 under one name, but in the
    // first the date of birth agrees too. If name and ID are both wrong, the same date isn't
    // enough.
    const struct
    {
        const char* name;
        Person before;
        Person now;
        bool isToldByThem = false; // also when the study was moved to a patient who was there already
    } cases[] = {
        {"a misspelt name", {"Smiht^Ann", "7", ""}, {"Smith^Ann", "7", ""}, true},
        {"a name that was changed", {"Smith^Ann", "7", "19600203"}, {"Miller^Ann", "7", "19600203"}, true},
        {"a wrong ID", {"Smith^Ann", "7", "19600203"}, {"Smith^Ann", "8", "19600203"}, true},
        {"an ID that was lacking", {"Smith^Ann", "", ""}, {"Smith^Ann", "8", ""}, true},
        {"two IDs of one name", {"Smith^Ann", "7", ""}, {"Smith^Ann", "8", ""}},
        {"an ID that everybody has", {"Jones", "0", ""}, {"Smith", "0", ""}},
        {"an unknown patient", {"Unknown", "", ""}, {"Smith^Ann", "8", "19600203"}, true},
        {"an unknown patient with a number", {"Unknown", "E12", ""}, {"Smith^Ann", "8", "19600203"}},
        {"ID and date typed in later", {"Smith^Ann", "", ""}, {"Smith^Ann", "8", "19600203"}, true},
        {"a misspelt animal", {"Smiht^Rex", "", "20150101"}, {"Smith^Rex", "", "20150101"}, true},
        {"name and ID wrong", {"Smiht^Ann", "7", "19600203"}, {"Smith^Ann", "8", "19600203"}},
    };
    // The ways to the same end: rows and files corrected, the rows alone, an image whose file is
    // on a disc and can't be corrected, and a move to a patient who is there already.
    enum class Way
    {
        Corrected,
        RowOnly,
        OnDisc,
        Moved
    };
    TSqlQuery(GetConnection(), "INSERT INTO archivejob (id, medialabel) VALUES (1, 'DISC1')").Exec();
    for (const auto& [name, before, now, isToldByThem] : cases)
        for (const Way way : {Way::Corrected, Way::RowOnly, Way::OnDisc, Way::Moved}) {
            SCOPED_TRACE(std::string(name) + ", way " + std::to_string(int(way)));
            const QDateTime begin = QDateTime::currentDateTime().addSecs(-300);
            // The images of a case share one study time, five minutes ago, and differ in when they
            // were made: 2 minutes ago for the first, 8 and 30 minutes ahead for the late ones. By
            // their times alone the late ones could belong to somebody else's examination.
            const auto store = [&](const char* series, int minutes) {
                const QDateTime then = QDateTime::currentDateTime().addSecs(60 * minutes);
                return Store({.patientName = before.patientName,
                    .patientID = before.id,
                    .series = series,
                    .instance = QString(series) + ".1",
                    .others = {{tag::PatientBirthDate, before.birthDate},
                        {tag::StudyDate, DateToDicomDate(begin.date())},
                        {tag::StudyTime, TimeToDicomTime(begin.time())},
                        {tag::AcquisitionDate, DateToDicomDate(then.date())},
                        {tag::AcquisitionTime, TimeToDicomTime(then.time())}}});
            };
            const bool isMoved = way == Way::Moved;
            if (isMoved)
                Store({.patientName = now.patientName,
                    .patientID = now.id,
                    .study = "8",
                    .series = "8.1",
                    .instance = "8.2",
                    .others = {{tag::PatientBirthDate, now.birthDate}}});
            const QString first = store("1", -2);
            if (way == Way::OnDisc) {
                TSqlQuery(GetConnection(), "UPDATE dicinstance SET archivestatus = 80, archivejobid = 1")
                    .Exec();
                ASSERT_TRUE(QFile::remove(first));
            }
            const TDBPatient wrong = FindPatient({.patient = {{before.id, before.patientName}}});
            TDBPatient corrected = wrong;
            corrected.patientName = now.patientName;
            corrected.patientID = now.id;
            // Tests the first character: an empty date in the table leaves the one that was
            // loaded. Otherwise it would be replaced by an invalid date.
            if (*now.birthDate)
                corrected.birthDate = DicomDateToDate(QString(now.birthDate));
            if (isMoved)
                TCorrection().MoveStudy(
                    StudyOf("1.2.3"), FindPatient({.patient = {{now.id, now.patientName}}}));
            else
                TCorrection{.files = way == Way::RowOnly ? StoredFiles::Leave : StoredFiles::Correct}
                    .ChangePatient(wrong, corrected);
            // Only a move to persons who don't resemble each other leaves the late images with the
            // former patient.
            const bool isFollowing = !isMoved || isToldByThem;
            for (const auto& [series, minutes] : {std::pair("2", 8), {"3", 30}}) {
                const QString late = store(series, minutes);
                const Person& owner = isFollowing ? now : before;
                EXPECT_EQ(ValueIn(late, tag::PatientName).toStdString(), owner.patientName) << series;
                EXPECT_EQ(ValueIn(late, tag::PatientID).toStdString(), owner.id) << series;
            }
            // The flags count as 0 or 1. A correction leaves the one study. A move adds the study
            // 8 of the target, and late images that don't follow form a third one: 1 + 1 + 1 = 3.
            EXPECT_EQ(Count("dicstud"), 1 + isMoved + !isFollowing);
            if (!isFollowing) { // until the user joins the two parts
                // Joining the late part to the right patient is a second statement by the user
                // about the same study. After it the next image has to follow by itself, and the
                // study 8 and the joined one are left.
                TDBStudy part;
                part.LoadByStudyInstanceUID("1.2.3", {}, {{before.id, before.patientName}});
                TCorrection().MoveStudy(part, FindPatient({.patient = {{now.id, now.patientName}}}));
                EXPECT_EQ(ValueIn(store("4", 40), tag::PatientName), now.patientName);
                EXPECT_EQ(Count("dicstud"), 2);
            }
            // Whoever owns the images now, one of the four combinations of ID and name finds him.
            // Deleting has to clear the memory of former names and owners as well, or it would
            // decide where the images of the next case go.
            for (const char* id : {before.id, now.id})
                for (const char* patientName : {before.patientName, now.patientName})
                    m_store.DeletePatient({.patient = {{id, patientName}}}, true);
            ASSERT_EQ(Count("dicpat"), 0);
            ASSERT_EQ(Count("formername") + Count("formerowner"), 0);
        }
}

// The patient of a worklist entry was renamed, since it was used for somebody else. His own examination
// begins at another time, with the same study UID.
TEST_F(Correcting, WhoLentHisWorklistEntryKeepsHisOwnExamination)
{
    // Each identity is the ID and then the name. In the second case both animals have the same ID,
    // in the third the lender has none, so the name or the study time has to make the difference.
    const struct
    {
        const char* name;
        PatientIdentity lender;
        PatientIdentity other;
    } cases[] = {
        {"others", {"1", "Jones"}, {"2", "Smith"}},
        {"two animals with their owner's ID", {"4711", "Smith^Rex"}, {"4711", "Smith^Max"}},
        {"without an ID", {"", "Smith^Rex"}, {"3", "Smith^Max"}},
    };
    for (const auto& [name, lender, other] : cases) {
        SCOPED_TRACE(name);
        int image = 0;
        // Stores one more image as the lender's and returns the name that its file got. The
        // counter gives it an instance UID of its own, even if a series is used again.
        const auto ownerOf = [&](const char* series, const char* studyDate, const char* studyTime) {
            return ValueIn(Store({.patientName = lender.name,
                               .patientID = lender.id,
                               .series = series,
                               .instance = QStringLiteral("%1.%2").arg(series).arg(++image),
                               .others = {{tag::StudyDate, studyDate}, {tag::StudyTime, studyTime}}}),
                tag::PatientName);
        };
        ownerOf("1", "20270102", "101500");
        const TDBPatient wrong = FindPatient({.patient = lender});
        TDBPatient right = wrong;
        right.patientName = other.name;
        right.patientID = other.id;
        TCorrection().ChangePatient(wrong, right);
        // The fraction doesn't matter, 101500.25 is the same beginning as 101500. At 114000, or at
        // 101500 a week later, another examination began, which belongs to the lender.
        EXPECT_EQ(ownerOf("2", "20270102", "101500.25"), other.name);
        EXPECT_EQ(ownerOf("4", "20270102", "114000"), lender.name);
        EXPECT_EQ(ownerOf("5", "20270102", "101500"), other.name);
        EXPECT_EQ(ownerOf("6", "20270109", "101500"), lender.name);
        EXPECT_EQ(ownerOf("7", "20270102", ""), lender.name) << "nothing tells";
        // The series 1 belongs to the corrected study, but here the other study time outweighs it.
        EXPECT_EQ(ownerOf("1", "20270102", "114000"), lender.name) << "the device makes it of the study UID";
        for (const PatientIdentity& patient : {lender, other})
            m_store.DeletePatient({.patient = patient}, true);
    }
}

// Both examinations came here as the lender's, as one study. Another workstation has corrected the first one.
TEST_F(Correcting, OnlyWhatWasCorrectedLeavesAStudyOfTwoExaminations)
{
    // The two examinations agree in patient, study, series and date. The study time is the only
    // thing that tells 1.9, at 114000, from the other three, at 101500.
    const auto store = [this](const char* instance, const char* studyTime) {
        return Store({.patientName = "Jones",
            .patientID = "1",
            .series = "1", // the device makes it of the study UID
            .instance = instance,
            .others = {{tag::PatientBirthDate, "19500101"}, {tag::StudyDate, "20270102"},
                {tag::StudyTime, studyTime}},
            .hasPixels = true});
    };
    QStringList corrected;
    // The corrected copies lie outside the store until they are sent. The image of the second
    // examination comes between 1.2 and 1.3, so those that have to leave don't form an unbroken
    // run.
    for (const char* instance : {"1.1", "1.2", "1.3"}) {
        const QString stored = store(instance, "101500");
        corrected << m_folder.filePath(instance);
        WriteCorrected(stored,
            {{tag::PatientName, "Smith"}, {tag::PatientID, "2"}, {tag::PatientBirthDate, "19600203"}},
            corrected.back());
        if (corrected.size() == 2)
            store("1.9", "114000");
    }
    TDicomObject arriving;
    arriving.LoadFromFile(corrected[0]);
    // Moving the study as a whole has to be refused, as 1.9 would go to Smith with it. Only the
    // images that arrive corrected may change their owner.
    EXPECT_THROW(TCorrection().MoveStudy(StudyOf("1.2.3"), arriving.Data()), Exception);
    // The series is about to be split, and its comment must then be found in both halves.
    TSqlQuery(GetConnection(), "UPDATE dicseries SET seriescomment = 'left'").Exec();
    for (const auto& [path, content] : Pictures()) {
        QFile drawn(QFileInfo(path).path() + u'/'
            + CompanionFileName(QFileInfo(path).fileName(), Companion::Measurements));
        // Each companion contains the UID of its image, so that the check at the end can tell
        // whether it moved along with the right one.
        ASSERT_TRUE(drawn.open(QFile::WriteOnly) && drawn.write(ValueIn(path, tag::SOPInstanceUID).toUtf8()));
    }

    // Gives a line for each image: patient, study time, comment of the series and UID, sorted by
    // UID. The joins go from the patient down to the image, so an image whose chain of rows is
    // broken would be absent.
    const auto owners = [&] {
        QStringList images;
        TSqlQuery rows(GetConnection(),
            "SELECT pat.tag00100010, stud.tag00080030, ser.seriescomment, inst.tag00080018 FROM dicpat pat "
            "JOIN dicstud stud ON stud.dicpatid = pat.id JOIN dicseries ser ON ser.dicstudid = stud.id JOIN "
            "dicinstance inst ON inst.dicserid = ser.id ORDER BY inst.tag00080018");
        for (rows.Exec(); rows.Next();)
            images << QStringList{rows.GetText(0), rows.GetText(1), rows.GetText(2), rows.GetText(3)}.join(
                u' ');
        return images;
    };
    for (const QString& file : corrected) {
        const auto node = m_store.OpenStore(m_file);
        // The image is here already, under Jones. The first Store() must move it to Smith instead
        // of refusing it as a duplicate. The second one changes nothing more and must be refused.
        node->Store(file);
        EXPECT_EQ(ValueIn(node->GetResult().storagePath, tag::PatientName), "Smith");
        EXPECT_THROW(node->Store(file), EDBStoreSOPInstanceAlreadyExists);
    }
    // The study that Jones keeps now shows 114000. It was created with the time of the first
    // image, 101500, and has to take over that of the examination which is left.
    EXPECT_EQ(owners(),
        QStringList({"Smith 101500 left 1.1", "Smith 101500 left 1.2", "Smith 101500 left 1.3",
            "Jones 114000 left 1.9"}));
    EXPECT_EQ(Pictures().size(), 4U);
    for (const auto& [path, content] : Pictures()) {
        const QString uid = ValueIn(path, tag::SOPInstanceUID);
        EXPECT_EQ(ValueIn(path, tag::PatientName), uid == "1.9" ? "Jones" : "Smith");
        EXPECT_EQ(ReadAll(QFileInfo(path).path() + u'/'
                      + CompanionFileName(QFileInfo(path).fileName(), Companion::Measurements)),
            uid.toUtf8());
    }
}

// Several senders of corrected images may find at once that the study has to move.
TEST_F(Correcting, AStudyThatIsItsPatientsAlreadyStaysWhole)
{
    // The image is that of the owner himself, as if another sender had moved the study a moment
    // ago. Source and target are the same study then, and clearing away the source would delete
    // the images.
    TDicomObject image;
    image.LoadFromFile(Store({}));
    TCorrection().MoveStudy(StudyOf("1.2.3"), image.Data());
    EXPECT_EQ(Count("dicseries"), 1);
    EXPECT_EQ(Count("dicinstance"), 1);
}

// Unless the user has taken the correction back since, in the rows alone.
TEST_F(Correcting, FilesTellWhoseTheyAreAfterTheDatabaseWasRestored)
{
    for (const bool isRestored : {true, false}) {
        const QString file = Store({});
        const TDBPatient before = PatientNamed("Doe^Jane");
        TDBPatient now = before;
        now.patientName = "Roe^Rita";
        TCorrection().ChangePatient(before, now);
        // In both rounds the file says Roe^Rita and the row Doe^Jane. After the restored backup
        // nothing is known of a former name, so the file is believed and the row corrected. When
        // the user took the correction back himself, that is on record and the row stays. The file
        // is refused as a duplicate either way.
        if (isRestored) {
            TSqlQuery(GetConnection(), "UPDATE dicpat SET tag00100010 = 'Doe^Jane'").Exec();
            TSqlQuery(GetConnection(), "DELETE FROM formername").Exec();
        } else {
            TCorrection{.files = StoredFiles::Leave}.ChangePatient(now, before);
        }
        EXPECT_THROW(m_store.OpenStore(m_file)->Store(file), EDBStoreSOPInstanceAlreadyExists);
        const char* const owner = isRestored ? "Roe^Rita" : "Doe^Jane";
        EXPECT_EQ(Value("SELECT tag00100010 FROM dicpat").toString(), owner);
        m_store.DeletePatient({.patient = {{"7", owner}}}, true);
    }
}

// An account may not create it, or a backup of a former version was put back while the program runs.
TEST_F(Correcting, OnlyImagesOnDiscsNeedTheTableOfFormerOwners)
{
    Store({.patientName = "Roe", .patientID = "9", .study = "8", .series = "8.1", .instance = "8.2"});
    Store({});
    // From here on the former owner can't be noted. The image that follows must still get to Roe,
    // and later the part of Poe must join the study, so that the study 8 and this one remain.
    // Deleting the patient may not stumble over the table either.
    TSqlQuery(GetConnection(), "DROP TABLE formerowner").Exec();
    TCorrection().MoveStudy(StudyOf("1.2.3"), PatientNamed("Roe"));
    EXPECT_EQ(ValueIn(Store({.instance = "1"}), tag::PatientName), "Roe");
    Store({.patientName = "Poe", .patientID = "5", .series = "2", .instance = "2"});
    TDBStudy part;
    part.LoadByStudyInstanceUID("1.2.3", {}, {{"5", "Poe"}});
    TCorrection().MoveStudy(part, PatientNamed("Roe"));
    EXPECT_EQ(Count("dicstud"), 2);
    m_store.DeletePatient({.patient = {{"9", "Roe"}}}, true);
    EXPECT_EQ(Count("dicpat"), 0);
}

TEST_F(Correcting, WhatIsStoppedChangesNothingUntilItIsSaved)
{
    Store({});
    const TDBPatient before = PatientNamed("Doe^Jane");
    TDBPatient now = before;
    now.patientName = "Doe^John";
    const auto pictures = Pictures();
    // With Correct the stop comes from the progress call, when the only file has been written but
    // not yet put in its place. With Leave no file is written, so the stop is requested
    // beforehand. Both must end before onSaving is called.
    for (const auto files : {::StoredFiles::Correct, ::StoredFiles::Leave}) {
        std::stop_source stop;
        bool isSaved = false;
        TCorrection correction{.files = files, .stop = stop.get_token()};
        correction.onSaving = [&] { isSaved = true; };
        correction.onProgress = [&](int) { stop.request_stop(); }; // the last file is written
        if (files == ::StoredFiles::Leave)
            stop.request_stop();
        EXPECT_THROW(correction.ChangePatient(before, now), ECorrectionStopped);
        TDBPatient added;
        TDBStudy study;
        EXPECT_THROW(correction.AddStudy(added, study), ECorrectionStopped);
        EXPECT_FALSE(isSaved);
        EXPECT_EQ(Pictures(), pictures);
        EXPECT_EQ(PatientNamed("Doe*").patientName, "Doe^Jane");
        EXPECT_EQ(Count("dicpat"), 1);

        // A default token can't be stopped, so the same object can go on. Even a correction
        // without a difference reports that it is saving, which proves that the flag would have
        // been set above.
        correction.stop = {};
        correction.ChangePatient(before, before);
        EXPECT_TRUE(isSaved);
    }
}

// Pictures made from an open study go there, whatever has become of its patient since.
TEST_F(Correcting, AnOpenStudyIsFoundAgainUnlessOnlyAnotherPatientHasIt)
{
    Store({.patientID = "", .instance = "1"});
    // Asks with the name Doe^Jane and a patient ID as they were when the study was opened, and
    // returns the present ID of the patient who was found, or "none".
    const auto find = [&](const QString& patientID) {
        const auto study = FindOpenedStudy(
            {.patient = {{patientID, "Doe^Jane"}}, .studyInstanceUID = "1.2.3"}, GetConnection());
        if (!study)
            return std::string("none");
        TDBPatient patient;
        patient.LoadByID(study->patientDBID);
        return patient.patientID.toStdString();
    };
    const TDBPatient before = PatientNamed("Doe^Jane");
    TDBPatient now = before;
    now.patientID = "17";
    TCorrection{.files = StoredFiles::Leave}.ChangePatient(before, now);
    EXPECT_EQ(find(""), "17") << "it was corrected";
    EXPECT_EQ(find("99"), "none") << "an anonymous copy keeps the UIDs";

    // Now two patients have a study with this UID. The ID 18 selects its own. The empty ID belongs
    // to neither row, but the file of the first image was left as it was and still lacks an ID,
    // which leads to patient 17.
    Store({.patientID = "18", .instance = "2"});
    EXPECT_EQ(find("18"), "18");
    EXPECT_EQ(find(""), "17") << "its image says so";
    m_store.DeletePatient({.patient = {{"18", "Doe^Jane"}}}, true);
    EXPECT_EQ(find("18"), "none") << "he has gone, and the other one stays";

    // Two corrections in a row, from 17 to 19 and on to 20, this time with the file. Whoever
    // opened the study before either of them has to arrive at 20.
    TDBPatient later = now;
    for (const char* id : {"19", "20"}) {
        later.patientID = id;
        TCorrection().ChangePatient(PatientNamed("Doe^Jane"), later);
    }
    for (const char* former : {"", "19"})
        EXPECT_EQ(find(former), "20") << "the file was corrected too, twice";
}

TEST_F(Correcting, OneFileThatCannotBeCorrectedKeepsAllAsTheyAre)
{
    QStringList files;
    // Of 50 files it is the thirtieth, files[29], that makes the trouble: 29 have been dealt with
    // by then and 20 are still to come.
    for (int i = 1; i <= 50; ++i)
        files << Store({.instance = "1.2." + QString::number(i)});
    const TDBPatient before = PatientNamed("Doe^Jane");
    TDBPatient now = before;
    now.patientName = "Doe^John";
    auto pictures = Pictures();
    // Runs a correction that has to fail and checks that it names the file at fault, that all
    // pictures have their former contents, that no originals are left over and that the row is
    // unchanged.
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
            exchange.Add(file, [&](const QString&, const QString& target) {
                // Nothing is written for this one file, so its replacement is lacking when
                // Commit() wants to put it in place, and the files exchanged before it have to
                // return.
                if (file != files[29])
                    QFile::copy(files[0], target);
            });
        WithStoreAccess(m_file, [&](const IConnection& connection) {
            exchange.Commit(connection, [&] { TDBPatient(now).Save(connection); });
        });
    });
    expectUnchanged("the rows can't be changed", [&] {
        TFileExchange exchange(m_file, m_backups);
        for (const QString& file : files)
            exchange.Add(file, [&](const QString&, const QString& target) { QFile::copy(files[0], target); });
        WithStoreAccess(m_file, [&](const IConnection& connection) {
            // Commit() changes the rows after it has exchanged the files, as the check inside
            // shows. An exception at this point is the latest possible failure: all 50 files must
            // be put back and the saved patient undone.
            exchange.Commit(connection, [&] {
                TDBPatient(now).Save(connection);
                EXPECT_EQ(ReadAll(files[1]), ReadAll(files[0])) << "all are replaced by now";
                throw Exception(files[29]);
            });
        });
    });

    // Cut off in the middle of its header.
    QFile damaged(files[29]);
    ASSERT_TRUE(damaged.resize(damaged.size() / 2));
    // The damaged file is the expected state from now on. A correction has to leave even that one
    // as it finds it.
    pictures[files[29]] = ReadAll(files[29]);
    expectUnchanged("a damaged file", [&] { TCorrection().ChangePatient(before, now); });
    ASSERT_TRUE(damaged.remove());
    pictures.erase(files[29]);
    expectUnchanged("a missing file", [&] { TCorrection().ChangePatient(before, now); });
}

// Another workstation has replaced the file while it is read, and then fails.
TEST_F(Correcting, AnUndoneCorrectionLeavesNothingInTheNextOne)
{
    const QString file = Store({});
    const QByteArray original = ReadAll(file);
    const QTemporaryDir otherDisk("/dev/shm/korvu_correction");
    // The second folder is on another file system, where a hard link to the image is impossible
    // and the original has to be copied.
    for (const QString& backups : {m_backups, otherDisk.filePath("Original/")}) { // with links and copies
        TFileExchange exchange(m_file, backups);
        QByteArray read;
        // While this exchange reads its source, a second one replaces the same file and then
        // undoes it. The source must go on giving the original, although the file in its place
        // reads "wrong" at that moment. Otherwise the foreign contents would get into the
        // corrected file.
        exchange.Add(file, [&](const QString& source, const QString& target) {
            TFileExchange other(m_file, m_backups);
            other.Add(file, [](const QString&, const QString& corrected) {
                QFile wrong(corrected);
                EXPECT_TRUE(wrong.open(QFile::WriteOnly) && wrong.write("wrong") == 5);
            });
            const auto readAndFail = [&] {
                EXPECT_EQ(ReadAll(file), "wrong");
                read = ReadAll(source);
                throw Exception("too late");
            };
            EXPECT_THROW(WithStoreAccess(m_file,
                             [&](const IConnection& connection) { other.Commit(connection, readAndFail); }),
                Exception);
            QFile::copy(source, target);
        });
        EXPECT_EQ(read, original);
        EXPECT_EQ(ReadAll(file), original);
        // The file counts as part of this exchange although it was replaced and put back in the
        // meantime.
        EXPECT_TRUE(exchange.Has(file));
    }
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
    // Runs in the middle of the correction, once, as the path is set by then. It adds an image
    // under the former name and deletes one that was to be corrected. The new one must be
    // corrected as well, and the loss of the other may not make the whole fail.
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
    // One original for each of the two images that are left, and none for the deleted one.
    EXPECT_EQ(Kept().size(), 2);
}

TEST_F(Correcting, AStudyIsCorrectedHoweverLongItArrives)
{
    constexpr int kComing = 30;
    int number = 0;
    const auto store = [&] { Store({.instance = "1." + QString::number(++number)}); };
    store();
    const TDBPatient before = PatientNamed("Doe^Jane");
    TDBPatient now = before;
    now.patientName = "Doe^John";
    TCorrection correction;
    // Each written file brings another image, so a correction that just ran after the new ones
    // wouldn't end before all 30 are there. It has to keep others from storing at some point, and
    // must be through before that number is reached.
    correction.onProgress = [&](int) {
        if (number < kComing)
            store();
    };
    correction.ChangePatient(before, now);
    EXPECT_LT(number, kComing) << "it had to end first";
    for (const auto& [path, content] : Pictures())
        EXPECT_EQ(ValueIn(path, tag::PatientName), "Doe^John");
}

// As while the patient's images are being sent.
TEST_F(Correcting, ManyImagesAreCorrectedThoughOthersChangeTheirRows)
{
    for (int i = 1; i <= 25; ++i)
        Store({.instance = "1." + QString::number(i)});
    // The trigger fires when the patient's row is updated and changes the rows of all images in a
    // transaction of its own, which collides with the correction. The sequence limits how often:
    // set to -2, GEN_ID gives -1, 0 and then 1, so two attempts meet a conflict and the third
    // doesn't. It keeps counting although the attempts are rolled back, as sequences stand outside
    // transactions.
    TSqlQuery(GetConnection(), "CREATE SEQUENCE others").Exec();
    TSqlQuery(GetConnection(),
        "CREATE TRIGGER others FOR dicpat BEFORE UPDATE AS BEGIN IF (GEN_ID(others, 1) <= 0) THEN "
        "IN AUTONOMOUS TRANSACTION DO UPDATE dicinstance SET filesize = 1; END")
        .Exec();
    const TDBPatient before = PatientNamed("Doe^Jane");
    TDBPatient now = before;
    now.patientName = "Doe^John";
    const auto pictures = Pictures();
    const auto correct = [&](int conflicts) {
        TSqlQuery(GetConnection(), QStringLiteral("SET GENERATOR others TO %1").arg(-conflicts)).Exec();
        std::stop_source stop;
        int written = 0;
        TCorrection correction{.stop = stop.get_token()};
        correction.onProgress = [&](int) {
            // More than 250 files are ten passes over the 25 images. A correction that doesn't
            // give up by itself is stopped there, and so ends with another exception than the one
            // expected for 100 conflicts.
            if (++written > 250)
                stop.request_stop(); // it would go on for ever
        };
        correction.ChangePatient(before, now);
    };
    EXPECT_THROW(correct(100), EDataBaseError);
    EXPECT_EQ(Pictures(), pictures);
    EXPECT_EQ(Kept(), QStringList());
    // Two conflicts must be overcome by trying again. The failed run before has to have left files
    // and folder clean for that.
    correct(2);
    for (const auto& [path, content] : Pictures())
        EXPECT_EQ(ValueIn(path, tag::PatientName), "Doe^John");
    EXPECT_EQ(PatientNamed("Doe*").patientName, "Doe^John");
}

namespace {

// One of several workstations that share a database and its images.
class Workstation : public TestApplication
{
public:
    // The workstations share the folder with database and images, but each has a main folder of
    // its own by its number, in which it keeps its originals. The parent finds them there with
    // OriginalsOf().
    Workstation(const QString& folder, const QString& number)
        : TestApplication(folder, qEnvironmentVariable("DATABASE_TEST_SERVER"))
        , m_mainFolder(folder + "/Workstation" + number + '/')
    {
        SetDatabaseAccount({"SYSDBA", qEnvironmentVariable("KORVU_DB_PASSWORD")});
    }
    QString GetMainDir() const override { return m_mainFolder; }

private:
    QString m_mainFolder;
};

}

// Runs in a program of its own, until that is killed. One workstation changes the name, the other the date of
// birth.
TEST(CorrectingVictim, DISABLED_CorrectsForEver)
{
    ProgramArguments(); // both share the data folder, and so the database file
    const QString number = qEnvironmentVariable(kVictimNumber);
    const ScopedService<IApplication> application(
        std::make_shared<Workstation>(qEnvironmentVariable(kVictimFolder), number));
    for (int i = 0;; ++i) {
        TDBPatient before;
        // Searched by the ID alone, since the other victim may have changed the name since the
        // last round.
        before.LoadByNameAndID("*", "7");
        TDBPatient now = before;
        if (number == "0")
            now.patientName = "Doe^" + QString::number(i);
        else
            now.birthDate = QDate(1950, 1, 1).addDays(i);
        try {
            TCorrection().ChangePatient(before, now);
        } catch (const Exception& error) {
            // When the other victim changed the patient between loading and correcting, the
            // correction is refused with this message, and the next round begins with fresh data.
            // Any other error ends the victim.
            ASSERT_EQ(error.Message(), "#51400") << "only the other one may have been quicker";
        }
        if (i == 0) {
            // Tells the parent that one whole round is done. The output goes into a pipe and is
            // buffered, so without fflush() the parent would wait in vain.
            puts("working");
            fflush(stdout);
        }
    }
}

// With the files exchanged and the rows not committed, or with both done and nothing tidied up.
TEST(CorrectingVictim, DISABLED_DiesInTheMiddle)
{
    const auto application = std::make_shared<Workstation>(
        qEnvironmentVariable(kVictimFolder), qEnvironmentVariable(kVictimNumber));
    const ScopedService<IApplication> service(application);
    const QString database = application->GetDatabaseFile();
    const bool isCommitted = qEnvironmentVariable(kVictimMoment) == "committed";
    TFileExchange exchange(database, OriginalsFolder());
    TSqlFilter images;
    images.Add("pat.tag00100020 = '7'");
    for (const FoundImage& image : FindImages(images)) {
        const QString file = GetPaths().FindFullPath(image.file, false)->GetFullImagePath();
        exchange.Add(file, [&](const QString& original, const QString& target) {
            TDICOMObjModifier modifier(original);
            modifier.SetValue(tag::PatientName, "Doe^Dead");
            modifier.SaveToFile(target);
        });
    }
    WithStoreAccess(database, [&](const IConnection& connection) {
        exchange.Commit(connection, [&] {
            // Commit() has exchanged the files when it calls this. _exit() runs no destructors, so
            // nothing is undone, the transaction stays uncommitted and the list of the exchange
            // remains for Recover().
            if (!isCommitted)
                _exit(0);
            TSqlQuery(connection, "UPDATE dicpat SET tag00100010 = 'Doe^Dead' WHERE tag00100020 = '7'")
                .Exec();
        });
    });
    // The rows are committed by now, and the program ends before the destructors could tidy up.
    _exit(0);
}

// Beside other workstations, which are killed.
class CorrectingWithOthers : public Correcting
{
protected:
    void StoreImages(int count)
    {
        for (int i = 1; i <= count; ++i)
            m_files << Store({.instance = "1.2." + QString::number(i)});
    }
    void RemoveImages()
    {
        // From the images up to the patients, so that no row is deleted while others still refer
        // to it. The files have to go as well, since the later checks compare their number with
        // that of the rows.
        for (const char* table : {"dicinstance", "dicseries", "dicstud", "dicpat"})
            TSqlQuery(GetConnection(), QString("DELETE FROM ") + table).Exec();
        for (const auto& [path, content] : Pictures())
            QFile::remove(path);
        m_files.clear();
    }
    void KillInTheMiddle(const char* moment, const QString& number = "0", const QString& folder = {})
    {
        // Closes the idle attachments of this process before another program works with the same
        // database.
        GetConnectionPool().DropIdleConnections();
        OtherProgram victim("--gtest_filter=CorrectingVictim.DISABLED_DiesInTheMiddle",
            std::map<QString, QString>{{kVictimFolder, folder.isEmpty() ? m_folder.path() : folder},
                {kVictimMoment, moment}, {kVictimNumber, number}});
        ASSERT_TRUE(victim.process.waitForFinished());
        // Proves that the victim got as far as exchanging the files, or the tests would examine a
        // recovery with nothing to recover. The failure shows what the victim printed.
        ASSERT_EQ(ValueIn(m_files[0], tag::PatientName), "Doe^Dead") << victim.process.readAll().constData();
    }
    QString OriginalsOf(const char* number) const
    {
        return m_folder.filePath(QString("Workstation%1/Original/").arg(number));
    }

    void ExpectRowsAndFilesAgree(const std::string& what)
    {
        // Takes each image from its row, finds the file and compares name and date of birth with
        // the patient's row. It doesn't ask which state has won, only that both sides have the
        // same one. An invalid date gives an empty text, like a file without one. No rows may be
        // left in the table of corrections.
        const std::vector<FoundImage> images = FindImages(TSqlFilter());
        for (const FoundImage& image : images) {
            TDBPatient patient;
            patient.LoadByID(image.record.patientDBID);
            const QString file = GetPaths().FindFullPath(image.file, false)->GetFullImagePath();
            ASSERT_EQ(ValueIn(file, tag::PatientName), patient.patientName) << what;
            ASSERT_EQ(ValueIn(file, tag::PatientBirthDate), patient.birthDate.toString("yyyyMMdd")) << what;
        }
        EXPECT_EQ(Pictures().size(), images.size()) << what;
        EXPECT_EQ(Count("correction"), 0) << what;
    }

    QStringList m_files;
};

TEST_F(CorrectingWithOthers, WhatStrangersDidAfterAKillStays)
{
    StoreImages(3);
    KillInTheMiddle("replaced");

    // A program that knows nothing of corrections changes one of the images and deletes the next.
    TDICOMObjModifier modifier(m_files[0]);
    modifier.SetValue(tag::PatientName, "Doe^Other");
    // The change is written beside the image and renamed into its place, so a new file stands
    // there and not the one that the victim put in.
    modifier.SaveToFile(m_files[0] + ".other");
    QFile::remove(m_files[0]);
    QFile::rename(m_files[0] + ".other", m_files[0]);
    QFile::remove(m_files[1]);

    // Recover() may put back only what is still as the victim left it. The first image keeps the
    // stranger's name, the second stays deleted, and the third gets its former name back.
    TFileExchange::Recover(OriginalsOf("0"));
    EXPECT_EQ(ValueIn(m_files[0], tag::PatientName), "Doe^Other");
    EXPECT_EQ(ValueIn(m_files[2], tag::PatientName), "Doe^Jane");
    EXPECT_EQ(Pictures().size(), 2U);
}

TEST_F(CorrectingWithOthers, RowsAndFilesAgreeWhateverIsDoneAfterAKill)
{
    const auto changeBirthDate = [] {
        // With a wildcard, since the row says Doe^Jane after the moment "replaced" and Doe^Dead
        // after "committed".
        const TDBPatient before = PatientNamed("Doe*");
        TDBPatient now = before;
        now.birthDate = QDate(1960, 2, 3);
        TCorrection().ChangePatient(before, now);
    };
    // Each of these meets the files as the dead program left them, before anybody has called
    // Recover(). The last case kills a second workstation on top of the first, so that two
    // unfinished exchanges concern the same files.
    const struct
    {
        const char* name;
        std::function<void()> work;
    } cases[] = {
        {"the birth date changes", changeBirthDate},
        {"the study moves", [] { TCorrection().MoveStudy(StudyOf("1.2.3"), PatientNamed("Roe")); }},
        {"an image is deleted", [&] { m_store.DeleteInstance({.sopInstanceUID = "1.2.2"}, true); }},
        {"another one is killed too", [&] { KillInTheMiddle("replaced", "1"); }},
    };
    for (const char* moment : {"replaced", "committed"}) {
        for (const auto& other : cases) {
            const std::string what = std::string(moment) + ", " + other.name;
            RemoveImages();
            StoreImages(3);
            Store({.patientName = "Roe", .patientID = "9", .study = "8", .series = "8.1", .instance = "8.2"});
            KillInTheMiddle(moment);
            // The work comes before the recovery on purpose: a late Recover() may not overwrite
            // what was done since.
            other.work();
            TFileExchange::Recover(OriginalsOf("0"));
            TFileExchange::Recover(OriginalsOf("1"));
            ExpectRowsAndFilesAgree(what);
        }
    }
}

TEST_F(CorrectingWithOthers, WhoOpensImagesSeesThemUnderTheNameOfTheirRow)
{
    StoreImages(3);
    KillInTheMiddle("replaced");
    QStringList names;
    // Nobody calls Recover() here. Opening the study has to notice the unfinished exchange by
    // itself, or the user would see Doe^Dead while the row says Doe^Jane.
    m_store.ForEachImage({.studyInstanceUID = "1.2.3"},
        [&](const QString& file, const QString&, const QString&, const QString&) {
            names << ValueIn(file, tag::PatientName);
        });
    EXPECT_EQ(names, QStringList(3, "Doe^Jane"));
}

// The shares of a file server bear other names on other workstations.
TEST_F(CorrectingWithOthers, OriginalsAreFoundWhereverTheFolderIsMounted)
{
    StoreImages(3);
    const QTemporaryDir elsewhere;
    const QString mount = elsewhere.filePath("mount");
    // The link plays the mounted share. The victim knows the images and its originals only by
    // paths through it, and once it is removed those lead nowhere. The same files have to be found
    // by way of the real folder. Removing the link leaves the folder itself alone.
    ASSERT_TRUE(QFile::link(m_folder.path(), mount));
    KillInTheMiddle("replaced", "0", mount);
    ASSERT_TRUE(QFile::remove(mount));
    Store({.instance = "1.3"}); // anything that changes images
    ExpectRowsAndFilesAgree("at once");
}

TEST_F(CorrectingWithOthers, KilledProgramsLeaveRowsAndFilesTogether)
{
    // Forty images make a correction last long enough for a kill to fall into it.
    StoreImages(40);
    int unfinished = 0;
    for (int round = 0; round < 6; ++round) {
        GetConnectionPool().DropIdleConnections();
        std::array<std::optional<OtherProgram>, 2> victims;
        for (int i = 0; i < 2; ++i)
            victims[i].emplace("--gtest_filter=CorrectingVictim.DISABLED_CorrectsForEver",
                std::map<QString, QString>{{"TEST_DATA", GetExeDir()}, {kVictimFolder, m_folder.path()},
                    {kVictimNumber, QString::number(i)}});
        for (auto& victim : victims)
            for (QByteArray output; !output.contains("working"); output += victim->process.readAll())
                ASSERT_TRUE(victim->process.waitForReadyRead(100000)) << output.constData();
        for (auto& victim : victims) {
            // The victim doesn't end by itself, so this is just a pause: 0 ms in the first round,
            // 65 ms in the last. The second victim works on alone while the first is being killed.
            victim->process.waitForFinished(13 * round); // another moment each time
            victim->process.kill();
            victim->process.waitForFinished();
        }
        // The order of recovery alternates: 0 and 1 in even rounds, 1 and 0 in odd ones. The
        // outcome may not depend on who comes back first.
        for (const int number : {round % 2, 1 - round % 2}) {
            const QString originals = OriginalsOf(number == 0 ? "0" : "1");
            // A list that is still there belongs to a correction that was cut short. Their sum
            // over all rounds shows at the end whether the kills hit anything, and after Recover()
            // none may be left.
            unfinished += static_cast<int>(QDir(originals).entryList({"*.exchange"}).size());
            TFileExchange::Recover(originals);
            EXPECT_EQ(QDir(originals).entryList({"*.exchange"}), QStringList());
        }
        ExpectRowsAndFilesAgree("in round " + std::to_string(round));
    }
    EXPECT_GT(unfinished, 0) << "no kill came in the middle of a correction";
}
