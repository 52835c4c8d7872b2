/*
 * Shows the rows found by a DICOM search as a tree under a separate column header, and lets the
 * user select, unfold, retrieve and delete them. TStudyRows holds the rows, the layout and the
 * state of searches; its signals drive the tree, the notice and the blinking icons, while keys and
 * clicks go the other way into it. A search runs from Query through QueryStarted, which resets the
 * view, to QueryEnded, where RestoreSelection looks for the row that SelectionChanged has
 * remembered. The layout in m_rows is the one in force: the header and the column editor change a
 * copy, which SetRowLayout hands back and StoreLayout saves. m_currentHeader is the level whose
 * columns the header shows, and it follows the focused row.
 */
#include "browser/list/DataSelector.h"

#include "browser/BrowserTexts.h"
#include "browser/list/ColumnEditor.h"
#include "browser/list/HeaderCtrl.h"
#include "browser/list/RowDelegate.h"
#include "browser/list/RowTree.h"
#include "browser/rows/LayoutStore.h"
#include "browser/sources/RowTranslator.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QProgressBar>
#include <QScrollBar>
#include <QToolButton>

namespace {

constexpr std::chrono::milliseconds kBlinkInterval(150);
constexpr std::chrono::milliseconds kStoreDelay(500); // a drag brings many widths
// Milliseconds. Rows that come later aren't those for which the user has pressed Enter.
constexpr int kEarlyEnterLimit = 500;

QLabel* MakeTextLabel(QWidget* parent)
{
    auto* label = new QLabel(parent);
    label->setTextFormat(Qt::PlainText); // texts come from discs and nodes
    return label;
}

// Whether the new layout has columns whose values weren't asked for when the rows were searched.
bool NeedsOtherValues(const BrowserLayout& before, const BrowserLayout& now)
{
    for (std::size_t i = 0; i < now.headers.size(); ++i)
        for (const TTagItem& column : now.headers[i]) {
            // Columns are matched by tag within the same header, so moving, widening or removing
            // one needs no new search. A column that was there before but wasn't asked for counts
            // like a new one.
            const auto known = std::ranges::find(before.headers[i], column.tag, &TTagItem::tag);
            if (IsAskedFor(column) && (known == before.headers[i].end() || !IsAskedFor(*known)))
                return true;
        }
    return before.viewKind != now.viewKind;
}

// Layouts of older programs don't have all keys, without which nothing would be found again of a row.
BrowserLayout WithKeys(BrowserLayout layout, const THeaders& designed)
{
    for (std::size_t i = 0; i < designed.size(); ++i)
        for (const TTagItem& column : designed[i]) {
            // The stored layout is indexed with the positions of the designed one, so both need
            // the same order of headers.
            TTagItems& columns = layout.headers[i];
            const auto known = std::ranges::find(columns, column.tag, &TTagItem::tag);
            if (column.keyValue && known == columns.end()) {
                columns.push_back(column);
                columns.back().visible = false; // the list looks as the user has left it
                columns.back().sortOrder = soNone;
            } else if (column.keyValue) {
                // The column is there but may have been stored without the mark. Its visibility,
                // order and width stay as the user has left them.
                known->keyValue = true;
            }
        }
    return layout;
}

// A row stands for all below it: when the user takes one out of the selection, those above it go out too.
class TRowSelection : public QItemSelectionModel
{
public:
    using QItemSelectionModel::QItemSelectionModel;
    void select(const QItemSelection& rows, SelectionFlags command) override
    {
        QItemSelectionModel::select(rows, command);
        // Commands such as ClearAndSelect contain neither flag and can't take a single row out of
        // a selected parent, so the work is done by then.
        if (!(command & (Toggle | Deselect)))
            return;
        QItemSelection above;
        // The base class has already carried out the command, so isSelected tells the outcome: a
        // toggle that has selected its rows leaves the parents alone. When a series is toggled off
        // below a selected study and patient, the loop gathers both of them.
        for (const QItemSelectionRange& range : rows)
            if (!std::ranges::all_of(
                    range.indexes(), [&](const QModelIndex& row) { return isSelected(row); }))
                for (QModelIndex parent = range.parent(); parent.isValid(); parent = parent.parent())
                    above.select(parent, parent);
        // The base class is called directly, because the override would begin the walk upwards
        // again.
        QItemSelectionModel::select(above, Deselect);
    }
};

TQueryItems NamesOf(const TQuerySet& top)
{
    // RestoreSelection compares such lists as a whole. Fixed tags in a fixed order, all with the
    // same VR, leave the values as the only difference.
    TQueryItems names;
    for (const DicomTag tag : {tag::PatientName, tag::PatientID, tag::StudyInstanceUID})
        names.push_back({tag, VR::LO, ValueOf(top.items, tag)});
    return names;
}

}

