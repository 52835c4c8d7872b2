/*
 * Checks how the export dialog gathers images in its list of collected files and writes them to a
 * folder. Files reach the list through a collector callback, and the event loop has to run before
 * they count; RetrieveEnded() then closes the retrieve. TMessageAnswers takes the user's place: it
 * gives the set answer and keeps the texts that were shown, so the number of texts tells whether
 * somebody was asked. The tests differ mostly in what happens between collecting and exporting: a
 * file vanishes, a study gets another patient, or a new list is begun.
 */
#include "browser/export/CollectedFiles.h"
#include "browser/export/ImageExportDialog.h"
#include "browser/sources/DatabaseSource.h"
#include "data/container/DataContainer.h"
#include "database/StoreFixture.h"
#include "database/correct/Corrections.h"
#include "export/pictures/ExportTarget.h"
#include "foundation/services/Messages.h"
#include "support/WaitFor.h"

#include <QApplication>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>

namespace {

class ImageExport : public StoreFixture
{
protected:
    ImageExport()
    {
        UseExportFolder(m_folder.path());
        // The same name as in Exported(), which looks into this folder.
        dialog.findChild<QLineEdit*>()->setText("out");
    }
    // As the patient list does for a selected study.
    void Collect(const QString& study)
    {
        TDicomDBSource source;
        MoveRequest request{.keys = {{tag::StudyInstanceUID, VR::UI, study}}, .target = MoveTarget::Callback};
        request.onImage = files.GetCollector();
        // The collector is called from a thread other than that of the dialog. The join makes sure
        // that the source has finished before the events are handled.
        std::jthread([&] { source.Move(request, [](const MoveCounts&) {}, {}); }).join();
        QCoreApplication::processEvents(); // the files have come
        files.RetrieveEnded(true, MoveTarget::Callback);
    }
    void Export()
    {
        QApplication::setDoubleClickInterval(0); // else a second export would have to wait
        // Goes through the button, so that what the dialog does on a click is tested as well.
        for (auto* button : dialog.findChildren<QPushButton*>())
            if (button->isDefault())
                button->click();
    }
    QStringList Exported() const { return QDir(m_folder.filePath("out")).entryList(QDir::Files); }

    // The empty deleter leaves m_store with the fixture that owns it. Both services are declared
    // before the dialog, so they exist when it is built and are still there when it is destroyed.
    const ScopedService<IDataBase> m_images{std::shared_ptr<IDataBase>(&m_store, [](IDataBase*) {})};
    const ScopedService<IDataContainer2> m_container{std::make_shared<TDataContainer2>()};
    TImageExportDialog dialog{nullptr};
    // Has to follow the dialog, since it refers to a part of it.
    TCollectedFiles& files = dialog.GetFiles();
};

}

TEST_F(ImageExport, TakesWhatIsThereAndNamesTheRest)
{
    const QString first = Store({.instance = "1.1", .hasPixels = true});
    const QString second = Store({.instance = "1.2", .hasPixels = true});
    const QString third = Store({.instance = "1.3", .hasPixels = true});
    // Gone from the disk but still known to the database, so the retrieve meets a file that it
    // can't take: two of three images are listed and the message names this one.
    QFile::remove(second);
    const TMessageAnswers answers;
    Collect("1.2.3");
    ASSERT_EQ(answers.Texts().size(), 1);
    EXPECT_TRUE(answers.Texts().front().contains(QFileInfo(second).fileName()));
    EXPECT_EQ(files.GetImages().size(), 2);

    // What lies in a folder that is emptied now and then is kept.
    const QString temporary = m_application->GetTempDir() + "a.dcm";
    QDir().mkpath(m_application->GetTempDir());
    TestImage{.patientName = "Roe^Max", .instance = "1.4", .hasPixels = true}.Write(temporary);
    files.GetCollector()(temporary, "1", "1.4", "1.2.840.10008.1.2.1");
    // The collector has returned by now, so it must have secured the file before that. The export
    // below still writes Roe's image.
    QFile::remove(temporary);
    EXPECT_TRUE(WaitFor([&] { return files.GetImages().size() == 3; }));
    files.RetrieveEnded(true, MoveTarget::Callback);

    // Another one has taken the name since.
    QFile::remove(third);
    // The path is valid again but holds instance 1.9, where the list expects 1.3. Only a look at
    // the content can tell.
    TestImage{.instance = "1.9", .hasPixels = true}.Write(third);
    Export();
    EXPECT_EQ(Exported(), (QStringList{"Doe,Jane.dcm", "Roe,Max.dcm"}));
    ASSERT_EQ(answers.Texts().size(), 2);
    EXPECT_TRUE(answers.Texts().back().contains(QFileInfo(third).fileName()));
    // What was exported leaves the list, what failed stays in it.
    ASSERT_EQ(files.GetImages().size(), 1) << "to be tried again";
    EXPECT_EQ(files.GetImages().front().sopInstanceUID, "1.3");
}

