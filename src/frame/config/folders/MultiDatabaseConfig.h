#pragma once

#include "frame/config/ConfigBase.h"
#include "interfaces/DataBase.h"
#include "platform/DataFolder.h"

// The image databases that the user can choose between.
class TMultiDatabaseConfig : public TConfigBase
{
public:
    TMultiDatabaseConfig();

    ConfigValue<QString> StandardName{
        this, "StandardDatabase", "Name", QStringLiteral("Standard"), {.flags = ReadOnly}};
    // At most ten, without the standard database
    ConfigValue<std::vector<TDatabaseItem>> Databases{
        this, "Databases", "", {}, {.flags = ReadOnly, .notice = "Databases", .read = ReadDatabases}};
    // What the user chose; nothing stands for the standard database. Not stored.
    ConfigValue<std::optional<TDatabaseItem>> ImageDatabase{
        this, "Databases", "ImageDatabase", {}, {.flags = InMemory}};

    // The database of this workstation
    TDatabaseItem GetStandardDatabase() const;
    // With the standard one, which comes last
    std::vector<TDatabaseItem> GetAllDatabases() const;

private:
    static std::vector<TDatabaseItem> ReadDatabases(
        const IDataReader& file, const QString& key, const std::vector<TDatabaseItem>& missing);
};

inline TMultiDatabaseConfig& MultiDatabaseConfig()
{
    return Config<TMultiDatabaseConfig>();
}

// Where a database has its images and its thumbnails, with a slash at the end.
QString PicturesOf(const TDatabaseItem& item);
QString SmallPicsOf(const TDatabaseItem& item);

// The picture folder of the database to which the file belongs; for files elsewhere, that of the database on
// display.
QString PictureFolderFor(const QString& fileName);

// What is made for a database among files of others begins with its name, made fit for a path. Nothing stands
// for the standard database. The database is known by its picture folder.
QString PathNameOfDatabase(const QString& pictures);
