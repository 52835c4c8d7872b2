// Where the program's settings, database, logs and pictures live.
#pragma once

#include <QString>

// Names below the data folder. Use them with DataPath.
inline constexpr QLatin1String kConfigFolder("Config");
inline constexpr QLatin1String kDatabaseFolder("DB");
inline constexpr QLatin1String kLogFolder("Logs");
inline constexpr QLatin1String kTempFolder("Temp");
inline constexpr QLatin1String kOfflineCacheFolder("OfflineCache");
inline constexpr QLatin1String kCriticalImagesFolder("CriticalImages");
inline constexpr QLatin1String kImportFolder("Import");
inline constexpr QLatin1String kSkinFolder("Skins");
inline constexpr QLatin1String kHangingProtocolFolder("Hanging Protocols");

inline constexpr QLatin1String kLanguageFile("LANGUAGE.DAT");
inline constexpr QLatin1String kDatabaseFile("DB/ViewerDB.gdb");

inline constexpr QLatin1String kDisplayIni("Display.ini");
inline constexpr QLatin1String kDicomServiceIni("DicomService.ini");
inline constexpr QLatin1String kDicomMailIni("DCMMail.ini");
inline constexpr QLatin1String kGlobalDataIni("Config/GlobalData.ini");
inline constexpr QLatin1String kIntegrationIni("Config/Integration.ini");
inline constexpr QLatin1String kInstitutionIni("Config/Institution.ini");
inline constexpr QLatin1String kWorklistScuIni("Config/WorklistSCU.ini");
inline constexpr QLatin1String kWorklistScpIni("Config/WorklistSCP.ini");
inline constexpr QLatin1String kAutoRoutingIni("Config/AutoRouting.ini");
inline constexpr QLatin1String kArchiveIni("Config/Archive.ini");
inline constexpr QLatin1String kDatabaseIni("Config/Database.ini");
inline constexpr QLatin1String kXRayIni("Config/XRay.ini");
inline constexpr QLatin1String kUserAccountsIni("Config/UserAccounts.ini");
inline constexpr QLatin1String kPrintDefIni("Config/PrintDef.ini");
inline constexpr QLatin1String kFilterMacroIni("Config/FilterMakroData.ini");
inline constexpr QLatin1String kFormPlacementIni("Config/FormPlacementData.ini");
inline constexpr QLatin1String kDataSelectorIni("Config/ds.config");

// Inside the program: what a new installation holds, under the same names.
inline constexpr QLatin1String kTemplateFolder(":/data/");

// The data folder, with a slash at its end: the folder named by the environment variable KORVU_DATA, else the
// program's own folder when it is writable and holds "Config", else the user's folder for application data.
// It stays the same for the whole run.
QString GetExeDir();

// A file or folder below the data folder: DataPath(kGlobalDataIni), DataPath("Config\\" + name).
QString DataPath(const QString& name);

// Settings and their users write paths with backslashes and in any case. Answers the entry that is there;
// what isn't there yet keeps its name as given.
QString ResolvePath(const QString& path);

// Gives the data folder what it lacks of a new installation: the disk may have been full at the first start.
// Files that are there are never touched, but for those in "Config" without a single setting: former
// installations brought some.
void FillDataFolder();
