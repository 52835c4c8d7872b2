// Where the study browser's rows come from: an image database, another node, a disc.
#pragma once

#include "browser/sources/SeriesPictures.h"
#include "foundation/dicom/Dictionary.h"
#include "interfaces/DataBase.h"
#include "network/services/QueryRetrieve.h"
#include "platform/Exception.h"

#include <functional>
#include <stop_token>

class IViewerWish;

// One attribute of a row.
struct TQueryItem
{
    DicomTag tag;
    VR vr;
    QString value; // as DICOM writes it

    bool operator==(const TQueryItem&) const = default;
};
using TQueryItems = std::vector<TQueryItem>;

inline const TQueryItem* FindItem(const TQueryItems& items, DicomTag tag)
{
    for (const TQueryItem& item : items)
        if (item.tag == tag)
            return &item;
    return nullptr;
}
inline QString ValueOf(const TQueryItems& items, DicomTag tag)
{
    const TQueryItem* item = FindItem(items, tag);
    return item ? item->value.trimmed() : QString();
}

struct FindRequest
{
    TViewKind viewKind = vkPatientStudyView;
    int depth = 0;                 // of the rows asked for; 0 are the top rows
    std::vector<TQueryItems> rows; // those above, from the top down: as many as the depth says
    TQueryItems columns;           // asked for; a value must match
    TQueryItems conditions = {};   // that the top rows met
};

struct FoundRow
{
    std::vector<QString> values; // one for each column asked for
    std::shared_ptr<const TJPEGList> thumbnails = {};
};

enum class FindResult
{
    All,
    MoreExist // the source has left out rows
};

// What becomes of the images of a retrieve.
enum class MoveTarget
{
    Viewer,
    Database,
    Callback // each is handed to the function of the request
};

struct MoveRequest
{
    TViewKind viewKind = vkPatientStudyView;
    int depth = 0;    // of the row; a series of the thumbnail strip counts as a row of its own
    TQueryItems keys; // of the row and of those above it, from the top down
    MoveTarget target = MoveTarget::Viewer;
    std::shared_ptr<IViewerWish> wish = {}; // for the viewer: the same for all rows of a retrieve
    TImageCallback onImage = {};
    std::optional<int> lastStudy = {}; // TImageKeys::lastStudy
};

enum class DeleteResult
{
    Deleted,
    Refused,
    Cancelled // by the user, who wants no further row deleted either
};

// Raised by a retrieve when the rows no longer tell what the source holds: the browser lists it anew.
class ESourceChanged : public Exception
{
    using Exception::Exception;
};

// Raised by a retrieve of a study that has no images yet: it is open nevertheless.
class EEmptyStudy : public Exception
{
    using Exception::Exception;
};

// Raised by a retrieve when the user doesn't want it any more.
class EMoveCancelled : public EAbort
{
    using EAbort::EAbort;
};

// Searches and retrieves run in threads, several at once, and may outlive the browser when they hang. So a
// source never changes: for another node or disc the browser gets another source. What fails raises, with a
// text that tells the user why. When the token asks to stop, it doesn't matter any more how the call ends.
class TDicomSource
{
public:
    virtual ~TDicomSource() = default;

    // How many top rows a search may bring; of more, the user is told that there are more.
    virtual int GetRowLimit() const { return 500; }
    // The title of the node that sends what is retrieved; empty where images lie already.
    virtual QString GetNode() const { return {}; }
    // How the node is reached: a retrieve that a killed program has left is asked for again.
    virtual std::optional<DicomNode> GetAddress() const { return {}; }

    virtual FindResult Find(
        const FindRequest& request, const std::function<void(FoundRow)>& add, std::stop_token stop) = 0;
    // Retrieves a row. It may call notify as often as there is news.
    virtual void Move(const MoveRequest& request, const std::function<void(const MoveCounts&)>& notify,
        std::stop_token stop) = 0;

    // Main thread, before rows are deleted or handed over. Of a patient without an ID only his present
    // studies are meant then.
    virtual void Settle(std::vector<MoveRequest>& /*rows*/) const { }
    // Main thread, once for each selected row. With the first come all of them, and the user is asked about
    // them. The others have none.
    virtual DeleteResult Delete(
        const MoveRequest& /*request*/, const std::vector<MoveRequest>& /*rowsToAskFor*/)
    {
        return DeleteResult::Refused;
    }
};
