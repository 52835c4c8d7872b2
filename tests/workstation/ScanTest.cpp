// Scans of a patient, from the scanner until the practice's software hears of them.
#include "acquisition/gdt/GDTRecord.h"
#include "acquisition/panel/StudyCloser.h"
#include "acquisition/run/Scanner.h"
#include "browser/correct/OpenImages.h"
#include "browser/correct/PatientCommands.h"
#include "browser/query/WindowWish.h"
#include "browser/sources/DatabaseSource.h"
#include "data/container/DataContainer.h"
#include "data/container/OpenFiles.h"
#include "data/container/SeriesConnection.h"
#include "data/container/StudyLoader.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/connection/SqlQuery.h"
#include "database/correct/Corrections.h"
#include "database/store/StoreChanges.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/measurements/MeasurementTool.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/SideMarker.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/frames/PixelRange.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Messages.h"
#include "frame/config/exchange/ScanConfig.h"
#include "frame/config/exchange/WorklistSCPConfig.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/pages/ConfigurationForm.h"
#include "frame/services/ServiceAccessors.h"
#include "import/AskedValues.h"
#include "support/TestFiles.h"
#include "support/TestTiff.h"
#include "support/WaitFor.h"
#include "viewer/cutter/CutterTool.h"
#include "viewer/index/PicIndex.h"
#include "viewer/index/PicIndexForm.h"
#include "viewer/studies/UnsavedDataDialog.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QApplication>
#include <QCheckBox>
#include <QDir>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolButton>

#include <gtest/gtest.h>

namespace {

// Starts the workstation's steps around a main form and offers the stages of an examination as
// helpers: Enter() makes the study and returns the ScanOrder, Scan() brings one image into the
// data container, Close() has the study stored and finished. The order ties them together, as it
// carries the patient, the study, the database and the scanner of the moment of entry. Scan() and
// Close() return once the service is idle again, so a test can look at the result at once.
class Scans : public testing::Test
{
protected:
    Scans()
    {
        // Set before Start(), so that the steps find a folder of the test's own when they look for
        // the runtime directory.
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toUtf8());
        m_steps.Start();
        ScanConfig().HeaderModifierField = 0; // nobody is asked
        ScanConfig().SettingsOf(14).ScanExePath = QString();
        ScanConfig().SettingsOf(14).ImagePath = m_folder.path();
    }
    // Stops the steps while the form still exists. The members follow in reverse order of
    // declaration: the steps, the form, and last the folder with the files.
    ~Scans() override { m_steps.Stop(); }

    // Enters a patient with one study, as the user does.
    ScanOrder Enter(const QString& name, const QString& id) const
    {
        ScanOrder order;
        order.patient.patientName = name;
        order.patient.patientID = id;
        order.study.studyInstanceUID = "1.2.45." + id;
        order.study.studyDate = QDate(2027, 1, 10);
        order.study.studyTime = QTime(8, 30);
        order.study.studyDescription = QString::fromUtf8("Hüfte");
        // The database is noted at entry. AreStoredBesideTheirStudy turns to another one
        // afterwards and still expects the images in this one.
        order.database = GetCurrentDatabase();
        order.scanner = GetScannerSetup();
        // The order needs its database ids from here on: StatusOf() and several filters go by
        // order.study.id or order.patient.id, and nothing else in Enter() sets them.
        TCorrection().AddStudy(order.patient, order.study);
        ShowAsCurrent(
            {.patient = order.patient.GetIdentity(), .studyInstanceUID = order.study.studyInstanceUID});
        return order;
    }
    void Scan(const ScanOrder& order) const
    {
        // The name stays the same, so a second Scan() writes the file anew. The 30 by 20 pixels
        // matter to the test that cuts images, whose rectangle ends at x = 30 and y = 20. A failed
        // ASSERT leaves this helper, but not the test that called it.
        QFile file(m_folder.filePath("a.tif"));
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(MakeTiff({.columns = 30, .rows = 20})) > 0);
        file.close();
        const auto scanner = FindService<TScanner>();
        scanner->Scan(order);
        ASSERT_TRUE(WaitFor([&] { return !scanner->IsBusy(); }));
    }
    static void Close(const ScanOrder& order)
    {
        // Idle means that the closer has finished, not that it has succeeded: the test with the
        // blocked picture folder passes through here as well and then finds the status unchanged.
        const auto closer = FindService<TStudyCloser>();
        closer->Close(order);
        ASSERT_TRUE(WaitFor([&] { return !closer->IsBusy(); }));
    }
    static int StatusOf(const ScanOrder& order)
    {
        TDBStudy study;
        study.LoadByID(order.study.id);
        return study.status;
    }
    static int Count(const QString& rows)
    {
        // The argument goes into the statement as it stands, table and condition together. A query
        // without a first row gives -1, which can't be taken for a count of zero.
        TSqlQuery query(GetConnection(), "SELECT COUNT(*) FROM " + rows);
        return query.ExecFirst() ? query.GetInt(0) : -1;
    }

    // Declared first and so destroyed last, after the form and the steps that may still use files
    // in it. The steps take the form as their argument and have to be declared after it.
    QTemporaryDir m_folder;

