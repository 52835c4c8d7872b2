#include "browser/query/StudyReports.h"

#include "browser/sources/MediumFiles.h"
#include "foundation/files/DefaultProgram.h"
#include "foundation/files/TextFile.h"
#include "foundation/services/Log.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"

#include <QDir>
#include <QFileInfo>

#include <array>

namespace {

const QString kFileName = QStringLiteral("Reports.def");

// An attribute that each study has, for reports about all of them.
constexpr DicomTag kStatic = 0x00190001;

void Log(const QString& text, LogLevel level = LogLevel::Information)
{
    LogMessage({}, QStringLiteral("Study Reports"), text, level);
}

QString TagText(DicomTag tag)
{
    const QString digits = QStringLiteral("%1").arg(tag, 8, 16, QLatin1Char('0')).toUpper();
    return digits.left(4) + u',' + digits.mid(4);
}

// Reads a definition from left to right. Positions count from 1.
class LineReader
{
public:
    explicit LineReader(const QString& line)
        : m_line(line.trimmed())
    {
    }

    QLatin1String NextToken()
    {
        constexpr std::array<const char*, 9> kTokens = {
            "<Exams>", "</Exams>", "<Exam ", "ID", "TAG", "REPORT", "=", ">", "/>"};
        SkipBlanks();
        if (m_place >= m_line.size())
            Raise("Unexpected end of line");
        for (const char* text : kTokens)
            if (const QLatin1String token(text);
                QStringView(m_line).mid(m_place).startsWith(token, Qt::CaseInsensitive)) {
                m_place += token.size();
                return token;
            }
        Raise("Parse Error - Unknown Format");
    }

    // Reads what follows the name of an attribute: = "value"
    QString ReadValue()
    {
        Expect(u'=', "Parse Error - '=' expected");
        Expect(u'"', "Parse Error - \" expected");
        const qsizetype end = m_line.indexOf(u'"', m_place);
        if (end < 0) {
            m_place = m_line.size();
            Raise("Unexpected end of line");
        }
        const QString value = m_line.mid(m_place, end - m_place);
        m_place = end + 1;
        return value;
    }

    [[noreturn]] void Raise(const char* problem) const
    {
        throw Exception(QStringLiteral("%1 at Position %2").arg(QLatin1String(problem)).arg(m_place + 1));
    }

private:
    void SkipBlanks()
    {
        while (m_place < m_line.size() && m_line[m_place].isSpace())
            ++m_place;
    }
    void Expect(QChar letter, const char* problem)
    {
        SkipBlanks();
        if (m_place >= m_line.size() || m_line[m_place] != letter)
            Raise(problem);
        ++m_place;
    }

    const QString m_line;
    qsizetype m_place = 0;
};

// "0010,0020", with any character in the middle
DicomTag ParseTag(const QString& text)
{
    bool isGroup = false;
    bool isElement = false;
    const DicomTag group = text.left(4).toUInt(&isGroup, 16);
    const DicomTag element = text.mid(5).toUInt(&isElement, 16);
    if (text.size() != 9 || !isGroup || !isElement)
        throw Exception(QStringLiteral("Format Error: Use Format 0010,0010 for Tag Attribute."));
    return group << 16 | element;
}

}

std::optional<TTavikReportDef> ParseReportLine(const QString& line)
{
    LineReader reader(line);
    const QLatin1String first = reader.NextToken();
    if (first == QLatin1String("<Exams>") || first == QLatin1String("</Exams>"))
        return {};
    if (first != QLatin1String("<Exam "))
        throw Exception(QStringLiteral("Parse Error - <Exam ... > expected."));
    QString tag;
    TTavikReportDef definition;
    while (tag.isEmpty() || definition.id.isEmpty() || definition.report.isEmpty()) {
        const QLatin1String name = reader.NextToken();
        if (name == QLatin1String("ID"))
            definition.id = reader.ReadValue();
        else if (name == QLatin1String("TAG"))
            tag = reader.ReadValue();
        else if (name == QLatin1String("REPORT"))
            definition.report = reader.ReadValue();
        else
            reader.Raise("Parse Error - TAG or ID or REPORT-Attribute expected");
    }
    definition.tag = ParseTag(tag);
    return definition;
}

TTavikReportDefs ParseReportLines(const QStringList& lines)
{
    TTavikReportDefs definitions;
    for (qsizetype i = 0; i < lines.size(); ++i)
        try {
            if (!lines[i].trimmed().isEmpty())
                if (const auto definition = ParseReportLine(lines[i]))
                    definitions.push_back(*definition);
        } catch (const Exception& error) {
            throw Exception(QStringLiteral("%1 Line %2").arg(error.Message()).arg(i + 1));
        }
    return definitions;
}

QString FindReport(const TQueryItems& study, const TTavikReportDefs& definitions)
{
    for (const TTavikReportDef& definition : definitions)
        if (const TQueryItem* item = FindItem(study, definition.tag);
            item && item->value.trimmed() == definition.id.trimmed())
            return definition.report;
    return {};
}

TStudyReports::TStudyReports(const QString& disc)
    : m_disc(disc)
{
    QString file = TMediumFiles(disc).Find(kFileName);
    if (file.isEmpty()) {
        m_disc.clear();
        file = DataPath(kFileName);
    }
    try {
        if (QFileInfo(file).isFile())
            Load(file);
        else
            Log(QStringLiteral("Report Info File '%1' not found.").arg(file));
    } catch (const Exception& error) {
        Log(QStringLiteral("Failed to read Report Info File - ") + error.Message(), LogLevel::Error);
    }
}

void TStudyReports::Load(const QString& fileName)
{
    m_definitions = ParseReportLines(ReadTextFile(fileName).split(u'\n'));
    Log(QStringLiteral("%1 Report Definitions found.").arg(m_definitions.size()));
    for (const TTavikReportDef& definition : m_definitions)
        Log(QStringLiteral("Tag: %1  Value: %2  Report: %3")
                .arg(TagText(definition.tag), definition.id, definition.report));
}

QString TStudyReports::Find(const TQueryItems& study) const
{
    TQueryItems items = study;
    items.push_back({kStatic, VR::LO, QStringLiteral("STATIC")});
    const QString report = FindReport(items, m_definitions);
    const QString file = report.isEmpty() ? QString() : Locate(report);
    if (!m_definitions.empty() && file.isEmpty())
        Log(report.isEmpty() ? QStringLiteral("No Report Definition found.")
                             : QStringLiteral("Report not found - ") + report);
    return file;
}

// A disc comes from others: it may only show documents of its own.
QString TStudyReports::Locate(const QString& report) const
{
    const QString path = QDir::cleanPath(QString(report).replace(u'\\', u'/'));
    if (m_disc.isEmpty()) {
        const QString file = ResolvePath(QDir(GetExeDir()).absoluteFilePath(path));
        return QFileInfo(file).isFile() ? file : QString();
    }
    const QString file = TMediumFiles(m_disc).Find(QString(path).replace(u'/', u'\\'));
    const QString target = QFileInfo(file).canonicalFilePath(); // a link may lead away from the disc
    const bool isOnDisc = target.startsWith(QDir(m_disc).canonicalPath() + u'/');
    return isOnDisc && !IsExecutableContent(file) ? file : QString();
}
