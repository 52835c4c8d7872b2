/*
 * Shows the fields of a search in two sets and turns the set in front into TFindSearchOptions. The
 * constructor builds both sets, loads the configured choices and clears all fields; from then on
 * the current index of the stack tells which set counts. A chosen range fills its date fields, and
 * a date typed by the user drops the choice again. Read checks the dates, and a refusal goes out
 * as Fault and is remembered in m_hasFault until it is withdrawn. SetPatient notes in m_patient
 * what it has filled in, so that ForgetPatient can clear the rest once somebody else is typed.
 */
#include "browser/query/SearchFields.h"

#include "browser/BrowserTexts.h"
#include "database/records/StudyStates.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/PatientListConfig.h"
#include "frame/gui/DateField.h"
#include "frame/gui/WindowSize.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

namespace {

constexpr int kFieldColumns = 4; // each with its label
constexpr int kFieldRows = 4;
constexpr int kGap = 16;

// Each field takes three grid columns: its label, itself and a gap. Field 2 has its label in
// column 6 and itself in 7, with the gap before it in 5. Only columns 1, 4, 7 and 10 stretch. The
// row below the last field row takes the spare height, which keeps the fields at the top.
QGridLayout* MakeGrid(QWidget* page)
{
    auto* grid = new QGridLayout(page);
    grid->setContentsMargins({});
    grid->setHorizontalSpacing(8);
    grid->setVerticalSpacing(6);
    grid->setRowStretch(kFieldRows, 1);
    for (int i = 0; i < kFieldColumns; ++i) {
        grid->setColumnStretch(3 * i + 1, 1);
        if (i > 0)
            grid->setColumnMinimumWidth(3 * i - 1, kGap);
    }
    return grid;
}

void AddField(QGridLayout& grid, int row, int column, QWidget* label, QWidget* field)
{
    grid.addWidget(label, row, 3 * column, Qt::AlignRight | Qt::AlignVCenter);
    grid.addWidget(field, row, 3 * column + 1);
}

// Large texts leave the date no room when the captions of other rows are longer than its own.
void AddDate(QGridLayout& grid, int row, int column, QWidget* label, TDateField* field)
{
    constexpr double kLargeTexts = 1.2;
    if (GetTextScale(*label) < kLargeTexts)
        return AddField(grid, row, column, label, field);
    auto* cell = new QHBoxLayout;
    cell->setSpacing(grid.horizontalSpacing());
    cell->addWidget(label);
    cell->addWidget(field, 1);
    // Spans the columns of label and field, so that the caption takes no more than its own width.
    grid.addLayout(cell, row, 3 * column, 1, 2);
}

// Finds the first entry that stands for all modalities or dates.
int FindAll(const QComboBox& choice)
{
    for (int i = 0; i < choice.count(); ++i)
        if (TPatientListConfig::IsAllModalities(choice.itemText(i)))
            return i;
    return 0;
}

// Nothing for all states.
std::optional<int> NumberOf(const QComboBox& state)
{
    // AddStates gives the entry for all states no number, so its data is invalid and the result is
    // nothing.
    const QVariant number = state.currentData();
    return number.isValid() ? std::optional(number.toInt()) : std::nullopt;
}

}

TSearchFields::TSearchFields(QWidget* parent)
    : QStackedWidget(parent)
{
    // The order must be that of FieldSet, because ShowSet and GetSet cast between its values and
    // the index of the stack.
    addWidget(MakeFull());
    addWidget(MakeSimple());
    for (QLineEdit* field : findChildren<QLineEdit*>())
        field->installEventFilter(this);
    // textEdited comes only from typing. Texts set by SetPatient, FollowPatient or Clear therefore
    // don't end up in ForgetPatient.
    for (const Texts& texts : {m_full, m_simple})
        for (QLineEdit* field : {texts.lastName, texts.firstName, texts.patientID})
            connect(field, &QLineEdit::textEdited, this, [this, field] { ForgetPatient(*field); });
    // Clear picks entries in these choices, so they must be filled first.
    LoadModalities();
    LoadStudyDateRanges();
    Clear();
}

QLineEdit* TSearchFields::AddText(QGridLayout& grid, int row, int column, text::Number caption)
{
    auto* field = new QLineEdit;
    auto* label = new QLabel(Text(caption));
    label->setBuddy(field);
    AddField(grid, row, column, label, field);
    // Blanks at the ends go when the user leaves the field or presses Enter, not while he types,
    // or he could not type a space between two words.
    connect(field, &QLineEdit::editingFinished, field, [field] { field->setText(field->text().trimmed()); });
    return field;
}

