/*
 * Keeps the tree of rows behind the study browser, fills it from searches and shows in it how
 * retrieves get on. A search runs in a thread that only drops what it finds into a shared Answers;
 * the main thread fetches that on a timer and once more at the end, makes rows of it and inserts
 * them in order. A refresh collects its rows instead and merges them when it is complete.
 * Searches, retrieves and model indexes point to rows that their parents own, so rows may go only
 * after Forget and between the model's begin and end calls.
 */
#include "browser/rows/StudyRows.h"

#include "browser/BrowserTexts.h"
#include "browser/sources/RowTranslator.h"
#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "platform/MainThread.h"

#include <QPointer>

#include <map>
#include <mutex>

namespace {

// Found rows and retrieve counts gather for this long, so that the views are told of batches and
// not of every single row.
constexpr std::chrono::milliseconds kNewsInterval(60);

// A row counts as below itself, and a null row is below nothing. Forget relies on both.
bool IsBelow(const TQuerySet* row, const TQuerySet& ancestor)
{
    while (row && row != &ancestor)
        row = row->parent;
    return row;
}

// The values that tell a row from its neighbours.
QStringList NameOf(const TQuerySet& row)
{
    QStringList name;
    for (const DicomTag tag : {tag::PatientName, tag::PatientID, tag::StudyInstanceUID,
             tag::SeriesInstanceUID, tag::SOPInstanceUID})
        name << ValueOf(row.items, tag);
    // Only a row without any ID or UID is named by its birth date too. Any other keeps its name
    // when the birth date is corrected, so that Merge still recognises it.
    const bool isPatientWithoutID = std::ranges::all_of(name.sliced(1), &QString::isEmpty);
    return isPatientWithoutID ? name << ValueOf(row.items, tag::PatientBirthDate) : name;
}

// Looks depth first and answers the first match, or null. The row it starts from isn't compared
// itself.
TQuerySet* FindSeriesRow(const TQuerySet& above, const QString& uid)
{
    for (const auto& child : above.children) {
        if (ValueOf(child->items, tag::SeriesInstanceUID) == uid)
            return child.get();
        if (TQuerySet* found = FindSeriesRow(*child, uid))
            return found;
    }
    return nullptr;
}

}

// What a search has found and the main thread hasn't taken yet.
struct TStudyRows::Answers
{
    // Guards the two fields below, which the search thread fills while the main thread empties
    // them.
    std::mutex mutex;
    std::vector<FoundRow> rows;
    bool isCut = false;
};

// A search lives as long as m_searches holds it. The thread has only a weak pointer, so once the
// search is dropped from that list, its late end is ignored.
struct TStudyRows::Search
{
    // Stays valid because Forget drops the search before the row is destroyed.
    TQuerySet& row; // whose children are searched
    // Gives the order in which the values of each found row arrive.
    TQueryItems columns;
    RowOrder order;
    bool areLeaves;
    bool isRefresh; // the listed rows stay until all new ones have come
    std::vector<std::unique_ptr<TQuerySet>> rows = {};
    std::shared_ptr<Answers> answers = std::make_shared<Answers>();
    // Has no stop state until the thread has started, so a stop requested earlier does nothing.
    std::stop_source stop = std::stop_source(std::nostopstate);
};

TStudyRows::TStudyRows(QObject* parent)
    : QAbstractItemModel(parent)
{
    m_news.setInterval(kNewsInterval);
    connect(&m_news, &QTimer::timeout, this, &TStudyRows::DeliverNews);
    connect(&TRetrieves::Instance(), &TRetrieves::Ended, this, &TStudyRows::EndMove);
}

TStudyRows::~TStudyRows()
{
    // Comes first, so that a retrieve that ends while it is being stopped can't call EndMove on a
    // list that is going away. Lasting retrieves run on without the list.
    disconnect(&TRetrieves::Instance(), nullptr, this, nullptr);
    for (const Retrieve& retrieve : m_retrieves)
        if (!retrieve.run->IsLasting())
            TRetrieves::Instance().Stop(retrieve.run);
}

void TStudyRows::SetSource(std::shared_ptr<TDicomSource> source)
{
    // Ends the searches in the old source. A thread that is still at work keeps that source alive
    // through its own pointer.
    Clear();
    m_source = std::move(source);
}

void TStudyRows::SetLayout(const BrowserLayout& layout)
{
    const BrowserLayout old = std::exchange(m_layout, layout);
    // Another kind of view has other levels, so the rows no longer fit and the user has to search
    // again.
    if (old.viewKind != layout.viewKind) {
        Clear();
        return;
    }
    // Compares only what decides the order, the sorted columns and their sequence. Showing or
    // hiding a column therefore doesn't sort anything anew.
    const auto order = [](const TTagItems& columns) {
        std::vector<std::tuple<DicomTag, VR, TSortOrder>> sorted;
        for (const TTagItem& column : columns)
            if (column.sortOrder != soNone)
                sorted.emplace_back(column.tag, column.vr, column.sortOrder);
        return sorted;
    };
    for (std::size_t i = 0; i < layout.headers.size(); ++i)
        if (order(old.headers[i]) != order(layout.headers[i]))
            SortLevel(static_cast<THeaderIndex>(i));
}

