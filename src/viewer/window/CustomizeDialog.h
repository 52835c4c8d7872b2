// The dialog beside a viewer window whose bars and panels are being edited.
#pragma once

#include <QDialog>

class QComboBox;
class QListWidget;
class QMenuBar;
class QTreeWidget;
class TCommandBar;

// Commands are put on a bar, taken off and moved: by the buttons, or dragged onto the bar in the window. The
// bar follows at once.
class TCustomizeDialog : public QDialog
{
    Q_OBJECT
public:
    // The menus tell which commands there are.
    TCustomizeDialog(const QMenuBar& menus, std::vector<TCommandBar*> bars, QWidget* parent);

private:
    TCommandBar& Bar() const;
    void ShowBar();
    void AddChosen();
    void RemoveChosen();
    void MoveChosen(int step);

    const std::vector<TCommandBar*> m_bars;
    QTreeWidget* m_commands;
    QComboBox* m_barNames;
    QListWidget* m_onBar;
};
