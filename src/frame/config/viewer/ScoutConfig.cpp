/*
 * Binds the settings of the scout lines to their file and moves the entries of a former section to
 * the present one.
 */
#include "frame/config/viewer/ScoutConfig.h"

#include "foundation/services/Log.h"
#include "platform/DataFolder.h"

TScoutConfig::TScoutConfig()
    : TConfigBase(kDisplayIni)
{
}

// The section was once called "Scouts".
void TScoutConfig::Migrate(IDataReader& reader, IDataWriter& writer)
{
    const QString oldSection = QStringLiteral("Scouts");
    // Once the old section has been erased, later calls end here.
    if (!reader.SectionExists(oldSection))
        return;

    reader.SetSection(oldSection);
    const QStringList lines = reader.ReadSectionValues();
    writer.SetSection(QStringLiteral("Scoutlines"));
    // Splits at the first equals sign only: "A=b=c" gives the key "A" and the value "b=c".
    for (const QString& line : lines)
        writer.WriteString(line.section(u'=', 0, 0), line.section(u'=', 1));
    writer.EraseSection(oldSection);
    LogInformation(
        QStringLiteral("Display.ini"), QStringLiteral("Display.ini [Scouts] renamed to [Scoutlines]"));
}

TScoutConfig& ScoutConfig()
{
    return Config<TScoutConfig>();
}
