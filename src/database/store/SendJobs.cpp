#include "database/store/SendJobs.h"

#include "database/store/ImageSelection.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/NetworkAdapter.h"

#include <QDir>

namespace {

struct SelectedImages
{
    int count = 0;
    QDateTime studyDate; // of the newest study
};

SelectedImages SelectImages(const IConnection& connection, const TImageKeys& keys)
{
    const TSqlFilter filter = SelectByKeys(keys, LevelOf(keys));
    TSqlQuery query(connection,
        QStringLiteral("SELECT COUNT(*), MAX(stud.tag00080020)") + JoinedTables(ImageLevel::Image)
            + filter.Where());
    filter.BindTo(query).ExecFirst();
    return {query.GetInt(0), query.GetDateTime(1)};
}

}

int AddSendJobRow(const TSendJobRequest& request, const IConnection& connection, const QString& anonymizerKey)
{
    const bool isFile = !request.fileName.isEmpty();
    SelectedImages images;
    if (!isFile)
        images = SelectImages(connection, request.images);
    else if (const QFileInfo file(QDir(GetApplication()->GetTempDir()), request.fileName); file.isDir())
        images.count = int(QDir(file.filePath()).entryList(QDir::Files).size());
    else if (file.isFile())
        images.count = 1;
    if (images.count == 0)
        throw Exception(QStringLiteral("There is nothing to send to %1.").arg(request.aeTitle));

    TSqlQuery insert(connection,
        "INSERT INTO dicsendjob (description, alias, aetitle, port, host, status, priority, studydate, "
        "created, interval, "
        "retries, maxretries, errors, instances, patientname, patientid, studyuid, seriesuid, instanceuid, "
        "protocol, uidkey, mac) "
        "VALUES (:description, '', :aetitle, :port, :host, 'Pending', :priority, :studydate, "
        "CURRENT_TIMESTAMP, :delay, "
        "0, :maxretries, 0, :instances, :name, :patientid, :study, :series, :instance, :protocol, :uidkey, "
        ":mac) RETURNING id");
    if (const auto& patient = request.images.patient) // else the row names none
        insert.Bind("name", CutText(patient->name, 255)).Bind("patientid", CutText(patient->id, 64));
    insert.Bind("description", CutText(request.description, 255))
        .Bind("aetitle", request.aeTitle)
        .Bind("port", request.port)
        .Bind("host", request.host)
        .Bind("priority", request.priority)
        .Bind("studydate", images.studyDate)
        .Bind("delay", request.delayMinutes)
        .Bind("maxretries", request.retries)
        .Bind("instances", images.count)
        .Bind("study", request.images.studyInstanceUID)
        .Bind("series", request.images.seriesInstanceUID)
        .Bind("instance", isFile ? request.fileName : request.images.sopInstanceUID)
        .Bind("protocol", request.protocol)
        .Bind("uidkey", anonymizerKey)
        .Bind("mac", GetMACAddressText())
        .ExecFirst();
    ++NewSendJobs();
    return insert.GetInt(0);
}

std::atomic<int>& NewSendJobs()
{
    static std::atomic<int> count = 0;
    return count;
}
