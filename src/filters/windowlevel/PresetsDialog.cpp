/*
 * Shows the stored presets and lets the user add, change and delete them. Two members hold the
 * state: whether the fields are being edited, and which entry they belong to. Beginning an edit
 * sets both, saving writes the fields into the presets and their file, and each way out ends in
 * EndEdit, which clears both. UpdateButtons derives from them and from the selection what can be
 * used, so it has to run after every change of either.
 */
#include "filters/windowlevel/PresetsDialog.h"

#include "filters/FiltersTexts.h"
#include "filters/windowlevel/ValueBox.h"
#include "filters/windowlevel/WindowLevelPresets.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/PushButton.h"

#include <QFormLayout>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QTreeWidget>

TWLPresetsDlg::TWLPresetsDlg(QWidget* parent)
    : QDialog(parent)
    , m_list(new QTreeWidget(this))
    , m_name(new QLineEdit(this))
    , m_window(new ValueBox(0.001, this))
    , m_centre(new ValueBox(-ValueBox::kLargest, this))
{
    setWindowTitle(Text(text::WindowAndLevelPresets));
    m_list->setHeaderLabels({Text(text::Entry), Text(text::PresetWindow), Text(text::PresetLevel)});
    m_list->setRootIsDecorated(false);
    m_list->header()->setStretchLastSection(false);
    m_list->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    // Comes before the list is filled, since the boxes also format its columns.
    m_window->setDecimals(3);
    m_centre->setDecimals(3);

    auto* fields = new QFormLayout;
    fields->addRow(Text(text::Entry), m_name);
    fields->addRow(Text(text::PresetWindow), m_window);
    fields->addRow(Text(text::PresetLevel), m_centre);
    auto* buttons = new QHBoxLayout;
    m_new = AddButton(*buttons, text::New, &TWLPresetsDlg::BeginNew);
    m_edit = AddButton(*buttons, text::Edit, &TWLPresetsDlg::BeginEdit);
    m_delete = AddButton(*buttons, text::Delete, &TWLPresetsDlg::Delete);
    buttons->addStretch();
    m_save = AddButton(*buttons, text::Save, &TWLPresetsDlg::Save);
    m_cancel = AddButton(*buttons, text::Cancel, &TWLPresetsDlg::EndEdit);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_list);
    layout->addLayout(fields);
    layout->addLayout(buttons);

    // Connected once all buttons exist, because UpdateButtons touches each of them and the first
    // filling of the list already changes the selection.
    connect(m_list, &QTreeWidget::itemSelectionChanged, this, &TWLPresetsDlg::UpdateButtons);
    connect(m_list, &QTreeWidget::itemDoubleClicked, this, &TWLPresetsDlg::BeginEdit);
    connect(m_name, &QLineEdit::textChanged, this, &TWLPresetsDlg::UpdateButtons);
    resize(440, 420);
    Refresh(0);
    EndEdit();
}

// Takes a method of the dialog without parameters and returns the button, so that UpdateButtons
// can enable it later.
QPushButton* TWLPresetsDlg::AddButton(QHBoxLayout& row, text::Number text, void (TWLPresetsDlg::*press)())
{
    // A double click deletes one entry.
    QPushButton* const button = MakeStartButton(text, [this, press] { (this->*press)(); });
    row.addWidget(button);
    return button;
}

// Rebuilds all rows from the stored presets, in their order, so that a row's place is also the
// index of its preset. Then the given row is selected; a negative one counts as the first.
void TWLPresetsDlg::Refresh(int selected)
{
    m_list->clear();
    for (const TPresetItem& preset : WindowLevelPresets().Presets.Get()) {
        // The boxes write the numbers as they show them when editing: a width of 400 reads 400,
        // not 400.000.
        auto* row = new QTreeWidgetItem(m_list,
            {preset.caption, m_window->textFromValue(preset.window.width),
                m_centre->textFromValue(preset.window.centre)});
        row->setTextAlignment(1, Qt::AlignRight | Qt::AlignVCenter);
        row->setTextAlignment(2, Qt::AlignRight | Qt::AlignVCenter);
    }
    m_list->setCurrentItem(m_list->topLevelItem(std::clamp(selected, 0, m_list->topLevelItemCount())));
}

