// A tool bar of a viewer window.
#pragma once

#include <QToolBar>

class IViewerWindow;

// The form in which a list holds commands: GUIDs, and "|" where a group begins.
inline constexpr QLatin1String kNewGroup("|");

// Shows commands in the order of its list. Those that don't exist or have no function stay in the list only:
// a later version of the program may know them. While it is being edited, commands can be dropped on it.
class TCommandBar : public QToolBar
{
    Q_OBJECT
public:
    static constexpr QLatin1String kCommandMimeType{"application/x-viewer-command"};

    TCommandBar(const IViewerWindow& window, const QString& name, const QString& title, QWidget* parent);

    const QStringList& GetCommands() const { return m_commands; }
    // Names of commands are taken as well.
    void SetCommands(const QStringList& commands);
    QStringList saved; // as they were last read or saved: the user has changed what differs

    void SetEditing(bool editing);

Q_SIGNALS:
    void CommandsChanged();

protected:
    bool eventFilter(QObject* button, QEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    qsizetype PlaceAt(QPoint position) const; // index in m_commands

    const IViewerWindow& m_window;
    QStringList m_commands;
};
