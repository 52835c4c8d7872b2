// Where the running workstation keeps its files.
#pragma once

#include "interfaces/Application.h"

class TApplicationFolders : public IApplication
{
public:
    QString GetServiceName() const override { return QStringLiteral("IApplication"); }

    QString GetMainDir() const override;
    QString GetConfigDir() const override;
    QString GetCriticalImagesDir() const override;
    QString GetTempDir() const override;
    QString GetOfflineCacheDir() const override;

    QString GetDatabaseFile() const override;
    QString GetPicDir() const override;
    QString GetSmallPicDir() const override;
};

// What the program itself left there days ago; a crash may have kept it from being deleted.
void RemoveOldTemporaryFiles(const QString& folder);
