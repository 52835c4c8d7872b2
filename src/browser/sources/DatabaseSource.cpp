#include "browser/sources/DatabaseSource.h"

#include "browser/query/DBDelConfirmForm.h"
#include "browser/sources/RowTranslator.h"
#include "browser/tools/BusyThread.h"
#include "data/container/LoadActions.h"
#include "data/container/PatientTree.h"
#include "data/container/StudyLoader.h"
#include "data/container/ViewsList.h"
#include "database/correct/Corrections.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/FullPath.h"
#include "platform/MainThread.h"

#include <QGuiApplication>

namespace {

std::unique_ptr<TDataset> IdentifiersOf(const TQueryItems& keys)
{
    auto identifiers = std::make_unique<TDataset>();
    identifiers->SetString(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 192"));
    for (const DicomTag tag : {tag::PatientName, tag::PatientID, tag::StudyInstanceUID,
             tag::SeriesInstanceUID, tag::SOPInstanceUID})
        if (FindItem(keys, tag))
            identifiers->SetString(tag, ValueOf(keys, tag));
    return identifiers;
}

// Who searched studies of one modality sees only its series in them.
FindRequest WithModality(FindRequest request)
{
    const QString modality = ValueOf(request.conditions, tag::ModalitiesInStudy);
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
            {.patient = keys.patient, .studyInstanceUID = keys.studyInstanceUID}, 1, true);
    } catch (const Exception& error) {
        LogInformation(QStringLiteral("Study state"), error.Message());
    }
}

// A patient may have several: "Knee, 5 Jan 2026". Nothing for rows of whole patients.
QString WhichStudy(const TImageKeys& keys)
{
    if (keys.studyInstanceUID.isEmpty())
        return {};
    try {
        const TDBStudy study = FindStudy(keys);
        QStringList text{study.studyDescription, DateToDisplayText(study.studyDate)};
        text.removeAll(QString());
        return text.join(QStringLiteral(", "));
    } catch (const EAbort&) {
        return {};
    }
}

// "O'Brien, Patrick (P1002) and 2 more"; a single row also names its study, in a line of its own.
QString WhoseImages(const TImageKeys& first, int rowCount)
{
    QStringList text{PatientToDisplayText(first.patient.value_or(PatientIdentity()))};
    if (rowCount > 1)
        text << Text(text::AndMore).replace(QLatin1String("%d"), QString::number(rowCount - 1));
    const QString study = rowCount > 1 ? QString() : WhichStudy(first);
    return text.join(u' ') + (study.isEmpty() ? study : u'\n' + study);
}

using Instances = std::vector<std::shared_ptr<TInstance>>;

NodeKeys KeysOf(RowLevel level, const TImageKeys& keys)
{
    TIDService& ids = GetIDService();
    switch (level) {
    case RowLevel::Patient:
        return {.patient = ids.GetPatientKey(keys.patient)};
    case RowLevel::Study:
        return {.study = ids.GetStudyKey(keys.studyInstanceUID)};
    case RowLevel::Series:
        return {.series = ids.GetSeriesKey(keys.seriesInstanceUID)};
    case RowLevel::Image:
        return {.instance = ids.GetInstanceKey(keys.sopInstanceUID)};
    }
    return {};
}

// The loaded images of the row, also those that stand in another series than they are stored in.
Instances FindLoaded(const IDataContainer2& container, const NodeKeys& row)
{
    TIDService& ids = GetIDService();
    return container.SelectInstances([&](const TInstance& instance) {
        NodeKeys keys = instance.GetKeys();
        const auto image = row.series >= 0 ? Supports<IImageItem>(instance.GetDataItem()) : nullptr;
        if (image)
            keys.series = ids.GetSeriesKey(image->GetStoredSeriesInstanceUID());
        return IsPartOf(keys, row);
    });
}

bool IsDisplayed(const TInstance& image)
{
    const auto connection = image.GetSeries() ? image.GetSeries()->GetConnection() : nullptr;
    return connection && connection->GetViews().IndexOfKey(image.GetKey()) >= 0;
}

// How many rows went.
int DeleteStored(RowLevel level, const TImageKeys& keys)
{
    struct Kind
    {
        const char* name;
        int (IDataBase::*remove)(const TImageKeys&, bool);
    };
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

}

TDicomDBSource::TDicomDBSource(TakeStudies takeStudies)
    : m_database(GetApplication()->GetDatabaseFile())
    , m_takeStudies(std::move(takeStudies))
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
    if (!identifiers)
        return FindResult::All;
    const QString smallPics = GetApplication()->GetSmallPicDir();
    FindResult result = FindResult::All;
    const auto find = GetDataBase()->CreateFind([&] { result = FindResult::MoreExist; });
    find->SetOnResponse([&](TDataset& answer, bool& cancel) {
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
    const TImageKeys keys = ImageKeysOf(request.keys);
    if (request.target == MoveTarget::Callback)
        return GetDataBase()->ForEachImage(keys, request.onImage);

    const auto tree = std::make_shared<TStudyTree>();
    MoveCounts counts;
    const auto retrieval = GetDataBase()->CreateRetrieval();
    retrieval->SetOnLevelItem([&](const TDataset&, int expected) { counts.remaining = expected; });
    retrieval->SetOnRecord([&](const TImageRecord& record, const std::shared_ptr<IFullPath>& path) {
        if (stop.stop_requested())
            throw EMoveCancelled(QStringLiteral("The retrieve was cancelled."));
        tree->Add(record, path);
        --counts.remaining;
        ++(path->IsResolved() ? counts.completed : counts.failed);
        notify(counts);
    });
    try {
        retrieval->Execute(*IdentifiersOf(request.keys));
    } catch (const EMediaRequestAbortException& error) {
        throw EMoveCancelled(error.Message());
    }
    if (counts.completed == 0) // of a study that was only entered, none is missing
        throw EInOutError(Text(counts.failed == 0 ? text::StudyHasNoImages : text::NoImageFound));

    if (!keys.studyInstanceUID.isEmpty())
        MarkAsSeen(keys);
    RunInMainThread([take = m_takeStudies, tree, stop] {
        if (!stop.stop_requested())
            take(*tree);
    });
}

DeleteResult TDicomDBSource::Delete(const MoveRequest& request, int rowsToAskFor)
{
    const TImageKeys keys = ImageKeysOf(request.keys);
    if (rowsToAskFor > 0 && !GUIConfig().SuppressDeleteConfimDialog
        && !ConfirmDeletion(WhoseImages(keys, rowsToAskFor)))
        return DeleteResult::Cancelled;
    const RowLevel level = LevelOfRow(request.viewKind, request.depth);
    const auto container = FindService<IDataContainer2>();
    const NodeKeys row = KeysOf(level, keys);
    const auto findLoaded = [&] { return container ? FindLoaded(*container, row) : Instances(); };
    if (std::ranges::any_of(findLoaded(), [](const auto& image) { return IsDisplayed(*image); })
        && !AskOkCancel(Text(text::DeleteDisplayedImages)))
        return DeleteResult::Cancelled;

    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const auto done = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    try {
        int count = 0;
        TBusyThread().Run([&] { count = DeleteStored(level, keys); });
        if (count <= 0)
            return DeleteResult::Refused;
    } catch (const Exception& error) {
        ShowMessage(error.Message(), MessageKind::Error);
        return DeleteResult::Refused;
    }
    GetLoadActions().Refuse(row); // what is still being loaded of it
    if (container)
        for (const auto& image : findLoaded())
            container->RemoveInstance(image->GetIdentifiers());
    return DeleteResult::Deleted;
}
