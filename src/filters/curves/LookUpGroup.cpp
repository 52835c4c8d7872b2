/*
 * Offers the curves, the bend and the image's own tables for the active window. Clicks and slider
 * moves go through Change to ChangeActiveWindow, and the controls follow when ShowView is called
 * with the view. ShowView must therefore not set off changes itself: it relies on signals that
 * only the user causes, and blocks those of the slider.
 */
#include "filters/curves/LookUpGroup.h"

#include "filters/ChosenButton.h"
#include "filters/FiltersTexts.h"
#include "filters/ToolWindow.h"
#include "filters/curves/LutForm.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/windowlevel/ActiveWindow.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QSignalBlocker>
#include <QSlider>
#include <QToolButton>

namespace {

constexpr int kDynamicSteps = 32; // of the slider, for each doubling of the bend
constexpr int kColumns = 4;
constexpr int kMargin = 6;
constexpr int kSpacing = 4;

void Change(const std::function<void(WindowLevelValues&)>& change)
{
    Guarded([&] { ChangeActiveWindow(change); });
}

// What the user can choose in place of a window: "NO LUT" first.
QStringList TablesOf(const std::shared_ptr<IViewItem>& view)
{
    const auto image = view ? view->GetImageItem() : nullptr;
    const TDataset* dataset = DatasetOf(image.get());
    const TSequence* tables = dataset ? dataset->GetSequence(tag::VOILUTSequence) : nullptr;
    // Entry 0 stands for a voiLut of -1 and entry i + 1 for table i; the constructor and ShowView
    // convert between the two.
    QStringList names{QStringLiteral("NO LUT")};
    for (int i = 0; tables && i < tables->GetCount(); ++i) {
        const QString explanation = tables->GetItem(i).GetString(tag::LUTExplanation);
        // A table without an explanation would leave a blank after "[2]", hence the trimming.
        names << QStringLiteral("[%1] %2").arg(i + 1).arg(explanation).trimmed();
    }
    return names;
}

}

TLookUpGroup::TLookUpGroup(QWidget* parent)
    : QGroupBox(Text(text::LookUpTable), parent)
    , m_curves(new QButtonGroup(this))
    , m_editor(new QToolButton(this))
    , m_dynamic(new QSlider(Qt::Horizontal, this))
    , m_dynamicValue(new QLabel(this))
    , m_dynamicReset(new QToolButton(this))
    , m_tables(new QComboBox(this))
{
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(kMargin, kMargin, kMargin, kMargin);
    grid->setSpacing(kSpacing);
    AddCurves(*grid);
    AddDynamic(*grid);
    m_tables->setToolTip(Text(text::ImageTables));
    m_tables->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_tables->setMinimumContentsLength(8);
    grid->addWidget(m_tables, 4, 0, 1, kColumns);
    // The signal activated comes from the user's choice and not from setCurrentIndex, so
    // ShowTables can select an entry without writing it back.
    connect(m_tables, &QComboBox::activated, this,
        [](int index) { Change([&](WindowLevelValues& values) { values.voiLut = index - 1; }); });
}

void TLookUpGroup::AddCurves(QGridLayout& grid)
{
    for (int number = 0; number < ILUTContainer::kCurveCount; ++number) {
        auto* button = new QToolButton(this);
        button->setText(number == 0 ? Text(text::LinearCurve) : QString::number(number));
        button->setCheckable(true);
        button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        m_curves->addButton(button, number);
        if (number == 0) {
            grid.addWidget(button, 0, 0, 1, kColumns - 1);
        } else {
            // Rows 1 and 2 take the numbered curves, four to a row: curve 5 lands in row 2, column
            // 0. Row 3 belongs to the slider, so more than eight curves would overlap it.
            grid.addWidget(button, 1 + (number - 1) / kColumns, (number - 1) % kColumns);
            // For double-clicks. The straight line gets no filter, as there is nothing to edit in
            // it.
            button->installEventFilter(this);
        }
    }
    m_editor->setText(QStringLiteral("\u2026"));
    m_editor->setToolTip(Text(text::EditTheCurves));
    m_editor->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    grid.addWidget(m_editor, 0, kColumns - 1);
    connect(m_curves, &QButtonGroup::idClicked, this,
        [](int number) { Change([&](WindowLevelValues& values) { ChooseCurve(values, number); }); });
    connect(m_editor, &QToolButton::clicked, this, &TLookUpGroup::OpenEditor);
}

