/*
 * Follows a text report from the form where it is typed to the DICOM file and the database. The
 * first test calls WriteTextReport() directly and lets Python tools read the file. The other two
 * drive TfrmSRCreate through its child widgets, change the database under it, press its button and
 * then look up where the report was stored. TOpenReport::GetCount() tells them whether a text
 * still waits to be stored. Storing may end after the click, so they wait with WaitFor() before
 * they compare.
 */
#include "browser/reports/TextReport.h"
#include "browser/BrowserTexts.h"

#include "browser/reports/SRCreateForm.h"
#include "database/StoreFixture.h"
#include "database/correct/Corrections.h"
#include "database/store/FoundImages.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "platform/DataFolder.h"
#include "support/FullDisk.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"
#include "support/WaitFor.h"

#include <QComboBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>

#include <gtest/gtest.h>

namespace {

// What a validator (package dicom3tools) finds, then the texts as pydicom reads them.
constexpr char kCheckReport[] = R"(
import subprocess, sys, pydicom
told = subprocess.run(['dciodvfy', sys.argv[1]], capture_output=True, text=True, errors='replace').stderr
print('\n'.join(line for line in told.split('\n') if line.startswith(('Error', 'Warning'))))
d = pydicom.dcmread(sys.argv[1])
print(d.PatientName, *(i.TextValue for i in d.ContentSequence if i.ValueType == 'TEXT'), sep='|')
)";

class TextReports : public StoreFixture
{
protected:
    // The deleter does nothing because m_store belongs to the fixture. As a member of the derived
    // class this service is gone before the store it points to.
    const ScopedService<IDataBase> m_images{std::shared_ptr<IDataBase>(&m_store, [](IDataBase*) {})};
};

// Patient and study of the only report that is stored; empty without one.
QString PlaceOfReport()
{
    // Takes the first SR instance of the whole database, so the answer is clear only while at most
    // one report is stored. A test with several cases has to delete the report after each.
    for (const FoundImage& image : FindImages(TSqlFilter()))
        if (image.record.modality == "SR")
            return image.record.patientName + ' ' + image.record.studyInstanceUID;
    return {};
}

// Writes nothing to the database: callers Store() the study themselves. The patient is Doe^Jane
// with ID 7 for every study, even for one that the database has under another name.
std::shared_ptr<TestImageItem> StoredItem(const QString& study, const QString& image)
{
    auto item = std::make_shared<TestImageItem>(
        PixelDescription{.rows = 8, .columns = 8, .photometricInterpretation = "MONOCHROME2"});
    item->identity = {"Doe^Jane", "7", study, image + ".0", image};
    item->SetLoaded(true);
    return item;
}

}

// The script prints the validator's errors and warnings before the texts, so a result that equals
// the texts alone also means that there was no complaint.
TEST_F(TextReports, AreValidObjects)
{
    const char* const ct = "1.2.840.10008.5.1.4.1.1.2";
    TDBPatient patient;
    patient.patientName = "Doe^Jane";
    patient.patientID = "7";
    TDBStudy study;
    study.studyInstanceUID = "1.2.3";
    study.studyDate = QDate(2026, 1, 5);
    study.studyTime = QTime(10, 0);
    study.studyID = "1";
    // The images lie in two studies, two of them in the same series, so the references have to be
    // grouped. The backslash matters because DICOM uses it to separate values.
    TextReport report{.isComplete = true,
        .organization = "Clinic\\North",
        .history = " first\tline\nsecond ",
        .findings = QString::fromUtf8("Müller ≤ 3 mm²"),
        .images = {{ct, "1.2.3.1.1", "1.2.3.1", "1.2.3"}, {ct, "1.2.3.1.2", "1.2.3.1", "1.2.3"},
            {ct, "1.2.4.1.1", "1.2.4.1", "1.2.4"}}};
    const QString file = m_folder.filePath("report.dcm");
    // Observers are a name with a comma, one with a backslash, and none. The language changes
    // along with them, since dates and numbers in a DICOM file must not follow the user's locale.
    const std::pair<const char*, QLocale::Language> cases[] = {
        {"House, Gregory", QLocale::German}, {"House \\ Wilson", QLocale::CentralKurdish}, {"", QLocale::C}};
    // The default locale belongs to the whole process; without this, later tests would run with
    // the last one set here.
    const auto restore = qScopeGuard([usual = QLocale()] { QLocale::setDefault(usual); });
    for (const auto& [observer, language] : cases) {
        QLocale::setDefault(language);
        report.verifiedBy = observer;
        WriteTextReport(report, patient, study, file);
        // In the history the tab has become four spaces, the line feed CR LF, and the blanks at
        // both ends are gone. trimmed() removes the empty line that the script prints when there
        // is no complaint.
        EXPECT_EQ(RunPython(kCheckReport, {file}).trimmed().toStdString(),
            "Doe^Jane|first    line\r\nsecond|Müller ≤ 3 mm²")
            << observer;
    }
}

