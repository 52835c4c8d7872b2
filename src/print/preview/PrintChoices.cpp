/*
 * Builds a label and a field for each print setting and fills them from a TPrintParam. A choice of
 * the user isn't stored here: Changed carries a function that the receiver applies to the
 * parameters it holds. Show fills the fields without sending Changed, and ShowFields then decides
 * which rows are seen and emits Resized.
 */
#include "print/preview/PrintChoices.h"

#include "foundation/texts/Texts.h"
#include "print/PrintTexts.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSignalBlocker>
#include <QSpinBox>

namespace {

constexpr PrintList kAlwaysShown[] = {
    PrintList::DisplayFormats, PrintList::FilmOrientations, PrintList::FilmSizes};
constexpr PrintList kForPaper[] = {
    PrintList::DisplayFormats, PrintList::FilmOrientations, PrintList::EmptyImageDensities};

bool Contains(std::span<const PrintList> lists, PrintList list)
{
    return std::ranges::find(lists, list) != lists.end();
}

// The parent's layout must be a QGridLayout, as the cast doesn't check it. An empty grid already
// counts one row, so the first pair lands in row 1.
void AddRow(QWidget* parent, QLabel* label, QWidget* field)
{
    auto* grid = static_cast<QGridLayout*>(parent->layout());
    const int row = grid->rowCount();
    label->setBuddy(field);
    grid->addWidget(label, row, 0);
    grid->addWidget(field, row, 1);
}

// A value that the printer doesn't offer any more is shown all the same.
void Fill(QComboBox& box, QStringList values, const QString& current, bool mayBeNone)
{
    const QSignalBlocker blocker(&box);
    if (mayBeNone)
        values.prepend({});
    if (!current.isEmpty() && !values.contains(current))
        values << current;
    box.clear();
    for (const QString& value : values)
        box.addItem(value.isEmpty() ? Text(text::PrintersOwn) : value);
    // An empty current value finds the empty entry put in front. Where none may be chosen it gives
    // -1, and the box shows no choice.
    box.setCurrentIndex(static_cast<int>(values.indexOf(current)));
}

// The opposite of Fill: the text that stands for the printer's own value becomes an empty string
// again.
QString ChosenIn(const QComboBox& box)
{
    const QString text = box.currentText();
    return text == Text(text::PrintersOwn) ? QString() : text;
}

}

TPrintChoices::TPrintChoices(QWidget* parent)
    : QWidget(parent)
    , m_mediumLabel(new QLabel(Text(text::FilmMedium)))
    , m_medium(new QComboBox)
    , m_copies(new QSpinBox)
    , m_more(new QPushButton)
{
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins({});
    grid->setColumnStretch(1, 1);
    for (const PrintListRow& row : PrintListRows())
        if (Contains(kAlwaysShown, row.list))
            AddChoice(row);
    AddRow(this, new QLabel(Text(text::Copies)), m_copies);
    // The second pass takes the lists left out above, so that they come below the number of
    // copies. Those without a currentKey get no row.
    for (const PrintListRow& row : PrintListRows())
        if (!row.currentKey.isEmpty() && !Contains(kAlwaysShown, row.list))
            AddChoice(row);
    AddRow(this, m_mediumLabel, m_medium);
    m_more->setAutoDefault(false);
    m_more->setFlat(true);
    grid->addWidget(m_more, grid->rowCount(), 0, 1, 2, Qt::AlignLeft);

    connect(m_copies, &QSpinBox::valueChanged, this, [this](int copies) {
        Q_EMIT Changed([copies](TPrintParam& params) { params.numberOfCopies = copies; });
    });
    // activated comes from the user alone, unlike valueChanged of the spin box, which needs a
    // blocker in Show.
    connect(m_medium, &QComboBox::activated, this, [this] {
        Q_EMIT Changed([medium = ChosenIn(*m_medium)](TPrintParam& params) { params.ChooseMedium(medium); });
    });
    connect(m_more, &QPushButton::clicked, this, [this] {
        m_showsAll = !m_showsAll;
        ShowFields();
    });
    ShowFields();
}

void TPrintChoices::AddChoice(const PrintListRow& row)
{
    auto* box = new QComboBox;
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    const auto choose = [this, list = row.list, box] {
        Q_EMIT Changed([list, value = ChosenIn(*box)](TPrintParam& params) { params.Choose(list, value); });
    };
    connect(box, &QComboBox::activated, this, choose);
    if (!row.numericKey.isEmpty()) {
        box->setEditable(true);
        box->setInsertPolicy(QComboBox::NoInsert);
        // editingFinished also comes when the focus just leaves the field. A text picked from the
        // list isn't marked as modified, so the value isn't sent a second time.
        connect(box->lineEdit(), &QLineEdit::editingFinished, this, [box, choose] {
            if (box->lineEdit()->isModified())
                choose();
        });
    }
    m_fields.push_back({row.list, new QLabel(Text(row.caption)), box});
    AddRow(this, m_fields.back().label, box);
}

void TPrintChoices::Show(const TPrintParam& params, bool isPaper)
{
    for (const Field& field : m_fields) {
        const PrintValues& values = params[field.list];
        // The preview needs a format, an orientation and a colour for paper.
        const bool mayBeNone =
            !isPaper && field.list != PrintList::DisplayFormats && field.list != PrintList::FilmOrientations;
        Fill(*field.box, values.allowed, values.current, mayBeNone);
        if (field.box->isEditable())
            field.box->lineEdit()->setReadOnly(!values.takesNumbers);
    }
    // The media depend on the chosen film size, so this list is filled anew with each call.
    const QStringList media = params.GetFilmSize(params[PrintList::FilmSizes].current).media;
    Fill(*m_medium, media, params.GetMedium(), true);
    // setRange and setValue emit valueChanged too. Without the blocker, showing parameters would
    // send Changed as if the user had typed.
    const QSignalBlocker blocker(m_copies);
    // The range includes the present number, else setValue would cut it: with a maximum of 10 and
    // 25 copies set, it goes up to 25.
    m_copies->setRange(0, std::max({1, params.maxNumberOfCopies, params.numberOfCopies}));
    m_copies->setValue(params.numberOfCopies);
    m_isPaper = isPaper;
    ShowFields();
}

void TPrintChoices::ShowFields()
{
    for (const Field& field : m_fields) {
        // For paper both conditions must hold: film sizes stay hidden, and the empty image density
        // appears only with the further settings.
        const bool isShown = (m_showsAll || Contains(kAlwaysShown, field.list))
            && (!m_isPaper || Contains(kForPaper, field.list));
        field.label->setVisible(isShown);
        field.box->setVisible(isShown);
    }
    m_mediumLabel->setVisible(m_showsAll && !m_isPaper);
    m_medium->setVisible(m_showsAll && !m_isPaper);
    m_more->setText(Text(m_showsAll ? text::FewerSettings : text::MoreSettings));
    Q_EMIT Resized();
}
