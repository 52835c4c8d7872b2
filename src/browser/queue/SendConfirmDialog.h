#pragma once

#include "database/records/Stations.h"
#include "frame/config/ExportProfiles.h"
#include "routing/queue/SendJob.h"

#include <QDialog>

class QComboBox;
class QLabel;
class QPushButton;
class QRadioButton;

// What the dialog asks for.
enum class SendQuestion
{
    Studies,    // as stored
    Views,      // as displayed, with an export profile
    ChosenViews // also whether only the selected ones
};

// Letters in a picture stay when it is sent anonymously: asks when some images are of a kind that often has
// some. False when the user doesn't go on.
bool ConfirmLetters(JobProtocol& protocol, bool mayHaveLetters);

// Asks where images go and how. Stations that get their images by e-mail need a queue to choose them.
class TSendConfirmDialog : public QDialog
{
    Q_OBJECT
public:
    TSendConfirmDialog(SendQuestion question, bool hasQueue, QWidget* parent);

    void ShowCounts(std::size_t selected, std::size_t all); // of chosen views

    // False when the user cancels. Either way the group and the station are proposed the next time.
    bool Execute();

    // Raises EAbort when the station is gone meanwhile.
    TServerEntryDB GetStation() const;
    JobPriority GetPriority() const;
    JobProtocol GetProtocol() const;
    // One for all that is sent now: images of a patient stay together. Empty when they keep their names.
    QString GetAnonymizerKey() const;
    bool SendSelectedOnly() const;
    DicomExportOptions GetExportOptions() const;

private:
    QLayout* MakeFields();
    QWidget* MakeProfiles();
    QLayout* MakeButtons();
    void FillGroups();
    void ShowGroup();
    void ShowStation();
    bool CanSendTo(const TServerEntryDB& station) const;

    const bool m_hasQueue;
    const QString m_anonymizerKey;
    std::vector<TServerEntryDB> m_stations;
    QComboBox* m_group;
    QComboBox* m_station;
    QComboBox* m_priority;
    QLabel* m_compressionLabel;
    QComboBox* m_compression;
    QLabel* m_anonymizationLabel;
    QComboBox* m_anonymization;
    bool m_staysAnonymous = false; // the user wants it himself
    QRadioButton* m_sendSelected;
    QRadioButton* m_sendAll;
    QPushButton* m_send;
};
