#pragma once

#include "export/ExportRun.h"
#include "foundation/identity/ImagedPatient.h"
#include "interfaces/DataBase.h"

#include <QDialog>

class QLabel;
class QLineEdit;
class QPushButton;
class TCollectedFiles;

// Copies stored images into a folder as DICOM files named after their patients. It stays open beside the
// patient list, which adds one selection after the other.
class TImageExportDialog : public QDialog
{
    Q_OBJECT
public:
    explicit TImageExportDialog(QWidget* parent);

    TCollectedFiles& GetFiles() { return *m_files; }

private:
    QLayout* MakeFolder();
    QLayout* MakeButtons();
    void UpdateButtons();
    void ChooseFolder();
    void Export();

    TCollectedFiles* m_files;
    QLineEdit* m_folder;
    QPushButton* m_clear;
    QLabel* m_result; // of the last export
    QPushButton* m_export;
};

// Shows the only window of this kind before the others, to collect images of these patients. Null when the
// user doesn't want them in its list.
TImageExportDialog* ShowImageExport(QWidget* parent, const std::vector<ImagedPatient>& patients);
