/*
 * Lists the studies of the patient whom the window shows and makes scan orders from the chosen
 * one. Follow queues a search for the studies, and ShowStudies puts its result into the list in
 * the main thread; the counter m_search turns away results that are out of date. MakeOrder tells
 * the choice without a question, whereas AskOrder asks when patient or study is in doubt and then
 * brings the viewer to the study. What the user has agreed to is kept by study UID for the whole
 * program, so all choosers share it.
 */
#include "acquisition/panel/StudyChooser.h"

#include "acquisition/AcquisitionTexts.h"
#include "browser/correct/PatientCommands.h"
#include "data/container/CurrentPatient.h"
#include "data/container/DataContainer.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "viewer/index/PicIndex.h"
#include "viewer/index/PicIndexForm.h"
#include "viewer/index/WindowOf.h"

#include <QComboBox>
#include <QLabel>
#include <QVBoxLayout>

namespace {

QString NameOf(const TDBStudy& study)
{
    const QString date = DateToDisplayText(study.studyDate);
    return study.studyDescription.isEmpty() ? date
                                            : QStringLiteral("%1, %2").arg(study.studyDescription, date);
}

// The current one comes first.
QStringList GetOpenStudies(int patientKey)
{
    QStringList studies;
    // The current study may be listed twice, as the patient's own studies can hold it, too.
    if (GetDataContainer2().GetCurrentPatientKey() == patientKey)
        studies << GetIDService().GetStudyUID(GetDataContainer2().GetCurrentStudyKey());
    if (const auto patient = GetDataContainer2().GetPatientsList().Find(patientKey))
        for (const auto& study : patient->GetReadAccess())
            studies << GetIDService().GetStudyUID(study->GetKey());
    return studies;
}

QString NameOf(const TDBPatient& patient)
{
    return PatientToDisplayText(patient.GetIdentity(), patient.birthDate);
}

// Without an ID and a date of birth nobody knows whether several studies are of one patient.
bool MayBeSeveral(const TDBPatient& patient)
{
    // Either of the two is enough to tell him apart; an ID of blanks counts as none.
    return patient.patientID.trimmed().isEmpty() && !patient.birthDate.isValid();
}

struct Agreement
{
    QDate day;
    std::optional<int> several; // the key of a patient who may be several
};

// What the user has agreed to, by the UIDs of the studies.
QHash<QString, Agreement>& MeantStudies()
{
    static QHash<QString, Agreement> studies;
    return studies;
}

// The user has opened or entered a study: if its patient may be several, another one of them may have come.
void ForgetOthers(const NodeKeys& study)
{
    // If studies A and B were agreed to for patient key 7, opening B forgets A and keeps B.
    // Agreements without a key in several never match and stay.
    MeantStudies().removeIf([&](const auto& meant) {
        return meant.value().several == study.patient
            && GetIDService().GetStudyKey(meant.key()) != study.study;
    });
}

bool AskFor(const ScanOrder& order, const QString& remark = {})
{
    if (!AskOkCancel(Text(text::NewImagesFor).arg(NameOf(order.patient), NameOf(order.study)) + remark))
        return false;
    // Noted only after the user has agreed. For a patient who may be several, the key is kept as
    // well, as ForgetOthers finds the agreement by it.
    const QString& uid = order.study.studyInstanceUID;
    Agreement& agreement = MeantStudies()[uid] = {QDate::currentDate(), {}};
    if (MayBeSeveral(order.patient))
        agreement.several = ExpectPatient({order.patient.GetIdentity(), {}}, GetIDService().GetStudyKey(uid));
    return true;
}

// Asks once a day, unless ForgetOthers comes between.
bool IsAgreed(const ScanOrder& order)
{
    // A study that isn't in the table gives an invalid date, which never equals today, so it is
    // asked about.
    return MeantStudies().value(order.study.studyInstanceUID).day == QDate::currentDate() || AskFor(order);
}

// The study that the patient list has selected, as it is stored.
std::optional<std::pair<StudiesOfPatient, TDBStudy>> FindLookedUp()
{
    const auto lookedUp = GetLookedUp();
    if (!lookedUp || !lookedUp->GetPatient())
        return {};
    try {
        // The result is searched for the selected study, as the patient may still be stored while
        // the study is gone.
        StudiesOfPatient found = FindStudies(*lookedUp->GetPatient(), {lookedUp->GetStudyInstanceUID()});
        for (const TDBStudy& study : found.studies)
            if (study.studyInstanceUID == lookedUp->GetStudyInstanceUID())
                return std::pair(found, study);
    } catch (const EAbort&) {
        // The patient was deleted or corrected since.
    }
    return {};
}

}

