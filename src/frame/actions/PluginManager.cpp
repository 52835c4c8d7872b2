/*
 * Collects the rows for commands, panels and mouse tools and makes a QAction of each command for
 * each window. The command rows must be complete before the first window, because actions refer to
 * them in place. Observed events, new windows and finished commands lead to UpdateActions, which
 * builds a context for each window and lets its actions adjust their state, caption and keys. A
 * command that runs gets a fresh context and has its needs tested again.
 */
#include "frame/actions/PluginManager.h"

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/actions/CommandIcon.h"
#include "frame/panels/PanelCommand.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QShortcutEvent>

namespace {

QString TextOf(text::Number number, const char* argument = "")
{
    // With an empty argument a "%1" in the text just disappears.
    return Text(number).replace(QLatin1String("%1"), QLatin1String(argument));
}

// What is active belongs to all windows; a command works in the one where it is given.
CommandContext ContextIn(IViewerWindow& window)
{
    const ISeriesGrid& grid = window.GetSeriesGrid();
    const auto gui = FindService<IGUIManager>();
    const IViewPort* viewPort = gui ? gui->GetActiveViewPort() : nullptr;
    ISeriesArea* area = viewPort ? viewPort->GetSeriesArea() : nullptr;
    // The active view port may lie in another window. Then the first area of this window stands
    // in, with its first view port; both may be null.
    if (!area || area->GetSeriesGrid() != &grid) {
        area = grid.GetSeriesArea(0);
        viewPort = area ? area->GetViewPort(0) : nullptr;
    }
    return {window, area, viewPort ? viewPort->GetViewItem() : nullptr};
}

// Panels and tools follow the active view, so they work in this area then, too.
void Activate(const ISeriesArea& area)
{
    const auto gui = FindService<IGUIManager>();
    // An area that is active already is left alone, so that the view port chosen in it stays the
    // active one.
    if (gui && gui->GetActiveSeriesArea() != &area)
        gui->SetActiveViewPort(area.GetViewPort(0));
}

bool Satisfies(const CommandContext& context, CommandNeeds needs)
{
    const auto image = context.view ? context.view->GetImageItem() : nullptr;
    switch (needs) {
    case CommandNeeds::Nothing:
        return true;
    case CommandNeeds::Image:
        return image != nullptr;
    case CommandNeeds::GreyImage:
        return image && !image->GetPixelDescription().IsColour();
    case CommandNeeds::Series:
        return context.area && !context.area->IsEmpty();
    case CommandNeeds::StoredStudy:
        return image && image->GetLoaded();
    }
    return false;
}

// Keys that no field for texts or numbers takes.
bool WorksWhileTyping(const QKeySequence& keys)
{
    // Only the first key of a sequence counts. Shift alone is not enough, since Shift+A still
    // types a letter.
    const bool isFunctionKey = keys[0].key() >= Qt::Key_F1 && keys[0].key() <= Qt::Key_F35;
    return isFunctionKey || keys[0].keyboardModifiers() & (Qt::ControlModifier | Qt::AltModifier);
}

// A command in one window.
class TKorvuAction : public QAction
{
public:
    TKorvuAction(const Command& command, IViewerWindow& window)
        : QAction(window.GetWidget())
        , m_command(command)
        , m_window(window)
    {
        setObjectName(QLatin1String(command.name));
        setText(GetCaption());
        setToolTip(CommandText(command));
        setIcon(CommandIcon(QLatin1String(command.icon)));
        setShortcuts(GetKeys());
        // A key that is held down runs the command once.
        setAutoRepeat(false);
        setCheckable(command.isChecked != nullptr);
        connect(this, &QAction::triggered, this, [this] { Run(); });
    }

    const Command& GetCommand() const { return m_command; }
    IViewerWindow& GetWindow() const { return m_window; }

    void Update(const CommandContext& context)
    {
        setEnabled(
            Satisfies(context, m_command.needs) && (!m_command.isPossible || m_command.isPossible(context)));
        // A disabled command shows no check mark. setChecked emits toggled but not triggered, so
        // it doesn't run the command.
        if (m_command.isChecked)
            setChecked(isEnabled() && m_command.isChecked(context));
        if (m_command.present)
            setText(GetCaption());
        // Equal values mean that the keys are out of step: wanted but absent, or there but not
        // wanted. Only then are they switched, so the usual update leaves the shortcuts alone.
        if (m_command.hasKeys && m_command.hasKeys(context) == shortcuts().isEmpty())
            setShortcuts(shortcuts().isEmpty() ? GetKeys() : QList<QKeySequence>());
    }

protected:
    bool event(QEvent* event) override
    {
        // Qt doesn't trigger an action for an ambiguous shortcut, so nothing may be announced
        // then.
        const bool isKey =
            event->type() == QEvent::Shortcut && !static_cast<QShortcutEvent*>(event)->isAmbiguous();
        if (isKey && isEnabled())
            AnnounceRun();
        return QAction::event(event);
    }

private:
    QList<QKeySequence> GetKeys() const
    {
        return QKeySequence::listFromString(QLatin1String(m_command.keys));
    }

    QString GetCaption() const
    {
        const QString present = m_command.present ? m_command.present() : QString();
        return present.isEmpty() ? TextOf(m_command.caption, m_command.argument) : present;
    }

    // A key gives no other sign of what it did. This is shown before the command runs, which may say more.
    void AnnounceRun()
    {
        // The action has not been triggered yet, so isChecked still tells the old state: a checked
        // command is about to be switched off.
        const QString state =
            isCheckable() ? ' ' + TextOf(isChecked() ? text::StateOff : text::StateOn) : QString();
        m_window.ShowStatusText(text() + state);
    }