QComboBox* TSearchFields::AddChoice(QGridLayout& grid, int row, int column, text::Number caption)
{
    auto* choice = new QComboBox;
    auto* label = new QLabel(Text(caption));
    label->setBuddy(choice);
    choice->setMinimumContentsLength(3); // leaves room for large fonts; the layout widens the fields
    choice->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    AddField(grid, row, column, label, choice);
    return choice;
}

TSearchFields::DateRange TSearchFields::AddDates(QGridLayout& grid, int row, text::Number caption)
{
    const DateRange dates{AddChoice(grid, row, 0, caption), new TDateField, new QCheckBox(Text(text::DateTo)),
        new TDateField, caption};
    AddDate(grid, row, 1, new QLabel(Text(text::DateFrom)), dates.from);
    AddDate(grid, row, 2, dates.isRange, dates.to);
    dates.to->setEnabled(false);
    // The last date is emptied along with the tick, because CheckDates looks at it even when no
    // range is wanted.
    connect(dates.isRange, &QCheckBox::toggled, dates.to, [dates](bool isRange) {
        dates.to->setEnabled(isRange);
        if (!isRange)
            dates.to->SetDate({});
    });
    // The user has typed dates of his own, which are no longer those of the chosen range.
    const auto forget = [this, choice = dates.choice] {
        // No entry is chosen any more, which tells UpdateChosenDates to leave the typed dates
        // alone.
        choice->setCurrentIndex(-1);
        ForgetFault();
    };
    // clicked comes only from the user, while toggled also follows setChecked. DateRange::Set can
    // thus change the box without dropping the choice whose dates it is filling in.
    connect(dates.isRange, &QCheckBox::clicked, this, forget);
    connect(dates.from, &TDateField::DateEdited, this, forget);
    connect(dates.to, &TDateField::DateEdited, this, forget);
    return dates;
}

QWidget* TSearchFields::MakeSexes()
{
    auto* panel = new QWidget;
    auto* layout = new QHBoxLayout(panel);
    layout->setContentsMargins({});
    // Read turns the position of the checked button into a letter, so this order must fit the
    // letters there. Buttons of one parent exclude each other.
    for (const text::Number caption : {text::All, text::Male, text::Female, text::Other})
        layout->addWidget(m_sexes.emplace_back(new QRadioButton(Text(caption))));
    layout->addStretch();
    return panel;
}

void TSearchFields::AddStates(QComboBox& choice) const
{
    choice.addItem(Text(text::All));
    for (const StudyState& state : StudyStates())
        choice.addItem(Text(state.name), state.number);
}

QWidget* TSearchFields::MakeFull()
{
    auto* page = new QWidget;
    QGridLayout& grid = *MakeGrid(page);
    m_full.lastName = AddText(grid, 0, 0, text::LastName);
    m_full.firstName = AddText(grid, 0, 1, text::FirstName);
    m_full.patientID = AddText(grid, 0, 2, text::PatientID);
    m_full.patientID->setToolTip(Text(text::WithoutIDHint));
    m_full.modality = AddChoice(grid, 0, 3, text::Modality);
    m_birthDates = AddDates(grid, 1, text::DateOfBirth);
    m_full.state = AddChoice(grid, 1, 3, text::Status);
    m_studyDates = AddDates(grid, 2, text::StudyDate);
    m_accessionNumber = AddText(grid, 2, 3, text::AccessionNumber);
    grid.addWidget(new QLabel(Text(text::Sex)), 3, 0, Qt::AlignRight | Qt::AlignVCenter);
    // Reaches from column 1 to 7, up to the end of the third field, and leaves 9 and 10 to the
    // referring physician.
    grid.addWidget(MakeSexes(), 3, 1, 1, 7);
    m_referringPhysician = AddText(grid, 3, 3, text::ReferringPhysician);

    AddStates(*m_full.state);
    // The position of an entry goes to BirthDatesOf and into ageGroup, so the order matters: 2 is
    // the range from 10 to 19 years.
    for (const text::Number range :
        {text::AllDates, text::Under10Years, text::From10To19Years, text::From20To39Years, text::From40Years})
        m_birthDates.choice->addItem(Text(range));
    // activated comes only from the user, also when he picks the same entry again. Code that sets
    // the index must fill in the dates itself, as Clear does.
    connect(m_birthDates.choice, &QComboBox::activated, this, &TSearchFields::ChooseBirthDates);
    connect(m_studyDates.choice, &QComboBox::activated, this, &TSearchFields::ShowChosenStudyDates);
    return page;
}

