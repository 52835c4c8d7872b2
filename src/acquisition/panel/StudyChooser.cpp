#include "acquisition/panel/StudyChooser.h"

#include "data/container/DataContainer.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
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

}

TStudyChooser::TStudyChooser(QWidget* parent)
    : QWidget(parent)
    , m_patient(new QLabel(this))
    , m_studyList(new QComboBox(this))
{
    m_patient->setTextFormat(Qt::PlainText);
    m_patient->setWordWrap(true);
    m_studyList->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_studyList->setToolTip(Text(text::StudyOfNewImages));
    connect(m_studyList, &QComboBox::activated, this, &TStudyChooser::Changed);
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
    if (event->type() == QEvent::Show || event->type() == QEvent::WindowActivate)
        Refresh();
    return isHandled;
}

void TStudyChooser::Follow()
{
    if (!isVisible())
        return;
    if (IViewerWindow* const window = m_index ? nullptr : WindowOf(this)) {
        m_index = FindPicIndex(*window);
        if (m_index)
            connect(m_index, &TPicIndex::PatientChanged, this, &TStudyChooser::Refresh);
    }
    const int key = m_index ? m_index->GetPatientKey() : -1;
    const int search = ++m_search;
    if (key < 0)
        return ShowStudies({});
    m_searches.Clear();
    m_searches.Enqueue([this, search, self = QPointer(this), patient = GetIDService().GetPatient(key)] {
        std::optional<StudiesOfPatient> found;
        try {
            found = FindStudies(patient);
        } catch (const Exception&) {
            // He isn't stored here.
        }
        RunInMainThread([=, this] {
            if (self && search == m_search)
                ShowStudies(found);
        });
    });
}

void TStudyChooser::ShowStudies(const std::optional<StudiesOfPatient>& found)
{
    const QString chosen = m_studyList->currentData().toString();
    const bool isSamePatient = found && m_found && found->patient.id == m_found->patient.id
        && found->studies.size() == m_found->studies.size();
    m_found = found;
    m_patient->setText(
        found ? PatientToDisplayText(found->patient.GetIdentity()) : Text(text::NoStoredPatient));
    m_studyList->clear();
    for (const TDBStudy& study : found ? found->studies : std::vector<TDBStudy>())
        m_studyList->addItem(NameOf(study), study.studyInstanceUID);

    const IDataContainer2& container = GetDataContainer2();
    const bool isCurrent = found
        && container.GetCurrentPatientKey() == GetIDService().GetPatientKey(found->patient.GetIdentity());
    const QString current =
        isCurrent ? GetIDService().GetStudyUID(container.GetCurrentStudyKey()) : QString();
    const int chosenRow = m_studyList->findData(chosen);
    const int currentRow = m_studyList->findData(current);
    if (!isSamePatient)
        m_followed.clear();
    // Who looks at an older study still acquires images for the newer one.
    const bool hasTurned =
        currentRow >= 0 && current != m_followed && (m_followed.isEmpty() || currentRow < chosenRow);
    if (found)
        m_studyList->setCurrentIndex(std::max(isSamePatient && !hasTurned ? chosenRow : currentRow, 0));
    if (currentRow >= 0)
        m_followed = current;
    m_studyList->setEnabled(found.has_value());
    Q_EMIT Changed();
}

std::optional<ScanOrder> TStudyChooser::MakeOrder() const
{
    const int row = m_studyList->currentIndex();
    IViewerWindow* const window = WindowOf(this);
    if (!m_found || row < 0 || !window || !m_index
        || m_index->GetPatientKey() != GetIDService().GetPatientKey(m_found->patient.GetIdentity()))
        return {};
    return ScanOrder{.patient = m_found->patient,
        .study = m_found->studies[row],
        .database = m_found->database,
        .scanner = GetScannerSetup(),
        .windowTag = window->GetWindowTag()};
}
