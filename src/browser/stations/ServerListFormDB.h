#pragma once

#include "database/records/Stations.h"

#include <QDialog>

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QSpinBox;
class QTreeWidget;

// The list of DICOM stations, and the fields of the one that is added or changed. What is saved or deleted is
// so for all workstations at once.
class TServerListFormDB : public QDialog
{
    Q_OBJECT
public:
    explicit TServerListFormDB(QWidget* parent = nullptr);

    // While a station is edited, Escape only leaves its fields.
    void reject() override;

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    QWidget* MakeList();
    QWidget* MakeFields();
    QLayout* MakeFooter();

    // Reads the stations again. The station with that id is selected, else the line that was.
    void Refresh(int selectedID = -1);
    const TServerEntryDB* GetSelected() const;

    void Add();
    void Edit();
    void Delete();
    void Save();
    void Cancel();

    void BeginEdit(const TServerEntryDB& station);
    void EndEdit();
    void ShowStation(const TServerEntryDB& station);
    TServerEntryDB GetInput() const;
    // Tells what is wrong with the input.
    bool Check();
    void UpdateButtons();
    void UpdateProtocolFields();

    std::vector<TServerEntryDB> m_stations;
    std::optional<TServerEntryDB> m_edited; // the station as it was before; nothing while none is edited

    QTreeWidget* m_list;
    QPushButton* m_add;
    QPushButton* m_edit;
    QPushButton* m_delete;
    QPushButton* m_save;
    QPushButton* m_cancel;
    QLabel* m_status;

    QWidget* m_fields;
    std::vector<QWidget*> m_dicomFields;
    std::vector<QWidget*> m_emailFields;
    QLineEdit* m_description;
    QLineEdit* m_aeTitle;
    QComboBox* m_group;
    QComboBox* m_protocol;
    QLineEdit* m_hostname;
    QSpinBox* m_port;
    QLineEdit* m_email;
    QLineEdit* m_key;
    QComboBox* m_encryption;
    QComboBox* m_compression;
    QCheckBox* m_compressionChoosable;
    QComboBox* m_anonymization;
    QCheckBox* m_anonymizeChoosable;
};

// Lets the user maintain the stations.
void ShowStationList(QWidget* parent);
