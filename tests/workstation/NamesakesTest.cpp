// Patients of one name who have no ID, as animals often have none, and the unknown ones of an emergency room.
// What is done with one of them leaves the other alone.

#include "acquisition/run/ScanOrder.h"
#include "browser/BrowserTexts.h"
#include "browser/correct/PatientCommands.h"
#include "browser/rows/Columns.h"
#include "browser/rows/StudyRows.h"
#include "browser/sources/DatabaseSource.h"
#include "data/container/TestWindows.h"
#include "database/StoreFixture.h"
#include "database/correct/Corrections.h"
#include "database/store/SendJobs.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "routing/queue/JobImages.h"
#include "support/ScopedService.h"
#include "support/WaitFor.h"

#include <QApplication>
#include <QDialog>
#include <QLabel>
#include <QTimer>

namespace {

// With an empty ID, only the birth date or a study can tell two patients of this name apart.
const PatientIdentity kRex{.id = "", .name = "Smith^Rex"};

// Works on a real store with two patients called Smith^Rex. StoreBoth() sets them up, List() shows
// them as the browser does, RowOf() picks one by his study, and Stored() tells what database and
// files hold afterwards.
class NamesakesWithoutID : public StoreFixture
{
protected:
    // Otherwise each Delete() would open a question and wait for an answer. The test that needs
    // the question turns it on again.
    NamesakesWithoutID() { GUIConfig().SuppressDeleteConfimDialog = true; }
    ~NamesakesWithoutID() override { GUIConfig().SuppressDeleteConfimDialog = false; }

    // Stores a series of one image, whose instance is the series with ".1" added: 1.1 gives 1.1.1.
    // An empty birth date stands for a file that lacks it.
    void StoreSeries(const char* study, const char* series, const char* birthDate)
    {
        Store({.patientName = kRex.name,
            .patientID = kRex.id,
            .study = study,
            .series = series,
            .instance = QString(series) + ".1",
            .others = {{tag::PatientBirthDate, birthDate}}});
    }

    // Study 1 is of the one born in 2015, and study 2 of the other, whose second series lacks the date.
    void StoreBoth()
    {
        StoreSeries("1", "1.1", "20150101");
        StoreSeries("2", "2.1", "20180101");
        // Only the study ties this image to the patient born in 2018.
        StoreSeries("2", "2.2", "");
    }

    // "1: Smith^Rex 2015 (20150101)": each series with the patient of its row and the date in its file.
    QString Stored() const
    {
        QStringList series;
        // An empty filter finds all images, so nothing left behind or changed by mistake goes
        // unnoticed.
        for (const FoundImage& image : FindImages(TSqlFilter())) {
            TDBPatient patient;
            patient.LoadByID(image.record.patientDBID);
            TDicomObject file;
            // Reads the file itself, since a correction has to reach it as well as the database.
            file.LoadFromFile(ExpectedPath(image.file));
            // The ID follows the name without a space, as in "Smith^Rex17". An unknown birth date
            // gives no year, which leaves two spaces: "Smith^Rex  ()".
            series << QStringLiteral("%1: %2%3 %4 (%5)")
                          .arg(image.record.seriesInstanceUID, patient.patientName, patient.patientID,
                              patient.birthDate.toString("yyyy"),
                              file.Data().GetString(tag::PatientBirthDate));
        }
        // Makes the result independent of the order in which the database answers. Within one
        // series, "()" comes before a date in brackets.
        series.sort();
        return series.join(", ");
    }

    // The list with patients as its top rows. The user may have taken the dates out of it.
    void List()
    {
        BrowserLayout layout{.viewKind = vkPatientView, .headers = DatabaseColumns()};
        // Without this column the namesakes look alike in the list, so whatever is done with a row
        // must tell them apart by other means.
        std::erase_if(layout.headers[PatientHeader],
            [](const TTagItem& column) { return column.tag == tag::PatientBirthDate; });
        m_rows.SetLayout(layout);
        m_rows.SetSource(std::make_shared<TDicomDBSource>());
        m_rows.Query({});
        ASSERT_TRUE(WaitFor([this] { return !m_rows.IsSearching(); }));
        // The studies below a patient are fetched only on demand, and RowOf() needs them. This is
        // a search of its own, hence the second wait.
        for (int i = 0; i < m_rows.GetTopRowCount(); ++i)
            m_rows.FindChildren(m_rows.index(i, 0));
        ASSERT_TRUE(WaitFor([this] { return !m_rows.IsSearching(); }));
    }
    // The row of the patient below whom the study is listed, and no other.
    TStudyRows::Choice RowOf(const QString& study)
    {
        for (int i = 0; i < m_rows.GetTopRowCount(); ++i) {
            TQuerySet* const row = m_rows.GetRow(m_rows.index(i, 0));
            // A patient with more than one study is passed over. Were the two namesakes merged
            // into one row, it would have two children and match neither study.
            if (row->children.size() == 1
                && ValueOf(row->children.front()->items, tag::StudyInstanceUID) == study)
                return {row};
        }
        throw Exception(QStringLiteral("Nobody has only study %1.").arg(study));
    }

