// Whose image it is when the patient changes between a scan and its result.
#include "acquisition/AcquisitionTexts.h"
#include "acquisition/panel/StudyChooser.h"
#include "acquisition/panel/StudyCloser.h"
#include "acquisition/run/ScanBackup.h"
#include "acquisition/run/Scanner.h"
#include "acquisition/video/VideoCapture.h"
#include "browser/correct/PatientCommands.h"
#include "browser/list/DataSelector.h"
#include "browser/query/QueryDlgForm.h"
#include "browser/query/WindowWish.h"
#include "data/container/CurrentPatient.h"
#include "data/container/DataContainer.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/Corrections.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/ScanConfig.h"
#include "frame/config/exchange/WorklistSCPConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/PatientLists.h"
#include "interfaces/ViewItem.h"
#include "support/ConfigFiles.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "viewer/studies/CloseStudies.h"
#include "viewer/studies/UnsavedDataDialog.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QDir>
#include <QDockWidget>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QTreeView>

#include <gtest/gtest.h>

namespace {

constexpr int kTwain = 12; // its program stays open for several patients

// Runs short scripts against a started workstation. Do turns a step such as "press Scan" into a
// call of one method, which works on the panel, the database or the scanner's folder, and Owners
// then tells under whose names the unsaved images lie. The methods share m_patients: the word in a
// step is its key, so "new Jane" and a later "correct Jane" work on the same records. Much of the
// workstation answers in the background, so steps wait for a state before they return. Several
// cases can run in one fixture if Clear comes between them.
class WhoseImage : public testing::Test
{
protected:
    // The order matters: the environment and the folders come first, then the configuration of the
    // scanner, and then the panel, which is looked up after its action was triggered. The fixture
    // never deletes the panel and the chooser it has found.
    WhoseImage()
    {
        // Set before the start steps run, since whatever they read from the environment should
        // already lead into the temporary folder and not into the session of whoever runs the
        // tests.
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toUtf8());
        m_steps.Start();
        QFile program(m_folder.filePath("scan.sh"));
        // The shell is replaced by sleep, so a single process remains and does nothing for a
        // minute, like a program that is left open. The text may stay in the buffer of the QFile
        // until that is destroyed at the end of the constructor, which is before any step runs.
        EXPECT_TRUE(program.open(QFile::WriteOnly) && program.write("exec sleep 60") > 0);
        QDir(m_folder.path()).mkpath("images");
        ScanConfig().HeaderModifierField = 0; // nobody is asked
        ScanConfig().ImageBackupPath = m_folder.filePath("backup");
        ScanConfig().ScannerType = kTwain;
        ScanConfig().SettingsOf(kTwain).ScanExePath = program.fileName();
        ScanConfig().SettingsOf(kTwain).ImagePath = m_folder.filePath("images");
        Window().FindAction("{C0B42580-66CA-4C44-B956-8B6E88BD9407}")->trigger();
        m_panel = Window().FindPanel("{FB87B30E-AAA3-4885-A3DC-064EFE5BDB22}");
        m_studies = m_panel->findChild<TStudyChooser*>();
    }
    // The steps are stopped here, while the main form and the folder still exist; the members are
    // destroyed after this body.
    ~WhoseImage() override { m_steps.Stop(); }

    static IViewerWindow& Window() { return *GetViewerWindows()->GetWindow(0); }
    static TScanner& Scanner() { return *FindService<TScanner>(); }

    // One step of a case, such as "new Jane".
    void Do(const QString& step)
    {
        // An ASSERT_TRUE that fails within a step leaves that step's method alone, and the script
        // goes on with the next step. The trace tells which step failed first.
        SCOPED_TRACE(step.toStdString());
        // The last word is the object and everything before it the action: "look up John" gives
        // "look up" and "John". An object therefore can't contain a space.
        const QString action = step.section(u' ', 0, -2);
        const QString object = step.section(u' ', -1);
        // The methods share one signature so that they fit into this map, even where a method has
        // no use for the word. An unknown action makes at() throw, so a misspelt step fails the
        // test instead of being skipped.
        static const std::map<QString, void (WhoseImage::*)(const QString&)> kActions = {
            {"new", &WhoseImage::Enter},
            {"old", &WhoseImage::StoreFormer},
            {"look up", &WhoseImage::LookUp},
            {"pick", &WhoseImage::Pick},
            {"open", &WhoseImage::Open},
            {"ask for", &WhoseImage::Request},
            {"send", &WhoseImage::Send},
            {"await", &WhoseImage::Await},
            {"turn to", &WhoseImage::TurnTo},
            {"correct", &WhoseImage::Correct},
            {"close", &WhoseImage::Close},
            {"press", &WhoseImage::Press},
            {"click", &WhoseImage::Click},
            {"image", &WhoseImage::TakeImage},
            {"announce", &WhoseImage::Announce},
            {"late", &WhoseImage::LeaveImage},
        };
        (this->*kActions.at(action))(object);
    }

    // Those that aren't stored.
    static QString Owners()
    {
        // There is one entry for each image, so two images of Jane give "Jane Jane". Sorting makes
        // the result independent of the order in which the container lists them.
        QStringList owners;
        for (const auto& image : GetDataContainer2().GetUnsavedInstances())
            owners << image->GetDataItem()->GetPatientName();
        owners.sort();
        return owners.join(' ');
    }

    // Takes back what the steps have done, from the scanner to the database, so that the next case
    // in the same fixture starts with nobody open. The scanner is cancelled first; otherwise it
    // could still be waiting for an image while its patients are removed.
    void Clear()
    {
        Scanner().Cancel();
        for (const auto& patient : GetDataContainer2().GetPatientsList().GetReadAccess())
            GetDataContainer2().RemovePatient(patient->GetIdentifiers());
        LeaveStudy(GetDataContainer2(), GetDataContainer2().GetCurrentStudyKey());
        // An image that was refused or never announced may still lie here, and the next case would
        // come upon it.
        for (const QFileInfo& file : QDir(m_folder.filePath("images")).entryInfoList(QDir::Files))
            QFile::remove(file.filePath());
        // The map is emptied before the records are deleted. The next "new Jane" thus finds no
        // entry and stores her anew, with a new study UID, instead of relying on a deleted record.
        for (const auto& [name, records] : std::exchange(m_patients, {}))
            GetDataBase()->DeletePatient({.patient = records.first.GetIdentity()}, true);
        // The chooser follows in the background; without this wait the next case could still find
        // the former study in it.
        ASSERT_TRUE(WaitFor([this] { return !m_studies->HasStudy(); }));
    }