TDataSelector::TDataSelector(
    const QString& caption, BrowserID id, const BrowserLayout& designed, QWidget* parent)
    : QWidget(parent)
    , m_id(id)
    , m_designed(designed)
    , m_rows(new TStudyRows(this))
    , m_delegate(new TRowDelegate(*m_rows, this))
{
    // The order matters: SetCaption writes to the label from MakeTitle, and ApplyLayout further
    // down needs the tree, its header and the selection model from MakeList.
    MakeTitle();
    MakeList();
    SetCaption(caption);

    auto* title = new QHBoxLayout;
    title->setContentsMargins(8, 4, 8, 4);
    title->addWidget(m_caption);
    title->addStretch();
    title->addWidget(m_activity);
    title->addWidget(m_count);
    title->addWidget(m_editColumns);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addLayout(title);
    layout->addWidget(m_header);
    layout->addWidget(m_tree, 1);
    layout->addWidget(m_notice); // stands below the list, so that no row moves under the pointer

    m_store.setSingleShot(true);
    m_store.setInterval(kStoreDelay);
    connect(&m_store, &QTimer::timeout, this, &TDataSelector::StoreLayout);
    m_blink.setInterval(kBlinkInterval);
    connect(&m_blink, &QTimer::timeout, this, &TDataSelector::Blink);

    // Without a number there is no place to load from, so such a browser begins with the designed
    // columns each time.
    const std::optional<BrowserLayout> stored =
        id == BrowserID::None ? std::nullopt : LoadLayout(static_cast<int>(id));
    ApplyLayout(stored ? WithKeys(*stored, designed.headers) : designed);
    UpdateState();
}

TDataSelector::~TDataSelector()
{
    // A running timer means that a change of the columns is not saved yet, and it would be lost
    // with the timer.
    if (m_store.isActive())
        StoreLayout();
    // m_rows is a child and is destroyed by the base class, after the members of this class have
    // gone. A signal sent then would reach slots that use them.
    disconnect(m_rows, nullptr, this, nullptr);
}

void TDataSelector::MakeTitle()
{
    m_caption = MakeTextLabel(this);
    QFont bold = m_caption->font();
    bold.setBold(true);
    m_caption->setFont(bold);
    m_count = MakeTextLabel(this);
    m_activity = new QProgressBar(this);
    // An empty range makes Qt show a bar that moves without telling progress, as the number of
    // rows to come isn't known.
    m_activity->setRange(0, 0);
    m_activity->setTextVisible(false);
    m_activity->setFixedSize(80, 6);
    m_editColumns = new QToolButton(this);
    m_editColumns->setIcon(QIcon::fromTheme(QStringLiteral("configure")));
    m_editColumns->setToolTip(Text(text::EditColumnsHint));
    m_editColumns->setAutoRaise(true);
    m_editColumns->hide();
    connect(m_editColumns, &QToolButton::clicked, this, [this] { Guarded([this] { ShowColumnEditor(); }); });
    m_notice = MakeTextLabel(this);
    m_notice->setWordWrap(true);
    m_notice->setContentsMargins(8, 4, 8, 4);
    m_notice->setAutoFillBackground(true);
    QPalette warning = m_notice->palette(); // a notice must not look like a selected row
    warning.setColor(QPalette::Window, QColor(0x7A, 0x52, 0x14));
    warning.setColor(QPalette::WindowText, Qt::white);
    m_notice->setPalette(warning);
    m_notice->hide();
}

