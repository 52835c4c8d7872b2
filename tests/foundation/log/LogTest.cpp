/*
 * Follows log messages from the adapter, which sorts them into named channels, through the files
 * written for a channel to the window that shows one. Messages may come from several threads,
 * while the event that announces them waits for the event loop, so the tests call processEvents
 * before they count it. Channels can also be filled directly, without an adapter.
 */
#include "foundation/log/LogAdapter.h"
#include "foundation/log/LogForm.h"
#include "platform/DataFolder.h"
#include "support/WaitFor.h"

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDir>
#include <QFile>
#include <QScrollBar>

#include <gtest/gtest.h>

#include <thread>

namespace {

// A line carries a prefix up to the first bar, which is cut off here; later bars would stay in the
// text. A channel that doesn't exist gives an empty list.
QStringList Texts(const TLogChannels& channels, const QString& name)
{
    QStringList texts;
    if (const auto channel = channels.Find(name))
        for (const LogLine& line : channel->GetLines(0, channel->GetCount()))
            texts << line.text.section(QStringLiteral("\u2502 "), 1);
    return texts;
}

// Log files are UTF-16 in the byte order of the machine, so two bytes make one QChar. The byte
// order mark is kept as the first character, since the tests look for it.
QString LogFile(const QString& name)
{
    QFile file(DataPath("Logs/" + name));
    if (!file.open(QFile::ReadOnly))
        return QStringLiteral("no file");
    const QByteArray bytes = file.readAll();
    return QString(reinterpret_cast<const QChar*>(bytes.constData()), bytes.size() / 2);
}

}

TEST(Log, SendsMessagesToTheirChannels)
{
    TLogAdapter log;
    int told = 0;
    log.SetOnMessage([&] { ++told; });
    log.LogMessage("GDT", "Application", "read", LogLevel::Information);
    log.LogMessage({}, "Database", "slow", LogLevel::Warning);
    log.LogMessage("SQL", "Database", "gone", LogLevel::Error);
    log.LogMessage("SQL", "Database", "detail", LogLevel::Debug);
    EXPECT_EQ(told, 0) << "the event comes when the main thread is free";
    QApplication::processEvents();
    // Four messages were logged before the event loop ran, and they share one event.
    EXPECT_EQ(told, 1);

    EXPECT_EQ(Texts(*log.Channels(), "Application"), QStringList({"GDT: read"}));
    // The debug message is missing here, and the one without a source has no prefix. Warnings and
    // errors also go to a common channel.
    EXPECT_EQ(Texts(*log.Channels(), "Database"), QStringList({"slow", "SQL: gone"}));
    EXPECT_EQ(Texts(*log.Channels(), "Errors and Warnings"), QStringList({"slow", "SQL: gone"}));
    EXPECT_EQ(log.GetWarningCount(), 1);
    EXPECT_EQ(log.GetErrorCount(), 1);
    log.ResetCounters();
    EXPECT_EQ(log.GetErrorCount(), 0);
}

TEST(Log, TakesMessagesFromManyThreads)
{
    TLogAdapter log;
    std::atomic<int> told = 0;
    log.SetOnMessage([&] { ++told; });
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&log, thread] {
            for (int i = 0; i < 200; ++i)
                log.LogMessage("Thread", QString::number(thread), QString::number(i), LogLevel::Warning);
        });
    TLogForm window(log.Channels());
    window.show();
    EXPECT_TRUE(WaitFor([&] { return log.GetWarningCount() == 800; }));
    // Clearing the list joins the threads, so nothing is added while the lines are compared.
    threads.clear();
    QApplication::processEvents();

    EXPECT_GT(told, 0);
    for (int thread = 0; thread < 4; ++thread) {
        const QStringList texts = Texts(*log.Channels(), QString::number(thread));
        ASSERT_EQ(texts.size(), 200);
        // Each thread has a channel of its own, where its messages must stand in the order in
        // which it sent them.
        EXPECT_EQ(texts.last(), "Thread: 199");
    }
    EXPECT_EQ(Texts(*log.Channels(), "Errors and Warnings").size(), 800);
}