private:
    TMainForm m_mainForm;
    StepList m_steps{WorkstationSteps(m_mainForm)};
};

// Follows one study through its whole life. Closing it without an image leaves its status at 0;
// closing it with one stores the image, sets the status to 4, makes a send job for the node of the
// worklist entry and writes the GDT answer for the practice's software.
TEST_F(Scans, AreStoredSentAndReportedWhenTheStudyIsClosed)
{
    WorklistSCPConfig().WriteResponseActive = true;
    WorklistSCPConfig().ExportPath = m_folder.filePath("gdt");
    // Both conversions are on, so the umlauts in the name and in the description have to come
    // through the writing by the closer and the reading by the record below.
    GDTConfig().ConvertAnsiToOem = true;
    GDTConfig().ConvertOemToAnsi = true;
    GDTConfig().SmallpicUNCPathPrefix = QStringLiteral("\\\\server\\pictures\\");
    const ScanOrder order = Enter(QString::fromUtf8("Müller^Jörg"), "1");
    TSqlQuery(GetConnection(),
        "INSERT INTO worklistscu (patientname, patientid, studyinstanceuid, forwardtoae, host, port) "
        "VALUES (:name, '1', '1.2.45.1', 'NODE', 'localhost', 1)")
        .Bind("name", order.patient.patientName)
        .Exec();

    {
        // Lives for this block alone, so that the text counted here isn't mixed with what the real
        // scan may bring. The study must still take images afterwards.
        const TMessageAnswers user;
        Close(order);
        EXPECT_EQ(user.Texts().size(), 1) << "without images there is nothing to tell";
        EXPECT_EQ(StatusOf(order), 0);
    }
    Scan(order);
    ASSERT_EQ(GetDataContainer2().GetUnsavedInstances().size(), 1U);
    const auto view = FindView(*GetDataContainer2().GetUnsavedInstances().front());
    ASSERT_TRUE(view && view->GetViewPort());
    // A single press begins a distance that has no second point yet. IsInHand() proves that before
    // the study is closed, as the case wouldn't be tested otherwise.
    GetMeasurementsFilter()->Take(FindGraphicKind("TKVUDistance"));
    GetMeasurementsFilter()->MouseDown(*view->GetViewPort(), {{9, 9}, Qt::LeftButton, {}, {}});
    EXPECT_TRUE(IsInHand(*view));
    Close(order); // with a line that has only begun
    EXPECT_FALSE(GetDataContainer2().HasUnsavedInstances());
    EXPECT_EQ(Count(QStringLiteral("dicinstance WHERE dicstudid = %1").arg(order.study.id)), 1);
    EXPECT_EQ(StatusOf(order), 4);
    EXPECT_EQ(Count("dicsendjob WHERE description LIKE '%NODE%'"), 1);

    const QString report = m_folder.filePath("gdt/Response.gdt");
    TGDTRecord record("6310", GDTConfig());
    record.LoadFromFile(report);
    // The length that the record states is compared with the file's size in bytes, so the length
    // field has to count itself too.
    EXPECT_EQ(record.Get(GDTField::RecordLength).toInt(), QFileInfo(report).size());
    EXPECT_EQ(record.Get(GDTField::LastName), QString::fromUtf8("Müller"));
    EXPECT_EQ(record.Get(GDTField::Comments), QString::fromUtf8("Hüfte"));
    // Enter() sets 10 January 2027 and 8:30, which the record gives as "10012027" and "083000",
    // day first and with seconds.
    EXPECT_EQ(record.Get(GDTField::ExamDate) + record.Get(GDTField::ExamTime), "10012027083000");
    EXPECT_TRUE(record.Get(GDTField::FileReferences).startsWith("\\\\server\\pictures\\"))
        << record.Get(GDTField::FileReferences).toStdString();
}

