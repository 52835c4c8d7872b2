#include "browser/query/QueryDlgForm.h"

#include "browser/BrowserTexts.h"
#include "browser/correct/ListCommands.h"
#include "browser/correct/OldPatientsPage.h"
#include "browser/correct/OutsidePrograms.h"
#include "browser/correct/PatientCommands.h"
#include "browser/list/PicList.h"
#include "browser/query/SearchFields.h"
#include "browser/query/WindowWish.h"
#include "browser/queue/SendStudies.h"
#include "browser/retrieves/RetrieveStrip.h"
#include "browser/sources/DatabaseSource.h"
#include "browser/sources/DicomDirSource.h"
#include "browser/sources/NodeSource.h"
#include "browser/stations/ServerListFormDB.h"
#include "data/container/LoadActions.h"
#include "foundation/files/DefaultProgram.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ServersConfig.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/WindowSize.h"
#include "frame/services/ServiceAccessors.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QMenu>
#include <QMimeDatabase>
#include <QProcess>
#include <QPushButton>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QSplitter>
#include <QTabBar>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

constexpr QSize kUsualSize(1160, 700);
constexpr int kMargin = 12;
constexpr int kRefreshInterval = 1000; // milliseconds, while images arrive
constexpr int kOthersInterval = 30000;
const QString kAllGroups = QStringLiteral("ALL");

QPushButton* MakeButton(text::Number caption, text::Number toolTip)
{
    auto* button = new QPushButton(Text(caption));
    button->setAutoDefault(false); // Enter searches, wherever it is pressed
    button->setToolTip(Text(toolTip));
    return button;
}

QComboBox* MakeChoice(text::Number toolTip)
{
    auto* choice = new QComboBox;
    choice->setMinimumContentsLength(18);
    choice->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    choice->setToolTip(Text(toolTip));
    return choice;
}

QWidget* MakeRow(const std::vector<QWidget*>& widgets)
{
    auto* row = new QWidget;
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins({});
    layout->addStretch();
    for (QWidget* widget : widgets)
        layout->addWidget(widget);
    return row;
}

bool HasDirectory(const QString& folder)
{
    return QFileInfo::exists(folder + QStringLiteral("/DICOMDIR"));
}

// The disc that the program runs from, and those that are written down in the settings.
QStringList FindDiscs()
{
    QStringList folders;
    const QString own = QDir::cleanPath(GetApplication()->GetMainDir());
    for (const QString& folder : {own, QFileInfo(own).path()})
        if (HasDirectory(folder)) {
            folders << QFileInfo(folder + QStringLiteral("/DICOMDIR")).canonicalPath(); // it may be a link
            break;
        }
    folders << PatientListConfig().DicomDirPaths.Get();
    folders.removeDuplicates();
    return folders;
}

// On X11, a Qt::Window would fall behind its parent. Minimising a dialog would take the parent along.
Qt::WindowFlags FlagsFor(const QWidget* parent)
{
    return parent ? Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint : Qt::Window;
}

}

