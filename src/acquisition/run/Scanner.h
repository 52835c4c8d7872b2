// The scanner of the workstation: at most one run at a time, and the import of what it brings.
#pragma once

#include "acquisition/run/ScanImport.h"
#include "acquisition/run/ScanRun.h"
#include "platform/Worker.h"

// In the main thread; images are read and converted in a thread of their own, one batch after another, so
// that none comes twice.
class TScanner : public QObject
{
    Q_OBJECT
public:
    ~TScanner() override;

    // Raises EAbort when there is no driver, or a scan runs.
    void Scan(const ScanOrder& order);
    void Cancel();
    // The program runs, or its images are being fetched.
    bool IsBusy() const { return m_run != nullptr; }
    // Null while none runs.
    const ScanOrder* GetOrder() const { return m_run ? &m_run->GetOrder() : nullptr; }

    // What a maker's program tells by its message. False when it isn't meant for the scanner that is set up.
    bool TakeMessage(const QString& message, qint64 word, qint64 number);
    // Brings the images of a backup again.
    void ImportBackup(const ScanOrder& order, const QString& folder);

    // Ends the background work. Part of shut-down.
    void Stop() { m_worker.Stop(); }

Q_SIGNALS:
    void BusyChanged();
    void ImagesCame(const ScanOrder& order, const ImportedScans& images);
    void Failed(const QString& text);

private:
    struct Job
    {
        const ScannerDriver* driver;
        ScanOrder order;
        QString folder;
        std::stop_token stop;
        std::function<void(const ImportedScans&)> onEnd; // in the main thread
    };

    void Import(const Job& job);
    void FetchImages(bool isLast);
    void EndRun();

    std::unique_ptr<TScanRun> m_run;
    std::stop_source m_stop; // of the run
    bool m_hasImages = false;
    TWorker<Job> m_worker{
        QStringLiteral("Scanner"), [this](const Job& job, const std::stop_token&) { Import(job); }};
};
