/*
 * Builds the patient list window and passes control between its search fields and its pages.
 * AddPage fills m_pages, the tabs, m_stack and m_choices together, so one index serves all four. A
 * change of tab runs TurnTo, which fits the fields to the new page and opens it, while the search
 * and clear buttons ask GetPage for the page at the moment of the click. Pages answer by signals:
 * a status text goes to the line at the bottom, and a finished retrieval may close the window.
 * Changes of configuration come in through the subscriptions and go on to the fields and pages.
 */
#include "browser/query/QueryDlgForm.h"

#include "browser/BrowserTexts.h"
#include "browser/query/DatabasePage.h"
#include "browser/query/DiscPage.h"
#include "browser/query/OldPatientsPage.h"
#include "browser/query/SearchFields.h"
#include "browser/query/StationPage.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/gui/WindowSize.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QScreen>
#include <QStackedWidget>
#include <QTabBar>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

constexpr QSize kUsualSize(1160, 700);
constexpr int kMargin = 12;

// On X11, a Qt::Window would fall behind its parent. Minimising a dialog would take the parent along.
Qt::WindowFlags FlagsFor(const QWidget* parent)
{
    return parent ? Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint : Qt::Window;
}

}

TQueryDlgForm::TQueryDlgForm(IViewerWindow& window, QWidget* parent)
    : QDialog(parent, FlagsFor(parent))
{
    // A list without a parent that is still open must not keep the application running once the
    // last viewer window has closed.
    setAttribute(Qt::WA_QuitOnClose, false);
    setWindowTitle(Text(text::PatientList));
    setWindowIcon(QIcon::fromTheme(QStringLiteral("view-list-tree")));
    m_choices = new QStackedWidget;
    m_stack = new QStackedWidget;
    m_status = new QLabel;
    // A label would otherwise guess the format, and a text that looks like markup would not be
    // shown as it is.
    m_status->setTextFormat(Qt::PlainText);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    layout->setSpacing(kMargin);
    // MakeTop sets m_tabs and MakeFields sets m_fields. Both must have run before the pages are
    // made below, as AddPage needs the tabs and two of the pages get a reference to the fields.
    layout->addWidget(MakeTop());
    layout->addWidget(MakeFields());
    layout->addWidget(m_stack, 1);
    layout->addWidget(m_status);
    m_database = new TDatabasePage(window, *m_fields);
    m_disc = new TDiscPage(window);
    AddStudyPage(*m_database, text::LocalStudiesTab);
    AddStudyPage(*new TStationPage(window, *m_fields), text::OtherStations);
    AddStudyPage(*m_disc, text::DiscsAndFolders);
    // Only where the older product's database is still there.
    if (const QString file = ViewerInternalConfig().OlderDatabaseFile; !file.isEmpty())
        AddPage(*new TOldPatientsPage(file), QStringLiteral("Korvu 4 Data"));
    ResizeToTexts(*this, kUsualSize);
    // A large screen has room for all columns and more rows.
    const QSize room = screen()->availableSize();
    // On a screen 1920 wide the limit is 1440. With a present width of 1160, a row of 1300 gives
    // 1324 with both margins, and a row of 1600 is cut to 1440. The present width is the least
    // value here because std::clamp must not get an upper bound below its lower one.
    const int widest = std::max(width(), room.width() * 3 / 4);
    resize(std::clamp(m_database->GetRowWidth() + 2 * kMargin, width(), widest),
        std::max(height(), room.height() * 3 / 5));
    // Before any window has its frame, Qt would put the title above the screen.
    move(screen()->availableGeometry().center() - rect().center());

    // Any value but "SIMPLE", in whatever case, gives the full set, an empty one included.
    ShowFields(
        ViewerInternalConfig().QueryDialogStyle.Get().compare(QLatin1String("SIMPLE"), Qt::CaseInsensitive)
                == 0
            ? FieldSet::Simple
            : FieldSet::Full);
    ApplySettings();
    m_subscriptions.push_back(PatientListConfig().Attach(this));
    m_subscriptions.push_back(MultiDatabaseConfig().Attach(this));
    // Connected only now because a tab bar already reports a current tab when its first one is
    // added, and TurnTo would then run in a half-built window. The first page is therefore turned
    // to by hand.
    connect(m_tabs, &QTabBar::currentChanged, this, [this](int index) { Guarded([&] { TurnTo(index); }); });
    TurnTo(0);
}

TQueryDlgForm::~TQueryDlgForm()
{
    ViewerInternalConfig().SaveToDefaultFile(); // keeps the heights of the thumbnail strips
}

