/*
 * Searches the local image database and offers commands for the studies and series found. Search
 * starts afresh, whereas notices of change and a timer go through m_refresh to Refresh, which
 * repeats the last search in place. The rows report back to ShowOutcome, which keeps the status
 * text in m_outcome so that Open can show it again. Choosing a database only writes the
 * configuration; OpenDatabase reads it from there and gives the list a new source.
 */
#include "browser/query/DatabasePage.h"

#include "browser/BrowserTexts.h"
#include "browser/correct/ListCommands.h"
#include "browser/correct/OutsidePrograms.h"
#include "browser/correct/PatientCommands.h"
#include "browser/list/PicList.h"
#include "browser/query/SearchFields.h"
#include "browser/queue/SendStudies.h"
#include "browser/sources/DatabaseSource.h"
#include "data/container/LoadActions.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/services/ServiceAccessors.h"

#include <QAction>
#include <QComboBox>
#include <QPushButton>

namespace {

constexpr int kRefreshInterval = 1000; // milliseconds, while images arrive
// Also milliseconds: how often the page asks for a refresh by itself, without being told of a
// change.
constexpr int kOthersInterval = 30000;

void ChooseDatabase(int index)
{
    TMultiDatabaseConfig& config = MultiDatabaseConfig();
    const std::vector<TDatabaseItem> others = config.Databases;
    // Item 0 is the standard database and is stored as no value; item 2 is others.at(1). An index
    // beyond the configured list throws here, before anything has been stopped or changed.
    const std::optional<TDatabaseItem> chosen =
        index > 0 ? std::optional(others.at(index - 1)) : std::nullopt;
    // Choosing the present database again must not stop its loading.
    if (config.ImageDatabase.Get() == chosen)
        return;
    // Loading that is still pending was asked for under the former database. It is stopped and the
    // queue emptied before the configuration changes.
    for (const auto& action : GetLoadActions().GetAll())
        if (action->IsPending())
            action->SetStopped(true);
    if (const auto container = FindService<IDataContainer2>())
        container->GetDataLoader().ClearQueue();
    config.ImageDatabase = chosen; // the configuration tells all lists of it
}

// The standard one comes first.
QComboBox* MakeDatabaseChoice()
{
    QComboBox* databases = MakePlaceChoice(text::ImageDatabase);
    const TMultiDatabaseConfig& config = MultiDatabaseConfig();
    const std::vector<TDatabaseItem> others = config.Databases;
    // ChooseDatabase relies on this order: the standard one at 0, then the others, each one place
    // after its index in the configuration.
    databases->addItem(config.GetStandardDatabase().name);
    for (const TDatabaseItem& database : others)
        databases->addItem(database.name);
    databases->setHidden(others.empty());
    // The signal "activated" comes only when the user chooses, so setting the index in
    // OpenDatabase doesn't lead back into ChooseDatabase.
    QObject::connect(databases, &QComboBox::activated, databases,
        [](int index) { Guarded([&] { ChooseDatabase(index); }); });
    return databases;
}

}

// The base class is built first, with the list and the strip that m_commands is given.
TDatabasePage::TDatabasePage(IViewerWindow& window, TSearchFields& fields)
    : TSearchPage(window,
        {.caption = text::LocalStudies,
            .id = BrowserID::Database,
            .columns = DatabaseColumns(),
            .mayDelete = true,
            .open = text::OpenImages,
            .stripHeight = &TViewerInternalConfig::PatListLocalSMPPanelHeight},
        fields)
    , m_commands(new TListCommands(GetList(), GetStrip(), window))
    , m_databases(MakeDatabaseChoice())
    , m_refresh([this] { Guarded([this] { Refresh(); }); }, kRefreshInterval)
{
    AddChoices({m_databases});
    AddSeriesCommands();

    QPushButton* newPatient = MakePageButton(text::NewPatient, text::NewPatientHint);
    QPushButton* send = MakePageButton(text::Send, text::SendStudiesHint);
    QPushButton* queue = MakePageButton(text::SendQueueWindow, text::SendQueueHint);
    QPushButton* remove = MakePageButton(text::Delete, text::DeleteRowsHint);
    Arrange({newPatient, send, queue, remove});

    TDataSelector* list = &GetList();
    connect(newPatient, &QPushButton::clicked, m_commands,
        [this] { Guarded([this] { m_commands->NewPatient(); }); });
    // The list is the context of these connections, so they end with it and the captured pointer
    // isn't used afterwards.
    connect(send, &QPushButton::clicked, list,
        [list] { Guarded([list] { SendStudies(list->GetSelectedKeys(), list->window()); }); });
    connect(queue, &QPushButton::clicked, list, [] { Guarded(ShowSendQueue); });
    connect(remove, &QPushButton::clicked, list, [list] { Guarded([list] { list->DeleteSelected(); }); });
    // Sending and deleting need a selection; entering a patient depends on the window instead.
    const auto update = [newPatient, send, remove, list] {
        for (QPushButton* button : {send, remove})
            button->setEnabled(!list->GetSelected().empty());
        newPatient->setEnabled(MayEnterPatient());
    };
    connect(list, &TDataSelector::FocusChanged, remove, update);
    // The window behind may get images, and lose them.
    if (const QAction* command = window.FindAction(kEnterPatientCommand))
        connect(command, &QAction::enabledChanged, newPatient, &QWidget::setEnabled);
    // No signal has come yet, so the buttons get their first state by hand.
    update();

    connect(&list->GetRows(), &TStudyRows::QueryEnded, this, &TDatabasePage::ShowOutcome);
    connect(&list->GetRows(), &TStudyRows::Refreshed, this, &TDatabasePage::ShowOutcome);
    FollowCommands();
    // The source is set only now that the signals of the rows are connected, so ShowOutcome misses
    // nothing of the first search.
    OpenDatabase();
    m_subscription = AddStoreListener(this);
    // The timer only makes a request. Whether anything is done is decided in Refresh, which skips
    // a hidden page.
    connect(&m_others, &QTimer::timeout, this, [this] { m_refresh.Request(); });
    m_others.start(kOthersInterval);
}