    // Who was here last year, and has no study of today.
    void StoreFormer(const QString& name) { Store(name, QDate::currentDate().addYears(-1)); }
    // Stores a patient with one study at the first mention of the name, and later returns the same
    // entry. The date counts at that first call alone: after "old John", the step "open John"
    // passes today's date, but his study stays a year old. Tests that fill m_patients themselves
    // keep their own records for the same reason. The reference stays valid while others are
    // added, because a std::map doesn't move its elements.
    TDBPatient& Store(const QString& name, const QDate& date = QDate::currentDate())
    {
        const auto [entry, isNew] = m_patients.try_emplace(name);
        auto& [patient, study] = entry->second;
        if (isNew) {
            patient.patientName = name;
            patient.patientID = "ID of " + name;
            // The number goes on across cases and tests, so a UID isn't given twice here: after
            // 1.2.7 comes 1.2.8, even if Clear has deleted the former.
            study.studyInstanceUID = QString("1.2.%1").arg(++m_lastStudy);
            study.studyDate = date;
            TCorrection().AddStudy(patient, study);
        }
        return patient;
    }
    TImageKeys StudyOf(const QString& name)
    {
        // Store comes first, so asking for the study of an unknown name creates it, and the lookup
        // in the next line finds a filled entry. After Correct the identity holds the new name,
        // while the key in the map stays the old one.
        const PatientIdentity patient = Store(name).GetIdentity();
        return {.patient = patient, .studyInstanceUID = m_patients[name].second.studyInstanceUID};
    }
    void Enter(const QString& name) { BeginStudy(StudyOf(name), Window()); }