QWidget* TSearchFields::MakeSimple()
{
    auto* page = new QWidget;
    QGridLayout& grid = *MakeGrid(page);
    m_simple.lastName = AddText(grid, 0, 0, text::LastName);
    m_simple.firstName = AddText(grid, 0, 1, text::FirstName);
    m_simple.patientID = AddText(grid, 0, 2, text::PatientID);
    m_simple.patientID->setToolTip(Text(text::WithoutIDHint));
    m_simpleBirthDate = new TDateField;
    // This date has no choice of ranges to drop, so typing only withdraws a fault.
    connect(m_simpleBirthDate, &TDateField::DateEdited, this, &TSearchFields::ForgetFault);
    AddField(grid, 0, 3, new QLabel(Text(text::DateOfBirth)), m_simpleBirthDate);
    m_simple.modality = AddChoice(grid, 1, 0, text::Modality);
    m_simple.state = AddChoice(grid, 1, 1, text::Status);
    AddStates(*m_simple.state);
    return page;
}

void TSearchFields::EnableStudyState(bool isEnabled)
{
    for (const Texts& texts : {m_full, m_simple})
        texts.state->setEnabled(isEnabled);
}

void TSearchFields::ShowSet(FieldSet set)
{
    // The refused field may be in the set that is about to disappear. Texts are not carried over:
    // each set keeps its own until it is cleared.
    ForgetFault();
    setCurrentIndex(static_cast<int>(set));
    // Only the set that is shown takes room.
    for (int i = 0; i < count(); ++i)
        widget(i)->setSizePolicy(
            QSizePolicy::Preferred, i == currentIndex() ? QSizePolicy::Preferred : QSizePolicy::Ignored);
    updateGeometry();
}

void TSearchFields::LoadModalities()
{
    for (QComboBox* choice : {m_full.modality, m_simple.modality}) {
        const QString chosen = choice->currentText();
        choice->clear();
        choice->addItems(PatientListConfig().Modalities.Get());
        // A modality that is no longer in the list gives -1 here, and the first entry is taken
        // instead.
        choice->setCurrentIndex(std::max(choice->findText(chosen), 0));
    }
}

void TSearchFields::LoadStudyDateRanges()
{
    const QString chosen = m_studyDates.choice->currentText();
    m_studyDates.choice->clear();
    for (const TDateRange& range : PatientListConfig().StudyDateRanges.Get())
        m_studyDates.choice->addItem(Translated(range.name));
    // Unlike a modality, a range that has gone leaves nothing chosen. The dates it filled in stay
    // and count as typed ones.
    m_studyDates.choice->setCurrentIndex(m_studyDates.choice->findText(chosen));
}

// A span from the 3rd to the 3rd becomes a single date with the box off. Two empty dates are equal
// as well, so they empty both fields. From the 3rd to the 5th ticks the box and fills both.
void TSearchFields::DateRange::Set(const DateSpan& dates) const
{
    const bool isOneDay = dates.first == dates.last;
    isRange->setChecked(!isOneDay);
    from->SetDate(dates.first);
    to->SetDate(isOneDay ? QDate() : dates.last);
}

// The reverse of Set: without a range the last date is the first one, so one day is searched, or
// no date at all when the field is empty.
void TSearchFields::DateRange::Read(QDate& first, QDate& last) const
{
    first = from->GetDate();
    last = isRange->isChecked() ? to->GetDate() : first;
}

void TSearchFields::ChooseBirthDates(int choice)
{
    m_birthDates.Set(BirthDatesOf(choice));
}

// The range that is chosen. Nothing when that is all dates, or when the user has typed them.
std::optional<TDateRange> TSearchFields::GetChosenStudyDates() const
{
    const std::vector<TDateRange> ranges = PatientListConfig().StudyDateRanges;
    const int choice = m_studyDates.choice->currentIndex();
    // The ranges come fresh from the configuration, and the check of the upper end holds even
    // while that list is shorter than the entries of the choice.
    return choice < 0 || choice >= std::ssize(ranges) || ranges[choice].IsUnlimited()
        ? std::nullopt
        : std::optional(ranges[choice]);
}