bool IsStudyMeant(const ScanOrder& order)
{
    // A study that isn't of another day passes without a question.
    return !IsOfAnotherDay(order.study) || IsAgreed(order);
}

TStudyChooser::TStudyChooser(QWidget* parent)
    : QWidget(parent)
    , m_patient(new QLabel(this))
    , m_studyList(new QComboBox(this))
{
    // By default a label guesses the format, and a name with angle brackets could be taken for
    // markup.
    m_patient->setTextFormat(Qt::PlainText);
    m_patient->setWordWrap(true);
    m_studyList->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_studyList->setToolTip(Text(text::StudyOfNewImages));
    // The combo box sends this signal for a choice by the user, not for setCurrentIndex. Changed
    // is connected first, so its listeners are up to date when StudyPicked comes.
    connect(m_studyList, &QComboBox::activated, this, &TStudyChooser::Changed);
    connect(m_studyList, &QComboBox::activated, this, &TStudyChooser::StudyPicked);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_patient);
    layout->addWidget(m_studyList);

    if (const auto container = FindService<IDataContainer2>())
        m_subscriptions.push_back(container->AddEventSink(this));
    m_subscriptions.push_back(MultiDatabaseConfig().Attach(this));
    m_patient->setText(Text(text::NoStoredPatient));
    m_studyList->setEnabled(false);
}

// What a search finds while the thread ends concerns nobody: the panel around is half gone.
TStudyChooser::~TStudyChooser()
{
    ++m_search;
    m_searches.Stop();
}

// Patients and studies are corrected in other windows.
bool TStudyChooser::event(QEvent* event)
{
    const bool isHandled = QWidget::event(event);
    // Follow does nothing while the chooser is hidden, so showing it has to catch up.
    if (event->type() == QEvent::Show || event->type() == QEvent::WindowActivate)
        Refresh();
    return isHandled;
}

void TStudyChooser::StudyAdded(const std::shared_ptr<TStudy>& study, int)
{
    ForgetOthers(study->GetKeys());
    Refresh();
}

// Also told when the user opens a study again that is loaded already.
void TStudyChooser::InstancesChanged(TSeries& series)
{
    ForgetOthers(series.GetKeys());
}

// The list still has the former study until the search has ended.
void TStudyChooser::PatientRequested(const std::shared_ptr<TPatient>&)
{
    // m_currentStudy is the study at the last ShowStudies, so a request for the same one changes
    // nothing here.
    if (GetDataContainer2().GetCurrentStudyKey() != m_currentStudy) {
        ForgetOthers({.patient = GetDataContainer2().GetCurrentPatientKey(),
            .study = GetDataContainer2().GetCurrentStudyKey()});
        // Remembered until the next ShowStudies, which may then report the study as picked.
        // Raising the counter discards a search that began before the turn.
        m_hasTurned = true;
        ++m_search;
        Q_EMIT Changed();
    }
    Refresh();
}

void TStudyChooser::Follow()
{
    if (!isVisible())
        return;
    // The index is sought only while there is none, so PatientChanged isn't connected again at
    // each call.
    if (IViewerWindow* const window = m_index ? nullptr : WindowOf(this)) {
        m_index = FindPicIndex(*window);
        if (m_index)
            connect(m_index, &TPicIndex::PatientChanged, this, &TStudyChooser::Refresh);
    }
    const int key = m_index ? m_index->GetPatientKey() : -1;
    // Raised before the return below, too: a search still running for the former patient must not
    // fill the list again.
    const int search = ++m_search;
    if (key < 0)
        return ShowStudies(key, {});
    m_searches.Clear();
    // Patient and open studies are read here and copied into the task, so the search works on what
    // was current when it was queued.
    m_searches.Enqueue([=, this, self = QPointer(this), patient = GetIDService().GetPatient(key),
                           open = GetOpenStudies(key)] {
        std::optional<StudiesOfPatient> found;
        try {
            found = FindStudies(patient, open);
        } catch (const Exception&) {
            // The patient isn't stored here.
        }
        // self is tested first, because m_search belongs to the chooser, which may be gone by now.
        RunInMainThread([=, this] {
            if (self && search == m_search)
                ShowStudies(key, found);
        });
    });
}

