/*
 * Keeps a list of registered configuration pages and runs the dialog that shows one of them at a
 * time beside a tree. AddPages has to fill the list before a form is built, because the
 * constructor turns it into tree items once. A choice in the tree, by hand or through SelectPage,
 * goes through ItemChosen, which asks the open page whether it may close, and then ShowPage makes
 * and opens the next one. m_item and m_page describe that open page; the scroll area owns it, and
 * the buttons follow its Changed signal.
 */
#include "frame/pages/ConfigurationForm.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"

#include <QDesktopServices>
#include <QEvent>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QSplitter>
#include <QTreeWidget>
#include <QUrl>

namespace {

constexpr int kMargin = 16;
// Tree items of pages keep the page's name under this role. Headings have nothing there, so
// FindPage finds no row for them.
constexpr int kNameRole = Qt::UserRole;

// The order of the tree. Pages that no one has registered are left out.
constexpr const char* kOrder[] = {"ArchiveConfigForm", "AutoRoutingConfigForm", "ColorFontConfigForm",
    "GUIGeneralConfigForm", "HangingProtocolConfigForm", "InstitutionConfigForm", "IntegrationConfigForm",
    "GDTConfigForm", "WorklistSCPConfigForm", "WorklistSCPGDTConfigForm", "WorklistSCUConfigForm",
    "MagnifierConfigForm", "MouseConfigForm", "OnlineArchiveConfigForm", "PicIndexConfigForm",
    "PatientListConfigForm", "ScanConfigForm", "ScoutConfigForm", "SearchpathConfigForm",
    "DicomserviceConfigForm", "DicomEmailConfigForm"};

// A local static exists from the first call on, so pages can also be registered while other
// globals are still being initialised.
std::vector<PageRow>& Pages()
{
    static std::vector<PageRow> pages;
    return pages;
}

// Gives the index in kOrder, so "GDTConfigForm" gets 7. A name that isn't listed gets the length
// of the list, 21, and sorts behind the listed ones.
auto PlaceOf(const PageRow& page)
{
    return std::ranges::find(kOrder, std::string_view(page.name), [](const char* name) {
        return std::string_view(name);
    }) - std::begin(kOrder);
}

// The pointer leads into the vector of Pages(), so it holds only until the next AddPages.
const PageRow* FindPage(const QString& name)
{
    const auto found =
        std::ranges::find_if(Pages(), [&](const PageRow& page) { return name == QLatin1String(page.name); });
    return found == Pages().end() ? nullptr : &*found;
}

QPushButton* MakeButton(text::Number text)
{
    auto* button = new QPushButton(Text(text));
    button->setAutoDefault(false); // Enter belongs to the fields
    return button;
}

}

void AddPages(std::vector<PageRow> pages)
{
    for (PageRow& page : pages) {
        // A row with the same title and name replaces the earlier one, so registering twice gives
        // no second item. Names are compared as text, not as pointers.
        std::erase_if(Pages(), [&](const PageRow& old) {
            return old.title == page.title && std::string_view(old.name) == std::string_view(page.name);
        });
        Pages().push_back(std::move(page));
    }
    // The stable sort keeps unlisted pages, which share one place, in the order of their
    // registration.
    std::ranges::stable_sort(Pages(), {}, PlaceOf);
}

void ShowPage(const QString& name, QWidget* parent)
{
    TConfigurationForm form(parent);
    // An empty name stands for the first page in tree order, which needs at least one registered
    // page.
    form.SelectPage(name.isEmpty() ? QString::fromLatin1(Pages().front().name) : name);
    form.exec();
}

