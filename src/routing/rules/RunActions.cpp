/*
 * Carries out what a matching rule wants for a study: a send job in the queue, copies in a folder
 * or in another configured database, or a message on the screen. Both copying functions list the
 * images, let FindAbsent settle before the first copy whether to wait for a disk, copy image by
 * image, and name at the end what was left out. The outcome is told by exceptions of different
 * types, which keep apart an absent disk, images left out, a rule to correct and other failures. A
 * normal return means that the action is done, even if there was nothing to do.
 */
#include "routing/rules/RunActions.h"

#include "database/store/CopyImages.h"
#include "database/store/PictureFolder.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"
#include "platform/MainThread.h"
#include "routing/MissingImages.h"
#include "routing/Patience.h"
#include "routing/RoutingTexts.h"
#include "routing/queue/JobQueue.h"
#include "routing/queue/StationProtocol.h"
#include "routing/rules/CopyFile.h"
#include "routing/rules/DicomAddress.h"

#include <QDir>

namespace {

void Log(const QString& text, LogLevel level = LogLevel::Information)
{
    LogMessage({}, QStringLiteral("Autorouting"), text, level);
}

std::vector<FoundImage> ImagesOf(const RoutedStudy& study)
{
    return FindImages(SelectByKeys(study.keys, ImageLevel::Study), study.database);
}

// The answer is empty when there is no file; FindAbsent and CopyStudyToFolder rely on that.
QString FindFile(const FoundImage& image)
{
    return TImageLocator({}, false).Find(image)->GetFullImagePath();
}

// Those that can't be copied as their disk isn't there. Before the first one is copied, the study waits for
// them: other programs may take the copies, and would get them twice.
std::vector<FoundImage> FindAbsent(const std::vector<FoundImage>& images, const RoutedStudy& study)
{
    std::vector<FoundImage> absent;
    // An image with a media label is archived, so it isn't counted as absent; the copying passes
    // over it.
    for (const FoundImage& image : images)
        if (image.mediaLabel.isEmpty() && FindFile(image).isEmpty())
            absent.push_back(image);
    // A file can also be missing while the folders are there. Waiting wouldn't bring it back, so
    // the answer is empty and the copying passes over it. With 10 images of which 2 have no file,
    // only an absent folder makes these 2 count.
    if (absent.empty() || FindAbsentFolders(study.database.pictures).isEmpty())
        return {};
    // Once the study may wait no longer, the images that are there get copied, and TellLeftOut
    // names the rest.
    if (study.mayWait)
        throw EImagesAbsent(QStringLiteral("Images of %1 can't be read: their disk isn't there.")
                                .arg(study.database.pictures));
    return absent;
}

void TellLeftOut(const std::vector<FoundImage>& images, const RoutedStudy& study)
{
    // Raised after the copying, so the exception undoes nothing; it only tells what is missing
    // from the copy.
    if (!images.empty())
        throw EImagesLeftOut(
            Text(text::CopiedWithoutMissing)
                .arg(study.rule, PatientToDisplayText(study.keys.patient.value_or(PatientIdentity())))
            + u' ' + TellMissing(images, study.database.pictures));
}

// The texts that make up the name of a study's folder.
struct FolderTexts
{
    QString patientName;
    QString date;
    QString modality;
    QString physician;
};

QString OrUnknown(const QString& text)
{
    // A blank text would drop out of the path and shift the folders below it one level up.
    return text.trimmed().isEmpty() ? QStringLiteral("Unknown") : SafeFileName(text);
}

FolderTexts TextsOf(const FoundImage& image, const QString& file, QDate date)
{
    // The physician comes from the header of the file, while name and modality come from the
    // database; hence the file is loaded for each image.
    TDicomObject header;
    header.LoadFromFile(file);
    return {OrUnknown(image.record.patientName), SafeFileName(DateToDisplayText(date)),
        OrUnknown(image.record.modality), OrUnknown(header.Data().GetString(tag::ReferringPhysicianName))};
}

// The answer ends in a slash.
QString SubFolderOf(const QString& pattern, const QString& fileName, const FolderTexts& texts)
{
    // A lone backslash stands for the directory itself: the folder becomes empty and the answer is
    // "/".
    QString folder = pattern == QLatin1String("\\") ? QString() : pattern;
    // The file name needs at least eight characters, whatever the pattern, as the seventh and
    // eighth are taken here. "IMG00047" gives "4\7", and in the end "4/7/". %SYSTEMDATE gets the
    // date that the study carries, not that of the clock.
    const std::pair<const char*, QString> places[] = {
        {"%0\\%1", fileName.sliced(6, 1) + u'\\' + fileName.sliced(7, 1)},
        {"%tag00100010", texts.patientName},
        {"%SYSTEMDATE", texts.date},
        {"%tag00080060", texts.modality},
        {"%tag00080090", texts.physician},
    };
    for (const auto& [place, text] : places)
        folder.replace(QLatin1String(place), text, Qt::CaseInsensitive);
    // The slashes are turned after the replacing, so that the backslash from "%0\%1" is turned
    // too.
    return folder.replace(u'\\', u'/') + u'/';
}

// The folder lies in the directory, whatever the pattern and the image say.
QString TargetFolder(const QString& directory, const QString& subFolder)
{
    // The closing slash matters for the comparison: without it "D:/Out2" would pass as a folder in
    // "D:/Out".
    const QString base = QDir::cleanPath(directory) + u'/';
    // Cleaning resolves each ".." first. With the base "D:/Out/", the subfolder "../Other/"
    // becomes "D:/Other/" and is refused, while "/" gives the base itself and is accepted.
    const QString folder = QDir::cleanPath(base + subFolder) + u'/';
    if (!folder.startsWith(base))
        throw EAbort(QStringLiteral("The folder %1 doesn't lie in %2.").arg(folder, base));
    return folder;
}

// View settings and measurements lie beside the image, in files that begin with "P" and "M".
void CopyCompanions(const FoundImage& image, const QString& storedPath)
{
    const QFileInfo stored(storedPath);
    for (const Companion companion : {Companion::ViewSettings, Companion::Measurements}) {
        const QString source = image.file.pictures + ImageSubFolder(image.file.name)
            + CompanionFileName(image.file.name, companion);
        // The name follows that of the stored file, not that of the source, so that the companion
        // belongs to the copy.
        const QString target = stored.path() + u'/' + CompanionFileName(stored.fileName(), companion);
        // An image without companions is no error, and a companion that is already at the target
        // stays as it is, so another try can run through here again.
        if (QFile::exists(source) && !QFile::exists(target) && !QFile::copy(source, target))
            throw EAbort(QStringLiteral("Can't write the file %1.").arg(target));
    }
}

// The answer is true when another try may help.
bool CopyToStore(const FoundImage& image, const QString& database, const TDatabaseItem& target)
{
    const auto path = TImageLocator({}, false).Find(image);
    // No further try is asked for here: a disk that may come back was dealt with by FindAbsent
    // before the first copy.
    if (!path->IsResolved()) {
        const QString folder = image.file.pictures + ImageSubFolder(image.file.name);
        if (image.mediaLabel.isEmpty())
            Log(QStringLiteral("Source file not found - ") + folder, LogLevel::Warning);
        else
            LogMessage(QStringLiteral("Moving Data"), QStringLiteral("Multidatabase"),
                QStringLiteral("Source file is archived to storage media - ") + folder, LogLevel::Warning);
        return false;
    }
    try {
        const auto store = GetDataBase()->OpenStoreOn(&target);
        try {
            store->Store(path->GetFullImagePath());
        } catch (const EDBStoreSOPInstanceOfAnother&) {
            // Passed on to the outer handler, so that it counts as a failure and not as a copy
            // that is already there.
            throw;
        } catch (const EDBStoreSOPInstanceAlreadyExists&) {
            // An earlier try may have ended before the view settings and measurements were copied.
        }
        // Also reached when the image was there before; storagePath then has to lead to that
        // earlier copy.
        CopyCompanions(image, store->GetResult().storagePath);
        CopyFindings(image, database, target.databaseFilepath);
        return false;
    } catch (const Exception& error) {
        // The error stays with this image, so that the caller goes on with the next one.
        Log(QStringLiteral("Failed - ") + error.Message(), LogLevel::Error);
        // These two failures lie in the image itself and would come again at each try; after
        // others the study is tried once more.
        return !dynamic_cast<const EDBStoreInvalidImage*>(&error)
            && !dynamic_cast<const EDBStoreSOPInstanceOfAnother*>(&error);
    }
}

}

