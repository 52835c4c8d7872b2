/*
 * Sets up the exchange with the practice's software. The rules bring folders and the text for an
 * unknown value into a fixed form when they are set. Complete() then gives an empty path a
 * standard folder, saves it, makes the folders that are missing and puts example lines into empty
 * station tables. What becomes of the folders is written to the log.
 */
#include "frame/config/exchange/IntegrationConfig.h"

#include "foundation/services/Log.h"
#include "frame/config/ConfigPaths.h"

#include <QDir>

namespace {

QString WithoutSlash(const QString& folder)
{
    // "D:/GDT/" becomes "D:/GDT". A lone "/" stays, because without it the root folder would turn
    // into an empty path.
    return folder.size() > 1 && (folder.endsWith(u'/') || folder.endsWith(u'\\')) ? folder.chopped(1)
                                                                                  : folder;
}

void Report(const QString& text, LogLevel level)
{
    LogMessage(QStringLiteral("GDT"), QStringLiteral("Application"), text, level);
}

// Makes an exchange folder, so that it is there when the practice's software looks for it.
void ProvideFolder(const QString& folder, const QString& name)
{
    if (QDir(folder).exists())
        return;
    // For a foreign path the && stops before mkpath(), so nothing is made there. It is reported
    // like a folder that couldn't be made.
    const bool isMade = !IsForeignPath(folder) && QDir().mkpath(folder);
    // A folder that was missing but has been made is worth a note, not a warning.
    Report(QStringLiteral("%1 ('%2') not found.").arg(name, folder),
        isMade ? LogLevel::Information : LogLevel::Warning);
    if (!isMade)
        Report(QStringLiteral("Failed to create %1.").arg(name), LogLevel::Error);
}

}

TIntegrationConfig::TIntegrationConfig()
    : TIntegrationConfig(kIntegrationIni)
{
}

TIntegrationConfig::TIntegrationConfig(QLatin1String dataFile)
    : TConfigBase(dataFile)
{
}

ConfigRules<QString> TIntegrationConfig::Folder()
{
    return PathSetting({.limit = WithoutSlash, .limitAt = LimitAt::Set});
}

ConfigRules<QString> TIntegrationConfig::DashWhenEmpty()
{
    return {.limit =
                [](const QString& text) {
                    // Blanks alone give "-" and " x " gives "x", so an assigned text can't end up
                    // empty.
                    const QString trimmed = text.trimmed();
                    return trimmed.isEmpty() ? QStringLiteral("-") : trimmed;
                },
        .limitAt = LimitAt::Set};
}

void TIntegrationConfig::Complete(IDataReader&, IDataWriter& writer)
{
    // The reference lets the loop change the setting itself. The name serves the messages.
    struct Folder
    {
        ConfigValue<QString>& value;
        const char* standard;
        const char* name;
    };
    for (const auto& [folder, standard, name] : {Folder{ImportPath, "GDT/Import", "ImportDirectory"},
             Folder{ExportPath, "GDT/Export", "ExportDirectory"}}) {
        // For a path that is empty. The defaults in the class name other folders, below
        // Integration.
        if (folder.Get().isEmpty()) {
            folder = DataPath(QLatin1String(standard));
            folder.Save(writer);
        }
        ProvideFolder(folder, QLatin1String(name));
    }

    // Examples for whoever fills in the file.
    if (StationToAETitle.Get().isEmpty()) {
        // Goes through the writer alone: the value in memory stays empty, so the example isn't
        // used as a station now.
        writer.SetSection(QStringLiteral("GDTID2AETITLE"));
        writer.WriteString(QStringLiteral("STATIONID"), QStringLiteral("STATIONAE/OT"));
    }
    if (AETitleToStation.Get().isEmpty()) {
        writer.SetSection(QStringLiteral("AETITLE2GDTID"));
        writer.WriteString(QStringLiteral("STATIONAE"), QStringLiteral("STATIONID"));
    }
}

TIntegrationConfig& IntegrationConfig()
{
    return Config<TIntegrationConfig>();
}
