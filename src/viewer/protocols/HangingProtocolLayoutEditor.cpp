/*
 * Edits a copy of a layout: a grid of clickable boxes stands for its areas, and the fields below
 * show the display set of the selected one. The fields are the only place where input for that
 * area is kept until StoreSet writes it to the copy, so this has to run before another box is
 * selected, the grid changes or the result is taken. SelectBox goes the other way, filling the
 * fields and building the boxes anew. Edit hands the copy back only when it was accepted and
 * differs.
 */
#include "viewer/protocols/HangingProtocolLayoutEditor.h"

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "interfaces/Viewer.h"
#include "viewer/ViewerTexts.h"
#include "viewer/protocols/ProtocolTexts.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QTextDocument>

namespace {

constexpr QSize kBoxes(480, 260);

// An area as it will hang; its text is cut where the area ends.
class AreaBox : public QPushButton
{
public:
    AreaBox(const TDisplaySet& set, QWidget* parent)
        : QPushButton(parent)
    {
        setCheckable(true);
        // Otherwise Return in one of the fields could press an area, as push buttons in a dialog
        // are auto-default.
        setAutoDefault(false);
        // The size hint is ignored, so a long description can't make its box wider than the
        // others.
        setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
        // A tool tip that looks like markup is shown as rich text; the conversion keeps characters
        // such as "<" in a description literal.
        setToolTip(Qt::convertFromPlainText(DescribeDisplaySet(set)));
        setText(set.IsEmpty() ? QString() : DescribeDisplaySet(set));
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        constexpr QColor kSelected(224, 64, 56);
        constexpr QColor kOther(72, 112, 184);
        constexpr int kMargin = 6;
        QPainter painter(this);
        painter.fillRect(rect(), Qt::black);
        painter.setPen(QPen(isChecked() ? kSelected : kOther, isChecked() ? 3 : 1));
        // Drawn a little inside the edge, so the 3 pixel pen of the selected box isn't cut off.
        painter.drawRect(rect().adjusted(1, 1, -2, -2));
        painter.setPen(Qt::lightGray);
        painter.drawText(rect().marginsRemoved(QMargins(kMargin, kMargin, kMargin, kMargin)),
            Qt::AlignCenter | Qt::TextWrapAnywhere, text());
    }
};

}

THangingProtocolLayoutEditor::THangingProtocolLayoutEditor(const HangableStudies& studies, QWidget* parent)
    : QDialog(parent)
    , m_name(new QLineEdit(this))
    , m_rows(new QSpinBox(this))
    , m_columns(new QSpinBox(this))
    , m_group(new QButtonGroup(this))
    , m_relation(new QComboBox(this))
    , m_description(new QComboBox(this))
    , m_number(new QLineEdit(this))
    , m_requireRelated(new QCheckBox(Text(text::OnlyWithPrior), this))
{
    setWindowTitle(Text(text::EditTheLayout));
    auto* form = new QFormLayout(this);
    form->setContentsMargins(16, 16, 16, 16);
    form->addRow(Text(text::NameLabel), m_name);
    auto* grid = new QHBoxLayout;
    grid->addWidget(m_rows);
    grid->addWidget(new QLabel(Text(text::Times), this));
    grid->addWidget(m_columns);
    grid->addStretch();
    form->addRow(Text(text::RowsAndColumns), grid);
    auto* boxes = new QWidget(this);
    // The space is the same for every grid; more rows or columns make smaller boxes.
    boxes->setFixedSize(kBoxes);
    m_boxes = new QGridLayout(boxes);
    m_boxes->setContentsMargins({});
    m_boxes->setSpacing(2);
    form->addRow(boxes);
    form->addRow(Text(text::StudyLabel), m_relation);
    form->addRow(Text(text::SeriesDescriptionLabel), m_description);
    form->addRow(Text(text::SeriesNumberLabel), m_number);
    form->addRow(m_requireRelated);
    auto* buttons = new QDialogButtonBox(this);
    connect(buttons->addButton(Text(text::Close), QDialogButtonBox::AcceptRole), &QPushButton::clicked, this,
        &QDialog::accept);
    form->addRow(buttons);
    MakeFields(studies);
    layout()->setSizeConstraint(QLayout::SetFixedSize);
}

