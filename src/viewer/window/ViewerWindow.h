// The window in which the user views images.
#pragma once

#include "frame/config/ConfigBase.h"
#include "interfaces/DataContainer.h"
#include "interfaces/GUIManager.h"
#include "interfaces/Viewer.h"

#include <QDialog>
#include <QMainWindow>
#include <QPointer>

class QLabel;
class TCommandBar;
class TErrorIndicator;
class TFullScreen;
class TPanelDocks;
class TSeriesGrid;
class TStatusText;
class TViewPort;

// Shows one patient at a time, unless the user mixes them.
class TViewerWindow : public QMainWindow,
                      public IViewerWindow,
                      public IConfigChangeNotification,
                      public IDataContainerEvents,
                      private IGUIListener
{
public:
    using CloseEvent = std::function<void(IViewerWindow&)>;

    TViewerWindow(int tag, CloseEvent onClose);
    ~TViewerWindow() override;

    QWidget* GetWidget() override { return this; }
    ISeriesGrid& GetSeriesGrid() override;
    QString GetWindowName() const override { return m_name; }
    void SetWindowName(const QString& name) override { m_name = name; }
    int GetWindowTag() const override { return m_tag; }
    void ShowStatusValue(std::optional<double> density) override;
    void ShowStatusText(const QString& text) override;
    QAction* FindAction(std::string_view command) const override;
    QDockWidget* FindPanel(std::string_view panel) const override;
    QMenu* GetPopupMenu() const override { return m_popupMenu; }
    void Show() override;
    void BringToFront() override;
    void Close() override { close(); }

    void InvalidateAllViewPorts();              // paints again
    void ResetAllViewBuffers();                 // renders texts and drawings again
    void SwitchFullScreen(TViewPort& viewPort); // on, or off again
    // Bars and panels can be rearranged in between. Ending asks whether to keep the arrangement.
    void SetEditing(bool editing);
    bool IsEditing() const { return m_customizeDialog != nullptr; }
    void ShowErrors(); // those that the log has and the user hasn't seen

    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;
    void PatientRequested(const std::shared_ptr<TPatient>& patient) override;

protected:
    void closeEvent(QCloseEvent* event) override;
    void changeEvent(QEvent* event) override;
    // Tab goes from one series area to the next.
    bool focusNextPrevChild(bool next) override;

private:
    struct ControlSize
    {
        int percent = 100;
        bool hasLargeIcons = false;

        bool operator==(const ControlSize&) const = default;
    };

    static ControlSize ConfiguredSize();
    void CreateMenusAndBars();
    void ScaleControls();
    bool MayClose();
    // Panels, and all else that follows the active viewport, work in the window that the user turns to.
    void TakeActive();
    void ActiveViewPortChanged(IViewPort*, IViewPort* newViewPort) override;

    const int m_tag;
    CloseEvent m_onClose;
    QString m_name;
    TSeriesGrid* m_grid;
    QPointer<TViewPort> m_lastActive; // also while another window has the active one
    TFullScreen* m_fullScreen;
    TStatusText* m_statusText;
    QLabel* m_density; // both in the status bar
    TErrorIndicator* m_errors;
    // All null, and no bars, in a program without commands
    QMenu* m_popupMenu = nullptr;
    std::vector<TCommandBar*> m_bars;
    TPanelDocks* m_panels = nullptr;
    ControlSize m_controlSize;
    QPointer<QDialog> m_customizeDialog; // while the window is being edited
    std::vector<Subscription> m_subscriptions;
};