void TStudyRows::Query(const TQueryItems& conditions)
{
    Clear();
    m_conditions = conditions;
    if (!m_source)
        return;
    // Has to precede Find, which already emits QueryEnded when no thread can be started.
    Q_EMIT QueryStarted();
    Find(*m_root, MakeTopRequest());
}

void TStudyRows::Refresh(const TQueryItems& conditions)
{
    // Before the first query there is no list to bring up to date.
    if (!m_source || IsSearching() || m_root->findState == FindState::None)
        return;
    m_conditions = conditions;
    Find(*m_root, MakeTopRequest(), true);
}

FindRequest TStudyRows::MakeTopRequest() const
{
    FindRequest request;
    request.viewKind = m_layout.viewKind;
    request.columns = ColumnsOf(request);
    // The value of a column is what to search for. A condition on a listed column goes into that
    // column; any other is added as a column, and the found rows then carry its value too.
    for (const TQueryItem& condition : m_conditions) {
        const auto column = std::ranges::find(request.columns, condition.tag, &TQueryItem::tag);
        if (column == request.columns.end())
            request.columns.push_back(condition);
        else
            column->value = condition.value;
    }
    return request;
}

void TStudyRows::Clear()
{
    beginResetModel();
    // Searches and retrieves must let go of the rows before the old root is destroyed with all of
    // them.
    Forget(*m_root);
    m_root = std::make_unique<TQuerySet>();
    m_hasMoreRows = false;
    endResetModel();
    Q_EMIT StateChanged();
}

void TStudyRows::FindChildren(const QModelIndex& index)
{
    TQuerySet& row = *GetRow(index);
    // Only a row that was never searched or whose search failed gets past this.
    if (!m_source || !row.parent || row.isLeaf || row.findState == FindState::Running
        || row.findState == FindState::Done)
        return;
    // A failed search may have left some rows, which would be listed twice after the next one.
    Remove(row, 0, static_cast<int>(row.children.size()));
    Find(row, MakeChildRequest(row));
}

FindRequest TStudyRows::MakeChildRequest(const TQuerySet& row) const
{
    FindRequest request;
    request.viewKind = m_layout.viewKind;
    // Levels count from 0 at the top rows, while RowDepth gives a top row 1. The depth of a row is
    // thus the level of its children.
    request.depth = RowDepth(row);
    request.conditions = m_conditions;
    // Goes upwards and inserts in front, so a series row yields patient, study and series in this
    // order where each has a level. The root is left out, as it has no values.
    for (const TQuerySet* above = &row; above->parent; above = above->parent)
        request.rows.insert(request.rows.begin(), above->items);
    request.columns = ColumnsOf(request);
    return request;
}

TQueryItems TStudyRows::ColumnsOf(const FindRequest& request) const
{
    TQueryItems columns;
    const THeaderIndex header = *HeaderOfDepth(m_layout.viewKind, request.depth);
    for (const TTagItem& column : m_layout.headers[header])
        if (IsAskedFor(column))
            columns.push_back({column.tag, column.vr, {}});
    // It tells patients of one name without an ID apart, whether the user wants to see it or not.
    if (header == PatientHeader && !FindItem(columns, tag::PatientBirthDate))
        columns.push_back({tag::PatientBirthDate, VR::DA, {}});
    return columns;
}

void TStudyRows::Find(TQuerySet& row, FindRequest request, bool isRefresh)
{
    // The rows to be found are leaves when the view has no level below theirs.
    const auto search = std::make_shared<Search>(Search{row, request.columns,
        RowOrder(m_layout.headers[*HeaderOfDepth(m_layout.viewKind, request.depth)]),
        !HeaderOfDepth(m_layout.viewKind, request.depth + 1), isRefresh});
    // A refresh leaves the state alone, so the row doesn't look as if it were being searched for
    // the first time.
    if (!isRefresh) {
        row.findState = FindState::Running;
        row.problem.clear();
    }
    m_searches.push_back(search);
    m_news.start();

    // Only the main thread ever locks the weak pointer. As long as that succeeds, this list still exists.
    const std::weak_ptr<Search> weak = search;
    const auto find = [this, weak, source = m_source, answers = search->answers,
                          request = std::move(request)](std::stop_token stop) {
        const QString problem = RunFind(*source, request, *answers, stop);
        // Rows and searches belong to the main thread, so the end of the search is handed over to
        // it instead of being dealt with here.
        RunInMainThread([this, weak, problem] {
            if (const auto ended = weak.lock())
                EndFind(ended, problem);
        });
    };
    RowChanged(row);
    Q_EMIT StateChanged();
    try {
        search->stop = m_threads.Start(QStringLiteral("find"), find);
    } catch (const std::system_error& error) { // there are too many threads
        // Takes the usual way to an end, so the row doesn't stay in the running state and
        // listeners hear of the failure.
        EndFind(search, QString::fromUtf8(error.what()));
    }
}