    // In the patient list, which is closed then. The search selects him, for longer than a selection has to
    // rest when it is the user's.
    void LookUp(const QString& name)
    {
        Search(name);
        QTest::qWait(300);
        m_list->window()->close();
        Window().BringToFront();
    }
    void Pick(const QString& name)
    {
        Search(name);
        // The list may still refresh, and begin with somebody else.
        auto* const list = m_list->findChild<QTreeView*>();
        // Stays empty until a cell that begins with the name has a visible place. Which column
        // shows the name isn't assumed, so the columns are tried in turn, and the whole search is
        // repeated until the list has settled.
        QRect row;
        ASSERT_TRUE(WaitFor([&] {
            for (int column = 0; row.isEmpty() && column < list->model()->columnCount(); ++column)
                for (const QModelIndex& cell : list->model()->match(list->model()->index(0, column),
                         Qt::DisplayRole, name, 1, Qt::MatchStartsWith))
                    row = list->visualRect(cell);
            return !row.isEmpty();
        }));
        // A real mouse click on the viewport, as visualRect gives viewport coordinates. The height
        // comes from the found cell; 40 pixels from the left is enough, whichever column matched.
        QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, QPoint(40, row.center().y()));
        m_list->window()->close();
        // The click takes effect later. The step is done when the key of the current patient
        // equals the one the identity service gives for the picked name; a later step would
        // otherwise run for the patient before.
        EXPECT_TRUE(WaitFor([&] {
            return GetDataContainer2().GetCurrentPatientKey()
                == GetIDService().GetPatientKey(*StudyOf(name).patient);
        }));
    }
    void Search(const QString& name)
    {
        // The patient has to exist before the list opens, because the waits below need exactly one
        // selected row.
        Store(name);
        RequireService<IPatientLists>("IPatientLists")->ShowAndSearch(Window());
        // The form is searched among the top-level windows, since ShowAndSearch isn't asked for
        // it. Visibility decides which of the selectors is meant, and m_list keeps it for the
        // steps that follow, such as closing its window.
        for (QWidget* const window : QApplication::topLevelWidgets())
            if (auto* const form = qobject_cast<TQueryDlgForm*>(window))
                for (auto* const list : form->findChildren<TDataSelector*>())
                    if (list->isVisible())
                        m_list = list;
        const auto isFound = [this] {
            return !m_list->GetRows().IsSearching() && m_list->GetSelected().size() == 1;
        };
        // The list searches by itself when it is shown. That search has to end before the query
        // for the name starts, so that its result can't arrive afterwards and replace the
        // selection.
        ASSERT_TRUE(WaitFor(isFound));
        m_list->Query({{tag::PatientName, VR::PN, name}});
        ASSERT_TRUE(WaitFor(isFound));
    }

    // With an image, which is shown then.
    void Open(const QString& name)
    {
        // Request and Send follow each other directly here. Cases that need something to happen in
        // between, such as another patient being entered, use "ask for" and "send" as separate
        // steps.
        Request(name);
        Send(name);
        EXPECT_TRUE(WaitFor([&] {
            const auto view = GetGUIManager()->GetActiveViewItem();
            return view && view->GetDataItem()->GetPatientName() == name;
        }));
    }
    // The same in its steps: by a double click, and what another station answers.
    void Request(const QString& name)
    {
        StoreImage(name);
        // The wish begins now and stays pending in m_wish until Send fulfils it. Whatever the case
        // does in the meantime is thus later than the double click but earlier than the images.
        m_wish = std::make_unique<TWindowWish>(Window(), nullptr, false);
    }
    void Send(const QString& name)
    {
        // Declared before the retrieval, whose callback holds a reference to it, so the tree
        // outlives the callback.
        TStudyTree tree;
        const auto retrieval = GetDataBase()->CreateRetrieval();
        retrieval->SetOnRecord([&](const TImageRecord& record, const auto& path) { tree.Add(record, path); });
        // The study UID is the one condition, so the records of this study alone reach the tree,
        // even if the patient has others.
        TDataset uid;
        uid.SetString(tag::StudyInstanceUID, StudyOf(name).studyInstanceUID);
        retrieval->Execute(uid);
        // Needs a Request before it, since m_wish is null otherwise. Gather hands over the
        // records, End finishes the wish and has to succeed, and the reset makes room for the next
        // Request.
        m_wish->Gather(tree);
        EXPECT_TRUE(m_wish->End());
        m_wish.reset();
    }
    void Await(const QString& name)
    {
        // It is enough that an image of this name is in the container; unlike Open, this doesn't
        // demand that it is the one on display. Some cases check just that a study which arrives
        // late doesn't take over.
        EXPECT_TRUE(WaitFor([&] {
            return !GetDataContainer2()
                        .SelectInstances([&](const TInstance& image) {
                            return image.GetDataItem()->GetPatientName() == name;
                        })
                        .empty();
        }));
        QTest::qWait(200); // its thumbnails and panels follow
    }
    void StoreImage(const QString& name, int number = 1)
    {
        const TImageKeys keys = StudyOf(name);
        TDicomObject image;
        image.LoadFromFile(PydicomFile("MR_small.dcm"), {.loadPixelData = true});
        image.Data().SetString(tag::PatientName, keys.patient->name);
        image.Data().SetString(tag::PatientID, keys.patient->id);
        // Taken from the record as it is at this moment. A test can change the date of birth
        // between two calls and so get images of one study that say different things about the
        // patient.
        image.Data().SetString(tag::PatientBirthDate, DateToDicomDate(m_patients[name].first.birthDate));
        image.Data().SetString(tag::StudyInstanceUID, keys.studyInstanceUID);
        image.Data().SetString(tag::SeriesInstanceUID, keys.studyInstanceUID + ".1");
        image.Data().SetString(
            tag::SOPInstanceUID, keys.studyInstanceUID + QStringLiteral(".1.%1").arg(number));
        const QString file = m_folder.filePath("stored.dcm");
        image.SaveToFile(file);
        GetDataBase()->OpenStore(GetApplication()->GetDatabaseFile())->Store(file);
    }

    // Above the thumbnails of the window.
    void TurnTo(const QString& name)
    {
        const int key = GetIDService().GetPatientKey(StudyOf(name).patient);
        auto* const patients =
            Window().FindPanel("{33C2BFB4-2007-4A7B-97F2-BAFD17944AF5}")->findChild<QComboBox*>();
        // The study may still be loading, and findData gives -1 until its patient is listed.
        ASSERT_TRUE(WaitFor([&] { return patients->findData(key) >= 0; }));
        // QComboBox emits activated for a choice of the user, not for one made by the program, so
        // the signal is emitted here to stand for that choice.
        Q_EMIT patients->activated(patients->findData(key));
    }

    // In the database alone, as another workstation does it, too.
    void Correct(const QString& name)
    {
        TDBPatient& patient = Store(name);
        // The copy has to be taken before the name changes, because ChangePatient needs both
        // states. The reference leads into m_patients, so later steps for this key use the
        // corrected name.
        const TDBPatient before = patient;
        patient.patientName += "^New";
        TCorrection({.files = StoredFiles::Leave}).ChangePatient(before, patient);
        m_studies->Refresh();
    }

    void Close(const QString& what)
    {
        // "images" closes the patients in the viewer; any other word, such as "study", closes the
        // study that the panel would scan for.
        if (what == "images") {
            QTimer stores; // what isn't stored yet
            // CloseAllPatients may open a modal dialog and return only after it is closed, so the
            // answer has to come from a timer that was started before the call. It fires in the
            // event loop of the dialog, accepts it once and stops; if no dialog appears, it ends
            // with this block.
            stores.callOnTimeout([&stores] {
                if (auto* dialog = qobject_cast<TUnsavedDataDialog*>(QApplication::activeModalWidget())) {
                    stores.stop();
                    dialog->accept();
                }
            });
            stores.start(0);
            return CloseAllPatients(nullptr);
        }
        const auto order = Ordered();
        ASSERT_TRUE(order);
        FindService<TStudyCloser>()->Close(*order);
        // Closing goes on in the background. Without the wait, the next step could still meet the
        // study as an open one.
        ASSERT_TRUE(WaitFor([] { return !FindService<TStudyCloser>()->IsBusy(); }));
    }

    // What the panel would scan for, once it has found it.
    std::optional<ScanOrder> Ordered() const
    {
        std::optional<ScanOrder> order;
        // Three things end the wait: there is an order, the chooser reports that it may have a
        // study, or no patient is open. The result of WaitFor is dropped because an empty order is
        // a valid answer; callers that need one check it themselves.
        WaitFor([&] {
            order = m_studies->MakeOrder();
            return order || m_studies->MayHaveStudy()
                || GetDataContainer2().GetPatientsList().GetCount() == 0;
        });
        return order;
    }
    void Press(const QString& button)
    {
        // Click returns at once, while this waits until the scanner no longer waits for anything.
        // Cases that let another image come while a question is pending use "click" instead.
        Click(button);
        ASSERT_TRUE(WaitFor([] { return !Scanner().IsWaiting(); }));
    }
    // The word is ignored and the Scan button is always the one that is pressed; the parameter is
    // there for the common signature.
    void Click(const QString&)
    {
        // Called for its wait alone: the panel has to finish its search for the study before the
        // button is used.
        Ordered();
        QPushButton* scan = nullptr;
        ASSERT_TRUE(WaitFor([&] {
            for (QPushButton* const button : m_panel->findChildren<QPushButton*>())
                if (button->text() == Text(text::Scan) && button->isEnabled())
                    scan = button;
            return scan;
        }));
        scan->click();
    }

    // The maker's program leaves one, and says so.
    void TakeImage(const QString& name)
    {
        Announce(name);
        ASSERT_TRUE(WaitFor([] { return !Scanner().IsWaiting(); }));
    }
    void Announce(const QString& name)
    {
        // Lets the panel settle before the image arrives, so that the case tests the patient it
        // names and not a search that is still running.
        Ordered();
        LeaveImage(name);
        EXPECT_TRUE(Scanner().TakeMessage("WM_VARIAN", 0, 0));
    }
    // Leaves the files without a message, as the step "late" needs it: the scanner learns of them
    // at the next occasion. The .ini is complete before the .dat appears.
    void LeaveImage(const QString& name)
    {
        const QString file = m_folder.filePath("images/" + name);
        WriteTextFile(file + ".ini", {"Width=30", "Height=20"});
        QFile image(file + ".dat");
        // The size follows from the .ini: 30 columns by 20 rows with two bytes each make 1200
        // bytes.
        ASSERT_TRUE(image.open(QFile::WriteOnly) && image.write(QByteArray(30 * 20 * 2, 'x')) > 0);
        // Closed before its time is set, because data that is still buffered would be written
        // later and give the file a new modification time.
        image.close();
        SetFileDateTime(image.fileName(), QDateTime::currentDateTime().addSecs(-5));
    }

    // The first member is destroyed last, so the folder outlives the main form and the steps,
    // whose configuration points into it.
    QTemporaryDir m_folder;
    // The key is the word used in the steps. Often it is the patient's name, but tests with
    // namesakes use a study UID or another text to keep them apart.
    std::map<QString, std::pair<TDBPatient, TDBStudy>> m_patients;
    static inline int m_lastStudy = 0; // what the user has agreed to is known by it
    QDockWidget* m_panel = nullptr;
    TStudyChooser* m_studies = nullptr;
    TDataSelector* m_list = nullptr;
    // Set between Request and Send, and null otherwise.
    std::unique_ptr<TWindowWish> m_wish;
    TMainForm m_mainForm;
    // Initialised from m_mainForm, which therefore has to be declared before it.
    StepList m_steps{WorkstationSteps(m_mainForm)};
};

