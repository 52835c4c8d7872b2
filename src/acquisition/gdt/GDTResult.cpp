/*
 * Writes the answer that a practice's software gets after an examination: a GDT record with the
 * patient, the study and the network path of a thumbnail for each series that has one.
 * WriteGDTResult picks the file name, waits for the thumbnails, counts images and series in the
 * database, logs the numbers and saves the record. The order matters, since ReadContent lists only
 * thumbnails that are on disk at that moment.
 */
#include "acquisition/gdt/GDTResult.h"

#include "acquisition/gdt/GDTRecord.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/DisplayText.h"
#include "frame/config/exchange/WorklistSCPConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "interfaces/ImageNames.h"
#include "interfaces/ThumbnailFiles.h"

#include <QDir>
#include <QFileInfo>

#include <thread>

namespace {

void Log(const QString& text, LogLevel level = LogLevel::Information)
{
    LogMessage(QStringLiteral("GDT6310 Export File"), QStringLiteral("GDT"), text, level);
}

// Empty when all names are taken.
QString ChooseFile()
{
    // Without WriteMultipleResponseFiles the configured name is used each time, and an earlier
    // answer is replaced. With it, the first free number goes between base name and suffix:
    // "result.gdt" becomes "result1.gdt", then "result2.gdt".
    const TWorklistSCPConfig& config = WorklistSCPConfig();
    const QDir folder(config.ExportPath);
    const QString file = folder.absoluteFilePath(config.GDT_Outputfilename);
    if (!config.WriteMultipleResponseFiles)
        return file;
    constexpr int kMostFiles = 200;
    const QFileInfo name(file);
    for (int number = 1; number <= kMostFiles; ++number) {
        const QString free = QStringLiteral("%1/%2%3%4")
                                 .arg(name.path(), name.completeBaseName())
                                 .arg(number)
                                 .arg(name.suffix().isEmpty() ? QString() : u'.' + name.suffix());
        if (!QFileInfo::exists(free))
            return free;
    }
    // The plain name is the last resort once all 200 numbers are taken, so 201 answers can lie in
    // the folder before WriteGDTResult raises.
    return QFileInfo::exists(file) ? QString() : file;
}

void WaitForThumbnails()
{
    // Looks every 50 ms for at most five seconds. When the time is up, the record is written all
    // the same, with the thumbnails that are there. The steady clock keeps a change of the system
    // time from stretching the wait.
    constexpr std::chrono::seconds kPatience(5);
    constexpr std::chrono::milliseconds kPause(50);
    const auto end = std::chrono::steady_clock::now() + kPatience;
    const auto thumbnails = FindService<IThumbnailFiles>();
    while (thumbnails && !thumbnails->IsIdle() && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(kPause);
}

// The name of the first thumbnail of a series; empty without one.
QString FindThumbnail(const ImageDatabase& database, const QString& stem)
{
    // The lowest numbers may have no thumbnail, so ten are tried and the first file that exists
    // wins. A series whose thumbnails begin at number 11 goes without one.
    constexpr int kMostNumbers = 10;
    if (!IsImageFileName(stem))
        return {};
    for (int number = 1; number <= kMostNumbers; ++number) {
        const QString name = InstanceFileName(CompanionFileName(stem, Companion::Thumbnail), number);
        if (QFileInfo::exists(database.smallPics + ImageSubFolder(stem) + name))
            return name;
    }
    return {};
}

// As the practice's software reaches them: "\\server\pictures\6\7\S0001267.001".
QString JoinPath(const QStringList& parts)
{
    // Needs at least one part. Only the first keeps its leading backslashes, which a network path
    // begins with. The others are split and their empty pieces dropped, so "\\server\pictures\",
    // "6\7\" and "S0001267.001" join without doubled separators.
    QString path = parts.first();
    while (path.endsWith(u'\\'))
        path.chop(1);
    for (const QString& part : parts.mid(1))
        for (const QString& name : part.split(u'\\', Qt::SkipEmptyParts))
            path += u'\\' + name;
    return path;
}

// The counts cover the whole study, while the list has at most one path for each series and may be
// shorter than their number.
struct StudyContent
{
    int images = 0;
    int series = 0;
    QStringList thumbnails;
};

StudyContent ReadContent(const TDBStudy& study, const ImageDatabase& database)
{
    StudyContent content;
    const IConnection connection = GetConnection(database.file);
    TSqlQuery count(connection, "SELECT COUNT(*) FROM dicinstance WHERE dicstudid = :study");
    if (count.Bind("study", study.id).ExecFirst())
        content.images = count.GetInt(0);
    TSqlQuery series(connection,
        "SELECT seriesfilename, seriespathnum FROM dicseries WHERE dicstudid = :study ORDER BY seriesfilename");
    series.Bind("study", study.id).Exec();
    while (series.Next()) {
        ++content.series;
        // The file is looked for under database.smallPics, but the record gets a path under
        // SmallpicUNCPathPrefix. Both must lead to the same folder, or the practice's software
        // finds nothing there.
        if (const QString name = FindThumbnail(database, series.GetText(0)); !name.isEmpty())
            content.thumbnails += JoinPath({GDTConfig().SmallpicUNCPathPrefix, series.GetText(1), name});
    }
    return content;
}

QStringList DescribeStudy(const TDBStudy& study, const StudyContent& content)
{
    // In compatibility mode the comment has four lines of name and value, such as
    // "NoOfStudyrelatedSeries=2". Otherwise the description stands alone, without a name before
    // it.
    if (!ViewerInternalConfig().GDT6627CompatibilityMode)
        return {study.studyDescription};
    return {QStringLiteral("Studydescription=") + study.studyDescription,
        QStringLiteral("AccessionNumber=") + study.accessionNumber,
        QStringLiteral("NoOfStudyrelatedInstances=%1").arg(content.images),
        QStringLiteral("NoOfStudyrelatedSeries=%1").arg(content.series)};
}

TGDTRecord MakeRecord(const TDBPatient& patient, const TDBStudy& study, const StudyContent& content)
{
    constexpr int kLongestID = 8;
    const TDICOMPersonName name(patient.patientName);
    TGDTRecord record(QStringLiteral("6310"), GDTConfig());
    record.Set(GDTField::Software, QStringLiteral("KORVU_YT"));
    // A longer identifier is cut after eight characters: "PRACTICE01" is sent as "PRACTICE".
    record.Set(GDTField::SenderID, GDTConfig().GDTId.Get().left(kLongestID));
    record.Set(GDTField::LastName, name.familyName);
    record.Set(GDTField::FirstName, name.givenName);
    record.Set(GDTField::Title, name.namePrefix);
    record.Set(GDTField::BirthDate, TGDTConfig::FormatGDTDate(patient.birthDate.startOfDay()));
    record.Set(GDTField::PatientNumber, patient.patientID);
    record.Set(GDTField::ExamDate, TGDTConfig::FormatGDTDate(study.studyDate.startOfDay()));
    record.Set(GDTField::ExamTime, TGDTConfig::FormatGDTTime(QDateTime(study.studyDate, study.studyTime)));
    record.Set(GDTField::FileFormat, QStringLiteral("JPG"));
    record.Set(GDTField::FileContent, QStringLiteral("SmallpicPreview"));
    record.SetLines(GDTField::FileReferences, content.thumbnails);
    record.SetLines(GDTField::Comments, DescribeStudy(study, content));
    return record;
}

}

void WriteGDTResult(const TDBPatient& patient, const TDBStudy& study, const ImageDatabase& database)
{
    if (!WorklistSCPConfig().WriteResponseActive)
        return;
    // Chosen before the wait, so that a full folder raises at once and not after five seconds.
    const QString file = ChooseFile();
    if (file.isEmpty())
        throw EAbort(QStringLiteral("All names for response files are taken in %1.")
                         .arg(WorklistSCPConfig().ExportPath.Get()));
    WaitForThumbnails();
    const StudyContent content = ReadContent(study, database);
    Log(QStringLiteral("Name = %1, ID = %2, StudyDate = %3, Studydescription = %4, AccessionNumber = %5, "
                       "NoOfStudyrelatedInstances = %6, NoOfStudyrelatedSeries = %7")
            .arg(patient.patientName, patient.patientID, DateToDisplayText(study.studyDate),
                study.studyDescription, study.accessionNumber)
            .arg(content.images)
            .arg(content.series));
    MakeRecord(patient, study, content).SaveToFile(file);
    // Reached only when SaveToFile hasn't raised, so a log with the entry above but without this
    // one points to a failed write.
    Log(QStringLiteral("Outputfile successfully written: ") + file);
}
