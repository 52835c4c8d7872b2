// The end of an examination: its images are stored, and all who wait for it are told.
#pragma once

#include "acquisition/run/ScanOrder.h"
#include "interfaces/DataItem.h"
#include "interfaces/UnfinishedWork.h"
#include "platform/Worker.h"

// Works in the background, one study after another.
class TStudyCloser : public QObject, public IUnfinishedWork
{
    Q_OBJECT
public:
    static constexpr char IID[] = "{0D7A9F6E-2C1B-4F57-9B6C-3A1E8D5F4C20}";

    QString GetServiceName() const override { return QStringLiteral("Study closer"); }
    void Finalize() override;
    bool MayEnd() override;

    // Stores the images of the study, marks it as processed, sends it where the worklist says, and reports it
    // to the practice's software. When an image can't be stored the study stays open.
    void Close(const ScanOrder& study);
    // Only stores these images, of any study.
    void Store(const std::vector<std::shared_ptr<IDataItem>>& items);

    bool IsBusy() const { return m_running > 0; }

Q_SIGNALS:
    void BusyChanged();

private:
    void Run(std::function<void(const std::stop_token&)> work);

    int m_running = 0; // the studies that are being closed or wait for it
    using Job = std::function<void(const std::stop_token&)>;
    TWorker<Job> m_worker{
        QStringLiteral("StudyCloser"), [](const Job& job, const std::stop_token& stop) { job(stop); }};
};