// Searches, in a thread of its own. Answers what went wrong.
QString TStudyRows::RunFind(
    TDicomSource& source, const FindRequest& request, Answers& answers, const std::stop_token& stop)
{
    // The search has to end for two reasons, a stop from outside or a reached limit. The given
    // token can only be watched, so both are brought together in a source of its own.
    std::stop_source enough;
    const std::stop_callback passOn(stop, [&] { enough.request_stop(); });
    const int limit = request.depth == 0 ? source.GetRowLimit() : std::numeric_limits<int>::max();
    int count = 0;
    const auto add = [&](FoundRow found) {
        const std::lock_guard lock(answers.mutex);
        // With a limit of 100, the 101st row is not kept but marks the list as cut and stops the
        // source. Exactly 100 rows are a complete list.
        if (++count > limit) {
            answers.isCut = true;
            enough.request_stop();
        } else {
            answers.rows.push_back(std::move(found));
        }
    };
    try {
        const FindResult result = source.Find(request, add, enough.get_token());
        const std::lock_guard lock(answers.mutex);
        // Adds to the mark and doesn't replace it, since the limit may have set it already.
        answers.isCut |= result == FindResult::MoreExist;
    } catch (const std::exception& error) {
        // Once a stop was requested, an exception is taken as its consequence. A search that
        // reached the limit thus ends without a problem and keeps its rows.
        if (enough.stop_requested())
            return {};
        const QString problem = QString::fromUtf8(error.what());
        // An empty text means success to EndFind, so an exception without a message needs some
        // text.
        return problem.isEmpty() ? Text(text::TheSearchFailed) : problem;
    }
    return {};
}

void TStudyRows::TakeAnswers(Search& search)
{
    std::vector<FoundRow> found;
    {
        const std::lock_guard lock(search.answers->mutex);
        // Swapping keeps the lock short. The thread can go on adding while the rows are built
        // below.
        found.swap(search.answers->rows);
        // For a refresh the mark waits until EndRefresh, because until then the old rows are
        // listed.
        if (!search.isRefresh)
            m_hasMoreRows |= search.answers->isCut;
    }
    if (found.empty())
        return;
    std::vector<std::unique_ptr<TQuerySet>>& rows = search.rows;
    for (FoundRow& answer : found) {
        auto row = std::make_unique<TQuerySet>();
        // Missing values become empty and surplus ones are dropped, so the loop below can go by
        // the columns.
        answer.values.resize(search.columns.size());
        row->items = search.columns;
        for (std::size_t i = 0; i < row->items.size(); ++i)
            row->items[i].value = std::move(answer.values[i]);
        row->sortKeys = search.order.MakeKeys(row->items);
        row->thumbnails = std::move(answer.thumbnails);
        row->isLeaf = search.areLeaves;
        rows.push_back(std::move(row));
    }
    // The exchange leaves an empty list for the next batch. The rows of a refresh stay in the
    // search until EndRefresh.
    if (!search.isRefresh)
        Insert(search.row, std::exchange(rows, {}));
}

void TStudyRows::EndFind(const std::shared_ptr<Search>& search, const QString& problem)
{
    // Callers must pass a pointer of their own and not the element of m_searches, which is erased
    // here while the search is still needed below.
    std::erase(m_searches, search);
    // Fetches what came after the last tick, since the timer no longer knows this search.
    TakeAnswers(*search);
    if (search->isRefresh)
        return EndRefresh(*search, problem);
    TQuerySet& row = search->row;
    row.findState = problem.isEmpty() ? FindState::Done : FindState::Failed;
    row.problem = problem;
    // A row with nothing below can't be unfolded any more. After a failure it still can, so that
    // FindChildren may try again.
    row.isLeaf = row.parent && row.children.empty() && problem.isEmpty();
    if (!problem.isEmpty() && problem != Text(text::TheSearchWasCancelled))
        LogWarning(QStringLiteral("TStudyRows.Find"), row.problem);
    RowChanged(row);
    Q_EMIT StateChanged();
    if (row.parent)
        Q_EMIT FindEnded(IndexOf(row));
    else
        Q_EMIT QueryEnded();
}

// Refreshes run beside the list without anyone waiting for them, so they don't count.
bool TStudyRows::IsAwaited() const
{
    return std::ranges::any_of(m_searches, [](const auto& search) { return !search->isRefresh; });
}