TQueryDlgForm::TQueryDlgForm(IViewerWindow& window, QWidget* parent)
    : QDialog(parent, FlagsFor(parent))
    , m_window(window)
    , m_refresh([this] { Guarded([this] { RefreshDatabase(); }); }, kRefreshInterval)
{
    setAttribute(Qt::WA_QuitOnClose, false);
    setWindowTitle(Text(text::PatientList));
    setWindowIcon(QIcon::fromTheme(QStringLiteral("view-list-tree")));
    m_choices = new QStackedWidget;
    m_stack = new QStackedWidget;
    m_status = new QLabel;
    m_status->setTextFormat(Qt::PlainText);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    layout->setSpacing(kMargin);
    layout->addWidget(MakeTop());
    layout->addWidget(MakeFields());
    layout->addWidget(m_stack, 1);
    layout->addWidget(m_status);
    MakeLocalPage();
    MakeRemotePage();
    MakeDiscPage();
    MakeOldPage();
    ResizeToTexts(*this, kUsualSize);
    // A large screen has room for all columns and more rows.
    const QSize room = screen()->availableSize();
    const int widest = std::max(width(), room.width() * 3 / 4);
    resize(std::clamp(m_pages[Local].list->GetRowWidth() + 2 * kMargin, width(), widest),
        std::max(height(), room.height() * 3 / 5));
    // Before any window has its frame, Qt would put the title above the screen.
    move(screen()->availableGeometry().center() - rect().center());

    ShowFields(
        ViewerInternalConfig().QueryDialogStyle.Get().compare(QLatin1String("SIMPLE"), Qt::CaseInsensitive)
                == 0
            ? FieldSet::Simple
            : FieldSet::Full);
    ApplyPatientListConfig();
    m_subscriptions.push_back(PatientListConfig().Attach(this));
    m_subscriptions.push_back(MultiDatabaseConfig().Attach(this));
    m_subscriptions.push_back(AddStoreListener(this));
    connect(&m_others, &QTimer::timeout, this, [this] { m_refresh.Request(); });
    m_others.start(kOthersInterval);
    connect(m_tabs, &QTabBar::currentChanged, this, [this](int index) { Guarded([&] { ShowPage(index); }); });
    ShowPage(Local);
}

TQueryDlgForm::~TQueryDlgForm()
{
    ViewerInternalConfig().SaveToDefaultFile(); // the heights of the strips
    for (const Page& page : m_pages) {
        page.list->disconnect(this);
        page.list->GetRows().disconnect(this);
    }
}

QWidget* TQueryDlgForm::MakeTop()
{
    m_tabs = new QTabBar;
    m_tabs->setDrawBase(false);
    m_tabs->setExpanding(false);
    for (const text::Number caption : {text::LocalStudiesTab, text::OtherStations, text::DiscsAndFolders})
        m_tabs->addTab(Text(caption));
    auto* top = new QWidget;
    auto* layout = new QHBoxLayout(top);
    layout->setContentsMargins({});
    layout->addWidget(m_tabs);
    layout->addStretch();
    layout->addWidget(m_choices);
    return top;
}

QWidget* TQueryDlgForm::MakeFields()
{
    m_fields = new TSearchFields;
    connect(m_fields, &TSearchFields::Fault, this, &TQueryDlgForm::ShowStatus);
    QPushButton* search = MakeButton(text::Search, text::SearchHint);
    search->setDefault(true);
    connect(search, &QPushButton::clicked, this, [this] { Guarded([this] { Search(); }); });
    m_clear = MakeButton(text::ClearAllFilters, text::ClearAllFilters);
    connect(m_clear, &QPushButton::clicked, this, [this] {
        m_fields->Clear();
        m_fields->FocusFirst();
    });

    auto* panel = new QWidget;
    auto* layout = new QHBoxLayout(panel);
    layout->setContentsMargins({});
    layout->setSpacing(2 * kMargin);
    layout->addWidget(m_fields, 1);
    auto* buttons = new QVBoxLayout;
    buttons->setSpacing(kMargin / 2);
    buttons->addWidget(search);
    buttons->addWidget(m_clear);
    buttons->addStretch();
    buttons->addWidget(MakeFieldsMenu(), 0, Qt::AlignRight);
    layout->addLayout(buttons);
    return panel;
}

QToolButton* TQueryDlgForm::MakeFieldsMenu()
{
    auto* button = new QToolButton;
    button->setText(Text(text::SearchFields));
    button->setAutoRaise(true);
    button->setPopupMode(QToolButton::InstantPopup);
    auto* menu = new QMenu(button);
    menu->addAction(Text(text::AllFilters), this, [this] { ShowFields(FieldSet::Full); });
    menu->addAction(Text(text::FewFilters), this, [this] { ShowFields(FieldSet::Simple); });
    button->setMenu(menu);
    return button;
}