void SendStudy(const RoutingAction& action, const RoutedStudy& study, const IConnection& connection,
    const std::stop_token& /*stop*/)
{
    // Without name and ID of the patient nothing is queued, and the action counts as done.
    if (study.keys.GetPatientName().isEmpty() && study.keys.GetPatientID().isEmpty())
        return;
    const QString address = action.Get("DICOMAddress");
    const QString name = ExtractStationName(address);
    TSendJobRequest job{.images = study.keys,
        .priority = ToText(JobPriority::Medium),
        .description = BuildJobDescription(name, kRulesOrigin),
        .retries = kUsualTries};
    if (const auto time = GetScheduledTime(action))
        job.delayMinutes = MinutesUntil(*time, QTime::currentTime());

    // An address without a station name is itself the node; otherwise the configured station
    // supplies title, host, port and protocol.
    if (name.isEmpty()) {
        const DicomAddress node = ParseDicomAddress(address);
        job.aeTitle = node.aeTitle;
        job.host = node.host;
        job.port = node.port;
        job.protocol = ProtocolAt(node.aeTitle, node.host, node.port).Pack();
        Log(QStringLiteral("DICOM send job added for Station: %1@%2:%3")
                .arg(node.aeTitle, node.host)
                .arg(node.port));
    } else {
        const auto station = FindStation(name);
        if (!station)
            throw ERuleToCorrect(Text(text::RuleNamesNoStation).arg(study.rule, name));
        job.aeTitle = station->aeTitle;
        job.host = HostOf(*station);
        job.port = station->port;
        job.protocol = ProtocolOf(*station).Pack();
        if (station->protocol == StationProtocol::DicomEmail)
            Log(QStringLiteral("DICOM EMail send job added for Station: %1 = %2")
                    .arg(name, station->hostname));
        else
            Log(QStringLiteral("DICOM send job added for Station: %1 = %2")
                    .arg(name, FormatDicomAddress({job.aeTitle, job.host, job.port})));
    }
    // Both branches only fill in the job. It is queued here, so an exception above leaves nothing
    // behind.
    AddRestOfStudy(job, connection);
}