// Rows that couldn't be brought up to date stay as they were.
void TStudyRows::EndRefresh(Search& search, const QString& problem)
{
    TQuerySet& row = search.row;
    if (problem.isEmpty()) {
        row.findState = FindState::Done;
        if (!row.parent)
            m_hasMoreRows = search.answers->isCut;
        // Merge removes rows that aren't among the new ones, so a search that broke off, with only
        // part of them, must not get here.
        Merge(row, std::move(search.rows));
        row.isLeaf = row.parent && row.children.empty();
    } else if (problem != Text(text::TheSearchWasCancelled)) {
        row.findState = FindState::Failed;
        row.problem = problem;
    }
    Q_EMIT StateChanged();
    if (!row.parent)
        Q_EMIT Refreshed();
}

// Rows that were there before keep their place in the selection, and what lies below them.
void TStudyRows::Merge(TQuerySet& parent, std::vector<std::unique_ptr<TQuerySet>> rows)
{
    // Rows may share a name, hence the multimap. Each listed row uses up one of the found ones,
    // and what is left at the end is new.
    std::multimap<QStringList, std::unique_ptr<TQuerySet>> found;
    for (auto& row : rows)
        found.emplace(NameOf(*row), std::move(row));
    bool isOrderKept = true;
    // Runs backwards, so that removing a row doesn't shift those still to be visited.
    for (int i = static_cast<int>(parent.children.size()) - 1; i >= 0; --i) {
        TQuerySet& row = *parent.children[i];
        const auto now = found.find(NameOf(row));
        if (now == found.end()) {
            // The source may not know an entered row yet, so its absence is no reason to remove
            // it.
            if (!row.isEntered)
                Remove(parent, i, 1);
            continue;
        }
        // An entered row was put at the end regardless of the order, so it has to be sorted in
        // once it is found. Other rows need it only when a value has changed.
        isOrderKept &= !row.isEntered && row.items == now->second->items;
        row.items = std::move(now->second->items);
        row.thumbnails = std::move(now->second->thumbnails);
        row.isEntered = false;
        found.erase(now);
        RowChanged(row);
        RefreshChildren(row);
    }
    // Insert looks for places by binary search, so the rows that stayed have to be in order before
    // new ones go in.
    if (!isOrderKept)
        SortLevel(*HeaderOfDepth(m_layout.viewKind, RowDepth(parent)));
    const RowOrder order(m_layout.headers[*HeaderOfDepth(m_layout.viewKind, RowDepth(parent))]);
    std::vector<std::unique_ptr<TQuerySet>> added;
    for (auto& [name, row] : found) {
        row->sortKeys = order.MakeKeys(row->items); // the user may have sorted since they were found
        added.push_back(std::move(row));
    }
    Insert(parent, std::move(added));
}

// Searches the rows below once more. A row that had none is searched when the user unfolds it.
void TStudyRows::RefreshChildren(TQuerySet& row)
{
    if (!HeaderOfDepth(m_layout.viewKind, RowDepth(row)) || row.findState != FindState::Done)
        return;
    if (!row.children.empty())
        return Find(row, MakeChildRequest(row), true);
    // Back to the state before any search. The row can be unfolded again, and FindChildren then
    // accepts it.
    row.findState = FindState::None;
    row.isLeaf = false;
}

void TStudyRows::Insert(TQuerySet& parent, std::vector<std::unique_ptr<TQuerySet>> rows)
{
    const RowOrder order(m_layout.headers[*HeaderOfDepth(m_layout.viewKind, RowDepth(parent))]);
    const auto isBefore = [&](const auto& a, const auto& b) { return order.IsBefore(*a, *b); };
    std::ranges::stable_sort(rows, isBefore);

    // New rows that belong between the same two rows are inserted in one step.
    auto& children = parent.children;
    for (auto first = rows.begin(); first != rows.end();) {
        // Finds the first listed row that comes after the new one, so equal rows that were there
        // before stay in front.
        const auto place = std::ranges::upper_bound(children, *first, isBefore);
        // With 10 and 20 listed and 12, 15 and 25 new, the place for 12 is 20. The run ends at 25,
        // so 12 and 15 go in as rows 1 to 2, and 25 follows in the next round. A run has at least
        // one row, which keeps the loop moving.
        const auto last = place == children.end()
            ? rows.end()
            : std::find_if(first, rows.end(), [&](const auto& row) { return !isBefore(row, *place); });
        const int index = static_cast<int>(place - children.begin());
        beginInsertRows(IndexOf(parent), index, index + static_cast<int>(last - first) - 1);
        children.insert(place, std::make_move_iterator(first), std::make_move_iterator(last));
        // The rows behind the new ones have moved too. Model indexes are made from these numbers,
        // so they must be right before endInsertRows.
        for (std::size_t i = index; i < children.size(); ++i) {
            children[i]->index = static_cast<int>(i);
            children[i]->parent = &parent;
        }
        endInsertRows();
        first = last;
    }
}

