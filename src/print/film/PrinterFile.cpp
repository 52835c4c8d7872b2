/*
 * Looks printers up among the sections of the shared file by a cleaned form of the section name,
 * and ignores upper and lower case.
 */
#include "print/film/PrinterFile.h"

#include "foundation/ini/Serializer.h"
#include "platform/DataFolder.h"

#include <algorithm>

QString CleanPrinterName(const QString& text)
{
    QString name = text;
    for (const QChar character : QStringLiteral("<>:\"/\\|?*"))
        name.remove(character);
    return name.trimmed();
}

// The section is cleaned here but the printer isn't, so callers pass a name that CleanPrinterName
// has given: section "Lab/1" matches "lab1", but not "Lab/1".
bool IsSectionOf(const QString& section, const QString& printer)
{
    return CleanPrinterName(section).compare(printer, Qt::CaseInsensitive) == 0;
}

bool HasPrinter(const IDataReader& file, const QString& name)
{
    return std::ranges::any_of(
        file.ReadSections(), [&](const QString& section) { return IsSectionOf(section, name); });
}

std::optional<bool> IsPrinterStored(const QString& name)
{
    try {
        TDataSerializer serializer(DataPath(kPrintDefIni));
        const ReadPass pass(serializer.GetReader());
        return HasPrinter(serializer.GetReader(), name);
    } catch (const Exception&) {
        return std::nullopt;
    }
}
