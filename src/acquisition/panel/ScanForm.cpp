#include "acquisition/panel/ScanForm.h"

#include "acquisition/panel/StudyCloser.h"
#include "acquisition/run/ScanBackup.h"
#include "acquisition/run/Scanner.h"
#include "browser/queue/SendViews.h"
#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "filters/CommandButton.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/macros/MakroPages.h"
#include "filters/measurements/MeasurementCommands.h"
#include "filters/measurements/SideMarker.h"
#include "foundation/identity/IDService.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/ScanConfig.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "import/HeaderEditor.h"
#include "viewer/index/PicIndex.h"
#include "viewer/index/PicIndexForm.h"
#include "viewer/index/WindowOf.h"

#include <QComboBox>
#include <QEvent>
#include <QGridLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QToolButton>

namespace {

std::shared_ptr<TScanner> GetScanner()
{
    return RequireService<TScanner>("TScanner");
}

bool IsScan(const IDataItem& item)
{
    return !item.GetLoaded() && item.GetOptions().testFlag(DataItemOption::Scanned);
}

QString NameOf(const TDBStudy& study)
{
    const QString date = DateToDisplayText(study.studyDate);
    return study.studyDescription.isEmpty() ? date
                                            : QStringLiteral("%1, %2").arg(study.studyDescription, date);
}

// A backup names the patient for whom its images were made.
bool IsMeantFor(const ScanBackup& backup, const TDBPatient& patient)
{
    const PatientIdentity former{.id = backup.patientID, .name = backup.patientName};
    const QString name = former == PatientIdentity() ? QStringLiteral("?") : PatientToDisplayText(former);
    return former == patient.GetIdentity()
        || AskOkCancel(Text(text::BackupOfAnother).arg(name, PatientToDisplayText(patient.GetIdentity())));
}

}

TScanForm::TScanForm(QWidget* parent)
    : TExtForm(parent)
    , m_patient(new QLabel(this))
    , m_studyList(new QComboBox(this))
    , m_scan(new QPushButton(this))
    , m_backups(new QToolButton(this))
    , m_makros(new TMakroPages(this))
    , m_tools(new QGridLayout)
{
    setObjectName(QStringLiteral("ScanModule"));
    m_patient->setTextFormat(Qt::PlainText);
    m_patient->setWordWrap(true);
    m_studyList->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_studyList->setToolTip(Text(text::StudyOfNewImages));
    m_scan->setIcon(QIcon::fromTheme(QStringLiteral("document-scan")));
    m_scan->setMinimumHeight(36);
    connect(m_scan, &QPushButton::clicked, this, [this] { Guarded([this] { ScanOrCancel(); }); });

    auto* backups = new QMenu(m_backups);
    m_backups->setIcon(QIcon::fromTheme(QStringLiteral("document-open-recent")));
    m_backups->setToolTip(Text(text::ScanBackups));
    m_backups->setPopupMode(QToolButton::InstantPopup);
    m_backups->setMenu(backups);
    m_backups->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    connect(backups, &QMenu::aboutToShow, this, [=, this] { Guarded([&] { FillBackups(*backups); }); });

    AddMarker(SideMarker::Right, text::MarkTheRightSide);
    AddMarker(SideMarker::Left, text::MarkTheLeftSide);
    for (const char* command :
        {"actDeleteSelected", "actInverse", "actRetangleCutter", "actDicomPrint", "actSaveFocused"})
        if (QToolButton* const button = MakeCommandButton(QLatin1String(command), *this))
            m_tools->addWidget(button, m_tools->count() / 5, m_tools->count() % 5);
    m_header = AddButton("document-edit", text::ScanHeader, &TScanForm::EditHeaderOfScan);
    m_delete = AddButton("edit-delete-remove", text::DeleteTheImage, &TScanForm::DeleteImage);
    m_tools->setColumnStretch(5, 1);

    m_send = new QPushButton(Text(text::SendAndStore), this);
    m_close = new QPushButton(Text(text::CloseStudy), this);
    connect(m_send, &QPushButton::clicked, this, [this] { Guarded([this] { SendAndStore(); }); });
    connect(m_close, &QPushButton::clicked, this, [this] { Guarded([this] { CloseStudy(); }); });

    auto* scan = new QHBoxLayout;
    scan->addWidget(m_scan, 1);
    scan->addWidget(m_backups);
    auto* layout = new QVBoxLayout(AddScrolledContent());
    layout->addWidget(m_patient);
    layout->addWidget(m_studyList);
    layout->addLayout(scan);
    layout->addWidget(m_makros);
    layout->addLayout(m_tools);
    layout->addSpacing(8);
    layout->addWidget(m_send);
    layout->addWidget(m_close);
    layout->addStretch();
    m_makros->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);

    if (const auto container = FindService<IDataContainer2>())
        m_subscriptions.push_back(container->AddEventSink(this));
    m_subscriptions.push_back(MultiDatabaseConfig().Attach(this));
    if (const auto scanner = FindService<TScanner>())
        connect(scanner.get(), &TScanner::BusyChanged, this, &TScanForm::UpdateButtons);
    if (const auto closer = FindService<TStudyCloser>())
        connect(closer.get(), &TStudyCloser::BusyChanged, this, [this] { m_follow.Request(); });
    UpdateButtons();
}

