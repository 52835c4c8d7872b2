#include "frame/config/folders/OfflineCache.h"

#include "foundation/services/PluginServices.h"
#include "frame/config/folders/Paths.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"

#include <QCoreApplication>
#include <QDirIterator>
#include <QSaveFile>
#include <QTimer>

#include <filesystem>

namespace {

constexpr qint64 kSpaceToLeave = 200 * 1024 * 1024; // bytes
constexpr std::chrono::minutes kCleaningInterval(10);

QString CacheFolder()
{
    return GetApplication()->GetOfflineCacheDir();
}

// Without a way through local time, which costs more than the look at the file.
bool ExpiresBefore(const QString& copy, std::filesystem::file_time_type time)
{
    std::error_code error;
    const auto expires = std::filesystem::last_write_time(QFile::encodeName(copy).toStdString(), error);
    return error || expires <= time;
}

bool CopyFile(const QString& from, const QString& to, const QDateTime& time)
{
    QFile source(from);
    QSaveFile target(to);
    if (!source.open(QFile::ReadOnly) || !target.open(QFile::WriteOnly))
        return false;
    while (!source.atEnd()) {
        const QByteArray part = source.read(1 << 20);
        if (part.isEmpty() || target.write(part) != part.size())
            return false;
    }
    return target.flush() && target.setFileTime(time, QFile::FileModificationTime) && target.commit();
}

}

QString TOfflineCache::AddFile(const QString& fileName, int days)
{
    const std::optional<Copy> copy = Plan(fileName, days);
    return copy && CopyFile(copy->source, copy->target, copy->expires) ? copy->target : QString();
}

void TOfflineCache::AddLater(const QString& fileName)
{
    if (const std::optional<Copy> copy = Plan(fileName, 0))
        m_worker.Enqueue([copy] { CopyFile(copy->source, copy->target, copy->expires); });
}

std::optional<TOfflineCache::Copy> TOfflineCache::Plan(const QString& fileName, int days)
{
    const QString name = QFileInfo(fileName).fileName();
    if (!IsImageFileName(name))
        return {};
    const QString folder = CacheFolder() + ImageSubFolder(name);
    const QString target = folder + name;
    if (QFile::exists(target) && !IsExpired(target))
        return {};
    if (!QDir().mkpath(folder) || !HasSpace(folder))
        return {};
    StartTimer();
    const int life = days > 0 ? days : GetPaths().MaxCacheFileAgeDays;
    return Copy{fileName, target, QDateTime::currentDateTimeUtc().addDays(life)};
}

// Asked for every image, but the system only a few times a second.
bool TOfflineCache::HasSpace(const QString& folder)
{
    const std::lock_guard lock(m_mutex);
    const auto now = std::chrono::steady_clock::now();
    if (now - m_spaceChecked > std::chrono::milliseconds(200)) {
        m_spaceChecked = now;
        std::error_code unknown; // counts as enough: a copy that doesn't fit is dropped anyway
        m_hasSpace = std::filesystem::space(QFile::encodeName(folder).toStdString(), unknown).available
            >= kSpaceToLeave;
    }
    return m_hasSpace;
}

bool TOfflineCache::IsExpired(const QString& copy)
{
    return ExpiresBefore(copy, std::filesystem::file_time_type::clock::now());
}

void TOfflineCache::RemoveExpired(const QString& folder)
{
    const auto dayAgo = std::filesystem::file_time_type::clock::now() - std::chrono::hours(24);
    QDirIterator files(folder, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        files.next();
        if (IsImageFileName(files.fileName()) && ExpiresBefore(files.filePath(), dayAgo))
            QFile::remove(files.filePath());
    }
}

void TOfflineCache::StartTimer()
{
    std::call_once(m_timerStarted, [this] {
        RunInMainThread([this] {
            auto* timer = new QTimer(qApp);
            QObject::connect(timer, &QTimer::timeout, qApp,
                [this] { m_worker.Enqueue([folder = CacheFolder()] { RemoveExpired(folder); }); });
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
