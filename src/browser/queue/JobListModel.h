#pragma once

#include <QAbstractTableModel>

#include <array>

struct JobListRow
{
    static constexpr int kColumns = 9;
    static constexpr int kStatusInformation = 8;

    int id = 0;
    // Status, receiver, priority, patient name and ID, study date, start, images, status information
    std::array<QString, kColumns> texts;

    bool operator==(const JobListRow&) const = default;
};
// Made in a thread, they change hands quickly however many there are.
using JobListRows = std::vector<std::shared_ptr<const JobListRow>>;

// Jobs as lists show them. New ones come at the top.
class TJobListModel : public QAbstractTableModel
{
    Q_OBJECT
public:
    using QAbstractTableModel::QAbstractTableModel;

    // Rows that are there are changed, the others come one after the other at the top.
    void Show(const JobListRows& rows);
    // Removes the rows for which the condition holds.
    void RemoveIf(const std::function<bool(const JobListRow&)>& condition);
    void Clear();

    const JobListRow& GetRow(int index) const { return *m_rows[index]; }

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    JobListRows m_rows;
};
