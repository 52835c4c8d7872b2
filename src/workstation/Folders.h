// Where the running workstation keeps its files.
#pragma once

#include "interfaces/Application.h"

#include <memory>

class QLockFile;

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

// Lets a workstation use the folder of temporary files until the result goes. Removes what others have left
// there days ago; a crash may have kept them from deleting it. Those that are still running keep all of
// theirs, among them images that aren't stored yet.
std::unique_ptr<QLockFile> EnterTemporaryFolder(const QString& folder);
