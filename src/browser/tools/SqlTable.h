// The rows that a query answers, for windows that look into the database.
#pragma once

#include "browser/tools/BusyThread.h"
#include "database/connection/SqlFilter.h"

#include <QAbstractTableModel>
#include <QTableView>

struct SqlText
{
    QString statement;
    std::vector<std::pair<QString, QVariant>> values = {};
    QString database = {}; // empty: the one on display
};

// Keeps the rows of these days, both included. An invalid date leaves its end open.
void AddPeriod(SqlText& text, QStringList& conditions, const QString& column, QDate first, QDate last);

// Reads rows as the user scrolls, so that a table of millions appears at once. Windows go on painting while
// the database takes its time.
class TSqlTableModel : public QAbstractTableModel
{
    Q_OBJECT
public:
    using QAbstractTableModel::QAbstractTableModel;
    ~TSqlTableModel() override;

    // Raises EDataBaseError; the table is empty then.
    void Open(const SqlText& text);
    void Close();
    // Keeps its connection until all rows are read.
    bool IsComplete() const { return !m_hasMore; }
    void ReadAll();

    QString GetColumnName(int column) const { return m_names.value(column); }
    // The value of a column in any case; invalid for NULL.
    QVariant GetValue(int row, const QString& column) const;
    // Sets what gives the columns their headings; else they have their names in the database.
    void SetTitles(std::function<QString(const QString& column)> titles) { m_titles = std::move(titles); }

    // Shows NULL as a word, for those who know what it means. Else the cell is empty.
    void ShowNull() { m_showsNull = true; }

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    bool canFetchMore(const QModelIndex& parent) const override;
    void fetchMore(const QModelIndex& parent) override;
    void sort(int column, Qt::SortOrder order) override;

Q_SIGNALS:
    void RowsRead();

private:
    void RemoveRows();
    void Run(const QString& statement);
    void RunInThread(const std::function<void()>& work);

    SqlText m_text;
    std::unique_ptr<TSqlQuery> m_query; // lives in the thread; null when there are no more rows
    bool m_hasMore = false;
    bool m_isWaiting = false; // for the thread
    QStringList m_names;
    std::vector<std::vector<QVariant>> m_rows;
    std::function<QString(const QString&)> m_titles;
    bool m_showsNull = false;
    TBusyThread m_thread;
};

// Sorts by a click on a title; a menu over the titles shows and hides columns.
class TSqlTableView : public QTableView
{
    Q_OBJECT
public:
    explicit TSqlTableView(TSqlTableModel* model, QWidget* parent = nullptr);

private:
    void ShowColumnMenu(QPoint place);
};

// Dates and times in the order that the user knows, numbers and texts as they are.
QString SqlValueText(const QVariant& value);
