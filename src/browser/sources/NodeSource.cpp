#include "browser/sources/NodeSource.h"

#include "browser/BrowserTexts.h"
#include "browser/rows/Columns.h"
#include "browser/sources/ArchivedFiles.h"
#include "browser/sources/RowTranslator.h"
#include "browser/sources/ViewerWish.h"
#include "data/container/LoadActions.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/Paths.h"
#include "platform/MainThread.h"

#include <set>

namespace {

// Workstations like this one understand our own attributes.
bool IsOwnKind(const DicomImplementation& peer)
{
    return peer.classUID == kOwnImplementation.classUID
        || peer.versionName == QLatin1String("KORVUDICOM3V5000")
        || peer.versionName == QLatin1String("KESTRIVO_DICOM_6_00");
}

// Of patients, a node knows neither the dates nor the modalities of their studies.
bool HasStudyConditions(const TQueryItems& columns)
{
    constexpr DicomTag kOfPatients[] = {tag::PatientName, tag::PatientID, tag::PatientBirthDate,
        tag::PatientBirthTime, tag::PatientSex, tag::OtherPatientIDs, tag::OtherPatientNames};
    return std::ranges::any_of(columns, [&](const TQueryItem& column) {
        return !column.value.isEmpty() && std::ranges::find(kOfPatients, column.tag) == std::end(kOfPatients);
    });
}

// Below a patient without an ID nothing can be found by patients.
QueryModel ModelFor(TViewKind viewKind, int depth, const QString& patientID)
{
    return viewKind == vkPatientView && (depth == 0 || !patientID.isEmpty()) ? QueryModel::PatientRoot
                                                                             : QueryModel::StudyRoot;
}

std::shared_ptr<TLoadAction> MakeLoadAction(RowLevel level, const TImageKeys& keys)
{
    TIDService& ids = GetIDService();
    if (level == RowLevel::Image)
        return TLoadAction::CreateForInstance(ids.GetInstanceKey(keys.sopInstanceUID));
    if (level == RowLevel::Series)
        return TLoadAction::CreateForSeries(ids.GetSeriesKey(keys.seriesInstanceUID));
    return TLoadAction::CreateForStudy(ids.GetStudyKey(keys.studyInstanceUID));
}

// All images have been handed over by now, but not all are loaded.
void EndLoadAction(const std::shared_ptr<TLoadAction>& action, bool isStopped)
{
    RunInMainThread([action, isStopped] {
        if (isStopped)
            action->SetStopped(true);
        action->SetExpectedCount(action->GetRequestedCount());
        if (isStopped || action->IsDone())
            GetLoadActions().Remove(action);
    });
}

// Each image is told to the main thread before its sender hears that it was taken. Another request for the
// same may have got them all.
bool HasArrived(const std::shared_ptr<TLoadAction>& action)
{
    bool hasArrived = false;
    Synchronize([&] {
        hasArrived = action->GetRequestedCount() > 0
            || GetLoadActions().FindForIdentifiers(action->GetKeys()) != action;
    });
    return hasArrived;
}

}

TDicomQRSource::TDicomQRSource(const DicomNode& node)
    : m_node(node)
{
}

FindResult TDicomQRSource::Find(
    const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop)
{
    if (request.viewKind == vkPatientView && request.depth == 0 && HasStudyConditions(request.columns))
        return FindPatientsOfStudies(request, add, stop);
    if (!MakeFindRequest(request, {.isNode = true}))
        return FindResult::All;
    LogMessage({}, QStringLiteral("Communication Output"),
        QStringLiteral("Outgoing Find Request - '%1' to %2@%3:%4")
            .arg(m_node.callingAETitle, m_node.calledAETitle, m_node.host)
            .arg(m_node.port),
        LogLevel::Information);
    const QString patientID =
        request.rows.empty() ? QString() : ValueOf(request.rows.front(), tag::PatientID);
    FindOnNode(
        m_node, ModelFor(request.viewKind, request.depth, patientID),
        [&](const DicomImplementation& peer) {
            // Only workstations like this one are asked for pictures. Others would open a file of each study
            // to look for them, and have none.
            const bool isOwn = IsOwnKind(peer);
            return MakeFindRequest(request, {.isNode = true, .takesPrivate = isOwn, .wantsPictures = isOwn});
        },
        [&](const TDataset& answer) {
            std::optional<FoundRow> row = ReadAnswer(answer, request);
            // Some nodes end with an answer that has no values.
            if (row && !std::ranges::all_of(row->values, &QString::isEmpty)) {
                row->thumbnails = ReadSeriesPictures(answer);
                add(std::move(*row));
            }
        },
        stop);
    return FindResult::All;
}