TEST(LogChannel, CutsTextsIntoLinesAndKeepsTheLastOnes)
{
    TLogChannels channels;
    // \r\n is one break and a single \r is one too, so \r\r leaves an empty line between "second"
    // and "x". The break at the end opens no further line, and a null text adds none.
    channels.AddLine("A", "first\r\nsecond\r\rx\r\n");
    channels.AddLine("A", {});
    channels.AddLine("A", QStringLiteral("\u001A\u00E4"));
    EXPECT_EQ(
        Texts(channels, "A"), QStringList({"first", "second", "", "x", QStringLiteral("\u2500\u00E4")}));

    for (int i = 0; i < 1000; ++i)
        channels.AddLine("A", QString::number(i));
    // With the five lines from above there would be 1005, so the oldest five have gone and "0" is
    // the first.
    EXPECT_EQ(channels.Find("A")->GetCount(), 1000U);
    EXPECT_EQ(Texts(channels, "A").first(), "0");
    // The higher limit leaves room for one more line, so this time nothing is dropped.
    channels.SetMaxLines(1001);
    channels.AddLine("A", "more");
    EXPECT_EQ(Texts(channels, "A").first(), "0");
}

TEST(LogChannel, WritesFilesThatRotate)
{
    TLogChannels channels("Test ");
    channels.AddLine("a/b:c", "not written");
    channels.SetOptions({.showTime = false, .writeFile = true, .maxFileSizeInMB = 1});
    channels.AddLine("a/b:c", "one\ntwo");
    const QString lines = LogFile("LOGFILE_Test a_b_c.log");
    // The file has the time even though showTime is off. The \1 demands that both lines of one
    // message carry the same time.
    const QRegularExpression format(
        "^\uFEFF(\\d\\d\\.\\d\\d\\.\\d{4} \\d\\d:\\d\\d:\\d\\d\\.\\d{3}  )one\r\n\\1two\r\n$");
    EXPECT_TRUE(format.match(lines).hasMatch()) << lines.toStdString();

    // 600,000 characters take 1.2 million bytes, which is over the limit of 1 MB. The file is
    // renamed after this line, and a new one begins only with the next.
    channels.AddLine("a/b:c", QString(600'000, 'x'));
    EXPECT_TRUE(LogFile("LOGFILE_Test a_b_c.bak.log").startsWith(lines));
    EXPECT_EQ(LogFile("LOGFILE_Test a_b_c.log"), "no file");
    channels.AddLine("a/b:c", "new");
    EXPECT_TRUE(LogFile("LOGFILE_Test a_b_c.log").startsWith(QChar(0xFEFF)));
}

TEST(LogWindow, ShowsTheChosenChannelAndFollowsItsEnd)
{
    TLogAdapter log;
    for (int i = 0; i < 100; ++i)
        log.LogMessage({}, "Application", QString::number(i), LogLevel::Information);
    log.LogMessage({}, "Database", "gone", LogLevel::Error);

    TLogForm window(log.Channels());
    window.show();
    auto* view = window.findChild<TDBGWindow*>();
    QScrollBar* lines = view->verticalScrollBar();
    EXPECT_EQ(view->GetObservedItem(), "Application");
    EXPECT_GT(lines->value(), 0);
    // The scroll bar counts in lines, so position plus page reaches 100 when the last line is
    // visible.
    EXPECT_EQ(lines->value() + lines->pageStep(), 100);
    // This place must be found again below, after another channel has been shown.
    lines->setValue(7);

    window.ShowErrors();
    EXPECT_EQ(window.findChild<QComboBox*>()->currentText(), "Errors and Warnings");
    view->CopyToClipboard();
    EXPECT_TRUE(QApplication::clipboard()->text().trimmed().endsWith("gone"));

    view->SetObservedItem("Application");
    EXPECT_EQ(lines->value(), 7) << "each channel keeps its place";
}
