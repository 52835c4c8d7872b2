/*
 * Puts macros onto images by buttons and keeps the buttons in step with the active view. A click
 * runs Toggle, which gives or takes the macro through ApplyFilterMakro; ShowMakro learns what the
 * active view has, and UpdateButtons marks the buttons by that and by the configuration. The
 * standard macro is kept in the configuration by name and category. Elsewhere macros are told
 * apart by section name, since tuning puts changed copies in the place of the former objects.
 */
#include "filters/macros/MakroPages.h"

#include "filters/ChosenButton.h"
#include "filters/FiltersTexts.h"
#include "filters/macros/FilterMakroConfig.h"
#include "filters/macros/FilterMakroFilter.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"

#include <QGridLayout>
#include <QMenu>
#include <QTabBar>
#include <QToolButton>

namespace {

constexpr int kSpacing = 3;
constexpr int kButtonHeight = 27;
const QString kStandardMark = QStringLiteral("* ");

// Empty without an active view. The whole series counts only when the configuration asks for it
// and an area is active; else it is the active view alone.
std::vector<std::shared_ptr<IViewItem>> ViewsToChange()
{
    const auto gui = GetGUIManager();
    const auto active = gui->GetActiveViewItem();
    if (!active)
        return {};
    const ISeriesArea* area = gui->GetActiveSeriesArea();
    return GUIConfig().ApplyFiltermakrosToSeries && area ? area->GetViews() : std::vector{active};
}

// The active view decides the direction for all: if it has this macro, the macro comes off, else
// it goes on, also in place of another one.
void Toggle(const QString& sectionName)
{
    const auto active = GetGUIManager()->GetActiveViewItem();
    const auto makro = GetFilterMakroList()->FindBySectionName(sectionName);
    const auto hasMakro = [&](const IViewItem& view) {
        const auto own = GetFilterMakro(view);
        return own && own->sectionName == sectionName;
    };
    if (!active || !hasMakro(*active)) {
        if (active)
            GetFilterMakroList()->SetLastChosen(sectionName);
        return ApplyFilterMakro(ViewsToChange(), makro);
    }
    // Otherwise FindMakroForScans could go on giving new scans the macro that is being taken off.
    GetFilterMakroList()->SetLastChosen({});

    // A macro that went onto several images at once comes off them at once, whatever the configuration says
    // by now.
    const ISeriesArea* area = GetGUIManager()->GetActiveSeriesArea();
    auto views = area ? area->GetViews() : std::vector{active};
    // What stays in the list are the views that got the macro together with the active one and,
    // while the setting for series is on, those that got the same macro separately. Images with
    // another macro keep theirs.
    std::erase_if(views, [&](const auto& view) {
        return !HaveMakroInCommon(*active, *view)
            && !(GUIConfig().ApplyFiltermakrosToSeries && hasMakro(*view));
    });
    ApplyFilterMakro(views, nullptr);
}

bool IsStandard(const FilterMakro& makro)
{
    const TFilterMakroConfig& config = FilterMakroConfig();
    // A macro without a name is never the standard, so an unset name in the configuration matches
    // none. Name and category must both fit, as two pages may have buttons of the same name.
    return !makro.name.isEmpty() && makro.name == config.StandardName.Get()
        && makro.category == config.StandardCategory.Get();
}

void MakeStandard(const FilterMakro& makro)
{
    FilterMakroConfig().StandardCategory = makro.category;
    FilterMakroConfig().StandardName = makro.name;
    FilterMakroConfig().SaveToDefaultFile();
}

}

TMakroPages::TMakroPages(QWidget* parent)
    : QTabWidget(parent)
    , m_standardChanged(FilterMakroConfig().Attach(this))
{
    for (const FilterMakroPtr& makro : GetFilterMakroList()->GetMakros())
        AddButton(*makro);
    // m_columns is still 0, so this call does place the buttons.
    PlaceButtons(1);
    setCurrentIndex(FilterMakroConfig().LastActivePage);
    UpdateButtons();
    // Connected last, because adding the first tab emits currentChanged as well and would store
    // page 0 before the last page is read.
    connect(this, &QTabWidget::currentChanged, this, [](int index) {
        FilterMakroConfig().LastActivePage = index;
        FilterMakroConfig().SaveToDefaultFile();
    });
}

QWidget* TMakroPages::PageOf(const QString& category)
{
    // Categories that differ only in case share one page, under the spelling that came first.
    for (int i = 0; i < count(); ++i)
        if (widget(i)->objectName().compare(category, Qt::CaseInsensitive) == 0)
            return widget(i);
    auto* page = new QWidget(this);
    // The plain category is kept here as the key, for UpdateButtons may put a mark before the
    // title of the tab.
    page->setObjectName(category);
    auto* grid = new QGridLayout(page);
    grid->setSpacing(kSpacing);
    grid->setContentsMargins(kSpacing, kSpacing, kSpacing, kSpacing);
    grid->setAlignment(Qt::AlignTop);
    addTab(page, category);
    return page;
}