// While it is written the patient is corrected, the disk is full for a while, and the user turns to another
// database.
TEST_F(TextReports, KeepTheirTextUntilTheyAreStored)
{
    Store({});
    const auto image = StoredItem("1.2.3", "1.2.3.4.5");
    TfrmSRCreate form(nullptr);
    ASSERT_TRUE(form.ShowForImages(image, {image}));
    // Widgets are found by their order among the children: a text field inserted before this one
    // would shift the index.
    auto* findings = form.findChildren<QPlainTextEdit*>().at(1);
    auto* create = form.findChild<QPushButton*>();
    // Opening the form doesn't count as a report; the first text does.
    EXPECT_EQ(TOpenReport::GetCount(), 0);
    findings->setPlainText("healed");
    EXPECT_EQ(TOpenReport::GetCount(), 1);
    ASSERT_TRUE(form.ShowForImages(image, {image}));
    EXPECT_EQ(findings->toPlainText(), "healed") << "the command was given again";

    const auto fields = form.findChildren<QComboBox*>();
    for (QComboBox* field : fields)
        field->setCurrentIndex(1); // complete, and verified
    EXPECT_FALSE(create->isEnabled()) << "by nobody";
    for (QLineEdit* name : form.findChildren<QLineEdit*>())
        name->setText("House");
    EXPECT_TRUE(create->isEnabled());

    // Goes past the form and the image item, which still says Doe^Jane. That Roe^Jane is expected
    // below shows that the name is taken from the database when the report is stored.
    TSqlQuery(GetConnection(), "UPDATE dicpat SET tag00100010 = 'Roe^Jane'").Exec();
    {
        const TMessageAnswers user;
        // The wait stands inside this block so that the disk stays full until the failure has been
        // reported.
        const FullDisk disk(256);
        create->click();
        EXPECT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
    }
    EXPECT_EQ(findings->toPlainText(), "healed");
    // The one instance is the image from Store({}): the failed attempt left no record of a report.
    EXPECT_EQ(Count("dicinstance"), 1);
    {
        const QTemporaryDir otherDatabase;
        // Another database is current during the second click, yet the report has to reach the one
        // it was begun for. PlaceOfReport() reads the current database, so the first application
        // is put back before the check.
        m_service.emplace(std::make_shared<TestApplication>(otherDatabase.path()));
        create->click();
        EXPECT_TRUE(WaitFor([] { return TOpenReport::GetCount() == 0; }));
    }
    m_service.emplace(m_application);
    EXPECT_EQ(PlaceOfReport(), "Roe^Jane 1.2.3");
    EXPECT_EQ(findings->toPlainText(), "");
    // The form keeps its widgets after storing, so these pointers still hold; what has to change
    // is their choice.
    for (const QComboBox* field : fields)
        EXPECT_NE(field->currentText(), "COMPLETE") << "the next one isn't";
}

