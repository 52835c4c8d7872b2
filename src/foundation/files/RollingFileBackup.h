// Keeps the last copies of files under numbered names: ImageBackup1.tif, ImageBackup2.tif, ...
#pragma once

#include <QString>
#include <QStringList>

class TRollingFileBackup
{
public:
    // Without a maximum no copies are made.
    TRollingFileBackup(const QString& prefix, const QString& folder, int maximum);

    // Takes the next free numbers, then those of the oldest copies; copies of one call never replace each
    // other. Missing files are passed over. A file that can't be copied raises an exception, and the rest is
    // left.
    void BackupFiles(const QStringList& files);

    // Whether every file of the last call has its copy, so that the originals may go.
    bool AllBackedUp() const;

private:
    int FindStart(qsizetype fileCount) const;
    int Next(int number) const;
    QStringList CopiesWith(int number) const;
    void Backup(const QString& file);

    const QString m_prefix;
    const QString m_folder;
    const int m_maximum;
    int m_start = 1;
    int m_current = 1;
    qsizetype m_asked = 0;
    qsizetype m_copied = 0;
};
