// Images and findings on their way to and from other programs of the user.

#include "browser/BrowserTexts.h"
#include "browser/correct/PatientForm.h"
#include "browser/discs/CreatePatientMediumForm.h"
#include "browser/discs/PatientCDBurnThread.h"
#include "browser/examination/AKU.h"
#include "browser/examination/Diagnosis.h"
#include "browser/examination/WordProcessor.h"
#include "browser/export/CollectedFiles.h"
#include "browser/queue/SendConfirmDialog.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/container/MeantImages.h"
#include "data/container/OpenFiles.h"
#include "data/container/SeriesConnection.h"
#include "data/items/Documents.h"
#include "database/correct/Corrections.h"
#include "database/store/FoundImages.h"
#include "export/AgreedPatients.h"
#include "export/ExportTexts.h"
#include "export/mail/EMailForm.h"
#include "filters/transform/TransformationSetting.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/exchange/ScanConfig.h"
#include "frame/gui/PatientViews.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/FullPath.h"
#include "interfaces/ViewItem.h"
#include "platform/DataFolder.h"
#include "platform/ProgramLock.h"
#include "print/film/DicomPrinters.h"
#include "print/preview/FilmPreview.h"
#include "routing/queue/JobFile.h"
#include "routing/queue/JobQueue.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QApplication>
#include <QDir>
#include <QDockWidget>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QProcess>
#include <QPushButton>
#include <QRadioButton>
#include <QRegularExpression>
#include <QTest>
#include <QTimer>
#include <QToolButton>
#include <QUrlQuery>

#include <gtest/gtest.h>

namespace {

// Runs the whole workstation with a folder of its own in front of PATH, so a test can put scripts
// there or into the data folder that play the programs images are handed to. MakeImage() writes a
// file, Store() brings it into the database, and Open() also shows it and waits for the views. The
// patients share the ID "7" and differ in name, so mixing them up would show.
class HandOver : public testing::Test
{
protected:
    HandOver()
    {
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toUtf8());
        // Set before the program starts. A script in the folder is found before an installed
        // program of the same name.
        qputenv("PATH", m_folder.path().toUtf8() + ':' + m_path);
        m_steps.Start();
    }
    ~HandOver() override
    {
        // The database isn't part of the temporary folder, so the patients have to be deleted or
        // the next test would find them.
        for (const char* name : {"Doe^Star", "Roe^Moon"})
            GetDataBase()->DeletePatient({.patient = {{"7", name}}}, true);
        QDir(DataPath("AKU")).removeRecursively();
        qputenv("PATH", m_path);
    }

    // An image that is twice as wide as high.
    QString MakeImage(
        const QString& patient, const QString& study, int number, const QString& modality = "MR") const
    {
        TDicomObject image;
        image.LoadFromFile(PydicomFile("MR_small.dcm"), {.loadPixelData = true});
        TDataset& data = image.Data();
        data.SetString(tag::PatientName, patient);
        data.SetString(tag::PatientID, "7");
        data.SetString(tag::StudyInstanceUID, study);
        data.SetString(tag::SeriesInstanceUID, study + ".1");
        data.SetString(tag::SOPInstanceUID, study + QStringLiteral(".1.%1").arg(number));
        data.SetInt(tag::InstanceNumber, number);
        data.SetString(tag::Modality, modality);
        // The file has 64 x 64 pixels of two bytes. Half of the rows leaves 32 * 64 * 2 = 4096
        // bytes, and the pixel data is cut to match.
        data.SetInt(tag::Rows, 32);
        TElement& pixels = *data.Find(tag::PixelData);
        pixels.SetRawData(pixels.GetRawData().left(4096));
        // The name depends on the number alone, so the next image with this number replaces the
        // file.
        const QString file = m_folder.filePath(QStringLiteral("SCAN%1.dcm").arg(number));
        image.SaveToFile(file);
        return file;
    }
    // Answers where it is.
    QString Store(
        const QString& patient, const QString& study, int number, const QString& modality = "MR") const
    {
        const auto store = GetDataBase()->OpenStore(GetApplication()->GetDatabaseFile());
        store->Store(MakeImage(patient, study, number, modality));
        return store->GetResult().storagePath;
    }
    // Stores such images and shows them.
    std::vector<std::shared_ptr<IViewItem>> Open(
        const QString& patient, int count, const IViewerWindow* window = nullptr)
    {
        QStringList files;
        // The study is named after the first letter: "Doe^Star" gets "1.68" and "Roe^Moon" gets
        // "1.82", so the patients don't share one.
        for (int i = 0; i < count; ++i)
            files << Store(patient, QStringLiteral("1.%1").arg(patient[0].unicode()), i);
        OpenFiles(files, window);
        std::vector<std::shared_ptr<IViewItem>> views;
        EXPECT_TRUE(WaitFor([&] {
            views = GetGUIManager()->CollectViewItems(false);
            // The views of the other windows are collected too, so those of other patients are
            // dropped before counting.
            std::erase_if(
                views, [&](const auto& view) { return view->GetDataItem()->GetPatientName() != patient; });
            return int(views.size()) == count;
        }));
        return views;
    }
    static void Write(const QString& path, const QByteArray& content)
    {
        // Makes the folder if need be. The file can be executed, as many of them are scripts.
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(content);
        file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    QByteArray Read(const QString& path) const
    {
        QFile file(path);
        // A file that can't be opened gives the same as an empty one.
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }

    const QTemporaryDir m_folder;

private:
    // Initialised before the body of the constructor changes PATH, so this is the value from
    // before the test.
    const QByteArray m_path = qgetenv("PATH");
    TMainForm m_mainForm;
    StepList m_steps = WorkstationSteps(m_mainForm);
};

QString FindingsOf(const std::shared_ptr<IViewItem>& view)
{
    const auto image = FindShownImage(*view->GetDataItem());
    // Empty both when the image isn't in the database and when it has no findings.
    return image ? ReadDiagnosis(*image) : QString();
}

}