    // Qt flips the check mark of a checkable action before it emits triggered. The update at the
    // end sets the mark to what the command's isChecked says, also when the command did nothing.
    void Run()
    {
        Guarded([this] {
            // A text that the user is still writing on an image ends here, and a number in a panel counts, so
            // that the command works on it, too.
            QWidget* const focus = QApplication::focusWidget();
            // An editor for text on an image is a child of the view port's widget, which is how it
            // is recognized here.
            if (focus && dynamic_cast<IViewPort*>(focus->parentWidget())) {
                focus->parentWidget()->setFocus(); // the next keys are meant for the image
            } else if (auto* number = qobject_cast<QAbstractSpinBox*>(focus)) {
                number->interpretText();
                if (IViewPort* const image = GetGUIManager()->GetActiveViewPort())
                    image->SetFocus();
            }
            const CommandContext context = ContextIn(m_window);
            if (context.area)
                Activate(*context.area);
            if (Satisfies(context, m_command.needs)) // another window may have closed what it needs
                m_command.run(context);              // it may close the window
            // From here on no member is used, since the action may have gone with its window.
            if (const auto manager = FindService<TPluginManager>())
                manager->UpdateActions();
        });
    }

    const Command& m_command;
    IViewerWindow& m_window;
};

}

void TPluginManager::Initialize()
{
    if (const auto gui = FindService<IGUIManager>())
        m_subscriptions.push_back(gui->AddObserver(this));
    if (const auto container = FindService<IDataContainer2>())
        m_subscriptions.push_back(container->AddEventSink(this));
    m_subscriptions.push_back(TConfigBase::AttachToAll(this));
}

void TPluginManager::Finalize()
{
    // The subscriptions go first, so that no late event can request another update after the
    // Cancel.
    m_subscriptions.clear();
    m_imagesChanged.Cancel();
    m_mouseTools.clear();
}

// Actions keep references to the rows.
void TPluginManager::AddCommands(std::vector<Command> commands)
{
    // Another row could make the vector move its content, and the references in the actions would
    // dangle.
    if (!m_actions.empty())
        throw Exception(QStringLiteral("Commands come before the first window."));
    for (Command& command : commands)
        if (command.run)
            m_commands.push_back(std::move(command));
}

const Command* TPluginManager::FindCommand(const QString& nameOrGuid) const
{
    const auto found = std::ranges::find_if(m_commands, [&](const Command& command) {
        return nameOrGuid == QLatin1String(command.name) || nameOrGuid == QLatin1String(command.guid);
    });
    // The pointer leads into the vector and holds only until more commands are added.
    return found == m_commands.end() ? nullptr : &*found;
}

void TPluginManager::AddPanels(std::vector<Panel> panels)
{
    for (Panel& panel : panels) {
        // The command is made first, because the panel is moved away in the next step.
        AddCommands({CommandOf(panel)});
        m_panels.push_back(std::move(panel));
    }
}

void TPluginManager::AddMouseTools(std::vector<MouseTool> tools)
{
    std::ranges::move(tools, std::back_inserter(m_mouseTools));
}

const MouseTool* TPluginManager::FindMouseTool(Qt::MouseButton button, TMouseConfig& config) const
{
    // The configured name is tried on all tools before the usual one. A tool that the left button
    // can't have is passed over, so a left button set to such a tool gets its usual one.
    for (const QString& name : {config.ValueOf(button).Get(), QString(TMouseConfig::UsualToolOf(button))})
        for (const MouseTool& tool : m_mouseTools)
            if (name.compare(tool.name, Qt::CaseInsensitive) == 0
                && (tool.isForLeftButton || button != Qt::LeftButton))
                return &tool;
    return nullptr;
}

void TPluginManager::CreateActions(IViewerWindow& window, QWidget& images)
{
    // Actions die with the widget of their window and leave null pointers behind.
    std::erase_if(m_actions, [](const auto& action) { return !action; });
    for (const Command& command : m_commands) {
        auto* action = new TKorvuAction(command, window);
        m_actions.push_back(action);
        // The first of several shortcuts decides for all of them. No update has run yet, so keys
        // that hasKeys may take away later are still set here.
        const QKeySequence keys = action->shortcut();
        if (keys.isEmpty() || WorksWhileTyping(keys)) {
            window.GetWidget()->addAction(action);
        } else {
            action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
            images.addAction(action);
        }
    }
    UpdateActions();
}

QAction* TPluginManager::FindAction(const IViewerWindow& window, std::string_view guid) const
{
    for (const auto& action : m_actions)
        if (auto* own = static_cast<TKorvuAction*>(action.get());
            own && &own->GetWindow() == &window && own->GetCommand().guid == guid)
            return own;
    return nullptr;
}

void TPluginManager::UpdateActions()
{
    std::optional<CommandContext> context;
    for (const auto& pointer : m_actions) {
        auto* const action = static_cast<TKorvuAction*>(pointer.get());
        if (!action)
            continue;
        // CreateActions appends the actions of a window together, so one context serves them all
        // until the window changes. It is emplaced because its reference member rules out
        // assignment.
        if (!context || &context->window != &action->GetWindow())
            context.emplace(ContextIn(action->GetWindow()));
        action->Update(*context);
    }
}

std::shared_ptr<TPluginManager> GetPluginManager()
{
    return RequireService<TPluginManager>("PluginManager");
}

QString CommandText(const Command& command)
{
    return TextOf(command.hint != 0 ? command.hint : command.caption, command.argument);
}
