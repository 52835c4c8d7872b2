/*
 * Moves values between configuration objects and their ini files. Each ConfigEntry registers with
 * its owner when it is constructed, and TConfigBase walks these entries for loading, saving and
 * editing. Entries may live in other files than the object's own, so loading and saving go file by
 * file, each with the entries that name it. Changes are not announced while a file is being read;
 * Load sends one notice for the whole object afterwards. Objects loaded on first use are also
 * remembered, so that RenewAll can make them read again.
 */
#include "frame/config/ConfigBase.h"

#include "foundation/ini/Serializer.h"
#include "foundation/services/Log.h"
#include "platform/DataFolder.h"

#include <QFile>

#include <mutex>
#include <set>

namespace {

ObserverList<IConfigChangeNotification>& ObserversOfAll()
{
    static ObserverList<IConfigChangeNotification> observers;
    return observers;
}

// One lock for all: while an object loads, it may use another for the first time.
std::recursive_mutex g_firstUse;

std::set<TConfigBase*>& UsedObjects()
{
    static std::set<TConfigBase*> objects;
    return objects;
}

QString Quoted(QString fileName)
{
    // The name a'b.ini becomes 'a''b.ini'.
    return u'\'' + fileName.replace(u'\'', QStringLiteral("''")) + u'\'';
}

void RequireFile(const QString& fileName)
{
    if (!QFile::exists(fileName))
        throw EConfigFileNotFoundException(
            QStringLiteral("Configurationfile not found - ") + Quoted(fileName));
}

}

ConfigEntry::ConfigEntry(TConfigBase* owner, const char* section, const char* key, unsigned flags,
    const char* notice, QLatin1String file)
    : m_owner(*owner)
    , m_section(section)
    , m_key(key)
    , m_flags(flags)
    , m_notice(notice ? notice : key)
    , m_file(file)
{
    // The owner keeps this address, so the entry must stay in place. The order of construction is
    // the order of loading and saving.
    owner->m_entries.push_back(this);
}

void ConfigEntry::Load(IDataReader& reader)
{
    if (HasFlag(NotRead))
        return;
    reader.SetSection(m_section);
    Read(reader, m_key);
    m_isWritten = false;
}

void ConfigEntry::Save(IDataWriter& writer)
{
    if (HasFlag(NotWritten))
        return;
    writer.SetSection(m_section);
    // Only a note that something was written: the pass is not committed yet. ConfirmSaved acts on
    // it after the commit.
    m_isWritten = WriteNews(writer.GetSerializer().GetReader(), writer, m_key);
}

void ConfigEntry::ConfirmSaved(IDataReader& reader)
{
    // The mark is used up here, so a second call without a new Save does nothing.
    if (!std::exchange(m_isWritten, false))
        return;
    reader.SetSection(m_section);
    Remember(reader, m_key);
}

void ConfigEntry::FillIn(IDataReader& reader, IDataWriter& writer) const
{
    reader.SetSection(m_section);
    // Only missing keys are written; a value in the file stays as it is.
    if (!HasFlag(NotWritten) && !reader.ValueExists(m_key))
        Write(writer, m_key);
}

// Unlike Save this leaves m_isWritten alone, so writing to a foreign file doesn't change what the
// entry remembers of its own.
void ConfigEntry::SaveCopy(IDataWriter& writer) const
{
    if (HasFlag(NotWritten))
        return;
    writer.SetSection(m_section);
    Write(writer, m_key);
}

void ConfigEntry::Announce()
{
    if (!HasFlag(NotAnnounced))
        m_owner.Changed(m_notice);
}

TConfigBase::TConfigBase(QLatin1String defaultDataFile)
    : m_defaultDataFile(defaultDataFile)
{
}

QString TConfigBase::GetDefaultDataFile() const
{
    return DataPath(m_defaultDataFile);
}

QString TConfigBase::Load(const QString& fileName)
{
    const QString error = ReadFile(fileName.isEmpty() ? GetDefaultDataFile() : fileName);
    // ReadFile has ended the loading by now, so Changed no longer holds the notice back.
    if (error.isEmpty())
        Changed(kConfigurationLoaded);
    return error;
}

QString TConfigBase::ReadFile(const QString& file)
{
    if (!QFile::exists(file))
        return QStringLiteral("Configurationfile not found: ") + Quoted(file);
    try {
        LoadFromFile(file);
    } catch (const std::exception& error) {
        return QStringLiteral("Failed to load Configurationdata from: ") + Quoted(file)
            + QStringLiteral(" - ") + QString::fromUtf8(error.what());
    }
    return {};
}