void TStudyRows::SortLevel(THeaderIndex header)
{
    const int depth = DepthOfHeader(m_layout.viewKind, header);
    // Skips a header that has no level of its own in this view.
    if (HeaderOfDepth(m_layout.viewKind, depth) != header)
        return;
    const RowOrder order(m_layout.headers[header]);
    Q_EMIT layoutAboutToBeChanged();
    // Persistent indexes hold a row number and a pointer. Sorting moves only the owning pointers
    // and not the rows, so the pointers still lead to the right rows afterwards, and IndexOf reads
    // their new numbers.
    const QModelIndexList before = persistentIndexList();
    const std::function<void(TQuerySet&, int)> sortBelow = [&](TQuerySet& parent, int level) {
        if (level < depth) {
            for (const auto& child : parent.children)
                sortBelow(*child, level + 1);
            return;
        }
        // The stored keys belong to the columns sorted before and must be replaced before any
        // comparison.
        for (const auto& child : parent.children)
            child->sortKeys = order.MakeKeys(child->items);
        std::ranges::stable_sort(
            parent.children, [&](const auto& a, const auto& b) { return order.IsBefore(*a, *b); });
        for (std::size_t i = 0; i < parent.children.size(); ++i)
            parent.children[i]->index = static_cast<int>(i);
    };
    sortBelow(*m_root, 0);
    // Searches still running for this level have to make keys for the new columns, or Insert would
    // compare keys that don't belong together.
    for (const auto& search : m_searches)
        if (RowDepth(search->row) == depth)
            search->order = order;
    QModelIndexList after;
    for (const QModelIndex& index : before)
        after << IndexOf(*GetRow(index));
    changePersistentIndexList(before, after);
    Q_EMIT layoutChanged();
}

// Called before the rows below this one go: searches there end, and retrieves go on without their rows.
void TStudyRows::Forget(const TQuerySet& below)
{
    std::erase_if(m_searches, [&](const std::shared_ptr<Search>& search) {
        if (!IsBelow(&search->row, below))
            return false;
        search->stop.request_stop();
        return true;
    });
    // The places are emptied, not erased, because UpdateMoved matches rows to the parts of the
    // retrieve by position.
    for (Retrieve& retrieve : m_retrieves)
        for (TQuerySet*& row : retrieve.rows)
            if (IsBelow(row, below))
                row = nullptr;
}

void TStudyRows::Remove(TQuerySet& parent, int first, int count)
{
    if (count == 0)
        return;
    auto& children = parent.children;
    beginRemoveRows(IndexOf(parent), first, first + count - 1);
    // Must happen while the rows still exist, since Forget follows their parents upwards.
    for (int i = first; i < first + count; ++i)
        Forget(*children[i]);
    children.erase(children.begin() + first, children.begin() + first + count);
    for (std::size_t i = first; i < children.size(); ++i)
        children[i]->index = static_cast<int>(i);
    endRemoveRows();
}

void TStudyRows::RemoveWithEmptyParents(TQuerySet& row)
{
    // Taken first, because the row is destroyed by Remove. Callers mustn't use the row afterwards
    // either.
    TQuerySet& parent = *row.parent;
    Remove(parent, row.index, 1);
    // Climbs until a parent has other rows or is the root. With the only series of an only study,
    // the study and its patient go as well.
    if (parent.parent && parent.children.empty())
        RemoveWithEmptyParents(parent);
}

void TStudyRows::ForgetPictures(TQuerySet& top, const QString& seriesUID)
{
    if (!top.thumbnails)
        return;
    // The list is shared and constant, so others may be reading it. The row gets a changed copy.
    auto left = std::make_shared<TJPEGList>(*top.thumbnails);
    std::erase_if(*left, [&](const SeriesPicture& picture) { return picture.seriesUID == seriesUID; });
    top.thumbnails = std::move(left);
}

// Removes all series with this UID, since the strip doesn't tell studies of one patient apart. With the last
// series the top row goes.
void TStudyRows::RemoveSeries(TQuerySet& top, const QString& uid)
{
    // Tells whether the top row went with its last series, after which the reference must not be
    // used.
    const QPersistentModelIndex index = IndexOf(top);
    while (index.isValid()) {
        TQuerySet* series = FindSeriesRow(top, uid);
        if (!series)
            break;
        RemoveWithEmptyParents(*series);
    }
    // A top row that was never unfolded has no series rows to lose, so it goes when no pictures
    // are left.
    if (index.isValid() && top.children.empty() && top.thumbnails->empty())
        RemoveWithEmptyParents(top);
}

