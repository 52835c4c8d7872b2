/*
 * Drives an outside capture program through its standard input and output, and turns the pictures
 * and films it writes into DICOM images. A command that asks for something gets a folder with a
 * tag file, kept as a request; an answer names a file, and the request whose folder holds it tells
 * the patient. Processes, requests and state belong to the main thread, while converting, showing
 * and storing are queued to a worker that gets its folder and order along with the job. Pictures
 * are brought at once, films when the program has ended.
 */
#include "acquisition/video/VideoCapture.h"

#include "acquisition/AcquisitionTexts.h"
#include "acquisition/images/DicomScan.h"
#include "data/items/UnsavedScans.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/PersonName.h"
#include "foundation/ini/IniFile.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/VideoWindowSettings.h"
#include "frame/link/InstalledProgram.h"
#include "frame/services/ServiceAccessors.h"
#include "import/DicomConversion.h"
#include "interfaces/DataBase.h"
#include "platform/AnsiText.h"
#include "platform/MainThread.h"

#include <QDir>
#include <QPointer>

#include <thread>

namespace {

const QString kLog = QStringLiteral("VIDEOLOG");
const QString kTakePicture = QStringLiteral("GET");

QString PathOf(const char* name)
{
    return DataPath(QStringLiteral("Video/") + QLatin1String(name));
}

// Yes is "1" or "true" in any case, with blanks around it allowed, as in " True ". All else, also
// an empty text, is no.
bool IsYes(const QString& text)
{
    return text.trimmed() == u"1" || text.trimmed().compare(QLatin1String("true"), Qt::CaseInsensitive) == 0;
}

bool IsFound(const QString& name)
{
    return std::ranges::any_of(
        ListCameras(), [&](const Camera& camera) { return camera.name == name && camera.isFound; });
}

// Answers the file of the new image.
QString Convert(const QString& file, const ScanOrder& order)
{
    const QString target = NewUnsavedScan(order.database.file, DataItemOption::VideoFrame);
    if (CanBeConverted(file)) {
        ConvertToDicom(file, order.patient, target, order.study);
    } else {
        // What can't be converted is read as a DICOM object. Its own identity gives way to that of
        // the order before it is saved.
        TDicomObject image;
        image.LoadFromFile(file, {.raiseErrors = true});
        SetIdentity(image.Data(), order);
        image.SaveToFile(target);
    }
    return target;
}

void TellOfFailure(const QString& file, const std::exception& error)
{
    // Built as a text first, since the worker calls this too and the error is gone by the time the
    // main thread shows the message.
    const QString text = QStringLiteral("Video file: %1 could not be loaded!. Exception:%2")
                             .arg(file, QString::fromUtf8(error.what()));
    LogError(kLog, text);
    RunInMainThread([text] { ShowMessage(text, MessageKind::Error); });
}

// Asks the user whether a file that nobody has asked for here is one of the patient: he may have pressed a
// button of the capture program.
bool BelongsTo(const QString& file, const PatientIdentity& patient)
{
    return AskYesNo(Text(text::VideoNotAskedFor).arg(file, PatientToDisplayText(patient)));
}

}

std::vector<Camera> ListCameras()
{
    std::vector<Camera> cameras;
    // Each section is a camera. The file is read anew at each call, and a section without the
    // entry counts as a camera that isn't found.
    const TIniFile settings = TIniFile::Load(PathOf("Korvuvideomodule.zvm"));
    for (const QString& name : settings.Sections())
        cameras.push_back(
            {name, IsYes(settings.Value(name, QStringLiteral("Device Found")).value_or(QString()))});
    return cameras;
}

TVideoCapture::TVideoCapture(Show show, std::chrono::milliseconds patience)
    : m_show(std::move(show))
    , m_patience(patience)
{
}

TVideoCapture::~TVideoCapture()
{
    Finalize();
}