TEST_F(HandOver, TheMailProgramGetsThePicturesOfOnePatient)
{
    const auto views = Open("Doe^Star", 2);
    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
    second.Show();
    Open("Roe^Moon", 1, &second);
    // Turns the second image by a quarter, which is why its picture is 32 x 64 below and the first
    // one 64 x 32.
    EditValues(
        *std::dynamic_pointer_cast<TLTransformationFS>(views[1]->FindFilterSetting(filterid::Transformation)),
        nullptr, [](TransformationValues& values) { values.orientation = Orientation(1); });
    IViewerWindow& first = *GetViewerWindows()->GetWindow(0);
    // Selects the image of Roe^Moon in the other window as well; it mustn't get into the mail.
    for (const auto& view : GetGUIManager()->CollectViewItems(false))
        view->SetSelected(true);
    const QString mail = m_folder.filePath("mail");
    // The exit code of the mail program. With 3 the user is told of the failure in addition to the
    // message about the other patient.
    for (const char* code : {"0", "3"}) {
        // Writes the argument under another name and then renames it, so a test that waits for the
        // file doesn't read half of it.
        Write(m_folder.filePath("xdg-email-hook.sh"), // which xdg-email prefers to all mail programs
            "#!/bin/sh\necho \"$1\" > " + mail.toUtf8() + ".new; mv " + mail.toUtf8() + ".new "
                + mail.toUtf8() + "; exit " + code);
        const TMessageAnswers answers{Answer::Ok};
        first.BringToFront(); // the other one comes there when a dialog closes
        EXPECT_TRUE(WaitFor([&] { return GetGUIManager()->GetActive()->window == &first; }));
        TEMailForm form(views[0], nullptr);
        auto* text = form.findChild<QPlainTextEdit*>();
        EXPECT_EQ(text->toPlainText(), "");
        // Each part would be spoilt by a careless way through a shell: "-n" taken for an option,
        // quotes ended, a variable replaced, backslashes eaten.
        text->setPlainText("-n Grüße & \"$HOME\"\n\\\\server\\clinic");
        for (auto* button : form.findChildren<QPushButton*>())
            if (button->isDefault())
                button->click();
        EXPECT_EQ(form.result(), QDialog::Accepted);
        ASSERT_TRUE(WaitFor([&] { return QFile::exists(mail); }));
        // The hook gets one mailto address with subject, body and attachments in its query. echo
        // has added the line end that is trimmed here.
        const QUrlQuery parts(QUrl(QString::fromUtf8(Read(mail)).trimmed()));
        EXPECT_EQ(parts.queryItemValue("subject", QUrl::FullyDecoded), "Doe, Star");
        // The line break arrives as CR LF, everything else unchanged.
        EXPECT_EQ(
            parts.queryItemValue("body", QUrl::FullyDecoded), "-n Grüße & \"$HOME\"\r\n\\\\server\\clinic");
        const QStringList pictures = parts.allQueryItemValues("attach", QUrl::FullyDecoded);
        ASSERT_EQ(pictures.size(), 2) << answers.Texts().join('\n').toStdString();
        EXPECT_EQ(QFileInfo(pictures[0]).fileName(), "1.jpg");
        EXPECT_EQ(QFileInfo(pictures[1]).fileName(), "2.jpg");
        EXPECT_EQ(QImage(pictures[0]).size(), QSize(64, 32));
        EXPECT_EQ(QImage(pictures[1]).size(), QSize(32, 64));
        // Cleared away so that the second round waits for its own mail and doesn't find that of
        // the first.
        QDir(QFileInfo(pictures[0]).path()).removeRecursively();
        QFile::remove(mail);
        const qsizetype told = code[0] == '0' ? 1 : 2; // another patient was selected too
        EXPECT_TRUE(WaitFor([&] { return answers.Texts().size() == told; })) << code;
    }
}

// The user works in one window, and another patient's images are selected in another.
TEST_F(HandOver, FilmsAndSentImagesAreOfThePatientOfTheActiveWindow)
{
    // Images can be sent only to a station that the program knows.
    TServerEntryDB station{
        .description = "Archive", .aeTitle = "ARCHIVE", .hostname = "127.0.0.1", .groupID = "Servers"};
    SaveStation(station);
    Open("Doe^Star", 2);
    IViewerWindow& second = GetViewerWindows()->CreateViewerWindow();
    second.Show();
    const auto active = Open("Roe^Moon", 1, &second).front();
    for (const auto& view : GetGUIManager()->CollectViewItems(false))
        view->SetSelected(true);
    // A tile of the window with the other patient, to be made active while the question is open.
    IViewPort* const first =
        GetViewerWindows()->GetWindow(0)->GetSeriesGrid().GetSeriesArea(0)->GetViewPort(0);
    for (const char* command : {"actDicomPrint", "actSendFilteredImagesDirectly"}) {
        const TMessageAnswers answers{Answer::Ok};
        QStringList printed;
        // Set up before the command runs: the command opens a modal dialog, and the timer fires in
        // its event loop.
        QTimer::singleShot(0, [&] {
            QWidget* const dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            if (const auto* film = dialog->findChild<TFilmPreview*>())
                for (const auto& view : film->GetFields())
                    printed << (view ? view->GetDataItem()->GetPatientName() : QString());
            if (auto* question = qobject_cast<TSendConfirmDialog*>(dialog)) {
                // The active view changes under the open dialog. What is sent has to be what was
                // chosen when it opened.
                GetGUIManager()->SetActiveViewPort(first); // a scan has come there
                question->accept();
            } else
                dialog->close();
        });
        GetPluginManager()->FindCommand(command)->run({second, active->GetOwner(), active});
        printed.removeAll(QString());
        // Sent images are found as jobs in the database. They are deleted right away, so the next
        // command starts with an empty queue.
        for (const TSendJob& job : LoadJobs(GetApplication()->GetDatabaseFile())) {
            printed << job.images.GetPatientName();
            DeleteJob(job);
        }
        // One name in the list means one image on the film or one job, and none of Doe^Star.
        EXPECT_EQ(printed, QStringList("Roe^Moon")) << command;
        EXPECT_EQ(answers.Texts().size(), 1) << command;
    }
}