void TLookUpGroup::AddDynamic(QGridLayout& grid)
{
    // Positions from -64 to 64 stand for a dynamic from -2 to 2; position 48 gives 48 / 32 = 1.5.
    m_dynamic->setRange(-2 * kDynamicSteps, 2 * kDynamicSteps);
    m_dynamicReset->setIcon(QIcon::fromTheme(QStringLiteral("edit-reset")));
    m_dynamicReset->setToolTip(Text(text::Reset));
    m_dynamicValue->setMinimumWidth(fontMetrics().horizontalAdvance(QStringLiteral("-64")));
    m_dynamicValue->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel(Text(text::Dynamic), this));
    row->addWidget(m_dynamic);
    row->addWidget(m_dynamicValue);
    row->addWidget(m_dynamicReset);
    grid.addLayout(row, 3, 0, 1, kColumns);

    connect(m_dynamic, &QSlider::valueChanged, this, [](int position) {
        Change([&](WindowLevelValues& values) { values.dynamic = double(position) / kDynamicSteps; });
    });
    connect(m_dynamicReset, &QToolButton::clicked, this, [] {
        Change([](WindowLevelValues& values) {
            ChooseCurve(values, 0);
            values.dynamic = 0;
        });
    });
}

void TLookUpGroup::ShowView(const std::shared_ptr<IViewItem>& view)
{
    const auto setting = FindWindowLevel(view);
    WindowLevelValues values = setting ? setting->GetValues() : WindowLevelValues();
    if (view)
        ShowMakroCurve(*view, values);
    // Must come before UsesTable, which reads the entry that is selected here.
    ShowTables(view, values.voiLut + 1);

    const bool usesCurve = setting && !UsesTable();
    for (QAbstractButton* button : m_curves->buttons()) {
        button->setEnabled(usesCurve);
        ShowChosen(static_cast<QToolButton&>(*button), usesCurve && m_curves->id(button) == values.lutNumber);
    }
    const int position = qRound(values.dynamic * kDynamicSteps);
    // Otherwise setValue would write the rounded value back as if the user had moved the slider:
    // 0.7 becomes position 22, which is 0.6875.
    const QSignalBlocker blocker(m_dynamic);
    m_dynamic->setValue(position);
    m_dynamicValue->setNum(position);
    for (QWidget* control : std::initializer_list<QWidget*>{m_editor, m_dynamic, m_dynamicReset})
        control->setEnabled(usesCurve);
}

bool TLookUpGroup::UsesTable() const
{
    return m_tables->currentIndex() > 0;
}

void TLookUpGroup::ShowTables(const std::shared_ptr<IViewItem>& view, int chosen)
{
    const QStringList names = TablesOf(view);
    // Compares with the names shown last and stores the new ones in one step; the box is filled
    // again only when they differ.
    if (names != std::exchange(m_tableNames, names)) {
        m_tables->clear();
        m_tables->addItems(names);
    }
    // A voiLut of 2 asks for entry 3; an image with two tables has entries 0 to 2 and falls back
    // to "NO LUT".
    m_tables->setCurrentIndex(chosen < names.size() ? chosen : 0);
    m_tables->setVisible(names.size() > 1);
}

// Who double-clicks a curve wants to edit it. Grey buttons hear of clicks here, too.
bool TLookUpGroup::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() != QEvent::MouseButtonDblClick || !m_editor->isEnabled())
        return QGroupBox::eventFilter(watched, event);
    // The first of the two clicks has already chosen the curve, so OpenEditor finds it checked.
    // Returning true keeps the double-click from the button.
    Guarded([this] { OpenEditor(); });
    return true;
}

// The straight line can't be changed: the first curve takes its place.
void TLookUpGroup::OpenEditor()
{
    // The id is -1 when no button is checked and 0 for the straight line.
    if (m_curves->checkedId() <= 0)
        Change([](WindowLevelValues& values) { ChooseCurve(values, 1); });
    ShowToolWindow<TLutForm>(*this);
}
