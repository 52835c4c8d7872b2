/*
 * Checks the lists of send jobs: the model that shows them and the form that sends them to a
 * storage receiver running in the test itself. The model tests pass whole lists to Show() and
 * compare the rows as short strings. The form tests add jobs and then wait for calls at the
 * receiver or for rows in the two models, the first for jobs that wait or failed and the second
 * for sent ones. The receiver's handler can run on several threads at once, so what it counts is
 * kept under a mutex.
 */
#include "browser/queue/JobListForm.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "network/services/StorageReceiver.h"
#include "network/services/StoreImages.h"
#include "support/ScopedService.h"
#include "support/TestApplication.h"
#include "support/TestFiles.h"
#include "support/WaitFor.h"

#include <QPushButton>
#include <QTextDocument>

#include <gtest/gtest.h>

namespace {

// The status is the only text of a row, so it is column 0 and the other columns have none.
JobListRows Rows(std::initializer_list<std::pair<int, const char*>> rows)
{
    JobListRows result;
    for (const auto& [id, status] : rows)
        result.push_back(std::make_shared<JobListRow>(JobListRow{id, {status}}));
    return result;
}

// The rows from top to bottom, each as its ID and status: "3a 1a" is job 3 above job 1.
QString Shown(const TJobListModel& model)
{
    QStringList rows;
    for (int i = 0; i < model.rowCount(); ++i)
        rows << QString::number(model.GetRow(i).id) + model.GetRow(i).texts[0];
    return rows.join(' ');
}

}

TEST(JobListModel, NewJobsComeAtTheTopAndOthersStayInPlace)
{
    TJobListModel model;
    // New rows are put at the top one by one: 2 comes first, then 1 above it.
    model.Show(Rows({{2, "a"}, {1, "a"}}));
    EXPECT_EQ(Shown(model), "1a 2a");
    // 4 and then 3 go to the top. 1 and 2 keep their order, and 2 only changes its status.
    model.Show(Rows({{4, "a"}, {3, "a"}, {2, "b"}, {1, "a"}}));
    EXPECT_EQ(Shown(model), "3a 4a 1a 2b");
    model.RemoveIf([](const JobListRow& row) { return row.id % 2 == 0; });
    EXPECT_EQ(Shown(model), "3a 1a");
}

// They come from other nodes, which mustn't have files of this computer shown.
TEST(JobListModel, ToolTipsShowTextsThatLookLikeAPageAsTheyAre)
{
    const char* text = "<img src=file:///dev/zero> & Co";
    TJobListModel model;
    model.Show(Rows({{1, text}}));
    QTextDocument tip;
    // Qt shows a tool tip that looks like HTML as a page. Reading it back through a document gives
    // the original text only if the markup was escaped.
    tip.setHtml(model.index(0, 0).data(Qt::ToolTipRole).toString());
    EXPECT_EQ(tip.toPlainText(), text);
    EXPECT_EQ(model.index(0, 1).data(Qt::ToolTipRole), QString());
}

