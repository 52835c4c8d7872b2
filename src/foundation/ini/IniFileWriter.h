// Writes typed values into the ini file of a serialiser.
#pragma once

#include "interfaces/Serializer.h"

class TIniPasses;

// Implements IDataWriter without any state of its own: section, content and pending changes live
// in the TIniPasses it is given, so a section set here counts for everything that shares that
// object.
class TIniFileWriter final : public IDataWriter
{
public:
    TIniFileWriter(TDataSerializer& serializer, TIniPasses& passes);

    TDataSerializer& GetSerializer() const override { return m_serializer; }
    void BeginWrite() override;
    void EndWrite() override;
    void CancelWrite() override;
    void SetSection(const QString& name) override;
    QString GetSection() const override;

    void EraseSection(const QString& section) override;
    void DeleteKey(const QString& section, const QString& key) override;

    void WriteString(const QString& key, const QString& value) override;
    void WriteStrings(const QString& key, const QStringList& list) override;
    void WriteGUID(const QString& key, const QUuid& value) override;
    void WriteBool(const QString& key, bool value) override;
    void WriteInteger(const QString& key, int value) override;
    void WriteFloat(const QString& key, double value) override;
    void WriteDateTime(const QString& key, const QDateTime& value) override;
    void WriteDate(const QString& key, QDate value) override;
    void WriteTime(const QString& key, QTime value) override;
    void WriteColor(const QString& key, const QColor& value) override;
    void WriteFont(const QString& key, const QFont& value, const QColor& color) override;

private:
    // Neither object is owned, and both must outlive the writer. TDataSerializer sees to that: it
    // holds the passes in a member declared before the writer, so they are destroyed after it.
    TDataSerializer& m_serializer;
    TIniPasses& m_passes;
};