void TStudyChooser::ShowStudies(int patientKey, const std::optional<StudiesOfPatient>& found)
{
    // Read before the list is cleared, which would lose it.
    const QString chosen = m_studyList->currentData().toString();
    // Compared with the former result, so it has to come before m_found is replaced. Another
    // number of studies counts as a change, and the current study is then chosen anew.
    const bool isSamePatient = found && m_found && found->patient.id == m_found->patient.id
        && found->studies.size() == m_found->studies.size();
    m_found = found;
    m_patientKey = patientKey;
    m_patient->setText(found ? NameOf(found->patient) : Text(text::NoStoredPatient));
    m_studyList->clear();
    for (const TDBStudy& study : found ? found->studies : std::vector<TDBStudy>())
        m_studyList->addItem(NameOf(study), study.studyInstanceUID);

    const IDataContainer2& container = GetDataContainer2();
    m_currentStudy = container.GetCurrentStudyKey();
    // The flag is reset whether or not the study was entered, so one turn is reported once at
    // most.
    const bool isEntered = std::exchange(m_hasTurned, false) && IsEntered(m_currentStudy);
    const bool isCurrent = found && container.GetCurrentPatientKey() == patientKey;
    const QString current =
        isCurrent ? GetIDService().GetStudyUID(container.GetCurrentStudyKey()) : QString();
    // A row of -1 means that the study isn't in the list.
    const int chosenRow = m_studyList->findData(chosen);
    const int currentRow = m_studyList->findData(current);
    if (!isSamePatient)
        m_followed.clear();
    // Who looks at an older study still acquires images for the newer one.
    const bool hasTurned =
        currentRow >= 0 && current != m_followed && (m_followed.isEmpty() || currentRow < chosenRow);
    // With row 0 chosen, opening the study in row 2 leaves the choice alone; with row 2 chosen,
    // opening the one in row 0 moves it there. If neither row is known, the first study is taken.
    if (found)
        m_studyList->setCurrentIndex(std::max(isSamePatient && !hasTurned ? chosenRow : currentRow, 0));
    // Noted even if the choice didn't move. Later refreshes then see no new turn and keep what the
    // user picks by hand.
    if (currentRow >= 0)
        m_followed = current;
    m_studyList->setEnabled(found.has_value());
    Q_EMIT Changed();
    // Only if the entered study is the selected one by now; otherwise a running scan would turn to
    // a study that the user hasn't entered.
    if (isEntered && currentRow >= 0 && m_studyList->currentIndex() == currentRow)
        Q_EMIT StudyPicked();
}

void TStudyChooser::Choose(const QString& studyInstanceUID)
{
    const int row = m_studyList->findData(studyInstanceUID);
    if (row < 0)
        return;
    // Setting the row by code doesn't send activated, so Changed is sent here. StudyPicked isn't
    // sent: this is no choice of the user.
    m_studyList->setCurrentIndex(row);
    Q_EMIT Changed();
}

std::optional<ScanOrder> TStudyChooser::MakeOrder() const
{
    const int row = m_studyList->currentIndex();
    // Until a search ends, the list still holds the former patient. No order is made then, as the
    // images would go to him.
    const bool isStillShown = m_index && m_index->GetPatientKey() == m_patientKey
        && GetDataContainer2().GetPatientsList().ContainsKey(m_patientKey);
    if (!HasStudy() || row < 0 || !WindowOf(this) || !isStillShown)
        return {};
    // The rows were added in the order of m_found->studies, so the row is the index.
    return MakeOrder(*m_found, m_found->studies[row]);
}

