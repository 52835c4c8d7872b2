// Pictures and films of a camera, which an outside program takes.
#pragma once

#include "acquisition/video/VideoFolder.h"
#include "acquisition/video/VideoMessage.h"
#include "interfaces/UnfinishedWork.h"
#include "platform/Worker.h"

#include <QProcess>
#include <QTimer>

#include <atomic>

enum class VideoState
{
    Idle,
    Preview,
    Recording,
    External, // a program that serves other sources by itself
    Closing
};

struct Camera
{
    QString name;
    bool isFound = false; // plugged in
};
// Those that are set up in the capture program.
std::vector<Camera> ListCameras();

// One program at a time, for all windows. What it returns belongs to the patient and study for whom it was
// asked for: the folder in which it lies tells. Main thread.
class TVideoCapture : public QObject, public IUnfinishedWork
{
    Q_OBJECT
public:
    static constexpr char IID[] = "{0C7C1F0E-6C0B-4B0B-9C43-1B6C5F3B0E52}";

    // Brings new images to the user, in a thread. False when he doesn't want to see them: then they are only
    // stored.
    using Show = std::function<bool(const QStringList& files, const ScanOrder& order)>;
    // The user is asked about a program that neither closes nor writes for so long.
    explicit TVideoCapture(Show show, std::chrono::milliseconds patience = std::chrono::seconds(15));
    ~TVideoCapture() override;

    QString GetServiceName() const override { return QStringLiteral("VideoCapture"); }
    // Waits for a film that is being written. The next start asks about what comes now.
    void Finalize() override;
    bool MayEnd() override;

    // Makes unsaved images of what a killed workstation has left.
    static void TakeOverLeft();

    VideoState GetState() const { return m_state; }

    // As it was chosen in the settings. Tells the user what is missing.
    void Start(const ScanOrder& order);
    void TakeImage(const ScanOrder& order);
    void StartRecording(const ScanOrder& order);
    void StopRecording();
    void Close();

Q_SIGNALS:
    void StateChanged();

private:
    struct Request
    {
        std::shared_ptr<TVideoFolder> folder; // takes the files that come in answer
        bool isForOne = false;                // a single picture completes the request
        bool isAnswered = false;
    };

    void StartProgram(const QString& program, const QStringList& arguments);
    void BeginWith(const VideoCommand& command, VideoState state);
    void Send(const VideoMessage& message, const QString& command);
    VideoCommand PrepareCapture(const QString& command, const ScanOrder& order, bool isVideo);
    void ReadAnswers();
    void TakeAnswer(const VideoMessage& message);
    void WaitForEnd(std::chrono::milliseconds patience);
    void Ended();
    void SetState(VideoState state);
    void Bring(const QStringList& files);
    void Load(const QStringList& files, const std::shared_ptr<TVideoFolder>& folder, const ScanOrder& asked);
    Request* FindRequest(const QString& file);
    qint64 CountWritten() const;

    const Show m_show;
    const std::chrono::milliseconds m_patience;
    VideoState m_state = VideoState::Idle;
    QProcess* m_program = nullptr;
    QByteArray m_received;
    ScanOrder m_order;               // of the last command
    VideoCommand m_opened;           // the first one to a program that serves other sources
    std::vector<Request> m_requests; // to the program that runs
    QStringList m_films;             // that the program may still be writing
    std::atomic<bool> m_isEnding = false;
    TWorker<std::function<void()>> m_worker{
        QStringLiteral("Video"), [](const std::function<void()>& job, const std::stop_token&) { job(); }};
};
