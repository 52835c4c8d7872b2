// Base of every configuration object: a group of settings that lives in an ini file, tells its observers of
// changes, and can be edited and cancelled. A class of its own is little more than the table of its values
// (see ConfigValue.h).
#pragma once

#include "frame/config/ConfigValue.h"
#include "platform/Exception.h"
#include "platform/ObserverList.h"

#include <atomic>
#include <map>
#include <vector>

class EConfigurationException : public Exception
{
    using Exception::Exception;
};

class EConfigFileNotFoundException : public EConfigurationException
{
    using EConfigurationException::EConfigurationException;
};

// The key that observers get once after a load.
inline constexpr QLatin1String kConfigurationLoaded("CONFIGURATIONDATA_LOADED");

class IConfigChangeNotification
{
public:
    virtual ~IConfigChangeNotification() = default;
    // Called in the thread that made the change. An empty key stands for several values.
    virtual void ConfigurationChanged(TConfigBase& sender, const QString& key) = 0;
};

// Values may be read in any thread. Everything else belongs to the main thread.
class TConfigBase
{
public:
    explicit TConfigBase(QLatin1String defaultDataFile); // below the data folder
    virtual ~TConfigBase() = default;
    TConfigBase(const TConfigBase&) = delete;
    TConfigBase& operator=(const TConfigBase&) = delete;

    QString GetDefaultDataFile() const;

    // Both answer what went wrong, as a text for the user, or an empty text. Without a name they work on the
    // default file. Values that the file lacks stay as they are. Saving writes what has changed here since
    // the last load or save, and everything into another file than the one loaded. It never creates a file:
    // the installation brings them all.
    [[nodiscard]] QString Load(const QString& fileName = {});
    [[nodiscard]] QString Save(const QString& fileName = {});

    // Saves a single setting that was changed outside the configuration pages. An error goes to the log.
    bool SaveToDefaultFile();

    void LoadFromFile(const QString& fileName);
    void SaveToFile(const QString& fileName);

    // Called before the user's changes are saved: corrects what can't be in force, and says what that was.
    virtual QString Correct() { return {}; }

    virtual void SetDefaults();
    // False when SetDefaults leaves everything as it is.
    bool HasDefaults() const;

    // Marks the object modified and tells the observers; silent while it loads.
    void Changed(const QString& key);
    bool IsModified() const { return m_modified; }
    void ClearModified() { m_modified = false; }

    Subscription Attach(IConfigChangeNotification* observer) { return m_observers.Add(observer); }
    // For listeners that depend on all configuration objects.
    static Subscription AttachToAll(IConfigChangeNotification* observer);

    // For tests: the objects of the program are as if it had just been started.
    static void RenewAll();

    // Changes made in between are in force at once. Cancelling brings every value back.
    void BeginEdit();
    bool IsEditing() const { return m_editing; }
    void EndEdit();
    void CancelEdit();

    // Single keys of the default file that are no value of the object, read and written directly.
    QString ReadStringValue(const QString& section, const QString& key, const QString& missing) const;
    int ReadIntegerValue(const QString& section, const QString& key, int missing) const;
    bool ReadBoolValue(const QString& section, const QString& key, bool missing) const;
    void WriteStringValue(const QString& section, const QString& key, const QString& value) const;

protected:
    // Brings an older layout of the file to today's before the values are read.
    virtual void Migrate(IDataReader& /*reader*/, IDataWriter& /*writer*/) { }
    // Called after the values were read: checks them, and gives the file what it lacks.
    virtual void Complete(IDataReader& /*reader*/, IDataWriter& /*writer*/) { }
    // Gives the file the keys that it lacks. Part of Complete.
    void FillIn(IDataReader& reader, IDataWriter& writer) const;
    // Nobody but the file's owner may read it.
    virtual bool HoldsSecrets() const { return false; }

private:
    friend class ConfigEntry;
    template <class T> friend T& Config();

    void LoadOnFirstUse();
    QString ReadFile(const QString& file);
    std::map<QString, QString> FilesOf(const QString& fileName) const;
    void LoadValues(const QString& path, const QString& name);
    bool SaveValues(const QString& path, const QString& name, bool isOwnFile);
    std::vector<ConfigEntry*> EntriesOf(const QString& name) const;
    bool IsOwnFile(const QString& fileName) const;
    void ProtectFile(const QString& path) const;

    template <class Access> auto ReadDirectly(const QString& section, Access access) const;
    template <class Access> void WriteDirectly(const QString& section, Access access) const;

    const QLatin1String m_defaultDataFile;
    QString m_file;                      // last loaded; the values remember what it held
    std::vector<ConfigEntry*> m_entries; // members of the derived class, in their order
    ObserverList<IConfigChangeNotification> m_observers;
    bool m_loading = false;
    std::atomic<bool> m_loaded = false;
    bool m_modified = false;
    bool m_editing = false;
};

// The one object of a configuration class. Its first use, in any thread, reads its file.
template <class T> T& Config()
{
    static T config;
    config.LoadOnFirstUse();
    return config;
}
