// Records of the files by which software of medical practices exchanges patients and results.
#pragma once

#include <QByteArray>
#include <QStringList>

#include <map>

class TGDTConfig;

enum class GDTField
{
    RecordType,
    RecordLength, // computed when the record is written
    ReceiverID,
    SenderID,
    CharacterSet,
    Version,
    PatientNumber,
    // The patient
    NamePrefix,
    LastName,
    FirstName,
    BirthDate, // "05032009"
    Title,
    Field8480,
    InsuranceNumber,
    Residence,
    City, // City and PostalCode only where the practice's software has fields of its own for them
    PostalCode,
    Street,
    InsuranceKind,
    Sex,
    Height,
    Weight,
    NativeLanguage,
    // The examination
    SoftwareSupplier,
    Software,
    SoftwareRelease,
    DeviceID,
    TestID,
    ExamDate, // "05032009"
    ExamTime, // "070809"
    ArchiveIDs,
    FileFormat, // FileFormat and FileContent are written for each file
    FileContent,
    FileReferences,
    Findings,
    ExternalFindings,
    Field6226,
    Comments,
    Field6228,
    Field6330,
    Field6331,
    Signature
};

// One record. A field has one value or several lines.
class TGDTRecord
{
public:
    explicit TGDTRecord(const QString& type, const TGDTConfig& config);

    QString Get(GDTField field) const; // the last one of several lines
    QStringList GetLines(GDTField field) const;
    void Set(GDTField field, const QString& value) { SetLines(field, {value}); }
    void SetLines(GDTField field, const QStringList& lines);

    // All that was read, by the number of the field. Lines of one field are joined by "/".
    const std::map<QString, QString>& GetAllFields() const { return m_allFields; }
    // Further fields of others, written behind the number of the patient.
    void AddExtraField(const QString& number, const QString& value)
    {
        m_extraFields.emplace_back(number, value);
    }

    // Replaces what the record holds. Bad lines are logged and left out.
    void Read(const QByteArray& content);
    void LoadFromFile(const QString& fileName);

    QByteArray Write() const;
    // Makes the folders that are missing, and replaces the file in one step.
    void SaveToFile(const QString& fileName) const;

private:
    void AppendLine(QByteArray& text, const QString& number, const QString& value) const;
    void AppendFiles(QByteArray& text) const;

    const TGDTConfig& m_config;
    std::map<GDTField, QStringList> m_values;
    std::map<QString, QString> m_allFields;
    std::vector<std::pair<QString, QString>> m_extraFields;
};