// Another program brings the next patient while the dialog is open.
TEST_F(HandOver, NothingLeavesOfImagesThatWereClosedMeanwhile)
{
    TServerEntryDB station{
        .description = "Archive", .aeTitle = "ARCHIVE", .hostname = "127.0.0.1", .groupID = "Servers"};
    SaveStation(station);
    for (const char* command :
        {"actShowEmailForm", "actAddImageToPatientCD", "actSendFilteredImagesDirectly"}) {
        SCOPED_TRACE(command);
        for (const auto& view : Open("Doe^Star", 2))
            view->SetSelected(true);
        // Prepares no answers and merely collects the messages.
        const TMessageAnswers answers;
        QTimer::singleShot(0, [&] {
            QWidget* const dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            auto* const text = dialog->findChild<QPlainTextEdit*>();
            if (text)
                text->setPlainText("Dear colleague");
            for (auto* choice : dialog->findChildren<QRadioButton*>())
                choice->click(); // the last one means the most
            // Removes the images while the dialog that is about them is still open; the default
            // button is clicked after that.
            GetDataContainer2().GetPatientsList().ClearAll();
            for (auto* button : dialog->findChildren<QPushButton*>())
                if (button->isDefault())
                    button->click();
            // The form with a text stays open, so what the user wrote isn't lost. The other
            // dialogs close.
            EXPECT_EQ(dialog->isVisible(), text != nullptr);
            EXPECT_TRUE(!text || text->toPlainText() == "Dear colleague");
            dialog->close();
        });
        GetViewerWindows()
            ->GetWindow(0)
            ->FindAction(GetPluginManager()->FindCommand(command)->guid)
            ->trigger();
        // Exactly this message, and no job in the queue.
        EXPECT_EQ(answers.Texts(), QStringList(Text(text::ImagesClosedMeanwhile)));
        EXPECT_TRUE(LoadJobs(GetApplication()->GetDatabaseFile()).empty());
        // The next command opens and stores the images anew.
        GetDataBase()->DeletePatient({.patient = {{"7", "Doe^Star"}}}, true);
    }
}

TEST_F(HandOver, TheListOfPhysiciansStaysOpenWhenTheWindowOfThePatientIsClosed)
{
    // Remembered before they are changed, as the program that edits a text file is looked up
    // through these folders.
    const std::pair<const char*, QByteArray> places[] = {
        {"XDG_DATA_HOME", qgetenv("XDG_DATA_HOME")}, {"XDG_CONFIG_HOME", qgetenv("XDG_CONFIG_HOME")}};
    for (const auto& [name, before] : places)
        qputenv(name, m_folder.path().toUtf8());
    // Runs also when an ASSERT leaves the test early. A variable that was empty or not set is
    // removed again.
    const auto after = qScopeGuard([&] {
        for (const auto& [name, before] : places)
            before.isEmpty() ? qunsetenv(name) : qputenv(name, before);
    });
    // Together these two files make test-editor the program for plain text, whatever the machine
    // has installed.
    Write(m_folder.filePath("mimeapps.list"), "[Default Applications]\ntext/plain=editor.desktop\n");
    Write(m_folder.filePath("applications/editor.desktop"), "[Desktop Entry]\nExec=test-editor %f\n");
    // Plays an editor with a user: reports by "open" that it has started, waits for "typed", and
    // then adds a name to the file it was given.
    Write(m_folder.filePath("test-editor"),
        "#!/bin/sh\ncd \"$(dirname \"$0\")\"\ntouch open\nwhile [ ! -e typed ]; do sleep 0.02; done\n"
        "echo Foster^Ann >> \"$1\"\n");
    auto form = std::make_unique<TNewPatientForm>(
        PatientTask::NewPatient, TDBPatient(), TDBStudy(), *GetViewerWindows()->GetWindow(0), nullptr);
    // The button has no name to search for, so its tooltip tells it apart.
    for (auto* button : form->findChildren<QToolButton*>())
        if (button->toolTip() == Text(text::EditPhysiciansHint))
            button->click();
    ASSERT_TRUE(WaitFor([&] { return QFile::exists(m_folder.filePath("open")); }));
    // The form that started the editor goes while the editor is still open. Neither the process
    // nor the edited list may go with it.
    form.reset();
    Write(m_folder.filePath("typed"), "");
    EXPECT_TRUE(WaitFor([] {
        QFile list(GetApplication()->GetConfigDir() + "PhysiciansList.txt");
        return list.open(QFile::ReadOnly) && list.readAll() == "Foster^Ann\n";
    }));
}