void TDataSelector::MakeList()
{
    m_header = new THeaderCtrl(this);
    connect(m_header, &THeaderCtrl::ColumnsChanged, this, &TDataSelector::LayoutChanged);

    m_tree = new TRowTree(this);
    // This comes before the selection hears of removed rows. It would turn to a neighbour, and the series of
    // another patient would stand below the list.
    connect(m_rows, &TStudyRows::rowsAboutToBeRemoved, this,
        [this](const QModelIndex& parent, int first, int last) {
            // The focus may lie on a row further down, which vanishes with its top row. With the
            // focus on a series below top row 3, the removal of top rows 2 to 4 clears it; the
            // removal of rows 4 to 6 doesn't.
            const QModelIndex focused = GetFocusedTopIndex();
            if (!parent.isValid() && focused.isValid() && first <= focused.row() && focused.row() <= last)
                m_tree->selectionModel()->clearCurrentIndex();
        });
    // Qt calls receivers in the order in which they were connected. These connections precede
    // setModel, so KeepInPlace runs before the tree's own handlers for the same signals.
    connect(m_rows, &TStudyRows::rowsAboutToBeInserted, m_tree, &TRowTree::KeepInPlace);
    connect(m_rows, &TStudyRows::rowsAboutToBeRemoved, m_tree, &TRowTree::KeepInPlace);
    connect(m_rows, &TStudyRows::layoutAboutToBeChanged, m_tree, &TRowTree::KeepInPlace);
    m_tree->setModel(m_rows);
    // setModel has made a selection model of its own, which the tree doesn't delete when it gets
    // another. Connections to the selection must come after this exchange, or they would hang on
    // the deleted one.
    delete m_tree->selectionModel();
    m_tree->setSelectionModel(new TRowSelection(m_rows, m_tree));
    m_tree->setItemDelegate(m_delegate);
    m_tree->setHeaderHidden(true);
    m_tree->header()->setStretchLastSection(false);
    m_tree->setUniformRowHeights(true);
    m_tree->setFrameShape(QFrame::NoFrame);
    m_tree->setHorizontalScrollMode(QTreeView::ScrollPerPixel);
    // The filter sees the keys before the tree does, so HandleKey can take Enter, Delete and the
    // asterisk away from it.
    m_tree->installEventFilter(this);
    setFocusProxy(m_tree);
    m_message = MakeTextLabel(m_tree);
    m_message->setAlignment(Qt::AlignCenter);
    m_message->setWordWrap(true);
    // The label covers the viewport through its layout and would otherwise catch the clicks meant
    // for the tree.
    m_message->setAttribute(Qt::WA_TransparentForMouseEvents);
    auto* middle = new QVBoxLayout(m_tree->viewport());
    middle->addWidget(m_message);

    connect(m_tree->horizontalScrollBar(), &QScrollBar::valueChanged, this, &TDataSelector::AlignHeader);
    connect(m_tree->selectionModel(), &QItemSelectionModel::selectionChanged, this,
        &TDataSelector::SelectionChanged);
    connect(m_tree->selectionModel(), &QItemSelectionModel::currentChanged, this,
        &TDataSelector::SelectionChanged);
    connect(m_tree, &QTreeView::clicked, this, [this] {
        // A click on a row that is already selected changes no selection, so SelectionChanged
        // wouldn't hear that the user has now chosen it.
        m_isPicked = true;
        Q_EMIT RowClicked();
    });
    connect(m_tree, &QTreeView::expanded, this,
        [this](const QModelIndex& row) { Guarded([&] { m_rows->FindChildren(row); }); });
    connect(m_tree, &QTreeView::collapsed, this, &TDataSelector::RowFolded);
    connect(m_tree, &QTreeView::doubleClicked, this, [this](const QModelIndex& row) {
        const auto selected = GetSelected(); // not the clicked row when the click has deselected it
        if (m_rows->GetLayout().options.testFlag(dsLoadOnDblClick) && selected.size() == 1
            && selected[0].row == m_rows->GetRow(row))
            MoveSelected();
    });

    connect(m_rows, &TStudyRows::StateChanged, m_tree, &TRowTree::ReturnToPlace);
    connect(m_rows, &TStudyRows::StateChanged, this, &TDataSelector::UpdateState);
    connect(m_rows, &TStudyRows::QueryEnded, this, &TDataSelector::RestoreSelection);
    connect(m_rows, &TStudyRows::QueryStarted, this, [this] {
        // The list may have been searched anew without the user, as another disc was put in.
        m_selectsAfterQuery = false;
        m_tree->BeginSearch();
        ShowNotice({});
        ShowLevelHeader(*HeaderOfDepth(m_rows->GetLayout().viewKind, 0));
        m_tree->horizontalScrollBar()->setValue(0);
    });
    connect(m_rows, &TStudyRows::FindEnded, this, [this](const QModelIndex& index) {
        const TQuerySet& row = *m_rows->GetRow(index);
        if (row.children.empty())
            m_tree->collapse(index);
        // The row may have been collapsed just above because nothing was found below it. Being
        // folded, it can send expanded again, which calls FindChildren once more.
        m_tree->doItemsLayout(); // draws the arrow of the row anew: there may be nothing to unfold
        if (row.findState == FindState::Failed)
            ShowNotice(row.problem);
    });
    // Several retrieves may fail before the user looks again.
    connect(m_rows, &TStudyRows::Failed, this, [this](const QString& problem) {
        // The new lines join those still shown, each once: with "A" shown, a problem "A" and "B"
        // on two lines gives "A" and "B", not "A" twice. An empty notice adds no line of its own.
        QStringList problems = m_lastProblem.split(u'\n', Qt::SkipEmptyParts) + problem.split(u'\n');
        problems.removeDuplicates();
        ShowNotice(problems.join(u'\n'));
    });
    connect(m_rows, &TStudyRows::MoveStarted, this, &TDataSelector::MoveStarted);
    connect(m_rows, &TStudyRows::MoveEnded, this, &TDataSelector::MoveEnded);
    // A selection model is emptied without signals when its model is reset, so listeners have to
    // be told here that the focus has gone.
    connect(m_rows, &TStudyRows::modelReset, this, &TDataSelector::FocusChanged);
    // The next row isn't selected: a second press of Delete must not take it.
    connect(m_rows, &TStudyRows::Deleted, this, [this] {
        ShowNotice({});
        // This empties the selection but leaves the current index, so the arrow keys go on from
        // the same place.
        m_tree->clearSelection();
        m_selectsAfterQuery = false;
        if (m_rows->HasMoreRows())
            m_rows->Refresh(); // rows that the limit had left out take the places of the deleted ones
    });
}

