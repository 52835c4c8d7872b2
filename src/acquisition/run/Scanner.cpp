#include "acquisition/run/Scanner.h"

#include "foundation/services/Guarded.h"

namespace {

const ScannerDriver& RequireDriver(int type)
{
    const ScannerDriver* const driver = FindScannerDriver(type);
    if (!driver)
        throw Exception(QStringLiteral("There is no driver for scanners of type %1.").arg(type));
    return *driver;
}

}

TScanner::~TScanner()
{
    Cancel();
}

void TScanner::Scan(const ScanOrder& order)
{
    if (m_run)
        throw EAbort(QStringLiteral("A scan runs already."));
    m_stop = {};
    m_hasImages = false;
    m_run = std::make_unique<TScanRun>(RequireDriver(order.scanner.type), order);
    connect(m_run.get(), &TScanRun::Done, this, [this] { Guarded([this] { FetchImages(true); }); });
    connect(m_run.get(), &TScanRun::Failed, this, [this](const QString& text) {
        EndRun();
        Q_EMIT Failed(text);
    });
    Q_EMIT BusyChanged();
    m_run->Start();
}

void TScanner::Cancel()
{
    if (!m_run)
        return;
    m_stop.request_stop();
    m_run->Cancel();
    EndRun();
}

void TScanner::EndRun()
{
    m_run.release()->deleteLater(); // it may be the one that calls
    Q_EMIT BusyChanged();
}

void TScanner::FetchImages(bool isLast)
{
    const ScanOrder& order = m_run->GetOrder();
    const auto onEnd = [this, isLast, run = m_run.get()](const ImportedScans& images) {
        if (run != m_run.get())
            return; // cancelled
        m_hasImages |= !images.files.isEmpty() || !images.problems.isEmpty();
        const ScanOrder order = run->GetOrder();
        const QString words = run->GetLastWords();
        if (isLast)
            EndRun();
        if (isLast && !m_hasImages)
            Q_EMIT Failed(QStringLiteral("No Input Files found at %1/%2\n\n%3")
                              .arg(order.scanner.imageFolder, run->GetDriver().masks.first(), words)
                              .trimmed());
        else
            Q_EMIT ImagesCame(order, images);
    };
    m_worker.Enqueue({&m_run->GetDriver(), order, order.scanner.imageFolder, m_stop.get_token(), onEnd});
}

bool TScanner::TakeMessage(const QString& message, qint64 word, qint64 number)
{
    const ScannerDriver* const driver =
        m_run ? &m_run->GetDriver() : FindScannerDriver(GetScannerSetup().type);
    if (!driver || message != QLatin1String(driver->message))
        return false;
    const bool areThere =
        !driver->understand || driver->understand(word, number) == ScannerMessage::ImagesAreThere;
    if (areThere && m_run)
        FetchImages(false);
    return true;
}

void TScanner::ImportBackup(const ScanOrder& order, const QString& folder)
{
    const auto onEnd = [this, order](const ImportedScans& images) { Q_EMIT ImagesCame(order, images); };
    m_worker.Enqueue({&RequireDriver(order.scanner.type), order, folder, {}, onEnd});
}

void TScanner::Import(const Job& job)
{
    ImportedScans images;
    try {
        images = ImportScans(*job.driver, job.order, job.folder, job.stop);
    } catch (const std::exception& error) {
        images.problems += QString::fromUtf8(error.what());
    }
    RunInMainThread([images, onEnd = job.onEnd] { Guarded([&] { onEnd(images); }); });
}