TEST_F(WhoseImage, IsClearWhateverHappensMeanwhile)
{
    // Each case is a script with one answer for whatever is asked. Where no question is expected
    // the answer is often Cancel, so that an unexpected one would cost the image as well as change
    // the count. In the first case Jane is entered and John merely looked up: the scan asks once,
    // and after Ok the image is Jane's.
    const struct
    {
        const char* name;
        const char* steps;
        Answer answer;      // to all questions
        const char* owners; // of the images
        int questions;      // and messages
    } kCases[] = {
        {"looked up in the list", "new Jane, look up John, press Scan, image 1", Answer::Ok, "Jane", 1},
        {"nobody else is open", "look up John, press Scan, image 1", Answer::Ok, "John", 1},
        {"picked in the list", "new Jane, pick John, press Scan, image 1", Answer::Cancel, "John", 0},
        {"turned to among open ones, which are closed then",
            "open John, open Jane, turn to John, close images, press Scan, image 1", Answer::Cancel, "John",
            0},
        {"opened while the scanner works", "new Jane, press Scan, open John, image 1", Answer::Ok, "Jane", 1},
        {"images closed while the scanner works", "new Jane, press Scan, image 1, close images, image 2",
            Answer::Ok, "Jane", 0},
        {"corrected while the scanner works",
            "new Jane, press Scan, image 1, correct Jane, image 2, close study", Answer::Cancel, "", 0},
        {"corrected before the first image", "new Jane, press Scan, correct Jane, image 1", Answer::Cancel,
            "Jane^New", 0},
        {"the next patient, with the program still open",
            "new Jane, press Scan, image 1, new John, press Scan, image 2", Answer::Cancel, "Jane John", 0},
        {"the workstation was killed, and its program goes on", "open John, image 1", Answer::No, "", 1},
        {"images for a closed study", "new Jane, press Scan, image 1, close study, close images, image 2",
            Answer::Yes, "", 1},
        {"images for a closed study, while the next patient is open",
            "new Jane, press Scan, image 1, close study, open John, image 2, image 3", Answer::Yes,
            "John John", 1},
        {"the user cancels when he is asked about one of a closed study, while another comes",
            "new Jane, press Scan, image 1, close study, close images, new John, late 2, click Scan, "
            "announce 3, press Scan",
            Answer::Cancel, "", 2},
        {"the same before the first scan of the day", "new John, late 1, click Scan, announce 2, press Scan",
            Answer::Cancel, "", 2},
        {"a study arrives after the next patient was entered",
            "ask for John, new Jane, send John, await John, press Scan, image 1", Answer::Cancel, "Jane", 0},
        {"it is on its way when he is entered",
            "ask for John, send John, new Jane, await John, press Scan, image 1", Answer::Cancel, "Jane", 0},
        {"it is shown, but another one was picked since",
            "ask for John, pick Jane, send John, await John, press Scan, image 1", Answer::Ok, "John", 1},
    };
    // With ONLY set in the environment, just the cases whose name contains its text are run; unset
    // or empty, it leaves out none.
    const QString only = qEnvironmentVariable("ONLY");
    for (const auto& c : kCases) {
        if (!only.isEmpty() && !QString(c.name).contains(only))
            continue;
        SCOPED_TRACE(c.name);
        // Exists before the first step, so that it catches the messages of the whole script, and
        // anew for each case, so that the count starts at zero.
        const TMessageAnswers user({c.answer});
        for (const QString& step : QString(c.steps).split(", "))
            Do(step);
        EXPECT_TRUE(WaitFor([&] { return Owners() == c.owners; })) << Owners().toStdString();
        QStringList texts = user.Texts(); // a look at the database may have come upon the correction
        texts.removeIf(
            [](const QString& text) { return text.contains("another workstation has corrected"); });
        EXPECT_EQ(texts.size(), c.questions) << texts.join('\n').toStdString();
        Clear();
    }
}

// A former version has kept one date of birth for all animals of that name without an ID: here that of
// another one.
TEST_F(WhoseImage, IsThatOfTheAnimalWhoseStudyWasEntered)
{
    TIDService& ids = GetIDService();
    // The same name without an ID is made known with another date of birth first. The key returned
    // here is the one that the new image must not get.
    const int rex =
        RememberPatient({{"", "Rex"}, "20190101"}, ids.GetStudyKey("1.2.900")); // he was on display
    // Filled before "new Rex", so that Store finds the entry and doesn't create a patient with an
    // ID, which would tell the two animals apart.
    auto& [patient, study] = m_patients["Rex"];
    patient.patientName = "Rex";
    patient.birthDate = QDate(2015, 1, 1);
    study.studyInstanceUID = "1.2.901";
    study.studyDate = QDate::currentDate();
    study.studyTime = QTime(12, 0);
    TCorrection().AddStudy(patient, study);
    TDBStudy older;
    older.studyInstanceUID = "1.2.902";
    older.studyDate = QDate::currentDate();
    TCorrection().AddStudy(patient, older);
    Do("new Rex");
    auto* const studies = m_studies->findChild<QComboBox*>();
    ASSERT_TRUE(WaitFor([&] { return studies->count() == 2; }));
    // This changes the row without emitting activated, so the chooser shows the second study
    // although no user has chosen it.
    studies->setCurrentIndex(1); // which wasn't opened
    const TMessageAnswers user;
    for (const char* step : {"press Scan", "image 1"})
        Do(step);
    EXPECT_EQ(user.Texts(), QStringList());
    EXPECT_EQ(Owners(), "Rex");
    for (const auto& image : GetDataContainer2().GetUnsavedInstances())
        EXPECT_NE(image->GetKeys().patient, rex) << "another Rex was on display";
    EXPECT_EQ(GetDataContainer2().GetPatientsList().GetCount(), 1);
    Clear();
}

