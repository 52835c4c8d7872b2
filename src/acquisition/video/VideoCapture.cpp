#include "acquisition/video/VideoCapture.h"

#include "acquisition/images/DicomScan.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/ini/IniFile.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/VideoWindowSettings.h"
#include "frame/link/InstalledProgram.h"
#include "frame/services/ServiceAccessors.h"
#include "import/DicomConversion.h"
#include "import/UnsavedScans.h"
#include "platform/AnsiText.h"
#include "platform/MainThread.h"

#include <QDir>

namespace {

const QString kLog = QStringLiteral("VIDEOLOG");

QString PathOf(const char* name)
{
    return DataPath(QStringLiteral("Video/") + QLatin1String(name));
}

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
QString TakeOver(const QString& file, const ScanOrder& order)
{
    const QString target = NewUnsavedScan(order.database.file);
    if (CanBeConverted(file)) {
        ConvertToDicom(file, order.patient, target, order.study);
    } else {
        TDicomObject image;
        image.LoadFromFile(file, {.raiseErrors = true});
        SetIdentity(image.Data(), order);
        image.SaveToFile(target);
    }
    if (QFileInfo(file).canonicalPath() == QFileInfo(GetApplication()->GetTempDir()).canonicalFilePath())
        QFile::remove(file);
    return target;
}

}

std::vector<Camera> ListCameras()
{
    std::vector<Camera> cameras;
    const TIniFile settings = TIniFile::Load(PathOf("Korvuvideomodule.zvm"));
    for (const QString& name : settings.Sections())
        cameras.push_back(
            {name, IsYes(settings.Value(name, QStringLiteral("Device Found")).value_or(QString()))});
    return cameras;
}

TVideoCapture::TVideoCapture(Show show)
    : m_show(std::move(show))
{
}

TVideoCapture::~TVideoCapture()
{
    Finalize();
}

void TVideoCapture::Finalize()
{
    if (m_program) {
        m_program->disconnect(this);
        delete std::exchange(m_program, nullptr); // ends it
    }
    m_worker.Stop();
}

bool TVideoCapture::MayEnd()
{
    return (m_state == VideoState::Idle && m_worker.IsIdle()) || AskOkCancel(Text(text::VideoIsRunning));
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
        VideoCommand command = PrepareCapture(QStringLiteral("OPEN"), order, false);
        command.mediaType = command.isVideo = QStringLiteral("X");
        StartProgram(program, {program});
        return BeginWith(command, VideoState::External);
    }
    if (ListCameras().empty()) {
        if (AskYesNo(Text(text::NoCameraSetUp)))
            StartProgram(program, {}); // without an argument it lets the user set one up
        return;
    }
    if (!IsFound(settings.ConfigurationName))
        return ShowMessage(Text(text::CameraNotFound).arg(settings.ConfigurationName));
    StartProgram(program, {QStringLiteral("-")}); // it gets commands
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
    m_received.clear();
    m_pictures.clear();
    m_recorded.clear();
    m_program = new QProcess(this);
    m_program->setStandardErrorFile(QProcess::nullDevice());
    m_program->setWorkingDirectory(QFileInfo(program).path());
    connect(
        m_program, &QProcess::readyReadStandardOutput, this, [this] { Guarded([this] { ReadAnswers(); }); });
    connect(m_program, &QProcess::finished, this, &TVideoCapture::Ended);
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

VideoCommand TVideoCapture::PrepareCapture(const QString& command, const ScanOrder& order, bool isVideo) const
{
    const auto& settings = Config<TVideoWindowSettings>();
    const bool isLocal = settings.CaptureLocallyInsteadOfUsingSwitch;
    const auto yesOrNo = [](bool isYes) { return isYes ? QStringLiteral("Y") : QStringLiteral("N"); };
    const QString tagFile = PathOf(isLocal ? "tagfile2.txt" : "tagfile3.txt");
    QStringList lines = MakeTagLines(order, isVideo);
    for (QString& line : lines)
        line = AnsiToText(TextToAnsi(line)); // the program knows no other characters
    WriteTextFile(tagFile, lines);
    const QString folder = QDir(GetApplication()->GetTempDir()).absolutePath();
    QDir().mkpath(folder);
    return {.command = command,
        .camera = settings.ConfigurationName,
        .mediaType = isVideo ? QStringLiteral("MPEG") : QStringLiteral("BMP"),
        .isGrey = yesOrNo(!isVideo && !settings.ColorImagesInsteadOfGray),
        .isVideo = yesOrNo(isVideo),
        .tagFile = tagFile,
        .folder = folder};
}