void TQueryDlgForm::MakePage(
    PageIndex index, text::Number caption, BrowserID id, const std::vector<QWidget*>& buttons)
{
    Page& page = m_pages[index];
    BrowserLayout columns;
    columns.headers = index == Disc ? DirectoryColumns() : DatabaseColumns();
    columns.options.setFlag(dsAllowDelete, index == Local);
    columns.options.setFlag(dsLoadOnDblClick);
    page.list = new TDataSelector(Text(caption), id, columns);
    page.list->ShowEditorButton(true);
    page.splitter = new QSplitter(Qt::Vertical);
    page.splitter->setChildrenCollapsible(false);
    page.splitter->addWidget(page.list);
    page.splitter->addWidget(MakeStrip(page, index == Local));
    page.splitter->setStretchFactor(0, 1);
    page.splitter->setSizes({kUsualSize.height(),
        index == Remote ? ViewerInternalConfig().PatListRemoteSMPPanelHeight
                        : ViewerInternalConfig().PatListLocalSMPPanelHeight});

    connect(page.splitter, &QSplitter::splitterMoved, this, [index, splitter = page.splitter] {
        TViewerInternalConfig& config = ViewerInternalConfig();
        (index == Remote ? config.PatListRemoteSMPPanelHeight : config.PatListLocalSMPPanelHeight) =
            splitter->sizes().value(1);
    });

    page.closesLoaded = new QCheckBox(Text(text::CloseLoadedPatients));
    page.closesLoaded->setToolTip(Text(text::CloseLoadedHint));
    if (index != Disc)
        connect(page.closesLoaded, &QCheckBox::toggled, this, [](bool closes) {
            PatientListConfig().ClearBeforeLoad = closes;
            PatientListConfig().SaveToDefaultFile();
        });
    page.list->GetRows().SetViewerWish([this, closes = page.closesLoaded] {
        return std::make_shared<TWindowWish>(m_window, this, closes->isChecked());
    });
    page.retrieve = MakeButton(index == Local ? text::OpenImages : text::Retrieve, text::OpenStudiesHint);
    connect(page.retrieve, &QPushButton::clicked, page.list,
        [list = page.list] { Guarded([list] { list->MoveSelected(); }); });
    connect(&page.list->GetRows(), &TStudyRows::QueryEnded, this, [this, index] { SearchEnded(index); });
    connect(page.list, &TDataSelector::MoveEnded, this, [this, index](bool isComplete, MoveTarget target) {
        if (target != MoveTarget::Callback) // nothing was to be opened
            Guarded([&] { RetrieveEnded(index, isComplete); });
    });
    connect(page.list, &TDataSelector::LoadOnDoubleClickChosen, this, [](bool loads) {
        PatientListConfig().LoadByDblClick = loads; // in all lists
        PatientListConfig().SaveToDefaultFile();
    });
    const auto update = [&page] { page.retrieve->setEnabled(!page.list->GetSelected().empty()); };
    connect(page.list, &TDataSelector::FocusChanged, this, update);
    update();

    auto* widget = new QWidget;
    auto* layout = new QVBoxLayout(widget);
    layout->setContentsMargins({});
    layout->addWidget(page.splitter, 1);
    layout->addWidget(new TRetrieveStrip); // its lines move neither the rows nor the buttons
    auto* row = new QHBoxLayout;
    for (QWidget* button : buttons)
        row->addWidget(button);
    row->addStretch();
    row->addWidget(page.closesLoaded);
    row->addSpacing(kMargin);
    row->addWidget(page.retrieve);
    layout->addLayout(row);
    m_stack->addWidget(widget);
    m_choices->addWidget(page.choice);
}

