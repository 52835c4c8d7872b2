/*
 * Gives each disc a working folder of its own, named after the time, and removes it with the
 * object. A lock file inside tells other programs that the folder is in use. Before a new folder
 * is made, those with a lock that nobody holds are removed, which clears up after programs that
 * were killed.
 */
#include "export/discs/DiscFolder.h"

#include "foundation/services/Log.h"
#include "platform/Exception.h"
#include "platform/ProgramLock.h"

#include <QDir>
#include <QRegularExpression>

namespace {

// RemoveLeftOvers knows folders by this form, eight digits, a hyphen and six digits. Its
// expression must change along with it.
const QString kNameFormat = QStringLiteral("yyyyMMdd-HHmmss");

QString LockIn(const QString& folder)
{
    return folder + QStringLiteral("/Disc.lock");
}

// The lock goes last: without it nobody would know that the rest may go.
void RemoveContent(const QString& path, QLockFile& lock)
{
    const QDir folder(path);
    bool isGone = true;
    // Hidden and system entries count, too: a single one left would keep rmdir from removing the
    // folder.
    for (const QFileInfo& entry :
        folder.entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot)) {
        if (entry.filePath() == LockIn(path))
            continue;
        // A link to a folder is removed as a file, so its target keeps its content. After a
        // failure the loop still goes on with the other entries.
        isGone &= entry.isDir() && !entry.isSymLink() ? QDir(entry.filePath()).removeRecursively()
                                                      : QFile::remove(entry.filePath());
    }
    // Unlocking deletes the lock file, and only then is the folder empty enough for rmdir.
    lock.unlock();
    if (isGone) {
        QDir().rmdir(path);
        return;
    }
    LogError(QStringLiteral("Patient CD"), QStringLiteral("%1 can't be removed.").arg(path));
    // An empty folder counts as that of a killed program: the next disc tries again.
    if (!QFile(lock.fileName()).open(QFile::WriteOnly))
        LogError(QStringLiteral("Patient CD"), QStringLiteral("Nobody will try it again."));
}

// Makes the folder. Another disc may have been begun in the same second.
QDateTime TakeTime(const QString& parent)
{
    QDateTime time = QDateTime::currentDateTime();
    constexpr QFile::Permissions kOnlyUser = QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner;
    // mkdir fails for a name that exists, so two programs can't get the same folder. If 120000 is
    // taken, 120001 is tried. A failure without such a folder means that the parent can't be
    // written, and the loop would never end.
    while (!QDir(parent).mkdir(time.toString(kNameFormat), kOnlyUser)) {
        if (!QDir(parent).exists(time.toString(kNameFormat)))
            throw EInOutError(QStringLiteral("The folder %1 can't be written.").arg(parent));
        time = time.addSecs(1);
    }
    return time;
}

QDateTime Prepare(const QString& parent)
{
    QDir().mkpath(parent);
    TDiscFolder::RemoveLeftOvers(parent);
    return TakeTime(parent);
}

}

// The path needs the time and the lock needs the path, so the class must declare the members in
// this order.
TDiscFolder::TDiscFolder(const QString& parent)
    : m_time(Prepare(QDir::cleanPath(parent)))
    , m_path(QDir::cleanPath(parent) + u'/' + m_time.toString(kNameFormat))
    , m_lock(LockIn(m_path))
{
    if (!TryProgramLock(m_lock) || !QDir().mkdir(GetDisc()))
        throw EInOutError(QStringLiteral("The folder %1 can't be written.").arg(m_path));
}

TDiscFolder::~TDiscFolder()
{
    RemoveContent(m_path, m_lock);
}

QString TDiscFolder::GetName() const
{
    return m_time.toString(kNameFormat);
}

void TDiscFolder::RemoveLeftOvers(const QString& parent)
{
    static const QRegularExpression kName(QStringLiteral("^\\d{8}-\\d{6}$"));
    for (const QString& name : QDir(parent).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const QString path = parent + u'/' + name;
        QLockFile lock(LockIn(path));
        // The file is looked for before locking, because a folder that another program has just
        // made may not have its lock yet. A lock that is held means that the disc is still in
        // work.
        if (kName.match(name).hasMatch() && QFile::exists(lock.fileName()) && TryProgramLock(lock))
            RemoveContent(path, lock);
    }
}
