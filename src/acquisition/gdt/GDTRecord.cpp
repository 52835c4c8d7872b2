/*
 * Reads and writes GDT records, the lines by which a practice's software and a device exchange
 * patients and results. The table kRows drives both ways: it ties fields to their numbers, and its
 * order is the order of the lines written. Reading sorts the values into lists by field, and
 * writing puts those lists back into lines and enters the total length last. The configuration can
 * give some fields other numbers and chooses the character set.
 */
#include "acquisition/gdt/GDTRecord.h"

#include "foundation/files/SaveFile.h"
#include "foundation/services/Log.h"
#include "frame/config/exchange/GDTConfig.h"
#include "frame/config/exchange/WorklistSCPConfig.h"
#include "platform/AnsiText.h"

#include <QDir>
#include <QFileInfo>
#include <QStringDecoder>
#include <QStringEncoder>

namespace {

constexpr char kOem[] = "IBM850";
// Three digits, four digits and two characters: 3 + 4 + 2.
constexpr int kFrame = 9; // of a line: its length, the number of the field, the line end

using Mapping = ConfigValue<QString> TFieldMappings::*;

// A row with isMappedOnWrite must also have a mapping, as Write follows the pointer without a
// test.
struct Row
{
    GDTField field;
    const char* number;        // empty: only the configured one
    const char* ofOther = "";  // the number in the other form of results
    Mapping mapping = nullptr; // a number that the practice's software uses
    bool isMappedOnWrite = false;
};

// In the order in which they are written
constexpr Row kRows[] = {
    {GDTField::RecordType, "8000"},
    {GDTField::RecordLength, "8100"},
    {GDTField::ReceiverID, "8315"},
    {GDTField::SenderID, "8316"},
    {GDTField::CharacterSet, "9206"},
    {GDTField::Version, "9218"},
    {GDTField::PatientNumber, "3000", "", &TFieldMappings::Id},
    {GDTField::NamePrefix, "3100"},
    {GDTField::LastName, "3101", "", &TFieldMappings::Name},
    {GDTField::FirstName, "3102", "", &TFieldMappings::Prename},
    {GDTField::BirthDate, "3103", "", &TFieldMappings::Birth},
    {GDTField::Title, "3104"},
    {GDTField::Field8480, "8480"},
    {GDTField::InsuranceNumber, "3105"},
    {GDTField::Residence, "3106"},
    {GDTField::City, "", "", &TFieldMappings::City},
    {GDTField::PostalCode, "", "", &TFieldMappings::PLZ},
    {GDTField::Street, "3107", "", &TFieldMappings::Street},
    {GDTField::InsuranceKind, "3108"},
    {GDTField::Sex, "3110", "", &TFieldMappings::Sex},
    {GDTField::Height, "3622"},
    {GDTField::Weight, "3623"},
    {GDTField::NativeLanguage, "3628"},
    {GDTField::SoftwareSupplier, "0102"},
    {GDTField::Software, "0103"},
    {GDTField::SoftwareRelease, "0132"},
    {GDTField::DeviceID, "8402"},
    {GDTField::TestID, "8410"},
    {GDTField::ExamDate, "6200", "", &TFieldMappings::Date, true},
    {GDTField::ExamTime, "6201", "", &TFieldMappings::Time, true},
    {GDTField::ArchiveIDs, "6202", "6302"},
    {GDTField::FileFormat, "6203", "6303"},
    {GDTField::FileContent, "6204", "6304"},
    {GDTField::FileReferences, "6205", "6305"},
    {GDTField::Findings, "6220"},
    {GDTField::ExternalFindings, "6221"},
    {GDTField::Field6226, "6226"},
    {GDTField::Comments, "6227"},
    {GDTField::Field6228, "6228"},
    {GDTField::Field6330, "6330"},
    {GDTField::Field6331, "6331"},
    {GDTField::Signature, "8990"},
};

// Whether records of this type tell of an examination. Others only have the data of a patient.
bool IsExamination(const QString& recordType)
{
    return recordType == QLatin1String("6302") || recordType == QLatin1String("6310");
}

// The other number needs both the setting and an entry in the row: FileReferences then gives 6305
// instead of 6205, while LastName stays 3101.
QString NumberOf(const Row& row)
{
    const bool isOther = row.ofOther[0] != '\0' && WorklistSCPConfig().Use6305ForResponse;
    return QLatin1String(isOther ? row.ofOther : row.number);
}

}

// These two values are only a start for writing: Read clears them along with the rest.
TGDTRecord::TGDTRecord(const QString& type, const TGDTConfig& config)
    : m_config(config)
{
    Set(GDTField::RecordType, type);
    Set(GDTField::Version, QStringLiteral("2.10"));
}

// If a field occurs several times, this is its last line. GetLines gives them all.
QString TGDTRecord::Get(GDTField field) const
{
    const QStringList lines = GetLines(field);
    return lines.isEmpty() ? QString() : lines.last();
}

// Searches instead of using [], which would add an empty entry and isn't possible in a const
// method.
QStringList TGDTRecord::GetLines(GDTField field) const
{
    const auto found = m_values.find(field);
    return found == m_values.end() ? QStringList() : found->second;
}

// A line break would begin another field.
void TGDTRecord::SetLines(GDTField field, const QStringList& lines)
{
    // The reference is to the stored list, so the loop changes that and not the caller's. Tabs and
    // other control characters become blanks as well.
    QStringList& values = m_values[field] = lines;
    for (QString& value : values)
        for (QChar& c : value)
            if (c < u' ' || c == QChar(0x7F))
                c = u' ';
}

