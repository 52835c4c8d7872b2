/*
 * Loads the whole file into memory and decodes it at once, which suits texts of moderate size.
 */
#include "foundation/files/TextFile.h"

#include "platform/AnsiText.h"
#include "platform/Exception.h"

#include <QFile>

QString ReadTextFile(const QString& path)
{
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        throw EInOutError(QStringLiteral("%1: %2").arg(path, file.errorString()));
    return DecodeText(file.readAll());
}
