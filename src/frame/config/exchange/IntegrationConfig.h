#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/ConfigLists.h"
#include "platform/DataFolder.h"

// How patients and results are exchanged with the practice's own software: folders, polling, and who is who.
class TIntegrationConfig : public TConfigBase
{
public:
    TIntegrationConfig();

    // Folders, without a slash at the end
    ConfigValue<QString> ImportPath{
        this, "INTEGRATION_GENERAL", "ImportPath", DataPath(QStringLiteral("Integration/Import")), Folder()};
    ConfigValue<QString> ExportPath{
        this, "INTEGRATION_GENERAL", "ExportPath", DataPath(QStringLiteral("Integration/Export")), Folder()};
    ConfigValue<bool> WatchImportDirectory{this, "INTEGRATION_GENERAL", "WatchImportDirectory", false};
    // As found in the file: whoever polls waits one second at least.
    ConfigValue<int> PollingIntervallSeconds{this, "INTEGRATION_GENERAL", "PollingIntervallSeconds", 30,
        {.limit = Clamp(3, 3600), .limitAt = LimitAt::Set}};
    ConfigValue<bool> UsepatientNameAndId{this, "INTEGRATION_GENERAL", "UsepatientNameAndId", true};
    ConfigValue<bool> RequestBeforeImport{this, "INTEGRATION_GENERAL", "RequestBeforeImport", true};

    // Lines "name=value" between the stations of the practice's software and DICOM application entities
    ConfigValue<QStringList> StationToAETitle{this, "GDTID2AETITLE", "", {}, SectionLines()};
    ConfigValue<QStringList> AETitleToStation{this, "AETITLE2GDTID", "", {}, SectionLines()};

    // Nothing here reads these: they are kept for the files of older installations.
    ConfigValue<QString> PatIDPrefix{this, "INTEGRATION_GENERAL", "PatIDPrefix", {}, {NotWritten}};
    ConfigValue<bool> UsepatientNameAndBirthDate{
        this, "INTEGRATION_GENERAL", "UsepatientNameAndBirthDate", false};
    ConfigValue<QString> Unknownvalue{
        this, "INTEGRATION_GENERAL", "Unknownvalue", QStringLiteral("-"), DashWhenEmpty()};

protected:
    explicit TIntegrationConfig(QLatin1String dataFile);
    void Complete(IDataReader& reader, IDataWriter& writer) override;

private:
    static ConfigRules<QString> Folder();
    static ConfigRules<QString> DashWhenEmpty();
};

TIntegrationConfig& IntegrationConfig();
