#include "browser/queue/JobListModel.h"

#include "foundation/texts/Texts.h"

namespace {

constexpr const char* kCaptions[JobListRow::kColumns] = {
    "#10031", "#11091", "#10151", "#10000", "#10003", "#10005", "#11092", "#7562", "#7512"};
constexpr int kImages = 7;

}

void TJobListModel::Show(const JobListRows& rows)
{
    QHash<int, int> places;
    places.reserve(qsizetype(m_rows.size()));
    for (int i = 0; i < int(m_rows.size()); ++i)
        places.insert(m_rows[i]->id, i);

    JobListRows added;
    for (const auto& row : rows) {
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
    m_rows.insert(m_rows.begin(), added.rbegin(), added.rend());
    endInsertRows();
}

void TJobListModel::RemoveIf(const std::function<bool(const JobListRow&)>& condition)
{
    for (int end = int(m_rows.size()); end > 0;) {
        int first = end;
        while (first > 0 && condition(*m_rows[first - 1]))
            --first;
        if (first < end) {
            beginRemoveRows({}, first, end - 1);
            m_rows.erase(m_rows.begin() + first, m_rows.begin() + end);
            endRemoveRows();
        }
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
    if (role == Qt::DisplayRole || role == Qt::ToolTipRole)
        return m_rows[index.row()]->texts[index.column()];
    if (role == Qt::TextAlignmentRole && index.column() == kImages)
        return QVariant(Qt::AlignRight | Qt::AlignVCenter);
    return {};
}

QVariant TJobListModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation == Qt::Horizontal && role == Qt::DisplayRole)
        return Translated(QLatin1String(kCaptions[section]));
    return {};
}
