/*
 * Builds the window around two lists, each a tree view on its own model, with a row of buttons and
 * a text field for the current job's status information. Derived classes fill the models and add
 * buttons. Signals of the pages, selections and models lead to UpdateButtons and
 * ShowStatusInformation, which read the state anew each time.
 */
#include "browser/queue/JobWindow.h"

#include "browser/BrowserTexts.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"

#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QShortcut>
#include <QTabWidget>
#include <QTreeView>
#include <QVBoxLayout>

namespace {

constexpr QSize kSize(1180, 480);
constexpr int kColumnWidths[JobListRow::kColumns] = {65, 130, 60, 190, 125, 90, 155, 60, 240};
// Of the width that a large screen adds; the rest goes to the status information.
constexpr double kColumnShares[JobListRow::kColumns] = {0, 0.05, 0, 0.25, 0.1, 0.05, 0, 0, 0};

// Larger on large screens, where there is room for long names and many jobs.
QSize SizeOn(const QScreen& screen)
{
    // A width of 1920 gives 1280, more than kSize; one of 1366 gives 910, so the 1180 of kSize
    // stay.
    const QSize available = screen.availableSize();
    return kSize.expandedTo(QSize(available.width() * 2 / 3, available.height() / 2));
}

}

TJobWindow::TJobWindow(const QString& title)
{
    setWindowTitle(title);
    m_pages = new QTabWidget(this);
    m_waitingList = AddPage(m_waiting, text::Jobs);
    m_waitingList->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_sentList = AddPage(m_sent, text::FinishedJobs);
    m_statusInformation = new QLabel(this);
    m_statusInformation->setTextFormat(Qt::PlainText);
    m_statusInformation->setTextInteractionFlags(Qt::TextSelectableByMouse);
    m_statusInformation->setWordWrap(true);
    m_statusInformation->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    m_statusInformation->setMinimumHeight(2 * fontMetrics().lineSpacing());
    m_message = new QLabel(this);
    m_message->setTextFormat(Qt::PlainText);
    m_message->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // a long one is cut
    auto* close = new QPushButton(Text(text::CloseJobs), this);
    close->setToolTip(Text(text::CloseJobsHint));

    m_buttonRow = new QHBoxLayout;
    m_buttonRow->addWidget(m_message, 1);
    m_buttonRow->addWidget(close);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    layout->addWidget(m_pages, 1);
    layout->addWidget(m_statusInformation);
    layout->addLayout(m_buttonRow);
    setMinimumSize(710, 320);
    resize(SizeOn(*screen()));
    move(screen()->availableGeometry().center() - rect().center());

    connect(close, &QPushButton::clicked, this, &QWidget::hide);
    connect(new QShortcut(Qt::Key_Escape, this), &QShortcut::activated, this, &QWidget::hide);
    // Connected only now, when both lists and the label exist: adding the first page already
    // changes the current one, and the slots use all of them.
    connect(m_pages, &QTabWidget::currentChanged, this, &TJobWindow::UpdateButtons);
    connect(m_waitingList->selectionModel(), &QItemSelectionModel::selectionChanged, this,
        &TJobWindow::UpdateButtons);
    connect(m_pages, &QTabWidget::currentChanged, this, &TJobWindow::ShowStatusInformation);
    for (const QTreeView* list : {m_waitingList, m_sentList}) {
        connect(list->selectionModel(), &QItemSelectionModel::currentChanged, this,
            &TJobWindow::ShowStatusInformation);
        // The message of the current job can change while it stays current, as when sending fails.
        connect(list->model(), &QAbstractItemModel::dataChanged, this, &TJobWindow::ShowStatusInformation);
    }
}

QTreeView* TJobWindow::AddPage(TJobListModel& jobs, text::Number title)
{
    auto* list = new QTreeView(m_pages);
    list->setRootIsDecorated(false);
    list->setUniformRowHeights(true);
    list->setAllColumnsShowFocus(true);
    list->setModel(&jobs);
    // On a screen 1920 wide the window gains 100, of which the patient name gets a quarter: 190 +
    // 25 = 215.
    for (int i = 0; i < JobListRow::kColumns; ++i)
        list->header()->resizeSection(
            i, kColumnWidths[i] + int(kColumnShares[i] * (SizeOn(*screen()).width() - kSize.width())));
    m_pages->addTab(list, Text(title));
    return list;
}

void TJobWindow::AddButton(text::Number text, text::Number toolTip, std::function<void()> click)
{
    auto* button = new QPushButton(Text(text), this);
    button->setToolTip(Text(toolTip));
    connect(button, &QPushButton::clicked, this, [click = std::move(click)] { Guarded(click); });
    // The count of buttons so far is the place of the new one, so they stand in the order of the
    // calls, left of the message and the close button.
    m_buttonRow->insertWidget(int(m_buttons.size()), button);
    m_buttons.push_back(button);
    UpdateButtons();
}

std::vector<int> TJobWindow::GetSelected() const
{
    std::vector<int> rows;
    for (const QModelIndex& index : m_waitingList->selectionModel()->selectedRows())
        rows.push_back(index.row());
    // Sorted while these are still row numbers; afterwards each is replaced by its id.
    // selectedRows promises no order.
    std::ranges::sort(rows, std::greater());
    for (int& row : rows)
        row = m_waiting.GetRow(row).id;
    return rows;
}

void TJobWindow::SelectSomething()
{
    // A list with a selection is left alone, so the user's choice stays. Setting the current index
    // selects the row too.
    for (QTreeView* list : {m_waitingList, m_sentList})
        if (list->model()->rowCount() > 0 && !list->selectionModel()->hasSelection())
            list->setCurrentIndex(list->model()->index(0, 0));
}

void TJobWindow::UpdateButtons()
{
    // Both conditions count: the selection of the first page lasts while the other is in front.
    const bool hasJobs =
        m_pages->currentWidget() == m_waitingList && m_waitingList->selectionModel()->hasSelection();
    for (QPushButton* button : m_buttons)
        button->setEnabled(hasJobs);
}

void TJobWindow::ShowStatusInformation()
{
    // The cast holds because AddPage is what fills m_pages, with tree views. Without a current row
    // the index is invalid, its data is empty and the label is cleared.
    const QModelIndex current = static_cast<QTreeView*>(m_pages->currentWidget())->currentIndex();
    m_statusInformation->setText(current.siblingAtColumn(JobListRow::kStatusInformation).data().toString());
}