TEST_F(WhoseImage, IsAskedForWhenAnotherOneOfThatNameIsLookedUp)
{
    for (const int year : {2015, 2018}) {
        auto& [patient, study] = m_patients[QStringLiteral("Rex of %1").arg(year)];
        patient.patientName = "Rex";
        patient.birthDate = QDate(year, 1, 1);
        study.studyInstanceUID = QStringLiteral("1.2.%1").arg(year);
        study.studyDate = QDate::currentDate();
        TCorrection().AddStudy(patient, study);
    }
    for (const int year : {2015, 2018}) { // the last one is meant
        // Both studies are begun with the same identity, an empty ID and the same name, so the
        // study UID alone can tell which animal is meant. The loop ends with the second animal, on
        // which the checks below rely.
        BeginStudy(
            {.patient = {{"", "Rex"}}, .studyInstanceUID = QStringLiteral("1.2.%1").arg(year)}, Window());
        EXPECT_TRUE(WaitFor([&] {
            const auto order = m_studies->MakeOrder();
            return order && order->patient.birthDate.year() == year;
        })) << year;
    }
    const TMessageAnswers user({Answer::Cancel});
    // The study that was looked up is the one in the panel, so there is no question. With the
    // other animal's study the user is asked, and his Cancel leaves no order: one message in
    // total.
    SetLookedUp(TDicomIdfrs::CreateForStudy("", "Rex", "1.2.2018"));
    const auto order = m_studies->AskOrder();
    EXPECT_TRUE(order && order->patient.birthDate == QDate(2018, 1, 1));
    SetLookedUp(TDicomIdfrs::CreateForStudy("", "Rex", "1.2.2015"));
    EXPECT_FALSE(m_studies->AskOrder());
    EXPECT_EQ(user.Texts().size(), 1);

    // The scanner still works for the one when the other is opened.
    BeginStudy({.patient = {{"", "Rex"}}, .studyInstanceUID = "1.2.2018"}, Window());
    for (const char* step : {"press Scan", "image 1"})
        Do(step);
    BeginStudy({.patient = {{"", "Rex"}}, .studyInstanceUID = "1.2.2015"}, Window());
    Do("image 2");
    EXPECT_TRUE(WaitFor([&] { return user.Texts().size() == 2; }));
    EXPECT_EQ(Owners(), "Rex") << "the first image";
    Scanner().Cancel();
    // The third image lies in the folder without a message, and the new scan comes upon it while
    // the other animal is open. This has to raise a third question.
    for (const char* step : {"late 3", "press Scan"})
        Do(step);
    EXPECT_TRUE(WaitFor([&] { return user.Texts().size() == 3; }));
    EXPECT_TRUE(user.Texts().last().contains("Rex * ")) << user.Texts().last().toStdString();
    Clear();
}

TEST_F(WhoseImage, IsAskedForOnceWhenNobodyKnowsWhetherSeveralStudiesAreOfOneAnimal)
{
    TDBPatient rex;
    rex.patientName = "Rex";
    for (const char* uid : {"1.2.951", "1.2.952"}) {
        auto& [patient, study] = m_patients[uid];
        study.studyInstanceUID = uid;
        study.studyDate = QDate::currentDate();
        TCorrection().AddStudy(rex, study);
        patient = rex;
    }
    StoreImage("1.2.951");
    Enter("1.2.952");
    EXPECT_TRUE(WaitFor([&] { return m_studies->MakeOrder().has_value(); }));
    // The first AskOrder meets Cancel and gives nothing. In the loop the first call meets Ok and
    // the second one needs no question, which makes two messages for three calls.
    const TMessageAnswers user({Answer::Cancel, Answer::Ok});
    EXPECT_FALSE(m_studies->AskOrder());
    for (int i = 0; i < 2; ++i) {
        const auto order = m_studies->AskOrder();
        EXPECT_TRUE(order && order->study.studyInstanceUID == "1.2.952");
    }
    EXPECT_EQ(user.Texts().size(), 2);

    // The next client's Rex is opened, and later once more, while the panel still names the first one.
    for (const int questions : {3, 4}) {
        m_wish = std::make_unique<TWindowWish>(Window(), nullptr, false);
        Send("1.2.951");
        // AskOrder itself is repeated until the opened study has arrived. That doesn't spoil the
        // count, since an order the user has agreed to is given without asking again; each opening
        // thus adds one question, first the third and then the fourth.
        EXPECT_TRUE(WaitFor([&] { return m_studies->AskOrder() && user.Texts().size() == questions; }));
    }
    Clear();
}

