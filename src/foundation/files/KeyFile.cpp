/*
 * Writes the key under a temporary name in the same folder, then links it to its final name, so
 * nobody finds half a key there.
 */
#include "foundation/files/KeyFile.h"

#include "platform/Exception.h"
#include "platform/TempFile.h"

#include <QFile>
#include <QFileInfo>
#include <QScopeGuard>

#include <filesystem>

void MakeKeyFile(const QString& path, const QByteArray& content)
{
    QFile file(GetTempFileNameIn(QFileInfo(path).path(), QStringLiteral("Key*.tmp")));
    const auto removed = qScopeGuard([&file] { file.remove(); });
    std::error_code error;
    if (file.open(QFile::WriteOnly) && file.write(content) == content.size() && file.flush())
        std::filesystem::create_hard_link(
            QFile::encodeName(file.fileName()).toStdString(), QFile::encodeName(path).toStdString(), error);
    if (!QFile::exists(path))
        throw EInOutError(QStringLiteral("The file %1 can't be made: %2").arg(path, file.errorString()));
}
