#pragma once

#include "frame/config/ConfigBase.h"

// A worklist provider.
struct TWorklistSCP
{
    QString aeTitle;
    int port = 0;
    QString node; // its host

    bool operator==(const TWorklistSCP&) const = default;
};

// The worklist providers that the DICOM service program queries, and how often.
class TWorklistSCUConfig : public TConfigBase
{
public:
    TWorklistSCUConfig();

    ConfigValue<std::vector<TWorklistSCP>> SCPs{this, "SCPList", "", {}, ProviderKeys()};
    ConfigValue<bool> PollingActive{this, "WORKLIST_SCU_GENERAL", "PollingActive", false};
    ConfigValue<int> PollingIntervalInSeconds{
        this, "WORKLIST_SCU_GENERAL", "PollingIntervalInSeconds", 60, {.limit = AtLeast(30)}};

    // What the service program wrote after it last polled. Raises when the file is missing.
    QString GetLastPollingDetails() const { return ReadStatus(QStringLiteral("LastSCUPollingDetails")); }
    QString GetLastPollingInfo() const { return ReadStatus(QStringLiteral("LastSCUPollingInfo")); }

private:
    static ConfigRules<std::vector<TWorklistSCP>> ProviderKeys();
    QString ReadStatus(const QString& key) const
    {
        return ReadStringValue(QStringLiteral("WORKLIST_SCU_GENERAL"), key, {});
    }
};

TWorklistSCUConfig& WorklistSCUConfig();