// The thumbnails, and beside them what can be done with those that are selected.
QWidget* TQueryDlgForm::MakeStrip(Page& page, bool isLocal)
{
    auto* panel = new QWidget;
    auto* layout = new QHBoxLayout(panel);
    layout->setContentsMargins({});
    page.strip = new TPicList(*page.list);
    layout->addWidget(page.strip, 1);
    auto* buttons = new QVBoxLayout;
    std::vector<QToolButton*> all;
    QToolButton* comment = nullptr;
    const auto add = [&](const char* icon, text::Number toolTip, const std::function<void(TPicList&)>& act) {
        auto* button = new QToolButton;
        button->setIcon(QIcon::fromTheme(QLatin1String(icon)));
        button->setToolTip(Text(toolTip));
        button->setAutoRaise(true);
        connect(button, &QToolButton::clicked, page.strip,
            [strip = page.strip, act] { Guarded([&] { act(*strip); }); });
        buttons->addWidget(button);
        all.push_back(button);
    };
    add("document-open", text::OpenSeriesHint, [](TPicList& strip) { strip.MoveSelectedSeries(); });
    if (isLocal) {
        add("edit-delete", text::DeleteSeriesHint, [](TPicList& strip) { strip.DeleteSelectedSeries(); });
        m_commands = new TListCommands(*page.list, *page.strip, m_window);
        const auto command = [&](const char* icon, text::Number toolTip, void (TListCommands::*run)()) {
            add(icon, toolTip, [commands = m_commands, run](TPicList&) { (commands->*run)(); });
        };
        command("edit-comment", text::SeriesComment, &TListCommands::EditSeriesComment);
        comment = all.back(); // each series has its own
        command("document-export", text::ExportSelectedHint, &TListCommands::ExportSeries);
        if (!ViewerInternalConfig().OrthoExe.Get().isEmpty())
            command("measure", text::PlanOperationHint, &TListCommands::StartPlanning);
        if (!FindVolumeRenderer().isEmpty())
            command("draw-cuboid", text::VolumeHint, &TListCommands::StartRenderer);
        if (!ViewerInternalConfig().ExternalExePath.Get().isEmpty())
            command("system-run", text::ExternalProgram, &TListCommands::StartExternalProgram);
    }
    buttons->addStretch();
    layout->addLayout(buttons);
    const auto update = [strip = page.strip, all, comment] {
        const int count = strip->GetSelectedCount();
        for (QToolButton* button : all)
            button->setEnabled(button == comment ? count == 1 : count > 0);
    };
    connect(page.strip->selectionModel(), &QItemSelectionModel::selectionChanged, panel, update);
    connect(page.strip->model(), &QAbstractItemModel::modelReset, panel, update);
    update();
    panel->setVisible(ViewerInternalConfig().UseSmallPicsInPatList);
    return panel;
}

void TQueryDlgForm::MakeLocalPage()
{
    m_databases = MakeChoice(text::ImageDatabase);
    const TMultiDatabaseConfig& config = MultiDatabaseConfig();
    const std::vector<TDatabaseItem> others = config.Databases;
    m_databases->addItem(config.GetStandardDatabase().name);
    for (const TDatabaseItem& database : others)
        m_databases->addItem(database.name);
    m_databases->setHidden(others.empty());
    connect(m_databases, &QComboBox::activated, this,
        [this](int index) { Guarded([&] { ChooseDatabase(index); }); });
    m_pages[Local].choice = MakeRow({m_databases});

    QPushButton* newPatient = MakeButton(text::NewPatient, text::NewPatientHint);
    QPushButton* send = MakeButton(text::Send, text::SendStudiesHint);
    QPushButton* queue = MakeButton(text::SendQueueWindow, text::SendQueueHint);
    QPushButton* remove = MakeButton(text::Delete, text::DeleteRowsHint);
    MakePage(Local, text::LocalStudies, BrowserID::Database, {newPatient, send, queue, remove});
    const Page& page = m_pages[Local];
    connect(newPatient, &QPushButton::clicked, m_commands,
        [this] { Guarded([this] { m_commands->NewPatient(); }); });
    connect(&page.list->GetRows(), &TStudyRows::Refreshed, this, &TQueryDlgForm::ShowOutcome);
    connect(m_commands, &TListCommands::Changed, this, [this] { Guarded([this] { Search(); }); });
    connect(m_commands, &TListCommands::PatientCorrected, this,
        [this](const QString& lastName, const QString& firstName, const QString& id) {
            Guarded([&] {
                m_fields->FollowPatient(lastName, firstName, id);
                Search();
            });
        });
    connect(m_commands, &TListCommands::PatientWanted, this,
        [this](const QString& lastName, const QString& firstName, const QString& id) {
            Guarded([&] {
                m_fields->SetPatient(lastName, firstName, id);
                Search();
            });
        });
    connect(remove, &QPushButton::clicked, page.list,
        [list = page.list] { Guarded([list] { list->DeleteSelected(); }); });
    connect(send, &QPushButton::clicked, page.list,
        [list = page.list] { Guarded([list] { SendStudies(list->GetSelectedKeys(), list->window()); }); });
    connect(queue, &QPushButton::clicked, page.list, [] { Guarded(ShowSendQueue); });
    const auto update = [newPatient, send, remove, list = page.list] {
        for (QPushButton* button : {send, remove})
            button->setEnabled(!list->GetSelected().empty());
        newPatient->setEnabled(MayEnterPatient());
    };
    connect(page.list, &TDataSelector::FocusChanged, remove, update);
    // The window behind may get images, and lose them.
    if (const QAction* command = m_window.FindAction(kEnterPatientCommand))
        connect(command, &QAction::enabledChanged, newPatient, &QWidget::setEnabled);
    update();
    OpenDatabase();
}

