/*
 * Tries out how studies become send jobs, what the user is asked before, and how the list of jobs
 * follows the database. SendStudies asks its questions through the message service and a modal
 * dialog, then stores jobs that the tests read back with LoadJobs. The fixture supplies a station
 * and accepts the dialog from a timer, so no test has to wait for a user. The tests of the queue
 * form change jobs directly in the database and wait until the form has noticed.
 */
#include "browser/queue/SendStudies.h"
#include "browser/queue/SendConfirmDialog.h"
#include "browser/queue/ViewerSendQueueForm.h"
#include "database/StoreFixture.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/ButtonTexts.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ServersConfig.h"
#include "routing/queue/JobQueue.h"
#include "support/WaitFor.h"

#include <QApplication>
#include <QComboBox>
#include <QTabWidget>
#include <QTimer>
#include <QTreeView>

namespace {

// Gives each test a store with the station "Peer", which wants images without names and was the
// last one sent to.
class SendStudiesTest : public StoreFixture
{
protected:
    SendStudiesTest()
    {
        TServerEntryDB station;
        station.description = "Peer";
        station.aeTitle = "PEER";
        station.hostname = "127.0.0.1";
        station.port = 104;
        station.groupID = "Servers";
        station.anonymization = true;
        SaveStation(station, {});
        ServersConfig().LastSendStation = "Peer";
        // The dialog blocks its caller in an event loop of its own, so it has to be accepted from
        // within that loop. Before it opens, the cast yields null and the timer just tries again
        // 10 ms later.
        m_accepting.callOnTimeout([] {
            if (auto* dialog = qobject_cast<TSendConfirmDialog*>(QApplication::activeModalWidget()))
                dialog->accept();
        });
        m_accepting.start(10);
    }

private:
    QTimer m_accepting;
};

}