TEST_F(ImageExport, AsksAboutAnImageThatWasGivenToAnotherPatient)
{
    // Makes Roe known to the database, so that the study can be given to him below.
    Store({.patientName = "Roe^Max", .study = "1.4", .series = "1.4.1", .instance = "1.4.1.1"});
    // No comes first because it must leave the folder empty. After Yes there is a file in it.
    for (const Answer answer : {Answer::No, Answer::Yes}) {
        Store({.instance = "1.1", .hasPixels = true});
        Collect("1.2.3");
        TDBStudy study;
        study.LoadByStudyInstanceUID("1.2.3");
        TDBPatient patient;
        patient.LoadByNameAndID("Roe^Max", "7");
        // The image was collected as one of Jane Doe's, and now the database has it under Max Roe.
        // The export has to notice the difference and ask.
        TCorrection().MoveStudy(study, patient);
        const TMessageAnswers answers{answer};
        Export();
        EXPECT_EQ(answers.Texts().size(), 1);
        EXPECT_EQ(Exported(), answer == Answer::Yes ? QStringList("Roe,Max.dcm") : QStringList());
        // A refused image isn't kept for another try, unlike one whose file was wrong.
        EXPECT_TRUE(files.GetImages().empty());
        // The study now belongs to Roe and is deleted under his name, so the next round can store
        // it for Doe again.
        m_store.DeleteStudy({.patient = {{"7", "Roe^Max"}}, .studyInstanceUID = "1.2.3"}, true);
    }
}

// The window was closed with the images of the former patient, of which some are still to come.
TEST_F(ImageExport, ListsThePatientWhoIsWanted)
{
    const ImagedPatient jane{{"7", "Doe^Jane"}, ""};
    const ImagedPatient rex{{"", "Rex"}, "20150101"};
    // Without an ID, only the birth date keeps the two apart.
    const ImagedPatient otherRex{{"", "Rex"}, "20190101"};
    const struct
    {
        const char* name;
        std::vector<ImagedPatient> listed;
        std::vector<ImagedPatient> wanted;
        Answer answer;
        int questions;
        bool isWanted;
        // Image 0 comes first, image 1 through the former collector after the second BeginFor(),
        // and image 2 through a new collector if the patient is wanted. A common list has 3. A new
        // list drops image 0 and refuses the late image 1, which leaves 1. After Cancel the old
        // list goes on and gets image 1, but image 2 isn't collected, which makes 2.
        std::size_t count; // of the images that are listed in the end
    } cases[] = {
        {"the same", {jane}, {jane}, Answer::Cancel, 0, true, 3},
        {"both are selected", {jane}, {jane, rex}, Answer::Cancel, 0, true, 3},
        {"a new list", {jane}, {rex}, Answer::Yes, 1, true, 1},
        {"one of several", {jane, rex}, {rex}, Answer::Yes, 1, true, 1},
        {"of one name", {rex}, {otherRex}, Answer::Yes, 1, true, 1},
        {"a common list", {jane}, {rex}, Answer::No, 1, true, 3},
        {"neither", {jane}, {rex}, Answer::Cancel, 1, false, 2},
    };
    const QString stored[] = {Store({.instance = "1.1", .hasPixels = true}),
        Store({.instance = "1.2", .hasPixels = true}), Store({.instance = "1.3", .hasPixels = true})};
    const auto collect = [&](const TImageCallback& collector, int image) {
        collector(stored[image], "1", QStringLiteral("1.%1").arg(image + 1), "1.2.840.10008.1.2.1");
        QCoreApplication::processEvents();
    };
    for (const auto& c : cases) {
        const TMessageAnswers answers{c.answer};
        EXPECT_TRUE(files.BeginFor(c.listed)) << c.name;
        {
            // Held across the next BeginFor(), like a retrieve that is still under way when the
            // user turns to another patient.
            const TImageCallback former = files.GetCollector();
            collect(former, 0);
            EXPECT_EQ(files.BeginFor(c.wanted), c.isWanted) << c.name;
            collect(former, 1);
            if (c.isWanted)
                collect(files.GetCollector(), 2);
        }
        EXPECT_EQ(answers.Texts().size(), c.questions) << c.name;
        EXPECT_EQ(files.GetImages().size(), c.count) << c.name;
        // The next case has to begin with an empty list, or its first BeginFor() could ask a
        // question that is counted.
        files.Clear();
    }
}

