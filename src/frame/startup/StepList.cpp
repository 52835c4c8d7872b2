/*
 * Runs start functions in order and stop functions in reverse, with m_started counting the steps
 * begun.
 */
#include "frame/startup/StepList.h"

#include <QDebug>
#include <QElapsedTimer>
#include <QLoggingCategory>

// Shown with QT_LOGGING_RULES="korvu.startup=true".
Q_LOGGING_CATEGORY(startupLog, "korvu.startup", QtWarningMsg)

void StepList::Start(std::function<void()> onLong)
{
    constexpr int kLong = 500; // ms
    QElapsedTimer timer;
    timer.start();
    while (m_started < m_steps.size()) {
        if (onLong && timer.hasExpired(kLong))
            std::exchange(onLong, {})();
        // Counted before it runs, so a step that throws halfway is stopped too: if the third
        // throws, m_started is 3 and Stop begins with that step.
        const Step& step = m_steps[m_started++];
        step.start();
        qCDebug(startupLog) << timer.elapsed() << "ms" << step.name;
    }
}

void StepList::Stop()
{
    while (m_started > 0) {
        // Counted down first, so no step is stopped twice.
        const Step& step = m_steps[--m_started];
        try {
            if (step.stop)
                step.stop();
        } catch (const std::exception& error) {
            qWarning() << "Stopping" << step.name << "failed:" << error.what();
        }
    }
}
