/*
 * Recognizes the view settings and measurements that lie beside an image, and copies them when the
 * image gets a stored copy. Both functions derive names from those of the images and share one
 * list of kinds, whose values serve as first letters of file names. A file counts only when it
 * also passes MayBeIniFile.
 */
#include "database/store/Companions.h"

#include "data/items/UnsavedScans.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/ini/IniFile.h"
#include "interfaces/ImageNames.h"
#include "platform/Exception.h"

#include <QFileInfo>

namespace {

constexpr Companion kCompanions[] = {Companion::ViewSettings, Companion::Measurements};

}

bool IsCompanionFile(const QString& fileName)
{
    const QFileInfo file(fileName);
    const QString name = file.fileName();
    const QChar first = name.isEmpty() ? QChar() : name.front().toUpper();
    const bool isNamedSo = std::ranges::any_of(
        kCompanions, [&](Companion companion) { return first == QLatin1Char(static_cast<char>(companion)); });
    return isNamedSo
        && (IsExistingFile(file.path() + QStringLiteral("/I") + name.mid(1))
            || IsExistingFile(file.path() + QStringLiteral("/i") + name.mid(1)))
        && MayBeIniFile(fileName);
}

void CopyCompanionFiles(const QString& source, const QString& storedImage)
{
    const QFileInfo from(source);
    const QFileInfo to(storedImage);
    if (!from.fileName().startsWith(u'I', Qt::CaseInsensitive) && !IsUnsavedScan(source))
        return;
    for (const Companion companion : kCompanions) {
        QString file = from.path() + u'/' + CompanionFileName(from.fileName(), companion);
        // The small spelling is tried only when the regular name isn't there.
        if (from.fileName().front() == u'i' && !IsExistingFile(file))
            file = from.path() + u'/' + CompanionFileName(from.fileName(), companion).toLower();
        const QString target = to.path() + u'/' + CompanionFileName(to.fileName(), companion);
        // A companion that the source lacks is no error, as the copy is tried last.
        if (IsExistingFile(file) && MayBeIniFile(file) && !IsExistingFile(target)
            && !CopyFileOver(file, target))
            throw EInOutError(QStringLiteral("The file %1 can't be copied to %2.").arg(file, target));
    }
}