TConfigurationForm::TConfigurationForm(QWidget* parent)
    : QDialog(parent)
    , m_splitter(new QSplitter)
    , m_tree(new QTreeWidget)
    , m_title(new QLabel)
    , m_file(MakeButton(text::None))
    , m_area(new QScrollArea)
    , m_save(MakeButton(text::SaveShort))
    , m_cancel(MakeButton(text::CancelConfiguration))
    , m_defaults(MakeButton(text::DefaultsButton))
{
    setWindowTitle(Text(text::Configuration));
    m_area->setWidgetResizable(true);
    m_area->setFrameShape(QFrame::NoFrame);

    auto* right = new QWidget;
    auto* column = new QVBoxLayout(right);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(MakeHeader());
    column->addWidget(m_area, 1);
    column->addLayout(MakeButtons());

    m_splitter->addWidget(m_tree);
    m_splitter->addWidget(right);
    // Only the right side stretches, so a wider window gives its extra room to the page and not to
    // the tree.
    m_splitter->setStretchFactor(1, 1);
    m_splitter->setChildrenCollapsible(false);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_splitter);

    FillTree();
    connect(m_tree, &QTreeWidget::currentItemChanged, this,
        [this](QTreeWidgetItem* item) { Guarded([&] { ItemChosen(item); }); });
    // ItemChosen already opens the first page below a clicked heading; this moves the tree's mark
    // there too. When that page is open, the second call of ItemChosen returns at once.
    connect(m_tree, &QTreeWidget::itemClicked, this, [this](QTreeWidgetItem* item) {
        if (item->childCount() > 0) // a heading, without a page of its own
            m_tree->setCurrentItem(item->child(0));
    });

    const int letter = fontMetrics().averageCharWidth();
    const QSize room = screen()->availableSize() - QSize(40, 60);
    // With letters 9 pixels wide the wish is 1350 x 900; a free screen area of 1366 x 768 leaves
    // room for 1326 x 708, and that is taken.
    resize(QSize(150 * letter, 100 * letter).boundedTo(room));
    FitToFont();
    UpdateButtons();
}

TConfigurationForm::~TConfigurationForm()
{
    // The page is a child widget and is deleted only after this body, so its edit can still be
    // ended here.
    if (m_page)
        m_page->Close();
}

void TConfigurationForm::FitToFont()
{
    constexpr double kTitleSize = 1.25;
    // Starts from the dialog's font and not from the label's, so repeated calls don't enlarge the
    // title further: 10 points give 12.5 each time.
    QFont title = font();
    title.setBold(true);
    title.setPointSizeF(title.pointSizeF() * kTitleSize);
    m_title->setFont(title);
    m_splitter->setSizes({34 * fontMetrics().averageCharWidth(), width()});
}

// The window grows with its texts, whose size is chosen on one of its pages.
void TConfigurationForm::changeEvent(QEvent* event)
{
    QDialog::changeEvent(event);
    // The title's size and the tree's width were computed from the old font and don't follow a new
    // one by themselves.
    if (event->type() == QEvent::FontChange)
        FitToFont();
}

QWidget* TConfigurationForm::MakeHeader()
{
    m_file->setFlat(true);
    // Without focus, a click here leaves the cursor in the field that is being edited.
    m_file->setFocusPolicy(Qt::NoFocus);
    connect(m_file, &QPushButton::clicked, this, [this] { OpenFile(); });

    auto* header = new QWidget;
    auto* layout = new QHBoxLayout(header);
    layout->setContentsMargins(kMargin, kMargin / 2, kMargin, 0);
    layout->addWidget(m_title);
    layout->addStretch();
    layout->addWidget(m_file);
    return header;
}

QLayout* TConfigurationForm::MakeButtons()
{
    // Save and cancel are enabled only while UpdateButtons finds a page with changes, so m_page
    // isn't null in their handlers.
    connect(m_save, &QPushButton::clicked, this, [this] { Guarded([this] { m_page->Save(); }); });
    connect(m_cancel, &QPushButton::clicked, this, [this] {
        if (AskYesNo(Text(text::DiscardChanges)))
            Guarded([this] { m_page->Cancel(); });
    });
    connect(m_defaults, &QPushButton::clicked, this, [this] { Guarded([this] { m_page->SetDefaults(); }); });

    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(kMargin, kMargin / 2, kMargin, kMargin);
    buttons->addWidget(m_defaults);
    buttons->addStretch();
    buttons->addWidget(m_save);
    buttons->addWidget(m_cancel);
    return buttons;
}