TEST_F(Scans, KeepTheStudyOpenWhenTheyCantBeStored)
{
    WorklistSCPConfig().WriteResponseActive = true;
    WorklistSCPConfig().ExportPath = m_folder.filePath("gdt");
    const ScanOrder order = Enter("Roe^Jane", "2");
    Scan(order);
    const QString pictures = QDir::cleanPath(GetApplication()->GetPicDir());
    QDir().mkpath(pictures);
    // A plain file takes the place of the picture folder, so no image can be written below that
    // path. The folder is made first, because there might be none to put aside.
    ASSERT_TRUE(QDir().rename(pictures, pictures + "-away") && QFile(pictures).open(QFile::WriteOnly));
    const TMessageAnswers user;
    Close(order);
    // Close() waits for the closer alone. The message may come when the event loop runs again.
    EXPECT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
    EXPECT_TRUE(user.Texts().value(0).contains("SCAN")) << user.Texts().join('\n').toStdString();
    EXPECT_EQ(StatusOf(order), 0);
    EXPECT_FALSE(QFile::exists(m_folder.filePath("gdt/Response.gdt")));
    EXPECT_TRUE(GetDataContainer2().HasUnsavedInstances());
    // The picture folder doesn't belong to m_folder, so it is put back by hand. The file has to go
    // first, since the rename needs the name to be free.
    ASSERT_TRUE(QFile::remove(pictures) && QDir().rename(pictures + "-away", pictures));
}

// Nobody is asked any more when the windows close.
TEST_F(Scans, EndWithTheProgram)
{
    // With exec the shell becomes the sleep itself, so ending that one process leaves no child
    // behind. Its 60 seconds are meant to outlast the test.
    const QString program = m_folder.filePath("scan.sh");
    QFile file(program);
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("exec sleep 60") > 0);
    file.close();
    ScanConfig().SettingsOf(14).ScanExePath = program;
    const ScanOrder order = Enter("Roe^Jane", "7");
    const auto scanner = FindService<TScanner>();
    scanner->Scan(order);
    // Three imports are asked for while the scan is running. The expectation below only shows that
    // work is pending when the test returns; what is tested comes after it, when the destructor
    // stops the steps with nobody there to answer.
    for (int i = 0; i < 3; ++i)
        scanner->ImportBackup(order, {.folder = m_folder.path()});
    EXPECT_TRUE(scanner->IsBusy());
}

TEST_F(Scans, ComeToNobodyElse)
{
    const ScanOrder jane = Enter("Roe^Jane", "3");
    const ScanOrder john = Enter("Doe^John", "4"); // whom the window shows now
    // Cancel has to come first: it leaves no image, so the count for Ok starts from zero. After Ok
    // the image belongs to the patient of the order, ID 3, although the window showed ID 4 when it
    // was made.
    for (const Answer answer : {Answer::Cancel, Answer::Ok}) {
        const TMessageAnswers user({answer});
        Scan(jane);
        ASSERT_EQ(user.Texts().size(), 1);
        EXPECT_TRUE(user.Texts().first().contains("Roe, Jane") && user.Texts().first().contains("Doe, John"));
        const auto unsaved = GetDataContainer2().GetUnsavedInstances();
        ASSERT_EQ(unsaved.size(), answer == Answer::Ok ? 1U : 0U);
        for (const auto& image : unsaved)
            EXPECT_EQ(image->GetDataItem()->GetPatientID(), "3");
    }
}