TEST_F(HandOver, APatientsNameMayBeCopiedWithTheEndOfItsLine)
{
    const TNewPatientForm form(
        PatientTask::NewPatient, TDBPatient(), TDBStudy(), *GetViewerWindows()->GetWindow(0), nullptr);
    // The first line edit found in the form is the one for the name.
    auto* const name = form.findChild<QLineEdit*>();
    // Goes the way of text from the clipboard: QLineEdit makes a space of the line end instead of
    // cutting the text there.
    name->insert("Roe\n");
    EXPECT_EQ(name->text(), "Roe ");
}

// X-rays of one series, of which each takes a place of its own: the window has two.
TEST_F(HandOver, EachCommandTakesAllImagesThatItNames)
{
    TServerEntryDB station{
        .description = "Archive", .aeTitle = "ARCHIVE", .hostname = "127.0.0.1", .groupID = "Servers"};
    SaveStation(station);
    ScanConfig().HeaderModifierField = 0; // nobody is asked
    Write(m_folder.filePath("xdg-email-hook.sh"),
        "#!/bin/sh\necho \"$1\" > " + m_folder.filePath("new").toUtf8() + "; mv "
            + m_folder.filePath("new").toUtf8() + ' ' + m_folder.filePath("mail").toUtf8());
    IViewerWindow& window = *GetViewerWindows()->GetWindow(0);
    // Room for two of the five images. The counts below so tell the selected ones, 2, from those
    // of the series, 5.
    window.GetSeriesGrid().SetLayout(2, 1);
    for (std::size_t i = 1; i <= 5; ++i) {
        const QString file = MakeImage("Doe^Star", "1.5", int(i), "CR");
        // Loaded as scans, which count as unsaved until they are stored. No hanging protocol may
        // change the layout of two places.
        GetDataContainer2().GetDataLoader().Load({.fileName = file,
            .action = TLoadAction::CreateForFiles({file}),
            .options = {DataItemOption::Scanned, DataItemOption::NoHangingProtocol}});
        // Waits for one image before the next is loaded, so their order is certain.
        ASSERT_TRUE(WaitFor([&] { return GetDataContainer2().GetUnsavedInstances().size() == i; }));
    }
    std::vector<std::shared_ptr<IViewItem>> views;
    // The assignment inside the condition keeps the views that were found last.
    ASSERT_TRUE(WaitFor([&] { return (views = GetGUIManager()->CollectViewItems(false)).size() == 2; }));

    // Counts the files of the jobs and deletes the jobs, so a second call starts from 0. The files
    // have to be there when the command returns; waiting doesn't add up what came in parts.
    const auto sent = [] {
        qsizetype count = 0;
        for (const TSendJob& job : LoadJobs(GetApplication()->GetDatabaseFile())) {
            count += QDir(JobFilePath(job)).entryList(QDir::Files).size();
            DeleteJob(job);
        }
        return count;
    };
    // Reads the list of the form and leaves it as it is. The second case expects 5 and not 7,
    // since the two images of the first one are already on the disc.
    const auto onDisc = [] {
        return qsizetype(ShowPatientMediumForm(nullptr).findChild<TCollectedFiles*>()->GetImages().size());
    };
    const QString folder = m_folder.filePath("exported");
    qsizetype printed = 0;
    // One row for each way out of the program: the command, the choice to click in its dialog, and
    // a function that tells how many images arrived.
    const struct
    {
        const char* command;
        const char* choice; // its text, with the count
        int count;
        std::function<qsizetype()> taken;
    } cases[] = {
        {"actSendFilteredImagesDirectly", "All of the series on the screen (5)", 5, sent},
        {"actSendFilteredImagesDirectly", "Selected images (2)", 2, sent},
        {"actExportSelected", "Series (5)", 5, [&] { return QDir(folder).entryList(QDir::Files).size(); }},
        {"actAddImageToPatientCD", "The selected images (2)", 2, onDisc},
        {"actAddImageToPatientCD", "All open images (5)", 5, onDisc},
        {"actDicomPrint", nullptr, 2, [&] { return printed; }},
        {"actShowEmailForm", "All selected images (2)", 2,
            [&] {
                const QUrlQuery mail(QUrl(QString::fromUtf8(Read(m_folder.filePath("mail"))).trimmed()));
                return mail.allQueryItemValues("attach").size();
            }},
    };
    const TMessageAnswers answers;
    for (const auto& c : cases) {
        // Done again for each command, because the timer below takes the selection away.
        for (const auto& view : views)
            view->SetSelected(true);
        QTimer::singleShot(0, [&] {
            QWidget* const dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog) << c.command;
            if (const auto* film = dialog->findChild<TFilmPreview*>()) {
                // Counts the fields that hold a view; the film gets the two selected ones.
                printed = std::ranges::count_if(film->GetFields(), [](const auto& view) { return !!view; });
                dialog->close();
                return;
            }
            // Gives the export its target. The images land in the folder "exported", where they
            // are counted.
            for (auto* name : dialog->findChildren<QLineEdit*>())
                name->setText(folder + "/image.jpg");
            QStringList choices;
            for (auto* choice : dialog->findChildren<QRadioButton*>()) {
                choices << choice->text();
                if (choice->text() == c.choice)
                    choice->click();
            }
            // The text includes the number, so a dialog that counts wrongly fails here even if it
            // would then take the right images.
            EXPECT_TRUE(choices.contains(c.choice)) << choices.join('\n').toStdString();
            for (const auto& view : views) // as when the next scan comes
                view->SetSelected(false);
            // Leaves after the first default button. Getting past the loop means that the dialog
            // can't be confirmed.
            for (auto* button : dialog->findChildren<QPushButton*>())
                if (button->isDefault())
                    return button->click();
            FAIL() << c.command;
        });
        GetGUIManager()->SetActiveViewPort(views[0]->GetViewPort()); // which a preview was meanwhile
        GetPluginManager()->FindCommand(c.command)->run({window, views[0]->GetOwner(), views[0]});
        EXPECT_TRUE(WaitFor([&] { return c.taken() == c.count; }))
            << c.command << ": " << answers.Texts().join('\n').toStdString();
    }

    window.FindAction("{C0B42580-66CA-4C44-B956-8B6E88BD9407}")->trigger();
    // Waits for the question that the button below may open; without one, nothing is done.
    QTimer::singleShot(0, [] {
        if (auto* question = qobject_cast<TSendConfirmDialog*>(QApplication::activeModalWidget()))
            question->accept();
    });
    const QDockWidget* const panel = window.FindPanel("{FB87B30E-AAA3-4885-A3DC-064EFE5BDB22}");
    for (auto* button : panel->findChildren<QPushButton*>())
        if (button->text() == "Send and store all scans")
            button->click();
    // Asked for once and without waiting: the jobs are complete when the click returns.
    EXPECT_EQ(sent(), 5);
    EXPECT_TRUE(WaitFor([] { return !GetDataContainer2().HasUnsavedInstances(); }));
}