void TGDTRecord::Read(const QByteArray& content)
{
    constexpr int kLongestValue = 255;
    m_values.clear();
    m_allFields.clear();
    QStringDecoder oem(kOem);
    const QString text = m_config.ConvertOemToAnsi ? QString(oem(content)) : AnsiToText(content);
    std::map<GDTField, QStringList> mapped;
    for (const QString& part : text.split(u'\n')) {
        // A shorter line has no room for a value after length and number. Trimming also removes
        // the carriage return that the split leaves.
        const QString line = part.trimmed();
        if (line.size() <= 6)
            continue;
        // "0143101Meier" gives the number 3101 and the value "Meier". The length in front isn't
        // compared with the line.
        const QString number = line.mid(3, 4).trimmed();
        const QString value = line.mid(7).trimmed();
        if (number.isEmpty()) {
            LogMessage(QStringLiteral("GDT-Parser"), QStringLiteral("GDT"),
                QStringLiteral("Failed to extract Fieldidentifier. Line = ") + line, LogLevel::Error);
            continue;
        }
        // Keeps every number, also those that no row knows, with the value uncut. Repeated ones
        // are joined: "a" and "b" become "a/b".
        const auto [known, isNew] = m_allFields.try_emplace(number, value);
        if (!isNew)
            known->second += u'/' + value;
        // All rows are tried, as one line may serve several fields. If the practice uses 3106 for
        // the city, the value goes to City and to Residence.
        for (const Row& row : kRows) {
            const QString own = row.mapping ? (m_config.Mappings.*row.mapping).Get().trimmed() : QString();
            // Collected apart, so that after the last line these values can replace the usual ones
            // instead of being added to them, whichever came first in the file.
            if (!own.isEmpty() && own == number)
                mapped[row.field] += value.left(kLongestValue);
            else if (number == NumberOf(row))
                m_values[row.field] += value.left(kLongestValue);
        }
    }
    // The fields that the practice has set up say it better than the usual ones.
    for (auto& [field, lines] : mapped)
        m_values[field] = lines;
}

// If the file can't be opened, the record keeps its former values, as only Read clears them.
void TGDTRecord::LoadFromFile(const QString& fileName)
{
    QFile file(fileName);
    if (!file.open(QFile::ReadOnly))
        throw EInOutError(QStringLiteral("%1: %2").arg(fileName, file.errorString()));
    Read(file.readAll());
}

void TGDTRecord::AppendLine(QByteArray& text, const QString& number, const QString& value) const
{
    constexpr int kLongestLine = 999; // its length has three digits
    QStringEncoder oem(kOem);
    const QByteArray bytes = m_config.ConvertAnsiToOem ? QByteArray(oem(value)) : TextToAnsi(value);
    // Cut and counted after the conversion, because the length is in bytes: at most 990 remain for
    // the value. "Meier" has 5, so its line begins with 014.
    const QByteArray written = bytes.left(kLongestLine - kFrame);
    text += QByteArray::number(written.size() + kFrame).rightJustified(3, '0') + number.toLatin1() + written
        + "\r\n";
}

// Each file gets its own group in the order of the table: format, content, reference. Format and
// content are the same for all files, since Get only knows one value.
void TGDTRecord::AppendFiles(QByteArray& text) const
{
    for (const QString& file : GetLines(GDTField::FileReferences))
        for (const Row& row : kRows)
            if (row.field == GDTField::FileReferences)
                AppendLine(text, NumberOf(row), file);
            else if (row.field == GDTField::FileFormat || row.field == GDTField::FileContent)
                AppendLine(text, NumberOf(row), Get(row.field));
}

QByteArray TGDTRecord::Write() const
{
    QByteArray text;
    qsizetype lengthAt = 0;
    for (const Row& row : kRows) {
        QStringList lines = GetLines(row.field);
        if (row.field == GDTField::RecordLength) {
            // Where the digits of the total length will stand: behind the three digits and the
            // field number of this line. After a first line of 13 bytes that is 13 + 7 = 20.
            lengthAt = text.size() + kFrame - 2;
            // The zeros hold the place, so that the final size already counts this line.
            lines = {QStringLiteral("00000")};
        } else if (row.field == GDTField::DeviceID && Get(row.field).isEmpty()
            && IsExamination(Get(GDTField::RecordType))) {
            // Examinations always name a device. Records of other types leave the line out if none
            // is set.
            lines = {QStringLiteral("KORVUYT")};
        } else if (row.field == GDTField::FileReferences) {
            AppendFiles(text);
            continue;
        } else if (row.field == GDTField::FileFormat || row.field == GDTField::FileContent) {
            continue; // written together with each file
        }
        const QString own =
            row.isMappedOnWrite ? (m_config.Mappings.*row.mapping).Get().trimmed() : QString();
        // City and PostalCode have no number here and aren't mapped on writing, so they are read
        // but never written.
        const QString number = own.isEmpty() ? QLatin1String(row.number) : own;
        // Empty lines are dropped, except in comments, where they may separate paragraphs.
        for (const QString& line : lines)
            if (!number.isEmpty() && (!line.isEmpty() || row.field == GDTField::Comments))
                AppendLine(text, number, line);
        // Extra fields follow the patient number at once, wherever the caller added them.
        if (row.field == GDTField::PatientNumber)
            for (const auto& [extra, value] : m_extraFields)
                if (!value.isEmpty())
                    AppendLine(text, extra, value);
    }
    // Filled up to the five digits of the placeholder, so nothing moves: 312 bytes become 00312.
    const QByteArray length = QByteArray::number(text.size()).rightJustified(5, '0');
    return text.replace(lengthAt, length.size(), length);
}

// Makes missing folders first, as a file can't be created without them.
void TGDTRecord::SaveToFile(const QString& fileName) const
{
    QDir().mkpath(QFileInfo(fileName).path());
    SaveFile(fileName, Write());
}
