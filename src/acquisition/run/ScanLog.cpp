/*
 * Appends lines with date and time to a text file, one thread at a time, and keeps one former file
 * when the present one has grown too large.
 */
#include "acquisition/run/ScanLog.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/files/TextFileWriter.h"
#include "frame/services/ServiceAccessors.h"

#include <QFile>

void WriteScanLog(const QString& text)
{
    constexpr std::int64_t kLargest = 100 << 20;
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    const QString folder = GetApplication()->GetMainDir();
    const QString log = folder + QStringLiteral("ScanLog.txt");
    if (GetFileSize64(log) > kLargest) {
        const QString previous = folder + QStringLiteral("ScanLog.bak");
        QFile::remove(previous);
        QFile::rename(log, previous);
        // Does something only when the renaming failed, so that the log can't grow without end.
        QFile::remove(log);
    }
    const QString time = QDateTime::currentDateTime().toString(QStringLiteral("yyyy.MM.dd hh:mm:ss "));
    TTextFileWriter::AppendLine(log, text, time);
}
