#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/ConfigPaths.h"

// How the image database is reached. Without folder and file in the settings, both are in the data folder.
class TDBPreferences : public TConfigBase
{
public:
    TDBPreferences();

    ConfigValue<QString> PicFolder{this, "DBPreferences", "PicFolder", {}, PathSetting({.limit = Trimmed})};
    ConfigValue<QString> DBFile{this, "DBPreferences", "DBFile", {}, PathSetting({.limit = Trimmed})};
    ConfigValue<QString> Username{
        this, "DBPreferences", "Username", QStringLiteral("SYSDBA"), {.limit = Trimmed}};
    // Never written in clear text, but read from files that hold it. Hand it to other programs by their
    // environment or a file, not on a command line.
    ConfigValue<QString> Password{this, "DBPreferences", "Password", InstalledPassword(), {NotWritten}};

    // The most rows that a query shows
    ConfigValue<int> MaxDBQueryResults{
        this, "DBPreferences", "MaxDBQueryResults", 200, {.flags = ReadOnly, .limit = Clamp(20, 1000)}};

    // Nothing here reads this: it is kept for the files of older installations. A search at another station
    // ends when its list is full.
    ConfigValue<int> MaxRemoteQueryResults{
        this, "DBPreferences", "MaxRemoteQueryResults", 200, {.flags = ReadOnly, .limit = Clamp(20, 1000)}};

    // The password of this installation: the environment variable KORVU_DB_PASSWORD, else the first line of
    // the file Config/Database.password, which nobody but its owner may read. Empty without both: the
    // built-in database needs none.
    static QString InstalledPassword();

protected:
    void Complete(IDataReader& reader, IDataWriter& writer) override;
};

TDBPreferences& DBPreferences();
