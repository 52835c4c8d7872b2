// Images open as they were left.
#pragma once

#include "foundation/services/Throttle.h"
#include "interfaces/ImageNames.h"
#include "platform/Worker.h"
#include "viewer/views/StateFiles.h"

#include <QElapsedTimer>

#include <map>

// Keeps what the user did to images. As long as an image is loaded, the settings of its last view stay with
// its data item; those of stored images and of images that were made here also in files beside them. These
// are written in the background, soon after a change and again when its view closes.
class TCompanionFiles : public IRegisteredInterface, private IFilterEvents
{
public:
    static constexpr char IID[] = "{7B0D4C7E-54C5-4C0B-9B7E-2C5E0A7D0B19}";

    TCompanionFiles();

    QString GetServiceName() const override { return QStringLiteral("Companion Files"); }
    void Initialize() override;
    void Finalize() override; // writes what waits

    // Main thread. The view begins as the image was left; settings that the user wants to begin anew don't
    // come from files.
    void Load(IViewItem& view);
    // Main thread: these settings of the view have changed since it was opened.
    void Save(const IViewItem& view, const FilterSettings& changed);
    // From any thread: what was saved before is in the files afterwards.
    void Flush();

private:
    struct Job
    {
        QString fileName; // of the image when the job was made: an archive may take it before its turn
        std::shared_ptr<IImageItem> image;
        Companion companion{};
        FilterSettings settings;
        bool isLast = true; // false: the same settings are written again when the view closes
    };

    void FilterChanged(const std::shared_ptr<IFilterSetting>& setting) override;
    void SaveSoon(Companion companion);
    void Enqueue(Job job);
    void Write(const Job& job) const;
    // Those that wait or are being written, the oldest first.
    std::vector<Job> GetPending(const QString& fileName) const;
    // Writes the oldest job, or the oldest of one file; false when none waits.
    bool WriteNext(const QString& fileName = {});
    std::optional<TIniFile> ReadFile(const IDataItem& item, Companion companion);

    std::mutex m_writing;       // held while a job is taken and done
    mutable std::mutex m_mutex; // guards what follows
    std::deque<Job> m_jobs;
    std::optional<Job> m_beingWritten;
    TWorker<int> m_worker{
        QStringLiteral("CompanionFiles"), [this](int, std::stop_token) { WriteNext(); }, WorkerPriority::Low};

    // Main thread.
    int m_lastRevision = 0;             // of the user's latest change
    std::map<Companion, int> m_written; // m_lastRevision when the open views were last written
    TThrottle m_saveDrawn;
    QTimer m_rest;
    QElapsedTimer m_lastChange; // since the user last changed a view setting
    std::vector<Subscription> m_filters;
};

// Whether its file still holds the item, be it written again. Another image may have got the name since.
bool IsStillInItsFile(const IDataItem& item);

// Where a companion file is kept. Those of stored images lie beside them or, for images of an archive and
// copies in the offline cache, in the picture folder to which they belong; those of images that were made
// here and aren't stored yet beside them, too. Nothing for other images.
std::optional<QString> CompanionPath(const IDataItem& item, Companion companion);
