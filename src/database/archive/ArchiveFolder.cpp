/*
 * Finds the studies and images that are old enough to archive, and helps to move their files
 * without loss. A lock file keeps a second run out of the folder. Around the removal of an image,
 * its companion files are copied first and the old ones deleted afterwards; both steps work out
 * the same list of moves anew from the image path. Copies can be compared with their originals on
 * the disk, and work can be spread over threads.
 */
#include "database/archive/ArchiveFolder.h"

#include "data/container/PatientTree.h"
#include "database/archive/ArchiveErrors.h"
#include "database/connection/FixedConnectionPool.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/DataContainer.h"
#include "interfaces/ImageNames.h"
#include "platform/MainThread.h"
#include "platform/ProgramLock.h"
#include "platform/Worker.h"

#include <QDir>
#include <QFileInfo>
#include <QThread>

#include <fcntl.h>
#include <unistd.h>

namespace {

// The companion files that have to move with the image: where they are, and where they are looked for when it
// is elsewhere.
std::vector<std::pair<QString, QString>> MovingCompanions(
    const QString& imagePath, const ImageDatabase& database)
{
    const QFileInfo image(imagePath);
    const QString folder = database.pictures + ImageSubFolder(image.fileName());
    std::vector<std::pair<QString, QString>> moving;
    for (const Companion companion : {Companion::ViewSettings, Companion::Measurements}) {
        const QString name = CompanionFileName(image.fileName(), companion);
        const QString old = image.path() + u'/' + name;
        // A companion that already lies in its place must not be listed: old and kept would be one
        // file, and RemoveOldCompanions would delete the only copy.
        if (QDir::cleanPath(old) != QDir::cleanPath(folder + name) && QFile::exists(old))
            moving.emplace_back(old, folder + name);
    }
    return moving;
}

}

TArchiveLock::TArchiveLock(const QString& folder)
    : m_file(folder + QStringLiteral("Archive.lock"))
{
    if (!QDir().mkpath(folder))
        throw EArchiveException(QStringLiteral("Failed to create directory. \"%1\"").arg(folder));
    // A killed program may hold it up a few seconds longer.
    bool isLocked = TryProgramLock(m_file);
    // Up to 30 more tries, 100 ms apart, so a caller may be held up for about three seconds.
    for (int i = 0; !isLocked && i < 30; ++i) {
        QThread::msleep(100);
        isLocked = TryProgramLock(m_file);
    }
    if (isLocked)
        return;
    // LockFailedError means that somebody else holds the lock; other errors come from the folder
    // or the file itself.
    if (m_file.error() != QLockFile::LockFailedError)
        throw EArchiveException(QStringLiteral("The folder can't be written. \"%1\"").arg(folder));
    qint64 process = 0;
    QString host, program;
    m_file.getLockInfo(&process, &host, &program);
    throw EArchiveException(QStringLiteral("The archive is being used by the workstation %1.").arg(host));
}

std::vector<OldStudy> FindOldStudies(const QString& databaseFile, QDate before, const QString& imageCondition)
{
    // The condition becomes part of the SQL inside the subquery, where the image goes by the alias
    // inst. The day itself is excluded, and a study without a date never matches.
    TSqlQuery query(GetConnection(databaseFile),
        QStringLiteral(
            "SELECT stud.id, pat.id, pat.tag00100010, pat.tag00100020, stud.tag0020000D, stud.tag00081030, "
            "stud.tag00080020 FROM dicstud stud JOIN dicpat pat ON pat.id = stud.dicpatid "
            "WHERE stud.tag00080020 < :before AND EXISTS (SELECT inst.id FROM dicinstance inst "
            "WHERE inst.dicstudid = stud.id AND %1)")
            .arg(imageCondition));
    query.Bind("before", before).Exec();
    std::vector<OldStudy> studies;
    while (query.Next())
        studies.push_back({query.GetInt(0), query.GetInt(1), query.GetText(2), query.GetText(3),
            query.GetText(4), query.GetText(5), query.GetDateTime(6).date()});
    // Within a day the studies of one patient stay together, and the id makes the order the same
    // on every run.
    std::ranges::sort(studies, {},
        [](const OldStudy& study) { return std::tuple(study.date, study.patientDBID, study.id); });
    return studies;
}

