/*
 * Reads the rows of images into FoundImage records and turns such a record into a path to its
 * file. FindImages fetches patient, study, series and image in one query and sorts the result in
 * memory. TImageLocator goes on from there: FindAnywhere searches the folders and, if need be, has
 * the disc inserted; FollowPatient then compares a file from a disc with its row and stores it
 * anew when the two name different patients. A locator remembers the requested discs, an
 * unavailable store and whether a failure was reported, so one locator should serve a whole piece
 * of work.
 */
#include "database/store/FoundImages.h"

#include "database/DatabaseTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/HeaderCorrection.h"
#include "database/correct/StudyOwner.h"
#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "database/store/ImageRows.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/SeriesOrder.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ImageNames.h"
#include "platform/MainThread.h"

namespace {

// The time of the study as its images have it, with the fractions that its row doesn't keep.
QString StudyTimeInImages(const TDBStudy& study)
{
    // The answer whenever the images don't help: the study has no row yet, no file is found or
    // readable, or the header disagrees with the row.
    const QString known = TimeToDicomTime(study.studyTime);
    if (study.id < 0)
        return known;
    try {
        TSqlFilter filter;
        // Picks the study's image with the lowest id, so that at most one header is read, however
        // large the study is.
        filter.Add(
            QStringLiteral("inst.id = (SELECT MIN(one.id) FROM dicinstance one WHERE one.dicstudid = %1)"),
            study.id);
        for (const FoundImage& image : FindImages(filter))
            if (const auto path = GetPaths().FindFullPath(image.file, true); path->IsResolved()) {
                TDicomObject header;
                header.LoadFromFile(path->GetFullImagePath());
                const QString time = header.Data().GetString(tag::StudyTime);
                // The header's text counts only if it is of this study and, brought to the row's
                // form, equals the row's time. With 101530 in the row, a header's 101530.25 is
                // returned if it converts to 101530; after the row was changed to 111530, the
                // row's time stands.
                if (header.Data().GetString(tag::StudyInstanceUID) == study.studyInstanceUID
                    && TimeToDicomTime(DicomTimeToTime(time)) == known)
                    return time;
            }
    } catch (const Exception&) {
        // The row has what matters.
    }
    return known;
}

// How the patient in a file's header relates to the patient of its row. Same also covers files
// that weren't compared.
enum class NamedPatient
{
    Same,
    Other,
    Namesake // without an ID: only the date of birth is another one
};

// Only discs keep what a correction has changed.
NamedPatient FindNamedPatient(const FoundImage& image, const IFullPath& path)
{
    if (!path.IsResolved() || !path.HasMediaInfo())
        return NamedPatient::Same;
    TDicomObject header;
    try {
        header.LoadFromFile(path.GetFullImagePath());
    } catch (const Exception&) { // whoever reads the image tells of that
        return NamedPatient::Same;
    }
    const PatientIdentity patient{.id = image.record.patientID, .name = image.record.patientName};
    if (!IsPatientOf(patient, header.Data()))
        return NamedPatient::Other;
    // Without a correction, a former version has filed the image there, which kept one row for all of a name.
    const QDate birthDate = DateOfDicomText(header.Data().GetString(tag::PatientBirthDate));
    // The comparison of dates also holds when the row has no date of birth and the header has one.
    // IsNotedOwner comes last, so that a connection is needed just for the rare image that passes
    // the first two tests.
    const bool isNamesake = patient.id.trimmed().isEmpty() && birthDate.isValid()
        && birthDate != image.record.patientBirthDate
        && IsNotedOwner(image.record.studyDBID, patient, GetConnection(image.databaseFile));
    return isNamesake ? NamedPatient::Namesake : NamedPatient::Same;
}

// The store can't see from the image of a namesake that it is the row's patient's.
void StoreForNamesake(const FoundImage& image, const QString& path)
{
    TDBPatient patient;
    patient.LoadByID(image.record.patientDBID, GetConnection(image.databaseFile));
    UseCorrected(path, ValuesOf(patient),
        [&](const QString& corrected) { GetDataBase()->OpenStore(image.databaseFile)->Store(corrected); });
}

}

// The file and its folders are read one after the other, and the user may change the database in
// between. So the file is read once more at the end: if it went from A to B meanwhile, the folders
// may be B's, and the loop starts again.
ImageDatabase GetCurrentDatabase()
{
    const auto application = GetApplication();
    for (;;) {
        const ImageDatabase database{
            application->GetDatabaseFile(), application->GetPicDir(), application->GetSmallPicDir()};
        if (database.file == application->GetDatabaseFile())
            return database;
    }
}