// It was listed as a file that the user had opened, and again when it was stored.
TEST_F(ImageExport, ListsAnImageOnceWhateverFilesItHas)
{
    const auto collect = [&](const QString& file) {
        files.GetCollector()(file, "1.2.840.10008.5.1.4.1.1.2", "1.1", "1.2.840.10008.1.2.1");
        QCoreApplication::processEvents();
        files.RetrieveEnded(true, MoveTarget::Callback);
        // An empty string unless there is exactly one image, so each comparison below also shows
        // that nothing is listed twice.
        return files.GetImages().size() == 1 ? files.GetImages().front().fileName : QString();
    };
    const TMessageAnswers answers;
    const QString opened = m_folder.filePath("opened.dcm");
    TestImage{.instance = "1.1", .hasPixels = true}.Write(opened);
    const QString stored = Store({.instance = "1.1", .hasPixels = true});
    EXPECT_EQ(collect(opened), opened);
    // The stored file takes the place of the opened one. When it is moved away, the opened one
    // serves again, and when it is back, it takes over once more, without any message.
    EXPECT_EQ(collect(stored), stored);
    EXPECT_TRUE(QFile::rename(stored, stored + ".away"));
    EXPECT_EQ(collect(opened), opened);
    EXPECT_TRUE(QFile::rename(stored + ".away", stored));
    EXPECT_EQ(collect(stored), stored);
    EXPECT_EQ(answers.Texts(), QStringList());

    const QString other = m_folder.filePath("other.dcm");
    TestImage{.patientName = "Roe^Max", .instance = "1.1", .hasPixels = true}.Write(other);
    // The same instance UID but another patient: the file isn't taken, the list keeps what it had,
    // and the message names the refused file.
    EXPECT_EQ(collect(other), stored);
    ASSERT_EQ(answers.Texts().size(), 1);
    EXPECT_TRUE(answers.Texts().front().contains("other.dcm"));
}

// A retrieve may wait for the next archive disc meanwhile.
TEST_F(ImageExport, KeepsWhatComesWhileItExports)
{
    const TMessageAnswers answers;
    const auto collect = [&](const TImageCallback& collector, const QString& file, const char* instance) {
        collector(file, "1", instance, "1.2.840.10008.1.2.1");
        QCoreApplication::processEvents();
    };
    const QString temporary = m_application->GetTempDir() + "a.dcm";
    QDir().mkpath(m_application->GetTempDir());
    TestImage{.instance = "1.4", .hasPixels = true}.Write(temporary);
    const QString stored = Store({.instance = "1.1", .hasPixels = true});
    {
        const TImageCallback collector = files.GetCollector();
        collect(collector, stored, "1.1");
        // What an export would have taken. The image that comes next isn't among these, so
        // Remove() must leave it in the list.
        const auto exported = files.GetImages();
        collect(collector, Store({.instance = "1.2", .hasPixels = true}), "1.2");
        files.Remove(exported);
        EXPECT_EQ(files.GetImages().size(), 1);
        files.Clear();
        // Clear() doesn't cut off a collector that was handed out before, whereas a new list begun
        // by BeginFor() does.
        collect(collector, temporary, "1.4");
    }
    files.RetrieveEnded(true, MoveTarget::Callback);
    ASSERT_EQ(files.GetImages().size(), 1);
    EXPECT_TRUE(QFile::exists(files.GetImages().front().fileName)) << "the copy";

    // Another image may have the place of a deleted one.
    files.Clear();
    // Both instances come with the same path. The later one replaces the entry of the earlier one,
    // as the file can hold only one of them.
    for (const char* instance : {"1.1", "1.5"})
        collect(files.GetCollector(), stored, instance);
    ASSERT_EQ(files.GetImages().size(), 1);
    EXPECT_EQ(files.GetImages().front().sopInstanceUID, "1.5");
}

TEST_F(ImageExport, StaysWhenTheWindowItWasOpenedFromIsClosed)
{
    auto first = std::make_unique<QWidget>();
    QWidget second;
    // A QPointer turns null when its dialog is deleted, so the check at the end is valid even
    // then.
    const QPointer<TImageExportDialog> shown = ShowImageExport(first.get(), {});
    ShowImageExport(&second, {});
    // A QWidget deletes its children. The dialog survives only if the second call took it away
    // from the first window.
    first.reset();
    EXPECT_TRUE(shown && shown->isVisible());
}
