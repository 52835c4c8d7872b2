// The patient list of a viewer window: finds studies in the image database, on other DICOM nodes and on
// discs, and opens them in that window.
#pragma once

#include "browser/list/DataSelector.h"
#include "browser/query/FindSearchOptions.h"
#include "browser/query/StudyReports.h"
#include "database/store/StoreChanges.h"
#include "foundation/services/Throttle.h"
#include "foundation/texts/TextNumbers.h"
#include "frame/config/ConfigBase.h"

#include <QDialog>

class IViewerWindow;
class QCheckBox;
class QComboBox;
class QPushButton;
class QRadioButton;
class QSplitter;
class QStackedWidget;
class QTabBar;
class QToolButton;
class TListCommands;
class TOldPatientsPage;
class TPicList;
class TSearchFields;
enum class FieldSet;

class TQueryDlgForm : public QDialog, private IConfigChangeNotification, private IStoreListener
{
    Q_OBJECT
public:
    // Without a parent it doesn't stay above its window.
    TQueryDlgForm(IViewerWindow& window, QWidget* parent);
    ~TQueryDlgForm() override;

    void BringToFront();
    void ShowAndSearch();
    void ShowDisc();

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    enum PageIndex
    {
        Local,
        Remote,
        Disc,
        Old // of another product; without a list of ours
    };
    // A list with the thumbnails of its focused study, and what can be done with its rows.
    struct Page
    {
        TDataSelector* list = nullptr;
        TPicList* strip = nullptr;
        QSplitter* splitter = nullptr;
        QWidget* choice = nullptr; // of the database, node or disc
        QCheckBox* closesLoaded = nullptr;
        QPushButton* retrieve = nullptr;
        bool lacksImages = false;                        // after one of several retrieves that run at once
        std::optional<TFindSearchOptions> searched = {}; // what is listed was found by these
    };

    void MakeLocalPage();
    void MakeRemotePage();
    void MakeDiscPage();
    void MakeOldPage();
    void MakePage(PageIndex index, text::Number caption, BrowserID id, const std::vector<QWidget*>& buttons);
    QWidget* MakeStrip(Page& page, bool isLocal);
    QWidget* MakeTop();
    QWidget* MakeFields();
    QToolButton* MakeFieldsMenu();

    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;
    void ApplyPatientListConfig();

    void ImagesChanged() override { m_refresh.Request(); }

    void ShowPage(int index);
    void ShowFields(FieldSet set);
    void Search();
    SearchTarget TargetOf(int index) const;
    void UpdateList(int index);
    void RefreshDatabase();
    void SearchEnded(PageIndex index);
    void ShowOutcome();
    void RetrieveEnded(PageIndex index, bool isComplete);
    bool HasUserTurnedFrom(PageIndex index) const;
    void ShowStatus(const QString& text);

    void OpenDatabase();
    void ChooseDatabase(int index);
    void LoadGroups();
    void LoadStations();
    void OpenStation();
    void EditStations();
    void SelectDisc();
    void OpenDisc();
    void FindDiscReport();
    void ShowDiscReport();

    IViewerWindow& m_window;
    TListCommands* m_commands; // of the local page
    QTabBar* m_tabs;
    QStackedWidget* m_choices;
    TSearchFields* m_fields;
    QPushButton* m_clear;
    QStackedWidget* m_stack;
    QLabel* m_status;
    std::array<Page, 3> m_pages;

    TOldPatientsPage* m_oldPatients = nullptr;

    QComboBox* m_databases;
    QComboBox* m_groups;
    QComboBox* m_stations;
    std::optional<DicomNode> m_node; // that is searched
    QRadioButton* m_toDatabase;
    QComboBox* m_discs;
    std::optional<TStudyReports> m_reports; // of the disc, once a study was chosen
    QString m_report;                       // the file for the chosen study
    QPushButton* m_showReport;
    QTimer m_others; // no other workstation tells what it has changed
    TThrottle m_refresh;
    QString m_outcome; // of the last search in the image database
    std::vector<Subscription> m_subscriptions;
};