// The next patient is opened in the list while the images of the last one are still there.
TEST_F(Scans, AreMadeForAnEmptyStudyThatTheUserOpens)
{
    const ScanOrder jane = Enter("Roe^Jane", "7");
    Scan(Enter("Doe^John", "8"));
    const auto wish = std::make_shared<TWindowWish>(*GetViewerWindows()->GetWindow(0), nullptr, false);
    const MoveRequest open{.keys = {{tag::PatientName, VR::PN, jane.patient.patientName},
                               {tag::PatientID, VR::LO, jane.patient.patientID},
                               {tag::StudyInstanceUID, VR::UI, jane.study.studyInstanceUID}},
        .wish = wish};
    // The study was entered but has no images, so there is nothing to move and the source says so
    // by throwing. The window must turn to its patient all the same, because the next scan is to
    // be made for her.
    EXPECT_THROW(TDicomDBSource().Move(open, [](const MoveCounts&) {}, {}), EEmptyStudy);
    const TPicIndex& index = *FindPicIndex(*GetViewerWindows()->GetWindow(0));
    const int key = GetIDService().GetPatientKey(jane.patient.GetIdentity());
    EXPECT_TRUE(WaitFor([&] { return index.GetPatientKey() == key; }));
    EXPECT_TRUE(GetDataContainer2().HasUnsavedInstances());
}

TEST_F(Scans, BeginWithTheFilterThatTheUserHasChosenLast)
{
    const auto makros = GetFilterMakroList();
    makros->SetLastChosen(makros->GetMakros().front()->sectionName);
    Scan(Enter("Roe^Jane", "5"));
    const auto unsaved = GetDataContainer2().GetUnsavedInstances();
    ASSERT_EQ(unsaved.size(), 1U);
    const auto view = FindView(*unsaved.front());
    ASSERT_TRUE(view);
    EXPECT_EQ(GetFilterMakro(*view), makros->GetMakros().front());
}

// The user may turn to another image database while the scanner works.
TEST_F(Scans, AreStoredBesideTheirStudy)
{
    const ScanOrder order = Enter("Roe^Jane", "6");
    const QString opened = m_folder.filePath("opened.dcm"); // the same goes for a file of hers
    TDicomObject image;
    image.LoadFromFile(PydicomFile("CT_small.dcm"), {.loadPixelData = true});
    image.Data().SetString(tag::PatientName, order.patient.patientName);
    image.Data().SetString(tag::PatientID, order.patient.patientID);
    image.Data().SetString(tag::StudyInstanceUID, order.study.studyInstanceUID);
    image.SaveToFile(opened);
    const auto unsaved = [] { return GetDataContainer2().GetUnsavedInstances(); };
    OpenFiles({opened});
    ASSERT_TRUE(WaitFor([&] { return unsaved().size() == 1; }));

    const QString other = m_folder.filePath("other.gdb");
    // From here on another database is in use, whose file the test doesn't even create. Both
    // images belong to a study of the first database: the scan by its order, the opened file by
    // the study UID written into it.
    MultiDatabaseConfig().ImageDatabase = TDatabaseItem{"Other", other, m_folder.path()};
    Scan(order);
    const auto closer = FindService<TStudyCloser>();
    ASSERT_EQ(unsaved().size(), 2U);
    closer->Store({unsaved()[0]->GetDataItem(), unsaved()[1]->GetDataItem()});
    ASSERT_TRUE(WaitFor([&] { return !closer->IsBusy(); }));
    // Set back before the count, as that has to be made where the study was entered.
    MultiDatabaseConfig().ImageDatabase = std::nullopt;
    EXPECT_EQ(Count(QStringLiteral("dicinstance WHERE dicstudid = %1").arg(order.study.id)), 2);
}

}

// The study has no images in the database before the first scan is stored.
TEST_F(Scans, AreStoredAndSeenAgainWhenTheirNewStudyIsCorrected)
{
    const ScanOrder order = Enter("Unknown", "10");
    Scan(order);
    TSqlFilter patient;
    patient.Add(QStringLiteral("pat.id = %1"), order.patient.id);
    TOpenImages open(patient);
    // Queued before MayGo(), which blocks in a modal dialog; the timer fires in the event loop of
    // that dialog. Called afterwards, it would come too late to answer.
    QTimer::singleShot(0, [] {
        auto* dialog = qobject_cast<TUnsavedDataDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->accept();
    });
    // The order counts: MayGo() stores what is unsaved, Close() takes the images off the screen,
    // then the patient is changed, and Reopen() brings them back with the new name.
    ASSERT_TRUE(open.MayGo(nullptr));
    EXPECT_FALSE(GetDataContainer2().HasUnsavedInstances()) << "nobody was asked";
    open.Close();
    TDBPatient now = order.patient;
    now.patientName = "Roe^Carl";
    TCorrection().ChangePatient(order.patient, now);
    open.Reopen(*GetViewerWindows()->GetWindow(0));
    const auto isShown = [](const TInstance& image) {
        return image.GetDataItem()->GetPatientName() == "Roe^Carl" && image.GetSeries()->GetConnection();
    };
    EXPECT_TRUE(WaitFor([&] { return GetDataContainer2().SelectInstances(isShown).size() == 1; }));
}