void TConfigurationForm::FillTree()
{
    m_tree->setHeaderHidden(true);
    std::map<int, QTreeWidgetItem*> headings;
    for (const PageRow& page : Pages()) {
        QTreeWidgetItem* parent = nullptr;
        if (page.parent != text::None) {
            // The reference points into the map, so the assignment below is remembered. Pages with
            // the same parent share one heading even when others stand between them, and it
            // appears where the first of them comes.
            QTreeWidgetItem*& heading = headings[page.parent];
            if (!heading) {
                heading = new QTreeWidgetItem(m_tree, {Text(page.parent)});
                heading->setExpanded(true);
            }
            parent = heading;
        }
        auto* item = parent ? new QTreeWidgetItem(parent) : new QTreeWidgetItem(m_tree);
        item->setText(0, Text(page.title));
        item->setData(0, kNameRole, QString::fromLatin1(page.name));
    }
}

bool TConfigurationForm::SelectPage(const QString& name)
{
    for (QTreeWidgetItemIterator item(m_tree); *item; ++item)
        if ((*item)->data(0, kNameRole) == name) {
            m_tree->setCurrentItem(*item);
            // setCurrentItem runs ItemChosen before it returns. If the open page refused to close,
            // m_item is still the old item.
            return m_item == *item;
        }
    return false;
}

void TConfigurationForm::ItemChosen(QTreeWidgetItem* item)
{
    if (item && item->childCount() > 0)
        item = item->child(0); // the arrow keys come to headings too
    const PageRow* row = item ? FindPage(item->data(0, kNameRole).toString()) : nullptr;
    // Also ends the call that comes when the tree is set back to the page that stayed.
    if (!row || item == m_item)
        return;
    if (m_page && !m_page->MayClose()) {
        // The tree is still choosing the item: only afterwards can it go back to the page that stays.
        QMetaObject::invokeMethod(
            this, [this] { m_tree->setCurrentItem(m_item); }, Qt::QueuedConnection);
        return;
    }
    m_item = item;
    ShowPage(*row);
}

void TConfigurationForm::ShowPage(const PageRow& row)
{
    if (m_page)
        m_page->Close();
    // If make or Open throws, m_page stays null and the destructor doesn't close the old page a
    // second time.
    m_page = nullptr;
    std::unique_ptr<TConfigPage> page = row.make();
    page->Open();
    connect(page.get(), &TConfigPage::Changed, this, [this] { UpdateButtons(); });
    m_page = page.get();
    // The scroll area deletes the page it held before and takes over the new one.
    m_area->setWidget(page.release());

    m_title->setText(Text(row.title));
    const QString file = m_page->GetConfig().GetDefaultDataFile();
    m_file->setText(QFileInfo(file).fileName());
    // OpenFile reads the path back from this hint, so it has to stay the full, plain path.
    m_file->setToolTip(file);
    m_defaults->setVisible(row.hasDefaults && m_page->GetConfig().HasDefaults());
    UpdateButtons();
}

void TConfigurationForm::UpdateButtons()
{
    const bool hasChanges = m_page && m_page->HasChanges();
    m_save->setEnabled(hasChanges);
    m_cancel->setEnabled(hasChanges);
}

void TConfigurationForm::OpenFile() const
{
    if (m_page && QFileInfo::exists(m_file->toolTip()))
        QDesktopServices::openUrl(QUrl::fromLocalFile(m_file->toolTip()));
}

void TConfigurationForm::reject()
{
    // QDialog sends Escape and the window's close button here, so both ask about changes first.
    if (!m_page || m_page->MayClose())
        QDialog::reject();
}
