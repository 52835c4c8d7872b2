// The panels beside the images of a viewer window.
#pragma once

#include <QObject>

class QDockWidget;
class QMainWindow;

// Docks all registered panels: those of one side lie behind each other, with icons on their tabs. Titles, by
// which panels are dragged, show only while the window is being edited.
class TPanelDocks : public QObject
{
public:
    explicit TPanelDocks(QMainWindow& window);

    QDockWidget* Find(std::string_view panel) const; // by GUID; null when there is none
    void SetEditing(bool editing);
    void SetWidth(int pixels);
    // The panel that the user chose last lies in front again.
    void RaiseLastTool();

protected:
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    void PlaceDocks();
    void UpdateTitle(QDockWidget& dock) const;
    void UpdateTabs() const;

    QMainWindow& m_window;
    std::vector<QDockWidget*> m_docks; // in the order of the registry
    bool m_isEditing = false;
};
