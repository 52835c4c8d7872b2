/*
 * Helpers that look up, compare, rename, copy and write files, make names for them, and format
 * sizes and versions. CopyWholeFile and WriteTextFile both write to a temporary file that takes
 * the target's place only when it is complete. Errors come in two styles: some functions raise
 * EInOutError, others return false; CopyFileOver turns the first style into the second around
 * CopyWholeFile.
 */
#include "foundation/files/FileUtilities.h"

#include "foundation/files/CommitFile.h"
#include "foundation/files/SaveFile.h"
#include "platform/AnsiText.h"
#include "platform/Exception.h"
#include "platform/Version.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QLocale>
#include <QRegularExpression>
#include <QStandardPaths>

#include <filesystem>
#include <vector>

QString GetMyDocumentsDir()
{
    return QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
}

bool IsExistingFile(const QString& path)
{
    const QFileInfo file(path);
    // Both checks follow links, so a link to a file counts as a file and a broken link as missing.
    return file.exists() && !file.isDir();
}

bool IsSameFile(const QString& one, const QString& other)
{
    std::error_code error;
    // This compares the files themselves and not their names, so hard and symbolic links to one
    // file are the same. The overload with an error code returns false where the other would
    // throw.
    return std::filesystem::equivalent(
        QFile::encodeName(one).toStdString(), QFile::encodeName(other).toStdString(), error);
}

QString PathOfOpenFile(const QFile& file)
{
    // The name holds only within this process and only while the file stays open.
    return QStringLiteral("/proc/self/fd/%1").arg(file.handle());
}

std::int64_t GetFileSize64(const QString& fileName)
{
    return IsExistingFile(fileName) ? QFileInfo(fileName).size() : 0;
}

bool RenameFile(const QString& from, const QString& to)
{
    std::error_code error;
    // An existing target is replaced in one step, while QFile::rename would refuse it.
    std::filesystem::rename(
        QFile::encodeName(from).toStdString(), QFile::encodeName(to).toStdString(), error);
    return !error;
}

void CopyWholeFile(const QString& source, const QString& target)
{
    constexpr qint64 kBlock = 1 << 20;
    // The file at fault is passed along because the reason is taken from its own errorString.
    const auto require = [](bool isDone, const QFileDevice& file) {
        if (!isDone)
            throw EInOutError(QStringLiteral("%1: %2").arg(file.fileName(), file.errorString()));
    };
    QFile from(source);
    QSaveFile to(target);
    require(IsExistingFile(source) && from.open(QFile::ReadOnly), from);
    require(to.open(QFile::WriteOnly), to);
    while (!from.atEnd()) {
        const QByteArray block = from.read(kBlock);
        // Before the end an empty block means that reading failed. Without this check the loop
        // would never finish, as atEnd would stay false.
        require(!block.isEmpty(), from);
        require(WriteWhole(to, block), to);
    }
    // The rights are set before the file gets its final name, so it never appears there with
    // others. The owner may write even to the copy of a read-only file.
    to.setPermissions(from.permissions() | QFile::WriteOwner);
    require(CommitFile(to), to);
}

bool CopyFileOver(const QString& source, const QString& target)
{
    try {
        CopyWholeFile(source, target);
        return true;
    } catch (const EInOutError&) {
        return false;
    }
}

QString SanitizeFileName(const QString& text)
{
    static const QRegularExpression kForbidden(QStringLiteral("[\"*/:<>?\\\\|]"));
    return QString(text).replace(kForbidden, QStringLiteral("_"));
}

QString SafeFileName(const QString& text)
{
    constexpr int kLongest = 80;
    // Slashes are replaced here, which leaves "." and ".." as the only names that lead to another
    // folder; the last line handles them. A blank text gives an empty name, which the caller must
    // expect.
    QString name = SanitizeFileName(text.trimmed().left(kLongest));
    for (QChar& character : name)
        if (character.category() == QChar::Other_Control)
            character = u'_';
    return name == QLatin1String(".") || name == QLatin1String("..") ? QStringLiteral("_") : name;
}

void WriteTextFile(const QString& path, const QStringList& lines)
{
    // The last line gets its line end too; an empty list gives a file with a single line end.
    const QString text = lines.join(QStringLiteral("\r\n")) + QStringLiteral("\r\n");
    QDir().mkpath(QFileInfo(path).path());
    SaveFile(path, EncodeText(text));
}

std::optional<QDateTime> GetFileDateTime(const QString& fileName)
{
    const QFileInfo file(fileName);
    if (!file.exists())
        return QDateTime::currentDateTime();
    const QDateTime time = file.lastModified();
    return time.isValid() ? std::optional(time) : std::nullopt;
}

void SetFileDateTime(const QString& fileName, const QDateTime& time)
{
    QFile file(fileName);
    // ExistingOnly keeps a missing file from being created just to receive a time.
    if (!file.open(QFile::ReadWrite | QFile::ExistingOnly)
        || !file.setFileTime(time, QFile::FileModificationTime))
        throw EInOutError(
            QStringLiteral("Can't set the time of the file %1: %2").arg(fileName, file.errorString()));
}

QString FormatFileSize(std::int64_t bytes)
{
    constexpr double kMegabyte = 1024.0 * 1024.0;
    const QLocale locale;
    // Kilobytes are cut off, not rounded: 1,048,575 bytes give "1023 KB", 500 bytes "0 KB", and
    // 1,048,576 bytes "1.0 MB". The decimal sign of the larger units follows the locale.
    if (bytes < static_cast<std::int64_t>(kMegabyte))
        return QStringLiteral("%1 KB").arg(bytes / 1024);
    if (bytes < static_cast<std::int64_t>(1024 * kMegabyte))
        return locale.toString(static_cast<double>(bytes) / kMegabyte, 'f', 1) + QStringLiteral(" MB");
    return locale.toString(static_cast<double>(bytes) / kMegabyte / 1024, 'f', 2) + QStringLiteral(" GB");
}

QString GetDicomSoftwareVersion()
{
    return QStringLiteral("YT%1.%2").arg(QLatin1String(kProgramVersion), QLatin1String(kProgramBuild));
}

bool IsVersionAtLeast(const QString& version, const QString& least)
{
    static const QRegularExpression separators(QStringLiteral("[ ,.:;]+"));
    const auto numbers = [](const QString& text) {
        std::vector<int> parts;
        for (const QString& part : text.split(separators, Qt::SkipEmptyParts))
            parts.push_back(part.toInt());
        return parts;
    };
    // Vectors compare number by number, so 1.10 is above 1.9. When all shared numbers are equal
    // the longer one is greater: "2.0" satisfies "2", but "2" doesn't satisfy "2.0". A part that
    // is no number counts as 0.
    return numbers(version) >= numbers(least);
}
