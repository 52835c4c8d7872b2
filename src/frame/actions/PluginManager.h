// The commands, panels and mouse tools of the viewer windows.
#pragma once

#include "foundation/services/Throttle.h"
#include "frame/actions/Command.h"
#include "frame/actions/MouseTool.h"
#include "frame/config/viewer/MouseConfig.h"
#include "frame/panels/Panel.h"
#include "interfaces/DataContainer.h"
#include "interfaces/GUIManager.h"

#include <QAction>
#include <QPointer>

// Start-up fills it with the tables of all rooms; after that it makes the actions of each window and keeps
// them greyed and checked as they should be. Main thread only.
class TPluginManager : public IRegisteredInterface,
                       private IGUIListener,
                       private IDataContainerEvents,
                       private IConfigChangeNotification
{
public:
    static constexpr char IID[] = "{639482E8-0747-484E-BCDC-C7285AEA90C1}";

    QString GetServiceName() const override { return QStringLiteral("PluginManager"); }
    void Initialize() override;
    void Finalize() override;

    void AddCommands(std::vector<Command> commands);
    void AddPanels(std::vector<Panel> panels); // and their commands
    const std::vector<Command>& GetCommands() const { return m_commands; }
    const Command* FindCommand(const QString& nameOrGuid) const; // null when there is none
    const std::vector<Panel>& GetPanels() const { return m_panels; }

    void AddMouseTools(std::vector<MouseTool> tools);
    const std::vector<MouseTool>& GetMouseTools() const { return m_mouseTools; }
    // What a button does: the tool that the settings give it, or its usual one where they name none that it
    // can have. Null when there is neither.
    const MouseTool* FindMouseTool(Qt::MouseButton button, TMouseConfig& config = MouseConfig()) const;

    // One action a command, named as the command and owned by the window's widget. Keys without Ctrl or Alt,
    // but for function keys, work while the focus is in the widget of the images, so that typing elsewhere
    // stays typing.
    void CreateActions(IViewerWindow& window, QWidget& images);
    // Null when there is none.
    QAction* FindAction(const IViewerWindow& window, std::string_view guid) const;

    // To be called after changes of which no event tells.
    void UpdateActions();

private:
    void ActiveViewPortChanged(IViewPort*, IViewPort*) override { UpdateActions(); }
    void ActiveSettingsChanged() override { UpdateActions(); }
    void ViewsChanged(ISeriesArea&) override { m_imagesChanged.Request(); }
    void InstanceAdded(const std::shared_ptr<TInstance>&, int) override { m_imagesChanged.Request(); }
    void InstanceRemoved(const std::shared_ptr<TInstance>&, int) override { m_imagesChanged.Request(); }
    void SeriesRemoved(const std::shared_ptr<TSeries>&, int) override { m_imagesChanged.Request(); }
    void StudyRemoved(const std::shared_ptr<TStudy>&, int) override { m_imagesChanged.Request(); }
    void PatientRemoved(const std::shared_ptr<TPatient>&, int) override { m_imagesChanged.Request(); }
    void ConfigurationChanged(TConfigBase&, const QString&) override { UpdateActions(); }

    std::vector<Command> m_commands;
    std::vector<Panel> m_panels;
    std::vector<MouseTool> m_mouseTools;
    std::vector<QPointer<QAction>> m_actions;                    // of all windows
    TThrottle m_imagesChanged{[this] { UpdateActions(); }, 250}; // some commands wait for the whole series
    std::vector<Subscription> m_subscriptions;
};

std::shared_ptr<TPluginManager> GetPluginManager();

// What a command does, in the user's language.
QString CommandText(const Command& command);
