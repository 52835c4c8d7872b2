/*
 * Answers questions about the drive under a path from what the system knows of its mounts.
 * GetDriveKind remembers the answers of FindDriveKind by device number, shared by all threads
 * under a mutex. FreeSpace and IsDriveMissing keep nothing and ask anew at each call.
 */
#include "platform/Drive.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStorageInfo>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <mntent.h>
#include <mutex>
#include <sys/stat.h>
#include <unordered_map>

namespace {

using Clock = std::chrono::steady_clock;

template <std::size_t N> bool IsOneOf(const QByteArray& type, const char* const (&types)[N])
{
    return std::ranges::any_of(types, [&](const char* one) { return type == one; });
}

DriveKind FindDriveKind(const QString& path)
{
    const QStorageInfo drive(path);
    const QByteArray type = drive.fileSystemType();
    if (IsOneOf(type,
            {"nfs", "nfs4", "cifs", "smb3", "smbfs", "ncpfs", "afs", "9p", "ceph", "fuse.sshfs",
                "fuse.glusterfs", "fuse.gvfsd-fuse", "davfs", "fuse.davfs2"}))
        return DriveKind::Remote;
    if (IsOneOf(type, {"iso9660", "udf"}))
        return DriveKind::Optical;

    // The system's description of the drive tells the bus it hangs on:
    // /sys/devices/.../usb1/.../block/sdb/sdb1
    const QString name =
        QFileInfo(QString::fromLocal8Bit(drive.device())).canonicalFilePath().section(u'/', -1);
    // For /dev/sdb1 the name is "sdb1", and its link here leads to the path with the bus. A file
    // system without a device file, such as tmpfs, leaves the name empty and counts as Fixed.
    const QString device = QFileInfo(QStringLiteral("/sys/class/block/") + name).canonicalFilePath();
    return !name.isEmpty() && device.contains(QLatin1String("/usb")) ? DriveKind::Removable
                                                                     : DriveKind::Fixed;
}

}

DriveKind GetDriveKind(const QString& path)
{
    struct Answer
    {
        DriveKind kind;
        Clock::time_point time;
    };
    static std::mutex mutex;
    static std::unordered_map<dev_t, Answer> answers;

    struct stat place;
    // Costs one stat per call, even for a known drive. A path that doesn't exist is taken as
    // Fixed, and nothing is remembered.
    if (stat(QFile::encodeName(path).constData(), &place) != 0)
        return DriveKind::Fixed;
    const Clock::time_point now = Clock::now();
    {
        const std::lock_guard lock(mutex);
        const auto known = answers.find(place.st_dev);
        if (known != answers.end() && now - known->second.time < std::chrono::seconds(10))
            return known->second.kind;
    }
    // Found out without the lock, so that a slow drive doesn't hold up questions about others. Two
    // threads may do this work twice; the later answer stays.
    const Answer answer{FindDriveKind(path), now};
    const std::lock_guard lock(mutex);
    answers[place.st_dev] = answer;
    return answer.kind;
}

std::optional<std::int64_t> FreeSpace(const QString& folder)
{
    QString place = QDir::cleanPath(folder);
    // Climbs to the nearest folder that exists: /data/new/a is measured at /data when "new" is
    // missing. Ends at "/" or "." at the latest.
    while (!QFileInfo::exists(place) && place.size() > 1)
        place = QFileInfo(place).path();
    std::error_code error;
    const auto space = std::filesystem::space(QFile::encodeName(place).toStdString(), error);
    return error ? std::nullopt : std::optional(static_cast<std::int64_t>(space.available));
}

bool IsDriveMissing(const QString& folder, const QString& table)
{
    const std::unique_ptr<FILE, int (*)(FILE*)> entries(
        setmntent(QFile::encodeName(table).constData(), "r"), endmntent);
    if (!entries)
        return false;
    const QString place = QFileInfo(folder).canonicalFilePath() + u'/';
    QString expected;
    mntent entry;
    char texts[4096];
    while (getmntent_r(entries.get(), &entry, texts, sizeof texts)) {
        // The slash at both ends keeps /mnt/pic from matching /mnt/pictures. The longest match
        // wins, so /mnt/archive goes before /mnt.
        const QString drive = QDir::cleanPath(QFile::decodeName(entry.mnt_dir)) + u'/';
        if (place.startsWith(drive) && drive.size() > expected.size())
            expected = drive;
    }
    // With /mnt/archive expected but not mounted, the root is "/" and the answer true. A drive
    // mounted further down also passes as present. Without a matching entry, expected is empty and
    // the answer false.
    return !(QStorageInfo(folder).rootPath() + u'/').startsWith(expected);
}
