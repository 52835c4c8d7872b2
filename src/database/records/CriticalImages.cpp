/*
 * Moves a file into the application's folder of critical images, under a numbered name when its
 * own is taken.
 */
#include "database/records/CriticalImages.h"

#include "frame/services/ServiceAccessors.h"

#include <QDir>
#include <QFileInfo>

QString MoveToCriticalImages(const QString& fileName)
{
    const QFileInfo source(fileName);
    const QDir folder(GetApplication()->GetCriticalImagesDir());
    if (!source.isFile() || !folder.mkpath(QStringLiteral(".")))
        return {};

    QString name = source.fileName();
    // Renaming never overwrites: "scan.dcm" becomes "scan(2).dcm", then "scan(3).dcm". A failure
    // while the name is still free has another cause, so it ends the loop.
    for (int copy = 2; !QFile::rename(fileName, folder.filePath(name)); ++copy) {
        if (!folder.exists(name))
            return {};
        name = QStringLiteral("%1(%2)").arg(source.completeBaseName()).arg(copy);
        if (!source.suffix().isEmpty())
            name += u'.' + source.suffix();
    }
    return name;
}