QWidget* TQueryDlgForm::MakeTop()
{
    m_tabs = new QTabBar;
    m_tabs->setDrawBase(false);
    m_tabs->setExpanding(false);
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
    QPushButton* search = MakePageButton(text::Search, text::SearchHint);
    // Enter in a text field presses the default button of a dialog. MakePageButton switches
    // autoDefault off, so no other button made by it takes over that part.
    search->setDefault(true);
    connect(search, &QPushButton::clicked, this, [this] { Guarded([this] { GetPage().Search(); }); });
    m_clear = MakePageButton(text::ClearAllFilters, text::ClearAllFilters);
    connect(m_clear, &QPushButton::clicked, this, [this] {
        m_fields->Clear();
        if (GetPage().GetTarget() == SearchTarget::Database) // a node would be asked for everybody
            Guarded([this] { GetPage().Search(); });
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

// The four containers must grow in the same order, since TurnTo and GetPage use the index of a tab
// for them. TakeChoices gives the panel away and the stack becomes its owner, so a page can be
// added only once.
void TQueryDlgForm::AddPage(TQueryPage& page, const QString& caption)
{
    m_pages.push_back(&page);
    m_tabs->addTab(caption);
    m_stack->addWidget(&page);
    m_choices->addWidget(page.TakeChoices().release());
    // A page behind another one may still report. Its text is dropped, or it would be taken for
    // that of the page in front.
    connect(&page, &TQueryPage::StatusChanged, this, [this, &page](const QString& text) {
        if (&GetPage() == &page)
            ShowStatus(text);
    });
}

void TQueryDlgForm::AddStudyPage(TStudyPage& page, text::Number caption)
{
    AddPage(page, Text(caption));
    // The close is queued so that the page gets back from its signal before the window starts to
    // close.
    connect(&page, &TStudyPage::Retrieved, this, [this, &page] {
        if (PatientListConfig().CloseAfterLoad && !HasUserTurnedFrom(page))
            QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
    });
}

// A change to the databases concerns the database page alone and ends here. For the patient list
// settings, the two choices are read anew only for their own key or after a whole load, but the
// pages get their settings for any key.
void TQueryDlgForm::ConfigurationChanged(TConfigBase& sender, const QString& key)
{
    if (&sender == &MultiDatabaseConfig()) {
        m_database->OpenDatabase();
        return;
    }
    if (key == QLatin1String("Modalities") || key == kConfigurationLoaded)
        m_fields->LoadModalities();
    if (key == QLatin1String("StudydateRanges") || key == kConfigurationLoaded)
        m_fields->LoadStudyDateRanges();
    ApplySettings();
}

void TQueryDlgForm::ApplySettings()
{
    for (TQueryPage* page : m_pages)
        page->ApplySettings();
}

void TQueryDlgForm::BringToFront()
{
    // show() alone would leave a minimised window minimised.
    if (isMinimized())
        showNormal();
    show();
    raise();
    activateWindow();
    // TurnTo updates a page only while the window is visible, so a page that was opened in a
    // hidden window gets its update here.
    GetPage().Update();
    if (GetPage().GetTarget())
        m_fields->FocusFirst();
}

void TQueryDlgForm::ShowAndSearch()
{
    // When the database tab is already in front, setting the index reports no change, and the page
    // is reached only by the update in BringToFront.
    m_database->ForgetSearch();
    m_tabs->setCurrentIndex(m_stack->indexOf(m_database));
    BringToFront();
}

void TQueryDlgForm::ShowDisc()
{
    // Turning to the tab it already shows would not run TurnTo, so the page is opened by hand.
    // Otherwise the change of tab opens it, and Open runs once in both cases.
    if (&GetPage() == m_disc)
        m_disc->Open();
    m_tabs->setCurrentIndex(m_stack->indexOf(m_disc)); // else the window would open with a database search
    BringToFront();
    m_disc->FocusList();
}

void TQueryDlgForm::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_F1)
        close();
    else
        QDialog::keyPressEvent(event);
}

// Needs at least one page: a tab bar without tabs has the index -1.
TQueryPage& TQueryDlgForm::GetPage() const
{
    return *m_pages[m_tabs->currentIndex()];
}

void TQueryDlgForm::TurnTo(int index)
{
    TQueryPage& page = *m_pages[index];
    m_stack->setCurrentIndex(index);
    m_choices->setCurrentIndex(index);
    const std::optional<SearchTarget> target = page.GetTarget();
    m_fields->setEnabled(target.has_value());
    m_fields->EnableStudyState(target == SearchTarget::Database);
    m_clear->setEnabled(target.has_value());
    // The line is emptied before the page opens, so that what the page reports while opening
    // stays.
    ShowStatus({});
    page.Open();
    if (isVisible())
        page.Update();
}

// The style is written only when it differs from the stored one, so opening a window with the
// stored style doesn't save the file.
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

// While a node was sending, he has begun another search or is being asked something. What he types next would
// reach the images.
bool TQueryDlgForm::HasUserTurnedFrom(const TStudyPage& page) const
{
    // The keyboard in a search field counts even if nothing has been typed yet, and a modal window
    // counts wherever in the application it belongs.
    return &GetPage() != &page || m_fields->isAncestorOf(focusWidget()) || QApplication::activeModalWidget();
}