QToolButton* TScanForm::AddButton(const char* icon, text::Number hint, void (TScanForm::*press)())
{
    auto* button = new QToolButton(this);
    if (icon)
        button->setIcon(QIcon::fromTheme(QLatin1String(icon)));
    button->setIconSize({24, 24});
    button->setToolTip(Text(hint));
    if (press)
        connect(button, &QToolButton::clicked, this, [=, this] { Guarded([&] { (this->*press)(); }); });
    m_tools->addWidget(button, m_tools->count() / 5, m_tools->count() % 5);
    return button;
}

void TScanForm::AddMarker(SideMarker marker, text::Number hint)
{
    QToolButton* const button = AddButton(nullptr, hint, nullptr);
    button->setText(marker == SideMarker::Right ? QStringLiteral("R") : QStringLiteral("L"));
    button->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    connect(button, &QToolButton::clicked, this,
        [marker] { Guarded([&] { PickMeasuringTool(SideMarkerKind(), SideMarkerDetails(marker)); }); });
    m_markers.push_back(button);
}

void TScanForm::ShowView(const std::shared_ptr<IViewItem>& view)
{
    m_view = view;
    m_makros->ShowMakro(view ? GetFilterMakro(*view) : nullptr);
    if (IViewerWindow* const window = m_index ? nullptr : WindowOf(this)) {
        m_index = FindPicIndex(*window);
        if (m_index)
            connect(m_index, &TPicIndex::PatientChanged, this, [this] { m_follow.Request(); });
        m_follow.Request();
    }
    UpdateButtons();
}

// Patients and studies are corrected in other windows.
bool TScanForm::event(QEvent* event)
{
    const bool isHandled = TExtForm::event(event);
    if (event->type() == QEvent::Show || event->type() == QEvent::WindowActivate)
        m_follow.Request();
    return isHandled;
}

void TScanForm::Follow()
{
    if (!isVisible())
        return;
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

void TScanForm::ShowStudies(const std::optional<StudiesOfPatient>& found)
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
    // Who looks at an older study still scans for the newer one.
    const bool hasTurned =
        currentRow >= 0 && current != m_followed && (m_followed.isEmpty() || currentRow < chosenRow);
    if (found)
        m_studyList->setCurrentIndex(std::max(isSamePatient && !hasTurned ? chosenRow : currentRow, 0));
    if (currentRow >= 0)
        m_followed = current;
    UpdateButtons();
}