// Each study is opened beside those before it. A former version has kept one row for all animals of one name.
TEST_F(WhoseImage, IsTheOneThatWasOpenedLastAmongAnimalsOfOneName)
{
    const struct
    {
        const char* name;
        int first; // year of birth; 0 without a date
        bool isOneRow = false;
    } animals[] = {{"Bello", 2015}, {"Luna", 2015, true}, {"Bella", 0}};
    int root = 800;
    for (const auto& [animal, first, isOneRow] : animals) {
        ++root;
        for (const auto& [number, year] : {std::pair(1, first), {2, 2018}, {3, first}, {4, 2018}}) {
            const QString uid = QStringLiteral("1.2.%1.%2").arg(root).arg(number);
            SCOPED_TRACE(uid.toStdString());
            auto& [patient, study] = m_patients[uid];
            patient.patientName = animal;
            // Qt knows no year 0, so the 0 in the table gives an invalid date, which stands for an
            // animal without a date of birth.
            patient.birthDate = QDate(year, 1, 1);
            study.studyInstanceUID = uid;
            Request(uid);
            // Done after Request has stored the image and before Send reads the records: the
            // database then gives one date for both animals, while the stored files keep their
            // own.
            if (isOneRow)
                TSqlQuery(GetConnection(GetApplication()->GetDatabaseFile()),
                    "UPDATE dicpat SET tag00100030 = '2015-01-01' WHERE tag00100010 = 'Luna'")
                    .Exec();
            Send(uid);
            // The names are equal, so the study UID has to show that the right one is on display.
            EXPECT_TRUE(WaitFor([&] {
                const auto view = GetGUIManager()->GetActiveViewItem();
                return view && view->GetDataItem()->GetStudyInstanceUID() == uid;
            }));
        }
        // Four studies, but two animals: neither are the namesakes merged, nor is one of them
        // listed twice.
        EXPECT_EQ(GetDataContainer2().GetPatientsList().GetCount(), 2);
        Clear();
    }
}

// The user clicks on the row, or opens the study, before the image comes that tells the date of birth.
TEST_F(WhoseImage, IsOfTheAnimalThatTheImagesNameWhateverItsRowHasSaid)
{
    for (const bool isOpened : {false, true}) {
        auto& [patient, study] = m_patients["Lilly"];
        patient.patientName = "Lilly";
        study.studyInstanceUID = isOpened ? "1.2.961" : "1.2.962";
        TCorrection().AddStudy(patient, study);
        // The animal becomes current without a date of birth, either through an image that has
        // none or through its row alone.
        isOpened ? Open("Lilly") : ShowAsCurrent(StudyOf("Lilly"));
        patient.birthDate = QDate(2015, 1, 1);
        // Now an image with the date arrives: as number 2 beside the one that is already open, or
        // as the first one.
        isOpened ? StoreImage("Lilly", 2) : Open("Lilly");
        // Gives the key that belongs to the name together with the date. The study UID is one that
        // neither run uses.
        const int born =
            RememberPatient({patient.GetIdentity(), "20150101"}, GetIDService().GetStudyKey("1.2.963"));
        EXPECT_TRUE(WaitFor([&] { return GetDataContainer2().GetCurrentPatientKey() == born; })) << isOpened;
        // The image that was opened before the date was known has to move to the new key, too.
        const auto isLeftBehind = [&](const TInstance& image) { return image.GetKeys().patient != born; };
        EXPECT_TRUE(GetDataContainer2().SelectInstances(isLeftBehind).empty());
        Clear();
    }
}

// The user goes on pressing Enter.
TEST_F(WhoseImage, IsNobodysWhenTheNextPatientIsShownWithoutAScan)
{
    const TMessageAnswers user({});
    for (const char* step : {"new Jane", "press Scan", "close images", "open John", "image 1"})
        Do(step);
    EXPECT_EQ(user.Texts().size(), 1) << user.Texts().join('\n').toStdString();
    EXPECT_EQ(Owners(), "");
    // The image went to nobody in the viewer, but it isn't lost: the latest entry of the backups
    // carries the name of the patient it was scanned for.
    EXPECT_EQ(ListBackups().front().patientName, "Jane") << "where the user finds it";
    Clear();
}

TEST_F(WhoseImage, MayStillComeUntilTheStudyIsClosed)
{
    const TMessageAnswers user({Answer::Cancel});
    for (const char* step : {"new Jane", "press Scan", "image 1"})
        Do(step);
    // This is the call that asks, and Cancel makes it return false. Once the study is closed, the
    // second call returns true without a question, so one message remains.
    EXPECT_FALSE(Scanner().MayEnd());
    Do("close study");
    EXPECT_TRUE(Scanner().MayEnd());
    EXPECT_EQ(user.Texts().size(), 1) << user.Texts().join('\n').toStdString();
    Clear();
}

TEST_F(WhoseImage, IsToldToThePracticeOnceAfterADoubleClick)
{
    WorklistSCPConfig().WriteResponseActive = true;
    WorklistSCPConfig().WriteMultipleResponseFiles = true;
    WorklistSCPConfig().ExportPath = m_folder.filePath("answers");
    QDir().mkpath(WorklistSCPConfig().ExportPath);
    for (const char* step : {"new Jane", "press Scan", "image 1"})
        Do(step);
    for (QPushButton* const button : m_panel->findChildren<QPushButton*>())
        if (button->text() == Text(text::CloseStudy)) {
            ASSERT_TRUE(WaitFor([&] { return button->isEnabled(); }));
            // The clicks follow each other directly, before anything waits for the closer. A
            // second closing would have its chance here, yet one answer file is expected.
            button->click();
            button->click();
        }
    ASSERT_TRUE(WaitFor([] { return !FindService<TStudyCloser>()->IsBusy(); }));
    EXPECT_EQ(QDir(WorklistSCPConfig().ExportPath).entryList(QDir::Files).size(), 1);
    Clear();
}

// The panel looks for the studies of a patient in the background.
TEST_F(WhoseImage, NothingIsScannedForTheFormerStudyAfterANewOne)
{
    Do("new Jane");
    ASSERT_TRUE(Ordered());
    TDBPatient jane = Store("Jane");
    TDBStudy study;
    study.studyInstanceUID = "1.2.777";
    study.studyDate = QDate::currentDate();
    TCorrection().AddStudy(jane, study);
    BeginStudy({.patient = jane.GetIdentity(), .studyInstanceUID = study.studyInstanceUID}, Window());
    // Asked at once, before the panel can have found the new study. No order is the right answer
    // here; one for the former study would put images into the wrong place. After the wait in
    // Ordered the new study has to be named.
    EXPECT_FALSE(m_studies->AskOrder());
    const auto order = Ordered();
    ASSERT_TRUE(order);
    EXPECT_EQ(order->study.studyInstanceUID, study.studyInstanceUID);
    Clear();
}

