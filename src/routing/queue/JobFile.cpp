/*
 * Looks after the files that jobs bring along in the folder for temporary files: it makes and
 * names them, corrects their patient and removes them. A job's row holds only a file name, which
 * is checked before a path is built from it. The clean-up goes the other way: it starts from the
 * files on the disk and strikes out those that unfinished jobs of the served databases still name.
 */
#include "routing/queue/JobFile.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "database/correct/Corrections.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/texts/Texts.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/TempFile.h"
#include "routing/Databases.h"
#include "routing/RoutingTexts.h"

#include <QDir>
#include <QRegularExpression>

namespace {

bool HasJobFile(const TSendJob& job)
{
    // No slash can match, so a name from the database never leads out of the folder for temporary
    // files.
    static const QRegularExpression pattern(QStringLiteral("^FN_DICOMSend[A-Za-z0-9_.-]*\\.tmp$"));
    return pattern.match(job.fileName).hasMatch();
}

void RemoveFileOrFolder(const QString& path)
{
    if (QFileInfo(path).isDir())
        QDir(path).removeRecursively();
    else
        QFile::remove(path);
}

void CorrectFile(
    const QString& path, const std::optional<PatientIdentity>& owner, const IConnection& connection)
{
    TDicomObject picture;
    picture.LoadFromFile(path);
    const QString uid = picture.Data().GetString(tag::StudyInstanceUID);
    // A study found for the owner gives the file its patient. A study that is in the database but
    // wasn't found this way leaves the owner unclear, which raises EAbort below.
    if (const auto study = FindOpenedStudy({.patient = owner, .studyInstanceUID = uid}, connection)) {
        TDBPatient patient;
        patient.LoadByID(study->patientDBID, connection);
        return WritePatient(patient, path);
    }
    TSqlQuery studies(connection, "SELECT FIRST 1 id FROM dicstud WHERE tag0020000D = :uid");
    if (studies.Bind("uid", uid).ExecFirst()) // without a study here the file stays as it is
        throw EAbort(Text(text::PictureOwnerUnclear));
}

QStringList FindNeededFiles(const QString& database)
{
    QStringList files;
    // The two comparisons together stand for the statuses other than 'Finished'. For these jobs
    // the column instanceuid holds the file name.
    TSqlQuery jobs(GetConnection(database),
        "SELECT instanceuid FROM dicsendjob WHERE (status < 'Finished' OR status > 'Finished') AND "
        "instanceuid STARTING WITH 'FN_DICOMSend'");
    for (bool isFound = jobs.ExecFirst(); isFound; isFound = jobs.Next())
        files << jobs.GetText(0);
    return files;
}

}

bool IsUID(const QString& text)
{
    return !text.isEmpty()
        && std::ranges::all_of(text, [](QChar c) { return c == u'.' || (c >= u'0' && c <= u'9'); });
}

QString MakeJobFolder()
{
    const QString path = GetTempFileNameIn(GetApplication()->GetTempDir(), kJobFilePattern);
    const auto onlyUser = QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner;
    // The file only reserved the name. Should something else take it in between, mkdir fails, so a
    // foreign folder is never used.
    if (!QFile::remove(path) || !QDir().mkdir(path, onlyUser))
        throw Exception(QStringLiteral("The folder %1 can't be made.").arg(path));
    return path;
}

QString PictureInFolder(const QString& folder, int number)
{
    return QStringLiteral("%1/%2.dcm").arg(folder).arg(number);
}

QString JobFilePath(const TSendJob& job)
{
    if (!HasJobFile(job))
        throw EAbort(QStringLiteral("%1 is no file of the send queue.").arg(job.fileName));
    // Joined without a separator, so the folder's path has to end with one.
    return GetApplication()->GetTempDir() + job.fileName;
}

void RemoveJobFile(const TSendJob& job)
{
    // A job without such a file passes here without an error, whereas JobFilePath would raise one.
    if (HasJobFile(job))
        RemoveFileOrFolder(JobFilePath(job));
}

void RemoveLostJobFiles()
{
    // A younger file may belong to a job whose row isn't written yet.
    const QDateTime limit = QDateTime::currentDateTime().addDays(-2);
    const QDir folder(GetApplication()->GetTempDir());
    QStringList files = folder.entryList({kJobFilePattern}, QDir::Files | QDir::Dirs | QDir::NoDotAndDotDot);
    files.removeIf([&](const QString& name) { return QFileInfo(folder, name).lastModified() > limit; });
    for (const ServedDatabase& database : ServedDatabases()) {
        if (files.isEmpty())
            return; // further databases may be slow to answer
        for (const QString& needed : FindNeededFiles(database.file))
            files.removeAll(needed);
        if (!database.isInUse) // other workstations can't open a file that is open here
            GetConnectionPool().DropIdleConnections(database.file);
    }
    // Deleting waits until the loop is through: earlier, it would take files that a database not
    // yet asked still needs.
    for (const QString& name : files)
        RemoveFileOrFolder(folder.filePath(name));
}

void CorrectJobFile(const TSendJob& job)
{
    const IConnection connection = GetConnection(job.database);
    const QString path = JobFilePath(job);
    if (!QFileInfo(path).isDir())
        return CorrectFile(path, job.images.patient, connection);
    for (const QFileInfo& picture : QDir(path).entryInfoList(QDir::Files))
        CorrectFile(picture.filePath(), job.images.patient, connection);
}
