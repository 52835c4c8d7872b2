/*
 * Edits the columns of a browser's header for each level, along with a few display options and the
 * query model. The dialog works on its own copy of the layout, in which the chosen level selects a
 * header and the current row of the list a column. User input passes through Edit, which makes the
 * change and emits Changed right away, before the dialog is accepted. In the other direction the
 * Show methods fill the controls from the layout; they set m_isFilling, so that the signals this
 * causes are not taken for edits. List rows and layout columns must keep the same order.
 */
#include "browser/list/ColumnEditor.h"

#include "browser/BrowserTexts.h"
#include "browser/list/RowDelegate.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/WindowSize.h"

#include <QCheckBox>
#include <QComboBox>
#include <QCompleter>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

// In the order of their numbers, which are stored.
constexpr const char* kValueRepresentations[] = {"AE  Application Entity", "AS  Age string",
    "AT  Attribute tag", "CS  Code string", "DA  Date", "DD  Data set", "DS  Decimal string",
    "FD  Floating Point Double", "FL  Floating Point Single", "IS  Integer string", "LO  Long string",
    "LT  Long text", "OT  Other binary value", "SH  Short string", "SL  Signed long", "SQ  Sequence of items",
    "SS  Signed short", "ST  Short text", "TM  Time", "UI  Unique identifier (UID)", "UL  Unsigned long",
    "UN  Unknown/unspecified", "US  Unsigned short", "UNK Unknown (DICOM Unknown)", "RET Retired",
    "CTX Context sensitive", "PN  Person Name", "OB  Other, byte string", "OW  Other, word string",
    "DT  Date/Time", "DLM Delimiter", "UT  Unlimited text"};

// The callers convert between the index of an entry and an enum value, so the texts must stand in
// the order of those values.
QComboBox* MakeChoice(std::initializer_list<const char*> texts)
{
    auto* choice = new QComboBox;
    for (const char* text : texts)
        choice->addItem(QLatin1String(text));
    return choice;
}

QToolButton* MakeButton(const char* icon, text::Number toolTip)
{
    auto* button = new QToolButton;
    button->setIcon(QIcon::fromTheme(QLatin1String(icon)));
    button->setToolTip(Text(toolTip));
    return button;
}

// Writes one half of a tag with four upper-case hexadecimal digits: 16 becomes "$0010".
QString TagPartText(int part)
{
    return u'$' + QStringLiteral("%1").arg(part, 4, 16, QLatin1Char('0')).toUpper();
}

// Reads what TagPartText writes, also without the dollar sign or the leading zeros: "$0010" and
// "10" both give 16. Empty text, other characters and values above FFFF, such as "12345", give
// nothing.
std::optional<std::uint16_t> ReadTagPart(QString text)
{
    bool isNumber;
    const ushort part = text.remove(u'$').trimmed().toUShort(&isNumber, 16);
    return isNumber ? std::optional<std::uint16_t>(part) : std::nullopt;
}

}

TColumnEditor::TColumnEditor(const QString& browser, const BrowserLayout& layout,
    const BrowserLayout& designed, THeaderIndex header, QWidget* parent)
    : QDialog(parent)
    , m_layout(layout)
    , m_designed(designed)
{
    setWindowTitle(
        browser.isEmpty() ? QStringLiteral("Header Editor") : QStringLiteral("Header Editor - ") + browser);
    auto* buttons = new QDialogButtonBox(this);
    buttons->addButton(Text(text::OK), QDialogButtonBox::AcceptRole);
    buttons->addButton(Text(text::CancelQuestion), QDialogButtonBox::RejectRole);
    auto* reset = buttons->addButton(QStringLiteral("Reset to Standard"), QDialogButtonBox::ResetRole);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(reset, &QPushButton::clicked, this, [this] {
        // Runs as one edit. The level stays chosen, but the columns of all levels and the options
        // are replaced.
        Edit([this] {
            m_layout = m_designed;
            ShowLevel();
            ShowOptions();
        });
    });

    auto* columns = new QHBoxLayout;
    columns->addLayout(MakeList(), 2);
    columns->addWidget(MakeProperties(), 3);
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(16, 16, 16, 16);
    whole->setSpacing(12);
    whole->addLayout(columns, 1);
    whole->addWidget(MakeOptions());
    whole->addWidget(buttons);
    ResizeToTexts(*this, {620, 540});

    {
        // Without the flag the new index would count as an edit and emit Changed from the
        // constructor.
        const QScopedValueRollback filling(m_isFilling, true);
        m_level->setCurrentIndex(header);
    }
    // Called directly, since the level's signal is held back above and wouldn't come at all if the
    // index was 0 already. The controls of all Make methods must exist by now.
    ShowLevel();
    ShowOptions();
    m_columns->setFocus();
}