// The database alone tells what was corrected, as long as the study has no images there.
TEST_F(Scans, FollowTheirStudyThatAnotherWorkstationCorrects)
{
    const auto store = [](const std::shared_ptr<TInstance>& image) {
        const auto closer = FindService<TStudyCloser>();
        closer->Store({image->GetDataItem()});
        EXPECT_TRUE(WaitFor([&] { return !closer->IsBusy(); }));
    };
    const auto valuesIn = [](const TDBStudy& study, DicomTag tag) {
        TSqlFilter images;
        images.Add(QStringLiteral("stud.id = %1"), study.id);
        QStringList values;
        // Reads the values from the stored files and not from the database rows, since a
        // correction is complete only when the files have it too.
        for (const FoundImage& image : FindImages(images)) {
            TDicomObject file;
            file.LoadFromFile(GetPaths().FindFullPath(image.file, false)->GetFullImagePath());
            values << file.Data().GetString(tag);
        }
        return values;
    };
    const ScanOrder carl = Enter("Roe^Carl", "11");
    Scan(carl);
    TDBPatient patient = carl.patient;
    patient.birthDate = QDate(1970, 2, 3);
    TCorrection().ChangePatient(carl.patient, patient);
    TDBStudy study = carl.study;
    study.accessionNumber = "A7";
    TCorrection().ChangeStudy(carl.study, study);
    // The image was made before both corrections and still waits in memory. Storing it has to take
    // the birth date and the accession number from the database, and mustn't lose the description
    // that nobody has changed.
    store(GetDataContainer2().GetUnsavedInstances().front());
    EXPECT_EQ(valuesIn(carl.study, tag::PatientBirthDate), QStringList{"19700203"});
    EXPECT_EQ(valuesIn(carl.study, tag::AccessionNumber), QStringList{"A7"});
    EXPECT_EQ(valuesIn(carl.study, tag::StudyDescription), QStringList{carl.study.studyDescription});

    ScanOrder moved = Enter("Unknown", "12");
    Scan(moved);
    TCorrection().MoveStudy(moved.study, patient);
    const auto first = GetDataContainer2().GetUnsavedInstances().front();
    std::vector<IConnection> inUse(9); // each open window looks him up at once: one connection has to do
    std::ranges::generate(inUse, [] { return GetConnection(); });
    // The study is looked up by the patient it had when it was scanned. It has moved since, so the
    // answer must name the new one.
    EXPECT_EQ(FindStudies(moved.patient.GetIdentity(), {moved.study.studyInstanceUID}).patient.patientName,
        "Roe^Carl");
    // Gives the nine connections back before the next scan and its storing need some.
    inUse.clear();
    moved.patient = patient;
    const TMessageAnswers user{Answer::Ok}; // whether to show him instead
    Scan(moved);
    EXPECT_EQ(
        GetIDService().GetStudyUID(GetDataContainer2().GetCurrentStudyKey()), moved.study.studyInstanceUID)
        << "not the one that was his before";
    // The image that was scanned under the former patient is stored last, when the study already
    // has one in the database. Both files must then name the new patient.
    for (const auto& image : GetDataContainer2().GetUnsavedInstances())
        if (image != first)
            store(image);
    store(first);
    EXPECT_EQ(valuesIn(moved.study, tag::PatientName), QStringList({"Roe^Carl", "Roe^Carl"}));
}

// Films, mails and discs name the patient whom the screen names.
TEST_F(Scans, AreShownUnderTheNameThatAnotherWorkstationCorrectsBeforeTheyAreStored)
{
    const ScanOrder order = Enter("Unknown", "13");
    Scan(order);
    Scan(order);
    const TMessageAnswers user;
    TDBPatient now = order.patient;
    now.patientName = "Roe^Mary";
    TCorrection().ChangePatient(order.patient, now);
    TellImagesChanged(); // else the next look is far off
    ASSERT_TRUE(WaitFor([&] { return !user.Texts().isEmpty(); }));
    EXPECT_TRUE(user.Texts()[0].contains("Roe, Mary (13)")) << user.Texts()[0].toStdString();
    const auto images = GetDataContainer2().GetUnsavedInstances();
    EXPECT_EQ(images.size(), 2U);
    for (const auto& image : images) {
        EXPECT_EQ(image->GetDataItem()->GetPatientName(), "Roe^Mary");
        // With another key the images would belong to a patient who isn't the current one, and the
        // next scan would be taken for somebody else's.
        EXPECT_EQ(image->GetKeys().patient, GetDataContainer2().GetCurrentPatientKey());
    }
}

