// To whom new images go: the patient whom the window shows, and one of his studies.
#pragma once

#include "acquisition/run/ScanOrder.h"
#include "foundation/services/Throttle.h"
#include "frame/config/ConfigBase.h"
#include "interfaces/DataContainer.h"
#include "platform/Worker.h"

#include <QPointer>
#include <QWidget>

class QComboBox;
class QLabel;
class TPicIndex;

// Whether today's images shall come into that study. When it is of another day, the user is asked once.
bool IsStudyMeant(const ScanOrder& order);

// Part of panels that acquire images.
class TStudyChooser : public QWidget, private IDataContainerEvents, private IConfigChangeNotification
{
    Q_OBJECT
public:
    explicit TStudyChooser(QWidget* parent);
    ~TStudyChooser() override;

    bool HasStudy() const { return m_found && !m_hasTurned; }
    // The window shows nobody, but the patient list has selected somebody: AskOrder finds out about him.
    bool MayHaveStudy() const;
    // Nothing without a stored study, nor while the user has just turned to another one.
    std::optional<ScanOrder> MakeOrder() const;
    // Whether the user has chosen the patient of that order, and nobody else may be meant.
    bool IsSure(const ScanOrder& order) const;
    // The order for images that are to be made now. The user is asked when it isn't sure whom he means; whom
    // he names is the current patient from then on.
    std::optional<ScanOrder> AskOrder() const;
    // Nothing happens when the list hasn't got that study.
    void Choose(const QString& studyInstanceUID);
    // Loads the studies of the patient again, in the background.
    void Refresh() { m_follow.Request(); }

Q_SIGNALS:
    void Changed();
    void StudyPicked(); // by the user, who has entered another study or chosen it in the list

protected:
    bool event(QEvent* event) override;

private:
    void StudyAdded(const std::shared_ptr<TStudy>& study, int) override;
    void InstancesChanged(TSeries& series) override;
    void PatientRequested(const std::shared_ptr<TPatient>&) override;
    void ConfigurationChanged(TConfigBase&, const QString&) override { Refresh(); }

    // False when the study that the user has turned to isn't stored, or was deleted since. The list names
    // another one then.
    bool HasCurrentStudy() const;
    void Follow();
    void ShowStudies(int patientKey, const std::optional<StudiesOfPatient>& found);
    ScanOrder MakeOrder(const StudiesOfPatient& found, const TDBStudy& study) const;

    QLabel* m_patient;
    QComboBox* m_studyList;
    QPointer<TPicIndex> m_index;
    std::optional<StudiesOfPatient> m_found;
    int m_patientKey = -1;    // of the patient in the window, whose name may have been corrected since
    int m_currentStudy = -1;  // the study that was current when the list was filled
    bool m_hasTurned = false; // the user has turned to another study since the list was filled
    QString m_followed;       // the UID of the study that the user had turned to when one was chosen
    TThrottle m_follow{[this] { Follow(); }, 100};
    std::vector<Subscription> m_subscriptions;
    int m_search = 0; // counts the searches: only the answer to the last one is shown
    TWorker<std::function<void()>> m_searches{QStringLiteral("StudyChooser"),
        [](const std::function<void()>& job, const std::stop_token&) { job(); }};
};
