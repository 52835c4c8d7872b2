/*
 * Hands an existing file without the execute right to /bin/sh as a script, and starts anything
 * else directly.
 */
#include "frame/link/InstalledProgram.h"

#include <QFileInfo>
#include <QProcess>

void StartInstalled(QProcess& process, const QString& program, const QStringList& arguments)
{
    if (const QFileInfo file(program); !file.isFile() || file.isExecutable())
        process.start(program, arguments);
    else
        process.start(QStringLiteral("/bin/sh"), QStringList(program) + arguments);
}
