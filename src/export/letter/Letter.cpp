/*
 * Brings texts and pictures into the open letter by a Python script. AddText and AddPictures only
 * queue a job; the worker gives each job to Insert, which starts one process for it, writes the
 * items to it as JSON and waits for its end. The exit code decides whether the user gets a
 * message.
 */
#include "export/letter/Letter.h"

#include "export/ExportTexts.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"

#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QTemporaryDir>

#include <csignal>
#include <sys/prctl.h>

namespace {

// The exit codes of the script. It needs the system's own Python, which has the module that reaches
// LibreOffice.
enum ExitCode
{
    // The numbers must be those that the script exits with. Python itself ends with 1 after an
    // uncaught exception and with 2 after wrong arguments, which both lead to the default of
    // DescribeFailure.
    Done = 0,
    NoLetter = 3,
    NoBridge = 4,
    Locked = 5
};
const QString kPython = QStringLiteral("/usr/bin/python3");

QString ReadScript()
{
    QFile file(QStringLiteral(":/letter/InsertIntoLetter.py"));
    file.open(QFile::ReadOnly);
    return QString::fromUtf8(file.readAll());
}

text::Number DescribeFailure(int exitCode)
{
    switch (exitCode) {
    case NoLetter:
        return text::NoLetterOpen;
    case NoBridge:
        return text::LetterOutOfReach;
    case Locked:
        return text::LetterIsLocked;
    default:
        return text::LetterTookNothing;
    }
}

// Patients' data goes by the standard input: others can read command lines.
void Insert(const QJsonArray& items, const std::stop_token& stop)
{
    constexpr int kPoll = 100;
    QProcess process;
    // The script ends with the workstation, by a signal that lets it close the connection to the letter.
    process.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
    // With -I Python ignores its environment variables and the user's own packages. The script
    // goes by -c, which leaves the standard input free for the items.
    process.start(kPython, {QStringLiteral("-I"), QStringLiteral("-c"), ReadScript()});
    process.write(QJsonDocument(items).toJson(QJsonDocument::Compact));
    process.closeWriteChannel();
    // The wait also answers false when there is no process, for instance without Python; the state
    // then ends the loop. After a stop the script is asked to end every 100 ms until it does.
    while (!process.waitForFinished(kPoll) && process.state() != QProcess::NotRunning)
        if (stop.stop_requested())
            process.terminate();

    // A process that never started has no exit code of its own, so this case is told apart first.
    const int exitCode = process.error() == QProcess::FailedToStart ? NoBridge : process.exitCode();
    if (exitCode == Done || stop.stop_requested())
        return;
    if (const QByteArray reason = process.readAllStandardError().trimmed(); !reason.isEmpty())
        LogError(QStringLiteral("Letter"), QString::fromLocal8Bit(reason));
    ShowMessage(Text(DescribeFailure(exitCode)), MessageKind::Warning);
}

}

TLetter::TLetter()
    : m_worker(QStringLiteral("Letter"),
        [](const Job& job, const std::stop_token& stop) { Insert(job.items, stop); })
{
}

void TLetter::AddText(const QString& text)
{
    m_worker.Enqueue({{QJsonObject{{QStringLiteral("text"), text}}}, nullptr});
}

void TLetter::AddPictures(std::shared_ptr<QTemporaryDir> folder, const QStringList& fileNames)
{
    // The job shares the folder, so the pictures exist at least until the script has read them.
    // Without pictures no script is started.
    QJsonArray items;
    for (const QString& name : fileNames)
        items << QJsonObject{{QStringLiteral("picture"), folder->filePath(name)}};
    if (!items.isEmpty())
        m_worker.Enqueue({items, std::move(folder)});
}