QString TConfigBase::Save(const QString& fileName)
{
    try {
        SaveToFile(fileName.isEmpty() ? GetDefaultDataFile() : fileName);
    } catch (const std::exception& error) {
        return QString::fromUtf8(error.what());
    }
    return {};
}

void TConfigBase::LoadOnFirstUse()
{
    // The first test spares the lock. The second is needed because another thread may have loaded
    // while this one waited, and m_loading stops the same thread when it comes back through the
    // recursive lock in the middle of loading.
    if (m_loaded)
        return;
    const std::lock_guard lock(g_firstUse);
    if (m_loaded || m_loading)
        return;
    UsedObjects().insert(this);
    if (const QString error = ReadFile(GetDefaultDataFile()); !error.isEmpty())
        LogWarning(QStringLiteral("Configuration"), error);
    // A failed load counts as well; otherwise each use would try again and log the same warning.
    m_loaded = true;
}

void TConfigBase::RenewAll()
{
    const std::lock_guard lock(g_firstUse);
    for (TConfigBase* config : UsedObjects()) {
        for (ConfigEntry* entry : config->m_entries)
            entry->Renew();
        // With m_file empty, the default file counts as the own one again, and the cleared
        // m_loaded lets the next first use read it.
        config->m_file.clear();
        config->m_editing = false;
        config->m_modified = false;
        config->m_loaded = false;
    }
}

Subscription TConfigBase::AttachToAll(IConfigChangeNotification* observer)
{
    return ObserversOfAll().Add(observer);
}

bool TConfigBase::SaveToDefaultFile()
{
    const QString error = Save();
    if (!error.isEmpty())
        LogError(QStringLiteral("Configuration"), error);
    return error.isEmpty();
}

void TConfigBase::LoadFromFile(const QString& fileName)
{
    RequireFile(fileName);
    // This must come before m_file is set, because IsOwnFile compares with the file used so far.
    if (!IsOwnFile(fileName))
        for (ConfigEntry* entry : m_entries)
            entry->Forget();
    m_file = fileName;

    m_loading = true;
    // The guard also runs when reading throws. Otherwise m_loading would stay set and Changed
    // would be silent from then on.
    const auto done = qScopeGuard([this] {
        m_loading = false;
        m_loaded = true;
    });
    for (const auto& [name, path] : FilesOf(fileName))
        if (QFile::exists(path))
            LoadValues(path, name);
}

void TConfigBase::SaveToFile(const QString& fileName)
{
    const std::map<QString, QString> files = FilesOf(fileName);
    // All files are checked before the first is written, so a missing one doesn't leave the values
    // half saved.
    for (const auto& [name, path] : files)
        RequireFile(path);
    for (const auto& [name, path] : files)
        while (!SaveValues(path, name, IsOwnFile(fileName))) { }
    ClearModified();
}

void TConfigBase::FillIn(IDataReader& reader, IDataWriter& writer) const
{
    // The empty name stands for the object's own file; entries that live elsewhere are not filled
    // in here.
    for (const ConfigEntry* entry : EntriesOf({}))
        entry->FillIn(reader, writer);
}

bool TConfigBase::IsOwnFile(const QString& fileName) const
{
    return fileName == (m_file.isEmpty() ? GetDefaultDataFile() : m_file);
}

void TConfigBase::LoadValues(const QString& path, const QString& name)
{
    const bool isOwnFile = name.isEmpty();
    ProtectFile(path);
    TDataSerializer file(path);
    const ReadPass pass(file.GetReader());
    WritePass changes(file.GetWriter());

    // Migration comes before the entries read and completion after it. Both concern the own file
    // only.
    if (isOwnFile)
        Migrate(file.GetReader(), file.GetWriter());
    for (ConfigEntry* entry : EntriesOf(name))
        entry->Load(file.GetReader());
    if (isOwnFile)
        Complete(file.GetReader(), file.GetWriter());

    try {
        changes.Commit();
        // Confirming waits for the commit, so entries don't take values for saved that never
        // reached the file.
        for (ConfigEntry* entry : EntriesOf(name))
            entry->ConfirmSaved(file.GetReader());
    } catch (const Exception& error) {
        // The values are in force all the same, and the next load tries again.
        LogWarning(QStringLiteral("Configuration"), error.Message());
    }
}

// False when another program was quicker: lists are to be joined with what it wrote, and their numbers
// changed.
bool TConfigBase::SaveValues(const QString& path, const QString& name, bool isOwnFile)
{
    ProtectFile(path);
    TDataSerializer file(path);
    // Makes the commit below throw EIniFileChanged when the file has changed in the meantime,
    // instead of writing over it.
    file.RefuseNews();
    const ReadPass reading(file.GetReader());
    WritePass pass(file.GetWriter());
    for (ConfigEntry* entry : EntriesOf(name))
        isOwnFile ? entry->Save(file.GetWriter()) : entry->SaveCopy(file.GetWriter());
    try {
        pass.Commit();
    } catch (const EIniFileChanged&) {
        return false;
    }
    for (ConfigEntry* entry : EntriesOf(name))
        entry->ConfirmSaved(file.GetReader());
    return true;
}

