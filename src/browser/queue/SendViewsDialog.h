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

// Renders views into new DICOM objects, which leave together: one job of the send queue for each patient.
// Shows how far it has come; when the user cancels, nothing is sent. Views that can't be sent don't keep the
// others back: they are named at the end.
class TSendViewsDialog : public QDialog
{
    Q_OBJECT
public:
    TSendViewsDialog(
        std::vector<std::shared_ptr<IViewItem>> views, const SendParameters& parameters, QWidget* parent);
    ~TSendViewsDialog() override;

    const QStringList& GetProblems() const { return m_problems; }

private:
    struct Pictures
    {
        TImageKeys patient;
        QString folder;
        int count = 0;
    };

    void TakeNext();
    void Render(const std::shared_ptr<IViewItem>& view);
    Pictures& PicturesOf(const TDicomObject& image);
    void AddJobs();
    void AddJob(const Pictures& pictures);

    const std::vector<std::shared_ptr<IViewItem>> m_views;
    const SendParameters m_parameters;
    TUidMapper m_series; // all images of a series go into one new series
    std::size_t m_next = 0;
    std::vector<Pictures> m_pictures; // that aren't in the queue yet
    QStringList m_problems;
    QProgressBar* m_progress;
    QTimer m_timer;
};