// Animals often have no ID, and not every device sends a date of birth.
TEST_F(HandOver, AnimalsOfOneNameStayApart)
{
    ExpectPatient({{"", "Rex"}, "20190101"}, GetIDService().GetStudyKey("1.7.4")); // as its row tells
    std::vector<std::shared_ptr<IViewItem>> views;
    // Five images without an ID: one born 2015, one born 2019 and three without a date. One of the
    // three shares its study with the animal born 2019, one is in the study announced above, and
    // one has nothing that tells whose it is.
    for (const auto& [study, born] : {std::pair("1.7.1", "20150101"), {"1.7.2", "20190101"}, {"1.7.3", ""},
             {"1.7.2", ""}, {"1.7.4", ""}}) {
        TDicomObject image;
        image.LoadFromFile(PydicomFile("MR_small.dcm"), {.loadPixelData = true});
        // Counts up from "1.8.0", which serves as image UID and as file name.
        const QString uid = QStringLiteral("1.8.%1").arg(views.size());
        image.Data().SetString(tag::PatientName, "Rex");
        image.Data().SetString(tag::PatientID, "");
        image.Data().SetString(tag::PatientBirthDate, born);
        image.Data().SetString(tag::StudyInstanceUID, study);
        image.Data().SetString(tag::SOPInstanceUID, uid);
        image.SaveToFile(m_folder.filePath(uid));
        views.push_back(
            CreateViewItem(GetDataContainer2().GetDataLoader().CreateDataItem(m_folder.filePath(uid))));
    }
    for (const auto& active : views) {
        const QString study = active->GetDataItem()->GetStudyInstanceUID();
        const PatientViews kept = KeepViewsOfPatient(views, *active->GetDataItem());
        // The two images of 1.7.2 and that of 1.7.4 belong together, so 5 - 3 = 2 others remain.
        // The image of 2015 and the one nobody can place stand alone, with 4 others each.
        EXPECT_EQ(kept.others, study == "1.7.2" || study == "1.7.4" ? 2 : 4) << study.toStdString();
    }

    const TMessageAnswers user{Answer::No};
    // The user has agreed to a Rex without a date of birth, with one study.
    TAgreedPatients agreed({ImagedPatient{{"", "Rex"}, "", {"1"}}});
    // The same study settles that it is the same animal, although a date of birth has turned up.
    // Nobody is asked.
    EXPECT_TRUE(agreed.MayLeave({{"", "Rex"}, "20150101", {"1"}}));
    // Another study and a date: this may be another animal, so the question comes, and the answer
    // No holds the images back.
    EXPECT_FALSE(agreed.MayLeave({{"", "Rex"}, "20190101", {"2"}}));
    const QString other = PatientToDisplayText({"", "Rex"}, QDate(2019, 1, 1));
    // A single question for the two calls. It names both animals so that the user can tell them
    // apart.
    EXPECT_EQ(user.Texts(), QStringList(Text(text::ImagesOfOtherNow).arg("Rex, no date of birth", other)));
}

