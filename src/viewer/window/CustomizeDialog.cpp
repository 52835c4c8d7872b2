/*
 * Lets the user edit the command bars: a tree of commands on the left, the contents of one bar on
 * the right, and buttons between them that add, remove and move. Each edit copies the bar's list
 * of GUIDs, changes the copy and hands it to SetCommands. The list on the right is refilled from
 * the bar by ShowBar when the bar reports CommandsChanged, which also covers commands dropped onto
 * the bar itself. A row in that list has to be the same as the index in the bar's GUID list, since
 * the edits use one as the other.
 */
#include "viewer/window/CustomizeDialog.h"

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/CommandIcon.h"
#include "frame/actions/PluginManager.h"
#include "viewer/ViewerTexts.h"
#include "viewer/window/CommandBar.h"
#include "viewer/window/CommandPlaces.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QListWidget>
#include <QMenu>
#include <QMenuBar>
#include <QMimeData>
#include <QPushButton>
#include <QToolButton>
#include <QTreeWidget>

namespace {

// The item role under which a row of the tree keeps its command's GUID. Headings have none, and
// AddChosen relies on that.
constexpr int kGuid = Qt::UserRole;

// The commands by menus; they can be dragged onto a bar.
class TCommandTree : public QTreeWidget
{
public:
    TCommandTree(const QMenuBar& menus, QWidget* parent)
        : QTreeWidget(parent)
    {
        setHeaderHidden(true);
        setDragEnabled(true);
        setDragDropMode(QAbstractItemView::DragOnly);
        for (const QAction* menu : menus.actions()) {
            auto* item = new QTreeWidgetItem(this, {menu->text()});
            // Without the selectable and draggable flags a heading can be opened but not picked or
            // dragged.
            item->setFlags(Qt::ItemIsEnabled);
            AddCommands(*item, *menu->menu());
        }
        // Commands that IsForBarsOnly accepts are collected under a heading of their own, taken
        // from the plugin manager instead of the menus.
        auto* others = new QTreeWidgetItem(this, {Text(text::OtherCommands)});
        others->setFlags(Qt::ItemIsEnabled);
        for (const Command& command : GetPluginManager()->GetCommands())
            if (IsForBarsOnly(command))
                AddCommand(*others, command, Text(command.caption), CommandIcon(QLatin1String(command.icon)));
    }

protected:
    QStringList mimeTypes() const override { return {TCommandBar::kCommandMimeType}; }
    // Puts the GUID of the first dragged row into the drag data. The view takes ownership of the
    // returned object.
    QMimeData* mimeData(const QList<QTreeWidgetItem*>& items) const override
    {
        auto* data = new QMimeData;
        data->setData(TCommandBar::kCommandMimeType, items.value(0)->data(0, kGuid).toByteArray());
        return data;
    }

private:
    // Submenus are flattened: their commands land under the heading of the top menu. Actions whose
    // object name isn't a known command, such as separators, are left out.
    static void AddCommands(QTreeWidgetItem& parent, const QMenu& menu)
    {
        for (const QAction* action : menu.actions()) {
            if (action->menu()) {
                AddCommands(parent, *action->menu());
            } else if (const Command* command = GetPluginManager()->FindCommand(action->objectName())) {
                AddCommand(parent, *command, action->toolTip(), action->icon());
            }
        }
    }
    static void AddCommand(
        QTreeWidgetItem& parent, const Command& command, const QString& text, const QIcon& icon)
    {
        auto* item = new QTreeWidgetItem(&parent, {text});
        item->setIcon(0, icon);
        item->setData(0, kGuid, QString::fromLatin1(command.guid));
    }
};

}