void TDataSelector::SetCaption(const QString& caption)
{
    m_caption->setText(caption);
}

void TDataSelector::SetSource(std::shared_ptr<TDicomSource> source)
{
    m_rows->SetSource(std::move(source));
}

void TDataSelector::Query(const TQueryItems& conditions)
{
    // Noted before the search starts, so that RestoreSelection can tell whether the user has gone
    // to another widget meanwhile.
    m_focusAtQuery = QApplication::focusWidget();
    // An Enter pressed during an earlier search must not open a row of this one.
    m_earlyEnter.invalidate();
    m_rows->Query(conditions);
    // This has to follow the call, since the handler of QueryStarted resets the flag.
    m_selectsAfterQuery = true;
}

void TDataSelector::Clear()
{
    m_rows->Clear();
}

std::vector<TStudyRows::Choice> TDataSelector::GetSelected() const
{
    // In the order of the list, and without those that lie below another.
    const QItemSelectionModel& selection = *m_tree->selectionModel();
    std::vector<TStudyRows::Choice> rows;
    // Walks the tree from the top and doesn't go below a selected row. If a study and two of its
    // series are selected, only the study is returned. Folded rows aren't entered either, as
    // RowFolded has deselected what lies below them.
    const std::function<void(const QModelIndex&)> collect = [&](const QModelIndex& parent) {
        for (int i = 0; i < m_rows->rowCount(parent); ++i) {
            const QModelIndex row = m_rows->index(i, 0, parent);
            if (selection.isSelected(row))
                rows.push_back({m_rows->GetRow(row)});
            else if (m_tree->isExpanded(row))
                collect(row);
        }
    };
    if (selection.hasSelection())
        collect({});
    return rows;
}

const TQuerySet* TDataSelector::GetFocusedRow() const
{
    const QModelIndex current = m_tree->currentIndex();
    return current.isValid() ? m_rows->GetRow(current) : nullptr;
}

QModelIndex TDataSelector::GetFocusedTopIndex() const
{
    QModelIndex top = m_tree->currentIndex();
    while (top.parent().isValid())
        top = top.parent();
    return top;
}

TQuerySet* TDataSelector::GetFocusedTopRow() const
{
    const QModelIndex top = GetFocusedTopIndex();
    return top.isValid() ? m_rows->GetRow(top) : nullptr;
}