TEST(JobListForm, SendsFourAtATimeTheMostUrgentFirst)
{
    const QTemporaryDir folder;
    std::mutex mutex;
    QStringList callers;
    int together = 0;
    int mostTogether = 0;
    std::atomic<int> answers = 0; // none, the first caller, all
    TStorageReceiver node([&](const ReceivedImage& image) {
        {
            const std::lock_guard lock(mutex);
            callers << image.callingAETitle;
            mostTogether = std::max(mostTogether, ++together);
        }
        // Holds the call open until the test allows an answer, which keeps the sender's places
        // taken. The mutex isn't held meanwhile, or no other call could be counted.
        EXPECT_TRUE(WaitFor([&] { return answers >= (image.callingAETitle == "A" ? 1 : 2); }));
        const std::lock_guard lock(mutex);
        --together;
        return StoreStatus::Success;
    });
    ReceiverSettings settings;
    settings.port = ReceiverSettings::kAnyFreePort;
    settings.temporaryFolder = folder.path();
    node.Start(settings);

    TJobListForm form;
    const auto add = [&](const char* title, int priority, int port) {
        auto list = std::make_unique<TStoreImages>();
        // The title is the caller's name, by which the receiver tells the jobs apart.
        list->node = {title, "NODE", "127.0.0.1", std::uint16_t(port)};
        list->priority = priority;
        list->AddFile(PydicomFile("CT_small.dcm"));
        form.AddJob(std::move(list));
    };
    const auto called = [&] {
        const std::lock_guard lock(mutex);
        return callers.size();
    };
    for (const char* title : {"A", "B", "C", "D"})
        add(title, 1, node.GetPort());
    // The four must be under way before more are added, so that the next ones have to wait.
    ASSERT_TRUE(WaitFor([&] { return called() == 4; }));
    add("MEDIUM", 1, node.GetPort());
    add("HIGH", 2, node.GetPort());
    add("DEAD", 0, 1);
    // Frees the place of A only. HIGH must get it although MEDIUM was added earlier.
    answers = 1;
    ASSERT_TRUE(WaitFor([&] { return called() == 5; }));
    EXPECT_EQ(callers[4], "HIGH");
    {
        const TMessageAnswers user{Answer::No};
        EXPECT_FALSE(form.MayEnd()) << "the program";
    }
    answers = 2;
    ASSERT_TRUE(WaitFor([&] { return called() == 6; }));
    EXPECT_EQ(mostTogether, 4);

    // What failed stays, until the user sends it again or deletes it.
    const auto models = form.findChildren<TJobListModel*>();
    ASSERT_EQ(models.size(), 2);
    // Six were sent. DEAD was the seventh to be added, and as no receiver of this test has its
    // port, it stays in the first list as failed.
    EXPECT_TRUE(WaitFor([&] { return models[1]->rowCount() == 6 && Shown(*models[0]) == "7Failed"; }))
        << Shown(*models[0]).toStdString();
    EXPECT_TRUE(form.MayEnd()) << "nobody is asked any more";
    // The form refuses calls from other threads. The future's get() brings the exception over to
    // the test.
    EXPECT_THROW(std::async(std::launch::async, [&] { form.AddJob(nullptr); }).get(), Exception);
}

TEST(JobListForm, ReportsOfAnonymousStudiesDontCountAsSent)
{
    const QTemporaryDir folder;
    const auto application = std::make_shared<TestApplication>(folder.path());
    const ScopedService<IApplication> service(application);
    QDir().mkpath(application->GetTempDir());
    const QString report = folder.filePath("report.dcm");
    TDicomObject object;
    object.LoadFromFile(PydicomFile("CT_small.dcm"));
    // Gives the CT image the content of a report, whose free text may name the patient.
    object.Data().MakeSequence(tag::ContentSequence).Add().SetString(tag::TextValue, "Doe");
    object.SaveToFile(report);
    TStorageReceiver node([](const ReceivedImage&) { return StoreStatus::Success; });
    ReceiverSettings settings;
    settings.port = ReceiverSettings::kAnyFreePort;
    settings.temporaryFolder = folder.path();
    node.Start(settings);

    TJobListForm form;
    const auto models = form.findChildren<TJobListModel*>();
    ASSERT_EQ(models.size(), 2);
    // A report alone leaves nothing to send, so the job fails. With an image beside it, the image
    // is sent and the message says what was left out.
    const struct
    {
        QStringList files;
        int list; // 0 of those that wait, 1 of the sent ones
        const char* status;
        text::Number message;
    } cases[] = {{{report}, 0, "Failed", text::NothingToSendAnonymously},
        {{report, PydicomFile("CT_small.dcm")}, 1, "Sent", text::LeftOutAsDocuments}};
    for (const auto& c : cases) {
        auto list = std::make_unique<TStoreImages>();
        list->node = {"READER", "NODE", "127.0.0.1", std::uint16_t(node.GetPort())};
        for (const QString& file : c.files)
            list->AddFile(file);
        form.AddJob(std::move(list), {.anonymize = true}, "key");
        const TJobListModel& model = *models[c.list];
        // Each case ends in a different list, so one row is right both times.
        ASSERT_TRUE(WaitFor([&] { return model.rowCount() == 1 && model.GetRow(0).texts[0] == c.status; }));
        EXPECT_EQ(model.GetRow(0).texts.back(), QStringLiteral("#%1").arg(c.message));
    }
}