// A prior study is on display beside the new one, and its image is the active one. Between the request for
// the report and its end somebody changes whose the study is, or the user goes on.
TEST_F(TextReports, GoToTheStudyThatTheUserMeansWhateverHappensMeanwhile)
{
    QDir().mkpath(DataPath(kConfigFolder)); // where the form keeps its place
    const auto prior = StoredItem("1.2.3", "1.2.3.4.5");
    const auto latest = StoredItem("1.2.9", "1.2.9.1");
    std::optional<TfrmSRCreate> form;
    // The active image is of 1.2.3, but the report is expected in 1.2.9, the newer study: 20260105
    // against 20240110.
    const auto request = [&] { return form->ShowForImages(prior, {prior}, {latest}); };
    // Reads the patient anew at each call, so a correction gets the identity that the database
    // holds at that moment.
    const auto patient = [](const char* name) {
        TDBPatient found;
        found.LoadByNameAndID(name, "*");
        return found;
    };
    // The first combo box lists the studies, the newest at index 0. It is looked up at each call
    // because every case has a form of its own.
    const auto studies = [&] { return form->findChildren<QComboBox*>().front(); };
    const struct
    {
        const char* event;
        std::function<void()> happen;
        const char* shown; // whom the form names then
        // Patient and study as PlaceOfReport() joins them. Empty means that nothing may be stored
        // and the report stays open.
        const char* stored;
    } cases[] = {
        {"nothing", [] {}, "Doe, Jane", "Doe^Jane 1.2.9"},
        {"the patient is corrected",
            [&] {
                TDBPatient corrected = patient("Doe^Jane");
                corrected.patientName = "Doe^Joan";
                TCorrection().ChangePatient(patient("Doe^Jane"), corrected);
            },
            "Doe, Joan", "Doe^Joan 1.2.9"},
        {"the study turns out to be another patient's",
            [&] { TCorrection().MoveStudy(FindStudy({.studyInstanceUID = "1.2.9"}), patient("Roe^Rita")); },
            "Roe, Rita", "Roe^Rita 1.2.9"},
        {"the study is joined with another part of it",
            [&] {
                // Gives Roe^Rita a part of 1.2.9 before the other part is moved to her. Two
                // patients then share the study's UID, so the search below also needs the patient.
                Store({.patientName = "Roe^Rita",
                    .patientID = "8",
                    .study = "1.2.9",
                    .series = "1.2.9.7",
                    .instance = "1.2.9.8"});
                TCorrection().MoveStudy(
                    FindStudy({.patient = {{"7", "Doe^Jane"}}, .studyInstanceUID = "1.2.9"}),
                    patient("Roe^Rita"));
            },
            "Roe, Rita", "Roe^Rita 1.2.9"},
        {"the study is deleted",
            [&] {
                m_store.DeleteStudy({.studyInstanceUID = "1.2.9"}, true);
                try {
                    // A new request for the deleted study has to throw; the text typed before it
                    // must survive that.
                    form->ShowForImages(latest, {latest});
                    ADD_FAILURE();
                } catch (const Exception& error) {
                    EXPECT_EQ(error.Message(), Text(text::StudyChangedElsewhere));
                }
            },
            "Doe, Jane", ""},
        {"the user chooses the older study",
            [&] {
                studies()->setCurrentIndex(1);
                // setCurrentIndex() doesn't emit activated(), the signal of a choice made by the
                // user, so it is sent by hand.
                Q_EMIT studies()->activated(1);
            },
            "Doe, Jane", "Doe^Jane 1.2.3"},
        {"the command is given again", [&] { EXPECT_TRUE(request()); }, "Doe, Jane", "Doe^Jane 1.2.9"},
        {"it is given for another patient, and the user only presses Enter",
            [&] {
                // The empty list holds no prepared answer. One message comes for the new request
                // and one for closing; Enter agrees to neither, so the first report stays open and
                // the click below still stores it.
                const TMessageAnswers enter(std::initializer_list<Answer>{});
                const auto other = StoredItem("1.2.5", "1.2.5.1");
                EXPECT_FALSE(form->ShowForImages(other, {other}));
                form->close();
                EXPECT_EQ(enter.Texts().size(), 2);
            },
            "Doe, Jane", "Doe^Jane 1.2.9"},
    };
    for (const auto& [event, happen, shown, stored] : cases) {
        SCOPED_TRACE(event);
        // The studies are stored afresh for each case because the cases rename, move or delete
        // them. Roe^Rita must exist beforehand as the patient to whom studies are moved.
        Store({.others = {{tag::StudyDate, "20240110"}}});
        Store({.study = "1.2.9",
            .series = "1.2.9.0",
            .instance = "1.2.9.1",
            .others = {{tag::StudyDate, "20260105"}, {tag::StudyDescription, "Mammography"}}});
        Store({.patientName = "Roe^Rita",
            .patientID = "8",
            .study = "1.2.5",
            .series = "1.2.5.0",
            .instance = "1.2.5.1"});
        form.emplace(nullptr);
        ASSERT_TRUE(request());
        EXPECT_TRUE(studies()->currentText().endsWith("Mammography"));
        form->show();
        form->findChildren<QPlainTextEdit*>().at(1)->setPlainText("New mass left");
        happen();
        const auto isNamed = [&] {
            return std::ranges::any_of(
                form->findChildren<QLabel*>(), [&](const QLabel* label) { return label->text() == shown; });
        };
        // The click has to wait until the form shows the change, or it would test the state before
        // it.
        EXPECT_TRUE(WaitFor(isNamed));
        const TMessageAnswers user;
        form->findChild<QPushButton*>()->click();
        // A refusal ends in a message instead of a stored report, so either one ends the wait.
        EXPECT_TRUE(WaitFor([&] { return TOpenReport::GetCount() == 0 || !user.Texts().isEmpty(); }));
        EXPECT_EQ(PlaceOfReport(), stored);
        EXPECT_EQ(TOpenReport::GetCount(), *stored ? 0 : 1) << "the text stays until it is stored";
        // Drops a report that could not be stored; otherwise it would still be counted in the next
        // case.
        form.reset();
        // Which of these exist depends on the case: Doe^Joan is there only after the correction.
        // With the patients goes the report, so PlaceOfReport() starts from none.
        for (const char* each : {"Doe^Jane", "Doe^Joan", "Roe^Rita"})
            if (TDBPatient::Exists(each, {}))
                m_store.DeletePatient({.patient = patient(each).GetIdentity()}, true);
    }
}