int TDataSelector::GetRowWidth() const
{
    // The width of the vertical scroll bar is included even while the bar is hidden, so the result
    // doesn't change when rows arrive.
    return m_tree->header()->length() + m_tree->verticalScrollBar()->sizeHint().width();
}

void TDataSelector::MoveSelected(MoveTarget target, const TImageCallback& onImage)
{
    MoveRows(GetSelected(), target, onImage);
}

void TDataSelector::MoveRows(
    const std::vector<TStudyRows::Choice>& rows, MoveTarget target, const TImageCallback& onImage)
{
    // Old notices go before the retrieve begins, so that a problem it reports at once stays
    // visible.
    ShowNotice({});
    // Viewer works as the default here and gives way to the usual target, even when a caller names
    // it outright. Other targets are kept as given.
    if (target == MoveTarget::Viewer)
        target = m_usualTarget;
    if (!m_rows->Move(rows, target, onImage))
        ShowNotice(Text(text::TooManyRetrieves));
}

void TDataSelector::SetLoadOnDoubleClick(bool loads)
{
    // The layout is changed as a copy and applied as a whole, so that the tree's own reaction to a
    // double click is switched along with the option. This doesn't start the timer for storing.
    BrowserLayout layout = m_rows->GetLayout();
    layout.options.setFlag(dsLoadOnDblClick, loads);
    ApplyLayout(layout);
}

void TDataSelector::DeleteSelected()
{
    Delete(GetSelected());
}

void TDataSelector::Delete(const std::vector<TStudyRows::Choice>& rows)
{
    m_rows->Delete(rows);
}

void TDataSelector::SetStudyState(int state, const std::function<int(const TImageKeys&)>& store)
{
    m_rows->SetStudyState(GetSelected(), state, store);
}

std::vector<TImageKeys> TDataSelector::GetSelectedKeys() const
{
    std::vector<TImageKeys> keys;
    for (const TStudyRows::Choice& choice : GetSelected())
        keys.push_back(ImageKeysOf(RowKeys(*choice.row, m_rows->GetLayout())));
    return keys;
}

void TDataSelector::AddPatientStudy(const TDBPatient& patient, const TDBStudy& study)
{
    Select(m_rows->AddPatientStudy(patient, study));
}

void TDataSelector::FollowCorrection(const PatientIdentity& patient)
{
    // RestoreSelection compares these values with the rows of the next search, which carry the
    // corrected name and ID. The study keeps its UID, so that entry stays.
    for (TQueryItem& name : m_remembered)
        if (name.tag != tag::StudyInstanceUID)
            name.value = name.tag == tag::PatientName ? patient.name : patient.id;
}

void TDataSelector::DeselectOthers()
{
    m_tree->selectionModel()->select(m_tree->currentIndex(), QItemSelectionModel::ClearAndSelect);
}

void TDataSelector::ShowEditorButton(bool isShown)
{
    m_editColumns->setVisible(isShown);
}

void TDataSelector::ShowColumnEditor()
{
    const BrowserLayout before = m_rows->GetLayout();
    const THeaderIndex header = m_currentHeader;
    // Read before the editor opens, because a change made in it can clear the list and with it
    // this state.
    const bool isSearched = m_rows->GetFindState() != FindState::None;
    // exec runs an event loop in which the browser, and the editor as its child, may be destroyed.
    // The pointer becomes null then, and no member may be touched after that.
    const QPointer<TColumnEditor> editor =
        new TColumnEditor(m_caption->text(), before, m_designed, header, this);
    connect(editor, &TColumnEditor::Changed, this, [&] {
        // The header is set first, since ApplyLayout ends by showing the columns of
        // m_currentHeader: the browser thus shows the level being edited.
        m_currentHeader = editor->GetHeader();
        ApplyLayout(editor->GetLayout());
    });
    const bool isAccepted = editor->exec() == QDialog::Accepted;
    if (!editor) // the editor was closed with the browser around it
        return;
    // The user may have looked at other levels in the editor; the header goes back to the one
    // shown before, whether the change is accepted or not.
    m_currentHeader = header;
    ApplyLayout(isAccepted ? editor->GetLayout() : before);
    delete editor;
    if (m_rows->GetLayout() != before)
        StoreLayout();
    const bool loads = m_rows->GetLayout().options.testFlag(dsLoadOnDblClick);
    if (loads != before.options.testFlag(dsLoadOnDblClick))
        Q_EMIT LoadOnDoubleClickChosen(loads);
    // A change to another kind of view has cleared the list, even if the user has taken the change back.
    const bool isCleared = m_rows->GetFindState() == FindState::None;
    // An empty browser stays empty. A listed one is searched again if its rows are gone or lack
    // values: a newly added column that has to be asked for leads to a search, a removed one
    // doesn't.
    if (isSearched && (isCleared || NeedsOtherValues(before, m_rows->GetLayout()))) {
        m_rows->Repeat();
        m_selectsAfterQuery = true;
    }
}