void TVideoCapture::TakeImage(const ScanOrder& order)
{
    const QString command = QStringLiteral("GET");
    Send(MakeRecord(PrepareCapture(command, order, false)), command);
    m_order = order;
    m_pictures.push_back(order);
}

void TVideoCapture::StartRecording(const ScanOrder& order)
{
    if (m_state != VideoState::Preview)
        return;
    const QString command = QStringLiteral("CAPTURE");
    Send(MakeRecord(PrepareCapture(command, order, true)), command);
    m_order = order;
    m_recorded.push_back(order);
    SetState(VideoState::Recording);
}

void TVideoCapture::StopRecording()
{
    if (m_state != VideoState::Recording)
        return;
    const VideoCommand preview{
        .command = QStringLiteral("PREVIEW"), .camera = Config<TVideoWindowSettings>().ConfigurationName};
    Send(MakeShort(QStringLiteral("STOP")), QStringLiteral("STOP"));
    Send(MakeRecord(preview), preview.command);
    SetState(VideoState::Preview);
}

void TVideoCapture::Close()
{
    constexpr std::chrono::seconds kPatience(15); // it may still write a film
    if (m_state == VideoState::Idle || m_state == VideoState::Closing)
        return;
    const QString command = QStringLiteral("CLOSE");
    if (m_state == VideoState::Recording)
        Send(MakeShort(QStringLiteral("STOP")), QStringLiteral("STOP"));
    if (m_state == VideoState::External) {
        VideoCommand close = PrepareCapture(command, m_order, false);
        close.mediaType = close.isVideo = QStringLiteral("X");
        Send(MakeRecord(close), command);
    } else {
        Send(MakeShort(command), command);
    }
    SetState(VideoState::Closing);
    QTimer::singleShot(kPatience, m_program, &QProcess::kill);
}

void TVideoCapture::ReadAnswers()
{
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
    const quint32 kind = message.kind & kKindMask;
    const QString file = QString::fromUtf8(message.data.constData()); // up to its zero
    const auto takeOrder = [this](std::deque<ScanOrder>& asked) {
        const ScanOrder order = asked.empty() ? m_order : asked.front();
        if (!asked.empty())
            asked.pop_front();
        return order;
    };
    if (kind == VideoMessage::kImageIsReady)
        Bring(file, takeOrder(m_pictures));
    else if (kind == VideoMessage::kVideoIsReady
        && std::ranges::find(m_films, file, &Film::file) == m_films.end())
        m_films.push_back({file, takeOrder(m_recorded)});
}

// Killed or not: now its films are whole.
void TVideoCapture::Ended()
{
    if (!m_program)
        return;
    const bool hasFailed = m_state != VideoState::Closing
        && (m_program->exitStatus() == QProcess::CrashExit || m_program->exitCode() != 0);
    std::exchange(m_program, nullptr)->deleteLater();
    for (const auto& [file, order] : std::exchange(m_films, {})) {
        const QFileInfo film(file);
        const QString object = film.path() + u'/' + film.completeBaseName() + QStringLiteral(".dcm");
        Bring(QFileInfo::exists(object) ? object : file, order);
    }
    SetState(VideoState::Idle);
    if (hasFailed)
        ShowMessage(Text(text::VideoProgramFailed));
}

void TVideoCapture::SetState(VideoState state)
{
    m_state = state;
    Q_EMIT StateChanged();
}

void TVideoCapture::Bring(const QString& file, const ScanOrder& order)
{
    LogInformation(kLog, QStringLiteral("Loading: ") + file);
    m_worker.Enqueue([this, file, order] {
        try {
            if (!QFileInfo(file).isAbsolute() || !IsExistingFile(file))
                throw EAbort(QStringLiteral("Video file:%1 can not be found!").arg(file));
            const QString image = TakeOver(file, order);
            if (!m_show({image}, order))
                QFile::remove(image);
        } catch (const std::exception& error) {
            const QString text = QStringLiteral("Video file: %1 could not be loaded!. Exception:%2")
                                     .arg(file, QString::fromUtf8(error.what()));
            LogError(kLog, text);
            RunInMainThread([text] { ShowMessage(text, MessageKind::Error); });
        }
    });
}
