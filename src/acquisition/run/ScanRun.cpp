/*
 * Runs a maker's program for one order and tells at most once that it is over. The end is either
 * the exit of the program or the disappearance of the job file, for which a timer looks; whichever
 * comes first sets the flag that silences the other. Cancelling sets the same flag, so nothing is
 * told afterwards. The process object can outlive the run, as some programs are left open.
 */
#include "acquisition/run/ScanRun.h"

#include "acquisition/run/ScanLog.h"
#include "frame/link/InstalledProgram.h"

#include <QCoreApplication>
#include <QDir>

TScanRun::TScanRun(const ScannerDriver& driver, const ScanOrder& order)
    : m_driver(driver)
    , m_order(order)
{
}

// A program that stays open for the next patient goes on.
TScanRun::~TScanRun()
{
    if (!m_program)
        return;
    m_program->disconnect(this);
    // Nobody reads the errors from now on, so they mustn't pile up in the process object.
    m_program->closeReadChannel(QProcess::StandardError);
    if (m_program->state() == QProcess::NotRunning)
        return;
    m_program->setParent(QCoreApplication::instance()); // deleting the process object would end the program
    connect(m_program, &QProcess::finished, m_program, &QObject::deleteLater);
}

ScannerCall TScanRun::MakeCall() const
{
    if (m_driver.call)
        return m_driver.call(m_order);
    ScannerCall call{.program = m_order.scanner.program};
    // Null means no argument, an empty text the image folder itself, and other text a file in that
    // folder.
    if (m_driver.argument) {
        const QString file = QLatin1String(m_driver.argument);
        call.arguments +=
            file.isEmpty() ? m_order.scanner.imageFolder : QDir(m_order.scanner.imageFolder).filePath(file);
    }
    return call;
}

void TScanRun::Start()
{
    m_call = MakeCall();
    if (!m_call.jobFile.isEmpty()) {
        constexpr std::chrono::milliseconds kLook(200); // folders of other computers tell no changes
        connect(&m_jobTimer, &QTimer::timeout, this, &TScanRun::LookForJob);
        m_jobTimer.start(kLook);
        m_jobTime.start();
    }
    // With this file there, the program counts as open already and isn't started a second time.
    const bool isRunning = !m_call.runningFile.isEmpty() && QFileInfo::exists(m_call.runningFile);
    if (!m_call.program.isEmpty() && !isRunning)
        StartProgram(m_call);
    else if (m_call.jobFile.isEmpty())
        QTimer::singleShot(0, this, &TScanRun::End);
}

void TScanRun::LookForJob()
{
    constexpr std::chrono::minutes kPatience(2);
    if (!QFileInfo::exists(m_call.jobFile))
        End();
    else if (m_jobTime.isValid() && m_jobTime.hasExpired(std::chrono::milliseconds(kPatience).count())) {
        // Makes the warning come once; the looking goes on until the job is gone.
        m_jobTime.invalidate();
        Q_EMIT Delayed();
    }
}

// A job that nobody has done would bring its images to the next patient.
void TScanRun::TakeBackJob()
{
    m_jobTimer.stop();
    for (const QString& file : {m_call.jobFile, m_call.runningFile})
        if (!file.isEmpty())
            QFile::remove(file);
}

void TScanRun::StartProgram(const ScannerCall& call)
{
    const QString line = QStringLiteral("\"%1\" %2").arg(call.program, call.arguments.join(u' '));
    WriteScanLog(QStringLiteral("Start scanning software: ") + line);
    m_program = new QProcess(this);
    m_program->setStandardOutputFile(QProcess::nullDevice());
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("KORVU_SCAN_FOLDER"), m_order.scanner.imageFolder);
    m_program->setProcessEnvironment(environment);
    m_program->setWorkingDirectory(QFileInfo(call.program).path());
    connect(m_program, &QProcess::readyReadStandardError, this, [this] {
        constexpr int kLastWords = 1000;
        // Only the last 1000 bytes are kept, however much the program writes.
        m_words = (m_words + m_program->readAllStandardError()).right(kLastWords);
    });
    connect(m_program, &QProcess::finished, this, &TScanRun::End);
    connect(m_program, &QProcess::errorOccurred, this, [this, line](QProcess::ProcessError error) {
        // The flag is set only for a failed start, as the first condition decides before the
        // exchange. No finished signal follows such a failure, so the run is ended here.
        if (error != QProcess::FailedToStart || std::exchange(m_isOver, true))
            return; // after other errors the program ends by itself, or goes on
        TakeBackJob();
        Q_EMIT Failed(QStringLiteral("Cannot start program : ") + line);
    });
    StartInstalled(*m_program, call.program, call.arguments);
}

void TScanRun::Cancel()
{
    // Set before the program ends, or End would tell Done.
    m_isOver = true;
    TakeBackJob();
    if (!m_program)
        return;
    constexpr std::chrono::seconds kPatience(5);
    m_program->terminate();
    // Bound to the process object, which the destructor may have handed on by then: a program that
    // ignores the request is still killed after 5 seconds.
    QTimer::singleShot(kPatience, m_program, &QProcess::kill);
}

QString TScanRun::GetLastWords() const
{
    const bool hasCrashed = m_program && m_program->state() == QProcess::NotRunning
        && m_program->exitStatus() == QProcess::CrashExit;
    const QString words = QString::fromLocal8Bit(m_words).trimmed();
    return hasCrashed ? QStringLiteral("The program has crashed. ") + words : words;
}

void TScanRun::End()
{
    TakeBackJob();
    if (!std::exchange(m_isOver, true))
        Q_EMIT Done();
}
