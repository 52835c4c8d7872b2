#include "frame/config/folders/DatabasePreferences.h"

#include "foundation/services/Log.h"
#include "platform/DataFolder.h"

#include <QFile>

TDBPreferences::TDBPreferences()
    : TConfigBase(kGlobalDataIni)
{
}

QString TDBPreferences::InstalledPassword()
{
    if (const QString password = qEnvironmentVariable("KORVU_DB_PASSWORD"); !password.isEmpty())
        return password;

    QFile file(DataPath(QStringLiteral("Config/Database.password")));
    if (!file.open(QFile::ReadOnly))
        return {};
    if (file.permissions() & (QFile::ReadGroup | QFile::ReadOther)) {
        LogError(QStringLiteral("Database"),
            QStringLiteral("%1 is not used, since others than its owner may read it.").arg(file.fileName()));
        return {};
    }
    return QString::fromUtf8(file.readLine()).remove(u'\n').remove(u'\r');
}

void TDBPreferences::Complete(IDataReader&, IDataWriter&)
{
    if (DBFile.Get().isEmpty())
        DBFile = DataPath(kDatabaseFile);
    if (PicFolder.Get().isEmpty())
        PicFolder = GetExeDir();
}

TDBPreferences& DBPreferences()
{
    return Config<TDBPreferences>();
}