// The chooser must be in a window, as its tag is taken without a test. The scanner's setup is read
// for each order, so changed settings count from the next one.
ScanOrder TStudyChooser::MakeOrder(const StudiesOfPatient& found, const TDBStudy& study) const
{
    return {.patient = found.patient,
        .study = study,
        .database = found.database,
        .scanner = GetScannerSetup(),
        .windowTag = WindowOf(this)->GetWindowTag()};
}

bool TStudyChooser::MayHaveStudy() const
{
    // The window shows no patient, but the patient list has a selection from which AskOrder can
    // make an order.
    return m_index && m_index->GetPatientKey() < 0 && GetLookedUp();
}

bool TStudyChooser::HasCurrentStudy() const
{
    const int study = GetDataContainer2().GetCurrentStudyKey();
    // No current study at all counts as yes; a current study that isn't in the list counts as no.
    return study < 0 || m_studyList->findData(GetIDService().GetStudyUID(study)) >= 0;
}

bool TStudyChooser::IsSure(const ScanOrder& order) const
{
    // The viewer's current patient must be the listed one, and a selection in the patient list
    // must not point to somebody else. No selection raises no doubt.
    if (GetDataContainer2().GetCurrentPatientKey() != m_patientKey || !HasCurrentStudy())
        return false;
    const auto lookedUp = GetLookedUp();
    if (!lookedUp)
        return true;
    // Only his studies tell a patient without an ID from others of his name.
    const bool mayBeNamesake = order.patient.patientID.trimmed().isEmpty()
        && m_studyList->findData(lookedUp->GetStudyInstanceUID()) < 0;
    return !mayBeNamesake
        && (lookedUp->GetPatientKey() == m_patientKey
            || lookedUp->GetPatient() == order.patient.GetIdentity());
}

std::optional<ScanOrder> TStudyChooser::AskOrder() const
{
    std::optional<ScanOrder> order = MakeOrder();
    const bool isShown = order.has_value();
    const auto isMeant = [&] {
        // Without ID and birth date, several studies may be of different people, so even a study
        // of today needs an agreement. The lambda uses m_found and order, and is called only where
        // an order was made from the list.
        const bool mayBeAnother = MayBeSeveral(m_found->patient) && m_found->studies.size() > 1;
        return mayBeAnother ? IsAgreed(*order) : IsStudyMeant(*order);
    };
    if (isShown && IsSure(*order))
        return isMeant() ? order : std::nullopt;
    // The stored study is looked for only now, as the sure case above needs no search.
    const auto lookedUp = isShown || MayHaveStudy() ? FindLookedUp() : std::nullopt;
    if (!isShown && lookedUp)
        order = MakeOrder(lookedUp->first, lookedUp->second);
    const bool isCurrent =
        isShown && GetDataContainer2().GetCurrentPatientKey() == m_patientKey && HasCurrentStudy();
    if (!order)
        return {};
    if (isCurrent && !lookedUp) // the patient whom the list had selected was deleted
        return isMeant() ? order : std::nullopt;

    const PatientIdentity patient = order->patient.GetIdentity();
    // Names the patient selected in the list if the panel shows none or another one, so that the
    // user sees whom he would pass over.
    QString remark;
    if (lookedUp && (!isShown || lookedUp->first.patient.id != order->patient.id))
        remark = QStringLiteral("\n\n") + Text(text::AnotherIsSelected).arg(NameOf(lookedUp->first.patient));
    // Asks even if the study was agreed to today, because here the patient himself is in doubt.
    if (!AskFor(*order, remark))
        return {};
    // The viewer follows the answer: it turns to a study of the shown patient, or else loads the
    // selected one.
    if (isShown) {
        const PatientIdentity shown = GetIDService().GetPatient(m_patientKey);
        TDicomIdfrs study = TDicomIdfrs::CreateForStudy(shown.id, shown.name, order->study.studyInstanceUID);
        study.SetPatientKey(m_patientKey);
        TurnToStudy(GetDataContainer2(), study);
    } else {
        // Set before the loading starts, so that the study comes into the window that the order
        // names.
        GetViewerWindows()->SetLoadingWindow(order->windowTag);
        ShowAsCurrent({.patient = patient, .studyInstanceUID = order->study.studyInstanceUID});
    }
    return order;
}
