#include "platform/SystemMemory.h"

#include <QFile>

#include <unistd.h>

namespace {

// Lines such as "MemTotal:       24576000 kB".
std::int64_t Kilobytes(const QByteArray& table, const char* name)
{
    const qsizetype start = table.indexOf(name);
    if (start < 0)
        return 0;
    const qsizetype value = table.indexOf(':', start) + 1;
    return table.mid(value, table.indexOf("kB", value) - value).trimmed().toLongLong();
}

QByteArray Contents(const char* fileName)
{
    QFile file(QString::fromLatin1(fileName));
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

}

SystemMemory ReadSystemMemory()
{
    const QByteArray table = Contents("/proc/meminfo");
    const QList<QByteArray> pages = Contents("/proc/self/statm").split(' ');

    SystemMemory memory;
    memory.total = Kilobytes(table, "MemTotal") * 1024;
    memory.available = Kilobytes(table, "MemAvailable") * 1024;
    memory.ownUse = pages.size() > 1 ? pages[1].toLongLong() * sysconf(_SC_PAGESIZE) : 0;
    return memory;
}
