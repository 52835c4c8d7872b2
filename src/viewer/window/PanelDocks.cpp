#include "viewer/window/PanelDocks.h"

#include "foundation/texts/Texts.h"
#include "frame/actions/CommandIcon.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/PanelCommand.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"

#include <QAbstractButton>
#include <QAbstractSlider>
#include <QAbstractSpinBox>
#include <QComboBox>
#include <QDockWidget>
#include <QEvent>
#include <QMainWindow>
#include <QScrollArea>
#include <QTabBar>

namespace {

QString TitleOf(const Panel& panel)
{
    return Text(panel.title);
}

const std::vector<Panel>& Panels()
{
    return GetPluginManager()->GetPanels();
}

// Whatever is clicked in a panel, the arrow keys go on paging through the images instead of choosing another
// window. Only fields for numbers take the keys, until Enter.
void LeaveKeysToImages(const QWidget& panel)
{
    const auto leave = [](QWidget* control) {
        control->setFocusPolicy(static_cast<Qt::FocusPolicy>(control->focusPolicy() & Qt::TabFocus));
    };
    std::ranges::for_each(panel.findChildren<QAbstractButton*>(), leave);
    std::ranges::for_each(panel.findChildren<QAbstractSlider*>(), leave);
    std::ranges::for_each(panel.findChildren<QComboBox*>(), leave);
    std::ranges::for_each(panel.findChildren<QScrollArea*>(), leave); // takes the clicks that others leave
    for (QAbstractSpinBox* field : panel.findChildren<QAbstractSpinBox*>())
        QObject::connect(field, &QAbstractSpinBox::editingFinished, field, [field] {
            IViewPort* const active = GetGUIManager()->GetActiveViewPort();
            if (active && field->hasFocus())
                active->SetFocus();
        });
}

}

TPanelDocks::TPanelDocks(QMainWindow& window)
    : QObject(&window)
    , m_window(window)
{
    for (const Panel& panel : Panels()) {
        auto* dock = new QDockWidget(&window);
        dock->setObjectName(QLatin1String(panel.name));
        dock->setAccessibleName(TitleOf(panel));
        dock->setAllowedAreas(panel.allowed);
        dock->setWidget(panel.make(dock));
        LeaveKeysToImages(*dock->widget());
        window.addDockWidget(panel.place, dock);
        m_docks.push_back(dock);
        UpdateTitle(*dock);
        connect(dock, &QDockWidget::topLevelChanged, this, [this, dock] { UpdateTitle(*dock); });
        // Later, when the layout shows which panel is in front; not when the window goes.
        connect(
            dock, &QDockWidget::visibilityChanged, this, [] { GetPluginManager()->UpdateActions(); },
            Qt::QueuedConnection);
    }
    PlaceDocks();
    window.installEventFilter(this);
}

void TPanelDocks::PlaceDocks()
{
    std::map<Qt::DockWidgetArea, std::pair<std::vector<QDockWidget*>, std::vector<QDockWidget*>>> sides;
    for (std::size_t i = 0; i < m_docks.size(); ++i) {
        auto& [group, columns] = sides[Panels()[i].place];
        (Panels()[i].hasOwnColumn ? columns : group).push_back(m_docks[i]);
    }
    for (const auto& [place, side] : sides) {
        const auto& [group, columns] = side;
        if (group.empty())
            continue;
        for (QDockWidget* column : columns) // first: nothing can be put beside panels in a group
            m_window.splitDockWidget(group.front(), column, Qt::Horizontal);
        for (std::size_t i = 1; i < group.size(); ++i)
            m_window.tabifyDockWidget(group.front(), group[i]);
        group.front()->raise();
    }
}

QDockWidget* TPanelDocks::Find(std::string_view panel) const
{
    const auto row = std::ranges::find(Panels(), panel, &Panel::guid);
    return row == Panels().end() ? nullptr : m_docks[row - Panels().begin()];
}

void TPanelDocks::SetEditing(bool editing)
{
    m_isEditing = editing;
    for (QDockWidget* dock : m_docks)
        UpdateTitle(*dock);
}

// Qt puts the title on the tab too; without one there is only its icon.
void TPanelDocks::UpdateTitle(QDockWidget& dock) const
{
    const bool hasTitle = m_isEditing || dock.isFloating();
    QWidget* const former = dock.titleBarWidget();
    if (hasTitle != (former == nullptr)) {
        dock.setTitleBarWidget(hasTitle ? nullptr : new QWidget(&dock));
        delete former;
    }
    dock.setWindowTitle(hasTitle ? dock.accessibleName() : QString());
}

void TPanelDocks::SetWidth(int pixels)
{
    int group = pixels; // as wide as its widest panel needs it: columns beside it would give way
    for (std::size_t i = 0; i < m_docks.size(); ++i)
        if (!Panels()[i].hasOwnColumn)
            group = std::max(group, m_docks[i]->widget()->minimumSizeHint().width());
    QList<int> widths;
    for (std::size_t i = 0; i < m_docks.size(); ++i) {
        widths << (Panels()[i].hasOwnColumn ? pixels * 4 / 5 : group); // the images need the room
        m_docks[i]->setProperty(kPanelWidth, widths.back());
    }
    m_window.resizeDocks({m_docks.begin(), m_docks.end()}, widths, Qt::Horizontal);
}

void TPanelDocks::RaiseLastTool()
{
    const QString tool = ViewerInternalConfig().LastActiveTool;
    for (std::size_t i = 0; i < m_docks.size() && !tool.isEmpty(); ++i)
        if (tool == QLatin1String(Panels()[i].tool))
            m_docks[i]->raise();
}

bool TPanelDocks::eventFilter(QObject* object, QEvent* event)
{
    // Qt forgets icons whenever a panel is shown, docked or restored.
    if (object == &m_window && event->type() == QEvent::LayoutRequest)
        QMetaObject::invokeMethod(
            this, [this] { UpdateTabs(); }, Qt::QueuedConnection);
    return false;
}

void TPanelDocks::UpdateTabs() const
{
    for (QTabBar* tabs : m_window.findChildren<QTabBar*>(Qt::FindDirectChildrenOnly))
        for (int i = 0; i < tabs->count(); ++i) {
            // Where Qt notes which panel a tab belongs to
            const auto panel = tabs->tabData(i).value<quintptr>();
            const auto dock = std::ranges::find(
                m_docks, panel, [](const QDockWidget* d) { return reinterpret_cast<quintptr>(d); });
            if (dock == m_docks.end() || !tabs->tabIcon(i).isNull())
                continue;
            tabs->setTabIcon(i, CommandIcon(QLatin1String(Panels()[dock - m_docks.begin()].icon)));
            tabs->setTabToolTip(i, (*dock)->accessibleName());
        }
}
