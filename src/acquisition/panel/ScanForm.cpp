/*
 * Builds the scan panel and ties its buttons to the scanner, the backups and the service that
 * closes studies. The study chooser supplies the orders, and these are checked against the
 * database and, where in doubt, with the user before the scanner gets them. UpdateButtons derives
 * the state of the buttons afresh from the view, the chooser and the services whenever one of them
 * reports a change. What runs already is known by the scanner's own order, not by a flag in the
 * panel.
 */
#include "acquisition/panel/ScanForm.h"

#include "acquisition/AcquisitionTexts.h"
#include "acquisition/panel/StudyChooser.h"
#include "acquisition/panel/StudyCloser.h"
#include "acquisition/run/ScanBackup.h"
#include "acquisition/run/Scanner.h"
#include "browser/correct/PatientCommands.h"
#include "browser/queue/SendViews.h"
#include "data/container/DataContainer.h"
#include "export/AgreedPatients.h"
#include "filters/CommandButton.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/macros/MakroPages.h"
#include "filters/measurements/MeasurementCommands.h"
#include "filters/measurements/SideMarker.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/PushButton.h"
#include "frame/services/ServiceAccessors.h"
#include "import/AskedValues.h"
#include "import/HeaderEditor.h"
#include "viewer/index/WindowOf.h"

#include <QEvent>
#include <QGridLayout>
#include <QMenu>
#include <QPushButton>
#include <QToolButton>

namespace {

std::shared_ptr<TScanner> GetScanner()
{
    return RequireService<TScanner>("TScanner");
}

// Tells new images from opened ones: the option alone isn't enough, the item must not count as
// loaded either.
bool IsScan(const IDataItem& item)
{
    return !item.GetLoaded() && item.GetOptions().testFlag(DataItemOption::Scanned);
}

std::vector<MeantImage> GetUnsavedScans()
{
    auto images = FindMeantImages(ImageScope::Unsaved);
    std::erase_if(images, [](const MeantImage& image) { return !IsScan(*image.item); });
    return images;
}

// Takes the order as an optional, so that a choice that failed or was refused counts as a no and
// the database isn't asked about it.
bool MayScan(const std::optional<ScanOrder>& order)
{
    return order && MayFillDatabase(order->database.file, order->study.studyInstanceUID);
}

// A backup names the patient for whom its images were made.
bool IsMeantFor(const ScanBackup& backup, const TDBPatient& patient)
{
    // The question comes only where the identities differ. A backup without ID and name is shown
    // as "?" and is asked about unless the patient has neither as well.
    const PatientIdentity former{.id = backup.patientID, .name = backup.patientName};
    const QString name = former == PatientIdentity() ? QStringLiteral("?") : PatientToDisplayText(former);
    return former == patient.GetIdentity()
        || AskOkCancel(Text(text::BackupOfAnother).arg(name, PatientToDisplayText(patient.GetIdentity())));
}

}

