#include "platform/TempFile.h"

#include "platform/Exception.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <chrono>

#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr int kAttempts = 10001;

// Makes the folder, or takes it when it belongs to the user and nobody else can look into it.
bool IsOwnFolder(const QByteArray& path)
{
    ::mkdir(path.constData(), 0700);
    struct stat status;
    return ::lstat(path.constData(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == ::geteuid()
        && (status.st_mode & 077) == 0;
}

// Qt knows no folder when the one that the system names doesn't exist.
QString CommonTempPath()
{
    const QString path = QDir::tempPath();
    return path.isEmpty() ? qEnvironmentVariable("TMPDIR") : path;
}

bool CreateNewFile(const QString& name)
{
    QFile file(name);
    return file.open(QIODevice::WriteOnly | QIODevice::NewOnly, QFile::ReadOwner | QFile::WriteOwner);
}

QString WithStar(const QString& pattern)
{
    QString name = QString(pattern).replace('\\', '/');
    if (QFileInfo(name).suffix().isEmpty())
        name += QStringLiteral(".tmp");
    if (!name.contains('*'))
        name.insert(name.lastIndexOf('.'), '*');
    return name;
}

std::uint32_t Milliseconds()
{
    using namespace std::chrono;
    return static_cast<std::uint32_t>(
        duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

}

QString GetTempPath()
{
    const QString common = CommonTempPath();
    const QString wanted = common + QStringLiteral("/korvu-%1").arg(::geteuid());
    QString folder = wanted;
    // Another user may have taken the name.
    for (int number = 1; !IsOwnFolder(QFile::encodeName(folder)); ++number) {
        if (number > 100)
            throw EInOutError(QStringLiteral("No folder for temporary files can be made in %1.").arg(common));
        folder = QStringLiteral("%1.%2").arg(wanted).arg(number);
    }
    return folder + '/';
}

QString GetTempFileName(const QString& pattern)
{
    return GetTempFileNameIn(GetTempPath(), pattern);
}

QString GetTempFileNameIn(const QString& folder, const QString& pattern)
{
    if (folder.isEmpty())
        throw EAbort(QStringLiteral("No TempDirectory specified."));
    const QString name = WithStar(pattern);
    const qsizetype star = name.indexOf('*');
    const auto makePath = [&](const QString& uniquePart) {
        return QDir(folder).filePath(name.left(star) + uniquePart + name.mid(star + 1));
    };
    QDir().mkpath(QFileInfo(makePath({})).path());

    const std::uint32_t start = Milliseconds();
    for (std::uint32_t i = 0; i < kAttempts; ++i) {
        const QString path =
            makePath(QStringLiteral(".%1").arg(start + i, 8, 16, QLatin1Char('0')).toUpper());
        if (CreateNewFile(path))
            return path;
        if (!QFileInfo(QFileInfo(path).path()).isWritable())
            break;
    }
    throw EInOutError(QStringLiteral("The temporary file \"%1\" can't be made.").arg(makePath("{UniqueID}")));
}
