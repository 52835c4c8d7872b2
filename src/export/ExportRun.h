// Exports that take a while.
#pragma once

#include "platform/Worker.h"

#include <QObject>
#include <QStringList>

// Writes files in a thread of its own. What can't be written doesn't keep the others back: it is named at the
// end. Only a full disk ends the run. Whoever lets the object go waits for the image that is being written.
class TExportRun : public QObject
{
    Q_OBJECT
public:
    explicit TExportRun(QObject* parent = nullptr);
    ~TExportRun() override { Cancel(); }

    // The work calls Do for each of its images. What the work itself raises is taken for a reason that has
    // kept all images back.
    void Start(int count, std::function<void()> work);
    void Cancel() { m_isCancelled = true; } // the image that is being written ends first
    bool IsRunning() const { return m_isRunning; }

    // The work calls this for each image. False when nothing more is to be done.
    bool Do(const QString& name, const std::function<void()>& exportImage);
    // Notes what the user should know of an image that was written.
    void AddNote(const QString& note) { m_notes << note; }
    // Tells of a step that follows after the images, and takes a while.
    void ShowStep(const QString& text) { Q_EMIT StepBegan(text); }
    bool IsDiskFull() const { return m_isDiskFull; }
    bool WasCancelled() const { return m_isCancelled; }

    // To be asked after the end.
    bool IsComplete() const { return m_written == m_count && m_failure.isEmpty() && !m_isCancelled; }
    // One message for all that is missing or otherwise than expected; empty when there is nothing to tell.
    // The work may ask for it, too.
    QString DescribeProblems() const;

Q_SIGNALS:
    void Progressed(int done);
    void StepBegan(const QString& text);
    void Ended();

private:
    void Run(const std::function<void()>& work);

    std::atomic<bool> m_isRunning = false;
    std::atomic<bool> m_isCancelled = false;
    // While the work runs only its thread uses what follows.
    int m_count = 0;
    int m_done = 0;
    int m_written = 0;
    bool m_isDiskFull = false;
    QString m_failure;
    QStringList m_problems;
    QStringList m_notes;
    TWorker<std::function<void()>> m_thread;
};
