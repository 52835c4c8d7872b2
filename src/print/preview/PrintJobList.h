#pragma once

#include <QStringList>
#include <QTreeWidget>

#include <functional>

struct PrintJobRow
{
    QString key;
    QStringList texts; // job, patient, ID, pages, created, status, priority, error

    bool operator==(const PrintJobRow&) const = default;
};

// The jobs of a film printer, or of one of the operating system.
class TPrintJobList : public QTreeWidget
{
    Q_OBJECT
public:
    explicit TPrintJobList(QWidget* parent = nullptr);

    // Rows that stay keep their selection.
    void ShowJobs(const std::vector<PrintJobRow>& rows);
    QStringList GetSelected() const; // keys

private:
    std::vector<PrintJobRow> m_rows;
};
