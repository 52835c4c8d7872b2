/*
 * Shows print jobs as a flat table that can be filled again and again, as by a timer, without
 * losing the user's selection. Jobs are told apart by their key, which is kept in the first column
 * and read back by GetSelected.
 */
#include "print/preview/PrintJobList.h"

#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "print/PrintTexts.h"

#include <QHeaderView>

namespace {

// Has to match the place of the error in both the header labels and PrintJobRow::texts.
constexpr int kErrorColumn = 7;

}

TPrintJobList::TPrintJobList(QWidget* parent)
    : QTreeWidget(parent)
{
    setHeaderLabels(
        {Text(text::PrintJobColumn), Text(text::PatientName), Text(text::PatientID), Text(text::PagesColumn),
            Text(text::CreatedColumn), Text(text::Status), Text(text::Priority), Text(text::ErrorColumn)});
    setRootIsDecorated(false);
    setUniformRowHeights(true);
    setAllColumnsShowFocus(true);
    setSelectionMode(ExtendedSelection);
    setContextMenuPolicy(Qt::CustomContextMenu);
    header()->setStretchLastSection(true);
    for (const auto& [column, width] : {std::pair(1, 180), {2, 100}, {3, 50}, {4, 140}, {5, 80}, {6, 60}})
        header()->resizeSection(column, width);
}

void TPrintJobList::ShowJobs(const std::vector<PrintJobRow>& rows)
{
    // Equal rows leave the items alone, so a frequent refresh doesn't disturb the user.
    if (rows == m_rows)
        return;
    m_rows = rows;
    // Read before clear(), which deletes the items and the selection with them.
    const QStringList selected = GetSelected();
    clear();
    for (const PrintJobRow& row : rows) {
        auto* item = new QTreeWidgetItem(this, row.texts);
        item->setData(0, Qt::UserRole, row.key);
        item->setToolTip(kErrorColumn, ToolTipText(row.texts.value(kErrorColumn)));
        item->setSelected(selected.contains(row.key));
    }
}

QStringList TPrintJobList::GetSelected() const
{
    QStringList keys;
    for (const QTreeWidgetItem* item : selectedItems())
        keys << item->data(0, Qt::UserRole).toString();
    return keys;
}
