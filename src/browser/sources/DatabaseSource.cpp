/*
 * Serves searches, retrieves and deletions of browser rows from the application's image database.
 * Find passes rows to a callback as they are read. Move either hands the files to the request's
 * callback or gathers a study tree, which goes to the request's wish on the main thread. Delete
 * asks the user, ends retrieves of the same images, and then removes them from the database and
 * from memory. Settle notes the last study in rows of patients without an ID, and Move and Delete
 * go by that note later. Move reports failure by exceptions, Delete by its result.
 */
#include "browser/sources/DatabaseSource.h"

#include "browser/BrowserTexts.h"
#include "browser/query/DBDelConfirmForm.h"
#include "browser/retrieves/LateImages.h"
#include "browser/retrieves/Retrieves.h"
#include "browser/sources/RowTranslator.h"
#include "browser/sources/ViewerWish.h"
#include "browser/tools/BusyThread.h"
#include "data/container/LoadActions.h"
#include "data/container/PatientTree.h"
#include "data/container/StudyLoader.h"
#include "data/container/ViewsList.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/Corrections.h"
#include "database/records/StudyStates.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/FullPath.h"
#include "network/services/Arrivals.h"
#include "platform/MainThread.h"

#include <QGuiApplication>

namespace {

std::unique_ptr<TDataset> IdentifiersOf(const TQueryItems& keys)
{
    auto identifiers = std::make_unique<TDataset>();
    identifiers->SetString(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 192"));
    // Keys that the row doesn't have are left out rather than set empty.
    for (const DicomTag tag : {tag::PatientName, tag::PatientID, tag::PatientBirthDate, tag::StudyInstanceUID,
             tag::SeriesInstanceUID, tag::SOPInstanceUID})
        if (FindItem(keys, tag))
            identifiers->SetString(tag, ValueOf(keys, tag));
    return identifiers;
}

// Who searched studies of one modality sees only its series in them.
FindRequest WithModality(FindRequest request)
{
    const QString modality = ValueOf(request.conditions, tag::ModalitiesInStudy);
    // Two characters are one modality, such as "CT". A list like "CT\MR" is longer and leaves the
    // series unfiltered, as does an empty condition.
    if (LevelOfRow(request.viewKind, request.depth) == RowLevel::Series && modality.size() == 2)
        for (TQueryItem& column : request.columns)
            if (column.tag == tag::Modality)
                column.value = modality;
    return request;
}

// Studies of a database that can't be written to open all the same.
void MarkAsSeen(const TImageKeys& keys)
{
    try {
        GetDataBase()->UpdateStudyState(
            {.patient = keys.patient, .studyInstanceUID = keys.studyInstanceUID}, kStudySeen, true);
    } catch (const Exception& error) {
        LogInformation(QStringLiteral("Study state"), error.Message());
    }
}

bool IsInOnlineArchive(int imageID)
{
    // A row without an archivestatus counts as 0 and so passes the comparison.
    TSqlQuery row(GetConnection(),
        "SELECT id FROM dicinstance WHERE id = :id AND archived = 'T' AND COALESCE(archivestatus, 0) < 80");
    return row.Bind("id", imageID).ExecFirst();
}

// "Knee, 5 Jan 2026, 10:15"
QString DescribeStudy(const QString& description, QDate date, QTime time)
{
    QStringList parts{description, DateToDisplayText(date), TimeToDisplayText(time)};
    // Drops the parts that are unknown, so that no stray commas remain; in Qt a null string equals
    // an empty one.
    parts.removeAll(QString());
    return parts.join(QStringLiteral(", "));
}

QString DescribeSeries(const TImageRecord& image)
{
    // The number stands in for a missing description. With neither, the result is empty and
    // DescribeRow leaves it out.
    if (!image.seriesDescription.isEmpty() || image.seriesNumber.isEmpty())
        return image.seriesDescription;
    return Text(text::SeriesWithNumber).arg(image.seriesNumber);
}

TImageKeys KeysOf(const MoveRequest& row)
{
    TImageKeys keys = ImageKeysOf(row.keys);
    // The row's query items don't hold the last study; Settle writes it to the request itself.
    keys.lastStudy = row.lastStudy;
    return keys;
}

// A number that the database works out of the rows of the patient's studies.
int AskStudies(const TImageKeys& patient, const QString& number)
{
    // The number goes into the SQL text as it stands, so it must be a fixed expression like
    // COUNT(*). The patient's values are bound through the filter.
    const TSqlFilter filter = SelectByKeys(patient, LevelOf(patient));
    TSqlQuery query(GetConnection(),
        QStringLiteral("SELECT %1").arg(number) + JoinedTables(ImageLevel::Study) + filter.Where());
    return filter.BindTo(query).ExecFirst() ? query.GetInt(0) : 0;
}

// The row of the patient's last study. 0 when he has none: he may have got a date of birth or an ID since he
// was listed.
int FindLastStudy(const TImageKeys& patient)
{
    return AskStudies(patient, QStringLiteral("MAX(stud.id)"));
}

QString DescribeStudies(const TImageKeys& patient)
{
    const int count = AskStudies(patient, QStringLiteral("COUNT(*)"));
    return count == 1 ? Text(text::OneStudy) : Text(text::SeveralStudies).arg(count);
}

// Tells the user what is deleted with the row: which study, which part of it and how many images.
QStringList DescribeRow(RowLevel level, const TImageKeys& keys)
{
    const std::vector<FoundImage> images = FindImages(SelectByKeys(keys, LevelOf(keys)));
    QStringList parts;
    if (keys.birthDate && keys.birthDate->isValid())
        parts << QStringLiteral("%1: %2").arg(Text(text::DateOfBirth), DateToDisplayText(*keys.birthDate));
    if (level == RowLevel::Patient) {
        // A patient is described by the number of his studies, other rows by their first image. A
        // study without images has no such record, so its own row is read instead.
        parts << DescribeStudies(keys);
    } else if (!images.empty()) {
        const TImageRecord& image = images.front().record;
        parts << DescribeStudy(image.studyDescription, image.studyDate, TimeOfDicomText(image.studyTime));
    } else {
        const TDBStudy study = FindStudy(keys);
        parts << DescribeStudy(study.studyDescription, study.studyDate, study.studyTime);
    }
    // Relies on the order of the levels: patient, study, series, instance.
    if (level >= RowLevel::Series && !images.empty())
        parts << DescribeSeries(images.front().record);
    parts << ImageCountToDisplayText(images.size());
    parts.removeAll(QString());
    return parts;
}

// A row in lines, or several with a line for each.
QString DescribeRows(const std::vector<MoveRequest>& rows)
{
    constexpr std::size_t kMostNamed = 10;
    const bool isOne = rows.size() == 1;
    QStringList lines;
    // Names ten rows at most, as each costs several queries: of 13 rows, ten get a line and the
    // last line tells of 3 more.
    for (const MoveRequest& row : std::span(rows).first(std::min(rows.size(), kMostNamed))) {
        const TImageKeys keys = KeysOf(row);
        QString line = PatientToDisplayText(keys.patient.value_or(PatientIdentity()));
        // When DescribeRow throws, nothing has been appended yet, so the line keeps just the
        // patient's name.
        try {
            line += (isOne ? QStringLiteral("\n") : QStringLiteral(": "))
                + DescribeRow(LevelOfRow(row.viewKind, row.depth), keys)
                      .join(isOne ? QStringLiteral("\n") : QStringLiteral(", "));
        } catch (const EAbort&) { // the row is gone already
        }
        lines << line;
    }
    if (rows.size() > kMostNamed)
        lines << Text(text::AndMore).replace(QLatin1String("%d"), QString::number(rows.size() - kMostNamed));
    return lines.join(u'\n');
}

using Instances = std::vector<std::shared_ptr<TInstance>>;

NodeKeys NodeOf(const TImageKeys& keys)
{
    TIDService& ids = GetIDService();
    // An empty UID is passed as no value, so that it isn't looked up like a real one.
    const auto known = [](const QString& uid) { return uid.isEmpty() ? std::nullopt : std::optional(uid); };
    // The study comes first because the patient's key is looked up with it.
    const int study = ids.GetStudyKey(known(keys.studyInstanceUID));
    return {keys.patient ? FindPatientKey(*keys.patient, study) : -1, study,
        ids.GetSeriesKey(known(keys.seriesInstanceUID)), ids.GetInstanceKey(known(keys.sopInstanceUID))};
}

// The loaded ones of the stored images. Their files may name another patient than the row, and they may stand
// in another series than they are stored in. What isn't stored stays open.
Instances FindLoaded(const IDataContainer2& container, const std::vector<FoundImage>& stored)
{
    TIDService& ids = GetIDService();
    QSet<int> keys;
    for (const FoundImage& image : stored)
        keys.insert(ids.GetInstanceKey(image.record.sopInstanceUID));
    return container.SelectInstances([&](const TInstance& instance) {
        // Compares by the key of the SOP instance UID alone, which holds whatever patient or
        // series the image is filed under in memory.
        return keys.contains(instance.GetKey()) && instance.GetDataItem()->GetLoaded();
    });
}

bool IsDisplayed(const TInstance& image)
{
    // An image without a series, or whose series has no connection, counts as not displayed.
    const auto connection = image.GetSeries() ? image.GetSeries()->GetConnection() : nullptr;
    return connection && connection->GetViews().IndexOfKey(image.GetKey()) >= 0;
}

// Deletes the images, and answers how many rows went.
int DeleteStored(RowLevel level, const TImageKeys& keys)
{
    struct Kind
    {
        const char* name;
        int (IDataBase::*remove)(const TImageKeys&, bool);
    };
    // Indexed by the number of the RowLevel, so the entries must stay in the order of that
    // enumeration.
    static constexpr Kind kKinds[] = {{"Patient", &IDataBase::DeletePatient},
        {"Study", &IDataBase::DeleteStudy}, {"Series", &IDataBase::DeleteSeries},
        {"Instance", &IDataBase::DeleteInstance}};
    const Kind& kind = kKinds[static_cast<int>(level)];
    const QString name = QLatin1String(kind.name)
        + (level == RowLevel::Patient
                ? QStringLiteral(" - '%1/%2'").arg(keys.GetPatientName(), keys.GetPatientID())
                : QString());
    const auto log = [&](const QString& text) {
        LogMessage({}, QStringLiteral("Database"), text + name, LogLevel::Information);
    };
    log(QStringLiteral(">>>> Deleting "));
    const int count = ((*GetDataBase()).*kind.remove)(keys, true);
    log(count > 0 ? QStringLiteral("<<<< Deleted ") : QStringLiteral("<<<< Not deleted: "));
    return count;
}

QSet<QString> StudiesOf(const std::vector<FoundImage>& images)
{
    QSet<QString> studies;
    for (const FoundImage& image : images)
        studies.insert(image.record.studyInstanceUID);
    return studies;
}

// Ends retrieves of deleted images: else the rest of a study would still come, and look whole. Retrieves of
// other images go on. False when there was none to end.
bool EndRetrievesOf(const TImageKeys& deleted, const std::vector<FoundImage>& stored)
{
    const std::optional<TDatabaseItem> shown = MultiDatabaseConfig().ImageDatabase;
    if (shown && *shown != MultiDatabaseConfig().GetStandardDatabase())
        return false; // retrieves bring their images to another database than this one
    // Adds the row's own study, since one whose first images are still on their way has none
    // stored. For a patient's row this adds an empty UID, which does no harm: retrieves without a
    // study are answered before the set is asked.
    const QSet<QString> studies = StudiesOf(stored) << deleted.studyInstanceUID;
    // An empty UID stands for everything below its parent. Deleting a study thus ends retrieves of
    // its series, but deleting one series doesn't end a retrieve of the whole study.
    const auto isWithin = [](const QString& wanted, const QString& uid) {
        return wanted.isEmpty() || wanted == uid;
    };
    // Without a date of birth the keys mean all of that name.
    const auto patientOf = [](const TImageKeys& keys, const TImageKeys& other) {
        // Each side borrows the date that it lacks from the other, so that a date missing on one
        // side doesn't make two patients of one.
        const std::optional<QDate>& birthDate = keys.birthDate ? keys.birthDate : other.birthDate;
        return ImagedPatient{
            keys.patient.value_or(PatientIdentity()), DateToDicomDate(birthDate.value_or(QDate()))};
    };
    return TRetrieves::Instance().StopRows([&](const TImageKeys& retrieved) {
        // A retrieve of a whole patient ends only when a whole patient is deleted too, with the
        // same ID. If both IDs are empty, name and date of birth decide.
        if (retrieved.studyInstanceUID.isEmpty())
            return deleted.studyInstanceUID.isEmpty() && retrieved.GetPatientID() == deleted.GetPatientID()
                && (!deleted.GetPatientID().isEmpty()
                    || IsSamePatient(patientOf(retrieved, deleted), patientOf(deleted, retrieved)));
        return studies.contains(retrieved.studyInstanceUID)
            && isWithin(deleted.seriesInstanceUID, retrieved.seriesInstanceUID)
            && isWithin(deleted.sopInstanceUID, retrieved.sopInstanceUID);
    });
}

// Waits for images that are just arriving: a node ends the one that it has begun to send, also after the end
// of the retrieve.
void WaitForLastArrivals()
{
    constexpr std::chrono::milliseconds kSilence(500);
    constexpr int kMostTries = 20;
    // Returns after the first half second without a new image. The limit of 20 rounds, about ten
    // seconds, keeps steady arrivals from other retrieves from holding up the deletion for good.
    for (int tries = 0; tries < kMostTries; ++tries) {
        const TArrivals arrivals;
        std::this_thread::sleep_for(kSilence);
        if (arrivals.GetImages().isEmpty())
            return;
    }
}

void HandOver(const TImageKeys& keys, const TImageCallback& onImage,
    const std::function<void(const MoveCounts&)>& notify, const std::stop_token& stop)
{
    MoveCounts counts;
    const auto pass = [&](const QString& fileName, const QString& sopClassUID, const QString& sopInstanceUID,
                          const QString& transferSyntaxUID) {
        // The exception is what ends ForEachImage here, as the callback returns nothing that could
        // stop it.
        if (stop.stop_requested())
            throw EMoveCancelled(QStringLiteral("The retrieve was cancelled."));
        onImage(fileName, sopClassUID, sopInstanceUID, transferSyntaxUID);
        ++counts.completed;
        notify(counts);
    };
    try {
        GetDataBase()->ForEachImage(keys, pass);
    } catch (const EMediaRequestAbortException& error) {
        throw EMoveCancelled(error.Message());
    }
    // Without any image, a row with a noted last study is checked again: if the patient's keys no
    // longer find a study, the row is out of date, which is reported as a change and not as an
    // empty result.
    if (counts.completed == 0 && keys.lastStudy && FindLastStudy(keys) == 0)
        throw ESourceChanged(Text(text::ChangedMeanwhile));
}

DeleteResult DeleteRow(RowLevel level, const TImageKeys& keys)
{
    const auto container = FindService<IDataContainer2>();
    // Must be read before the deletion, as the database can't tell afterwards which images
    // belonged to the row. Retrieves, pending loads and loaded images are all matched against this
    // list.
    const std::vector<FoundImage> stored = FindImages(SelectByKeys(keys, LevelOf(keys)));
    // Called twice: first to ask about displayed images, then again after the deletion, since more
    // of them may have been loaded meanwhile.
    const auto findLoaded = [&] { return container ? FindLoaded(*container, stored) : Instances(); };
    if (std::ranges::any_of(findLoaded(), [](const auto& image) { return IsDisplayed(*image); })
        && !AskOkCancel(Text(text::DeleteDisplayedImages)))
        return DeleteResult::Cancelled;

    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    // Restores the cursor on every way out, also when the deletion throws.
    const auto done = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    int count = 0;
    // Retrieves end before anything is deleted; otherwise images arriving later would bring parts
    // of the row back.
    const bool isArriving = EndRetrievesOf(keys, stored);
    TBusyThread().Run([&] {
        // Images that still arrive are awaited first, so that the deletion catches them as well.
        if (isArriving)
            WaitForLastArrivals();
        // A noted last study marks a patient without an ID. He is deleted by way of his studies,
        // because as a patient he can't be told from others of his name.
        count = DeleteStored(keys.lastStudy ? RowLevel::Study : level, keys);
    });
    // Nothing was deleted, so the loaded images stay in memory too.
    if (count <= 0)
        return DeleteResult::Refused;
    // Images of it that are still being loaded don't come any more. Only his studies tell a patient without
    // an ID from others of his name.
    TImageKeys part = keys;
    for (const QString& study : StudiesOf(stored)) {
        part.studyInstanceUID = study;
        GetLoadActions().Refuse(NodeOf(part));
    }
    if (container)
        for (const auto& image : findLoaded())
            container->RemoveInstance(image->GetIdentifiers());
    return DeleteResult::Deleted;
}

}

// Remembers the database on display at this moment; Move compares it with the current one before
// it reads.
TDicomDBSource::TDicomDBSource()
    : m_database(GetApplication()->GetDatabaseFile())
{
}

int TDicomDBSource::GetRowLimit() const
{
    return std::numeric_limits<int>::max();
}

FindResult TDicomDBSource::Find(
    const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop)
{
    const std::unique_ptr<TDataset> identifiers = MakeFindRequest(WithModality(request), {});
    // Without identifiers there is nothing to search for, which counts as a complete result
    // without rows.
    if (!identifiers)
        return FindResult::All;
    const QString smallPics = GetApplication()->GetSmallPicDir();
    FindResult result = FindResult::All;
    // Set from within Execute, so the result is valid only after that returns.
    const auto find = GetDataBase()->CreateFind([&] { result = FindResult::MoreExist; });
    find->SetOnResponse([&](TDataset& answer, bool& cancel) {
        // Tells the search to end; the answer at hand is still passed on.
        cancel = stop.stop_requested();
        if (std::optional<FoundRow> row = ReadAnswer(answer, request)) {
            row->thumbnails = ReadSeriesPictures(answer, smallPics);
            add(std::move(*row));
        }
    });
    find->Execute(request.viewKind, request.depth, *identifiers);
    return result;
}

void TDicomDBSource::Move(
    const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify, std::stop_token stop)
{
    // The user may change to another one while rows of this one still wait for their turn.
    if (GetApplication()->GetDatabaseFile() != m_database)
        throw EMoveCancelled(QStringLiteral("Another database is on display."));
    const TImageKeys keys = KeysOf(request);
    if (request.target == MoveTarget::Callback)
        return HandOver(keys, request.onImage, notify, stop);

    const auto tree = std::make_shared<TStudyTree>();
    MoveCounts counts;
    // Kept for the error below: when no file can be reached, the last image tells whether the
    // online archive holds it.
    int lastImage = -1;
    const auto retrieval = GetDataBase()->CreateRetrieval();
    retrieval->SetOnLevelItem([&](const TDataset&, int expected) { counts.remaining = expected; });
    retrieval->SetOnRecord([&](const TImageRecord& record, const std::shared_ptr<IFullPath>& path) {
        if (stop.stop_requested())
            throw EMoveCancelled(QStringLiteral("The retrieve was cancelled."));
        tree->Add(record, path);
        --counts.remaining;
        // Images whose path isn't resolved count as failed but stay in the tree, so a study with
        // some missing files is still shown.
        ++(path->IsResolved() ? counts.completed : counts.failed);
        lastImage = record.instanceDBID;
        notify(counts);
    });
    try {
        retrieval->Execute(*IdentifiersOf(request.keys));
    } catch (const EMediaRequestAbortException& error) {
        throw EMoveCancelled(error.Message());
    }
    // No record came at all, so the study exists without images. This differs from the case below,
    // where records were found but none of their files.
    if (counts.completed == 0 && counts.failed == 0 && !keys.studyInstanceUID.isEmpty()) {
        RunInMainThread([wish = request.wish, keys, stop] {
            if (wish && !stop.stop_requested())
                wish->ShowEmpty(keys);
        });
        throw EEmptyStudy(Text(text::StudyHasNoImages));
    }
    if (counts.completed == 0)
        throw EInOutError(Text(IsInOnlineArchive(lastImage) ? text::ArchiveOutOfSight : text::NoImageFound));

    // The tree is shared, so it outlives this method if the main thread gets to it later. The stop
    // is checked again there for the same reason.
    RunInMainThread([wish = request.wish, tree, stop, level = LevelOf(keys)] {
        if (!wish || stop.stop_requested())
            return;
        wish->Gather(*tree);
        FollowLateImages(*tree, level);
    });
    // Only a row that names a study marks one as seen. It runs apart from the retrieve, with its
    // own copy of the keys, so that the database update doesn't delay the images.
    if (!keys.studyInstanceUID.isEmpty())
        m_marking.Start(QStringLiteral("seen"), [keys](const std::stop_token&) { MarkAsSeen(keys); });
}

void TDicomDBSource::Settle(std::vector<MoveRequest>& rows) const
{
    for (MoveRequest& row : rows) {
        const TImageKeys keys = ImageKeysOf(row.keys);
        // Rows below the patient have UIDs to go by, and an ID identifies the patient. An ID of
        // nothing but spaces counts as none.
        if (LevelOf(keys) != ImageLevel::Patient || !keys.GetPatientID().trimmed().isEmpty())
            continue;
        row.lastStudy = FindLastStudy(keys);
    }
}

DeleteResult TDicomDBSource::Delete(const MoveRequest& request, const std::vector<MoveRequest>& rowsToAskFor)
{
    // Tells in the handler how far it got: an error while the question is being prepared means
    // cancelled, one after the consent means refused.
    bool isAgreed = false;
    try {
        // The question may cover more rows than the one deleted here. An empty list, or the
        // setting, skips it and counts as consent.
        isAgreed = rowsToAskFor.empty() || GUIConfig().SuppressDeleteConfimDialog
            || ConfirmDeletion(DescribeRows(rowsToAskFor));
        return isAgreed ? DeleteRow(LevelOfRow(request.viewKind, request.depth), KeysOf(request))
                        : DeleteResult::Cancelled;
    } catch (const Exception& error) {
        ShowMessage(error.Message(), MessageKind::Error);
        return isAgreed ? DeleteResult::Refused : DeleteResult::Cancelled;
    }
}