void TDatabasePage::AddSeriesCommands()
{
    const auto add = [this](const char* icon, text::Number toolTip, void (TListCommands::*run)(),
                         SeriesNeeded needed = SeriesNeeded::Any) {
        // The pointer is copied when the button is made, so m_commands must be set before this
        // method runs.
        TListCommands* const commands = m_commands; // GCC's sanitizer loses "this" here
        AddSeriesButton(
            icon, toolTip, [commands, run] { (commands->*run)(); }, needed);
    };
    AddSeriesButton("edit-delete", text::DeleteSeriesHint, [this] { GetStrip().DeleteSelectedSeries(); });
    add("edit-comment", text::SeriesComment, &TListCommands::EditSeriesComment, SeriesNeeded::One);
    add("document-export", text::ExportSelectedHint, &TListCommands::ExportSeries);
    // The three programs below are looked up once, while the buttons are made. One that is
    // configured later gets no button on this page.
    if (!ViewerInternalConfig().OrthoExe.Get().isEmpty())
        add("measure", text::PlanOperationHint, &TListCommands::StartPlanning);
    if (!FindVolumeRenderer().isEmpty())
        add("draw-cuboid", text::VolumeHint, &TListCommands::StartRenderer);
    if (!ViewerInternalConfig().ExternalExePath.Get().isEmpty())
        add("system-run", text::ExternalProgram, &TListCommands::StartExternalProgram);
}

void TDatabasePage::FollowCommands()
{
    connect(m_commands, &TListCommands::Changed, this, [this] { Guarded([this] { Search(); }); });
    connect(m_commands, &TListCommands::PatientCorrected, this,
        [this](const QString& lastName, const QString& firstName, const QString& id) {
            // The fields must have the corrected patient before the search starts, or it would
            // still look for the old one. PatientWanted below keeps the same order.
            Guarded([&] {
                GetFields().FollowPatient(lastName, firstName, id);
                Search();
            });
        });
    connect(m_commands, &TListCommands::PatientWanted, this,
        [this](const QString& lastName, const QString& firstName, const QString& id, QDate birthDate) {
            Guarded([&] {
                GetFields().SetPatient(lastName, firstName, id, birthDate);
                Search();
            });
        });
}

void TDatabasePage::Open()
{
    // Sent even when empty, so that a status text from elsewhere doesn't stay.
    Q_EMIT StatusChanged(m_outcome);
}

void TDatabasePage::Search()
{
    // Cleared without a signal. ShowOutcome reports only a changed text, and this way a second
    // search with the same outcome is reported again.
    m_outcome.clear();
    TSearchPage::Search();
}

void TDatabasePage::Update()
{
    // Without an earlier search there is nothing to refresh, so a full one is made; the same goes
    // for an outdated list.
    if (!GetSearched() || IsOutdated())
        Search();
    else
        m_refresh.Request();
}

void TDatabasePage::OpenDatabase()
{
    const std::optional<TDatabaseItem> current = MultiDatabaseConfig().ImageDatabase;
    // A name that isn't among the items gives -1, which becomes 0, the standard database.
    m_databases->setCurrentIndex(std::max(current ? m_databases->findText(current->name) : 0, 0));
    GetList().SetSource(std::make_shared<TDicomDBSource>());
    ForgetSearch();
    if (isVisible())
        Search();
}

void TDatabasePage::Refresh()
{
    TFindSearchOptions* const searched = GetSearched();
    if (!isVisible() || !searched)
        return; // the list is brought up to date when the user comes back to it
    // A running search isn't disturbed; the refresh is put off by asking for it again.
    if (GetList().GetRows().IsSearching())
        return m_refresh.Request();
    // Changes the kept search itself. The dates have to be worked out before the conditions are
    // made from them.
    searched->WorkOutDates();
    GetFields().UpdateChosenDates();
    GetList().Refresh(MakeConditions(*searched, SearchTarget::Database));
}

void TDatabasePage::ShowOutcome()
{
    const TStudyRows& rows = GetList().GetRows();
    // A search that is still running or has failed may have no rows either, but only a finished
    // one counts as empty.
    const bool isEmpty = rows.GetFindState() == FindState::Done && rows.GetTopRowCount() == 0;
    const TFindSearchOptions* searched = GetSearched();
    QString outcome;
    // A cut-off list comes first. With a limit of 500, the placeholder in the text becomes 500,
    // whether it is written %s or %S. An empty list is mentioned only if the search had no
    // conditions, for otherwise the database may well have images that just don't fit them.
    if (rows.HasMoreRows())
        outcome = Text(text::SearchTruncated)
                      .replace(QLatin1String("%s"), QString::number(DBPreferences().MaxDBQueryResults),
                          Qt::CaseInsensitive);
    else if (isEmpty && searched && MakeConditions(*searched, SearchTarget::Database).empty())
        outcome = Text(text::NoImagesYet);            // this text tells where images come from
    if (std::exchange(m_outcome, outcome) != outcome) // an old outcome mustn't replace a newer status text
        Q_EMIT StatusChanged(outcome);
}