    // The one whose row comes first in the list.
    TStudyRows::Choice FirstRow() { return {m_rows.GetRow(m_rows.index(0, 0))}; }

    // Gives the patient of this study the ID 17 and a birth date one year later, so 2015 becomes
    // 2016. The study in the keys decides which of the namesakes is meant.
    void Correct(const QString& study)
    {
        const TImageKeys keys{.patient = kRex, .studyInstanceUID = study};
        const TDBPatient before = FindPatient(keys);
        TDBPatient now = before;
        now.patientID = "17";
        now.birthDate = now.birthDate.addYears(1);
        TCorrection().ChangePatient(before, now);
    }

    // Goes the way of a scan: finds patient and study, makes an order of them and brings it up to
    // date with the database. The year tells which namesake the scan would belong to.
    static QString BirthYearForScan(const QString& study)
    {
        const StudiesOfPatient found = FindStudies(kRex, {study});
        const auto wanted = std::ranges::find(found.studies, study, &TDBStudy::studyInstanceUID);
        if (wanted == found.studies.end())
            return "nobody";
        ScanOrder order{
            .patient = found.patient, .study = *wanted, .database = found.database, .scanner = {}};
        return AsStoredNow(order).patient.birthDate.toString("yyyy");
    }

    // The store belongs to the fixture, so the pointer handed out must not delete it; hence the
    // empty deleter.
    ScopedService<IDataBase> m_storeService{std::shared_ptr<IDataBase>(&m_store, [](IDataBase*) {})};
    // Declared after the service and so destroyed before it, while the database is still there for
    // it.
    TStudyRows m_rows;
};

}

