/*
 * Keeps a list of commands and rebuilds its buttons from it. SetCommands is the one way in, also
 * for drops: it stores the list, replaces the actions and signals the change. PlaceAt translates a
 * mouse position into an index of that list, which can be longer than the row of buttons.
 */
#include "viewer/window/CommandBar.h"

#include "foundation/services/Guarded.h"
#include "frame/actions/PluginManager.h"
#include "viewer/window/CommandPlaces.h"

#include <QDropEvent>
#include <QMimeData>
#include <QToolButton>

TCommandBar::TCommandBar(
    const IViewerWindow& window, const QString& name, const QString& title, QWidget* parent)
    : QToolBar(title, parent)
    , m_window(window)
{
    setObjectName(name);
    SetEditing(false);
}

// The argument must not be m_commands itself, which is cleared before the list is read.
void TCommandBar::SetCommands(const QStringList& commands)
{
    m_commands.clear();
    for (const QString& name : commands) {
        const Command* command = GetPluginManager()->FindCommand(name);
        // Known commands are stored by GUID, so that PlaceAt and dropEvent can find them by
        // comparing text.
        m_commands << (command ? QString::fromLatin1(command->guid) : name);
    }
    for (QAction* action : actions()) {
        removeAction(action);
        // Separators were made for this bar alone. The other actions belong to the window, and
        // menus show them too, so they are only taken off.
        if (action->isSeparator())
            action->deleteLater();
    }
    AddActions(*this, m_window, m_commands);
    for (QToolButton* button : findChildren<QToolButton*>())
        button->installEventFilter(this);
    Q_EMIT CommandsChanged();
}

void TCommandBar::SetEditing(bool editing)
{
    setMovable(editing);
    setAcceptDrops(editing);
}

qsizetype TCommandBar::PlaceAt(QPoint position) const
{
    const QAction* const next = actionAt(position);
    const Command* command = next ? GetPluginManager()->FindCommand(next->objectName()) : nullptr;
    const qsizetype place = command ? m_commands.indexOf(QLatin1String(command->guid)) : -1;
    // With no listed command under the mouse, the drop goes to the end.
    return place < 0 ? m_commands.size() : place;
}

// The second click of a double click would close the window or panel that the first one has opened.
bool TCommandBar::eventFilter(QObject* button, QEvent* event)
{
    if (event->type() != QEvent::MouseButtonDblClick)
        return false;
    const QAction* const action = static_cast<QToolButton*>(button)->defaultAction();
    const Command* const command = action ? GetPluginManager()->FindCommand(action->objectName()) : nullptr;
    const std::string_view category = command ? command->category : "";
    return category == "Windows" || category == "Panels";
}

void TCommandBar::dragEnterEvent(QDragEnterEvent* event)
{
    if (event->mimeData()->hasFormat(kCommandMimeType))
        event->acceptProposedAction();
}

void TCommandBar::dropEvent(QDropEvent* event)
{
    Guarded([&] {
        const QString command = QString::fromLatin1(event->mimeData()->data(kCommandMimeType));
        QStringList commands = m_commands;
        commands.insert(PlaceAt(event->position().toPoint()), command);
        const qsizetype former = m_commands.indexOf(command); // a command stands on a bar once
        // The list may now hold the command twice, and indexOf finds its former index or a new one
        // before it. With A B C, dropping C on A gives C A B C: index 2 now holds B, so 3 is
        // removed. Dropping A at the end gives B C A.
        if (former >= 0)
            commands.removeAt(commands.at(former) == command ? former : former + 1);
        SetCommands(commands);
        event->acceptProposedAction();
    });
}