void TSearchFields::ShowChosenStudyDates()
{
    const std::optional<TDateRange> range = GetChosenStudyDates();
    m_studyDates.Set(range ? DateSpan{range->GetStartDate(), range->GetEndDate()} : DateSpan());
}

// Gives false in every case, so that a check can return it directly.
bool TSearchFields::Refuse(TDateField& field, const QString& text)
{
    field.setFocus();
    field.selectAll();
    m_hasFault = true;
    Q_EMIT Fault(text);
    return false;
}

void TSearchFields::ForgetFault()
{
    // Fault ends up in the status line of the window. An empty one goes out only if a fault was
    // reported before, or each search and each typed date would wipe out what a page has written
    // there.
    if (std::exchange(m_hasFault, false))
        Q_EMIT Fault({});
}

void TSearchFields::UpdateChosenDates()
{
    // A negative index means typed dates. Going on regardless would overwrite them, as no chosen
    // range stands for an empty span.
    if (const int choice = m_birthDates.choice->currentIndex(); choice >= 0)
        ChooseBirthDates(choice);
    if (m_studyDates.choice->currentIndex() >= 0)
        ShowChosenStudyDates();
}

bool TSearchFields::CheckDates(const DateRange& dates)
{
    for (TDateField* field : {dates.from, dates.to})
        if (field->HasFault())
            return Refuse(*field, Text(text::DateInvalid));
    const QDate first = dates.from->GetDate();
    const QDate last = dates.to->GetDate();
    // Ranges open at one end pass, and so does a single day. From the 10th to the 8th is refused,
    // and the keyboard goes to the last date.
    if (first.isValid() && last.isValid() && last < first)
        return Refuse(*dates.to, Text(text::EndBeforeStart) + QStringLiteral(": ") + Text(dates.caption));
    return true;
}

std::optional<TFindSearchOptions> TSearchFields::Read()
{
    const bool isFull = GetSet() == FieldSet::Full;
    const Texts& texts = isFull ? m_full : m_simple;
    TFindSearchOptions options{.firstName = texts.firstName->text(),
        .lastName = texts.lastName->text(),
        .patientID = texts.patientID->text(),
        .modality = texts.modality->currentText(),
        .studyState = NumberOf(*texts.state)};
    if (isFull) {
        // Comes before the check, so that the dates which are checked and read are those of today
        // and not of the day on which the range was chosen.
        UpdateChosenDates();
        if (!CheckDates(m_birthDates) || !CheckDates(m_studyDates))
            return {};
        // Typed birth dates leave the index at -1, which becomes 0, the entry for all dates.
        options.ageGroup = std::max(m_birthDates.choice->currentIndex(), 0);
        options.studyDates = GetChosenStudyDates();
        m_birthDates.Read(options.birthDateFrom, options.birthDateTo);
        m_studyDates.Read(options.studyDateFrom, options.studyDateTo);
        options.accessionNumber = m_accessionNumber->text();
        options.referringPhysician = m_referringPhysician->text();
        const auto sex = std::ranges::find_if(m_sexes, &QRadioButton::isChecked) - m_sexes.begin();
        // Female is button 2, so one letter is taken at position 1, which is F. For button 0, all,
        // the length is 0 and the text stays empty.
        options.sex = QStringLiteral("MFO").mid(sex - 1, sex > 0);
    } else {
        if (m_simpleBirthDate->HasFault()) {
            Refuse(*m_simpleBirthDate, Text(text::DateInvalid));
            return {};
        }
        // One birth date is a range of one day, and an empty field leaves both ends empty. The
        // fields that only the full set has are not read, even if they still hold something.
        options.birthDateFrom = options.birthDateTo = m_simpleBirthDate->GetDate();
    }
    ForgetFault();
    return options;
}

void TSearchFields::Clear()
{
    // Both sets are emptied, so nothing old turns up when the user changes to the other one.
    for (const Texts& texts : {m_full, m_simple}) {
        for (QLineEdit* field : {texts.lastName, texts.firstName, texts.patientID})
            field->clear();
        texts.modality->setCurrentIndex(FindAll(*texts.modality));
        texts.state->setCurrentIndex(0);
    }
    m_accessionNumber->clear();
    m_referringPhysician->clear();
    m_sexes.front()->setChecked(true);
    m_patient.clear();
    m_simpleBirthDate->SetDate({});
    m_birthDates.choice->setCurrentIndex(0);
    // Setting the index by code doesn't run the handler of the choice, so the dates are filled in
    // here, and likewise for the study dates below.
    ChooseBirthDates(0);
    m_studyDates.choice->setCurrentIndex(FindAll(*m_studyDates.choice));
    ShowChosenStudyDates();
    ForgetFault();
}