std::vector<ConfigEntry*> TConfigBase::EntriesOf(const QString& name) const
{
    std::vector<ConfigEntry*> entries;
    std::ranges::copy_if(m_entries, std::back_inserter(entries),
        [&](const ConfigEntry* entry) { return entry->GetFile() == name; });
    return entries;
}

void TConfigBase::ProtectFile(const QString& path) const
{
    // Set before each reading and writing, so that a file with secrets is open to its owner only.
    if (HoldsSecrets())
        QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner);
}

// The own file, and those of values that live elsewhere in the same data folder.
std::map<QString, QString> TConfigBase::FilesOf(const QString& fileName) const
{
    QString folder = GetExeDir();
    // The folder is what remains without the default name: "/data/Display.ini" with the default
    // "Display.ini" leaves "/data/". A file of another name leaves the program's folder in force.
    if (fileName.endsWith(m_defaultDataFile, Qt::CaseInsensitive))
        folder = fileName.chopped(m_defaultDataFile.size());

    // The empty key sorts first, so the own file is handled before the others. Several entries in
    // one file give a single element.
    std::map<QString, QString> files = {{QString(), fileName}};
    for (const ConfigEntry* entry : m_entries)
        if (!entry->GetFile().isEmpty())
            files.try_emplace(entry->GetFile(), ResolvePath(folder + entry->GetFile()));
    return files;
}

void TConfigBase::SetDefaults()
{
    for (ConfigEntry* entry : m_entries)
        entry->SetDefault();
}

bool TConfigBase::HasDefaults() const
{
    return std::ranges::any_of(m_entries, &ConfigEntry::HasDefault);
}

void TConfigBase::Changed(const QString& key)
{
    // While loading, neither the mark nor the observers are touched.
    if (m_loading)
        return;
    m_modified = true;
    const auto tell = [&](IConfigChangeNotification& observer) { observer.ConfigurationChanged(*this, key); };
    m_observers.Notify(tell);
    ObserversOfAll().Notify(tell);
}

void TConfigBase::BeginEdit()
{
    // A second call during an edit must not keep the values again, or CancelEdit would return to a
    // state in the middle of it.
    if (std::exchange(m_editing, true))
        return;
    for (ConfigEntry* entry : m_entries)
        entry->Keep();
    ClearModified();
}

void TConfigBase::EndEdit()
{
    // The values stay as they are and are not written to a file here. Without an edit under way
    // the mark is left alone.
    if (std::exchange(m_editing, false))
        ClearModified();
}

void TConfigBase::CancelEdit()
{
    if (!std::exchange(m_editing, false))
        return;
    for (ConfigEntry* entry : m_entries)
        entry->Restore();
    // Last, because a change announced while restoring would set the mark again.
    ClearModified();
}

// Goes past the entries and always to the default file, even if another one was loaded. Throws
// when that file is missing.
template <class Access> auto TConfigBase::ReadDirectly(const QString& section, Access access) const
{
    RequireFile(GetDefaultDataFile());
    TDataSerializer file(GetDefaultDataFile(), section);
    const ReadPass pass(file.GetReader());
    return access(file.GetReader());
}

template <class Access> void TConfigBase::WriteDirectly(const QString& section, Access access) const
{
    RequireFile(GetDefaultDataFile());
    TDataSerializer file(GetDefaultDataFile(), section);
    WritePass pass(file.GetWriter());
    access(file.GetWriter());
    // If access throws, this is not reached and nothing is committed.
    pass.Commit();
}

// The fallback covers a missing key only; a missing file throws EConfigFileNotFoundException.
QString TConfigBase::ReadStringValue(const QString& section, const QString& key, const QString& missing) const
{
    return ReadDirectly(section, [&](const IDataReader& file) { return file.ReadString(key, missing); });
}

int TConfigBase::ReadIntegerValue(const QString& section, const QString& key, int missing) const
{
    return ReadDirectly(section, [&](const IDataReader& file) { return file.ReadInteger(key, missing); });
}

bool TConfigBase::ReadBoolValue(const QString& section, const QString& key, bool missing) const
{
    return ReadDirectly(section, [&](const IDataReader& file) { return file.ReadBool(key, missing); });
}

void TConfigBase::WriteStringValue(const QString& section, const QString& key, const QString& value) const
{
    WriteDirectly(section, [&](IDataWriter& file) { file.WriteString(key, value); });
}