void TQueryDlgForm::MakeRemotePage()
{
    m_groups = MakeChoice(text::StationGroupHint);
    m_stations = MakeChoice(text::StationHint);
    connect(m_groups, &QComboBox::activated, this, [this] {
        Guarded([this] {
            ServersConfig().LastQueryGroup = m_groups->currentData().toString();
            ServersConfig().SaveToDefaultFile();
            LoadStations();
        });
    });
    connect(m_stations, &QComboBox::activated, this, [this] {
        Guarded([this] {
            ServersConfig().LastQueryStation = m_stations->currentText();
            ServersConfig().SaveToDefaultFile();
            OpenStation();
        });
    });
    QPushButton* edit = MakeButton(text::Stations, text::StationsHint);
    connect(edit, &QPushButton::clicked, this, [this] { Guarded([this] { EditStations(); }); });
    m_pages[Remote].choice = MakeRow({m_groups, m_stations, edit});

    auto* toViewer = new QRadioButton(Text(text::ToTheViewer));
    m_toDatabase = new QRadioButton(Text(text::ToTheDatabase));
    toViewer->setChecked(true);
    MakePage(Remote, text::StudiesOfOtherStations, BrowserID::Nodes, {toViewer, m_toDatabase});
    const Page& page = m_pages[Remote];
    connect(m_toDatabase, &QRadioButton::toggled, this, [page](bool isToDatabase) {
        page.list->SetUsualTarget(isToDatabase ? MoveTarget::Database : MoveTarget::Viewer);
        page.closesLoaded->setEnabled(!isToDatabase);
    });
}

// Only where the older product's database is still there.
void TQueryDlgForm::MakeOldPage()
{
    const QString file = ViewerInternalConfig().OlderDatabaseFile;
    if (file.isEmpty())
        return;
    m_oldPatients = new TOldPatientsPage(file);
    m_tabs->addTab(QStringLiteral("Korvu 4 Data"));
    m_stack->addWidget(m_oldPatients);
    m_choices->addWidget(new QWidget);
}

void TQueryDlgForm::MakeDiscPage()
{
    m_discs = MakeChoice(text::DiscHint);
    m_discs->setMinimumContentsLength(40);
    m_discs->addItems(FindDiscs());
    connect(m_discs, &QComboBox::activated, this, [this] { Guarded([this] { OpenDisc(); }); });
    QPushButton* select = MakeButton(text::OpenDiscButton, text::OpenDisc);
    connect(select, &QPushButton::clicked, this, [this] { Guarded([this] { SelectDisc(); }); });
    m_pages[Disc].choice = MakeRow({m_discs, select});
    m_showReport = MakeButton(text::ShowDiscReport, text::ShowDiscReport);
    connect(m_showReport, &QPushButton::clicked, this, [this] { Guarded([this] { ShowDiscReport(); }); });
    MakePage(Disc, text::StudiesOnTheDisc, BrowserID::Directory, {m_showReport});
    connect(m_pages[Disc].list, &TDataSelector::FocusChanged, this,
        [this] { Guarded([this] { FindDiscReport(); }); });
    FindDiscReport();
}

