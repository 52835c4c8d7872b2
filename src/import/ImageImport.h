// All ways into the image database, as the viewer windows use them.
#pragma once

#include "frame/gui/Progress.h"
#include "import/FileImport.h"

class TImageImport : public IImageImport
{
public:
    QString GetServiceName() const override { return QStringLiteral("Image Import"); }
    void Finalize() override;

    bool CanStore() const override;
    std::unique_ptr<IImageImporter> CreateImporter() override;
    bool IsBusy() const override { return !m_saving.IsIdle() || !m_files.IsIdle(); }
    void ReplaceByStored(const std::shared_ptr<IDataItem>& item, const QString& storedFile) override;
    void Open(const QStringList& files, IViewerWindow& window, const OpenedFiles& onEnd) override;

    // Stores the images in the background. The stored ones then take their places on the screen; those that
    // can't be stored stay, and a message tells why.
    void Save(const std::vector<std::shared_ptr<IDataItem>>& items);
    // The same for a thread that waits until all are stored; answers what couldn't be.
    std::vector<FileImportFailure> Store(
        const std::vector<std::shared_ptr<IDataItem>>& items, const std::stop_token& stop);

private:
    struct Job
    {
        std::vector<std::shared_ptr<IDataItem>> items;
        std::shared_ptr<TProgress> progress;
    };

    class TImporter;

    std::vector<FileImportFailure> Store(const Job& job, const std::stop_token& stop);

    // Two threads that store the same image would double it: each waits for its turn.
    std::mutex m_turn;
    TFileImport m_files;
    TWorker<Job> m_saving{QStringLiteral("SaveImages"),
        [this](Job& job, std::stop_token stop) { TellFailures(Store(job, stop)); }};
};

// Offers the service and its commands.
void RegisterImport();
