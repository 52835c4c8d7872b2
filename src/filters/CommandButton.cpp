/*
 * Finds a command by its name and makes a tool button that follows the action which the window has
 * for it.
 */
#include "filters/CommandButton.h"

#include "filters/ChosenButton.h"
#include "frame/actions/PluginManager.h"
#include "frame/services/ServiceAccessors.h"

#include <QAction>

QToolButton* MakeCommandButton(const QString& name, QWidget& parent)
{
    const auto* viewer = dynamic_cast<const IViewerWindow*>(parent.window());
    const auto manager = FindService<TPluginManager>();
    const Command* command = viewer && manager ? manager->FindCommand(name) : nullptr;
    if (!command)
        return nullptr;
    auto* button = new QToolButton(&parent);
    QAction* const action = viewer->FindAction(command->guid);
    button->setDefaultAction(action);
    // The action itself only checks the button, so the colours are set here. With the button as
    // context, the connection ends when the button is destroyed.
    QObject::connect(
        action, &QAction::toggled, button, [button](bool chosen) { ShowChosen(*button, chosen); });
    button->setIconSize({24, 24});
    return button;
}
