#include "viewer/window/PanelDocks.h"

#include "foundation/services/Guarded.h"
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
#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QDockWidget>
#include <QEvent>
#include <QMainWindow>
#include <QMouseEvent>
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

void GiveKeysToImages()
{
    IViewPort* const active = GetGUIManager()->GetActiveViewPort();
    if (!active)
        return;
    active->GetWidget()->activateWindow(); // the panel may float
    active->SetFocus();
}

// A floating panel is a window, which every click makes the active one; its first field gets the keys then.
// This gives them back, unless it was a field that was clicked.
class FloatingKeys : public QObject
{
public:
    explicit FloatingKeys(QDockWidget& panel)
        : QObject(&panel)
        , m_panel(panel)
    {
        connect(&panel, &QDockWidget::topLevelChanged, this, [this](bool isFloating) {
            if (isFloating)
                qApp->installEventFilter(this); // for all controls
            else
                qApp->removeEventFilter(this);
        });
    }

protected:
    bool eventFilter(QObject* object, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::MouseButtonPress:
            m_isLeaving = false;
            break;
        case QEvent::MouseButtonRelease:
            if (IsInPanel(object) && !IsOverField(static_cast<const QMouseEvent&>(*event)))
                Leave();
            break;
        case QEvent::FocusIn: // a list was closed
            if (IsInPanel(object) && static_cast<QFocusEvent*>(event)->reason() == Qt::PopupFocusReason)
                Leave();
            break;
        case QEvent::WindowActivate: // may come after the whole click
            if (object == &m_panel && m_isLeaving)
                Leave();
            break;
        default:
            break;
        }
        return false;
    }

private:
    bool IsInPanel(const QObject* object) const
    {
        const auto* const control = qobject_cast<const QWidget*>(object);
        return control && control->window() == &m_panel;
    }
    bool IsOverField(const QMouseEvent& release) const
    {
        const QWidget* const field = m_panel.focusWidget();
        return field && (field->focusPolicy() & Qt::ClickFocus)
            && field->rect().contains(field->mapFromGlobal(release.globalPosition()).toPoint());
    }
    void Leave()
    {
        m_isLeaving = true;
        const auto leave = [this] {
            if (!m_isLeaving || QApplication::activeWindow() != &m_panel || QApplication::activePopupWidget())
                return;
            m_isLeaving = false;
            Guarded([] { GiveKeysToImages(); });
        };
        QMetaObject::invokeMethod(this, leave, Qt::QueuedConnection);
    }

    QDockWidget& m_panel;
    bool m_isLeaving = false;
};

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
    std::ranges::for_each(panel.findChildren<QScrollArea*>(), leave); // gets clicks that its controls ignore
    const auto endTyping = [] {
        auto* const field = qobject_cast<QAbstractSpinBox*>(QApplication::focusWidget());
        if (!field)
            return;
        field->interpretText();
        if (!qobject_cast<QDockWidget*>(field->window())) // a floating panel does so after the click
            GiveKeysToImages();
    };
    for (const QAbstractButton* button : panel.findChildren<QAbstractButton*>())
        QObject::connect(button, &QAbstractButton::pressed, button, endTyping);
    for (QAbstractSpinBox* field : panel.findChildren<QAbstractSpinBox*>())
        QObject::connect(field, &QAbstractSpinBox::editingFinished, field, [field] {
            if (field->hasFocus())
                GiveKeysToImages();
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
        new FloatingKeys(*dock);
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
        for (QDockWidget* column : columns) // first: nothing can be put beside panels that are tabs already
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
    dock.toggleViewAction()->setText(dock.accessibleName()); // in the menu of the tool bars
}

void TPanelDocks::SetWidth(int pixels)
{
    int group = pixels; // as wide as its widest panel needs it: columns beside it would give way
    for (std::size_t i = 0; i < m_docks.size(); ++i)
        if (!Panels()[i].hasOwnColumn)
            group = std::max(group, m_docks[i]->widget()->minimumSizeHint().width());
    QList<int> widths;
    for (std::size_t i = 0; i < m_docks.size(); ++i) {
        widths << (Panels()[i].hasOwnColumn ? pixels * 4 / 5 : group); // narrower: the images need the room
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