void TQueryDlgForm::ApplyPatientListConfig()
{
    const TPatientListConfig& config = PatientListConfig();
    for (const PageIndex index : {Local, Remote, Disc})
        m_pages[index].list->SetLoadOnDoubleClick(config.LoadByDblClick);
    // Both show one setting; a disc has its own.
    for (const PageIndex index : {Local, Remote}) {
        QCheckBox* box = m_pages[index].closesLoaded;
        const QSignalBlocker blocker(box);
        box->setChecked(config.ClearBeforeLoad);
    }
}

void TQueryDlgForm::ConfigurationChanged(TConfigBase& sender, const QString& key)
{
    if (&sender == &MultiDatabaseConfig()) {
        OpenDatabase();
        return;
    }
    if (key == QLatin1String("Modalities") || key == kConfigurationLoaded)
        m_fields->LoadModalities();
    if (key == QLatin1String("StudydateRanges") || key == kConfigurationLoaded)
        m_fields->LoadStudyDateRanges();
    ApplyPatientListConfig();
}

void TQueryDlgForm::BringToFront()
{
    if (isMinimized())
        showNormal();
    show();
    raise();
    activateWindow();
    UpdateList(m_tabs->currentIndex());
    if (m_tabs->currentIndex() != Disc)
        m_fields->FocusFirst();
}

void TQueryDlgForm::ShowAndSearch()
{
    m_pages[Local].searched.reset();
    m_tabs->setCurrentIndex(Local);
    BringToFront();
}

void TQueryDlgForm::ShowDisc()
{
    if (m_tabs->currentIndex() == Disc)
        OpenDisc();
    m_tabs->setCurrentIndex(Disc); // before the window opens: the database isn't searched
    BringToFront();
    m_pages[Disc].list->setFocus();
}

void TQueryDlgForm::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_F1)
        close();
    else
        QDialog::keyPressEvent(event);
}

void TQueryDlgForm::ShowPage(int index)
{
    m_stack->setCurrentIndex(index);
    m_choices->setCurrentIndex(index);
    const bool hasFields = index == Local || index == Remote; // a disc is short enough to be shown whole
    m_fields->setEnabled(hasFields);
    m_fields->EnableStudyState(index == Local);
    m_clear->setEnabled(hasFields);
    ShowStatus(index == Local ? m_outcome : QString());
    if (index == Remote)
        LoadGroups();
    if (isVisible())
        UpdateList(index);
    if (index == Disc)
        OpenDisc();
    if (index == Old)
        m_oldPatients->Search();
}

void TQueryDlgForm::ShowFields(FieldSet set)
{
    m_fields->ShowSet(set);
    const QString name = set == FieldSet::Simple ? QStringLiteral("Simple") : QStringLiteral("Full");
    if (ViewerInternalConfig().QueryDialogStyle == name)
        return;
    ViewerInternalConfig().QueryDialogStyle = name;
    ViewerInternalConfig().SaveToDefaultFile();
}

void TQueryDlgForm::ShowStatus(const QString& text)
{
    m_status->setText(text);
}

SearchTarget TQueryDlgForm::TargetOf(int index) const
{
    return index == Local                                  ? SearchTarget::Database
        : ViewerInternalConfig().ForceDelimiterInDICOMFind ? SearchTarget::NodeWithDelimiter
                                                           : SearchTarget::Node;
}

void TQueryDlgForm::Search()
{
    ShowStatus({});
    m_outcome.clear();
    const int index = m_tabs->currentIndex();
    if (index == Disc)
        return OpenDisc();
    if (index == Old)
        return m_oldPatients->Search();
    const std::optional<TFindSearchOptions> options = m_fields->Read();
    if (!options)
        return;
    if (index == Remote) {
        OpenStation(); // its address may be another one by now
        if (!m_node)
            return;
    }
    Page& page = m_pages[index];
    page.searched = options;
    page.list->setFocus(); // the next Enter opens what was found
    page.list->Query(MakeConditions(*options, TargetOf(index)));
}

