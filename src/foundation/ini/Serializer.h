// Reads and writes the typed values of one ini file.
#pragma once

#include "interfaces/Serializer.h"
#include "platform/Exception.h"

#include <functional>
#include <memory>

class TIniFile;
class TIniPasses;

class EIniFileChanged : public EInOutError
{
    using EInOutError::EInOutError;
};

// Made for one load or save, or as the base of an object that is loaded and saved itself:
//
//     TDataSerializer serializer(DataPath(kDisplayIni));
//     {
//         IDataReader& reader = serializer.GetReader();
//         const ReadPass pass(reader);            // raises when the file is missing
//         reader.SetSection("Config");
//         m_skin = reader.ReadString("SkinName", m_skin);
//     }
//     {
//         IDataWriter& writer = serializer.GetWriter();
//         WritePass pass(writer);
//         writer.SetSection("Config");
//         writer.WriteString("SkinName", m_skin);
//         pass.Commit(); // stores, or raises when the file can't be written
//     }
//
// Reader and writer share the section and, while passes are open, the content: what was written is read at
// once. Storing changes the written keys only, in the file as it is then, so that others may write it
// meanwhile. Reader and writer live as long as their serialiser, which belongs to one thread.
class TDataSerializer
{
public:
    explicit TDataSerializer(const QString& datafile = {}, const QString& section = {});
    // Works on the content in place of a file. The content must live as long.
    explicit TDataSerializer(TIniFile& content);
    virtual ~TDataSerializer();
    TDataSerializer(const TDataSerializer&) = delete;
    TDataSerializer& operator=(const TDataSerializer&) = delete;

    // The path is found whatever its case and slashes. A write pass must be over before another file is
    // chosen.
    void SetDatafile(const QString& path);
    QString GetDatafile() const;
    void SetSection(const QString& name);
    QString GetSection() const;
    // To be called when the new values are made from what the file holds. Storing them raises
    // EIniFileChanged, and leaves the file as it is, when it isn't the one that was read any more.
    void RefuseNews();

    IDataReader& GetReader();
    IDataWriter& GetWriter();

    // These call DoLoad and DoSave of the derived class, and answer what those do.
    bool Load();
    bool Save();

    // A change is told to OnChange at once, or when the outermost update ends.
    void Modified();
    void BeginUpdate();
    void EndUpdate();

    std::function<void(TDataSerializer&)> OnLoad;
    std::function<void(TDataSerializer&)> OnSave;
    std::function<void(TDataSerializer&)> OnChange;

protected:
    virtual bool DoLoad() { return false; }
    virtual bool DoSave() { return false; }

private:
    std::unique_ptr<TIniPasses> m_passes;
    std::unique_ptr<IDataReader> m_reader;
    std::unique_ptr<IDataWriter> m_writer;
    int m_updates = 0;
    bool m_modified = false;
};
