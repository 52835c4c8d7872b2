/*
 * Writes through a QSaveFile, whose temporary file is dropped when a step fails, so the target
 * changes only in the commit.
 */
#include "foundation/files/SaveFile.h"

#include "foundation/files/CommitFile.h"
#include "platform/Exception.h"

void SaveFile(const QString& path, QByteArrayView content)
{
    QSaveFile file(path);
    if (!file.open(QSaveFile::WriteOnly) || !WriteWhole(file, content) || !CommitFile(file))
        throw EInOutError(QStringLiteral("Can't write the file %1: %2").arg(path, file.errorString()));
}
