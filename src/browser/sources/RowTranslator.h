// Rows of the study browser as the data sets that databases and other DICOM nodes take and answer.
#pragma once

#include "browser/sources/DicomSource.h"

#include <memory>

// Nodes and the database are asked differently.
struct RequestRules
{
    bool isNode = false;       // else the database, which answers numbers that weren't asked for, too
    bool takesPrivate = true;  // private attributes may be asked for
    bool wantsPictures = true; // thumbnails of the series come with the top rows
};

// Null when the rows above don't name what is searched below them: such a request would find everything.
std::unique_ptr<TDataset> MakeFindRequest(const FindRequest& request, const RequestRules& rules);
// Nothing when the answer belongs to another patient than the rows above: a patient without an ID is searched
// by the name, which others have too.
std::optional<FoundRow> ReadAnswer(const TDataset& answer, const FindRequest& request);

// "PATIENT" to "IMAGE": what a row of that depth is.
enum class RowLevel
{
    Patient,
    Study,
    Series,
    Image
};
inline RowLevel LevelOfRow(TViewKind viewKind, int depth)
{
    return static_cast<RowLevel>(depth + (viewKind == vkPatientStudyView ? 1 : 0));
}
QString NameOfLevel(RowLevel level);
// What tells a row from its neighbours: the patient's ID, or the UID of what lies below.
DicomTag KeyOfLevel(RowLevel level);

TImageKeys ImageKeysOf(const TQueryItems& keys);
