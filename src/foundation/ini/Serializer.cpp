/*
 * Joins a reader and a writer over one TIniPasses, so that datafile, section and open content are
 * the same for both, and adds notices for derived classes. Load and Save run DoLoad or DoSave,
 * clear the modified flag and then call their callback. Modified calls OnChange at once or,
 * between BeginUpdate and EndUpdate, leaves it to the outermost EndUpdate.
 */
#include "foundation/ini/Serializer.h"

#include "foundation/ini/IniFileReader.h"
#include "foundation/ini/IniFileWriter.h"
#include "foundation/ini/IniPasses.h"

TDataSerializer::TDataSerializer(const QString& datafile, const QString& section)
    : m_passes(std::make_unique<TIniPasses>())
    , m_reader(std::make_unique<TIniFileReader>(*this, *m_passes))
    , m_writer(std::make_unique<TIniFileWriter>(*this, *m_passes))
{
    m_passes->datafile = datafile;
    m_passes->section = section;
}

TDataSerializer::TDataSerializer(TIniFile& content)
    : TDataSerializer()
{
    m_passes->content = &content;
}

// Defined here, where TIniPasses is complete; the header only declares it, and a unique_ptr can't
// delete an incomplete type.
TDataSerializer::~TDataSerializer() = default;

void TDataSerializer::SetDatafile(const QString& path)
{
    if (path == m_passes->datafile)
        return;
    if (m_passes->IsWriting())
        throw Exception(QStringLiteral("Writeoperation in progress - cannot change Datafile."));
    m_passes->datafile = path;
}

QString TDataSerializer::GetDatafile() const
{
    return m_passes->datafile;
}

void TDataSerializer::SetSection(const QString& name)
{
    m_passes->section = name;
}

QString TDataSerializer::GetSection() const
{
    return m_passes->section;
}

void TDataSerializer::RefuseNews()
{
    m_passes->refusesNews = true;
}

IDataReader& TDataSerializer::GetReader()
{
    return *m_reader;
}

IDataWriter& TDataSerializer::GetWriter()
{
    return *m_writer;
}

bool TDataSerializer::Load()
{
    const bool loaded = DoLoad();
    m_modified = false;
    if (OnLoad)
        OnLoad(*this);
    return loaded;
}

bool TDataSerializer::Save()
{
    const bool saved = DoSave();
    m_modified = false;
    if (OnSave)
        OnSave(*this);
    return saved;
}

void TDataSerializer::Modified()
{
    m_modified = true;
    if (m_updates == 0 && OnChange)
        OnChange(*this);
}

void TDataSerializer::BeginUpdate()
{
    ++m_updates;
}

void TDataSerializer::EndUpdate()
{
    if (m_updates == 0)
        throw Exception(QStringLiteral("EndUpdate underrun"));
    // After two BeginUpdate calls and a Modified, the first EndUpdate only lowers the count from 2
    // to 1; the second reaches 0 and calls OnChange once.
    if (--m_updates == 0 && m_modified && OnChange)
        OnChange(*this);
}