MoveRequest TStudyRows::MakeRequest(const Choice& choice) const
{
    MoveRequest request;
    request.viewKind = m_layout.viewKind;
    request.depth = RowDepth(*choice.row) - 1;
    request.keys = RowKeys(*choice.row, m_layout);
    // A picture in the strip stands for one series while the choice still names a row above it.
    // The request then goes down to the series level.
    if (choice.series) {
        request.depth = DepthOfHeader(m_layout.viewKind, SeriesHeader);
        request.keys.push_back({tag::SeriesInstanceUID, VR::UI, choice.series->seriesUID});
        if (!choice.series->record.isEmpty())
            request.keys.push_back({kSeriesRecord, ColumnVR(kSeriesRecord), choice.series->record});
    }
    return request;
}

bool TStudyRows::Move(const std::vector<Choice>& rows, MoveTarget target, const TImageCallback& onImage)
{
    Retrieve retrieve;
    std::vector<MoveRequest> requests;
    // Rows and requests are filled in step, as UpdateMoved pairs them by position. Several series
    // of one row all get in, because its state changes only after the start.
    for (const Choice& choice : rows)
        if (choice.row->moveState != msPending) {
            retrieve.rows.push_back(choice.row);
            requests.push_back(MakeRequest(choice));
            requests.back().target = target;
            requests.back().onImage = onImage;
        }
    // Nothing to do isn't a failure; false is kept for a retrieve that couldn't be started.
    if (requests.empty() || !m_source)
        return true;
    if (target == MoveTarget::Callback)
        m_source->Settle(requests);
    if (const auto wish = target == MoveTarget::Viewer && m_makeWish ? m_makeWish() : nullptr)
        for (MoveRequest& request : requests)
            request.wish = wish;
    retrieve.run =
        TRetrieves::Instance().Start(m_source, requests, qobject_cast<QWidget*>(QObject::parent()));
    if (!retrieve.run)
        return false;
    m_retrieves.push_back(retrieve);
    m_news.start();
    // Shows the new state at once and not only at the next tick.
    UpdateMoved(retrieve);
    Q_EMIT MoveStarted();
    return true;
}

void TStudyRows::UpdateMoved(const Retrieve& retrieve)
{
    // Several series of one row count together: the row is being retrieved while one of them is, and has
    // failed when one has.
    std::map<TQuerySet*, TRetrieve::Row> news;
    const std::vector<TRetrieve::Row> parts = retrieve.run->GetRows();
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const TRetrieve::Row& part = parts[i];
        const auto [entry, isFirst] = news.try_emplace(retrieve.rows[i], part);
        if (isFirst)
            continue;
        TRetrieve::Row& whole = entry->second;
        // The first state in this list that either part has wins: finished and failed make failed,
        // while pending and failed make pending.
        constexpr TMoveState kWeightiest[] = {msPending, msFailure, msCancelled, msFinished};
        whole.state = *std::ranges::find_if(
            kWeightiest, [&](TMoveState state) { return state == whole.state || state == part.state; });
        whole.counts = whole.counts + part.counts;
        whole.problem = whole.problem.isEmpty() ? part.problem : whole.problem;
    }
    // Forgotten rows have all gathered under the null key.
    news.erase(nullptr);
    // This runs at every tick, so views hear only of rows whose state or counts have changed.
    for (const auto& [row, now] : news)
        if (row->moveState != now.state || row->counts != now.counts) {
            row->moveState = now.state;
            row->counts = now.counts;
            row->problem = now.problem;
            RowChanged(*row);
        }
}

void TStudyRows::EndMove(const RetrievePtr& run)
{
    const auto found = std::ranges::find(m_retrieves, run, &Retrieve::run);
    if (found == m_retrieves.end())
        return; // the retrieve belongs to another list
    // A copy, since erasing destroys the element while its rows are still needed.
    const Retrieve retrieve = *found;
    m_retrieves.erase(found);
    UpdateMoved(retrieve);
    const bool isListed = std::ranges::any_of(retrieve.rows, [](const TQuerySet* row) { return row; });
    const bool isComplete = std::ranges::all_of(run->GetRows(), [](const TRetrieve::Row& row) {
        return row.state == msFinished && row.counts.failed == 0 && row.problem.isEmpty();
    });
    if (run->HasSourceChanged() && isListed) // else the list shows something else already
        Repeat();
    Q_EMIT MoveEnded(isComplete && isListed && run->IsAsWished(), run->GetTarget());
    if (const QString problem = run->GetProblem(); !problem.isEmpty())
        Q_EMIT Failed(problem);
}

bool TStudyRows::Cancel()
{
    // Asked before the searches end. Breaking off nothing but a refresh isn't reported as a
    // cancellation.
    bool isCancelled = IsAwaited();
    // Copies, because ending a search takes it out of the list during the loop.
    const auto searches = m_searches;
    const auto retrieves = m_retrieves;
    // A listener that hears of the end of a search may clear the list, which then forgets the other searches.
    for (const auto& search : searches)
        if (std::ranges::find(m_searches, search) != m_searches.end()) {
            search->stop.request_stop();
            // Ends the search right away without waiting for its thread, whose own end then comes
            // too late to count.
            EndFind(search, Text(text::TheSearchWasCancelled));
        }
    for (const Retrieve& retrieve : retrieves)
        if (!retrieve.run->IsLasting()) {
            TRetrieves::Instance().Stop(retrieve.run);
            isCancelled = true;
        }
    return isCancelled;
}

