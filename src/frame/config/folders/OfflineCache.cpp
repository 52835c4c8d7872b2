#include "frame/config/folders/OfflineCache.h"

#include "foundation/services/PluginServices.h"
#include "frame/config/folders/Paths.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"

#include <QCoreApplication>
#include <QCryptographicHash>
#include <QDirIterator>
#include <QSaveFile>
#include <QTimer>

#include <filesystem>

namespace {

using FileClock = std::filesystem::file_time_type::clock;

constexpr qint64 kSpaceToLeave = 200 * 1024 * 1024; // bytes
constexpr std::chrono::minutes kCleaningInterval(10);
constexpr std::chrono::hours kDay(24);

QString CacheFolder()
{
    return GetApplication()->GetOfflineCacheDir();
}

std::filesystem::path SystemPath(const QString& path)
{
    return QFile::encodeName(path).toStdString();
}

// Tells a file from what it was before.
struct FileState
{
    std::uintmax_t size;
    FileClock::time_point time;

    QString Text() const
    {
        return QStringLiteral("%1-%2").arg(size).arg(qint64(time.time_since_epoch().count()));
    }
};

// Nothing when the file can't be reached. The time stays as the system gives it: to make it a local one would
// cost more than the look at the file.
std::optional<FileState> StateOf(const QString& file)
{
    const std::filesystem::path path = SystemPath(file);
    std::error_code noSize;
    std::error_code noTime;
    const FileState state{file_size(path, noSize), last_write_time(path, noTime)};
    return noSize || noTime ? std::nullopt : std::optional(state);
}

bool IsValid(const QString& copy)
{
    const auto state = StateOf(copy);
    return state && state->time > FileClock::now();
}

// Holds the copies of all states of a file. Settings write paths in any case and with backslashes; how the
// folder really writes itself is unknown while it can't be reached.
QString FolderOfCopies(const QString& fileName)
{
    const QFileInfo file(fileName);
    const QString source = QDir::cleanPath(file.path().replace(u'\\', u'/')).toLower();
    const QByteArray place = QCryptographicHash::hash(source.toUtf8(), QCryptographicHash::Sha1);
    return CacheFolder() + QString::fromLatin1(place.first(10).toHex()) + u'/' + file.fileName() + u'/';
}

QString CopyOf(const QString& fileName, const FileState& state)
{
    return FolderOfCopies(fileName) + state.Text() + u'/' + QFileInfo(fileName).fileName();
}

// Where routing rules put an image.
QString RoutedCopy(const QString& name)
{
    return CacheFolder() + ImageSubFolder(name) + name;
}

bool IsRouted(const QString& copy, const QString& folder)
{
    return QDir(folder).relativeFilePath(copy).indexOf(u'/') == 1;
}

}

QString TOfflineCache::AddFile(const QString& fileName, int days)
{
    const std::optional<Copy> copy = Plan(fileName, days);
    return copy && Make(*copy) ? copy->target : QString();
}

void TOfflineCache::AddLater(const QString& fileName)
{
    if (const std::optional<Copy> copy = Plan(fileName, 0))
        m_worker.Enqueue([copy] { Make(*copy); });
}

QString TOfflineCache::FindCopy(const QString& fileName)
{
    const QString name = QFileInfo(fileName).fileName();
    const auto source = IsImageFileName(name) ? StateOf(fileName) : std::nullopt;
    if (!source)
        return {};
    if (const QString copy = CopyOf(fileName, *source); IsValid(copy))
        return copy;
    const auto routed = StateOf(RoutedCopy(name));
    return routed && routed->size == source->size && routed->time >= source->time ? RoutedCopy(name)
                                                                                  : QString();
}

QStringList TOfflineCache::FindCopiesOfMissing(const QString& fileName)
{
    const QString name = QFileInfo(fileName).fileName();
    if (!IsImageFileName(name))
        return {};
    const QDir folder(FolderOfCopies(fileName));
    QStringList copies;
    for (const QString& state : folder.entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Time))
        if (const QString copy = folder.filePath(state + u'/' + name); IsValid(copy))
            copies << copy;
    if (StateOf(RoutedCopy(name)))
        copies << RoutedCopy(name);
    return copies;
}

std::optional<TOfflineCache::Copy> TOfflineCache::Plan(const QString& fileName, int days)
{
    const auto source = IsImageFileName(QFileInfo(fileName).fileName()) ? StateOf(fileName) : std::nullopt;
    if (!source)
        return {};
    const QString target = CopyOf(fileName, *source);
    if (IsValid(target) || !QDir().mkpath(CacheFolder()) || !HasSpace(CacheFolder()))
        return {};
    StartTimer();
    const int life = days > 0 ? days : GetPaths().MaxCacheFileAgeDays;
    return Copy{fileName, target, QDateTime::currentDateTimeUtc().addDays(life)};
}

// A source that changes while it is copied gives no copy of the state that the target is named after.
bool TOfflineCache::Make(const Copy& copy)
{
    QDir().mkpath(QFileInfo(copy.target).path());
    QFile source(copy.source);
    QSaveFile target(copy.target);
    if (!source.open(QFile::ReadOnly) || !target.open(QFile::WriteOnly))
        return false;
    while (!source.atEnd()) {
        const QByteArray part = source.read(1 << 20);
        if (part.isEmpty() || target.write(part) != part.size())
            return false;
    }
    const auto state = StateOf(copy.source);
    return state && CopyOf(copy.source, *state) == copy.target && target.flush()
        && target.setFileTime(copy.expires, QFile::FileModificationTime) && target.commit();
}

// This is asked for every image, but the system is asked only a few times a second.
bool TOfflineCache::HasSpace(const QString& folder)
{
    const std::lock_guard lock(m_mutex);
    const auto now = std::chrono::steady_clock::now();
    if (now - m_spaceChecked > std::chrono::milliseconds(200)) {
        m_spaceChecked = now;
        std::error_code unknown; // counts as enough: a copy that doesn't fit is dropped anyway
        m_hasSpace = std::filesystem::space(SystemPath(folder), unknown).available >= kSpaceToLeave;
    }
    return m_hasSpace;
}

void TOfflineCache::RemoveExpired(const QString& folder, int days)
{
    const auto now = FileClock::now();
    QDirIterator files(folder, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const QString path = files.next();
        const auto state = IsImageFileName(files.fileName()) ? StateOf(path) : std::nullopt;
        const int life = IsRouted(path, folder) ? days : 0; // the file time of other copies is their last day
        if (!state || now - state->time < kDay * (life + 1))
            continue;
        QFile::remove(path);
        // The folders of a copy go with it. The first that holds another stays.
        for (QString parent = QFileInfo(path).path(); parent.size() > folder.size() && QDir().rmdir(parent);)
            parent = QFileInfo(parent).path();
    }
}

void TOfflineCache::StartTimer()
{
    std::call_once(m_timerStarted, [this] {
        RunInMainThread([this] {
            auto* timer = new QTimer(qApp);
            QObject::connect(timer, &QTimer::timeout, qApp, [this] {
                m_worker.Enqueue([folder = CacheFolder(), days = GetPaths().MaxCacheFileAgeDays.Get()] {
                    RemoveExpired(folder, days);
                });
            });
            timer->start(kCleaningInterval);
        });
    });
}

void TOfflineCache::Stop()
{
    m_worker.Stop();
}

TOfflineCache& GetOfflineCache()
{
    static TOfflineCache cache;
    return cache;
}
