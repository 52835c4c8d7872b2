// A list that the user edits in a table, with buttons for new, deleted and moved entries.
#pragma once

#include "foundation/texts/DisplayText.h"
#include "foundation/texts/TextNumbers.h"
#include "frame/pages/Editor.h"

#include <QAbstractTableModel>

// Decides which field the delegate opens and how data() shows the value: a check by its check
// state, a colour by an icon, the others as text.
enum class CellKind
{
    Text,
    AETitle,
    Number,
    Check,
    Color,
    Folder
};

// Not every member counts for every kind. The range is for numbers; suggestions turn the field of
// a text, title or folder into a list, and maxLength then only affects the column's width, not
// what can be typed.
struct CellStyle
{
    text::Number title;
    CellKind kind = CellKind::Text;
    int maxLength = 32767;
    ConfigRange<int> range = {0, 65535};
    // Offered to choose from; another text may be typed.
    QStringList suggestions = {};
    bool isUpperCase = false;
};

// The value from get is shown, edited and compared with the new one, so set must take the same
// type. A column without set is read-only.
template <class T> struct TableColumn
{
    CellStyle style;
    std::function<QVariant(const T&)> get;
    std::function<void(T&, const QVariant&)> set;
};

// Columns and make are required. The functions with an empty default are tested before they are
// called and can be left out.
template <class T> struct TableOptions
{
    std::vector<TableColumn<T>> columns;
    std::function<T()> make; // a new entry
    bool hasOrder = true;    // which the user may change
    // An entry that isn't stays in the table, and isn't stored.
    std::function<bool(const T&)> isComplete = {};
    std::function<bool(const T&, int column)> isEditable = {};
    // Why an entry may not be changed that way; empty when it may.
    std::function<QString(const T& old, const T& changed)> refusal = {};
    // What is wrong with an entry; empty when nothing is.
    std::function<QString(const T&)> problem = {};
    // Asked before an entry is taken away.
    std::function<bool(const T&)> mayDelete = {};
    // Called in place of taking the entry away.
    std::function<void(std::vector<T>&, int row)> remove = {};
    // Brings the whole list in order after a change of that row.
    std::function<void(std::vector<T>&, int row)> correct = {};
};

// What the table's widget asks of the list, whatever is in it.
class TListModelBase : public QAbstractTableModel
{
public:
    virtual const CellStyle& GetStyle(int column) const = 0;
    virtual bool HasOrder() const = 0;
    virtual void Append() = 0;
    // Neither this nor Move checks the row; the caller must pass one that exists.
    virtual void Remove(int row) = 0;
    virtual void Move(int row, int to) = 0;
    virtual void ShowStored() = 0;

protected:
    // Shows the message after the cell's field has closed, which can't wait for it.
    void ShowLater(const QString& message);
};

// Keeps two lists: m_entries is what the table shows, incomplete entries included, and m_stored is
// what was last written to or read from the value. Rows count in m_entries and can differ from
// places in the stored list. T needs to be copied and compared with ==.
template <class T> class TListModel final : public TListModelBase
{
public:
    TListModel(Binding<std::vector<T>> value, TableOptions<T> options)
        : m_value(std::move(value))
        , m_options(std::move(options))
    {
    }

    const CellStyle& GetStyle(int column) const override { return m_options.columns[column].style; }
    bool HasOrder() const override { return m_options.hasOrder; }

    int rowCount(const QModelIndex& parent = {}) const override
    {
        // A table has no rows below a cell, so a valid parent has none.
        return parent.isValid() ? 0 : static_cast<int>(m_entries.size());
    }
    int columnCount(const QModelIndex& parent = {}) const override
    {
        return parent.isValid() ? 0 : static_cast<int>(m_options.columns.size());
    }
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role) override;

    void Append() override
    {
        beginInsertRows({}, rowCount(), rowCount());
        m_entries.push_back(m_options.make());
        endInsertRows();
        // A new entry that isn't complete yet is visible at once, but Store leaves it out of the
        // value.
        Store(rowCount() - 1);
    }
    void Remove(int row) override
    {
        if (m_options.mayDelete && !m_options.mayDelete(m_entries[row]))
            return;
        // A reset and not the removal of one row, because the remove function may change any part
        // of the list.
        beginResetModel();
        if (m_options.remove)
            m_options.remove(m_entries, row);
        else
            m_entries.erase(m_entries.begin() + row);
        endResetModel();
        // No row is left that was changed, so a correct function must be able to deal with -1.
        Store(-1);
    }
    void Move(int row, int to) override
    {
        // Swaps the two, which is a move only between neighbours; the widget's buttons go by one
        // row.
        std::swap(m_entries[row], m_entries[to]);
        Q_EMIT dataChanged(index(std::min(row, to), 0), index(std::max(row, to), columnCount() - 1));
        Store(to);
    }
    void ShowStored() override
    {
        const std::vector<T> stored = m_value.get();
        // When the value is what this table stored last, the entries stay, and with them the
        // incomplete ones, which a reset would drop. The first call always goes through.
        if (m_isShown && stored == m_stored)
            return;
        m_isShown = true;
        beginResetModel();
        m_stored = m_entries = stored;
        endResetModel();
    }