// The pages share their fields: what these say and what is listed below belong together. Another day may have
// begun since the search, too.
void TQueryDlgForm::UpdateList(int index)
{
    if (index != Local && index != Remote)
        return;
    const std::optional<TFindSearchOptions>& searched = m_pages[index].searched;
    if (!searched && index == Remote)
        return;
    const std::optional<TFindSearchOptions> options = searched ? m_fields->Read() : std::nullopt;
    const SearchTarget target = TargetOf(index);
    if (!searched || (options && MakeConditions(*options, target) != MakeConditions(*searched, target)))
        Search();
    else if (index == Local)
        m_refresh.Request();
}

void TQueryDlgForm::RefreshDatabase()
{
    Page& page = m_pages[Local];
    if (!isVisible() || m_tabs->currentIndex() != Local || !page.searched)
        return; // it is done when the user comes back
    if (page.list->GetRows().IsSearching())
        return m_refresh.Request();
    page.searched->WorkOutDates();
    m_fields->UpdateChosenDates();
    page.list->Refresh(MakeConditions(*page.searched, SearchTarget::Database));
}

void TQueryDlgForm::SearchEnded(PageIndex index)
{
    const TDataSelector& list = *m_pages[index].list;
    if (index == Local)
        ShowOutcome();
    // Nothing to choose from: the user goes on typing.
    if (m_pages[index].list->GetRows().GetTopRowCount() == 0 && index != Disc
        && list.isAncestorOf(QApplication::focusWidget()))
        m_fields->FocusFirst();
}

// Of a search in the image database.
void TQueryDlgForm::ShowOutcome()
{
    const Page& page = m_pages[Local];
    const TStudyRows& rows = page.list->GetRows();
    const bool isEmpty = rows.GetFindState() == FindState::Done && rows.GetTopRowCount() == 0;
    QString outcome;
    if (rows.HasMoreRows())
        outcome = Text(text::SearchTruncated)
                      .replace(QLatin1String("%s"), QString::number(DBPreferences().MaxDBQueryResults),
                          Qt::CaseInsensitive);
    else if (isEmpty && page.searched && MakeConditions(*page.searched, SearchTarget::Database).empty())
        outcome = Text(text::NoImagesYet);            // where images come from
    if (std::exchange(m_outcome, outcome) != outcome) // else the user may read something else there
        ShowStatus(outcome);
}

void TQueryDlgForm::RetrieveEnded(PageIndex index, bool isComplete)
{
    Page& page = m_pages[index];
    page.lacksImages |= !isComplete;
    if (page.list->GetRows().IsRetrieving())
        return; // the list tells what goes wrong with the others
    const bool isDone = !std::exchange(page.lacksImages, false);
    if (isDone && PatientListConfig().CloseAfterLoad && !HasUserTurnedFrom(index))
        QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
}

// While a node was sending, he has begun another search or is being asked something. What he types next would
// reach the images.
bool TQueryDlgForm::HasUserTurnedFrom(PageIndex index) const
{
    return m_tabs->currentIndex() != index || m_fields->isAncestorOf(focusWidget())
        || QApplication::activeModalWidget();
}

// Another database may have the same studies, with other images.
void TQueryDlgForm::OpenDatabase()
{
    const std::optional<TDatabaseItem> current = MultiDatabaseConfig().ImageDatabase;
    m_databases->setCurrentIndex(std::max(current ? m_databases->findText(current->name) : 0, 0));
    m_pages[Local].list->SetSource(std::make_shared<TDicomDBSource>());
    m_pages[Local].searched.reset();
    if (isVisible() && m_tabs->currentIndex() == Local)
        Search();
}

void TQueryDlgForm::ChooseDatabase(int index)
{
    TMultiDatabaseConfig& config = MultiDatabaseConfig();
    const std::vector<TDatabaseItem> others = config.Databases;
    const std::optional<TDatabaseItem> chosen =
        index > 0 ? std::optional(others.at(index - 1)) : std::nullopt;
    if (config.ImageDatabase.Get() == chosen)
        return;
    for (const auto& action : GetLoadActions().GetAll())
        if (action->IsPending())
            action->SetStopped(true);
    if (const auto container = FindService<IDataContainer2>())
        container->GetDataLoader().ClearQueue();
    config.ImageDatabase = chosen; // tells all lists
}