// Somebody else works on the same studies between the choice of images and the moment when they leave.
TEST_F(HandOver, DiscsAndMailsAreForThePatientWhoWasChosen)
{
    const auto find = [](const char* name) {
        TDBPatient patient;
        patient.LoadByNameAndID(name, "7");
        return patient;
    };
    // Loads the patient twice, as the correction needs the values from before next to the new
    // ones.
    const auto correct = [&] {
        TDBPatient now = find("Doe^Star");
        now.patientName = "Poe^Star";
        TCorrection().ChangePatient(find("Doe^Star"), now);
    };
    const auto move = [&] {
        TDBStudy study;
        study.LoadByStudyInstanceUID("1.2");
        TCorrection().MoveStudy(study, find("Roe^Moon"));
    };
    // The same move, but with the new patient taken from the data of an image instead of from a
    // row in the database.
    const auto moveByImage = [&] {
        TDBStudy study;
        study.LoadByStudyInstanceUID("1.2");
        TDataset image;
        image.SetString(tag::PatientName, "Roe^Moon");
        image.SetString(tag::PatientID, "7");
        TCorrection().MoveStudy(study, image);
    };
    const struct
    {
        const char* name;
        std::function<void()> change;
        Answer answer;
        // How often the form has to ask before it burns. Below, 0 also stands for "nothing has
        // changed".
        int questions;
        QString onDisc;
        QString inMail; // of the second study; empty: it only goes when the user restarts it
    } cases[] = {
        {"one device writes capitals", [] {}, Answer::No, 0, "Doe, Star", "Doe^Star"},
        {"the name is corrected", correct, Answer::Yes, 1, "Poe, Star", "Poe^Star"},
        {"a study is moved", move, Answer::No, 1, "Doe, Star", ""},
        {"a study is moved by an image that comes", moveByImage, Answer::No, 1, "Doe, Star", ""},
        {"a study is moved and wanted", move, Answer::Yes, 1, "Doe, Star, Roe, Moon", ""},
    };
    // Has a name and nothing else, so the film stays in the queue where the test can look at it.
    GetDicomPrinters()->AddPrinter(TPrintParam("switched off"));
    const PrinterPtr printer = GetDicomPrinters()->GetPrinters().back();
    for (const auto& c : cases) {
        // The patient to whom the study is moved has to exist in each round.
        Store("Roe^Moon", "1.3", 1);
        std::vector<std::shared_ptr<IDataItem>> items;
        for (const QString& file : {Store("Doe^Star", "1.1", 1), Store("DOE^STAR", "1.2", 1)})
            items.push_back(GetDataContainer2().GetDataLoader().CreateDataItem(file));
        const TMessageAnswers answers{c.answer};
        TCreatePatientMediumForm form(nullptr);
        form.AddItems(items);
        QCoreApplication::processEvents();
        // A mail with the second study, put off by an hour so that it is still in the queue when
        // the study changes.
        GetDataBase()->AddSendJob({.images = {.patient = {{"7", "Doe^Star"}}, .studyInstanceUID = "1.2"},
            .priority = "MED",
            .aeTitle = "PRACTICE",
            .host = "images@practice.example",
            .protocol = JobProtocol{.isEmail = true}.Pack(),
            .delayMinutes = 60});
        // A film of the same study, handed in before the change as well.
        auto film = printer->NewJob();
        film->SetPatient("Doe^Star", "7");
        film->SetStudies({"1.2"});
        TDataset content;
        film->WriteFilmBox(content, {});
        film->WriteImageBox(content, "pixels");
        printer->SubmitJob(std::move(film));
        // Disc, mail and film are prepared by now; this is the moment when somebody else changes
        // the data.
        c.change();

        // Form and printer hear of the change through the event loop.
        QCoreApplication::processEvents();
        // Even after a mere correction of the name the film loses its images: the old name would
        // be printed on them.
        EXPECT_EQ(printer->GetJobs().front()->HasImages(), c.questions == 0) << c.name;
        const TSendJob mail = LoadJobs(GetApplication()->GetDatabaseFile()).back();
        EXPECT_EQ(mail.status == JobStatus::Pending ? mail.images.GetPatientName() : "", c.inMail) << c.name;
        EXPECT_TRUE(DeleteJob(mail));

        QString onDisc;
        auto& discs = TPatientCDBurnThread::Instance();
        // The job has to be read while it is in the queue, since it may leave before the test
        // looks. Tied to the form, the connection ends with the round.
        QObject::connect(&discs, &TPatientCDBurnThread::Changed, &form, [&] {
            if (discs.GetJobs().empty())
                return;
            // The names as they would stand on the disc; it stays empty when nothing is burnt.
            onDisc = discs.GetJobs().front()->disc.patients.names;
        });
        for (auto* button : form.findChildren<QPushButton*>())
            if (button->isDefault())
                button->click();
        EXPECT_EQ(answers.Texts().size(), c.questions) << c.name;
        EXPECT_EQ(onDisc, c.onDisc) << c.name;
        // Nothing is really to be burnt; the names were all that was wanted.
        discs.Stop();
        // The studies have the same UIDs in the next round and have to begin with their first
        // owners again.
        for (const char* name : {"Doe^Star", "Poe^Star", "Roe^Moon"})
            GetDataBase()->DeletePatient({.patient = {{"7", name}}}, true);
    }
    GetDicomPrinters()->DeletePrinter(printer->GetName());
}