private:
    bool IsComplete(const T& entry) const { return !m_options.isComplete || m_options.isComplete(entry); }
    // A stored entry goes when it is deleted, not when one of its cells is emptied.
    bool MayBecome(const T& old, const T& changed)
    {
        // Refused without a message. An entry that was incomplete before may stay so, which lets
        // the user fill a new one cell by cell.
        if (IsComplete(old) && !IsComplete(changed))
            return false;
        const QString refusal = m_options.refusal ? m_options.refusal(old, changed) : QString();
        if (!refusal.isEmpty())
            ShowLater(refusal);
        return refusal.isEmpty();
    }
    void Store(int row)
    {
        if (m_options.correct) {
            // Corrected in a copy, because a reset has to be announced before m_entries changes,
            // and only the result tells whether the number of rows is different.
            std::vector<T> corrected = m_entries;
            m_options.correct(corrected, row);
            if (corrected.size() != m_entries.size()) {
                beginResetModel();
                m_entries = std::move(corrected);
                endResetModel();
            } else if (corrected != m_entries) {
                m_entries = std::move(corrected); // without a reset: the user goes on in the next cell
                Q_EMIT dataChanged(index(0, 0), index(rowCount() - 1, columnCount() - 1));
            }
        }
        // Of three entries with the second incomplete, two are stored. m_stored is complete before
        // set is called, so a ShowStored that follows finds the same list and leaves the table
        // alone.
        m_stored.clear();
        for (const T& entry : m_entries)
            if (IsComplete(entry))
                m_stored.push_back(entry);
        m_value.set(std::vector<T>(m_stored));
    }

    const Binding<std::vector<T>> m_value;
    const TableOptions<T> m_options;
    std::vector<T> m_entries;
    std::vector<T> m_stored;
    bool m_isShown = false;
};

Editor MakeTable(std::unique_ptr<TListModelBase> model);

template <class T> Editor MakeTable(ConfigValue<std::vector<T>>& value, TableOptions<T> options)
{
    // Refers to the value, which must outlive the table.
    const Binding<std::vector<T>> binding{
        [&value] { return value.Get(); }, [&value](const std::vector<T>& list) { value.Set(list); }};
    return MakeTable(std::make_unique<TListModel<T>>(binding, std::move(options)));
}

QString TableTitle(const CellStyle& style);

template <class T>
QVariant TListModel<T>::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation == Qt::Horizontal && role == Qt::DisplayRole)
        return TableTitle(GetStyle(section));
    return {};
}

template <class T> QVariant TListModel<T>::data(const QModelIndex& index, int role) const
{
    const T& entry = m_entries[index.row()];
    const QVariant value = m_options.columns[index.column()].get(entry);
    const CellKind kind = GetStyle(index.column()).kind;
    // Before the kinds are told apart: every column gives its plain value for editing, checks and
    // colours too.
    if (role == Qt::EditRole)
        return value;
    if (kind == CellKind::Check)
        return role == Qt::CheckStateRole ? QVariant(value.toBool() ? Qt::Checked : Qt::Unchecked)
                                          : QVariant();
    if (kind == CellKind::Color)
        return role == Qt::DecorationRole ? QVariant(ColorIcon(value.template value<QColor>(), {48, 14}))
                                          : QVariant();
    if (role == Qt::DisplayRole)
        return value;
    // The problem replaces the value as tool tip in each text or number cell of the row, while the
    // warning icon appears only in the first column, and there only if that isn't a check or a
    // colour.
    const QString problem = m_options.problem ? m_options.problem(entry) : QString();
    if (role == Qt::ToolTipRole)
        return ToolTipText(problem.isEmpty() ? value.toString() : problem);
    if (role == Qt::DecorationRole && index.column() == 0 && !problem.isEmpty())
        return QIcon::fromTheme(QStringLiteral("dialog-warning"));
    return {};
}

template <class T> Qt::ItemFlags TListModel<T>::flags(const QModelIndex& index) const
{
    const Qt::ItemFlags flags = Qt::ItemIsEnabled | Qt::ItemIsSelectable;
    if (!m_options.columns[index.column()].set
        || (m_options.isEditable && !m_options.isEditable(m_entries[index.row()], index.column())))
        return flags;
    // A check is toggled in place and gets no ItemIsEditable, so no field opens over it.
    return flags
        | (GetStyle(index.column()).kind == CellKind::Check ? Qt::ItemIsUserCheckable : Qt::ItemIsEditable);
}

template <class T> bool TListModel<T>::setData(const QModelIndex& index, const QVariant& value, int role)
{
    const TableColumn<T>& column = m_options.columns[index.column()];
    // The view sends a check state; set and the comparison below work with a bool.
    const QVariant changed =
        role == Qt::CheckStateRole ? QVariant(value.toInt() == Qt::Checked) : QVariant(value);
    // An unchanged value ends here, so opening and leaving a cell stores nothing.
    if (!(flags(index) & (Qt::ItemIsEditable | Qt::ItemIsUserCheckable))
        || column.get(m_entries[index.row()]) == changed)
        return false;
    // Changed in a copy, so that a refusal leaves the entry as it was.
    T entry = m_entries[index.row()];
    column.set(entry, changed);
    if (!MayBecome(m_entries[index.row()], entry))
        return false;
    m_entries[index.row()] = std::move(entry);
    // The whole row, since the change can affect the warning in the first column and what other
    // cells show. Store comes last because it may reset the model, after which the index is no
    // longer valid.
    Q_EMIT dataChanged(this->index(index.row(), 0), this->index(index.row(), columnCount() - 1));
    Store(index.row());
    return true;
}
