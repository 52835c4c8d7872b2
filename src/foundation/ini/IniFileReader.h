// Reads typed values from the ini file of a serialiser.
#pragma once

#include "interfaces/Serializer.h"

class TIniPasses;

// Owns neither the serialiser nor the passes, so both must outlive it. The section is kept in the
// TIniPasses: setting it here sets it for whoever shares that object.
class TIniFileReader final : public IDataReader
{
public:
    TIniFileReader(TDataSerializer& serializer, TIniPasses& passes);

    TDataSerializer& GetSerializer() const override { return m_serializer; }
    void BeginRead() override;
    void EndRead() override;
    void SetSection(const QString& name) override;
    QString GetSection() const override;

    bool SectionExists(const QString& name) const override;
    QStringList ReadSections() const override;
    QStringList ReadSectionValues() const override;
    bool ValueExists(const QString& key) const override;

    QString ReadString(const QString& key, const QString& missing) const override;
    QStringList ReadStrings(const QString& key, bool skipEmpty) const override;
    // Text that is no GUID raises EConvertError, whereas numbers, dates and times fall back to the
    // default.
    QUuid ReadGUID(const QString& key, const QUuid& missing) const override;
    bool ReadBool(const QString& key, bool missing) const override;
    int ReadInteger(const QString& key, int missing) const override;
    double ReadFloat(const QString& key, double missing) const override;
    QDateTime ReadDateTime(const QString& key, const QDateTime& missing) const override;
    QDate ReadDate(const QString& key, QDate missing) const override;
    QTime ReadTime(const QString& key, QTime missing) const override;
    QColor ReadColor(const QString& key, const QColor& missing) const override;
    // The colour goes both ways: it brings the default in and takes the result out. Null leaves it
    // unread.
    QFont ReadFont(const QString& key, const QFont& missing, QColor* color) const override;

private:
    // Nothing when the section or the key is absent, which differs from an empty value.
    std::optional<QString> Text(const QString& key) const;

    TDataSerializer& m_serializer;
    TIniPasses& m_passes;
};
