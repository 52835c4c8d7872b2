#include "acquisition/run/ScanRun.h"

#include "acquisition/run/ScanLog.h"
#include "frame/link/InstalledProgram.h"

#include <QCoreApplication>
#include <QFileInfo>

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
    m_program->closeReadChannel(QProcess::StandardError);
    if (m_program->state() == QProcess::NotRunning)
        return;
    m_program->setParent(QCoreApplication::instance()); // whoever deletes it ends the program
    connect(m_program, &QProcess::finished, m_program, &QObject::deleteLater);
}

void TScanRun::Start()
{
    const ScannerCall call =
        m_driver.call ? m_driver.call(m_order) : ScannerCall{.program = m_order.scanner.program};
    if (!call.jobFile.isEmpty()) {
        constexpr std::chrono::milliseconds kLook(200); // folders of other computers tell no changes
        connect(&m_jobTimer, &QTimer::timeout, this, [this, job = call.jobFile] {
            if (!QFileInfo::exists(job))
                End();
        });
        m_jobTimer.start(kLook);
    }
    if (!call.program.isEmpty() && !call.isRunning)
        StartProgram(call);
    else if (call.jobFile.isEmpty())
        QTimer::singleShot(0, this, &TScanRun::End);
}

void TScanRun::StartProgram(const ScannerCall& call)
{
    const QString line = QStringLiteral("\"%1\" %2").arg(call.program, call.arguments.join(u' '));
    WriteScanLog(QStringLiteral("Start scanning software: ") + line);
    m_program = new QProcess(this);
    m_program->setStandardOutputFile(QProcess::nullDevice());
    m_program->setWorkingDirectory(QFileInfo(call.program).path());
    connect(m_program, &QProcess::readyReadStandardError, this, [this] {
        constexpr int kLastWords = 1000;
        m_words = (m_words + m_program->readAllStandardError()).right(kLastWords);
    });
    connect(m_program, &QProcess::finished, this, &TScanRun::End);
    connect(m_program, &QProcess::errorOccurred, this, [this, line](QProcess::ProcessError error) {
        if (error != QProcess::FailedToStart || std::exchange(m_isOver, true))
            return; // it ends, or goes on
        m_jobTimer.stop();
        Q_EMIT Failed(QStringLiteral("Cannot start program : ") + line);
    });
    StartInstalled(*m_program, call.program, call.arguments);
}

void TScanRun::Cancel()
{
    m_isOver = true;
    m_jobTimer.stop();
    if (!m_program)
        return;
    constexpr std::chrono::seconds kPatience(5);
    m_program->terminate();
    QTimer::singleShot(kPatience, m_program, &QProcess::kill);
}

QString TScanRun::GetLastWords() const
{
    return QString::fromLocal8Bit(m_words).trimmed();
}

void TScanRun::End()
{
    m_jobTimer.stop();
    if (!std::exchange(m_isOver, true))
        Q_EMIT Done();
}