void TStudyRows::DeliverNews()
{
    for (const auto& search : std::vector(m_searches))
        TakeAnswers(*search);
    for (const Retrieve& retrieve : m_retrieves)
        UpdateMoved(retrieve);
    // Find and Move start the timer again.
    if (m_searches.empty() && m_retrieves.empty())
        m_news.stop();
    Q_EMIT StateChanged();
}

// Whether a search runs below the row, or a retrieve for it or for a row above or below it.
bool TStudyRows::IsInUse(const TQuerySet& row) const
{
    // A refresh doesn't count here, since it leaves the state of the row alone.
    return row.findState == FindState::Running
        || std::ranges::any_of(m_retrieves, [&](const Retrieve& retrieve) {
               return std::ranges::any_of(retrieve.rows, [&](const TQuerySet* moved) {
                   return moved && moved->moveState == msPending
                       && (IsBelow(moved, row) || IsBelow(&row, *moved));
               });
           });
}

void TStudyRows::Delete(const std::vector<Choice>& rows)
{
    if (!m_source)
        return;
    // The source may ask the user. Meanwhile the list may change, get another source or be closed.
    struct Deletion
    {
        // Follows the row when the list is sorted and becomes invalid when the row goes.
        QPersistentModelIndex index;
        bool isWholeRow;
    };
    std::vector<Deletion> deletions;
    std::vector<MoveRequest> requests; // one for each
    for (const Choice& choice : rows)
        if (!IsInUse(*choice.row)) {
            deletions.push_back({IndexOf(*choice.row), !choice.series});
            requests.push_back(MakeRequest(choice));
        }

    // Keeps the source alive even if SetSource replaces it during a deletion.
    const auto source = m_source;
    source->Settle(requests);
    const QPointer<TStudyRows> self(this);
    std::vector<MoveRequest> rowsToAskFor = requests;
    bool isDeleted = false;
    // Rows left out because they are in use are reported as not deleted, too.
    bool isRefused = deletions.size() < rows.size();
    for (std::size_t i = 0; i < deletions.size(); ++i) {
        const auto& [index, isWholeRow] = deletions[i];
        const MoveRequest& request = requests[i];
        // An earlier deletion may have taken this row along as an empty parent.
        if (!index.isValid())
            continue;
        // The first call gets all requests to ask about, later calls an empty list.
        const DeleteResult result = source->Delete(request, std::exchange(rowsToAskFor, {}));
        if (!self)
            return;
        // What was deleted before the user cancelled is still announced below.
        if (result == DeleteResult::Cancelled)
            break;
        isDeleted |= result == DeleteResult::Deleted;
        if (!index.isValid())
            continue;
        TQuerySet& row = *GetRow(index);
        if (result == DeleteResult::Refused) {
            isRefused = true;
            row.moveState = msFailure;
            // Old counts could hold failed images, and the cell would then show their number
            // instead of the plain failure.
            row.counts = {};
            RowChanged(row);
            continue;
        }
        // Has to be found while the row is still there, since the removal below may destroy it.
        TQuerySet* top = &row;
        while (top->parent->parent)
            top = top->parent;
        const QString series = ValueOf(request.keys, tag::SeriesInstanceUID);
        if (request.depth == DepthOfHeader(m_layout.viewKind, SeriesHeader) && !series.isEmpty())
            ForgetPictures(*top, series);
        if (isWholeRow)
            RemoveWithEmptyParents(row);
        else
            RemoveSeries(*top, series);
    }
    if (isDeleted) {
        Q_EMIT StateChanged();
        Q_EMIT Deleted();
    }
    if (isRefused)
        Q_EMIT Failed(Text(text::RowsNotDeleted));
}

