#include "frame/config/exchange/WorklistSCUConfig.h"

#include "frame/config/ConfigLists.h"
#include "platform/DataFolder.h"

namespace {

std::optional<TWorklistSCP> ReadProvider(const IDataReader& file, const QString& key)
{
    const TWorklistSCP provider{file.ReadString(key + QStringLiteral(".AETitle"), {}),
        file.ReadInteger(key + QStringLiteral(".Port"), 0),
        file.ReadString(key + QStringLiteral(".Node"), {})};
    return provider.node.isEmpty() || provider.port == 0 ? std::nullopt : std::optional(provider);
}

void WriteProvider(IDataWriter& file, const QString& key, const TWorklistSCP& provider)
{
    file.WriteString(key + QStringLiteral(".AETitle"), provider.aeTitle);
    file.WriteString(key + QStringLiteral(".Node"), provider.node);
    file.WriteInteger(key + QStringLiteral(".Port"), provider.port);
}

}

TWorklistSCUConfig::TWorklistSCUConfig()
    : TConfigBase(kWorklistScuIni)
{
}

ConfigRules<std::vector<TWorklistSCP>> TWorklistSCUConfig::ProviderKeys()
{
    return Numbered<TWorklistSCP>("SCU SCP-List",
        {.prefix = QStringLiteral("SCP#"),
            .read = ReadProvider,
            .write = WriteProvider,
            .name = &TWorklistSCP::aeTitle},
        KeptByDefaults);
}

TWorklistSCUConfig& WorklistSCUConfig()
{
    return Config<TWorklistSCUConfig>();
}