// An offline cache has its own order of folders. Its copies live from the day on which they come.
void CopyStudyToFolder(const RoutingAction& action, const RoutedStudy& study,
    const IConnection& /*connection*/, const std::stop_token& stop)
{
    const QString directory = ResolvePath(action.Get("Directory"));
    // An empty path is refused here too, as it isn't absolute.
    if (!QDir::isAbsolutePath(directory))
        throw EAbort(QStringLiteral("The rule \"%1\" names no folder.").arg(study.rule));
    // In a cache the rule's own SubFolder is ignored.
    const bool isCache = directory.contains(QLatin1String("OFFLINECACHE"), Qt::CaseInsensitive);
    const QString pattern = isCache ? QStringLiteral("%0\\%1") : action.Get("SubFolder");
    const std::vector<FoundImage> images = ImagesOf(study);
    const std::vector<FoundImage> absent = FindAbsent(images, study);
    for (const FoundImage& image : images) {
        // Asked between two images, so that none is cut off halfway. The exception keeps the study
        // from counting as done.
        if (stop.stop_requested())
            throw EAbort(QStringLiteral("The copying was interrupted."));
        const QString file = FindFile(image);
        if (file.isEmpty())
            continue;
        RequireTargetFolder(directory);
        CopyImageFile(file,
            TargetFolder(directory, SubFolderOf(pattern, image.file.name, TextsOf(image, file, study.date))));
    }
    TellLeftOut(absent, study);
}

void CopyStudyToDatabase(const RoutingAction& action, const RoutedStudy& study,
    const IConnection& /*connection*/, const std::stop_token& stop)
{
    const std::vector<FoundImage> images = ImagesOf(study);
    // Ends without an exception, so a study without images isn't tried again.
    if (images.empty())
        return Log(QStringLiteral("Study not found or Study containes zero SopInstances."), LogLevel::Error);
    const std::vector<TDatabaseItem> databases = MultiDatabaseConfig().Databases;
    // The name must match exactly, upper and lower case included.
    const auto target = std::ranges::find(databases, action.Get("Database"), &TDatabaseItem::name);
    if (target == databases.end())
        throw ERuleToCorrect(
            QStringLiteral("The rule \"%1\" copies into the database \"%2\", which isn't configured.")
                .arg(study.rule, action.Get("Database")));
    const std::vector<FoundImage> absent = FindAbsent(images, study);
    bool isToRepeat = false;
    for (const FoundImage& image : images) {
        if (stop.stop_requested())
            throw EAbort(QStringLiteral("The copying was interrupted."));
        // One failure doesn't end the loop: the other images are still copied, and the need for
        // another try is remembered.
        isToRepeat |= CopyToStore(image, study.database.file, *target);
    }
    // This goes before the report of images left out, which comes only from a try in which no copy
    // failed in a way worth repeating.
    if (isToRepeat)
        throw EAbort(QStringLiteral("Not all images of the study were copied into the database \"%1\".")
                         .arg(action.Get("Database")));
    TellLeftOut(absent, study);
}

// The message is shown in the main thread, and the rules go on meanwhile.
void ShowDebugNotification(const RoutingAction& /*action*/, const RoutedStudy& study,
    const IConnection& /*connection*/, const std::stop_token& /*stop*/)
{
    // The text is put together here and copied into the lambda, because the study may be gone when
    // the main thread shows it.
    const QString text = QStringLiteral("Rule: %1 matches...\nParams: \ntag00100010=%2\ntag00100020=%3\n"
                                        "tag0020000D=%4")
                             .arg(study.rule, study.keys.GetPatientName(), study.keys.GetPatientID(),
                                 study.keys.studyInstanceUID);
    RunInMainThread(
        [text] { ShowMessage(text, MessageKind::Information, QStringLiteral("DebugNotification")); });
}
