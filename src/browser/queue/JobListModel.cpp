/*
 * Holds the rows of a job list and serves them to a view as a flat table. Show finds rows by id,
 * replaces those that differ and puts new ones on top, while RemoveIf takes out blocks of
 * neighbours. Both announce their changes to the views, so selections and scroll positions last.
 */
#include "browser/queue/JobListModel.h"

#include "browser/BrowserTexts.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "routing/queue/SendJob.h"

#include <QApplication>
#include <QColor>
#include <QFontMetrics>

namespace {

constexpr text::Number kCaptions[JobListRow::kColumns] = {text::Status, text::Receiver, text::Priority,
    text::PatientName, text::PatientID, text::StudyDateOfWorklist, text::Started, text::ImageTiles,
    text::StatusInformation};
constexpr int kStatus = 0;
constexpr int kImages = 7;
constexpr int kRowSpace = 6; // between two lines of text

}

void TJobListModel::Show(const JobListRows& rows)
{
    QHash<int, int> places;
    places.reserve(qsizetype(m_rows.size()));
    for (int i = 0; i < int(m_rows.size()); ++i)
        places.insert(m_rows[i]->id, i);

    JobListRows added;
    for (const auto& row : rows) {
        // Ids within one call must differ: places isn't extended by the rows just gathered.
        const int place = places.value(row->id, -1);
        if (place < 0) {
            added.push_back(row);
        } else if (*m_rows[place] != *row) {
            m_rows[place] = row;
            Q_EMIT dataChanged(index(place, 0), index(place, JobListRow::kColumns - 1));
        }
    }
    if (added.empty())
        return;
    beginInsertRows({}, 0, int(added.size()) - 1);
    // Reversed, as if they had come one by one: 1, 2, 3 stand as 3, 2, 1 above the old rows.
    m_rows.insert(m_rows.begin(), added.rbegin(), added.rend());
    endInsertRows();
}

void TJobListModel::RemoveIf(const std::function<bool(const JobListRow&)>& condition)
{
    // Goes from the end, so that erasing doesn't shift rows still to be tested. With B and C to go
    // from A, B, C, D, first D is kept, then rows 1 to 2 go in one step.
    for (int end = int(m_rows.size()); end > 0;) {
        int first = end;
        while (first > 0 && condition(*m_rows[first - 1]))
            --first;
        if (first < end) {
            beginRemoveRows({}, first, end - 1);
            m_rows.erase(m_rows.begin() + first, m_rows.begin() + end);
            endRemoveRows();
        }
        // The row before the block has just failed the condition and needn't be tested again.
        end = first - 1;
    }
}

void TJobListModel::Clear()
{
    beginResetModel();
    m_rows.clear();
    endResetModel();
}

int TJobListModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : int(m_rows.size());
}

int TJobListModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : JobListRow::kColumns;
}

QVariant TJobListModel::data(const QModelIndex& index, int role) const
{
    if (role == Qt::DisplayRole)
        return m_rows[index.row()]->texts[index.column()];
    if (role == Qt::ToolTipRole)
        return ToolTipText(m_rows[index.row()]->texts[index.column()]);
    if (role == Qt::TextAlignmentRole && index.column() == kImages)
        return QVariant(Qt::AlignRight | Qt::AlignVCenter);
    if (role == Qt::SizeHintRole)
        return QSize(0, QFontMetrics(QApplication::font()).height() + kRowSpace);
    // The state is known only by its text, so failed rows must be written with the same ToText.
    if (role == Qt::ForegroundRole && index.column() == kStatus
        && m_rows[index.row()]->texts[kStatus] == ToText(JobStatus::Failed))
        return QColor(0xE0, 0x55, 0x55);
    return {};
}

QVariant TJobListModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation == Qt::Horizontal && role == Qt::DisplayRole)
        return Text(kCaptions[section]);
    return {};
}
