#pragma once

#include "frame/config/ConfigBase.h"

// Where an X-ray generator keeps what it knows of the last exposure. It has a server of its own.
class TFtpClientConfig : public TConfigBase
{
public:
    TFtpClientConfig()
        : TConfigBase(QLatin1String("Config/FTPCLient.ini"))
    {
    }

    ConfigValue<bool> ReadDoseData{this, "Server", "ReadDoseData", true};
    ConfigValue<QString> FTPHOST{this, "Server", "FTPHOST", {}};
    ConfigValue<QString> FTPUSER{this, "Server", "FTPUSER", {}};
    ConfigValue<QString> FTPPSW{this, "Server", "FTPPSW", {}};
    ConfigValue<QString> FTPMode{this, "Server", "FTPMode", QStringLiteral("A")}; // "P": passive
    ConfigValue<QString> FTPFileName{this, "Server", "FTPFileName", {}};
    // Scripts beside the scanner's program, which run before and after the file is fetched
    ConfigValue<QString> FTPConnectBatchFileName{this, "Server", "FTPConnectBatchFileName", {}};
    ConfigValue<QString> FTPDisconnectBatchFileName{this, "Server", "FTPDisconnectBatchFileName", {}};

protected:
    bool HoldsSecrets() const override { return true; }
};
