/*
 * Writes the course of an archiving run to a UTF-8 text file. The constructor makes the folder and
 * opens the file, or raises. All later text goes through WriteLine, and the file is the only
 * state, so the caller decides the order of headers and study lines.
 */
#include "database/archive/OnlineArchiveTextLog.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/texts/DisplayText.h"
#include "platform/Exception.h"

#include <QDir>

namespace {

QString Now()
{
    return DateToDisplayText(QDate::currentDate()) + u' ' + TimeToDisplayText(QTime::currentTime());
}

}

// The name is appended directly, so the folder must come with its trailing slash.
TOnlineArchiveTextLog::TOnlineArchiveTextLog(const QString& folder)
    : m_file(folder + SanitizeFileName(QStringLiteral("OnlineArchive %1.log").arg(Now().replace(u':', u'.'))))
{
    if (!QDir().mkpath(folder))
        throw Exception(QStringLiteral("Failed to create Directory - ") + folder);
    if (!m_file.open(QFile::WriteOnly | QFile::Append | QFile::Text))
        throw Exception(QStringLiteral("%1: %2").arg(m_file.fileName(), m_file.errorString()));
    // The byte order mark belongs only at the very start, and a file of the same name is
    // continued.
    if (m_file.size() == 0)
        m_file.write("\xEF\xBB\xBF");
}

void TOnlineArchiveTextLog::WriteJobHeader(
    bool scheduled, const QString& source, const QString& rule, const QString& destination)
{
    WriteLine(scheduled ? QStringLiteral("Archiving job automatically started by scheduler.")
                        : QStringLiteral("Archiving job manually started by User."));
    // "Destinationfolder:" has 18 characters, so padding to 19 leaves one blank before its value.
    const std::pair<const char*, QString> lines[] = {{"Start:", Now()}, {"Sourcefolder:", source},
        {"Destinationfolder:", destination}, {"ArchivingRule:", rule}};
    for (const auto& [label, value] : lines)
        WriteLine(QString::fromLatin1(label).leftJustified(19) + value);
    WriteLine();
}

void TOnlineArchiveTextLog::WritePatientHeader(const QString& name, const QString& id)
{
    const QString rule(70, u'=');
    WriteLine();
    WriteLine(rule);
    WriteLine(QStringLiteral("PatientName: %1  PatientId: %2").arg(name, id));
    WriteLine(rule);
}

void TOnlineArchiveTextLog::WriteStudyLine(const QString& description, QDate date)
{
    WriteLine(QStringLiteral("    Study: \"%1\"  Date: %2").arg(description, DateToDisplayText(date)));
}

void TOnlineArchiveTextLog::WriteLine(const QString& text)
{
    m_file.write(text.toUtf8() + '\n');
    // Lines already written survive when the run is killed.
    m_file.flush();
}