QLayout* TColumnEditor::MakeList()
{
    // In the order of THeaderIndex, to which GetHeader casts the index.
    m_level =
        MakeChoice({"Patient - Study Level", "Patient Level", "Study Level", "Series Level ", "Image Level"});
    m_columns = new QListWidget;
    // Passes through Edit, so choosing another level emits Changed as well, although no column
    // changes.
    connect(m_level, &QComboBox::currentIndexChanged, this, [this] { Edit([this] { ShowLevel(); }); });
    // Not an edit: choosing a row just fills the properties.
    connect(m_columns, &QListWidget::currentRowChanged, this, &TColumnEditor::ShowColumn);
    connect(m_columns, &QListWidget::itemDoubleClicked, this, [this] { m_description->setFocus(); });

    auto* add = MakeButton("list-add", text::AddColumnHint);
    m_delete = MakeButton("list-remove", text::RemoveColumnHint);
    m_up = MakeButton("go-up", text::ColumnLeftHint);
    m_down = MakeButton("go-down", text::ColumnRightHint);
    connect(add, &QToolButton::clicked, this, [this] { Edit([this] { Add(); }); });
    connect(m_delete, &QToolButton::clicked, this, [this] { Edit([this] { Delete(); }); });
    connect(m_up, &QToolButton::clicked, this, [this] { Edit([this] { MoveBy(-1); }); });
    connect(m_down, &QToolButton::clicked, this, [this] { Edit([this] { MoveBy(1); }); });

    auto* buttons = new QHBoxLayout;
    for (QToolButton* button : {add, m_delete, m_up, m_down})
        buttons->addWidget(button);
    buttons->addStretch();
    auto* layout = new QVBoxLayout;
    layout->addWidget(m_level);
    layout->addWidget(m_columns, 1);
    layout->addLayout(buttons);
    return layout;
}

QWidget* TColumnEditor::MakeProperties()
{
    m_description = new QComboBox;
    m_description->setEditable(true);
    // Typed text must not become an entry, because Choose uses the index of an entry to look it up
    // in ColumnChoices.
    m_description->setInsertPolicy(QComboBox::NoInsert);
    m_description->setMaxVisibleItems(12);
    m_description->completer()->setCompletionMode(QCompleter::PopupCompletion); // the text stays as typed
    m_group = new QLineEdit;
    m_element = new QLineEdit;
    m_vr = new QComboBox;
    for (const char* name : kValueRepresentations)
        m_vr->addItem(QLatin1String(name));
    m_order = MakeChoice({"None", "Ascending", "Descending"});
    m_alignment = MakeChoice({"Left", "Center", "Right"});
    m_isHidden = new QCheckBox(QStringLiteral("Hide Attribute"));
    m_isFormatted = new QCheckBox(QStringLiteral("Format Value"));
    // Both lists take the width that there is, not that of their longest entry.
    for (QComboBox* choice : {m_description, m_vr}) {
        choice->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        choice->setMinimumContentsLength(16);
    }

    // Both signals come from the user alone, so the text that ShowColumn sets neither chooses nor
    // renames anything.
    connect(m_description, &QComboBox::activated, this, [this](int choice) { Choose(choice); });
    connect(m_description->lineEdit(), &QLineEdit::textEdited, this, &TColumnEditor::Rename);
    for (QLineEdit* part : {m_group, m_element})
        connect(part, &QLineEdit::editingFinished, this, &TColumnEditor::ReadTag);
    // Makes a slot that applies a change to the current column. It takes an int for lists and
    // boxes alike, a box giving 0 or 1. The change is captured by value, as the slot outlives this
    // call.
    const auto edit = [this](auto change) {
        return [this, change](int value) { EditColumn([&](TTagItem& column) { change(column, value); }); };
    };
    // The index is the stored number of the representation. ShowColumn sets -1 when no column is
    // selected, but while filling, so -1 is never cast here.
    connect(m_vr, &QComboBox::currentIndexChanged, this,
        edit([](TTagItem& column, int value) { column.vr = static_cast<VR>(value); }));
    connect(m_order, &QComboBox::currentIndexChanged, this,
        edit([](TTagItem& column, int value) { column.sortOrder = static_cast<TSortOrder>(value); }));
    connect(m_alignment, &QComboBox::currentIndexChanged, this,
        edit([](TTagItem& column, int value) { column.alignment = static_cast<TDSAlignment>(value); }));
    // The box says hidden where the column says visible, hence the negation here and in
    // ShowColumn.
    connect(m_isHidden, &QCheckBox::toggled, this,
        edit([](TTagItem& column, int isHidden) { column.visible = !isHidden; }));
    connect(m_isFormatted, &QCheckBox::toggled, this,
        edit([](TTagItem& column, int isFormatted) { column.format = isFormatted; }));

    m_properties = new QGroupBox(QStringLiteral("DICOM Tag Properties"));
    auto* form = new QFormLayout(m_properties);
    form->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    form->addRow(QStringLiteral("Description"), m_description);
    form->addRow(QStringLiteral("Group"), m_group);
    form->addRow(QStringLiteral("Element"), m_element);
    form->addRow(QStringLiteral("Value Representation"), m_vr);
    form->addRow(QStringLiteral("Sort Order"), m_order);
    form->addRow(QStringLiteral("Alignment"), m_alignment);
    form->addRow(QString(), m_isHidden);
    form->addRow(QString(), m_isFormatted);
    return m_properties;
}

