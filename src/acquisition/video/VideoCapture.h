// Pictures and films of a camera, which an outside program takes.
#pragma once

#include "acquisition/video/VideoMessage.h"
#include "interfaces/UnfinishedWork.h"
#include "platform/Worker.h"

#include <QProcess>
#include <QTimer>

#include <deque>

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
// asked for. Main thread.
class TVideoCapture : public QObject, public IUnfinishedWork
{
    Q_OBJECT
public:
    static constexpr char IID[] = "{0C7C1F0E-6C0B-4B0B-9C43-1B6C5F3B0E52}";

    // Brings new images to the user, in a thread.
    using Show = std::function<bool(const QStringList& files, const ScanOrder& order)>;
    explicit TVideoCapture(Show show);
    ~TVideoCapture() override;

    QString GetServiceName() const override { return QStringLiteral("VideoCapture"); }
    void Finalize() override;
    bool MayEnd() override;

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
    struct Film
    {
        QString file;
        ScanOrder order;
    };

    void StartProgram(const QString& program, const QStringList& arguments);
    void BeginWith(const VideoCommand& command, VideoState state);
    void Send(const VideoMessage& message, const QString& command);
    VideoCommand PrepareCapture(const QString& command, const ScanOrder& order, bool isVideo) const;
    void ReadAnswers();
    void TakeAnswer(const VideoMessage& message);
    void Ended();
    void SetState(VideoState state);
    void Bring(const QString& file, const ScanOrder& order);

    const Show m_show;
    VideoState m_state = VideoState::Idle;
    QProcess* m_program = nullptr;
    QByteArray m_received;
    ScanOrder m_order;                // of the last command
    std::deque<ScanOrder> m_pictures; // that were asked for and haven't come
    std::deque<ScanOrder> m_recorded; // the same of films
    std::vector<Film> m_films;        // that the program may still be writing
    TWorker<std::function<void()>> m_worker{
        QStringLiteral("Video"), [](const std::function<void()>& job, const std::stop_token&) { job(); }};
};