TEST_F(SendStudiesTest, LettersAreAcceptedInPicturesThatAreThereOnly)
{
    for (const char* instance : {"1.1", "1.2"})
        Store({.instance = instance, .others = {{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.6.1"}}});
    // Answers questions with Yes and collects their texts; the count below goes on over both calls
    // of SendStudies.
    const TMessageAnswers answers{Answer::Yes};
    // Both images raise the same question, but it is asked once.
    SendStudies({{.studyInstanceUID = "1.2.3"}}, nullptr);
    EXPECT_EQ(answers.Texts().size(), 1) << answers.Texts().join('\n').toStdString();
    const std::vector<TSendJob> jobs = LoadJobs(m_file);
    ASSERT_EQ(jobs.size(), 1u);
    EXPECT_TRUE(jobs[0].protocol.areLettersChecked);
    // Both images were there when the user agreed, so the mark stands at 2.
    EXPECT_EQ(jobs[0].lastChecked, Count("dicinstance"));

    // This class alone would raise no question; the modality OT has to make the difference.
    Store({.study = "1.3",
        .series = "1.3.1",
        .instance = "1.3.1.1",
        .others = {{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.1"}, {tag::Modality, "OT"}}});
    SendStudies({{.studyInstanceUID = "1.3"}}, nullptr);
    EXPECT_EQ(answers.Texts().size(), 2) << "a scanned film is stored like a radiograph";
}

TEST_F(SendStudiesTest, AJobStandsInOneListAlsoWhenMoreImagesHaveCome)
{
    Store({});
    m_store.AddSendJob({.images = {.studyInstanceUID = "1.2.3"}, .aeTitle = "PEER", .host = "127.0.0.1"});
    TViewerSendQueueForm form;
    const auto* pages = form.findChild<QTabWidget*>();
    // Page 0 lists the waiting jobs and page 1 the sent ones.
    const auto count = [&](int page) {
        return dynamic_cast<QTreeView&>(*pages->widget(page)).model()->rowCount();
    };
    // Both counts have to be right at the same moment. A job that stands in both lists, or in
    // neither, lets the wait run out.
    const auto shows = [&](const char* status, int waiting, int sent) {
        TSqlQuery(GetConnection(), "UPDATE dicsendjob SET status = :status")
            .Bind("status", QString(status))
            .Exec();
        return WaitFor([&] { return count(0) == waiting && count(1) == sent; });
    };
    form.show();
    // The way back to "Pending" is what happens when more images come for a job that was finished.
    EXPECT_TRUE(shows("Finished", 0, 1));
    EXPECT_TRUE(shows("Pending", 1, 0));
    EXPECT_TRUE(shows("Finished", 0, 1));
}

// The first one is selected, and sent while the user is about to press "Delete".
TEST_F(SendStudiesTest, NoOtherJobIsSelectedInPlaceOfOneThatHasGone)
{
    Store({});
    for (const char* station : {"ONE", "TWO", "THREE"})
        m_store.AddSendJob(
            {.images = {.studyInstanceUID = "1.2.3"}, .aeTitle = station, .host = "127.0.0.1"});
    TViewerSendQueueForm form;
    const auto& list = dynamic_cast<QTreeView&>(*form.findChild<QTabWidget*>()->widget(0));
    // Finds the job by its station in column 1, which is why each job was given another one.
    const auto set = [](const char* status, const QModelIndex& job) {
        TSqlQuery(GetConnection(), "UPDATE dicsendjob SET status = :status WHERE aetitle = :station")
            .Bind("status", QString(status))
            .Bind("station", job.siblingAtColumn(1).data().toString())
            .Exec();
    };
    form.show();
    // The form selects the first job by itself when it is shown.
    ASSERT_TRUE(WaitFor([&] { return list.selectionModel()->hasSelection(); }));
    set("Finished", list.currentIndex());
    ASSERT_TRUE(WaitFor([&] { return list.model()->rowCount() == 2; }));
    set("Failed", list.model()->index(1, 0));
    // The change to another job proves that the form has read the database once more. Without it,
    // the selection might be checked too early and a late one be missed.
    ASSERT_TRUE(WaitFor([&] { return list.model()->index(1, 0).data() == "Failed"; })) << "the next look";
    EXPECT_FALSE(list.selectionModel()->hasSelection());
    TSqlQuery(GetConnection(), "DELETE FROM dicsendjob").Exec();
    ASSERT_TRUE(WaitFor([&] { return list.model()->rowCount() == 0; }));
    m_store.AddSendJob({.images = {.studyInstanceUID = "1.2.3"}, .aeTitle = "FOUR", .host = "127.0.0.1"});
    ASSERT_TRUE(WaitFor([&] { return list.model()->rowCount() == 1; }));
    EXPECT_FALSE(list.selectionModel()->hasSelection()) << "one that comes when all have gone";

    // Showing the form again starts afresh, so a job may be selected once more.
    form.hide();
    form.show();
    EXPECT_TRUE(WaitFor([&] { return list.selectionModel()->hasSelection(); })) << "as at first";
}

TEST_F(SendStudiesTest, NamesThatWereLeftOutStaySoAtAnotherStation)
{
    // Unlike "Peer", these stations leave it to the user whether names are sent.
    for (const char* name : {"Clinic", "Colleague"}) {
        TServerEntryDB station;
        station.description = name;
        station.groupID = "Servers";
        station.anonymizeChoosable = true;
        SaveStation(station, {});
    }
    TSendConfirmDialog dialog(SendQuestion::Studies, true, nullptr);
    // Setting the text in code doesn't emit activated(), which Qt keeps for choices of the user,
    // so the signal is sent by hand. The list is a position among the boxes of the dialog: 1 is
    // the station, 4 the question about names.
    const auto choose = [&](int list, const QString& text) {
        QComboBox& box = *dialog.findChildren<QComboBox*>()[list];
        box.setCurrentText(text);
        Q_EMIT box.activated(box.currentIndex());
        return dialog.GetProtocol().anonymize;
    };
    // What "Peer" demands must not pass to the next station as if the user had chosen it.
    EXPECT_FALSE(choose(1, "Clinic")) << "the former station wants no names";
    EXPECT_TRUE(choose(4, Text(text::Yes)));
    // This time the user has answered Yes himself, and his answer does pass on.
    EXPECT_TRUE(choose(1, "Colleague"));
}

// A job knows no date of birth.
TEST_F(SendStudiesTest, APatientWithoutIDIsSentWithoutOthersOfHisName)
{
    // Two patients share the name and have no ID. Each study is named after the year of birth, so
    // the UID in the job tells whose it is.
    for (const char* study : {"2015", "2018"})
        Store({.patientName = "Rex",
            .patientID = "",
            .study = study,
            .series = QString(study) + ".1",
            .instance = QString(study) + ".1.1",
            .others = {{tag::PatientBirthDate, QString(study) + "0101"}}});
    const TMessageAnswers answers{Answer::Yes};
    SendStudies({{.patient = {{"", "Rex"}}, .birthDate = QDate(2018, 1, 1)}}, nullptr);
    const std::vector<TSendJob> jobs = LoadJobs(m_file);
    ASSERT_EQ(jobs.size(), 1u);
    // The name and the empty ID would fit both patients, so the job has to name the study instead.
    EXPECT_EQ(jobs[0].images.studyInstanceUID, "2018");
}
