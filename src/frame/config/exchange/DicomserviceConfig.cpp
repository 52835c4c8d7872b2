/*
 * Binds the settings for receiving images to their ini file and supplies the rules for two values
 * of a special form: a folder and a list.
 */
#include "frame/config/exchange/DicomserviceConfig.h"

#include "frame/config/ConfigLists.h"

TDicomserviceConfig::TDicomserviceConfig()
    : TConfigBase(kDicomServiceIni)
{
}

ConfigRules<QString> TDicomserviceConfig::FolderWithSlash()
{
    // A backslash counts as an end, too: "C:\a\" stays as it is, while "C:\a" becomes "C:\a/".
    return {.flags = NotWritten, .limit = [](const QString& folder) {
                return folder.endsWith(u'/') || folder.endsWith(u'\\') ? folder : folder + u'/';
            }};
}

ConfigRules<QStringList> TDicomserviceConfig::CommaText()
{
    return {.flags = ReadOnly,
        .read = [](const IDataReader& file, const QString& key, const QStringList& missing) {
            // The default is for an absent key. A key without text is split like any other.
            return file.ValueExists(key) ? SplitDelimitedText(file.ReadString(key, {}), u',') : missing;
        }};
}

TDicomserviceConfig& DicomserviceConfig()
{
    return Config<TDicomserviceConfig>();
}
