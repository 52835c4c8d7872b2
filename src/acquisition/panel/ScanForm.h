// The panel "Scan": new images from the scanner, and the end of the study that they belong to.
#pragma once

#include "acquisition/run/ScanOrder.h"
#include "foundation/services/Throttle.h"
#include "foundation/texts/TextNumbers.h"
#include "frame/config/ConfigBase.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"
#include "interfaces/DataContainer.h"
#include "platform/Worker.h"

#include <QElapsedTimer>
#include <QPointer>

class QComboBox;
class QGridLayout;
class QLabel;
class QMenu;
class QPushButton;
class QToolButton;
class TMakroPages;
class TPicIndex;
enum class SideMarker;

// New images belong to the patient whom the window shows, and to the study that is chosen here.
class TScanForm : public TExtForm, private IDataContainerEvents, private IConfigChangeNotification
{
    Q_OBJECT
public:
    explicit TScanForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;
    bool event(QEvent* event) override;

private:
    void StudyAdded(const std::shared_ptr<TStudy>&, int) override { m_follow.Request(); }
    void PatientRequested(const std::shared_ptr<TPatient>&) override { m_follow.Request(); }
    void ConfigurationChanged(TConfigBase&, const QString&) override { m_follow.Request(); }

    QToolButton* AddButton(const char* icon, text::Number hint, void (TScanForm::*press)());
    void AddMarker(SideMarker marker, text::Number hint);

    // The patient of the window, whose studies are looked for in the background.
    void Follow();
    void ShowStudies(const std::optional<StudiesOfPatient>& found);
    void UpdateButtons();
    std::optional<ScanOrder> MakeOrder() const; // nothing without a stored study

    void ScanOrCancel();
    void FillBackups(QMenu& menu);
    void EditHeaderOfScan();
    void DeleteImage();
    void SendAndStore();
    void CloseStudy();

    QLabel* m_patient;
    QComboBox* m_studyList;
    QPushButton* m_scan;
    QToolButton* m_backups;
    TMakroPages* m_makros;
    QGridLayout* m_tools;
    QToolButton* m_header;
    QToolButton* m_delete;
    QPushButton* m_send;
    QPushButton* m_close;
    std::vector<QToolButton*> m_markers;
    std::shared_ptr<IViewItem> m_view;

    QPointer<TPicIndex> m_index;
    std::optional<StudiesOfPatient> m_found;
    QString m_followed; // the UID of the study that the user had turned to when one was chosen
    TThrottle m_follow{[this] { Follow(); }, 100};
    std::vector<Subscription> m_subscriptions;
    int m_search = 0; // the last one counts
    QElapsedTimer m_sinceStart;
    TWorker<std::function<void()>> m_searches{
        QStringLiteral("ScanPanel"), [](const std::function<void()>& job, const std::stop_token&) { job(); }};
};

Panel ScanPanel();