FindResult TDicomQRSource::FindPatientsOfStudies(
    FindRequest request, const std::function<void(FoundRow)>& add, const std::stop_token& stop)
{
    request.viewKind = vkPatientStudyView;
    const auto valueOf = [&](const FoundRow& row, DicomTag tag) {
        const auto column = std::ranges::find(request.columns, tag, &TQueryItem::tag);
        return column == request.columns.end() ? QString() : row.values[column - request.columns.begin()];
    };
    std::set<std::pair<QString, QString>> known;
    return Find(
        request,
        [&](FoundRow study) {
            const QString name = TDICOMPersonName(valueOf(study, tag::PatientName)).GetFullName().toLower();
            if (known.emplace(name, valueOf(study, tag::PatientID)).second)
                add(std::move(study));
        },
        stop);
}

void TDicomQRSource::Move(
    const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify, std::stop_token stop)
{
    if (request.target == MoveTarget::Viewer && GetPaths().UsePathsForQR)
        for (const DicomTag tag : {tag::ImageFile, tag::SeriesFile, tag::StudyFiles})
            if (const auto files = ParseArchivedFiles(ValueOf(request.keys, tag)); !files.empty())
                return LoadArchivedFiles(request, files, notify, stop);

    const RowLevel level = LevelOfRow(request.viewKind, request.depth);
    if (level != RowLevel::Patient)
        return MoveNamed(request, notify, stop);
    // Without an ID the patient names nothing that a node could send, and images carry the name in other
    // forms than lists: the studies are certain.
    MoveCounts done;
    QStringList problems;
    const std::vector<MoveRequest> studies = FindStudies(request, stop);
    if (studies.empty())
        problems << Text(text::NodeSentNothing).arg(m_node.calledAETitle);
    for (const MoveRequest& study : studies) {
        MoveCounts counts;
        const auto notifyOfAll = [&](const MoveCounts& news) {
            counts = news;
            notify(done + counts);
        };
        try {
            MoveNamed(study, notifyOfAll, stop);
        } catch (const EMoveCancelled&) {
            throw;
        } catch (const EAbort& error) {
            problems << error.Message();
        }
        done = done + counts;
    }
    problems.removeDuplicates();
    if (!problems.isEmpty())
        throw EAbort(problems.join(u'\n'));
}

std::vector<MoveRequest> TDicomQRSource::FindStudies(const MoveRequest& patient, const std::stop_token& stop)
{
    FindRequest request;
    request.viewKind = patient.viewKind;
    request.depth = 1;
    request.rows = {patient.keys};
    request.columns = {{tag::StudyInstanceUID, VR::UI, {}}};
    std::vector<MoveRequest> studies;
    Find(
        request,
        [&](const FoundRow& row) {
            MoveRequest& study = studies.emplace_back(patient);
            study.depth = 1;
            study.keys.push_back({tag::StudyInstanceUID, VR::UI, row.values.front()});
        },
        stop);
    return studies;
}

void TDicomQRSource::MoveNamed(const MoveRequest& request,
    const std::function<void(const MoveCounts&)>& notify, const std::stop_token& stop) const
{
    const RowLevel level = LevelOfRow(request.viewKind, request.depth);
    if (ValueOf(request.keys, KeyOfLevel(level)).isEmpty())
        throw EAbort(Text(text::RowLacksKeys)); // the node would send everything that it has
    TDataset identifiers;
    identifiers.SetString(tag::QueryRetrieveLevel, NameOfLevel(level));
    for (int above = 0; above <= static_cast<int>(level); ++above)
        if (const DicomTag tag = KeyOfLevel(RowLevel(above)); !ValueOf(request.keys, tag).isEmpty())
            identifiers.SetString(tag, ValueOf(request.keys, tag));
    const QueryModel model = ModelFor(request.viewKind, request.depth, ValueOf(request.keys, tag::PatientID));

    std::shared_ptr<TLoadAction> action;
    const auto ended = qScopeGuard([&] {
        if (action)
            EndLoadAction(action, stop.stop_requested());
    });
    if (request.wish) {
        const auto wanted = MakeLoadAction(level, ImageKeysOf(request.keys));
        // When the user has turned to something else, the images only come to the database.
        if (request.wish->Add(wanted))
            action = wanted;
    }
    MoveFromNode(m_node, model, identifiers, notify, stop);
    // Many a node has the right title with the address of another computer.
    if (action && !stop.stop_requested() && !HasArrived(action))
        throw EAbort(Text(text::NothingArrived).arg(m_node.calledAETitle, m_node.callingAETitle));
}
