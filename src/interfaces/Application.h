// The files and folders that the running workstation works with.
#pragma once

#include "interfaces/RegisteredInterface.h"

// May be asked from any thread. Folders end in a slash.
class IApplication : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{EAB40457-F5F5-439A-B948-A4083C39FD39}";

    virtual QString GetMainDir() const = 0; // the data folder
    virtual QString GetConfigDir() const = 0;
    virtual QString GetCriticalImagesDir() const = 0;
    virtual QString GetTempDir() const = 0;
    virtual QString GetOfflineCacheDir() const = 0;

    // These belong to the current image database.
    virtual QString GetDatabaseFile() const = 0;
    virtual QString GetPicDir() const = 0;
    virtual QString GetSmallPicDir() const = 0; // thumbnails
};