void TScanForm::UpdateButtons()
{
    const auto scanner = FindService<TScanner>();
    const auto closer = FindService<TStudyCloser>();
    const bool isRunning = scanner && scanner->GetOrder();
    const auto item = m_view ? m_view->GetDataItem() : nullptr;
    m_scan->setText(Text(isRunning ? text::CancelScan : text::Scan));
    m_scan->setEnabled(isRunning || m_found);
    m_studyList->setEnabled(m_studyList->count() > 0);
    m_backups->setEnabled(m_found.has_value());
    for (QToolButton* const marker : m_markers)
        marker->setEnabled(item && IsScan(*item));
    m_header->setEnabled(item && !item->GetLoaded() && ScanConfig().HeaderModifierField != 0);
    m_delete->setEnabled(item != nullptr);
    m_send->setEnabled(item && GetDataContainer2().HasUnsavedInstances());
    m_close->setEnabled(m_found && closer && !closer->IsBusy() && !scanner->IsBusy());
}

std::optional<ScanOrder> TScanForm::MakeOrder() const
{
    const int row = m_studyList->currentIndex();
    IViewerWindow* const window = WindowOf(this);
    if (!m_found || row < 0 || !window)
        return {};
    return ScanOrder{.patient = m_found->patient,
        .study = m_found->studies[row],
        .database = m_found->database,
        .scanner = GetScannerSetup(),
        .windowTag = window->GetWindowTag()};
}

// An image that is lost costs the patient another exposure: neither a double click nor a slip ends the scan.
void TScanForm::ScanOrCancel()
{
    constexpr qint64 kDoubleClick = 1000;
    const auto scanner = GetScanner();
    if (!scanner->GetOrder()) {
        if (const auto order = MakeOrder()) {
            m_sinceStart.start();
            scanner->Scan(*order);
        }
    } else if (!m_sinceStart.isValid() || m_sinceStart.elapsed() > kDoubleClick) {
        if (AskYesNo(Text(text::CancelScan) + u'?'))
            scanner->Cancel();
    }
}

void TScanForm::FillBackups(QMenu& menu)
{
    menu.clear();
    for (const ScanBackup& backup : ListBackups()) {
        const QString name =
            QStringLiteral("%1 %2  %3")
                .arg(DateToDisplayText(backup.time.date()), TimeToDisplayText(backup.time.time()),
                    PersonNameToDisplayText(backup.patientName));
        QAction* const entry = menu.addAction(QString(name).replace(u'&', QLatin1String("&&")));
        connect(entry, &QAction::triggered, this, [this, backup] {
            Guarded([&] {
                const auto order = MakeOrder();
                if (order && IsMeantFor(backup, order->patient))
                    GetScanner()->ImportBackup(*order, backup.folder);
            });
        });
    }
    if (menu.isEmpty())
        menu.addAction(Text(text::NoScanBackups))->setEnabled(false);
}

void TScanForm::EditHeaderOfScan()
{
    if (m_view && !m_view->GetDataItem()->GetLoaded())
        EditHeader(*m_view->GetDataItem(), HeaderEditing::Shown);
}

void TScanForm::DeleteImage()
{
    const auto item = m_view ? m_view->GetDataItem() : nullptr;
    if (item && (item->GetLoaded() || AskYesNo(Text(text::Delete) + u'?')))
        GetDataContainer2().RemoveDataItem(item);
}

void TScanForm::SendAndStore()
{
    std::vector<std::shared_ptr<IDataItem>> items;
    std::vector<std::shared_ptr<IViewItem>> views;
    for (const auto& image : GetDataContainer2().GetUnsavedInstances())
        if (IsScan(*image->GetDataItem())) {
            items.push_back(image->GetDataItem());
            if (const auto view = FindView(*image))
                views.push_back(view);
        }
    if (!views.empty() && !SendItems(views, window()))
        return; // the user has changed his mind
    RequireService<TStudyCloser>("TStudyCloser")->Store(items);
}

void TScanForm::CloseStudy()
{
    if (const auto order = MakeOrder())
        RequireService<TStudyCloser>("TStudyCloser")->Close(*order);
}

Panel ScanPanel()
{
    return {.guid = "{FB87B30E-AAA3-4885-A3DC-064EFE5BDB22}",
        .name = "Scan Module",
        .title = text::Scan,
        .icon = "document-scan",
        .command = {"{C0B42580-66CA-4C44-B956-8B6E88BD9407}", "actShowScan"},
        .make = [](QWidget* parent) { return new TScanForm(parent); },
        .tool = "Scan"};
}