TEST_F(NamesakesWithoutID, StayApartWhateverIsDoneWithOne)
{
    const QString first = "1.1: Smith^Rex 2015 (20150101)";
    const QString second = "2.1: Smith^Rex 2018 (20180101), 2.2: Smith^Rex 2018 ()";
    const QString both = first + ", " + second;
    const struct
    {
        const char* name;
        std::function<QString()> act; // tells what it found
        QString found;
        // What Stored() must tell after the action, so that a right answer with a wrong side
        // effect also fails.
        QString stored;
    } kCases[] = {
        {"stored", [] { return QString(); }, "", both},
        {"more of the first one",
            [this] {
                // Still two patients: name and birth date place the new study with the first one.
                StoreSeries("3", "3.1", "20150101");
                return QString::number(Count("dicpat"));
            },
            "2", both + ", 3.1: Smith^Rex 2015 (20150101)"},
        {"a study whose first image lacks the date",
            [this] {
                const auto store = [this](const char* series, const char* birthDate) {
                    Store({.patientName = kRex.name,
                        .patientID = "",
                        .study = "3",
                        .series = series,
                        .instance = QString(series) + ".1",
                        .others = {{tag::PatientBirthDate, birthDate}}});
                    return QString::number(Count("dicpat"));
                };
                // The image without a date makes a third patient. The next one, of the same study,
                // has the date of the second namesake, and both images go to him: first 3
                // patients, then 2, joined as "32".
                const QString unknown = store("3.1", "");
                return unknown + store("3.2", "20180101");
            },
            "32", both + ", 3.1: Smith^Rex 2018 (), 3.2: Smith^Rex 2018 (20180101)"},
        {"a series whose first image lacks the date",
            [this] {
                // As before, but the date comes with a second image of the same series, so the
                // series has to move along with it.
                StoreSeries("3", "3.1", "");
                Store({.patientName = kRex.name,
                    .patientID = "",
                    .study = "3",
                    .series = "3.1",
                    .instance = "3.1.2",
                    .others = {{tag::PatientBirthDate, "20180101"}}});
                return QString::number(Count("dicpat"));
            },
            "2", both + ", 3.1: Smith^Rex 2018 (), 3.1: Smith^Rex 2018 (20180101)"},
        {"listed and opened",
            [this] {
                List();
                QStringList images;
                const auto add = [&](const QString&, const QString&, const QString& image, const QString&) {
                    images << image;
                };
                // Keys that held only name and ID would also bring the images of study 2.
                m_store.ForEachImage(TStudyRows::KeysOf(RowOf("1")), add);
                return images.join(' ');
            },
            "1.1.1", both},
        {"the first deleted",
            [this] {
                List();
                m_rows.Delete({RowOf("1")});
                return QString::number(m_rows.GetTopRowCount());
            },
            "1", second},
        {"the first exported",
            [this] {
                List();
                QStringList images;
                const auto add = [&](const QString&, const QString&, const QString& image, const QString&) {
                    images << image;
                };
                // The images arrive in the background. The callback writes to a local list, so
                // this must not return before the retrieval has ended.
                m_rows.Move({RowOf("1")}, MoveTarget::Callback, add);
                EXPECT_TRUE(WaitFor([this] { return !m_rows.IsRetrieving(); }));
                return images.join(' ');
            },
            "1.1.1", both},
        {"one sent whose name others may get before the job begins",
            [this] {
                // Leaves only the patient born in 2018, who then gets study 3. His row has two
                // studies, which RowOf() would not accept, so FirstRow() is used. The 2 keys keep
                // the job to his studies, even if a namesake comes later.
                m_store.DeleteStudy({.studyInstanceUID = "1"}, false);
                StoreSeries("3", "3.1", "20180101");
                List();
                return QString::number(KeysForJobs(TStudyRows::KeysOf(FirstRow()), GetConnection()).size());
            },
            "2", second + ", 3.1: Smith^Rex 2018 (20180101)"},
        {"the second sent before the first came",
            [this] {
                m_store.DeleteStudy({.studyInstanceUID = "1"}, false);
                List();
                // The keys are made while there is just one patient of this name, and the other
                // one is stored before the job looks for its images.
                const auto keys = KeysForJobs(TStudyRows::KeysOf(FirstRow()), GetConnection());
                StoreSeries("1", "1.1", "20150101");
                TSendJob job;
                job.database = m_file;
                job.images = keys.front();
                job.images.birthDate.reset(); // jobs don't keep it
                // One key and two images, 2.1.1 and 2.2.1. A third would be the one of the patient
                // who came later.
                return QStringLiteral("%1 %2").arg(keys.size()).arg(FindJobImages(job).total);
            },
            "1 2", both},
        {"the second sent",
            [this] {
                List();
                QStringList studies;
                // Only the study of the chosen row may turn up here, not that of his namesake.
                for (const TImageKeys& keys : KeysForJobs(TStudyRows::KeysOf(RowOf("2")), GetConnection()))
                    studies << keys.studyInstanceUID;
                return studies.join(' ');
            },
            "2", both},
        {"the first corrected",
            [this] {
                // Row and file both move to 2016, and the other patient's two series keep their
                // dates.
                Correct("1");
                return QString();
            },
            "", "1.1: Smith^Rex17 2016 (20160101), " + second},
        {"the second corrected",
            [this] {
                // The file that had no birth date gets one as well, because the patient's date is
                // written to all of his files.
                Correct("2");
                return QString();
            },
            "", first + ", 2.1: Smith^Rex17 2019 (20190101), 2.2: Smith^Rex17 2019 (20190101)"},
        {"scanned for", [] { return BirthYearForScan("1") + BirthYearForScan("2"); }, "20152018", both},
    };
    // Each case starts from the same two patients and clears up after itself, so cases can be
    // added or moved freely.
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        StoreBoth();
        // RowOf() throws if the namesakes have been mixed up. Caught here, that fails only this
        // case, and the studies are still deleted for the next one.
        try {
            EXPECT_EQ(c.act().toStdString(), c.found.toStdString());
        } catch (const Exception& error) {
            ADD_FAILURE() << error.what();
        }
        EXPECT_EQ(Stored().toStdString(), c.stored.toStdString());
        // The range covers every study that a case may add; deleting one that isn't there does
        // nothing.
        for (const char* study : {"1", "2", "3", "4"})
            m_store.DeleteStudy({.studyInstanceUID = study}, false);
        // A patient left over would be found by the cases that follow, so the test stops here.
        ASSERT_EQ(Count("dicpat"), 0);
    }
}

