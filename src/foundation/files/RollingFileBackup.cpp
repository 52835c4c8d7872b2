/*
 * Copies files into a folder under numbers that are used again in a circle. No index is stored:
 * FindStart reads from the folder which number is free or oldest. BackupFiles sets the start, and
 * Backup then draws a number for each file and moves on with Next. AllBackedUp compares the
 * counters of the latest BackupFiles call, so it has to be asked before the next one.
 */
#include "foundation/files/RollingFileBackup.h"

#include "foundation/files/FileUtilities.h"
#include "platform/Exception.h"
#include "platform/Wildcards.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <cstdio>

namespace {
constexpr int kTries = 499;
}

TRollingFileBackup::TRollingFileBackup(const QString& prefix, const QString& folder, int maximum)
    : m_prefix(prefix)
    , m_folder(folder)
    , m_maximum(maximum)
{
}

void TRollingFileBackup::BackupFiles(const QStringList& files)
{
    // A missing file is counted as asked for but never as copied, so AllBackedUp is then false, as
    // it is after an exception.
    m_asked = files.size();
    m_copied = 0;
    if (m_maximum == 0)
        return;
    m_start = m_current = FindStart(files.size());
    for (const QString& file : files)
        if (IsExistingFile(file))
            Backup(file);
}

bool TRollingFileBackup::AllBackedUp() const
{
    return m_maximum == 0 || m_copied == m_asked;
}

int TRollingFileBackup::FindStart(qsizetype fileCount) const
{
    int start = 1;
    // So many files use up every number anyway, so the age of the copies doesn't matter.
    if (fileCount >= m_maximum)
        return start;
    QDateTime oldest;
    for (int number = 1; number <= m_maximum; ++number) {
        const QStringList copies = CopiesWith(number);
        // A gap goes before age: with a maximum of 3 and copies 1 and 3, the start is 2.
        if (copies.isEmpty())
            return number;
        for (const QString& copy : copies)
            if (const QDateTime time = QFileInfo(copy).lastModified(); !oldest.isValid() || time < oldest) {
                oldest = time;
                start = number;
            }
    }
    return start;
}

// The numbers go round once, up to the one before the start, and then on above the maximum.
int TRollingFileBackup::Next(int number) const
{
    if (number > m_maximum)
        return number + 1;
    // With a maximum of 3 and a start of 2 the numbers run 2, 3, 1, 4, 5. Going above the maximum
    // keeps copies of the same call from being replaced.
    const int next = number == m_maximum ? 1 : number + 1;
    return next == m_start ? m_maximum + 1 : next;
}

QStringList TRollingFileBackup::CopiesWith(int number) const
{
    // One number may have copies with different extensions. The point after the number keeps 1
    // from matching 12.
    const QString mask = m_prefix + QString::number(number) + QStringLiteral(".*");
    QStringList copies;
    for (const QFileInfo& entry : QDir(m_folder).entryInfoList(QDir::Files | QDir::Hidden))
        if (MatchesMask(mask, entry.fileName()))
            copies << entry.filePath();
    return copies;
}

// The copy is complete before anything older goes.
void TRollingFileBackup::Backup(const QString& file)
{
    const QDir folder(m_folder);
    const QString unfinished = folder.filePath(m_prefix + QStringLiteral(".new"));
    const QString suffix = QFileInfo(file).suffix().toLower();
    const QString extension = suffix.isEmpty() ? suffix : u'.' + suffix;

    const bool copied = QDir().mkpath(m_folder) && CopyFileOver(file, unfinished);
    for (int i = 0; copied && i < kTries; ++i) {
        // The number is used up even when the rename fails, so neither the next try nor the next
        // file meets it again.
        const int number = std::exchange(m_current, Next(m_current));
        const QStringList older = CopiesWith(number);
        const QString copy = folder.filePath(m_prefix + QString::number(number) + extension);
        if (std::rename(QFile::encodeName(unfinished).constData(), QFile::encodeName(copy).constData()) != 0)
            continue;
        // A copy of the same name was already replaced by the rename; that path now holds the new
        // copy and must stay.
        for (const QString& old : older)
            if (old != copy)
                QFile::remove(old);
        ++m_copied;
        return;
    }
    QFile::remove(unfinished);
    throw Exception(QStringLiteral("TRollingFileBackup, can not create a backup for file: ") + file);
}
