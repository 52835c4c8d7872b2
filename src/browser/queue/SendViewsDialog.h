#pragma once

#include "browser/queue/SendConfirmDialog.h"
#include "export/UidMapper.h"
#include "interfaces/ViewItem.h"

#include <QTimer>

class QProgressBar;
class TDicomObject;

struct SendParameters
{
    TServerEntryDB station;
    JobPriority priority = JobPriority::Medium;
    JobProtocol protocol;
    QString anonymizerKey;
    DicomExportOptions options;
};

// Renders views into new DICOM objects and puts each into the send queue, and shows how far it has come.
// Views that can't be sent don't keep the others back: they are named at the end.
class TSendViewsDialog : public QDialog
{
    Q_OBJECT
public:
    TSendViewsDialog(
        std::vector<std::shared_ptr<IViewItem>> views, const SendParameters& parameters, QWidget* parent);

    const QStringList& GetProblems() const { return m_problems; }

private:
    void SendNext();
    void Send(const std::shared_ptr<IViewItem>& view);
    void AddJob(const TDicomObject& image, const QString& path);

    const std::vector<std::shared_ptr<IViewItem>> m_views;
    const SendParameters m_parameters;
    TUidMapper m_series; // all images of a series go into one new series
    std::size_t m_next = 0;
    QStringList m_problems;
    QProgressBar* m_progress;
    QTimer m_timer;
};
