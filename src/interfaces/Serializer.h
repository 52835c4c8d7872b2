// Typed values of an ini file, as objects that are loaded and saved see them.
#pragma once

#include <QColor>
#include <QDateTime>
#include <QFont>
#include <QString>
#include <QStringList>
#include <QUuid>

class TDataSerializer;

// Values are read and written in passes: use ReadPass and WritePass below. Sections and keys are found in any
// case. A missing key, or a value that can't be read, gives the default.
class IDataReader
{
public:
    virtual ~IDataReader() = default;

    // The serialiser to which this reader belongs. Its writer stores defaults that the file lacks.
    virtual TDataSerializer& GetSerializer() const = 0;

    virtual void BeginRead() = 0;
    virtual void EndRead() = 0;
    virtual void SetSection(const QString& name) = 0;
    virtual QString GetSection() const = 0;

    virtual bool SectionExists(const QString& name) const = 0;
    virtual QStringList ReadSections() const = 0;
    virtual QStringList ReadSectionValues() const = 0; // "key=value" of the current section, in file order
    virtual bool ValueExists(const QString& key) const = 0;

    virtual QString ReadString(const QString& key, const QString& missing) const = 0;
    // The list stored as key1, key2, ... up to the first gap.
    virtual QStringList ReadStrings(const QString& key, bool skipEmpty = false) const = 0;
    // A text that is no GUID raises EConvertError.
    virtual QUuid ReadGUID(const QString& key, const QUuid& missing) const = 0;
    virtual bool ReadBool(const QString& key, bool missing) const = 0;
    virtual int ReadInteger(const QString& key, int missing) const = 0;
    virtual double ReadFloat(const QString& key, double missing) const = 0;
    virtual QDateTime ReadDateTime(const QString& key, const QDateTime& missing) const = 0;
    virtual QDate ReadDate(const QString& key, QDate missing) const = 0;
    virtual QTime ReadTime(const QString& key, QTime missing) const = 0;
    virtual QColor ReadColor(const QString& key, const QColor& missing) const = 0;
    // The colour belongs to the font; it keeps its value when the file has none.
    virtual QFont ReadFont(const QString& key, const QFont& missing, QColor* color = nullptr) const = 0;
};

// The file is replaced in one step when the outermost EndWrite comes; what the writer didn't touch stays as
// it was.
class IDataWriter
{
public:
    virtual ~IDataWriter() = default;

    virtual TDataSerializer& GetSerializer() const = 0;

    virtual void BeginWrite() = 0;
    virtual void EndWrite() = 0;
    // Ends a pass that failed: nothing of it, nor of the passes around it, is stored.
    virtual void CancelWrite() = 0;
    virtual void SetSection(const QString& name) = 0;
    virtual QString GetSection() const = 0;

    virtual void EraseSection(const QString& section) = 0;
    virtual void DeleteKey(const QString& section, const QString& key) = 0;

    virtual void WriteString(const QString& key, const QString& value) = 0;
    virtual void WriteStrings(const QString& key, const QStringList& list) = 0;
    virtual void WriteGUID(const QString& key, const QUuid& value) = 0;
    virtual void WriteBool(const QString& key, bool value) = 0;
    virtual void WriteInteger(const QString& key, int value) = 0;
    virtual void WriteFloat(const QString& key, double value) = 0;
    virtual void WriteDateTime(const QString& key, const QDateTime& value) = 0;
    virtual void WriteDate(const QString& key, QDate value) = 0;
    virtual void WriteTime(const QString& key, QTime value) = 0;
    virtual void WriteColor(const QString& key, const QColor& value) = 0;
    virtual void WriteFont(const QString& key, const QFont& value, const QColor& color = {}) = 0;
};

// Opens the file for reading as long as it lives. Passes nest.
class ReadPass
{
public:
    explicit ReadPass(IDataReader& reader)
        : m_reader(reader)
    {
        m_reader.BeginRead();
    }
    ~ReadPass() { m_reader.EndRead(); }
    ReadPass(const ReadPass&) = delete;
    ReadPass& operator=(const ReadPass&) = delete;

private:
    IDataReader& m_reader;
};

// Collects what is written until Commit stores it. Without Commit, as after an exception, the file stays as
// it was.
class WritePass
{
public:
    explicit WritePass(IDataWriter& writer)
        : m_writer(writer)
    {
        m_writer.BeginWrite();
    }
    ~WritePass()
    {
        if (!m_committed)
            m_writer.CancelWrite();
    }
    WritePass(const WritePass&) = delete;
    WritePass& operator=(const WritePass&) = delete;

    void Commit()
    {
        m_committed = true;
        m_writer.EndWrite();
    }

private:
    IDataWriter& m_writer;
    bool m_committed = false;
};