TEST_F(WhoseImage, IsNobodysOnceThePickedPatientIsDeleted)
{
    Do("pick Jane");
    ASSERT_EQ(GetDataContainer2().GetPatientsList().GetCount(), 1);
    GetDataBase()->DeleteStudy(StudyOf("Jane"), true);
    // Tells the workstation what the list would report after a deletion. The checks follow without
    // a wait, so the patient has to be gone when the signal returns.
    Q_EMIT m_list->GetRows().Deleted();
    EXPECT_EQ(GetDataContainer2().GetPatientsList().GetCount(), 0);
    EXPECT_EQ(GetDataContainer2().GetCurrentPatientKey(), -1);
    Clear();
}

TEST_F(WhoseImage, IsFilmedOnAfterADoubleClick)
{
    const ConfigFiles files(GetExeDir());
    files.Write("Video/KorvuVideoModule.exe", "exec head -c 3188 >log"); // until "CLOSE"
    files.Write("Video/Korvuvideomodule.zvm", "[Microscope]\nDevice Found=1\n");
    Do("new Jane");
    Window().FindAction("{000DD02C-01F6-4B4A-84A8-4E077D4268FA}")->trigger();
    const QWidget* const panel = Window().FindPanel("{B6283CE6-611A-4363-B7D2-69875BAFE81D}");
    // Presses a button twice in a row, once it is enabled. Each click has to have the effect of
    // one, so the state after a double click is Preview or Recording and not back where it began.
    const auto click = [&](text::Number text) {
        const auto buttons = panel->findChildren<QAbstractButton*>();
        const auto button = std::ranges::find(buttons, Text(text), &QAbstractButton::text);
        ASSERT_TRUE(button != buttons.end() && WaitFor([&] { return (*button)->isEnabled(); }));
        (*button)->click();
        (*button)->click();
    };
    click(text::StartCamera);
    EXPECT_EQ(FindService<TVideoCapture>()->GetState(), VideoState::Preview);
    click(text::TakeImage);
    click(text::VideoFilm);
    click(text::StartRecording);
    EXPECT_EQ(FindService<TVideoCapture>()->GetState(), VideoState::Recording);
    FindService<TVideoCapture>()->Close();
    EXPECT_TRUE(WaitFor([&] { return files.Read("Video/log").count("GET") == 2; })) << "one for each click";
    Clear();
}

// Another workstation may delete the study that is open here.
TEST_F(WhoseImage, ComesIntoAnotherStudyOnlyWhenTheUserMeansIt)
{
    Do("new Jane");
    TDBStudy older;
    older.studyInstanceUID = "1.2.778";
    older.studyDate = QDate(2026, 7, 5);
    TCorrection().AddStudy(Store("Jane"), older);
    ASSERT_TRUE(Ordered());
    ASSERT_GT(GetDataBase()->DeleteStudy(StudyOf("Jane"), true), 0);
    m_studies->Refresh();
    // With today's study deleted, the chooser falls back to the older one and offers an order for
    // it. MakeOrder doesn't ask; the question comes with AskOrder below.
    ASSERT_TRUE(WaitFor([&] {
        const auto order = m_studies->MakeOrder();
        return order && order->study.studyInstanceUID == older.studyInstanceUID;
    }));
    // Cancel refuses the older study, Ok accepts it, and the third call finds it already accepted:
    // two messages for three calls.
    const TMessageAnswers user({Answer::Cancel, Answer::Ok});
    EXPECT_FALSE(m_studies->AskOrder());
    EXPECT_TRUE(m_studies->AskOrder());
    ASSERT_TRUE(Ordered());
    EXPECT_TRUE(m_studies->AskOrder()) << "without a question: he has said so";
    EXPECT_EQ(user.Texts().size(), 2) << user.Texts().join('\n').toStdString();
    Clear();
}

// They are opened by a double click, and what they came for today isn't entered yet.
TEST_F(WhoseImage, ComesIntoAStudyOfAnotherDayOnlyWhenTheUserMeansIt)
{
    // Stored with their dates before they are opened, since the first call decides the date of the
    // study: a year ago for her, in a week for him.
    StoreFormer("Jane");
    Store("John", QDate::currentDate().addDays(7)); // his next appointment
    const TMessageAnswers user({Answer::Cancel, Answer::Ok});
    Do("open Jane");
    ASSERT_TRUE(Ordered());
    EXPECT_FALSE(m_studies->AskOrder());
    EXPECT_TRUE(m_studies->AskOrder());
    for (const char* step : {"press Scan", "image 1", "image 2"})
        Do(step);
    EXPECT_EQ(user.Texts().size(), 2) << "once for each study: " << user.Texts().join('\n').toStdString();
    EXPECT_EQ(Owners(), "Jane Jane");

    Scanner().Cancel();
    // Without a program to start, the following images are announced without a scan having been
    // pressed.
    ScanConfig().SettingsOf(kTwain).ScanExePath = QString(); // a scanner on another computer
    const TMessageAnswers later({Answer::Cancel, Answer::Ok});
    Do("open John");
    Do("image 3");
    EXPECT_EQ(Owners(), "Jane Jane");
    // The image that was refused before stayed in the folder. When the user agrees this time, both
    // come to John, which gives two entries for him.
    Do("image 4");
    EXPECT_EQ(Owners(), "Jane Jane John John");
    EXPECT_EQ(later.Texts().size(), 4) << later.Texts().join('\n').toStdString();
    Clear();
}

// The scanner stands at another computer, and tells of each image.
TEST_F(WhoseImage, ThatWaitsComesToNobodyElseWithoutAQuestion)
{
    ScanConfig().SettingsOf(kTwain).ScanExePath = QString();
    // The owners show which image is missing: in "nobody was open", two images come but one "Jill"
    // is expected, as the first arrived before she was opened and the user says No to it.
    const struct
    {
        const char* name;
        const char* steps;
        Answer first; // and "No" from then on
        const char* owners;
        int questions; // and messages
    } kCases[] = {
        {"it was refused for a former study", "old John, open John, image 1, open Jill, image 2",
            Answer::Cancel, "Jill", 3},
        {"nobody was open", "image 1, open Jill, image 2", Answer::No, "Jill", 2},
        {"nobody said whose it is", "new John, image 1, open Jill, image 2", Answer::Cancel, "Jill", 2},
        {"the next patient's waits, too", "image 1, open Jill, image 2, open Jack, image 3", Answer::Cancel,
            "Jack", 3},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        const TMessageAnswers user({c.first, Answer::No});
        for (const QString& step : QString(c.steps).split(", "))
            Do(step);
        EXPECT_TRUE(WaitFor([&] { return Owners() == c.owners; })) << Owners().toStdString();
        EXPECT_EQ(user.Texts().size(), c.questions) << user.Texts().join('\n').toStdString();
        Clear();
    }
}