// "Edit patient" would give all of them one name, and one ID.
TEST_F(NamesakesWithoutID, AreNamedBeforeAllTheirStudiesAreCorrected)
{
    // Two studies without a date and two of 2015 make two patients of this name, with two studies
    // each.
    StoreSeries("1", "1.1", "");
    StoreSeries("2", "2.1", "20150101");
    StoreSeries("3", "3.1", "");
    StoreSeries("4", "4.1", "20150101");
    TestWindows window(1);
    for (const char* study : {"1", "2"}) {
        const TMessageAnswers user({Answer::Cancel});
        EXPECT_FALSE(EditPatient({.patient = kRex, .studyInstanceUID = study}, window, nullptr));
        // The question counts the studies of the patient concerned: 2, not all 4 under this name.
        // After Cancel, nothing is edited.
        EXPECT_EQ(user.Texts(), QStringList(Text(text::StudiesWithoutID).arg(2)));
    }

    // The third one came while the user was typing.
    const TDBPatient unknown = FindPatient({.patient = kRex, .studyInstanceUID = "1"});
    TDBPatient now = unknown;
    now.patientID = "17";
    std::vector<int> studies = FindStudyIds(unknown.id, GetConnection());
    // Stands for the list of studies the user had agreed to, which is shorter than what the
    // database now holds.
    studies.pop_back();
    // Studies that the user hasn't seen must not be changed along with the others, so the
    // correction is refused as a whole, as Stored() confirms below.
    EXPECT_THROW(TCorrection().ChangePatient(unknown, now, studies), Exception);
    EXPECT_EQ(Stored().toStdString(),
        "1.1: Smith^Rex  (), 2.1: Smith^Rex 2015 (20150101), 3.1: Smith^Rex  (), 4.1: Smith^Rex 2015 "
        "(20150101)");

    // An emergency room gives all of them one ID.
    for (const char* study : {"5", "6"})
        Store(
            {.patientName = "Unknown", .patientID = "0", .study = study, .series = study, .instance = study});
    const TMessageAnswers user({Answer::Cancel});
    EXPECT_FALSE(EditPatient({.patient = {{"0", "Unknown"}}, .studyInstanceUID = "5"}, window, nullptr));
    // Having an ID doesn't spare the question when two studies share it under one name.
    EXPECT_EQ(user.Texts().size(), 1);
}

TEST_F(NamesakesWithoutID, AreListedAndDeletedAlsoWithoutAName)
{
    StoreSeries("1", "1.1", "20150101");
    Store({.patientName = "", .patientID = "", .study = "2", .series = "2.1", .instance = "2.1.1"});
    List();
    // The patient with neither name nor ID has a row of his own; he is not left out and not put
    // together with Rex.
    ASSERT_EQ(m_rows.GetTopRowCount(), 2);
    m_rows.Delete({RowOf("2")});
    EXPECT_EQ(Stored().toStdString(), "1.1: Smith^Rex 2015 (20150101)");
}

// The list is older than the rows, and somebody else comes while the user is asked.
TEST_F(NamesakesWithoutID, AreNotDeletedWithThoseWhomTheUserWasAskedAbout)
{
    StoreSeries("1", "1.1", "");
    const auto storeBella = [this](const char* study) {
        Store({.patientName = "Smith^Bella",
            .patientID = "",
            .study = study,
            .series = study,
            .instance = study});
    };
    storeBella("2");
    Store({.patientName = "Jones", .patientID = "4711", .study = "4", .series = "4", .instance = "4"});
    List();
    // Deleted behind the list's back: its row for study 1 remains, but nothing in the database
    // belongs to it.
    m_store.DeleteStudy({.studyInstanceUID = "1"}, false);
    ASSERT_TRUE(QFile(DataPath(kDisplayIni)).open(QFile::WriteOnly));
    GUIConfig().SuppressDeleteConfimDialog = false;
    int questions = 0;
    QString told;
    // Delete() doesn't return while its question is open, so the answer has to come from a timer,
    // which fires in the dialog's own event loop.
    QTimer look; // until the question is open
    QObject::connect(&look, &QTimer::timeout, [&] {
        auto* const question = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!question)
            return;
        // The first question is refused and the timer goes on, waiting for the second.
        if (++questions == 1)
            return question->reject();
        // Stopped before anything else, so that it can't fire again for the same question.
        look.stop();
        for (const QLabel* const label : question->findChildren<QLabel*>())
            told += label->text();
        // Stored while the question is still open, and for the same patient. The user has been
        // told of one study only, so this one has to stay.
        storeBella("3");
        question->accept();
    });
    look.start(10);
    const TStudyRows::Choice gone = RowOf("1");
    m_rows.Delete({gone, RowOf("4")});
    // Studies 2 and 4 are both still there; refusing also spares the row that does exist.
    EXPECT_EQ(Count("dicstud"), 2) << "the user has said no";
    m_rows.Delete({gone, RowOf("2")});
    // One question for each Delete(): the row that has lost its study doesn't lead to another, nor
    // does the study that came meanwhile.
    EXPECT_EQ(questions, 2);
    // The question names the patient and the number of studies at the time it was asked, which is
    // one.
    EXPECT_TRUE(told.contains("Smith, Bella: " + Text(text::OneStudy) + ", ")) << told.toStdString();
    // Of Bella's studies only the newer one is left. Jones, whose deletion was refused, is shown
    // with the ID right after the name.
    EXPECT_EQ(Stored().toStdString(), "3: Smith^Bella  (), 4: Jones4711  ()");
}