TScanForm::TScanForm(QWidget* parent)
    : TExtForm(parent)
    , m_studies(new TStudyChooser(this))
    , m_scan(new QPushButton(this))
    , m_backups(new QToolButton(this))
    , m_makros(new TMakroPages(this))
    , m_tools(new QGridLayout)
{
    setObjectName(QStringLiteral("ScanModule"));
    m_scan->setIcon(QIcon::fromTheme(QStringLiteral("document-scan")));
    m_scan->setMinimumHeight(36);
    connect(m_scan, &QPushButton::clicked, this, [this] { Guarded([this] { ScanOrCancel(); }); });

    auto* backups = new QMenu(m_backups);
    m_backups->setIcon(QIcon::fromTheme(QStringLiteral("document-open-recent")));
    m_backups->setToolTip(Text(text::ScanBackups));
    m_backups->setPopupMode(QToolButton::InstantPopup);
    m_backups->setMenu(backups);
    m_backups->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    // Filled anew each time the menu opens, so backups made since the last time are listed.
    connect(backups, &QMenu::aboutToShow, this, [=, this] { Guarded([&] { FillBackups(*backups); }); });

    AddMarker(SideMarker::Right, text::MarkTheRightSide);
    AddMarker(SideMarker::Left, text::MarkTheLeftSide);
    // A command for which no button can be made is skipped, and the next one takes its cell.
    for (const char* command :
        {"actDeleteSelected", "actInverse", "actRetangleCutter", "actDicomPrint", "actSaveFocused"})
        if (QToolButton* const button = MakeCommandButton(QLatin1String(command), *this))
            m_tools->addWidget(button, m_tools->count() / 5, m_tools->count() % 5);
    m_header = AddButton("document-edit", text::ScanHeader, &TScanForm::EditHeaderOfScan);
    m_delete = AddButton("edit-delete-remove", text::DeleteTheImage, &TScanForm::DeleteImage);
    // The buttons use columns 0 to 4; the empty column 5 takes the spare width.
    m_tools->setColumnStretch(5, 1);

    m_send = new QPushButton(Text(text::SendAndStore), this);
    m_close = MakeStartButton(text::CloseStudy, [this] { CloseStudy(); });
    connect(m_send, &QPushButton::clicked, this, [this] { Guarded([this] { SendAndStore(); }); });

    auto* scan = new QHBoxLayout;
    scan->addWidget(m_scan, 1);
    scan->addWidget(m_backups);
    auto* layout = new QVBoxLayout(AddScrolledContent());
    layout->addWidget(m_studies);
    layout->addLayout(scan);
    layout->addWidget(m_makros);
    layout->addLayout(m_tools);
    layout->addSpacing(8);
    layout->addWidget(m_send);
    layout->addWidget(m_close);
    layout->addStretch();
    m_makros->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);

    connect(m_studies, &TStudyChooser::Changed, this, &TScanForm::UpdateButtons);
    connect(m_studies, &TStudyChooser::StudyPicked, this, [this] { Guarded([this] { TurnScan(); }); });
    // The panel can be built without the scanner service; it then just gets none of these signals.
    if (const auto scanner = FindService<TScanner>()) {
        connect(scanner.get(), &TScanner::BusyChanged, this, &TScanForm::UpdateButtons);
        connect(scanner.get(), &TScanner::TurnRefused, this, &TScanForm::StayWithScan);
        connect(scanner.get(), &TScanner::ImagesAnnounced, this,
            [this] { Guarded([this] { TakeAnnouncedImages(); }); });
    }
    if (const auto closer = FindService<TStudyCloser>())
        connect(closer.get(), &TStudyCloser::BusyChanged, m_studies, &TStudyChooser::Refresh);
    // Must come last, as it uses all the buttons created above.
    UpdateButtons();
}

// Both the icon and the member to call may be null; AddMarker leaves out both, and sets a text and
// a connection of its own.
QToolButton* TScanForm::AddButton(const char* icon, text::Number hint, void (TScanForm::*press)())
{
    auto* button = new QToolButton(this);
    if (icon)
        button->setIcon(QIcon::fromTheme(QLatin1String(icon)));
    button->setIconSize({24, 24});
    button->setToolTip(Text(hint));
    if (press)
        connect(button, &QToolButton::clicked, this, [=, this] { Guarded([&] { (this->*press)(); }); });
    // The number of buttons so far gives the cell: after 7 of them the next one goes to row 1,
    // column 2.
    m_tools->addWidget(button, m_tools->count() / 5, m_tools->count() % 5);
    return button;
}

void TScanForm::AddMarker(SideMarker marker, text::Number hint)
{
    QToolButton* const button = AddButton(nullptr, hint, nullptr);
    button->setText(marker == SideMarker::Right ? QStringLiteral("R") : QStringLiteral("L"));
    button->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    // The marker is captured by value because the click comes long after this method has returned.
    connect(button, &QToolButton::clicked, this,
        [marker] { Guarded([&] { PickMeasuringTool(SideMarkerKind(), SideMarkerDetails(marker)); }); });
    m_markers.push_back(button);
}

void TScanForm::ShowView(const std::shared_ptr<IViewItem>& view)
{
    // Set before UpdateButtons, which reads it. It is null when no view is shown, and the macros
    // are then emptied, too.
    m_view = view;
    m_makros->ShowMakro(view ? GetFilterMakro(*view) : nullptr);
    UpdateButtons();
}