bool TDataSelector::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() != QEvent::KeyPress)
        return QWidget::eventFilter(watched, event);
    const auto* key = static_cast<QKeyEvent*>(event);
    bool isHandled = false;
    // Keys of the numeric pad carry a modifier of their own, which is ignored so that its Enter
    // works too. With Ctrl, Shift or Alt the key goes on to the tree.
    if ((key->modifiers() & ~Qt::KeypadModifier) == 0)
        Guarded([&] { isHandled = HandleKey(key->key()); });
    return isHandled || QWidget::eventFilter(watched, event);
}

bool TDataSelector::HandleKey(int key)
{
    switch (key) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
        // There is nothing to open yet, so only the time is noted. RestoreSelection opens the row
        // it selects if the rows come soon enough: after 300 ms it does, after 700 ms it doesn't.
        if (m_selectsAfterQuery && m_rows->GetFindState() == FindState::Running && GetSelected().empty())
            m_earlyEnter.start();
        else
            MoveSelected();
        return true;
    case Qt::Key_Escape: // when there is nothing to cancel, Escape closes the window around the list
        return m_rows->Cancel();
    case Qt::Key_Delete:
        // The key is consumed even where deleting isn't allowed, so it doesn't reach the tree.
        if (m_rows->GetLayout().options.testFlag(dsAllowDelete))
            DeleteSelected();
        return true;
    case Qt::Key_Asterisk: // Qt would unfold all rows, with a search for each
        return true;
    default:
        return false;
    }
}

void TDataSelector::changeEvent(QEvent* event)
{
    QWidget::changeEvent(event);
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange)
        UpdateSizes();
}

// Enter would open a selected row that the new order has taken out of sight.
void TDataSelector::SetRowLayout(const BrowserLayout& layout)
{
    bool isSorted = false;
    // This temporary connection tells whether SetLayout has sorted the rows. It refers to a local
    // variable and must be cut before the function returns.
    const auto watch = connect(m_rows, &TStudyRows::layoutChanged, this, [&isSorted] { isSorted = true; });
    m_rows->SetLayout(layout);
    disconnect(watch);
    // Sorting has made the tree note its place through KeepInPlace. That place is given up, so
    // that the scrolling below isn't undone when the state changes next.
    m_tree->GiveUpPlace();
    if (isSorted && m_tree->selectionModel()->hasSelection())
        m_tree->scrollTo(m_tree->currentIndex());
}

void TDataSelector::ApplyLayout(const BrowserLayout& layout)
{
    SetRowLayout(layout);
    m_tree->setSelectionMode(layout.options.testFlag(dsAllowMultiselect) ? QTreeView::ExtendedSelection
                                                                         : QTreeView::SingleSelection);
    // A double click either retrieves a row or unfolds it, never both.
    m_tree->setExpandsOnDoubleClick(!layout.options.testFlag(dsLoadOnDblClick));
    // Another kind of view can have another header for its top level. A header of depth 0 is
    // therefore replaced by the one that this view uses there.
    if (DepthOfHeader(layout.viewKind, m_currentHeader) == 0)
        m_currentHeader = *HeaderOfDepth(layout.viewKind, 0);
    UpdateSizes();
}

void TDataSelector::ShowLevelHeader(THeaderIndex header)
{
    m_currentHeader = header;
    m_delegate->SetCurrentHeader(header);
    m_header->ShowColumns(m_rows->GetLayout().headers[header], m_rows->GetLayout().options);
    AlignHeader();
    m_tree->viewport()->update();
}