std::vector<OldImage> FindImagesOf(
    const QString& databaseFile, const OldStudy& study, const QString& imageCondition)
{
    TSqlQuery query(GetConnection(databaseFile),
        QStringLiteral("SELECT inst.id, ser.seriesfilename, inst.fileext, inst.tag00080018 "
                       "FROM dicinstance inst JOIN dicseries ser ON ser.id = inst.dicserid "
                       "WHERE inst.dicstudid = :study AND %1")
            .arg(imageCondition));
    query.Bind("study", study.id).Exec();
    std::vector<OldImage> images;
    while (query.Next())
        images.push_back({query.GetInt(0), InstanceFileName(query.GetText(1), query.GetInt(2)),
            query.GetText(3), study.studyInstanceUID});
    std::ranges::sort(images, {}, &OldImage::name);
    return images;
}

bool IsStudyLoaded(const QString& studyInstanceUID)
{
    bool isLoaded = false;
    // The result is written through a reference and read right afterwards, so the call has to be
    // finished when Synchronize returns. Without a data container nothing counts as loaded.
    Synchronize([&] {
        const auto container = FindService<IDataContainer2>();
        const int key = GetIDService().GetStudyKey(studyInstanceUID);
        isLoaded = container
            && !container
                    ->SelectInstances([key](const TInstance& image) { return image.GetKeys().study == key; })
                    .empty();
    });
    return isLoaded;
}

void KeepCompanions(const QString& imagePath, const ImageDatabase& database)
{
    // Only copies, so the old files are still there if a later step fails. The first failure ends
    // the loop, and the image must then stay where it is.
    for (const auto& [old, kept] : MovingCompanions(imagePath, database)) {
        QDir().mkpath(QFileInfo(kept).path());
        if (!CopyFileOver(old, kept))
            throw EInOutError(QStringLiteral("The file %1 can't be copied to %2.").arg(old, kept));
    }
}

void RemoveOldCompanions(const QString& imagePath, const ImageDatabase& database)
{
    // An old companion goes only if its counterpart exists at the new place; otherwise it may be
    // the last one and is left alone.
    for (const auto& [old, kept] : MovingCompanions(imagePath, database))
        if (QFile::exists(kept))
            QFile::remove(old);
}

bool IsSameOnDisk(const QString& original, const QString& copy)
{
    constexpr qint64 kBlock = 1 << 20;
    QFile first(original);
    QFile second(copy);
    // The copy is flushed first because the advice below drops only pages that are already
    // written. Without both, the comparison could be served from memory. A file that can't be
    // opened or flushed counts as different.
    if (!first.open(QFile::ReadOnly | QFile::Unbuffered) || !second.open(QFile::ReadOnly | QFile::Unbuffered)
        || first.size() != second.size() || fsync(second.handle()) != 0)
        return false;
    posix_fadvise(second.handle(), 0, 0, POSIX_FADV_DONTNEED);
    qint64 compared = 0;
    while (compared < first.size()) {
        const QByteArray block = first.read(kBlock);
        // An empty block before the end is a read error, and would otherwise loop forever. A file
        // of 2.5 MiB takes three rounds: 1, 1 and 0.5 MiB.
        if (block.isEmpty() || second.read(block.size()) != block)
            return false;
        compared += block.size();
    }
    return true;
}

// The threads draw their numbers from one shared counter, so a slow item doesn't hold up the
// others. The function is called from several threads at once and has to cope with that.
void ForEachInBackground(int count, const std::function<void(int)>& work)
{
    std::atomic<int> next = 0;
    std::mutex mutex;
    std::exception_ptr error;
    const auto run = [&] {
        PrepareWorkerThread(QStringLiteral("Archive"), WorkerPriority::Low);
        for (int i = next++; i < count; i = next++) {
            try {
                work(i);
            } catch (...) {
                const std::lock_guard lock(mutex);
                // Setting the counter to the count stops further items, while those already begun
                // run to their end. If several fail, the last exception stored is the one that is
                // raised.
                error = std::current_exception();
                next = count;
            }
        }
    };
    {
        // Leaving this block joins the threads, so the error can be read below without the mutex.
        // Three items on eight cores start three threads.
        std::vector<std::jthread> threads;
        for (int i = 0; i < std::min<int>(count, std::thread::hardware_concurrency()); ++i)
            threads.emplace_back(run);
    }
    if (error)
        std::rethrow_exception(error);
}