void TScanForm::UpdateButtons()
{
    const auto scanner = FindService<TScanner>();
    const auto closer = FindService<TStudyCloser>();
    const bool isRunning = scanner && scanner->GetOrder();
    const auto item = m_view ? m_view->GetDataItem() : nullptr;
    const auto order = isRunning ? m_studies->MakeOrder() : std::nullopt;
    // Another study is chosen while a run is open, and the scanner can go on with it: the button
    // then offers a scan, not the end of the run. ScanOrCancel decides by the same test, so text
    // and effect agree.
    const bool isForNext = order && scanner->CanTurnTo(*order);
    m_scan->setText(Text(isRunning && !isForNext ? text::CancelScan : text::Scan));
    // Enabled during a run so that it can be cancelled, and without a shown study if the patient
    // list has one selected, which AskOrder can then open.
    m_scan->setEnabled(isRunning || m_studies->HasStudy() || m_studies->MayHaveStudy());
    m_backups->setEnabled(m_studies->HasStudy());
    for (QToolButton* const marker : m_markers)
        marker->setEnabled(item && IsScan(*item));
    m_header->setEnabled(item && !item->GetLoaded() && IsAnyValueAsked());
    m_delete->setEnabled(item != nullptr);
    // Looks at all unsaved scans, as SendAndStore does, though an image must be shown.
    m_send->setEnabled(item && !GetUnsavedScans().empty());
    m_close->setEnabled(m_studies->HasStudy() && closer && !closer->IsBusy() && !scanner->IsWaiting());
}

// An image that is lost costs the patient another exposure: neither a double click nor a slip ends the scan.
void TScanForm::ScanOrCancel()
{
    // Milliseconds since m_sinceStart: a second click after 400 ms does nothing, one after 1500 ms
    // brings the question.
    constexpr qint64 kDoubleClick = 1000;
    const auto scanner = GetScanner();
    const auto order = m_studies->MakeOrder();
    const bool isForNext = order && scanner->CanTurnTo(*order);
    if (!scanner->GetOrder() || isForNext) {
        // MakeOrder above only looked at the choice. AskOrder may put questions and open the
        // study, so its result, not the first order, goes to the scanner.
        if (const auto meant = m_studies->AskOrder(); MayScan(meant)) {
            // Started before the scan, so that a second click finds the time running already.
            m_sinceStart.start();
            scanner->Scan(*meant);
        }
    } else if (!m_sinceStart.isValid() || m_sinceStart.elapsed() > kDoubleClick) {
        // Also reached at once if this panel has never started the timer, as for a run begun from
        // another window.
        if (AskYesNo(Text(text::CancelScan) + u'?'))
            scanner->Cancel();
    }
}

// The scanner's program is still open for another study of the patient, and the panel names this one by now.
void TScanForm::TurnScan()
{
    const auto scanner = GetScanner();
    const auto order = m_studies->MakeOrder();
    // Called twice, and reads the scanner's order afresh each time, while the new order stays as
    // it was made above.
    const auto isForHim = [&] {
        return order && scanner->GetOrder() && IsOfSamePatient(*scanner->GetOrder(), *order)
            && scanner->GetOrder()->windowTag == order->windowTag // other windows may show him, too
            && scanner->GetOrder()->scanner.type == order->scanner.type && scanner->CanTurnTo(*order);
    };
    if (!isForHim())
        return;
    // May ask the user. After a refusal the chooser has to go back, or it would name a study that
    // the running scan doesn't fill.
    if (!IsStudyMeant(*order))
        return StayWithScan();
    if (!isForHim()) // the run may end while the user reads
        return;
    m_sinceStart.start(); // a late click isn't meant to cancel it
    scanner->Scan(*order);
}

// The user has refused another study: the panel names the one that new images come to.
void TScanForm::StayWithScan()
{
    // Also answers the scanner's TurnRefused, which reaches the panels of all windows; the window
    // tag picks the one that the run belongs to. Choose sends Changed but not StudyPicked, so
    // TurnScan isn't set off again.
    const ScanOrder* const order = GetScanner()->GetOrder();
    const IViewerWindow* const window = WindowOf(this);
    if (order && window && order->windowTag == window->GetWindowTag())
        m_studies->Choose(order->study.studyInstanceUID);
}

