// The scanner of the workstation: at most one run at a time, and the import of what it brings.
#pragma once

#include "acquisition/run/ScanImport.h"
#include "acquisition/run/ScanRun.h"
#include "interfaces/UnfinishedWork.h"
#include "platform/Worker.h"

#include <QLockFile>

// In the main thread; images are read and converted in a thread of their own, one batch after another, so
// that none comes twice. What goes wrong is told by messages.
class TScanner : public QObject, public IUnfinishedWork
{
    Q_OBJECT
public:
    static constexpr char IID[] = "{5B6DE9C0-53C5-4E0C-9AC8-6F0C3F2A7B14}";

    // Brings new images to the user, in the thread of the import. False when he doesn't want them.
    using Show = std::function<bool(const QStringList& files, const ScanOrder& order)>;
    explicit TScanner(Show show);
    ~TScanner() override;

    QString GetServiceName() const override { return QStringLiteral("Scanner"); }
    void Finalize() override;
    bool MayEnd() override;

    // Raises when there is no driver, or a scan runs that can't go on with another patient. Images that lie
    // in the folder already may be somebody else's: the user is asked about them before the program starts.
    void Scan(const ScanOrder& order);
    void Cancel();
    // For whom images come now. Null while no scan runs, and none of its images is on its way.
    const ScanOrder* GetOrder() const { return m_run && !m_run->IsReleased() ? &m_run->GetOrder() : nullptr; }
    // The study takes no more images by itself. Those that its program still brings wait until the user says
    // whose they are.
    void Release(const ScanOrder& closed);
    // Images that are announced are of this study, too: since a scan ran for it, or the user has said so.
    bool IsKnownFor(const ScanOrder& order) const;
    // The program that runs stays open for several patients, and this is another one, or another scanner.
    bool CanTurnTo(const ScanOrder& order) const;
    // Whether a scan runs, or images are being imported, also those of a backup.
    bool IsBusy() const { return m_run || m_jobs > 0; }
    // Images are on their way. A program that stays open for several patients may bring more at any time.
    bool IsWaiting() const { return m_jobs > 0 || (m_run && !*m_run->GetDriver().message); }

    // What a maker's program tells by its message. False when it isn't meant for the scanner that is set up.
    // One that runs on another computer may have new images at any time.
    bool TakeMessage(const QString& message, qint64 word, qint64 number);
    // Asks the user about images that a killed workstation had acquired and not stored.
    void BringBackUnsaved();
    // Brings the images of a backup again, unless newer ones have taken its place since it was listed.
    void ImportBackup(const ScanOrder& order, const ScanBackup& backup);

Q_SIGNALS:
    void BusyChanged(); // also when the run turned to another patient
    void TurnRefused(); // by the user, who was asked: the run stays with its study
    // A maker's program has new images while no scan runs. Whoever knows for whom they are may start one.
    void ImagesAnnounced();

private:
    void Enqueue(std::function<void()> job);
    bool ClearFolder(const ScannerDriver& driver, const ScanOrder& order) const;
    // Answers how many images there were.
    int Import(const ScannerDriver& driver, const ScanOrder& order, const QString& folder,
        const std::stop_token& stop) const;
    void TurnTo(const ScanOrder& order);
    void TakeOver(ScanOrder order);
    void ProgramEnded();
    void Announce();
    // Does the job in the thread of the import, after all that is under way, and calls "then" in the main
    // thread. Nothing is called when the run is cancelled meanwhile.
    void EnqueueStep(const std::function<bool()>& job, const std::function<void(bool)>& then);
    void FetchImages(bool isLast, FoundImages found = FoundImages::NewestWanted);
    void TellOfWaitingImages();
    void EndRun();

    const Show m_show;
    std::unique_ptr<TScanRun> m_run;
    std::stop_source m_stop; // of the run
    // Tells other workstations, which may use the same folder, that images of a patient come there.
    std::shared_ptr<QLockFile> m_folderLock;
    bool m_hasImages = false; // for the patient of the run
    int m_untold = 0;         // fetched images of which a program may still tell after its end, one by one
    std::pair<QString, int> m_known; // the study that had the last images, by its database
    // The user is being asked whose the images in the folder are. Nothing is fetched before he answers,
    // whatever the program tells.
    bool m_isAsking = false;
    bool m_isAnnounced = false;      // images were announced while the user is being asked, or the run turns
    std::optional<ScanOrder> m_next; // the run turns to him once it has the last images of the one before
    bool m_isAnnouncing = false;
    bool m_isTelling = false;
    int m_jobs = 0; // imports that run or wait
    TWorker<std::function<void()>> m_worker{
        QStringLiteral("Scanner"), [](const std::function<void()>& job, const std::stop_token&) { job(); }};
};
