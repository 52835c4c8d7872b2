#pragma once

#include "browser/retrieves/LateImages.h"
#include "foundation/identity/ImagedPatient.h"
#include "interfaces/DataItem.h"

#include <QDialog>

class QCheckBox;
class QPushButton;
class QVBoxLayout;
struct DiscSettings;
struct PatientDisc;
class TCollectedFiles;

// Collects images for a patient's disc, from viewer windows and of files that are dropped here, and makes the
// disc. It stays open beside the images.
class TCreatePatientMediumForm : public QDialog
{
    Q_OBJECT
public:
    explicit TCreatePatientMediumForm(QWidget* parent);

    // Asks the user when the list has images of others. Of the studies all images are listed, also those that
    // come later.
    void AddItems(
        const std::vector<std::shared_ptr<IDataItem>>& items, const std::vector<OpenedStudy>& studies = {});
    void AddFiles(const QStringList& fileNames);

protected:
    void showEvent(QShowEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    struct File
    {
        QString name;
        ImagedPatient patient;
        QString sopClassUID;
        QString sopInstanceUID;
        QString transferSyntaxUID;
    };

    QLayout* MakeSwitches();
    QLayout* MakeButtons();
    void Update();
    void ShowViewer();
    void ShowJobs();
    void Collect(std::vector<File> files, bool areTemporary, const std::vector<OpenedStudy>& studies = {});
    bool JoinPatients(const std::vector<File>& files);
    PatientDisc MakeDisc(const DiscSettings& settings);
    void Create();

    TCollectedFiles* m_files;
    std::vector<ImagedPatient> m_patients; // whose images are listed
    QCheckBox* m_copiesViewer;
    QCheckBox* m_encrypts;
    QCheckBox* m_clears;
    QVBoxLayout* m_jobs; // discs that are being written
    QPushButton* m_clear;
    QPushButton* m_create;
};

// Shows the only window of this kind.
TCreatePatientMediumForm& ShowPatientMediumForm(QWidget* parent);