// The one column of the tree is as wide as its widest level.
void TDataSelector::UpdateSizes()
{
    const QFont& font = m_tree->font();
    const BrowserLayout& layout = m_rows->GetLayout();
    // Set before the widths are added up, because both the loop below and AlignHeader read the
    // indentation back from the tree.
    m_tree->setIndentation(TRowDelegate::IconSize(font) + 4);
    m_header->setFont(font);
    m_header->setFixedHeight(TRowDelegate::RowHeight(font) + 4);
    int widest = 0;
    for (int depth = 0; const std::optional<THeaderIndex> header = HeaderOfDepth(layout.viewKind, depth);
         ++depth) {
        // The space before the first cell grows with the level. With icons of 16 pixels the
        // indentation is 20, so the cells begin at 40 in a top row and at 60 one level below; 300
        // pixels of columns there need a width of 360.
        int width = (depth + 1) * m_tree->indentation() + TRowDelegate::IconSize(font) + 4;
        for (const TTagItem& column : layout.headers[*header])
            width += TRowDelegate::CellWidth(column, font);
        widest = std::max(widest, width);
    }
    m_tree->header()->resizeSection(0, widest);
    ShowLevelHeader(m_currentHeader);
}

void TDataSelector::AlignHeader()
{
    const int depth = DepthOfHeader(m_rows->GetLayout().viewKind, m_currentHeader);
    // The same sum as in UpdateSizes, for one level; the two must agree, or the header would stand
    // beside its cells. With a lead of 40 the offset is -40 at the left end, and 60 once the tree
    // is scrolled by 100.
    const int lead = (depth + 1) * m_tree->indentation() + TRowDelegate::IconSize(m_tree->font()) + 4;
    m_header->setOffset(m_tree->horizontalScrollBar()->value() - lead);
}

// The user has changed the columns in the header.
void TDataSelector::LayoutChanged()
{
    BrowserLayout layout = m_rows->GetLayout();
    // The header knows the columns of one level only, so the other levels are kept from the
    // current layout.
    layout.headers[m_currentHeader] = m_header->GetColumns();
    SetRowLayout(layout);
    m_tree->viewport()->update();
    // Starting a running timer begins its delay anew, so a whole drag is saved once, 500 ms after
    // its last change.
    m_store.start();
}

void TDataSelector::StoreLayout()
{
    // The destructor and the column editor call this directly, and a pending timer would save the
    // same layout again.
    m_store.stop();
    if (m_id == BrowserID::None)
        return;
    // A failure costs only the saved columns, while the list goes on with those in memory. The
    // destructor calls this too, and an exception leaving it would end the program.
    try {
        SaveLayout(static_cast<int>(m_id), m_rows->GetLayout());
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("TDataSelector"), error.Message());
    }
}

void TDataSelector::UpdateState()
{
    const int count = m_rows->GetTopRowCount();
    const QString number = QString::number(count);
    m_count->setText(u'(' + (m_rows->HasMoreRows() ? Text(text::OrMore).arg(number) : number) + u')');
    m_activity->setVisible(m_rows->IsAwaited());
    // A running timer is left alone: starting it again at each change of state would put off the
    // next blink over and over.
    if (!m_blink.isActive() && (m_rows->IsAwaited() || m_rows->IsRetrieving()))
        m_blink.start();

    const FindState state = m_rows->GetFindState();
    QStringList notices(m_lastProblem);
    // With rows in the list, a failed search is told in the notice below them. Without rows the
    // same problem appears as the message in their place.
    if (state == FindState::Failed && count > 0)
        notices.prepend(Text(text::ListIncomplete).arg(m_rows->GetProblem()));
    // Without a problem, m_lastProblem adds an empty entry, which would show an empty notice.
    notices.removeAll(QString());
    m_notice->setText(notices.join(u'\n'));
    m_notice->setVisible(!notices.isEmpty());
    QString message;
    if (count == 0 && state == FindState::Running)
        message = Text(text::Querying).arg(m_caption->text());
    else if (count == 0 && state == FindState::Done)
        message = Text(text::QueryEmpty);
    else if (count == 0 && state == FindState::Failed)
        message = m_rows->GetProblem();
    m_message->setText(message);
}

// Makes the icons of rows blink that are being searched or retrieved.
void TDataSelector::Blink()
{
    const bool isWorking = m_rows->IsAwaited() || m_rows->IsRetrieving();
    // While work goes on the phase flips at each tick. When it has ended the phase is set to true
    // and drawn once more before the timer stops, so no icon stays in the other phase.
    m_delegate->SetBlinkPhase(!isWorking || !m_delegate->GetBlinkPhase());
    m_tree->viewport()->update();
    if (!isWorking)
        m_blink.stop();
}

