/*
 * Keeps one temporary folder per video study, with a lock file, a text that names the study, and
 * the capture program's files beside them. The public constructor makes it, and the destructor
 * removes it unless it is to be left. TakeOver opens what earlier runs left through the private
 * constructor, and passes over folders that are locked, still written or without the study's text.
 */
#include "acquisition/video/VideoFolder.h"

#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/ProgramLock.h"

#include <QDir>
#include <QTemporaryDir>

namespace {

const QString kImages = QStringLiteral("/Images");
const QString kStudy = QStringLiteral("/Study.txt"); // the database and the study's number there

std::unique_ptr<QLockFile> LockOf(const QString& folder)
{
    return std::make_unique<QLockFile>(folder + QStringLiteral("/Workstation.lock"));
}

QFileInfoList FilesIn(const QString& path)
{
    // Reversed turns Qt's newest first into oldest first, so last() is the newest file, on which
    // IsStillWritten relies.
    return QDir(path).entryInfoList(QDir::Files | QDir::Hidden, QDir::Time | QDir::Reversed);
}

// Whether somebody still writes the file: the program may outlive the workstation that has started it.
bool IsStillWritten(const QString& path)
{
    constexpr int kSecondsOfRest = 3;
    const QFileInfoList files = FilesIn(path);
    // Written 2 seconds ago counts as busy, 3 seconds ago as at rest. Without abs, a file dated an
    // hour ahead would give -3600 and seem busy for that hour.
    return !files.isEmpty()
        && std::abs(files.last().lastModified().secsTo(QDateTime::currentDateTime())) < kSecondsOfRest;
}

}

QString DicomObjectOf(const QString& film)
{
    const QFileInfo file(film);
    // Cuts the last suffix alone: "film.1.avi" gives "film.1.dcm", and a .dcm file gives itself.
    return file.path() + u'/' + file.completeBaseName() + QStringLiteral(".dcm");
}

TVideoFolder::TVideoFolder(const ScanOrder& order)
    : m_order(order)
{
    const QString temporary = QDir(GetApplication()->GetTempDir()).absolutePath();
    QDir().mkpath(temporary);
    QTemporaryDir folder(temporary + QStringLiteral("/Video-XXXXXX"));
    m_folder = folder.path();
    m_lock = LockOf(m_folder);
    QFile study(m_folder + kStudy);
    const QByteArray text = order.database.file.toUtf8() + '\n' + QByteArray::number(order.study.id);
    // The lock comes before the study's text, without which TakeOver ignores a folder, so no other
    // start can grab a half-made one. flush shows a full disk here.
    if (!folder.isValid() || !TryProgramLock(*m_lock) || !QDir().mkpath(GetPath())
        || !study.open(QFile::WriteOnly) || study.write(text) != text.size() || !study.flush())
        throw EInOutError(QStringLiteral("The folder %1 can't be written.").arg(temporary));
    folder.setAutoRemove(false);
}

TVideoFolder::TVideoFolder(const QString& folder, std::unique_ptr<QLockFile> lock)
    : m_folder(folder)
    , m_lock(std::move(lock))
{
    QFile study(folder + kStudy);
    if (!study.open(QFile::ReadOnly))
        throw EInOutError(QStringLiteral("The file %1 can't be read.").arg(study.fileName()));
    // "/data/main.db" and "42" on two lines give the file and study 42; ReadAgain then works from
    // these two.
    const QStringList lines = QString::fromUtf8(study.readAll()).split(u'\n');
    m_order.database.file = lines.first();
    m_order.study.id = lines.last().toInt();
    m_order = ReadAgain(m_order);
}

TVideoFolder::~TVideoFolder()
{
    m_lock->unlock();
    if (!m_isLeft)
        QDir(m_folder).removeRecursively();
}

void TVideoFolder::LeaveToUser()
{
    m_isLeft = true;
    QFile::remove(m_folder + kStudy); // so no later start asks about this folder
}

QString TVideoFolder::GetTagFile() const
{
    return m_folder + QStringLiteral("/tagfile.txt");
}

QString TVideoFolder::GetPath() const
{
    return m_folder + kImages;
}

bool TVideoFolder::Holds(const QString& file) const
{
    // The slashes at both ends keep "Video-ab2" from passing as part of "Video-ab".
    return (QFileInfo(file).canonicalPath() + u'/').startsWith(QDir(m_folder).canonicalPath() + u'/');
}

QStringList TVideoFolder::ListFiles() const
{
    QStringList files;
    for (const QFileInfo& file : FilesIn(GetPath()))
        if (const QString object = DicomObjectOf(file.filePath());
            file.filePath() == object || !QFileInfo::exists(object))
            files += file.filePath();
    return files;
}

qint64 TVideoFolder::CountBytes() const
{
    qint64 bytes = 0;
    for (const QFileInfo& file : FilesIn(GetPath()))
        bytes += file.size();
    return bytes;
}

std::vector<std::unique_ptr<TVideoFolder>> TVideoFolder::TakeOver()
{
    std::vector<std::unique_ptr<TVideoFolder>> folders;
    const QDir temporary(GetApplication()->GetTempDir());
    for (const QString& name : temporary.entryList({QStringLiteral("Video-*")}, QDir::Dirs)) {
        const QString folder = temporary.absoluteFilePath(name);
        auto lock = LockOf(folder);
        // The lock is tried last, so it is taken just for folders that will be opened.
        if (!QFileInfo::exists(folder + kStudy) || IsStillWritten(folder + kImages) || !TryProgramLock(*lock))
            continue;
        try {
            folders.emplace_back(new TVideoFolder(folder, std::move(lock)));
        } catch (const Exception& error) {
            LogError(QStringLiteral("VIDEOLOG"), folder + QStringLiteral(": ") + error.Message());
        }
    }
    return folders;
}
