#pragma once

#include <QDialog>

#include <functional>

class TExportRun;

// Shows how far a run has come until it has ended. Cancel ends it sooner.
class TExportProgress : public QDialog
{
    Q_OBJECT
public:
    TExportProgress(TExportRun& run, int count, QWidget* parent);

    void reject() override;

private:
    TExportRun& m_run;
};

// Starts the run, waits until it has ended while the windows stay alive, and tells what is missing. False
// when something is, or when the user has cancelled.
bool RunExport(TExportRun& run, int count, std::function<void()> work, QWidget* parent);