QWidget* TColumnEditor::MakeOptions()
{
    auto* panel = new QWidget;
    auto* options = new QVBoxLayout;
    for (const auto& [text, option] : {std::pair("Decrease font size on lower levels", dsIncreaseFontSize),
             std::pair("Gray font color on all but current level", dsHeaderHighlight),
             std::pair("Load on Mouse-Doubleclick", dsLoadOnDblClick)}) {
        auto* box = new QCheckBox(QLatin1String(text));
        // The option is copied under its own name, because a structured binding can't be captured
        // directly before C++20.
        connect(box, &QCheckBox::toggled, this,
            [this, option = option](bool isOn) { Edit([&] { m_layout.options.setFlag(option, isOn); }); });
        m_options.emplace_back(box, option);
        options->addWidget(box);
    }

    auto* model = new QGroupBox(QStringLiteral("Query Model"));
    m_patientRoot = new QRadioButton(QStringLiteral("Patient Root"));
    m_patientStudyRoot = new QRadioButton(QStringLiteral("Patient Study Root"));
    // One connection is enough: the two buttons exclude each other, so choosing the second one
    // switches this one off and arrives here as false.
    connect(m_patientRoot, &QRadioButton::toggled, this, [this](bool isPatientRoot) {
        Edit([&] { m_layout.viewKind = isPatientRoot ? vkPatientView : vkPatientStudyView; });
    });
    auto* kinds = new QVBoxLayout(model);
    kinds->addWidget(m_patientRoot);
    kinds->addWidget(m_patientStudyRoot);

    auto* layout = new QHBoxLayout(panel);
    layout->setContentsMargins({});
    layout->addLayout(options, 1);
    layout->addWidget(model);
    return panel;
}

THeaderIndex TColumnEditor::GetHeader() const
{
    return static_cast<THeaderIndex>(m_level->currentIndex());
}

TTagItems& TColumnEditor::Columns()
{
    return m_layout.headers[GetHeader()];
}

// Null when no row is selected. The pointer leads into the layout itself and must not be kept
// beyond a change in the number of columns.
TTagItem* TColumnEditor::GetColumn()
{
    const int row = m_columns->currentRow();
    return row < 0 ? nullptr : &Columns()[row];
}

// The choices for the description depend on the level. They are added in the order of
// ColumnChoices, since Choose finds them again by their index.
void TColumnEditor::ShowLevel()
{
    // Restores the former value at the end, not simply false. ShowLevel, ShowColumns and
    // ShowColumn call one another, and the outer one must still count as filling when the inner
    // one returns.
    const QScopedValueRollback filling(m_isFilling, true);
    m_description->clear();
    for (const ColumnChoice& choice : ColumnChoices(GetHeader()))
        m_description->addItem(QLatin1String(choice.caption));
    ShowColumns(0);
}

void TColumnEditor::ShowColumns(int selected)
{
    const QScopedValueRollback filling(m_isFilling, true);
    m_columns->clear();
    for (const TTagItem& column : Columns())
        m_columns->addItem(column.description);
    // Stays within the list: after the last of 5 columns, row 4, is deleted, row 3 is selected. An
    // empty list gives -1, so no row.
    m_columns->setCurrentRow(std::min(selected, m_columns->count() - 1));
    // In an empty list the row is -1 before and after, which emits no signal, so the properties
    // have to be cleared from here.
    ShowColumn();
}