void TQueryDlgForm::LoadGroups()
{
    m_groups->clear();
    m_groups->addItem(Text(text::All), kAllGroups);
    for (const QString& group : GetGroupList())
        if (!group.isEmpty())
            m_groups->addItem(group, group);
    m_groups->setCurrentIndex(std::max(m_groups->findData(ServersConfig().LastQueryGroup.Get()), 0));
    LoadStations();
}

void TQueryDlgForm::LoadStations()
{
    m_stations->clear();
    const QString group = m_groups->currentData().toString();
    for (const TServerEntryDB& station : ::LoadStations())
        if (station.protocol == StationProtocol::Dicom && (group == kAllGroups || group == station.groupID))
            m_stations->addItem(station.description);
    const int last = m_stations->findText(ServersConfig().LastQueryStation);
    m_stations->setCurrentIndex(last >= 0 || m_stations->count() == 0 ? last : 0);
    OpenStation();
}

void TQueryDlgForm::OpenStation()
{
    const Page& page = m_pages[Remote];
    const std::optional<TServerEntryDB> station =
        m_stations->currentIndex() < 0 ? std::nullopt : FindStation(m_stations->currentText());
    page.list->SetCaption(station ? station->description : Text(text::StudiesOfOtherStations));
    ShowStatus(station ? QString() : Text(text::NoStationYet));
    std::optional<DicomNode> node;
    if (station)
        node = {DicomserviceConfig().ServerAeTitle, station->aeTitle, station->hostname,
            static_cast<std::uint16_t>(station->port)};
    if (m_node == node)
        return; // what was found there stays
    m_node = node;
    m_pages[Remote].searched.reset();
    page.list->SetSource(node ? std::make_shared<TDicomQRSource>(*node) : nullptr);
}

void TQueryDlgForm::EditStations()
{
    ShowStationList(this);
    LoadGroups();
}

void TQueryDlgForm::SelectDisc()
{
    TViewerInternalConfig& config = ViewerInternalConfig();
    const QString file = QFileDialog::getOpenFileName(this, Text(text::OpenDisc),
        config.LastDicomDirDirectory, QStringLiteral("DICOMDIR (DICOMDIR dicomdir)"));
    if (file.isEmpty())
        return;
    const QString folder = QFileInfo(file).path();
    config.LastDicomDirDirectory = QFileInfo(folder).path();
    config.SaveToDefaultFile();
    if (m_discs->findText(folder) < 0)
        m_discs->addItem(folder);
    m_discs->setCurrentText(folder);
    OpenDisc();
}

void TQueryDlgForm::OpenDisc()
{
    const Page& page = m_pages[Disc];
    const QString folder = m_discs->currentText();
    ShowStatus(folder.isEmpty() ? Text(text::ChooseDicomDir) : QString());
    if (folder.isEmpty())
        return;
    m_reports.reset();
    page.list->SetCaption(folder);
    page.list->SetSource(
        std::make_shared<TDicomDirSource>(folder, ViewerInternalConfig().SortSeriesByNumberInMove));
    page.list->setFocus();
    page.list->Query();
}

void TQueryDlgForm::FindDiscReport()
{
    const TQuerySet* row = m_pages[Disc].list->GetFocusedRow();
    while (row && !FindItem(row->items, tag::StudyInstanceUID))
        row = row->parent;
    m_report.clear();
    if (row) {
        TQueryItems study = row->items;
        if (row->parent) // the patient, where he has a row of his own
            std::ranges::copy(row->parent->items, std::back_inserter(study));
        if (!m_reports)
            m_reports.emplace(m_discs->currentText());
        m_report = m_reports->Find(study);
    }
    m_showReport->setEnabled(!m_report.isEmpty());
    m_showReport->setToolTip(m_report);
}

void TQueryDlgForm::ShowDiscReport()
{
    const QStringList program = DefaultProgramFor(m_report);
    if (program.isEmpty() || !QProcess::startDetached(program.front(), program.mid(1)))
        throw Exception(
            Text(text::NoProgramForDocument).arg(QMimeDatabase().mimeTypeForFile(m_report).name()));
}
