#pragma once

#include "frame/config/ConfigBase.h"

// A folder that took over the image files of old studies. The studies stay in the image database.
struct TOnlineArchive
{
    QString name; // unique in the list
    QString path; // ends in a slash

    bool operator==(const TOnlineArchive&) const = default;
};

// Where the archive keeps the images of the database with that picture folder. Ends in a slash.
QString ArchiveFolderOf(const TOnlineArchive& archive, const QString& pictures);

class TOnlineArchiveConfig : public TConfigBase
{
public:
    TOnlineArchiveConfig();

    ConfigValue<std::vector<TOnlineArchive>> Archives{
        this, "ONLINEARCHIVE_ARCHIVELIST", "", {}, ArchiveKeys()};
    ConfigValue<bool> Active{this, "ONLINEARCHIVE_GENERAL", "Active", false};
    ConfigValue<int> MinAgeInDays{this, "ONLINEARCHIVE_GENERAL", "MinAgeInDays", 180, {.limit = AtLeast(1)}};
    ConfigValue<QTime> ScheduledStart{this, "ONLINEARCHIVE_GENERAL", "ScheduledStart", QTime(2, 0)};
    ConfigValue<QTime> ScheduledEnd{this, "ONLINEARCHIVE_GENERAL", "ScheduledEnd", QTime(3, 0)};
    // The name of the archive that takes new files
    ConfigValue<QString> ActiveArchive{this, "ONLINEARCHIVE_GENERAL", "ActiveArchive", {}, {KeptByDefaults}};

    std::optional<TOnlineArchive> GetActiveArchive() const;
    // All archives, with those that other programs have added since the file was loaded: images may lie there
    // already. Any thread.
    std::vector<TOnlineArchive> FindAllArchives() const;

protected:
    void Complete(IDataReader& reader, IDataWriter& writer) override;

private:
    ConfigRules<std::vector<TOnlineArchive>> ArchiveKeys();
};

TOnlineArchiveConfig& OnlineArchiveConfig();