// Announced images belong to the current patient, if any. The user is asked about them when the patient has
// no image here yet, and when the maker's program was started on this computer but no scan knows of the
// images: they were made before a restart, or for a study that is closed.
void TScanForm::TakeAnnouncedImages()
{
    auto order = m_studies->MakeOrder();
    const IViewerWindow* const active = GetGUIManager()->GetActive()->window;
    // Several windows may have this panel: if one window is active, only the panel in it goes on.
    // A run that is open already is left alone.
    if (!isVisible() || !order || GetScanner()->GetOrder() || (active && active != WindowOf(this)))
        return;
    if (!MayScan(order) || !IsStudyMeant(*order))
        return;
    // Has to be worked out before the program is cleared below; afterwards the first half would be
    // true for every order.
    const bool isKnown = order->scanner.program.isEmpty() || GetScanner()->IsKnownFor(*order);
    order->scanner.program.clear(); // no program has to be started: the images are there already
    // One doubt is enough: no view, images that no scan knows of, or a chooser that isn't sure of
    // the patient.
    order->found =
        m_view && isKnown && m_studies->IsSure(*order) ? FoundImages::NewestWanted : FoundImages::Doubtful;
    GetScanner()->Scan(*order);
}

void TScanForm::FillBackups(QMenu& menu)
{
    // Deletes the entries of the last opening together with their connections.
    menu.clear();
    for (const ScanBackup& backup : ListBackups()) {
        const QString name =
            QStringLiteral("%1 %2  %3")
                .arg(DateToDisplayText(backup.time.date()), TimeToDisplayText(backup.time.time()),
                    PersonNameToDisplayText(backup.patientName));
        // A single & would be taken as the mark of a shortcut key and vanish from the name.
        QAction* const entry = menu.addAction(QString(name).replace(u'&', QLatin1String("&&")));
        // The backup is copied into the entry, as the list is gone when it is clicked. The order
        // is made only then, so it holds the study chosen at that moment.
        connect(entry, &QAction::triggered, this, [this, backup] {
            Guarded([&] {
                const auto order = m_studies->MakeOrder();
                if (order && IsMeantFor(backup, order->patient) && MayScan(order))
                    GetScanner()->ImportBackup(*order, backup);
            });
        });
    }
    // A disabled entry tells that there are none, where an empty menu would not open visibly.
    if (menu.isEmpty())
        menu.addAction(Text(text::NoScanBackups))->setEnabled(false);
}

void TScanForm::EditHeaderOfScan()
{
    // Tested again rather than relying on the button: the view may have lost its item since the
    // last update.
    const auto item = m_view ? m_view->GetDataItem() : nullptr;
    if (item && !item->GetLoaded())
        EditHeader(*item, HeaderEditing::Shown);
}

void TScanForm::DeleteImage()
{
    const auto item = m_view ? m_view->GetDataItem() : nullptr;
    // A loaded item is removed at once, any other only after a question.
    if (item && (item->GetLoaded() || AskYesNo(Text(text::Delete) + u'?')))
        GetDataContainer2().RemoveDataItem(item);
}

void TScanForm::SendAndStore()
{
    // Takes all unsaved scans, not just the shown one. The list is made once, so what is stored
    // below is what was offered for sending, even if another image arrives meanwhile.
    const std::vector<MeantImage> scans = GetUnsavedScans();
    std::vector<std::shared_ptr<IDataItem>> items;
    std::vector<ImagedPatient> imaged;
    for (const MeantImage& scan : scans) {
        items.push_back(scan.item);
        imaged.push_back(PatientOf(*scan.item));
    }
    // Scans of one patient are joined, so the question comes only if more than one patient is
    // left.
    const std::vector<ImagedPatient> patients = JoinPatients(imaged);
    if (patients.size() > 1 && !AskOkCancel(Text(text::ScansOfSeveral).arg(NamePatients(patients))))
        return;
    // Sending comes before storing: if it is refused, the scans stay unsaved and can be sent
    // later.
    if (!SendItems(scans, window()))
        return; // the user has changed his mind
    RequireService<TStudyCloser>("TStudyCloser")->Store(items);
}

void TScanForm::CloseStudy()
{
    // Without a valid order, as while the chooser still shows a former patient, nothing is closed.
    if (const auto order = m_studies->MakeOrder())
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
