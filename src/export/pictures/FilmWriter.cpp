/*
 * Writes films by piping raw pictures into an ffmpeg process. The constructor starts it on a
 * hidden part file, WriteFrame feeds it picture by picture, and Finish closes the pipe, waits for
 * the end and gives the file its final name. RaiseFailure turns the error output of the process
 * into an exception. The destructor kills a process that still runs and removes the part file, so
 * a film exists under its name only after Finish succeeded.
 */
#include "export/pictures/FilmWriter.h"

#include "export/ExportTexts.h"
#include "frame/config/viewer/ImageExportConfig.h"

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>
#include <QUuid>

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <sys/prctl.h>
#include <unistd.h>

namespace {

// GetFilmCodec takes the entries 0 and 1 by their position, so the order matters. The arguments
// are split at each space, so no single argument may contain one, and a double space would make an
// empty argument.
constexpr FilmCodec kCodecs[] = {
    {text::Uncompressed, "DIB ", "-c:v rawvideo -pix_fmt bgr24 -vf vflip -flipped_raw_rgb 1"},
    {text::MotionJpeg, "MJPG", "-c:v mjpeg -pix_fmt yuvj420p -q:v 3"},
    {text::Mpeg4, "XVID", "-c:v mpeg4 -vtag XVID -pix_fmt yuv420p -q:v 3"},
};

// The film has another name until it is finished, so that nobody takes a part of it for the film.
QString PartFileOf(const QString& fileName)
{
    // The part lies in the folder of the film, so that the renaming in Finish stays within one
    // file system.
    return QFileInfo(fileName).path()
        + QStringLiteral("/.%1.part").arg(QUuid::createUuid().toString(QUuid::Id128));
}

// Removes unfinished films of programs that were killed. Nobody sees them, but they may fill the disk.
void RemoveLeftParts(const QDir& folder)
{
    // Must fit what PartFileOf builds: Id128 gives 32 hexadecimal digits without braces or dashes.
    // Other hidden files don't match and are left alone.
    static const QRegularExpression part(QStringLiteral("^\\.[0-9a-f]{32}\\.part$"));
    // A film of yesterday isn't being written any more.
    const QDateTime yesterday = QDateTime::currentDateTime().addDays(-1);
    for (const QFileInfo& file : folder.entryInfoList(QDir::Files | QDir::Hidden))
        if (part.match(file.fileName()).hasMatch() && file.lastModified() < yesterday)
            QFile::remove(file.filePath());
}

}

std::span<const FilmCodec> FilmCodecs()
{
    return kCodecs;
}

const FilmCodec& GetFilmCodec()
{
    constexpr int kNamed = 2;
    const int type = ImageExportConfig().CompressionType;
    if (type == 0)
        return kCodecs[0];
    const QString name = ImageExportConfig().FixedCompressionType;
    // Only type 2 looks at the name. Other types except 0, and names that aren't found, lead to
    // Motion JPEG. Trimming lets "DIB" find "DIB ", but case counts, so "xvid" finds nothing.
    const auto named = std::ranges::find_if(kCodecs, [&](const FilmCodec& codec) {
        return type == kNamed && name.trimmed() == QString::fromLatin1(codec.fourCC).trimmed();
    });
    return named == std::end(kCodecs) ? kCodecs[1] : *named;
}

TFilmWriter::TFilmWriter(const QString& fileName, QSize size, int framesPerSecond, const FilmCodec& codec)
    : m_fileName(fileName)
    , m_size(size)
    , m_partFile(PartFileOf(fileName))
{
    const QDir folder = QFileInfo(fileName).dir();
    folder.mkpath(QStringLiteral("."));
    RemoveLeftParts(folder);
    // Raw video has no header, so the layout, size and rate must be told before the input. The
    // layout bgr0 is that of QImage::Format_RGB32 in the memory of a little-endian machine, which
    // WriteFrame sends.
    QStringList arguments = {"-loglevel", "error", "-f", "rawvideo", "-pix_fmt", "bgr0", "-s",
        QStringLiteral("%1x%2").arg(size.width()).arg(size.height()), "-framerate",
        QString::number(framesPerSecond), "-i", "-"};
    // Without "file:" a colon in the name would stand for a protocol.
    arguments << QString::fromLatin1(codec.arguments).split(u' ') << "-f"
              << "avi" << QStringLiteral("file:") + m_partFile;
    m_program.setStandardOutputFile(QProcess::nullDevice());
    // This runs in the child between fork and exec, where only simple system calls are allowed: no
    // allocation and no Qt. The pipe is shared, so enlarging it at this end serves the writing end
    // too.
    m_program.setChildProcessModifier([] {
        constexpr int kPipeSize = 1 << 20; // a usual pipe holds only the 60th part of a frame
        fcntl(STDIN_FILENO, F_SETPIPE_SZ, kPipeSize);
        prctl(PR_SET_PDEATHSIG, SIGKILL); // the program ends with the thread that writes the film
    });
    m_program.start(QStringLiteral("ffmpeg"), arguments);
    if (!m_program.waitForStarted())
        throw Exception(QStringLiteral("ffmpeg: ") + m_program.errorString());
}

TFilmWriter::~TFilmWriter()
{
    // Still running here means that the film was given up. The wait makes sure that the process
    // can't write to the file when it is removed.
    if (m_program.state() != QProcess::NotRunning) {
        m_program.kill();
        m_program.waitForFinished(-1);
    }
    // After a successful Finish nothing has this name any more, and the call has no effect.
    QFile::remove(m_partFile);
}

void TFilmWriter::RaiseFailure()
{
    m_program.waitForFinished(-1);
    // The wait above lets the error output become complete. The name of the part file is replaced
    // by the one the user knows, and only the last line is shown.
    const QString reason = QString::fromLocal8Bit(m_program.readAllStandardError())
                               .trimmed()
                               .replace(QStringLiteral("file:") + m_partFile, m_fileName);
    throw EInOutError(reason.isEmpty() ? m_program.errorString() : reason.section(u'\n', -1));
}

void TFilmWriter::WriteFrame(const QImage& picture)
{
    const QImage frame = picture.convertToFormat(QImage::Format_RGB32);
    if (frame.size() != m_size)
        throw Exception(QStringLiteral("The picture hasn't the size of the film."));
    // RGB32 takes four bytes a pixel, so its lines need no padding and the picture can go as one
    // block.
    m_program.write(reinterpret_cast<const char*>(frame.constBits()), frame.sizeInBytes());
    // Waiting until the pipe has taken the whole frame keeps frames from piling up in memory when
    // encoding is slower than rendering.
    while (m_program.bytesToWrite() > 0)
        if (!m_program.waitForBytesWritten(-1))
            RaiseFailure();
}

void TFilmWriter::Finish()
{
    // The end of the input tells ffmpeg to complete the file; without it the wait below wouldn't
    // end.
    m_program.closeWriteChannel();
    m_program.waitForFinished(-1);
    if (m_program.exitStatus() != QProcess::NormalExit || m_program.exitCode() != 0)
        RaiseFailure();
    std::error_code error;
    // This replaces a former film in one step, whereas QFile::rename refuses when the target
    // exists.
    std::filesystem::rename(m_partFile.toStdString(), m_fileName.toStdString(), error);
    if (error)
        throw EInOutError(QString::fromStdString(error.message()));
}
