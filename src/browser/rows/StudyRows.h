// The rows of a study browser as a model for views: searches for them, retrieves and deletes them.
#pragma once

#include "browser/rows/QuerySet.h"
#include "browser/sources/SourceThreads.h"
#include "browser/sources/ViewerWish.h"

#include <QAbstractItemModel>
#include <QTimer>

class TDBPatient;
class TDBStudy;

// One column stands for all: the rows of each level have columns of their own (GetLayout). Answers of a
// source come in batches. All functions return at once, and belong to the main thread.
class TStudyRows : public QAbstractItemModel
{
    Q_OBJECT
public:
    explicit TStudyRows(QObject* parent = nullptr);
    ~TStudyRows() override;

    // Clears the list. Null is allowed: then nothing is ever found.
    void SetSource(std::shared_ptr<TDicomSource> source);
    // Another kind of view clears the list, other sort orders sort it.
    void SetLayout(const BrowserLayout& layout);
    const BrowserLayout& GetLayout() const { return m_layout; }

    // Ends what was searched before. Conditions are values that must match; their columns need not be shown.
    void Query(const TQueryItems& conditions);
    // Searches once more by the same conditions.
    void Repeat() { Query(TQueryItems(m_conditions)); }
    // Searches, too, but the listed rows stay, and are brought up to date when the answers are there, with
    // all that was searched below them. Not to be called while a search runs.
    void Refresh(const TQueryItems& conditions);
    void Refresh() { Refresh(TQueryItems(m_conditions)); }
    void Clear();
    // Searches what lies below a row, unless that is known or being searched. A search that failed or broke
    // off begins anew.
    void FindChildren(const QModelIndex& row);

    // A row, or a single series below it.
    struct Choice
    {
        TQuerySet* row;
        const SeriesPicture* series = nullptr;
    };
    // The IDs and UIDs of the choice, as far as the row and those above it tell.
    static TImageKeys KeysOf(const Choice& choice);
    // Makes the wish to see what is retrieved to the viewer.
    using MakeWish = std::function<std::shared_ptr<IViewerWish>()>;
    void SetViewerWish(MakeWish make) { m_makeWish = std::move(make); }
    // Rows that are being retrieved are left out. False when as many retrieves run as may.
    bool Move(const std::vector<Choice>& rows, MoveTarget target = MoveTarget::Viewer,
        const TImageCallback& onImage = {});
    void Delete(const std::vector<Choice>& rows);
    // Ends all searches, and the retrieves that end with the list; false when there were none.
    bool Cancel();

    // A study that was just entered, or its patient, behind the others. It stays until the next search, also
    // when that search wouldn't find it.
    QModelIndex AddPatientStudy(const TDBPatient& patient, const TDBStudy& study);
    // Hands each study to the function, which changes it where it is stored and answers below 0 when it
    // can't.
    void SetStudyState(
        const std::vector<Choice>& rows, int state, const std::function<int(const TImageKeys&)>& store);

    // The state of the search for the top rows.
    FindState GetFindState() const { return m_root->findState; }
    const QString& GetProblem() const { return m_root->problem; }
    int GetTopRowCount() const { return static_cast<int>(m_root->children.size()); }
    bool HasMoreRows() const { return m_hasMoreRows; } // than the source may bring
    bool IsSearching() const { return !m_searches.empty(); }
    bool IsAwaited() const; // whether a search runs that the user has asked for
    bool IsRetrieving() const { return !m_retrieves.empty(); } // for this list, whatever it shows now

    TQuerySet* GetRow(const QModelIndex& index) const; // the root for an invalid one
    QModelIndex IndexOf(const TQuerySet& row) const;

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& index) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 1; }
    bool hasChildren(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;

Q_SIGNALS:
    void QueryStarted();
    void QueryEnded(); // also when it failed or was cancelled
    void Refreshed();
    void FindEnded(const QModelIndex& row);
    void StateChanged(); // the number of top rows, searches that begin or end
    void MoveStarted();
    // Complete: all images have come, and their rows are still listed.
    void MoveEnded(bool isComplete, MoveTarget target);
    void Deleted();
    void Failed(const QString& problem); // what the user should read

private:
    struct Answers;
    struct Search;
    struct Retrieve
    {
        RetrievePtr run;
        std::vector<TQuerySet*> rows; // null for those that have left the list
    };

    TQueryItems ColumnsOf(const FindRequest& request) const;
    FindRequest MakeTopRequest() const;
    FindRequest MakeChildRequest(const TQuerySet& row) const;
    void Find(TQuerySet& row, FindRequest request, bool isRefresh = false);
    static QString RunFind(
        TDicomSource& source, const FindRequest& request, Answers& answers, const std::stop_token& stop);
    void TakeAnswers(Search& search);
    void EndFind(const std::shared_ptr<Search>& search, const QString& problem);
    void EndRefresh(Search& search, const QString& problem);
    void Merge(TQuerySet& parent, std::vector<std::unique_ptr<TQuerySet>> rows);
    void RefreshChildren(TQuerySet& row);
    void Insert(TQuerySet& parent, std::vector<std::unique_ptr<TQuerySet>> rows);
    void Remove(TQuerySet& parent, int first, int count);
    void RemoveWithEmptyParents(TQuerySet& row);
    void ForgetPictures(TQuerySet& top, const QString& seriesUID);
    void RemoveSeries(TQuerySet& top, const QString& uid);
    void SortLevel(THeaderIndex header);
    void Forget(const TQuerySet& below);

    bool IsInUse(const TQuerySet& row) const;
    MoveRequest MakeRequest(const Choice& choice) const;
    void UpdateMoved(const Retrieve& retrieve);
    void EndMove(const RetrievePtr& run);
    void DeliverNews();
    void RowChanged(const TQuerySet& row);

    std::shared_ptr<TDicomSource> m_source;
    MakeWish m_makeWish;
    BrowserLayout m_layout;
    TQueryItems m_conditions;
    std::unique_ptr<TQuerySet> m_root = std::make_unique<TQuerySet>();
    bool m_hasMoreRows = false;

    std::vector<std::shared_ptr<Search>> m_searches;
    std::vector<Retrieve> m_retrieves;
    QTimer m_news; // at each tick the rows come that the threads have found so far
    TSourceThreads m_threads;
};