void TDataSelector::ShowNotice(const QString& text)
{
    m_lastProblem = text;
    UpdateState();
}

void TDataSelector::SelectionChanged()
{
    m_isPicked = m_tree->IsInHand();
    const TQuerySet* row = GetFocusedRow();
    if (row) {
        // RowDepth counts from 1 and HeaderOfDepth from 0: a top row has depth 1 and gets header
        // 0.
        const THeaderIndex header = *HeaderOfDepth(m_rows->GetLayout().viewKind, RowDepth(*row) - 1);
        if (header != m_currentHeader)
            ShowLevelHeader(header);
        // Without a focused row the old values stay, so the row can be found again after a search
        // has emptied the list.
        m_remembered = NamesOf(*GetFocusedTopRow());
    }
    Q_EMIT FocusChanged();
}

// Rows below a folded one can't be seen, so they are neither selected nor focused.
void TDataSelector::RowFolded(const QModelIndex& row)
{
    // Takes the parent of a row, not the row itself, and climbs until it meets the folded row or
    // passes the top. The folded row is thus not counted as lying below itself.
    const auto isBelow = [&](QModelIndex parent) {
        while (parent.isValid() && parent != row)
            parent = parent.parent();
        return parent.isValid();
    };
    QItemSelectionModel& selection = *m_tree->selectionModel();
    // Gathered first, as the selection can't be changed while its ranges are being read. The call
    // below names the base class to get round TRowSelection, which would deselect the folded row
    // and those above it too.
    QItemSelection hidden;
    for (const QItemSelectionRange& range : selection.selection())
        if (isBelow(range.parent()))
            hidden << range;
    // The folded row itself stays selected.
    selection.QItemSelectionModel::select(hidden, QItemSelectionModel::Deselect);
    // The focus moves up to the folded row without changing the selection.
    if (isBelow(m_tree->currentIndex().parent()))
        selection.setCurrentIndex(row, QItemSelectionModel::NoUpdate);
}

void TDataSelector::RestoreSelection()
{
    // Nothing is done if the search wasn't one that selects, if no rows came, or if the user has
    // already selected something himself.
    if (!m_selectsAfterQuery || m_rows->GetTopRowCount() == 0 || m_tree->selectionModel()->hasSelection())
        return;
    const QString study = ValueOf(m_remembered, tag::StudyInstanceUID);
    QModelIndexList found;
    for (int i = 0; i < m_rows->GetTopRowCount(); ++i) {
        const QModelIndex row = m_rows->index(i, 0);
        const TQueryItems names = NamesOf(*m_rows->GetRow(row));
        // A row that agrees in name, ID and study settles the matter, and replaces rows gathered
        // so far for the study alone.
        if (names == m_remembered) {
            found = {row};
            break;
        }
        // A row with the same study counts, too: another workstation may have corrected its patient.
        if (!study.isEmpty() && ValueOf(names, tag::StudyInstanceUID) == study)
            found << row;
    }
    // Of several patients who share the study none is chosen: what the user does next must not meet the wrong
    // one.
    if (found.size() < 2) {
        // If nothing was found, the topmost visible row is taken, which need not be the first if
        // the user has scrolled meanwhile.
        const QModelIndex firstInSight = m_tree->indexAt({0, 0});
        Select(found.value(0, firstInSight.isValid() ? firstInSight : m_rows->index(0, 0)));
    }
    if (QApplication::focusWidget() == m_focusAtQuery)
        m_tree->setFocus();
    // Checked after the focus has been set: if the user is typing elsewhere, his early Enter no
    // longer opens a row.
    if (m_earlyEnter.isValid() && !m_earlyEnter.hasExpired(kEarlyEnterLimit) && m_tree->hasFocus())
        MoveSelected();
}

void TDataSelector::Select(const QModelIndex& row)
{
    if (!row.isValid())
        return;
    // Makes the row current and the only selected one, which leads to SelectionChanged and so to
    // the matching header and the remembered values.
    m_tree->selectionModel()->setCurrentIndex(row, QItemSelectionModel::ClearAndSelect);
    m_tree->scrollTo(row);
}