TEST_F(HandOver, FindingsOfAnExaminationStayWithTheirImage)
{
    const auto views = Open("Doe^Star", 2);
    const TMessageAnswers answers;
    // The program for the examination isn't there yet, so the user is told which file is missing.
    ExportToAku(views[0]);
    EXPECT_TRUE(
        answers.Texts().value(0).contains(Text(text::ExaminationFileMissing).arg(DataPath("AKU/Aku.exe"))));
    // Plays that program: keeps the picture and the code it was given, waits for the file "end",
    // and then writes a result, but not over one that is there. A result left from before would
    // therefore be taken for the new one if it weren't removed before the start.
    Write(DataPath("AKU/Aku.exe"),
        "#!/bin/sh\ncp \"" + GetApplication()->GetTempDir().toUtf8()
            + "\"AKU_*.jpg seen.jpg\necho $1 > code\nwhile [ ! -e end ]; do sleep 0.02; done\n"
              "[ -e AkuResult.ini ] || printf '[Ankaufsuntersuchung]\\r\\nKlasse=II\\r\\n' > AkuResult.ini\n");
    // A result that belongs to somebody else's examination.
    Write(DataPath("AKU/AkuResult.ini"), "of another horse");
    QProcess left; // by another workstation, which was killed since
    {
        TLentLock lock(DataPath("AKU/AkuResult.lock"));
        ASSERT_TRUE(lock.TryLock());
        // The lock passes to the process and lasts as long as that lives, although the lock object
        // goes at the end of the block. So it also outlasts the workstation that took it.
        lock.LendTo(left);
        left.start("sleep", {"60"});
        ASSERT_TRUE(left.waitForStarted());
    }
    ExportToAku(views[1]);
    // The lock is held, so the export is refused with a message and the foreign result is left
    // alone.
    EXPECT_EQ(answers.Texts().size(), 2);
    EXPECT_EQ(Read(DataPath("AKU/AkuResult.ini")), "of another horse");
    // With the process its lock goes too, and the next export may begin.
    left.kill();
    ASSERT_TRUE(left.waitForFinished());

    ExportToAku(views[0]);
    // Refused, as the examination of the first image is still running.
    ExportToAku(views[1]);
    EXPECT_EQ(answers.Texts().size(), 3) << "one at a time";
    // Tells to which image the running examination belongs. Kept for the restart that is played
    // below.
    const QByteArray note = Read(DataPath("AKU/AkuResult.image"));
    // Lets the script end. The file stays, so later runs of the script end at once.
    Write(DataPath("AKU") + "/end", "");
    EXPECT_TRUE(WaitFor([&] { return !FindingsOf(views[0]).isEmpty(); }));
    // The script's own result, so the one "of another horse" was removed before the start. The
    // other image gets nothing.
    EXPECT_EQ(FindingsOf(views[0]), "[Ankaufsuntersuchung]\r\nKlasse=II\r\n");
    EXPECT_EQ(FindingsOf(views[1]), "");
    // The picture that was handed over is square, though the image is 64 x 32.
    EXPECT_EQ(QImage(DataPath("AKU/seen.jpg")).size(), QSize(512, 512));
    EXPECT_TRUE(QRegularExpression("^\\d{5,17}\n$").match(Read(DataPath("AKU/code"))).hasMatch());
    // The picture in the temporary folder is gone after the examination.
    EXPECT_EQ(QDir(GetApplication()->GetTempDir()).entryList({"AKU_*"}), QStringList());

    // As a workstation leaves it that was killed before the program ended.
    EXPECT_TRUE(WaitFor([] { return !QFile::exists(DataPath("AKU/AkuResult.image")); }));
    QProcess examination;
    {
        TLentLock lock(DataPath("AKU/AkuResult.lock"));
        // The lock of the last run may be free a moment later than its note is gone.
        ASSERT_TRUE(WaitFor([&] { return lock.TryLock(); }));
        lock.LendTo(examination);
        examination.start("sleep", {"60"});
        ASSERT_TRUE(examination.waitForStarted());
    }
    QFile::remove(DataPath("AKU/AkuResult.ini"));
    // Together with the lock held by the process, this is the state after a restart: a program
    // still at work, and a note whose image it is.
    Write(DataPath("AKU/AkuResult.image"), note);
    ResumeExamination();
    // Long enough for a workstation that doesn't heed the lock to take the missing result for the
    // end.
    QTest::qWait(1500);
    EXPECT_EQ(Read(DataPath("AKU/AkuResult.image")), note) << "the program is still open";
    Write(DataPath("AKU/AkuResult.ini"), "[Ankaufsuntersuchung]\r\nKlasse=IV\r\n");
    // The end of the process frees the lock, which is the sign that the result is complete.
    examination.kill();
    ASSERT_TRUE(examination.waitForFinished());
    EXPECT_TRUE(WaitFor([] { return !QFile::exists(DataPath("AKU/AkuResult.image")); }));
    // The findings go to the image of the note and replace the II from before.
    EXPECT_EQ(FindingsOf(views[0]), "[Ankaufsuntersuchung]\r\nKlasse=IV\r\n");

    // The next examination begins first, and the row is another image's by now.
    Write(DataPath("AKU/AkuResult.image"), note + "9");
    ExportToAku(views[1]);
    EXPECT_EQ(answers.Texts().size(), 4);
    EXPECT_TRUE(WaitFor([&] { return !FindingsOf(views[1]).isEmpty(); }));
    EXPECT_EQ(FindingsOf(views[1]), "[Ankaufsuntersuchung]\r\nKlasse=II\r\n");
    // Untouched by the leftover result and by the examination of the other image.
    EXPECT_EQ(FindingsOf(views[0]), "[Ankaufsuntersuchung]\r\nKlasse=IV\r\n");

    // The program ends with an error.
    EXPECT_TRUE(WaitFor([] { return !QFile::exists(DataPath("AKU/AkuResult.image")); }));
    // Leaves a result that is empty, as a program does that fails halfway.
    Write(DataPath("AKU/Aku.exe"), "#!/bin/sh\n: > AkuResult.ini\n");
    // An export while the old lock is held would be refused. The lock taken for this check is a
    // temporary one and is given back at once.
    EXPECT_TRUE(WaitFor([] { return TLentLock(DataPath("AKU/AkuResult.lock")).TryLock(); }));
    ExportToAku(views[0]);
    EXPECT_TRUE(WaitFor([] { return !QFile::exists(DataPath("AKU/AkuResult.image")); }));
    // An empty result doesn't wipe out findings that are there; the user gets a message instead.
    EXPECT_EQ(FindingsOf(views[0]), "[Ankaufsuntersuchung]\r\nKlasse=IV\r\n");
    EXPECT_EQ(answers.Texts().mid(4), QStringList(Text(text::NoFindingsLeft)));
}

