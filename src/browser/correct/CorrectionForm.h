// What the dialogs that correct patients and studies have in common.
#pragma once

#include "browser/correct/OpenImages.h"
#include "database/correct/Corrections.h"

#include <QDialog>

#include <thread>

class QLabel;
class QProgressBar;
class QPushButton;

// The work runs in a thread of its own, and the dialog shows how far it is. It closes when all is done; after
// an error it tells the user and stays open. To cancel stops the work, which then has changed nothing; it
// isn't offered any more while the changes are being saved.
class TCorrectionForm : public QDialog
{
    Q_OBJECT
public:
    TCorrectionForm(IViewerWindow& window, QWidget* parent);
    ~TCorrectionForm() override;

    void reject() override;

protected:
    // Above the buttons; greyed while the work runs.
    void SetContent(QWidget* content, const QString& hint = {});
    // Called when the user presses the button that saves, or Enter.
    virtual void Save() = 0;
    void EnableSave(bool isEnabled);

    // Does the work in the thread. Images on display that it concerns are closed before, and loaded again
    // afterwards.
    void Run(std::function<void(const TCorrection&)> work, StoredFiles files,
        const TSqlFilter& stored = TSqlFilter());

private:
    // The news are sentences for the user about what wasn't corrected.
    void End(const QString& problem, const QStringList& news);
    void ShowRunning(bool isRunning);

    IViewerWindow& m_window;
    const ImageDatabase m_database; // from which the dialog has its records
    QWidget* m_content = nullptr;
    QLabel* m_hint;
    QProgressBar* m_progress;
    QPushButton* m_save;
    QPushButton* m_cancel;
    std::function<void()> m_reopen;
    std::jthread m_thread; // stands last, since the thread uses all other members
};