// The scanner's program is still open for the old one.
TEST_F(WhoseImage, FollowsItsPatientIntoAnotherStudy)
{
    const auto studies = [] {
        QStringList uids;
        for (const auto& image : GetDataContainer2().GetUnsavedInstances())
            uids << image->GetDataItem()->GetStudyInstanceUID();
        uids.sort();
        return uids.join(' ');
    };
    const TMessageAnswers user({Answer::Ok});
    Do("new Jane");
    TDBPatient& jane = m_patients["Jane"].first;
    TDBStudy old;
    old.studyInstanceUID = "1.2.700";
    old.studyDate = QDate::currentDate().addYears(-1);
    TCorrection().AddStudy(jane, old);
    Do("press Scan");
    Do("image 1");
    TDBStudy next;
    next.studyInstanceUID = "1.2.701";
    next.studyDate = QDate::currentDate();
    next.studyTime = QTime(23, 59);
    TCorrection().AddStudy(jane, next);
    BeginStudy({.patient = jane.GetIdentity(), .studyInstanceUID = next.studyInstanceUID}, Window());
    // True when the scanner's own order has changed to the new study, although Scan wasn't pressed
    // again.
    const auto isScanned = [&] {
        const ScanOrder* const order = Scanner().GetOrder();
        return order && order->study.studyInstanceUID == next.studyInstanceUID;
    };
    EXPECT_TRUE(WaitFor(isScanned));
    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow(); // shows her, too
    second.Show();
    auto* const others = second.FindPanel("{FB87B30E-AAA3-4885-A3DC-064EFE5BDB22}")
                             ->findChild<TStudyChooser*>()
                             ->findChild<QComboBox*>();
    // Her first study, the old one and the next one.
    EXPECT_TRUE(WaitFor([&] { return others->count() == 3; }));
    others->setCurrentIndex(1);
    // The choice in the second window is that of a user, so activated has to be emitted. It must
    // not redirect the scanner, whose order keeps the study and the tag of the first window.
    Q_EMIT others->activated(1);
    Do("image 2");
    EXPECT_TRUE(isScanned() && Scanner().GetOrder()->windowTag == Window().GetWindowTag());
    second.GetWidget()->close();
    // He looks at others, which aren't those of new images.
    TDBStudy newer;
    newer.studyInstanceUID = "1.2.702";
    newer.studyDate = QDate::currentDate();
    newer.studyTime = QTime(23, 59, 59);
    TCorrection().AddStudy(jane, newer);
    // One study is later than the scanned one and one is a year old; showing either must not draw
    // the image to it.
    for (const TDBStudy& other : {newer, old}) {
        ShowAsCurrent({.patient = jane.GetIdentity(), .studyInstanceUID = other.studyInstanceUID});
        Do("image 3");
    }
    // Image 1 came before the change and stays in her first study. Image 2 and the two named 3
    // belong to the study begun after it, whatever was on display.
    EXPECT_EQ(studies(), m_patients["Jane"].second.studyInstanceUID + " 1.2.701 1.2.701 1.2.701");
    EXPECT_EQ(user.Texts().size(), 0) << user.Texts().join('\n').toStdString();
    Clear();
}

TEST_F(WhoseImage, StaysWithTheStudyThatIsScannedWhenAnotherOneIsRefused)
{
    const struct
    {
        const char* name;
        int days; // from today to the other study
        const char* steps;
    } kCases[] = {
        {"a former one, by a slip", -300, "new Jane, press Scan, image 1"},
        {"a later appointment", 7, "new Jane, press Scan, image 1"},
        {"another one of today, before the first image", 0, "new Jane, press Scan"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        const TMessageAnswers user({Answer::Cancel});
        for (const QString& step : QString(c.steps).split(", "))
            Do(step);
        TDBStudy other;
        // The 300 keeps the number from being negative: -300 days give 1.2.710, 7 days 1.2.71307
        // and 0 days 1.2.71300.
        other.studyInstanceUID = QStringLiteral("1.2.71%1").arg(c.days + 300);
        other.studyDate = QDate::currentDate().addDays(c.days);
        TCorrection().AddStudy(m_patients["Jane"].first, other);
        m_studies->Refresh();
        auto* const list = m_studies->findChild<QComboBox*>();
        ASSERT_TRUE(WaitFor([&] { return list->count() == 2; }));
        const int row = list->findData(other.studyInstanceUID);
        list->setCurrentIndex(row);
        Q_EMIT list->activated(row);
        // The user's Cancel has to bring the list back to the row of the study that is being
        // scanned.
        EXPECT_TRUE(WaitFor([&] { return list->currentIndex() != row; }));
        EXPECT_EQ(user.Texts().size(), 1) << user.Texts().join('\n').toStdString();
        Clear();
    }
}

TEST_F(WhoseImage, ScansOfSeveralPatientsGoToOneReceiverOnlyWhenTheUserMeansIt)
{
    const TMessageAnswers user({Answer::Cancel});
    for (const char* step : {"new Jane", "press Scan", "image 1", "new John", "press Scan", "image 2"})
        Do(step);
    ASSERT_EQ(Owners(), "Jane John");
    QTimer closes; // the choice of the receiver
    // If the choice of the receiver opens, the click below doesn't return until that dialog is
    // closed. The timer rejects it from within its event loop, so the test can't hang there.
    closes.callOnTimeout([] {
        if (auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
            dialog->reject();
    });
    closes.start(0);
    for (QPushButton* const button : m_panel->findChildren<QPushButton*>())
        if (button->text() == Text(text::SendAndStore))
            button->click();
    // value(0) gives an empty text if nothing was asked, so the check fails instead of reading
    // past the end. The question has to name both patients with their IDs.
    EXPECT_TRUE(user.Texts().value(0).contains("Jane (ID of Jane); John (ID of John)"))
        << user.Texts().join('\n').toStdString();
    EXPECT_EQ(Owners(), "Jane John") << "neither sent nor stored";
    Clear();
}

}
