#pragma once

#include "frame/config/ConfigBase.h"

// Loads the configuration objects that the viewer needs from its first moment on. Each object is reached
// through the function beside its class, such as GUIConfig(). Whoever needs another one calls its
// EnsureLoaded first.
class TApplicationConfiguration
{
public:
    TApplicationConfiguration();

    // For rooms with such objects of their own. Only for files that are there.
    void LoadAtStart(TConfigBase& config, const QString& name);

    std::vector<TConfigBase*> GetConfigurations() const;

    // The first call loads. Failures are shown and never stop the start.
    void EnsureLoaded();

private:
    struct Entry
    {
        TConfigBase& config;
        QString name;
    };

    std::vector<Entry> m_entries;
    bool m_loaded = false;
};

TApplicationConfiguration& ApplicationConfiguration();