// The user may only have looked into it.
TEST_F(Scans, GoToAnotherDatabaseOnlyWhenTheUserMeansIt)
{
    const TDatabaseItem other{"Teaching", m_folder.filePath("Other/Other.gdb"), m_folder.filePath("Other")};
    CreateImageDatabase(other.databaseFilepath);
    MultiDatabaseConfig().Databases = std::vector{other};
    MultiDatabaseConfig().ImageDatabase = other;
    // Also runs when an ASSERT leaves the test early. The database is set back before the patient
    // is deleted, because the image below goes to the standard one.
    const auto back = qScopeGuard([] {
        MultiDatabaseConfig().ImageDatabase = std::nullopt;
        MultiDatabaseConfig().Databases = std::vector<TDatabaseItem>();
        GetDataBase()->DeletePatient({.patient = {{"9", "Roe^Jane"}}}, true);
    });
    {
        const TMessageAnswers user{Answer::Cancel, Answer::Ok};
        EXPECT_FALSE(EnterPatient(*GetViewerWindows()->GetWindow(0), nullptr));
        ASSERT_EQ(user.Texts().size(), 1);
        EXPECT_TRUE(user.Texts()[0].contains("Teaching")) << user.Texts()[0].toStdString();
        // Cancel was used up by EnterPatient(), so Ok answers the first call here. The second call
        // for the same study must do without an answer, which leaves two texts in all.
        for (int time = 0; time < 2; ++time)
            EXPECT_TRUE(MayFillDatabase(other.databaseFilepath, "1.2"));
        EXPECT_EQ(user.Texts().size(), 2) << "once for each study";
        EXPECT_TRUE(MayFillDatabase(MultiDatabaseConfig().GetStandardDatabase().databaseFilepath, "1.3"));
    }

    // Another program leaves an image meanwhile.
    TDicomObject image;
    image.LoadFromFile(PydicomFile("CT_small.dcm"), {.loadPixelData = true});
    image.Data().SetString(tag::PatientName, "Roe^Jane");
    image.Data().SetString(tag::PatientID, "9");
    const QString file = m_folder.filePath("left.dcm");
    image.SaveToFile(file);
    // The other database is still the one in use, but this image was brought by a program and not
    // by the user, so it has to go to the standard one.
    const QString stored = GetDataBase()->ImportFile(file).storagePath;
    const QString pictures = PicturesOf(MultiDatabaseConfig().GetStandardDatabase());
    EXPECT_TRUE(stored.startsWith(pictures)) << stored.toStdString();
    const auto item = GetDataContainer2().GetDataLoader().CreateDataItem(stored);
    ASSERT_TRUE(item);
    EXPECT_EQ(item->GetPictureFolder(), pictures) << "where its measurements are kept";
}

TEST_F(Scans, NobodyIsAskedForAnythingWithoutATickedValue)
{
    ScanConfig().HeaderModifierField = -1; // as delivered
    TConfigurationForm form;
    ASSERT_TRUE(form.SelectPage("ScanConfigForm"));
    // In -1 all bits are set, so the boxes start ticked and one click on each unticks them.
    for (auto* value : form.GetPage()->findChildren<QCheckBox*>())
        value->click();
    auto* program = form.GetPage()->findChildren<QLineEdit*>().first();
    program->selectAll();
    QTest::keyClicks(program, "\"/opt/scan\""); // as file managers copy it
    EXPECT_TRUE(form.GetPage()->Save());
    EXPECT_FALSE(IsAnyValueAsked());
    EXPECT_EQ(ScanConfig().SettingsOf(ScanConfig().ScannerType).ScanExePath.Get(), "/opt/scan");
}

// Also of images that other rooms bring.
TEST_F(Scans, ScannerSettingsSayWhichValuesAreTooRareForAWindow)
{
    EXPECT_EQ(GetDisplayRangeOptions().pixelCountDivisor, 1000);
    ScanConfig().WindowLevelValue = 300;
    EXPECT_EQ(GetDisplayRangeOptions().pixelCountDivisor, 300);
}