void TSearchFields::SetPatient(
    const QString& lastName, const QString& firstName, const QString& patientID, QDate birthDate)
{
    Clear();
    const Texts& texts = GetSet() == FieldSet::Full ? m_full : m_simple;
    texts.lastName->setText(lastName);
    texts.firstName->setText(firstName);
    texts.patientID->setText(patientID);
    if (GetSet() == FieldSet::Simple)
        m_simpleBirthDate->SetDate(birthDate);
    else if (birthDate.isValid()) {
        // The date counts as typed by the user. With a range still chosen, UpdateChosenDates would
        // replace it at the next search.
        m_birthDates.choice->setCurrentIndex(-1);
        m_birthDates.Set({birthDate, birthDate});
    }
    // Set last, since Clear empties it. Only the fields of the set in front are noted.
    m_patient = {{texts.lastName, lastName}, {texts.firstName, firstName}, {texts.patientID, patientID}};
}

// Who types a name or an ID searches for somebody else: what the patient's command has put into the other
// fields would find nobody. Who only takes a text away still searches for this patient.
void TSearchFields::ForgetPatient(const QLineEdit& typed)
{
    const QString text = typed.text().trimmed();
    // The text noted last is compared with the new one. "Baker" cut to "Bak" still fits, and "Bak"
    // is noted; "Bake" then no longer fits, as something was typed. contains must come first,
    // because the index operator would add a field that isn't there.
    if (!m_patient.contains(&typed) || std::exchange(m_patient[&typed], text).startsWith(text))
        return;
    m_patient.clear();
    // A typed ID clears both names. A typed last name clears the ID and the first name, and a
    // typed first name clears only the ID of the two. The birth date goes in each case.
    const Texts& texts = GetSet() == FieldSet::Full ? m_full : m_simple;
    (&typed == texts.patientID ? texts.lastName : texts.patientID)->clear();
    if (&typed != texts.firstName) // else he may be a relative
        texts.firstName->clear();
    m_simpleBirthDate->SetDate({});
    m_birthDates.choice->setCurrentIndex(0);
    ChooseBirthDates(0);
}

void TSearchFields::FollowPatient(const QString& lastName, const QString& firstName, const QString& patientID)
{
    const Texts& texts = GetSet() == FieldSet::Full ? m_full : m_simple;
    const std::pair<QLineEdit*, const QString&> fields[] = {
        {texts.lastName, lastName}, {texts.firstName, firstName}, {texts.patientID, patientID}};
    // A beginning that was typed is kept if it still fits: "ba" stays for "Baker", but "Cook" is
    // replaced. An empty field stays empty, since every text starts with it.
    for (const auto& [field, value] : fields)
        if (!value.startsWith(field->text().trimmed(), Qt::CaseInsensitive))
            field->setText(value);
}

void TSearchFields::FocusFirst()
{
    QLineEdit* field = GetSet() == FieldSet::Full ? m_full.lastName : m_simple.lastName;
    field->setFocus();
    field->selectAll();
}

void TSearchFields::FocusLast()
{
    const Texts& texts = GetSet() == FieldSet::Full ? m_full : m_simple;
    // Qt remembers the last child that had the keyboard, even if it is elsewhere now. The cast
    // gives null for anything but a text field, and a field of the hidden set isn't visible; both
    // lead to the first field.
    auto* field = qobject_cast<QLineEdit*>(focusWidget());
    if (!field || !field->isVisible() || !texts.lastName->text().isEmpty())
        return FocusFirst();
    field->setFocus();
    field->selectAll();
}

bool TSearchFields::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (key == Qt::Key_Up || key == Qt::Key_Down) {
            auto* field = static_cast<QWidget*>(watched);
            const bool isFirst = field == m_full.lastName || field == m_simple.lastName;
            // Up in the first field does nothing, or the keyboard would leave the search fields.
            // The key is used up even then and doesn't reach the text field.
            if (key == Qt::Key_Down || !isFirst)
                focusNextPrevChild(key == Qt::Key_Down);
            return true;
        }
    }
    return QStackedWidget::eventFilter(watched, event);
}
