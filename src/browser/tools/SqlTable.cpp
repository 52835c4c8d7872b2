/*
 * Runs a query in a separate thread and serves its rows to a table view in batches, as the user
 * scrolls. Open clears the table and calls Run, which executes the statement, takes the column
 * names and fetches the first batch; the view then asks canFetchMore and calls fetchMore until the
 * query is used up. The query object is made, read and destroyed in the thread, while rows and
 * names change outside it, between the begin and end calls of the model. Sorting runs the kept
 * statement again inside an outer SELECT.
 */
#include "browser/tools/SqlTable.h"

#include "database/connection/FixedConnectionPool.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/DisplayText.h"

#include <QHeaderView>
#include <QMenu>
#include <QPalette>

namespace {

constexpr int kBatch = 256;

}

QString SqlValueText(const QVariant& value)
{
    if (value.typeId() == QMetaType::QDateTime) {
        const QDateTime time = value.toDateTime();
        const QString date = DateToDisplayText(time.date());
        // A time of exactly 0:00 counts as no time: such a value shows its date alone.
        return time.time() == QTime(0, 0) ? date : date + u' ' + TimeToDisplayText(time.time());
    }
    return value.typeId() == QMetaType::QByteArray ? QString::fromUtf8(value.toByteArray())
                                                   : value.toString();
}

void TSqlTableModel::Open(const SqlText& text)
{
    // Kept beyond this call, because sort() builds its statement from it and Run binds its values
    // again.
    m_text = text;
    Close();
    Run(text.statement);
}

void AddPeriod(SqlText& text, QStringList& conditions, const QString& column, QDate first, QDate last)
{
    if (first.isValid()) {
        conditions << column + QStringLiteral(" >= :first");
        text.values.emplace_back(QStringLiteral("first"), QDateTime(first, QTime(0, 0), Qt::UTC));
    }
    if (last.isValid()) {
        conditions << column + QStringLiteral(" < :last");
        // The day after the last one, with "less than", keeps every time of the last day: for the
        // 1st to the 3rd the limit is the 4th at 0:00, so the 3rd at 23:59 still counts.
        text.values.emplace_back(QStringLiteral("last"), QDateTime(last.addDays(1), QTime(0, 0), Qt::UTC));
    }
}

TSqlTableModel::~TSqlTableModel()
{
    // The query has to go in the thread where it lives. m_thread is declared last and thus
    // destroyed first, while m_query still exists.
    m_thread.RunAtEnd([this] { m_query.reset(); });
}

void TSqlTableModel::RunInThread(const std::function<void()>& work)
{
    m_isWaiting = true;
    // Resets the flag even when the work throws; otherwise fetchMore would return at once from
    // then on.
    const auto atEnd = qScopeGuard([this] { m_isWaiting = false; });
    m_thread.Run(work);
}

void TSqlTableModel::Close()
{
    RemoveRows();
    beginResetModel();
    m_names.clear();
    endResetModel();
}

void TSqlTableModel::RemoveRows()
{
    RunInThread([this] { m_query.reset(); });
    beginResetModel();
    m_hasMore = false;
    m_rows.clear();
    endResetModel();
}

void TSqlTableModel::Run(const QString& statement)
{
    QStringList names;
    RunInThread([&] {
        auto query = std::make_unique<TSqlQuery>(GetConnection(m_text.database), statement);
        for (const auto& [name, value] : m_text.values)
            query->BindValue(name, value);
        query->Exec();
        for (int column = 0; column < query->GetColumnCount(); ++column)
            names << query->GetColumnName(column);
        // Handed over only after everything has succeeded. If binding or executing throws, m_query
        // stays null and the model stays without rows.
        m_query = std::move(query);
    });
    beginResetModel();
    m_names = names;
    // Set before the first batch is known, since fetchMore corrects it.
    m_hasMore = true;
    endResetModel();
    fetchMore({});
}

void TSqlTableModel::ReadAll()
{
    // Ends after a failure too, because fetchMore then clears m_hasMore.
    while (m_hasMore)
        fetchMore({});
}

QVariant TSqlTableModel::GetValue(int row, const QString& column) const
{
    const auto found = std::ranges::find_if(
        m_names, [&](const QString& name) { return name.compare(column, Qt::CaseInsensitive) == 0; });
    // An unknown column gives the same invalid value as NULL. The row is checked only when the
    // column is found; at() throws when it is out of range.
    return found == m_names.end() ? QVariant() : m_rows.at(row).at(found - m_names.begin());
}

int TSqlTableModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_rows.size());
}

int TSqlTableModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_names.size());
}

QVariant TSqlTableModel::data(const QModelIndex& index, int role) const
{
    const QVariant& value = m_rows.at(index.row()).at(index.column());
    if (role == Qt::DisplayRole)
        return value.isNull() && m_showsNull ? QStringLiteral("<NULL>") : SqlValueText(value);
    if (role == Qt::ForegroundRole && value.isNull())
        return QPalette().color(QPalette::Link);
    return {};
}

QVariant TSqlTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (role != Qt::DisplayRole)
        return {};
    if (orientation == Qt::Vertical)
        return section + 1;
    return m_titles ? m_titles(m_names.value(section)) : m_names.value(section);
}

bool TSqlTableModel::canFetchMore(const QModelIndex& parent) const
{
    return !parent.isValid() && m_hasMore && !m_isWaiting;
}

void TSqlTableModel::fetchMore(const QModelIndex& /*parent*/)
{
    if (m_isWaiting)
        return;
    std::vector<std::vector<QVariant>> rows;
    try {
        RunInThread([&] {
            // Without a query nothing is read. With 600 rows the calls bring 256, 256 and 88, and
            // the third one finds the end. With exactly 512 the second call can't know that it was
            // the last, so a third one brings no rows and clears m_hasMore.
            while (rows.size() < kBatch && m_query) {
                if (!m_query->Next()) {
                    // Dropped as soon as the end is reached, and its being null tells the code
                    // below that there are no more rows.
                    m_query.reset();
                    break;
                }
                std::vector<QVariant>& row = rows.emplace_back();
                for (int column = 0; column < m_names.size(); ++column)
                    row.push_back(m_query->IsNull(column) ? QVariant() : m_query->GetValue(column));
            }
        });
        m_hasMore = m_query != nullptr;
    } catch (const Exception&) {
        m_hasMore = false; // after a failure the view would ask for more again and again
        ReportException();
    }
    if (!rows.empty()) {
        const int first = static_cast<int>(m_rows.size());
        beginInsertRows({}, first, first + static_cast<int>(rows.size()) - 1);
        std::ranges::move(rows, std::back_inserter(m_rows));
        endInsertRows();
    }
    Q_EMIT RowsRead();
}

// The database sorts, since not all rows have been read. The columns stay, and with them their widths and
// which are hidden.
void TSqlTableModel::sort(int column, Qt::SortOrder order)
{
    // The view passes -1 when no column is sorted, as it does right after its construction.
    if (column < 0 || column >= m_names.size())
        return;
    Guarded([&] {
        RemoveRows();
        // The line break keeps a "--" comment at the end of the statement from swallowing the
        // bracket. Columns are sorted by position, counted from 1, so a descending click on the
        // third gives ORDER BY 3 DESC. m_text stays unchanged, so repeated sorting doesn't nest.
        Run(QStringLiteral("SELECT * FROM (%1\n) ORDER BY %2 %3")
                .arg(m_text.statement)
                .arg(column + 1)
                .arg(order == Qt::AscendingOrder ? QStringLiteral("ASC") : QStringLiteral("DESC")));
    });
}

TSqlTableView::TSqlTableView(TSqlTableModel* model, QWidget* parent)
    : QTableView(parent)
{
    setModel(model);
    setSelectionBehavior(SelectRows);
    setAlternatingRowColors(true);
    setWordWrap(false);
    verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 6);
    // Has to come before sorting is enabled, which sorts at once by the column of the indicator;
    // -1 means none and keeps the order of the statement.
    horizontalHeader()->setSortIndicator(-1, Qt::AscendingOrder);
    setSortingEnabled(true);
    horizontalHeader()->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(horizontalHeader(), &QWidget::customContextMenuRequested, this, &TSqlTableView::ShowColumnMenu);
}

void TSqlTableView::ShowColumnMenu(QPoint place)
{
    QMenu menu;
    for (int column = 0; column < model()->columnCount(); ++column) {
        QAction* action = menu.addAction(model()->headerData(column, Qt::Horizontal).toString());
        action->setCheckable(true);
        action->setChecked(!isColumnHidden(column));
        // Connected after setChecked, so that the initial tick doesn't count as a click.
        connect(action, &QAction::toggled, this, [=, this](bool on) { setColumnHidden(column, !on); });
    }
    menu.exec(horizontalHeader()->mapToGlobal(place));
}