int TWLPresetsDlg::SelectedIndex() const
{
    const auto selected = m_list->selectedItems();
    return selected.isEmpty() ? -1 : m_list->indexOfTopLevelItem(selected.first());
}

void TWLPresetsDlg::UpdateButtons()
{
    const bool isSelected = SelectedIndex() >= 0;
    m_list->setEnabled(!m_isEditing);
    m_new->setEnabled(!m_isEditing);
    m_edit->setEnabled(!m_isEditing && isSelected);
    m_delete->setEnabled(!m_isEditing && isSelected);
    m_name->setEnabled(m_isEditing && m_edited < 0); // an entry keeps its name
    m_window->setEnabled(m_isEditing);
    m_centre->setEnabled(m_isEditing);
    // A name of blanks alone can't be saved, as Save would trim it to nothing.
    m_save->setEnabled(m_isEditing && !m_name->text().trimmed().isEmpty());
    m_save->setDefault(m_save->isEnabled());
    m_cancel->setEnabled(m_isEditing);
}

// Sets no values, because EndEdit has left an empty name, width 1 and level 0.
void TWLPresetsDlg::BeginNew()
{
    m_isEditing = true;
    m_edited = -1;
    // Enables the name first; a disabled field can't take the focus.
    UpdateButtons();
    m_name->setFocus();
}

void TWLPresetsDlg::BeginEdit()
{
    const std::vector<TPresetItem> presets = WindowLevelPresets().Presets;
    m_edited = SelectedIndex();
    // Without a selection the dialog stays in the list and no field is touched.
    if (m_edited < 0 || m_edited >= std::ssize(presets))
        return;
    // Set before the name, whose change already runs UpdateButtons.
    m_isEditing = true;
    m_name->setText(presets[m_edited].caption);
    m_window->setValue(presets[m_edited].window.width);
    m_centre->setValue(presets[m_edited].window.centre);
    UpdateButtons();
    m_window->setFocus();
    m_window->selectAll();
}

void TWLPresetsDlg::Save()
{
    const GreyWindow window{m_window->value(), m_centre->value()};
    // A copy that the function below may change: for a new entry it becomes the place at the end,
    // so that Refresh selects what was just saved.
    int place = m_edited;
    WindowLevelPresets().Presets.Edit([&](std::vector<TPresetItem>& presets) {
        if (place >= 0 && place < std::ssize(presets)) {
            presets[place].window = window;
        } else {
            // The size before the insertion is the index of the new entry: with 3 presets it gets
            // place 3.
            place = std::ssize(presets);
            presets.push_back({m_name->text().trimmed(), window});
        }
    });
    WindowLevelPresets().SaveToDefaultFile();
    Refresh(place);
    EndEdit();
}

void TWLPresetsDlg::Delete()
{
    const int place = SelectedIndex();
    WindowLevelPresets().Presets.Edit([&](std::vector<TPresetItem>& presets) {
        if (place >= 0 && place < std::ssize(presets))
            presets.erase(presets.begin() + place);
    });
    WindowLevelPresets().SaveToDefaultFile();
    // Selects the entry before the deleted one. After deleting place 0 this passes -1, which
    // Refresh turns into 0.
    Refresh(place - 1);
    EndEdit();
}

// Also what Cancel runs: the fields are emptied and nothing is stored.
void TWLPresetsDlg::EndEdit()
{
    m_isEditing = false;
    m_edited = -1;
    m_name->clear();
    m_window->setValue(1);
    m_centre->setValue(0);
    UpdateButtons();
    m_list->setFocus();
}