void TVideoCapture::Finalize()
{
    // Set before all else: jobs in the worker then neither show nor ask, and a timer of WaitForEnd
    // that still fires does nothing.
    m_isEnding = true;
    Close();
    qint64 written = -1;
    // Waits one patience after another as long as the files change. The -1 differs from any sum,
    // so there is at least one round; with sums of 0, 4000 and 4000 bytes before the rounds, the
    // third check ends the waiting. Ended clears m_program during the wait, which ends the loop,
    // too.
    while (m_program && m_state == VideoState::Closing && written != CountWritten()) {
        written = CountWritten();
        m_program->waitForFinished(int(m_patience.count()));
    }
    // Reached by a program that has stopped writing, and at once by one that was started to set up
    // a camera: its state is Idle, so that Close did nothing.
    if (m_program) {
        m_program->kill();
        m_program->waitForFinished();
    }
    // A job may be waiting for a call in the main thread, so these are served here; merely waiting
    // for the worker would block both. It comes after the end of the program, as Ended queues the
    // last jobs.
    while (!m_worker.IsIdle()) {
        ServeSynchronizedCalls();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    m_worker.Stop();
}

bool TVideoCapture::MayEnd()
{
    // A preview alone doesn't hold up the end, but a picture that was asked for and hasn't come
    // does.
    const bool isAtWork = m_state == VideoState::Recording || m_state == VideoState::External
        || m_state == VideoState::Closing || !m_films.isEmpty() || !m_worker.IsIdle()
        || !std::ranges::all_of(m_requests, &Request::isAnswered);
    return !isAtWork || AskOkCancel(Text(text::VideoIsRunning));
}

void TVideoCapture::Start(const ScanOrder& order)
{
    if (m_program)
        return ShowMessage(Text(text::VideoProgramIsOpen));
    const auto& settings = Config<TVideoWindowSettings>();
    const bool isLocal = settings.CaptureLocallyInsteadOfUsingSwitch;
    const QString program = PathOf(isLocal ? "KorvuVideoModule.exe" : "KorvuSwitchHost.exe");
    if (!QFileInfo(program).isFile())
        return ShowMessage(Text(text::VideoProgramMissing).arg(program));
    m_order = order;
    if (!isLocal) {
        // This request isn't for one picture, so its folder takes all that the program brings
        // until it ends. The record is kept because Close sends it again with another command.
        m_opened = PrepareCapture(QStringLiteral("OPEN"), order, false);
        m_opened.mediaType = m_opened.isVideo = QStringLiteral("X");
        StartProgram(program, {program});
        return BeginWith(m_opened, VideoState::External);
    }
    if (ListCameras().empty()) {
        // The state stays Idle for this program, yet m_program is set, so another start is refused
        // until the user has closed it.
        if (AskYesNo(Text(text::NoCameraSetUp), Answer::Yes))
            StartProgram(program, {}); // without an argument the program lets the user set up a camera
        return;
    }
    if (!IsFound(settings.ConfigurationName))
        return ShowMessage(Text(text::CameraNotFound).arg(settings.ConfigurationName));
    StartProgram(program, {QStringLiteral("-")}); // with this argument the program takes commands
    const VideoCommand preview{.command = QStringLiteral("PREVIEW"), .camera = settings.ConfigurationName};
    BeginWith(preview, VideoState::Preview);
}

void TVideoCapture::BeginWith(const VideoCommand& command, VideoState state)
{
    if (!m_program)
        return; // it couldn't be started
    Send(MakeRecord(command), command.command);
    SetState(state);
}

void TVideoCapture::StartProgram(const QString& program, const QStringList& arguments)
{
    // Half a message of the program before would otherwise be read as the beginning of the first
    // answer.
    m_received.clear();
    m_program = new QProcess(this);
    m_program->setStandardErrorFile(QProcess::nullDevice());
    m_program->setWorkingDirectory(QFileInfo(program).path());
    // ReadAnswers may throw, and an exception must not pass through the event loop of Qt.
    connect(
        m_program, &QProcess::readyReadStandardOutput, this, [this] { Guarded([this] { ReadAnswers(); }); });
    connect(m_program, &QProcess::finished, this, &TVideoCapture::Ended);
    // QProcess doesn't emit finished when the start fails, so Ended is called here. A crash is
    // followed by finished, and after a failed write the program may still run.
    connect(m_program, &QProcess::errorOccurred, this, [this, program](QProcess::ProcessError error) {
        if (error != QProcess::FailedToStart)
            return;
        Ended();
        ShowMessage(QStringLiteral("Cannot start program : ") + program, MessageKind::Error);
    });
    StartInstalled(*m_program, program, arguments);
}

void TVideoCapture::Send(const VideoMessage& message, const QString& command)
{
    if (!m_program)
        return;
    m_program->write(ToBytes(message));
    LogInformation(
        kLog, QStringLiteral("Message \"%1\" was sent to the video capture program.").arg(command));
}

VideoCommand TVideoCapture::PrepareCapture(const QString& command, const ScanOrder& order, bool isVideo)
{
    const auto& settings = Config<TVideoWindowSettings>();
    const auto yesOrNo = [](bool isYes) { return isYes ? QStringLiteral("Y") : QStringLiteral("N"); };
    // The request is registered before the caller sends the command, so that the answer finds its
    // folder. The order is also kept in m_order, for files that lie in no folder of a request.
    const auto folder = std::make_shared<TVideoFolder>(order);
    QStringList lines = MakeTagLines(order, isVideo);
    for (QString& line : lines)
        line = AnsiToText(TextToAnsi(line)); // the program knows no other characters
    WriteTextFile(folder->GetTagFile(), lines);
    m_order = order;
    // One picture completes a GET. Requests of other commands stay until the program ends.
    m_requests.push_back({folder, command == kTakePicture});
    return {.command = command,
        .camera = settings.ConfigurationName,
        .mediaType = isVideo ? QStringLiteral("MPEG") : QStringLiteral("BMP"),
        .isGrey = yesOrNo(!isVideo && !settings.ColorImagesInsteadOfGray),
        .isVideo = yesOrNo(isVideo),
        .tagFile = folder->GetTagFile(),
        .folder = folder->GetPath()};
}

void TVideoCapture::TakeImage(const ScanOrder& order)
{
    Send(MakeRecord(PrepareCapture(kTakePicture, order, false)), kTakePicture);
}

void TVideoCapture::StartRecording(const ScanOrder& order)
{
    // Checked before a folder is made: a second call during a recording would otherwise leave a
    // request without an answer.
    if (m_state != VideoState::Preview)
        return;
    const QString command = QStringLiteral("CAPTURE");
    Send(MakeRecord(PrepareCapture(command, order, true)), command);
    SetState(VideoState::Recording);
}

void TVideoCapture::StopRecording()
{
    if (m_state != VideoState::Recording)
        return;
    const VideoCommand preview{
        .command = QStringLiteral("PREVIEW"), .camera = Config<TVideoWindowSettings>().ConfigurationName};
    // The film isn't shown yet: it is brought when the program has ended.
    Send(MakeShort(QStringLiteral("STOP")), QStringLiteral("STOP"));
    Send(MakeRecord(preview), preview.command);
    SetState(VideoState::Preview);
}

void TVideoCapture::Close()
{
    // A second call while closing would send the command again and start another timer.
    if (m_state == VideoState::Idle || m_state == VideoState::Closing)
        return;
    const QString command = QStringLiteral("CLOSE");
    if (m_state == VideoState::Recording)
        Send(MakeShort(QStringLiteral("STOP")), QStringLiteral("STOP"));
    if (m_state == VideoState::External) {
        m_opened.command = command;
        Send(MakeRecord(m_opened), command);
    } else {
        Send(MakeShort(command), command);
    }
    // Set before the program ends, so that Ended doesn't report a failing exit, or a kill by the
    // user, as a surprise.
    SetState(VideoState::Closing);
    WaitForEnd(m_patience);
}

// Waits until the program has ended, as it may still be writing a film.
void TVideoCapture::WaitForEnd(std::chrono::milliseconds patience)
{
    constexpr int kMorePatience = 4; // times as long, once the user has chosen to wait
    // With a patience of 15 seconds, a program that has written meanwhile gets another 15 without
    // a question. One that hasn't is asked about, and after a yes again in 60 seconds at the
    // earliest. The QPointer becomes null once the program is deleted, so a late timer can't hit
    // its successor.
    const auto ask = [=, this, program = QPointer(m_program), written = CountWritten()] {
        if (!program || m_isEnding)
            return;
        if (written != CountWritten())
            return WaitForEnd(m_patience);
        const bool shallWait = AskYesNo(Text(text::VideoProgramStaysOpen), Answer::Yes);
        if (!program)
            return; // it has ended meanwhile
        shallWait ? WaitForEnd(kMorePatience * m_patience) : program->kill();
    };
    QTimer::singleShot(patience, this, [ask] { Guarded(ask); });
}

void TVideoCapture::ReadAnswers()
{
    // The output comes in pieces of any length. The rest of an unfinished message stays in
    // m_received until more arrives.
    m_received += m_program->readAllStandardOutput();
    try {
        while (const auto message = TakeMessage(m_received))
            TakeAnswer(*message);
    } catch (const EAbort&) {
        m_program->kill(); // nothing that follows can be understood either
        throw;
    }
}

void TVideoCapture::TakeAnswer(const VideoMessage& message)
{
    constexpr quint32 kKindMask = 0xFFFF;
    // The low 16 bits alone tell the kind: 0x00010002 is taken as 2.
    const quint32 kind = message.kind & kKindMask;
    const QString file = QString::fromUtf8(message.data.constData()); // up to its zero
    if (Request* const request = FindRequest(file))
        request->isAnswered = true;
    if (kind == VideoMessage::kImageIsReady) {
        // Bring needs the request to find the folder, so it is erased only afterwards. The queued
        // job shares the folder and keeps it alive.
        Bring({file});
        std::erase_if(
            m_requests, [](const Request& request) { return request.isForOne && request.isAnswered; });
    } else if (kind == VideoMessage::kVideoIsReady && !m_films.contains(file)) {
        // The program may tell of a film while it is still writing it, so the name waits here for
        // Ended. A film told of twice is brought once.
        m_films += file;
    }
}

TVideoCapture::Request* TVideoCapture::FindRequest(const QString& file)
{
    // The pointer leads into the vector and holds only until a request is added or erased. Null
    // means that the file lies in none of the folders.
    const auto found =
        std::ranges::find_if(m_requests, [&](const Request& request) { return request.folder->Holds(file); });
    return found == m_requests.end() ? nullptr : &*found;
}

qint64 TVideoCapture::CountWritten() const
{
    qint64 bytes = 0;
    for (const Request& request : m_requests)
        bytes += request.folder->CountBytes();
    return bytes;
}

// The program has ended or was killed: no film of it grows any more.
void TVideoCapture::Ended()
{
    // A program that is gone has been dealt with already, should both signals arrive.
    if (!m_program)
        return;
    const bool hasFailed = m_program->exitStatus() == QProcess::CrashExit || m_program->exitCode() != 0;
    const bool isSurprise = hasFailed && m_state != VideoState::Closing;
    // This may run inside a signal of the process itself, so it must not be deleted at once.
    std::exchange(m_program, nullptr)->deleteLater();
    // Goes before the requests are given away, as Bring looks for the folder among them. If there
    // is a DICOM object to the film, it comes first and is the one converted.
    for (const QString& file : std::exchange(m_films, {})) {
        const QString object = DicomObjectOf(file);
        Bring(QFileInfo::exists(object) ? QStringList{object, file} : QStringList(file));
    }
    // Queued behind the films, so the folders are listed when what was converted from them is
    // already removed. After a failure or a kill all folders are searched, otherwise those without
    // an answer.
    m_worker.Enqueue([=, this, requests = std::exchange(m_requests, {})] {
        for (const Request& request : requests)
            if (hasFailed || !request.isAnswered) // better half a film than none
                for (const QString& file : request.folder->ListFiles())
                    Load({file}, request.folder, request.folder->GetOrder());
    });
    SetState(VideoState::Idle);
    if (isSurprise)
        ShowMessage(Text(text::VideoProgramFailed), MessageKind::Error);
}

void TVideoCapture::SetState(VideoState state)
{
    m_state = state;
    Q_EMIT StateChanged();
}

void TVideoCapture::Bring(const QStringList& files)
{
    // Folder and order are settled here, in the main thread: by the time the job runs, the request
    // may be erased and m_order may belong to another patient. The first file decides for all, so
    // the list must not be empty.
    const Request* const request = FindRequest(files.first());
    const auto folder = request ? request->folder : nullptr;
    m_worker.Enqueue(
        [=, this, order = folder ? folder->GetOrder() : m_order] { Load(files, folder, order); });
}

// The first file, which is the same as the others in its best form. Without a folder it isn't ours.
void TVideoCapture::Load(
    const QStringList& files, const std::shared_ptr<TVideoFolder>& folder, const ScanOrder& asked)
{
    const QString& file = files.first();
    LogInformation(kLog, QStringLiteral("Loading: ") + file);
    try {
        if (!QFileInfo(file).isAbsolute() || !IsExistingFile(file))
            throw EAbort(QStringLiteral("Video file:%1 can not be found!").arg(file));
        // While the workstation ends nobody can be asked, and a file from elsewhere stays where it
        // is.
        if (!folder && (m_isEnding || !BelongsTo(file, asked.patient.GetIdentity())))
            return;
        const ScanOrder order = AsStoredNow(asked);
        const QString image = Convert(file, order);
        // Removed only after the conversion has succeeded. A file that lies in no folder of ours
        // is kept.
        if (folder)
            for (const QString& done : files)
                QFile::remove(done);
        // At the end the image remains an unsaved scan. If the user doesn't want to see it, it
        // goes straight to the database, and its file is removed once the store has taken it.
        if (m_isEnding || m_show({image}, order))
            return;
        GetDataBase()->OpenStore(order.database.file)->Store(image);
        QFile::remove(image);
    } catch (const std::exception& error) {
        // The file still exists when the conversion failed. When storing failed, it is gone
        // already and the converted image remains instead.
        if (folder && QFileInfo::exists(file))
            folder->LeaveToNextStart();
        TellOfFailure(file, error);
    }
}

void TVideoCapture::TakeOverLeft()
{
    for (const auto& folder : TVideoFolder::TakeOver())
        for (const QString& file : folder->ListFiles())
            try {
                // Nothing is shown or stored here; the results remain unsaved scans. Each file has
                // its own try, so one that can't be read doesn't keep back the others.
                Convert(file, folder->GetOrder());
                QFile::remove(file);
            } catch (const std::exception& error) {
                folder->LeaveToUser();
                TellOfFailure(file, error);
            }
    LeaveUnsavedScans(); // TScanner::BringBackUnsaved asks the user about them
}
