#include "frame/config/folders/DatabaseName.h"

#include "platform/DataFolder.h"

#include <QDir>

namespace {

// The colon behind the server's name, or -1. One letter before a colon is a drive.
qsizetype HostEnd(const QString& text)
{
    if (text.startsWith(u'/') || text.startsWith(u'\\'))
        return -1;
    const qsizetype colon = text.indexOf(u':');
    return colon > 1 ? colon : -1;
}

}

DatabaseName ParseDatabaseName(const QString& text)
{
    const QString name = text.trimmed();
    const qsizetype hostEnd = HostEnd(name);
    const QString host = hostEnd < 0 ? QString() : name.left(hostEnd);
    const QString path = name.mid(hostEnd + 1);
    if (!host.isEmpty() && host.compare(QLatin1String("localhost"), Qt::CaseInsensitive) != 0)
        return {host, path};
    return {QString(), path.isEmpty() ? path : QDir::cleanPath(ResolvePath(path))};
}