// The window has room for two X-rays, and the report for 20. Another one wasn't examined, and the worst isn't
// open.
TEST_F(HandOver, TheReportOfAnExaminationJoinsTheStudy)
{
    if (!HasWordProcessor())
        GTEST_SKIP() << "the package libreoffice-writer is not there";
    // A text with three bookmarks, which the report fills with the name, the grade and the
    // pictures.
    Write(m_folder.filePath("AkuTemplate.fodt"),
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?><office:document office:version=\"1.2\" "
        "office:mimetype=\"application/vnd.oasis.opendocument.text\" "
        "xmlns:office=\"urn:oasis:names:tc:opendocument:xmlns:office:1.0\" "
        "xmlns:text=\"urn:oasis:names:tc:opendocument:xmlns:text:1.0\"><office:body><office:text>"
        "<text:p>Horse <text:bookmark text:name=\"AkuPferd\"/></text:p>"
        "<text:p>Grade <text:bookmark text:name=\"AkuGesamtbewertung\"/></text:p>"
        "<text:p><text:bookmark text:name=\"AkuBild\"/></text:p></office:text></office:body></office:document>");
    // The template has to be a .doc file, so the word processor makes one from the readable text
    // above.
    Write(DataPath("AKU/AkuTemplate.doc"),
        Read(ConvertDocument(m_folder.filePath("AkuTemplate.fodt"), "doc", m_folder.path())));
    IViewerWindow& window = *GetViewerWindows()->GetWindow(0);
    window.GetSeriesGrid().SetLayout(2, 1);
    QStringList files;
    for (int i = 0; i < 22; ++i)
        files << Store("Doe^Star", "1.68", i, "CR");
    const QString former = m_folder.filePath("former.dcm"); // the last one, from before a correction
    // Has the same UIDs as the last image but the name of another patient, so a search by UID
    // alone would find the wrong one.
    ASSERT_TRUE(QFile::rename(MakeImage("Roe^Moon", "1.68", 21, "CR"), former));
    GetDataContainer2().GetDataLoader().LoadNow({.fileName = former, .options = DataItemOption::OpenedFile});
    window.GetSeriesGrid().GetSeriesArea(0)->Clear(); // it is only among the thumbnails
    OpenFiles(files);
    std::vector<MeantImage> images;
    // 22 images of the study and the former one.
    ASSERT_TRUE(WaitFor([&] { return (images = FindMeantImages(ImageScope::Open)).size() == 23; }));
    std::erase_if(images, [&](const MeantImage& image) { return image.item->GetFileName() == former; });
    const auto views = GetGUIManager()->CollectViewItems(false);
    // Image 10 stays without findings, image 21 gets the worst grade of those that are open, and
    // the other 20 get I.
    for (int i = 0; i < 22; ++i)
        StoreDiagnosis(*FindShownImage(*images[i].item),
            i == 10 ? QString()
                    : QStringLiteral("[Ankaufsuntersuchung]\nKlasse=%1\n").arg(i == 21 ? "II-III" : "I"));
    Store("Doe^Star", "1.68", 22, "CR"); // isn't opened
    // The image that isn't open, with a grade worse than that of the others. It has to be found
    // through the database, as there is no view of it.
    const TSqlFilter closed = SelectByKeys({.sopInstanceUID = "1.68.1.22"}, ImageLevel::Image);
    for (const FoundImage& image : FindImages(closed))
        StoreDiagnosis(
            {GetApplication()->GetDatabaseFile(), image.record.instanceDBID, image.record.studyDBID},
            "[Ankaufsuntersuchung]\nKlasse=IV\n");
    const TMessageAnswers answers{Answer::Ok};
    CreateAkuWordReport(*views[0], window);
    // One examined image is closed. Of the 22 open ones 21 were examined, and 20 fit into the
    // report, which leaves 1 over.
    for (const QString& text :
        {Text(text::ExaminedImagesClosed).arg(1), Text(text::TooManyPictures).arg(20).arg(1)})
        EXPECT_TRUE(answers.Texts().contains(text)) << answers.Texts().join('\n').toStdString();

    QString report;
    // The report is stored as a document in the same study. Going through the files of the study,
    // it is the one from which a document can be read.
    for (const FoundImage& image : FindImages(SelectByKeys({.studyInstanceUID = "1.68"}, ImageLevel::Study)))
        if (const QString file = TImageLocator({}).Find(image)->GetFullImagePath();
            !ReadDocument(file, image.record.sopInstanceUID).isEmpty()) {
            Write(m_folder.filePath("report.doc"), ReadDocument(file, image.record.sopInstanceUID));
            report = ConvertDocument(m_folder.filePath("report.doc"), "pdf", m_folder.path());
        }
    ASSERT_NE(report, "") << answers.Texts().join('\n').toStdString();
    const auto run = [&](const char* program, const QStringList& arguments) {
        QProcess process;
        process.start(program, arguments);
        process.waitForFinished();
        return QString::fromUtf8(process.readAllStandardOutput());
    };
    // pdftotext ends a page with a form feed, so 11 pages give 12 parts, of which the last is what
    // follows the final one.
    const QStringList pages = run("pdftotext", {report, "-"}).split('\f');
    ASSERT_EQ(pages.size(), 12) << "11, and what follows the last";
    // The grade is the worst of the open images; the IV of the closed one isn't counted, and the
    // user was told of it.
    EXPECT_TRUE(pages[0].contains("Horse Star") && pages[0].contains("Grade II-III"))
        << pages[0].toStdString();
    // The first page has room for one picture beside the text, the others for two: 1 + 19 = 20
    // pictures on 1 + 10 = 11 pages.
    EXPECT_EQ(pages[0].count("Klasse"), 1);
    EXPECT_EQ(pages[1].count("Klasse"), 2);
    // Lists the pictures from page 2 on, one in a line: 20 less the one on the first page.
    EXPECT_EQ(run("pdfimages", {"-list", "-f", "2", report}).count('\n'), 21)
        << "19 below two lines of headings";
}