void TColumnEditor::ShowColumn()
{
    const QScopedValueRollback filling(m_isFilling, true);
    const TTagItem* selected = GetColumn();
    // Without a selection a default column supplies the values for the fields, which are then
    // disabled.
    const TTagItem column = selected ? *selected : TTagItem();
    // Must come before the text is set, as the index -1 empties the edit field.
    m_description->setCurrentIndex(-1);
    m_description->setEditText(column.description);
    m_group->setText(selected ? TagPartText(TagGroup(column.tag)) : QString());
    m_element->setText(selected ? TagPartText(TagElement(column.tag)) : QString());
    m_vr->setCurrentIndex(selected ? static_cast<int>(column.vr) : -1);
    m_order->setCurrentIndex(column.sortOrder);
    m_alignment->setCurrentIndex(column.alignment);
    m_isHidden->setChecked(!column.visible);
    m_isFormatted->setChecked(column.format);

    // Rows are known by their key columns: these can't be deleted or become others.
    m_properties->setEnabled(selected);
    // For key columns the sort order, alignment, hiding and formatting can still be changed.
    for (QWidget* field : std::initializer_list<QWidget*>{m_description, m_group, m_element, m_vr})
        field->setEnabled(!column.keyValue);
    m_delete->setEnabled(selected && !column.keyValue);
    // The first row can't go up nor the last one down, which keeps the rows that MoveBy swaps
    // inside the list.
    m_up->setEnabled(m_columns->currentRow() > 0);
    m_down->setEnabled(selected && m_columns->currentRow() < m_columns->count() - 1);
}

void TColumnEditor::ShowOptions()
{
    // Without it, setting the boxes would write the options back and emit Changed.
    const QScopedValueRollback filling(m_isFilling, true);
    for (const auto& [box, option] : m_options)
        box->setChecked(m_layout.options.testFlag(option));
    (m_layout.viewKind == vkPatientView ? m_patientRoot : m_patientStudyRoot)->setChecked(true);
}

// Changed follows when the change is complete. Edits can be nested, as when Choose calls Rename,
// and Changed is then emitted for the inner one and again for the outer one.
void TColumnEditor::Edit(const std::function<void()>& change)
{
    if (m_isFilling)
        return;
    change();
    Q_EMIT Changed();
}

// Without a selected column nothing is changed and Changed isn't emitted.
void TColumnEditor::EditColumn(const std::function<void(TTagItem&)>& change)
{
    if (TTagItem* column = GetColumn())
        Edit([&] { change(*column); });
}

void TColumnEditor::Add()
{
    TTagItem column;
    column.description = QStringLiteral("New Descriptor");
    Columns().push_back(column);
    // The list still has its old count here, which is the row of the new column: with 4 rows
    // before, row 4 is selected.
    ShowColumns(m_columns->count());
    // Works on the current row, so the new column has to be selected first. It is called here for
    // the header width, which depends on the text.
    Rename(column.description);
    m_description->setFocus();
    // The first key typed replaces the provisional name.
    m_description->lineEdit()->selectAll();
}

void TColumnEditor::Delete()
{
    // Needs a selected row. ShowColumn enables the button for nothing else, and not for key
    // columns.
    const int row = m_columns->currentRow();
    Columns().erase(Columns().begin() + row);
    // The same row now holds the next column, or the new last one if the last was deleted.
    ShowColumns(row);
}

// Moves the selection along with the column, so repeated clicks carry the same one further: from
// row 2, a step of -1 swaps rows 2 and 1 and selects row 1.
void TColumnEditor::MoveBy(int step)
{
    const int row = m_columns->currentRow();
    std::swap(Columns()[row], Columns()[row + step]);
    ShowColumns(row + step);
}

void TColumnEditor::Choose(int choice)
{
    EditColumn([&](TTagItem& column) {
        const ColumnChoice chosen = ColumnChoices(GetHeader())[choice];
        column.tag = chosen.tag;
        column.vr = chosen.vr;
        // The tag and the representation are set before this, because Rename already emits
        // Changed.
        Rename(QLatin1String(chosen.caption));
        // Brings the new tag and representation into their fields, without these counting as
        // further edits.
        ShowColumn();
    });
}

void TColumnEditor::Rename(const QString& text)
{
    // While the field is blank the column keeps its last description.
    if (text.trimmed().isEmpty())
        return;
    EditColumn([&](TTagItem& column) {
        column.description = text.trimmed();
        // The header width follows the text as it is typed: a text 80 pixels wide in the dialog's
        // font is passed on as 100.
        column.headerWidth = TRowDelegate::ColumnWidth(fontMetrics().horizontalAdvance(text) + 20, font());
        // There is a current item, since EditColumn calls this for a selected row alone. Changing
        // its text in place keeps the selection and the cursor in the field, which rebuilding the
        // list would not.
        m_columns->currentItem()->setText(column.description);
    });
}

// A typing error leaves the tag as it was.
void TColumnEditor::ReadTag()
{
    EditColumn([&](TTagItem& column) {
        const auto group = ReadTagPart(m_group->text());
        const auto element = ReadTagPart(m_element->text());
        if (group && element)
            column.tag = MakeTag(*group, *element);
        // Both fields are written anew from the stored tag, which tidies valid input, "10"
        // becoming "$0010", and puts the old value back in place of a typing error.
        m_group->setText(TagPartText(TagGroup(column.tag)));
        m_element->setText(TagPartText(TagElement(column.tag)));
    });
}