// The bars are not owned and have to outlive the dialog. At least one is needed, because ShowBar
// runs at the end and reads the current bar.
TCustomizeDialog::TCustomizeDialog(const QMenuBar& menus, std::vector<TCommandBar*> bars, QWidget* parent)
    : QDialog(parent)
    , m_bars(std::move(bars))
    , m_commands(new TCommandTree(menus, this))
    , m_barNames(new QComboBox(this))
    , m_onBar(new QListWidget(this))
{
    setWindowTitle(Text(text::EditLayout));
    m_onBar->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    for (const TCommandBar* bar : m_bars) {
        m_barNames->addItem(bar->windowTitle());
        connect(bar, &TCommandBar::CommandsChanged, this, [this] { ShowBar(); });
    }
    // Connected after the names were added, so that filling the box doesn't call ShowBar. The
    // first filling is the explicit call at the end.
    connect(m_barNames, &QComboBox::currentIndexChanged, this, [this] { ShowBar(); });

    auto* layout = new QGridLayout(this);
    const auto addButton = [&](int row, const char* icon, text::Number hint, auto action) {
        auto* button = new QToolButton(this);
        button->setIcon(CommandIcon(QLatin1String(icon)));
        button->setToolTip(Text(hint));
        // The action is captured by value, as the click comes long after this constructor has
        // returned.
        connect(button, &QToolButton::clicked, this, [action] { Guarded(action); });
        layout->addWidget(button, row, 1);
    };
    auto* hint = new QLabel(Text(text::CustomizeHint), this);
    hint->setWordWrap(true);
    layout->addWidget(hint, 0, 0, 1, 3);
    layout->addWidget(new QLabel(Text(text::Commands), this), 1, 0);
    layout->addWidget(m_barNames, 1, 2);
    layout->addWidget(m_commands, 2, 0, 6, 1);
    layout->addWidget(m_onBar, 2, 2, 6, 1);
    // Rows 2 and 7 share the spare height, which keeps the four buttons in rows 3 to 6 together in
    // the middle.
    layout->setRowStretch(2, 1);
    addButton(3, "go-next", text::PutOnTheBar, [this] { AddChosen(); });
    addButton(4, "go-previous", text::TakeOffTheBar, [this] { RemoveChosen(); });
    addButton(5, "go-up", text::FurtherToTheLeft, [this] { MoveChosen(-1); });
    addButton(6, "go-down", text::FurtherToTheRight, [this] { MoveChosen(1); });
    layout->setRowStretch(7, 1);

    auto* buttons = new QDialogButtonBox(this);
    connect(buttons->addButton(Text(text::OK), QDialogButtonBox::AcceptRole), &QPushButton::clicked, this,
        &QDialog::accept);
    layout->addWidget(buttons, 8, 0, 1, 3);
    resize(560, 460);
    ShowBar();
}

// An index of -1, which the box has when nothing is chosen, counts as the first bar.
TCommandBar& TCustomizeDialog::Bar() const
{
    return *m_bars[std::max(0, m_barNames->currentIndex())];
}

void TCustomizeDialog::ShowBar()
{
    // Clearing the list loses the current row, so it is remembered first.
    const int row = m_onBar->currentRow();
    m_onBar->clear();
    for (const QString& guid : Bar().GetCommands()) {
        const Command* command = GetPluginManager()->FindCommand(guid);
        auto* item = new QListWidgetItem(m_onBar);
        if (guid == kNewGroup) {
            item->setText(QString(12, QChar(0x2014)));
        } else if (command) {
            item->setText(CommandText(*command));
            item->setIcon(CommandIcon(QLatin1String(command->icon)));
        } else {
            // A command that isn't known here keeps a hidden row. Leaving it out would shift the
            // rows behind it against the bar's list, and the edits would hit the wrong command.
            item->setHidden(true);
        }
    }
    // Limits the row to the new length: when row 3 of four was removed, row 2 is chosen next. For
    // an empty list this gives -1, no row.
    m_onBar->setCurrentRow(std::min(row, m_onBar->count() - 1));
}

// The command comes behind the one that is chosen on the bar.
void TCustomizeDialog::AddChosen()
{
    const QTreeWidgetItem* const item = m_commands->currentItem();
    const QString guid = item && !item->isDisabled() ? item->data(0, kGuid).toString() : QString();
    QStringList commands = Bar().GetCommands();
    // An empty GUID means that nothing or a heading is chosen. A command that is already on the
    // bar isn't added twice.
    if (guid.isEmpty() || commands.contains(guid))
        return;
    // With no row chosen the command goes to the end.
    const int row = m_onBar->currentRow() < 0 ? m_onBar->count() : m_onBar->currentRow() + 1;
    commands.insert(row, guid);
    Bar().SetCommands(commands);
    // Counts on the list having been refilled by CommandsChanged; before that the new row doesn't
    // exist.
    m_onBar->setCurrentRow(row);
}

void TCustomizeDialog::RemoveChosen()
{
    QStringList commands = Bar().GetCommands();
    if (m_onBar->currentRow() < 0)
        return;
    commands.removeAt(m_onBar->currentRow());
    Bar().SetCommands(commands);
}

// Moves the chosen command by one visible place; step is -1 or 1.
void TCustomizeDialog::MoveChosen(int step)
{
    const int row = m_onBar->currentRow();
    int target = row + step;
    // Hidden rows are skipped, or a click would seem to do nothing. With rows A, hidden, C and C
    // chosen, step -1 goes from target 1 on to 0, and the order becomes C, A, hidden.
    while (target >= 0 && target < m_onBar->count() && m_onBar->item(target)->isHidden())
        target += step;
    if (row < 0 || target < 0 || target >= m_onBar->count())
        return;
    QStringList commands = Bar().GetCommands();
    commands.move(row, target);
    Bar().SetCommands(commands);
    m_onBar->setCurrentRow(target);
}