ImageDatabase FoldersOf(const TDatabaseItem& item)
{
    return {item.databaseFilepath, PicturesOf(item), SmallPicsOf(item)};
}

// Names are compared in their parsed form, not as text. The answer carries the file as the program
// or the configuration has it, which may be written differently from the argument.
ImageDatabase FindDatabase(const QString& file)
{
    const DatabaseName name = ParseDatabaseName(file);
    if (const ImageDatabase current = GetCurrentDatabase(); ParseDatabaseName(current.file) == name)
        return current;
    for (const TDatabaseItem& item : MultiDatabaseConfig().GetAllDatabases())
        if (ParseDatabaseName(item.databaseFilepath) == name)
            return FoldersOf(item);
    throw EAbort(QStringLiteral("The database %1 isn't configured.").arg(file));
}

std::vector<FoundImage> FindImages(const TSqlFilter& filter, const ImageDatabase& database)
{
    return FindImages(filter, database, GetConnection(database.file));
}

std::vector<FoundImage> FindImages(
    const TSqlFilter& filter, const ImageDatabase& database, const IConnection& connection)
{
    // The columns are read by their position, so a new one belongs at the end: that is why the
    // date of birth is number 22, far from the rest of the patient. The LEFT JOIN keeps images
    // that have no archive job.
    TSqlQuery query(connection,
        QStringLiteral(
            "SELECT pat.tag00100010, pat.tag00100020, pat.id, stud.tag0020000D, stud.id, stud.tag00081030, "
            "stud.tag00080020, stud.tag00080030, ser.tag0020000E, ser.id, ser.tag0008103E, ser.tag00080021, "
            "ser.tag00080060, ser.tag00200011, inst.tag00080018, inst.id, ser.seriesfilename, inst.fileext, "
            "job.medialabel, inst.tag00080016, inst.tag00020010, inst.tag00200013, "
            "pat.tag00100030")
            + JoinedTables(ImageLevel::Image)
            + QStringLiteral(" LEFT JOIN archivejob job ON job.id = inst.archivejobid") + filter.Where());
    filter.BindTo(query).Exec();

    std::vector<FoundImage> images;
    while (query.Next()) {
        FoundImage image;
        TImageRecord& record = image.record;
        record.patientName = query.GetText(0);
        record.patientID = query.GetText(1);
        record.patientBirthDate = query.GetDateTime(22).date();
        record.patientDBID = query.GetInt(2);
        record.studyInstanceUID = query.GetText(3);
        record.studyDBID = query.GetInt(4);
        record.studyDescription = query.GetText(5);
        record.studyDate = query.GetDateTime(6).date();
        record.studyTime = query.GetText(7);
        record.seriesInstanceUID = query.GetText(8);
        record.seriesDBID = query.GetInt(9);
        record.seriesDescription = query.GetText(10);
        record.seriesDate = query.GetDateTime(11).date();
        record.modality = query.GetText(12);
        record.seriesNumber = query.GetText(13);
        record.sopInstanceUID = query.GetText(14);
        record.instanceDBID = query.GetInt(15);
        record.sopClassUID = query.GetText(19);
        image.fileNumber = query.GetInt(17);
        // Needs the file number, which is therefore set first: the name is made of the series'
        // stem and that number.
        image.file =
            database.FileOf(InstanceFileName(query.GetText(16), image.fileNumber), record.sopInstanceUID);
        image.databaseFile = database.file;
        image.mediaLabel = query.GetText(18);
        // The search for the file gets image.file alone, so the label has to be in there too.
        image.file.mediaLabel = image.mediaLabel;
        image.transferSyntaxUID = query.GetText(20);
        // Text that isn't a number becomes 0, which puts the image before those numbered from 1.
        image.instanceNumber = query.GetText(21).toInt();
        images.push_back(std::move(image));
    }
    // Much quicker here than in the database, which sorts whole records.
    std::ranges::sort(images, {}, [](const FoundImage& image) {
        const TImageRecord& record = image.record;
        using Key = std::tuple<const QString&, int, QDate, const QString&, int, int, int, int, int>;
        // The row ids keep equal names and times apart: of two patients 7 and 12 with the same
        // name, all images of 7 come first. The file number settles the order of images with the
        // same number in a series. The texts are held by reference, so that comparing doesn't copy
        // them.
        return Key(record.patientName, record.patientDBID, record.studyDate, record.studyTime,
            record.studyDBID, SeriesOrder(record.seriesNumber), record.seriesDBID, image.instanceNumber,
            image.fileNumber);
    });
    return images;
}

QString ExpectedPath(const ImageFile& file)
{
    // No separator is added here: the folder and the subfolder have to bring their own.
    return file.pictures + ImageSubFolder(file.name) + file.name;
}