TEST_F(Scans, FindTheWindowDividedForThem)
{
    ISeriesGrid& grid = GetViewerWindows()->GetWindow(0)->GetSeriesGrid();
    // Eight areas are left over from somebody else. The first scan must bring the grid down to
    // two, and the second has to find its place in area 1 without dividing it again.
    grid.SetLayout(4, 2); // for the images of a former patient
    const ScanOrder order = Enter("Hand", "77");
    for (int scan = 0; scan < 2; ++scan) {
        Scan(order);
        EXPECT_FALSE(grid.GetSeriesArea(scan)->IsEmpty());
        EXPECT_EQ(grid.GetSeriesAreaCount(), 2);
    }

    // A draft in area 1, where the last scan went, stands for a line that is being drawn. The
    // third scan therefore has to take area 0 and leave that view alone.
    const auto measured = grid.GetSeriesArea(1)->GetViews().front();
    EditValues(*FindMeasurements(*measured), nullptr, [](MeasurementValues& values) {
        values.draft = {.kind = FindGraphicKind("TKVUDistance"), .points = {{1, 1}, {2, 2}}};
    });
    Scan(order);
    EXPECT_EQ(grid.GetSeriesArea(1)->GetViews().front(), measured) << "the user is still drawing";
    EXPECT_EQ(FindView(*GetDataContainer2().GetUnsavedInstances().back())->GetOwner(), grid.GetSeriesArea(0));
    CloseFormerPatients(GetDataContainer2());
}

TEST_F(Scans, KeepWhatIsDrawnOnThemWhenTheyAreCut)
{
    ISeriesGrid& grid = GetViewerWindows()->GetWindow(0)->GetSeriesGrid();
    const auto scans = [] { return GetDataContainer2().GetUnsavedInstances(); };
    const ScanOrder order = Enter("Hand", "78");
    Scan(order);
    Scan(order);
    grid.SetLayout(1, 1);
    // In the first pass the cut image takes the place of its original. In the second another
    // series comes into the area while the dialog is open, and the cut image mustn't push it away.
    for (const bool isNextShown : {false, true}) { // the next X-ray may come while the user is asked
        scans().front()->GetSeries()->Connect(grid.GetSeriesArea(0));
        const auto view = FindView(*scans().front());
        ASSERT_TRUE(view);
        const auto mark = [&](SideMarker marker, QPointF at) {
            AddGraphic(*view, {.kind = SideMarkerKind(), .label = at, .details = SideMarkerDetails(marker)});
        };
        mark(SideMarker::Right, {2, 2}); // the other hand
        if (isNextShown)
            mark(SideMarker::Left, {11, 12});
        AddGraphic(*view, {.kind = FindGraphicKind("TKVUDistance"), .points = {{12, 6}, {20, 10}}});
        QTimer::singleShot(0, [&] {
            if (isNextShown)
                scans().back()->GetSeries()->Connect(grid.GetSeriesArea(0));
            const auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            dialog->findChildren<QToolButton*>()[1]->click();
        });
        constexpr QRectF kPart(10, 4, 20, 16);
        CutOut(view, kPart);
        const auto cut = scans().back();
        EXPECT_EQ(FindView(*cut) == nullptr, isNextShown);
        cut->GetSeries()->Connect(grid.GetSeriesArea(0));
        ASSERT_TRUE(FindView(*cut));
        const auto graphics = FindMeasurements(*FindView(*cut))->GetValues().graphics;
        ASSERT_EQ(graphics.size(), isNextShown ? 2U : 1U) << "no letter of the other hand";
        // Cutting moves the origin to (10, 4), so (12, 6) becomes (2, 2) and (20, 10) becomes (10,
        // 6). The mark at (2, 2) lies left of the part and is dropped; the one at (11, 12) lies
        // inside and comes along in the second pass.
        EXPECT_EQ(graphics.back().points, (std::vector<QPointF>{{2, 2}, {10, 6}}));
        if (!isNextShown)
            continue;
        EXPECT_EQ(graphics[0].details, SideMarkerDetails(SideMarker::Left));
        EXPECT_TRUE(QRectF({}, kPart.size()).contains(*graphics[0].label)) << "else nobody sees it";
    }
}
