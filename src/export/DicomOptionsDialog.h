#pragma once

#include "frame/config/ExportProfiles.h"

#include <QDialog>

class QCheckBox;
class QComboBox;

// Asks what of the displayed images goes into exported DICOM files. Changes hold until the program ends.
class TDICOMExportOptionsDialog : public QDialog
{
    Q_OBJECT
public:
    // Companion files are for patient discs: other programs would take them for images.
    TDICOMExportOptionsDialog(DicomExportProfile& profile, bool hasCompanionFiles, QWidget* parent);

    void accept() override;

private:
    QWidget* MakeOrientation();

    DicomExportProfile& m_profile;
    std::vector<std::pair<QCheckBox*, bool DicomExportOptions::*>> m_boxes;
    QCheckBox* m_topBottom;
    QCheckBox* m_leftRight;
    QComboBox* m_turn;
    QCheckBox* m_companionFiles;
};