void THangingProtocolLayoutEditor::MakeFields(const HangableStudies& studies)
{
    constexpr int kLongest = 64;
    m_name->setMaxLength(kLongest);
    for (QSpinBox* field : {m_rows, m_columns}) {
        // At least 1, since positions are worked out by dividing by the columns and one box is
        // always selected. The range is set before connecting because it lifts the value from 0 to
        // 1, which would call ChangeGrid too early.
        field->setRange(1, ISeriesGrid::kMostColumns);
        connect(field, &QSpinBox::valueChanged, this, [this] { Guarded([this] { ChangeGrid(); }); });
    }
    // In the order of the relations
    for (const text::Number study :
        {text::Nothing, text::LatestStudy, text::FirstPrior, text::SecondPrior, text::ThirdPrior})
        m_relation->addItem(Text(study));
    m_description->setEditable(true);
    m_description->lineEdit()->setMaxLength(kLongest);
    for (const HangableStudy& study : studies)
        for (const HangableSeries& series : study.series)
            if (!series.description.isEmpty() && m_description->findText(series.description) < 0)
                m_description->addItem(series.description);
    // A user who says which series means one of the latest study, unless he says another.
    const auto showSomething = [this] {
        // Index 0 is "nothing" and becomes 1, the latest study; a chosen prior, such as index 2,
        // stays.
        m_relation->setCurrentIndex(std::max(1, m_relation->currentIndex()));
    };
    // These signals come only from the user's input, not when SelectBox fills the fields.
    // Otherwise showing an empty area would give it a study.
    connect(m_description->lineEdit(), &QLineEdit::textEdited, this, showSomething);
    connect(m_description, &QComboBox::activated, this, showSomething);
    connect(m_number, &QLineEdit::textEdited, this, showSomething);
    connect(m_group, &QButtonGroup::idClicked, this, [this](int index) {
        Guarded([&] {
            // Stored first, as SelectBox moves m_selected and overwrites the fields.
            StoreSet();
            SelectBox(index);
        });
    });
}

bool THangingProtocolLayoutEditor::Edit(THangingProtocolLayout& layout)
{
    m_layout = layout;
    m_name->setText(layout.name);
    m_requireRelated->setChecked(layout.requireRelatedStudy);
    {
        // Without the blockers, setting the rows would call ChangeGrid while the columns and the
        // other fields still hold former values, and these would go into the copy.
        const QSignalBlocker rows(m_rows);
        const QSignalBlocker columns(m_columns);
        m_rows->setValue(layout.rows);
        m_columns->setValue(layout.columns);
    }
    SelectBox(0);
    if (exec() != Accepted)
        return false;

    // The selected area may have been edited since the last click on a box.
    StoreSet();
    if (const QString name = m_name->text().trimmed(); !name.isEmpty())
        m_layout.name = name;
    m_layout.requireRelatedStudy = m_requireRelated->isChecked();
    if (m_layout == layout)
        return false;
    layout = m_layout;
    return true;
}

void THangingProtocolLayoutEditor::ShowBoxes()
{
    // Taken out of the group so that the new boxes can have the ids from 0 on, and hidden because
    // they live on until control returns to the event loop.
    for (QAbstractButton* box : m_group->buttons()) {
        m_group->removeButton(box);
        box->hide();
        box->deleteLater(); // it may have been clicked just now
    }
    for (int i = 0; i < std::ssize(m_layout.displaySets); ++i) {
        auto* box = new AreaBox(m_layout.displaySets[i], m_boxes->parentWidget());
        m_group->addButton(box, i);
        // With 3 columns, set 4 goes to row 1, column 1.
        m_boxes->addWidget(box, i / m_layout.columns, i % m_layout.columns);
    }
    m_group->button(m_selected)->setChecked(true);
}

void THangingProtocolLayoutEditor::SelectBox(int index)
{
    // Set before ShowBoxes, which checks the box of this index. The index must lie within the
    // display sets.
    m_selected = index;
    const TDisplaySet& set = m_layout.displaySets[index];
    m_relation->setCurrentIndex(static_cast<int>(set.studyRelation));
    m_description->setCurrentText(set.seriesDescription);
    m_number->setText(set.seriesNumber);
    ShowBoxes();
}

void THangingProtocolLayoutEditor::StoreSet()
{
    TDisplaySet& set = m_layout.displaySets[m_selected];
    const TDisplaySet former = set;
    // The index of the choice is the value of the relation. Everything else is cleared, so with
    // "nothing" chosen the area ends up empty, whatever the other fields say.
    set = {.studyRelation = static_cast<TStudyRelationType>(m_relation->currentIndex())};
    if (set.studyRelation == TStudyRelationType::None)
        return;
    set.seriesDescription = m_description->currentText().trimmed();
    set.seriesNumber = m_number->text().trimmed();
    if (!set.IsValid())
        set.seriesDescription = u'*'; // a study alone stands for any series of it
    // A user who names another series means any view of it.
    set.mammoView = former.mammoView;
    if (set != former)
        set.mammoView = 0;
}

void THangingProtocolLayoutEditor::ChangeGrid()
{
    StoreSet();
    // Remembered by position under the former width, before SetGrid changes it.
    for (int i = 0; i < std::ssize(m_layout.displaySets); ++i)
        m_sets[{i / m_layout.columns, i % m_layout.columns}] = m_layout.displaySets[i];
    m_layout.SetGrid(m_rows->value(), m_columns->value());
    // Positions seen before get their set back: from 2 rows to 1 and back to 2, the second row
    // returns. New positions get an empty set from the map.
    for (int i = 0; i < std::ssize(m_layout.displaySets); ++i)
        m_layout.displaySets[i] = m_sets[{i / m_layout.columns, i % m_layout.columns}];
    // The index is kept as far as it exists: with 3 selected in a 2x2 grid, a change to 1x2
    // selects 1.
    SelectBox(std::min<int>(m_selected, m_layout.displaySets.size() - 1));
}
