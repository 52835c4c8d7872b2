#include "database/correct/StudyOwner.h"

#include "database/connection/SqlQuery.h"
#include "database/correct/HeaderCorrection.h"
#include "database/store/ImageRows.h"
#include "foundation/dicom/DicomObject.h"

#include <ranges>

namespace {

std::vector<int> FindIds(const IConnection& connection, const char* statement, int study)
{
    TSqlQuery query(connection, QLatin1String(statement));
    query.Bind("study", study).Exec();
    std::vector<int> ids;
    while (query.Next())
        if (!query.IsNull(0))
            ids.push_back(query.GetInt(0));
    return ids;
}

bool WasImageOf(
    int image, const PatientIdentity& patient, const ImageDatabase& database, const IConnection& connection)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("inst.id = %1"), image);
    return std::ranges::any_of(FindImages(filter, database, connection), [&](const FoundImage& found) {
        try {
            TDicomObject header;
            header.LoadFromFile(GetPaths().FindFullPath(found.file, false)->GetFullImagePath());
            return ::WasImageOf(header.Data(), patient);
        } catch (const Exception&) {
            return false; // it can't be read, or is only on a disc
        }
    });
}

}

std::optional<bool> WasStudyOf(int studyDBID, const PatientIdentity& patient, const ImageDatabase& database,
    const IConnection& connection)
{
    const auto wasIts = [&](int image) { return WasImageOf(image, patient, database, connection); };
    // The last one of each series is found quickly. But it may have come under another name than the first.
    const std::vector<int> last = FindIds(connection,
        "SELECT (SELECT FIRST 1 id FROM dicinstance WHERE dicserid = ser.id ORDER BY dicserid DESC, fileext "
        "DESC) FROM dicseries ser WHERE ser.dicstudid = :study",
        studyDBID);
    if (last.empty())
        return {};
    return std::ranges::any_of(last, wasIts)
        || std::ranges::any_of(
            FindIds(connection, "SELECT MIN(id) FROM dicinstance WHERE dicstudid = :study GROUP BY dicserid",
                studyDBID),
            wasIts);
}

std::optional<TDBPatient> FindNewOwner(
    const TDataset& image, const ImageDatabase& database, const IConnection& connection)
{
    if (TImageRows(connection, image).FindStudy())
        return {};
    const PatientIdentity named{
        .id = image.GetString(tag::PatientID), .name = image.GetString(tag::PatientName)};
    constexpr int kMost = 20;                 // the latest ones: some devices give all studies the same UID
    std::vector<std::pair<int, int>> studies; // with their patients
    TSqlQuery query(connection, "SELECT id, dicpatid FROM dicstud WHERE tag0020000D = :uid");
    query.Bind("uid", image.GetString(tag::StudyInstanceUID)).Exec();
    while (query.Next())
        studies.emplace_back(query.GetInt(0), query.GetInt(1));
    std::ranges::sort(studies, std::greater());
    for (const auto& [study, owner] : studies | std::views::take(kMost))
        if (WasStudyOf(study, named, database, connection).value_or(false)) {
            TDBPatient patient;
            patient.LoadByID(owner, connection);
            return patient;
        }
    return {};
}