QModelIndex TStudyRows::AddPatientStudy(const TDBPatient& patient, const TDBStudy& study)
{
    auto row = std::make_unique<TQuerySet>();
    row->items = {
        {tag::PatientName, VR::PN, patient.patientName},
        {tag::PatientID, VR::LO, patient.patientID},
        {tag::PatientBirthDate, VR::DA, DateToDicomDate(patient.birthDate)},
        {tag::PatientBirthTime, VR::TM, patient.birthTime},
        {tag::PatientSex, VR::CS, patient.sex},
        {tag::PatientAddress, VR::LO, patient.address},
    };
    const TQueryItems studyItems = {
        {tag::AccessionNumber, VR::SH, study.accessionNumber},
        {tag::StudyDescription, VR::LO, study.studyDescription},
        {tag::ReferringPhysicianName, VR::PN, study.referringPhysician},
        {tag::StudyDate, VR::DA, DateToDicomDate(study.studyDate)},
        {tag::StudyTime, VR::TM, TimeToDicomTime(study.studyTime)},
        {tag::StudyID, VR::SH, study.studyID},
        {tag::StudyInstanceUID, VR::UI, study.studyInstanceUID},
    };
    // Only in this view do the top rows hold study values. Elsewhere the row shows the patient
    // alone.
    if (m_layout.viewKind == vkPatientStudyView)
        row->items.insert(row->items.end(), studyItems.begin(), studyItems.end());
    // Protects the row from being removed by a refresh until the source knows it. Merge then
    // clears the mark.
    row->isEntered = true;
    // Later insertions compare their rows with this one, so it needs keys although it isn't sorted
    // in itself.
    row->sortKeys = RowOrder(m_layout.headers[*HeaderOfDepth(m_layout.viewKind, 0)]).MakeKeys(row->items);
    row->parent = m_root.get();
    row->index = GetTopRowCount();
    beginInsertRows({}, row->index, row->index);
    m_root->children.push_back(std::move(row));
    endInsertRows();
    Q_EMIT StateChanged();
    return IndexOf(*m_root->children.back());
}

TImageKeys TStudyRows::KeysOf(const Choice& choice)
{
    TQueryItems items;
    for (const TQuerySet* row = choice.row; row->parent; row = row->parent)
        items.insert(items.end(), row->items.begin(), row->items.end());
    TImageKeys keys = ImageKeysOf(items);
    if (choice.series)
        keys.seriesInstanceUID = choice.series->seriesUID;
    return keys;
}

void TStudyRows::SetStudyState(
    const std::vector<Choice>& rows, int state, const std::function<int(const TImageKeys&)>& store)
{
    for (const Choice& choice : rows) {
        TImageKeys keys = KeysOf(choice);
        // The state belongs to the whole study, so nothing below it may narrow the keys.
        keys.seriesInstanceUID.clear();
        keys.sopInstanceUID.clear();
        // A negative answer means that nothing was stored, so the list keeps the old state. Rows
        // being retrieved are passed over before the store is called.
        if (choice.row->moveState == msPending || keys.studyInstanceUID.isEmpty() || store(keys) < 0)
            continue;
        // The column may sit at the level of the chosen row or further up, so the way to the top
        // is searched.
        for (TQuerySet* row = choice.row; row->parent; row = row->parent)
            for (TQueryItem& item : row->items)
                if (item.tag == tag::StudyState) {
                    item.value = QString::number(state);
                    RowChanged(*row);
                }
    }
}

TQuerySet* TStudyRows::GetRow(const QModelIndex& index) const
{
    // An invalid index stands for the root, and IndexOf turns the root back into one.
    return index.isValid() ? static_cast<TQuerySet*>(index.internalPointer()) : m_root.get();
}

QModelIndex TStudyRows::IndexOf(const TQuerySet& row) const
{
    return row.parent ? createIndex(row.index, 0, &row) : QModelIndex();
}

void TStudyRows::RowChanged(const TQuerySet& row)
{
    if (row.parent)
        Q_EMIT dataChanged(IndexOf(row), IndexOf(row));
}

QModelIndex TStudyRows::index(int row, int column, const QModelIndex& parent) const
{
    const auto& children = GetRow(parent)->children;
    return column == 0 && row >= 0 && row < static_cast<int>(children.size()) ? IndexOf(*children[row])
                                                                              : QModelIndex();
}

QModelIndex TStudyRows::parent(const QModelIndex& index) const
{
    return index.isValid() ? IndexOf(*GetRow(index)->parent) : QModelIndex();
}

int TStudyRows::rowCount(const QModelIndex& parent) const
{
    return static_cast<int>(GetRow(parent)->children.size());
}

bool TStudyRows::hasChildren(const QModelIndex& parent) const
{
    const TQuerySet& row = *GetRow(parent);
    // Claims children for a row that hasn't been searched yet, so that the view lets the user
    // unfold it and thereby start the search. Only the root goes by what it really has.
    return row.parent ? !row.isLeaf : !row.children.empty();
}

QVariant TStudyRows::data(const QModelIndex& index, int role) const
{
    if (role != Qt::DisplayRole && role != Qt::AccessibleTextRole)
        return {};
    // The user can type the first column to find a row.
    const TQuerySet& row = *GetRow(index);
    QStringList texts;
    for (const TTagItem& column : m_layout.headers[*HeaderOfDepth(m_layout.viewKind, RowDepth(row) - 1)])
        if (column.visible && (role == Qt::AccessibleTextRole || texts.isEmpty()))
            texts << CellText(row, column);
    // Without this, empty cells would leave stray commas between the texts.
    texts.removeAll(QString());
    return texts.join(QStringLiteral(", "));
}
