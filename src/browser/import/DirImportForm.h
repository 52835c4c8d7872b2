// A whole folder goes into the image database, or to another station.
#pragma once

#include "import/DirectoryJob.h"

#include <QDialog>

class QCheckBox;
class QComboBox;
class QDateEdit;
class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QProgressBar;
class QPushButton;
class QRadioButton;

class TDirImportForm : public QDialog
{
    Q_OBJECT
public:
    explicit TDirImportForm(QWidget* parent);
    ~TDirImportForm() override;

    void reject() override;

protected:
    // Asks before another window closes that would take this one along.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QLayout* MakeSource();
    QLayout* MakeTarget();
    QLayout* MakeFooter();

    void ChooseFolder();
    void SetFolder(const QString& folder);
    void Scan();
    void Start();
    void ShowState(); // of the job
    void UpdateControls(const DirectoryJobState& state);
    bool MayEnd() const; // asks while something runs
    void SaveSettings() const;

    TDirectoryJob m_job;
    bool m_isScanning = false;
    QString m_scannedFolder; // the folder as the user had written it when it was scanned

    QLineEdit* m_folder;
    QComboBox* m_mask;
    QCheckBox* m_withSubfolders;
    QCheckBox* m_onlySince;
    QDateEdit* m_since;
    QRadioButton* m_toDatabase;
    QRadioButton* m_toStation;
    QComboBox* m_stations;
    QCheckBox* m_writesLog;
    QLabel* m_count;
    QPlainTextEdit* m_log;
    QProgressBar* m_progress;
    QLabel* m_speed;
    QLabel* m_file;
    QPushButton* m_start;
    QPushButton* m_cancel;
    QWidget* m_inputs; // can't be changed while something runs
};

void ShowDirImport(QWidget* parent);
