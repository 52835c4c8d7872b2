#include "viewer/window/CommandBar.h"

#include "foundation/services/Guarded.h"
#include "frame/actions/PluginManager.h"
#include "viewer/window/CommandPlaces.h"

#include <QDropEvent>
#include <QMimeData>

TCommandBar::TCommandBar(
    const IViewerWindow& window, const QString& name, const QString& title, QWidget* parent)
    : QToolBar(title, parent)
    , m_window(window)
{
    setObjectName(name);
    SetEditing(false);
}

void TCommandBar::SetCommands(const QStringList& commands)
{
    m_commands.clear();
    for (const QString& name : commands) {
        const Command* command = GetPluginManager()->FindCommand(name);
        m_commands << (command ? QString::fromLatin1(command->guid) : name);
    }
    for (QAction* action : actions()) {
        removeAction(action);
        if (action->isSeparator())
            action->deleteLater();
    }
    AddActions(*this, m_window, m_commands);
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
    return place < 0 ? m_commands.size() : place;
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
        if (former >= 0)
            commands.removeAt(commands.at(former) == command ? former : former + 1);
        SetCommands(commands);
        event->acceptProposedAction();
    });
}
