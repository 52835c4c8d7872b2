#pragma once

#include "database/store/CopyImages.h"
#include "platform/Worker.h"

#include <QDialog>

class QComboBox;
class QLabel;
class QProgressBar;
class QPushButton;

// Copies studies, series or images from the current database into another one that the user chooses.
class TMoveToDatabaseForm : public QDialog
{
    Q_OBJECT
public:
    explicit TMoveToDatabaseForm(const std::vector<TImageKeys>& items, QWidget* parent = nullptr);
    ~TMoveToDatabaseForm() override;

    // Returns when the user closes it.
    static void Execute(const std::vector<TImageKeys>& items, QWidget* parent);

protected:
    void reject() override; // ends a run first

private:
    void CheckTarget();
    void Start();
    void Run(const TDatabaseItem& target);
    void Ended(const CopiedImages& result, const QString& error);
    void ShowItem(const TImageKeys& item, int percent);

    const std::vector<TImageKeys> m_items;
    std::vector<TDatabaseItem> m_targets;
    QComboBox* m_choice;
    QLabel* m_status;
    QProgressBar* m_progress;
    QPushButton* m_start;
    bool m_isRunning = false;
    std::stop_source m_stop;
    TWorker<TDatabaseItem> m_worker{
        QStringLiteral("CopyStudies"), [this](const TDatabaseItem& target, std::stop_token) { Run(target); }};
};