void TMakroPages::AddButton(const FilterMakro& makro)
{
    auto* page = PageOf(makro.category);
    auto* button = new QToolButton(page);
    button->setText(makro.name);
    button->setToolTip(makro.hint);
    button->setCheckable(true);
    button->setFixedHeight(kButtonHeight);
    button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    button->setContextMenuPolicy(Qt::CustomContextMenu);
    m_buttons.push_back({button, makro.sectionName});

    connect(button, &QToolButton::clicked, this, [this, section = makro.sectionName] {
        Guarded([&] { Toggle(section); });
        UpdateButtons(); // without an image the button comes up again
    });
    connect(button, &QToolButton::customContextMenuRequested, this,
        [this, button, section = makro.sectionName](
            QPoint position) { ShowMenu(section, button->mapToGlobal(position)); });
}

// Counts the places on each page separately: with two columns the third button, place 2, goes to
// row 1, column 0. Adding a button again moves it to its new cell. The second column gets a
// stretch of 1 or 0, so two columns are equally wide and a single one takes the full width.
void TMakroPages::PlaceButtons(int columns)
{
    if (columns == std::exchange(m_columns, columns))
        return;
    std::map<const QWidget*, int> counts;
    for (const Button& button : m_buttons) {
        const QWidget* page = button.widget->parentWidget();
        const int place = counts[page]++;
        auto* grid = static_cast<QGridLayout*>(page->layout());
        grid->addWidget(button.widget, place / columns, place % columns);
        grid->setColumnStretch(0, 1);
        grid->setColumnStretch(1, columns - 1);
    }
}

// Two buttons stand side by side where their names fit.
void TMakroPages::resizeEvent(QResizeEvent* event)
{
    QTabWidget::resizeEvent(event);
    int widest = 0;
    for (const Button& button : m_buttons)
        widest = std::max(widest, button.widget->sizeHint().width());
    // The widest name on any page decides for all pages. If it takes 80 pixels, two columns need 2
    // * 80 + 5 * 3 = 175; at 174 there is one.
    PlaceButtons(2 * widest + 5 * kSpacing <= width() ? 2 : 1);
}

void TMakroPages::ShowMakro(const FilterMakroPtr& makro)
{
    const QString shown = makro ? makro->sectionName : QString();
    const bool isNew = shown != std::exchange(m_shown, shown);
    UpdateButtons();
    // The page is turned only when the macro has changed. Else each call would pull the user back
    // from a page that he is looking through.
    if (!isNew)
        return;
    const auto button = std::ranges::find(m_buttons, shown, &Button::sectionName);
    if (button != m_buttons.end())
        setCurrentWidget(button->widget->parentWidget());
}

void TMakroPages::UpdateButtons()
{
    const QWidget* standardPage = nullptr;
    for (const Button& button : m_buttons) {
        const auto makro = GetFilterMakroList()->FindBySectionName(button.sectionName);
        const bool isStandard = makro && IsStandard(*makro);
        if (isStandard)
            standardPage = button.widget->parentWidget();
        QFont style = font();
        style.setBold(isStandard);
        button.widget->setFont(style);
        ShowChosen(*button.widget, button.sectionName == m_shown);
    }
    for (int i = 0; i < count(); ++i)
        setTabText(i, (widget(i) == standardPage ? kStandardMark : QString()) + widget(i)->objectName());
}

void TMakroPages::ShowMenu(const QString& sectionName, QPoint position)
{
    QMenu menu;
    QAction* const newScans = menu.addAction(Text(text::StandardFilterForScans));
    newScans->setCheckable(true);
    newScans->setChecked(FilterMakroConfig().ApplyToNewScans);
    menu.addSeparator();
    const QAction* const standard = menu.addAction(Text(text::MakeStandardFilter));
    const QAction* const chosen = menu.exec(position);
    // Null when the menu was closed without a choice. Qt has already toggled the checkable entry
    // here, so isChecked gives the new value.
    if (chosen == newScans) {
        FilterMakroConfig().ApplyToNewScans = newScans->isChecked();
        FilterMakroConfig().SaveToDefaultFile();
    } else if (chosen && chosen == standard) {
        if (const auto makro = GetFilterMakroList()->FindBySectionName(sectionName))
            MakeStandard(*makro);
    }
}

void TuneActiveMakro(const FilterMakroPtr& makro)
{
    GetFilterMakroList()->Replace(makro);
    for (const auto& view : GetGUIManager()->CollectViewItems(false))
        TuneFilterMakro(*view, makro);
}

FilterMakroPtr FindMakroForScans()
{
    const auto list = GetFilterMakroList();
    if (!FilterMakroConfig().ApplyToNewScans)
        return list->GetLastChosen();
    // If the standard isn't in the list, the scan begins without a macro; the last chosen one
    // doesn't step in.
    const auto standard = std::ranges::find_if(
        list->GetMakros(), [](const FilterMakroPtr& makro) { return IsStandard(*makro); });
    return standard == list->GetMakros().end() ? nullptr : *standard;
}
