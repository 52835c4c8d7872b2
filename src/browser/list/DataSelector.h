// The study browser: a list in which users search, unfold, sort, select, retrieve and delete studies.
#pragma once

#include "browser/rows/StudyRows.h"

#include <QElapsedTimer>
#include <QPointer>
#include <QWidget>

class QLabel;
class QProgressBar;
class QToolButton;
class THeaderCtrl;
class TRowDelegate;
class TRowTree;

// The number of a browser, by which its columns are stored.
enum class BrowserID
{
    None = -1, // its columns aren't stored
    Database = 0,
    Nodes = 1,
    Directory = 2
};

class TDataSelector : public QWidget
{
    Q_OBJECT
public:
    // Begins with the given columns, unless the user has left others.
    TDataSelector(
        const QString& caption, BrowserID id, const BrowserLayout& designed, QWidget* parent = nullptr);
    ~TDataSelector() override;

    void SetCaption(const QString& caption);
    // Clears the list. Each node and each disc is a source of its own.
    void SetSource(std::shared_ptr<TDicomSource> source);
    // When rows have come, the one that was selected last is selected again, else the first. The list takes
    // the keyboard unless the user has gone elsewhere meanwhile.
    void Query(const TQueryItems& conditions = {});
    // Brings what is listed up to date. The keyboard, what the user has chosen and what he has unfolded stay;
    // nobody is selected in place of a row that has gone.
    void Refresh(const TQueryItems& conditions) { m_rows->Refresh(conditions); }
    void Clear();
    // What Escape does in the list. False when neither a search nor a retrieve ran.
    bool Cancel() { return m_rows->Cancel(); }

    // Retrieves the images of the selected rows. A row stands for all below it.
    void MoveSelected(MoveTarget target = MoveTarget::Viewer, const TImageCallback& onImage = {});
    // Where Enter, a double click and the thumbnails retrieve to, when that isn't the viewer.
    void SetUsualTarget(MoveTarget target) { m_usualTarget = target; }
    // Says whether a double click opens a row or unfolds it.
    void SetLoadOnDoubleClick(bool loads);
    void DeleteSelected();
    void Delete(const std::vector<TStudyRows::Choice>& rows);
    void SetStudyState(int state, const std::function<int(const TImageKeys&)>& store);
    std::vector<TStudyRows::Choice> GetSelected() const;
    std::vector<TImageKeys> GetSelectedKeys() const;
    // The focused row, and the top row above it; null without one.
    const TQuerySet* GetFocusedRow() const;
    TQuerySet* GetFocusedTopRow() const;
    int GetRowWidth() const; // with all columns

    // Adds a study that was just entered, and selects it.
    void AddPatientStudy(const TDBPatient& patient, const TDBStudy& study);
    // The patient of the row that was selected last is called so now: the next search selects him again.
    void FollowCorrection(const PatientIdentity& patient);

    // The button that opens the column editor.
    void ShowEditorButton(bool isShown);
    void ShowColumnEditor();

    // For the thumbnail strip, which retrieves and deletes single series.
    TStudyRows& GetRows() { return *m_rows; }
    void MoveRows(const std::vector<TStudyRows::Choice>& rows, MoveTarget target = MoveTarget::Viewer,
        const TImageCallback& onImage = {});
    void DeselectOthers(); // leaves only the focused row selected

    // The user has selected what is selected now, by mouse or keyboard. A search does it without him.
    bool IsPicked() const { return m_isPicked; }

Q_SIGNALS:
    void FocusChanged();                      // another row, or another selection
    void RowClicked();                        // told also when the row was selected already
    void LoadOnDoubleClickChosen(bool loads); // by the user, in the column editor
    void MoveStarted();
    // Complete: all images have come, and their rows are still listed.
    void MoveEnded(bool isComplete, MoveTarget target);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void MakeTitle();
    void MakeList();
    bool HandleKey(int key);

    void ApplyLayout(const BrowserLayout& layout);
    void SetRowLayout(const BrowserLayout& layout);
    void ShowLevelHeader(THeaderIndex header);
    void UpdateSizes();
    void AlignHeader();
    void LayoutChanged();
    void StoreLayout();

    void UpdateState();
    void Blink();
    void ShowNotice(const QString& text);
    void SelectionChanged();
    void RowFolded(const QModelIndex& row);
    void RestoreSelection();
    void Select(const QModelIndex& row);
    QModelIndex GetFocusedTopIndex() const;

    const BrowserID m_id;
    const BrowserLayout m_designed;
    TStudyRows* m_rows;
    TRowDelegate* m_delegate;
    THeaderIndex m_currentHeader = PatientStudyHeader;

    QLabel* m_caption;
    QLabel* m_count;
    QProgressBar* m_activity;
    QToolButton* m_editColumns;
    QLabel* m_notice; // what the user should know of the list
    TRowTree* m_tree;
    THeaderCtrl* m_header;
    QLabel* m_message; // shown in place of rows

    QString m_lastProblem;
    TQueryItems m_remembered; // the key values of the top row that was selected last
    MoveTarget m_usualTarget = MoveTarget::Viewer;
    bool m_selectsAfterQuery = false;
    bool m_isPicked = false;
    QElapsedTimer m_earlyEnter;       // since Enter was pressed before the rows were there
    QPointer<QWidget> m_focusAtQuery; // the widget that had the keyboard when the search began
    QTimer m_store;
    QTimer m_blink;
};