TImageLocator::TImageLocator(MediaRequestor requestor, bool useCache)
    : m_requestor(std::move(requestor))
    , m_useCache(useCache)
{
}

std::shared_ptr<IFullPath> TImageLocator::Find(const FoundImage& image)
{
    // Stands outside the try block, so that the exception for a disc the user didn't insert
    // reaches the caller.
    const auto path = FindAnywhere(image);
    try {
        return FollowPatient(image, path);
    } catch (const Exception& error) {
        // One failure per locator is reported, as the following images often fail for the same
        // reason. FindToOpen shares this flag: after an entry in the log, it shows no message
        // either.
        if (!std::exchange(m_hasTold, true))
            LogWarning(QStringLiteral("Database"), error.Message());
        // A new path without the file found on the disc, so that the caller can't take an image
        // with the wrong patient. The media information stays, to tell which disc it is.
        const auto nothing = std::make_shared<TFullPath>(image.file.name);
        nothing->SetMediaInfo(path->GetMediaInfo());
        return nothing;
    }
}

std::shared_ptr<IFullPath> TImageLocator::FindToOpen(const FoundImage& image)
{
    const auto path = FindAnywhere(image);
    try {
        return FollowPatient(image, path);
    } catch (const Exception& error) {
        if (!std::exchange(m_hasTold, true))
            RunInMainThread([text = error.Message()] { ShowMessage(text, MessageKind::Warning); });
        return path;
    }
}

// Raises when the file names another patient, and the image can't be stored.
std::shared_ptr<IFullPath> TImageLocator::FollowPatient(
    const FoundImage& image, const std::shared_ptr<IFullPath>& path)
{
    // Opens the header of a file that comes from a disc; other files pass at once.
    const NamedPatient named = FindNamedPatient(image, *path);
    if (named == NamedPatient::Same)
        return path;
    QString problem = m_problem;
    if (problem.isEmpty())
        try {
            if (named == NamedPatient::Namesake)
                StoreForNamesake(image, path->GetFullImagePath());
            else
                GetDataBase()->OpenStore(image.databaseFile)->Store(path->GetFullImagePath());
        } catch (const EDBStoreUnavailable& error) {
            // An unavailable store concerns all images, so the reason is kept and later calls
            // don't try to store again. Other errors concern this image alone and aren't kept.
            problem = m_problem = error.Message();
        } catch (const Exception& error) { // another thread may have been quicker
            problem = error.Message();
        }
    // Whether storing worked is decided by what is found now, not by the absence of an error. If
    // the search still leads to the disc's file, the second comparison fails and the exception
    // names the disc and the problem.
    const auto stored = GetPaths().FindFullPath(image.file, m_useCache);
    if (!stored->IsResolved() || FindNamedPatient(image, *stored) != NamedPatient::Same)
        throw Exception(Text(text::FormerPatientOnDisc).arg(image.mediaLabel, problem));
    return stored;
}

std::shared_ptr<IFullPath> TImageLocator::FindAnywhere(const FoundImage& image)
{
    auto path = GetPaths().FindFullPath(image.file, m_useCache);
    if (path->IsResolved() || image.mediaLabel.isEmpty())
        return path;
    // Set even though the file wasn't found, so that the caller learns from the path which disc is
    // needed.
    path->SetMediaInfo(std::make_shared<TMediaInfo>(image.mediaLabel));
    if (!m_requestor || m_requested.contains(image.mediaLabel))
        return path;

    // Noted before the request, so that a disc is asked for once, whatever comes of it.
    m_requested.insert(image.mediaLabel);
    const auto find = [file = image.file, useCache = m_useCache] {
        return GetPaths().FindFullPath(file, useCache);
    };
    // The requestor gets a check that tells whether this image's file can be found by now. If it
    // answers false, the search ends with an exception rather than an unresolved path.
    if (!m_requestor(image.mediaLabel, [find] { return find()->IsResolved(); }))
        throw EMediaRequestAbortException(QStringLiteral("Archivemediarequest aborted by User."));
    auto found = find();
    return found->IsResolved() ? found : path;
}

AttributeValues ValuesForNewImage(const TDBPatient& patient, const TDBStudy& study)
{
    AttributeValues values = ValuesOf(patient);
    std::ranges::move(ValuesOf(study), std::back_inserter(values));
    std::erase_if(values, [](const AttributeValue& value) { return value.tag == tag::StationName; });
    // The result of the search is used unchecked, so ValuesOf(study) has to contain a time of the
    // study.
    std::ranges::find(values, tag::StudyTime, &AttributeValue::tag)->value = StudyTimeInImages(study);
    values.push_back({tag::StudyInstanceUID, study.studyInstanceUID});
    return values;
}
