// What the user does with the studies of the image database, besides looking at them.
#pragma once

#include "browser/rows/StudyRows.h"
#include "foundation/texts/TextNumbers.h"
#include "interfaces/DataBase.h"

#include <QTimer>

class IViewerWindow;
class TDBPatient;
class TDataSelector;
class TPicList;

// The context menu of the list, and what follows the selection: the patient that new images belong to, when
// the user has picked him, and the file by which another program knows what is selected.
class TListCommands : public QObject
{
    Q_OBJECT
public:
    TListCommands(TDataSelector& list, TPicList& strip, IViewerWindow& window);

    void NewPatient();
    // These commands belong to the buttons beside the thumbnails.
    void EditSeriesComment();
    void StartPlanning();
    void StartRenderer();
    void StartExternalProgram();
    void ExportSeries();

Q_SIGNALS:
    void Changed(); // rows are no longer as they were found
    void PatientCorrected(const QString& lastName, const QString& firstName, const QString& patientID);
    void PatientWanted(const QString& lastName, const QString& firstName, const QString& patientID,
        QDate birthDate = {}); // of one who has no ID

private:
    enum class Needs
    {
        Nothing,
        Rows,
        Patient, // a single row
        Study,   // likewise, of a study or below it
        WholeStudy
    };
    struct Entry
    {
        text::Number caption;
        const char* icon;
        Needs needs;
        void (TListCommands::*run)();
    };
    static const std::vector<std::vector<Entry>>& Groups();

    void ShowMenu(const QPoint& position);
    bool Has(Needs needs) const;
    // The state of the single selected study, else -1. Raises when the database has no such row any more.
    int CheckSelected();

    void SetState(int state);
    void ShowStudiesOfPatient();
    void WantPatientWithoutID(const TDBPatient& patient);
    void EditPatient();
    void EditStudy();
    void AddStudy();
    void MoveStudy();
    void Delete();
    void CopyToDatabase();
    void Export();
    void NewReport();

    TImageCallback CollectForExport(const std::vector<TStudyRows::Choice>& rows);

    // What the single selected row is; nothing for several.
    TImageKeys GetSelected() const;
    QStringList FindSeriesFiles() const;
    bool IsChosen(const TImageKeys& keys) const;
    void SelectionRests();

    TDataSelector& m_list;
    TPicList& m_strip;
    IViewerWindow& m_window;
    QTimer m_rest;
    // No images were loaded when the selection changed, so that it may decide whose new images are. Images of
    // the selected study itself may be there by the time it rests.
    bool m_isFollowed = true;
};
