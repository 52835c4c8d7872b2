#include "browser/query/StudyPage.h"

#include "browser/BrowserTexts.h"
#include "browser/list/PicList.h"
#include "browser/query/WindowWish.h"
#include "browser/retrieves/RetrieveStrip.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ViewerInternalConfig.h"

#include <QCheckBox>
#include <QPushButton>
#include <QSplitter>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

constexpr int kMargin = 12;

BrowserLayout LayoutOf(const THeaders& columns, bool mayDelete)
{
    BrowserLayout layout;
    layout.headers = columns;
    layout.options.setFlag(dsAllowDelete, mayDelete);
    layout.options.setFlag(dsLoadOnDblClick);
    return layout;
}

}

TStudyPage::TStudyPage(IViewerWindow& window, const Kind& kind)
    : m_list(new TDataSelector(Text(kind.caption), kind.id, LayoutOf(kind.columns, kind.mayDelete)))
    , m_strip(new TPicList(*m_list))
    , m_splitter(new QSplitter(Qt::Vertical))
    , m_seriesButtons(new QVBoxLayout)
    , m_closesLoaded(new QCheckBox(Text(text::CloseLoadedPatients)))
    , m_retrieve(MakePageButton(kind.open, text::OpenStudiesHint))
    , m_stripHeight(ViewerInternalConfig().*kind.stripHeight)
{
    m_list->ShowEditorButton(true);
    m_closesLoaded->setToolTip(Text(text::CloseLoadedHint));
    connect(m_splitter, &QSplitter::splitterMoved, this,
        [this] { m_stripHeight = m_splitter->sizes().value(1); });
    m_list->GetRows().SetViewerWish([this, &window] {
        return std::make_shared<TWindowWish>(window, this->window(), m_closesLoaded->isChecked());
    });
    connect(m_retrieve, &QPushButton::clicked, m_list,
        [list = m_list] { Guarded([list] { list->MoveSelected(); }); });
    connect(m_list, &TDataSelector::MoveEnded, this, [this](bool isComplete, MoveTarget target) {
        if (target != MoveTarget::Callback) // nothing was to be opened
            Guarded([&] { RetrieveEnded(isComplete); });
    });
    connect(m_list, &TDataSelector::LoadOnDoubleClickChosen, this, [](bool loads) {
        PatientListConfig().LoadByDblClick = loads; // in all lists
        PatientListConfig().SaveToDefaultFile();
    });
    const auto update = [this] { m_retrieve->setEnabled(!m_list->GetSelected().empty()); };
    connect(m_list, &TDataSelector::FocusChanged, this, update);
    update();
    AddSeriesButton("document-open", text::OpenSeriesHint, [this] { m_strip->MoveSelectedSeries(); });
}

// The list goes after this object, and still has something to tell then.
TStudyPage::~TStudyPage()
{
    m_list->disconnect(this);
    m_list->GetRows().disconnect(this);
}

void TStudyPage::AddSeriesButton(
    const char* icon, text::Number toolTip, const std::function<void()>& act, SeriesNeeded needed)
{
    auto* button = new QToolButton;
    button->setIcon(QIcon::fromTheme(QLatin1String(icon)));
    button->setToolTip(Text(toolTip));
    button->setAutoRaise(true);
    connect(button, &QToolButton::clicked, m_strip, [act] { Guarded(act); });
    m_seriesButtons->addWidget(button);
    m_needs.emplace_back(button, needed);
}

void TStudyPage::Arrange(std::initializer_list<QWidget*> buttons)
{
    auto* strip = new QWidget;
    auto* stripLayout = new QHBoxLayout(strip);
    stripLayout->setContentsMargins({});
    stripLayout->addWidget(m_strip, 1);
    m_seriesButtons->addStretch();
    stripLayout->addLayout(m_seriesButtons);
    connect(m_strip->selectionModel(), &QItemSelectionModel::selectionChanged, strip,
        [this] { UpdateSeriesButtons(); });
    connect(m_strip->model(), &QAbstractItemModel::modelReset, strip, [this] { UpdateSeriesButtons(); });
    UpdateSeriesButtons();
    strip->setVisible(ViewerInternalConfig().UseSmallPicsInPatList);

    m_splitter->setChildrenCollapsible(false);
    m_splitter->addWidget(m_list);
    m_splitter->addWidget(strip);
    m_splitter->setStretchFactor(0, 1);
    constexpr int kAllTheRest = 700;
    m_splitter->setSizes({kAllTheRest, m_stripHeight});

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(m_splitter, 1);
    layout->addWidget(new TRetrieveStrip); // its lines move neither the rows nor the buttons
    auto* row = new QHBoxLayout;
    for (QWidget* button : buttons)
        row->addWidget(button);
    row->addStretch();
    row->addWidget(m_closesLoaded);
    row->addSpacing(kMargin);
    row->addWidget(m_retrieve);
    layout->addLayout(row);
}

void TStudyPage::UpdateSeriesButtons()
{
    const int count = m_strip->GetSelectedCount();
    for (const auto& [button, needed] : m_needs)
        button->setEnabled(needed == SeriesNeeded::One ? count == 1 : count > 0);
}

void TStudyPage::ApplySettings()
{
    m_list->SetLoadOnDoubleClick(PatientListConfig().LoadByDblClick);
}

void TStudyPage::FocusList()
{
    m_list->setFocus();
}

int TStudyPage::GetRowWidth() const
{
    return m_list->GetRowWidth();
}

void TStudyPage::RetrieveEnded(bool isComplete)
{
    m_lacksImages |= !isComplete;
    if (m_list->GetRows().IsRetrieving())
        return; // decided when the last retrieve has ended
    if (!std::exchange(m_lacksImages, false))
        Q_EMIT Retrieved();
}
