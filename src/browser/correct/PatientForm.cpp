/*
 * Builds one form for four tasks, fills it from the records it was given, and has the user's
 * changes checked and stored. A save runs through ReadRecords and Check and ends in Run, which
 * gets a function that works on a TCorrection. m_before stays as the records came, so that
 * comparisons and untouched values can go back to it; m_result takes the new records and is shared
 * with the function that adds them. The list of physicians is a text file in the configuration
 * folder, which the user edits in another program.
 */
#include "browser/correct/PatientForm.h"

#include "browser/BrowserTexts.h"
#include "browser/correct/PersonNameParts.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/files/DefaultProgram.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/ScanConfig.h"
#include "frame/gui/DateField.h"
#include "frame/gui/Suggestions.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/AnsiText.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFile>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QProcess>
#include <QRegularExpressionValidator>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

// What sets the tasks apart: whether the patient's fields are open and read back, and whether the
// study's fields are shown and read back.
struct TaskRules
{
    text::Number title;
    bool editsPatient;
    bool hasStudy;
};
// The rows stand in the order of PatientTask, whose value is the index. A task added or moved
// there needs its row moved here.
constexpr TaskRules kTasks[] = {{text::NewPatient, true, true}, {text::NewStudy, false, true},
    {text::EditPatient, true, false}, {text::EditStudy, false, true}};

const TaskRules& RulesOf(PatientTask task)
{
    return kTasks[static_cast<int>(task)];
}

constexpr int kLabelWidth = 125;
constexpr int kLongestName = 64; // counts all parts of the name together

// Takes the end of a line as a blank: texts are often copied with it.
class LineValidator : public QRegularExpressionValidator
{
public:
    using QRegularExpressionValidator::QRegularExpressionValidator;

    // The text is changed in place, one character for one, so the cursor stays right. Without this
    // a pasted "Doe\n" would fail the pattern and the field would refuse the whole paste.
    State validate(QString& text, int& cursor) const override
    {
        std::ranges::replace_if(
            text, [](QChar c) { return c < u' '; }, u' ');
        return QRegularExpressionValidator::validate(text, cursor);
    }
};

// Keeps the user from typing characters that would part a value in the file, or break its readers.
void Limit(QLineEdit* field, int mostCharacters, const char* forbidden)
{
    field->setMaxLength(mostCharacters);
    // The forbidden characters land inside a negated character class, so they must be escaped for
    // it: the callers' four backslashes are two in the string and one in the pattern. A '^' is
    // literal there, as it isn't the first character.
    const QRegularExpression allowed(QStringLiteral("[^\\x00-\\x1F\\x7F%1]*").arg(QLatin1String(forbidden)));
    field->setValidator(new LineValidator(allowed, field));
}

QLineEdit* MakeField(int mostCharacters)
{
    auto* field = new QLineEdit;
    Limit(field, mostCharacters, "\\\\");
    return field;
}

// '^' and '=' part the components and spellings of a stored name, so a single component must not
// hold them.
QLineEdit* MakeNameField()
{
    auto* field = new QLineEdit;
    Limit(field, kLongestName, "\\\\^=");
    return field;
}

QGridLayout* MakeGrid(QGroupBox* group)
{
    // Five columns: caption, field, gap, caption, field. AddField counts in pairs, so its column 1
    // puts the caption into grid column 3 and the field into 4.
    auto* grid = new QGridLayout(group);
    grid->setHorizontalSpacing(8);
    grid->setVerticalSpacing(8);
    grid->setColumnMinimumWidth(0, kLabelWidth); // the fields of both groups stand in line
    grid->setColumnMinimumWidth(3, kLabelWidth);
    grid->setColumnMinimumWidth(2, 16);
    grid->setColumnStretch(1, 1);
    grid->setColumnStretch(4, 1);
    return grid;
}

void AddField(
    QGridLayout* grid, int row, int column, text::Number caption, QWidget* field, bool isRequired = false)
{
    const QString text = Text(caption);
    auto* label = new QLabel(isRequired ? text + QStringLiteral(" *") : text);
    label->setBuddy(field);
    grid->addWidget(label, row, 3 * column);
    grid->addWidget(field, row, 3 * column + 1);
}

// A physician is one field: "Doe, John" for "Doe^John".
QString ShownName(const QString& name)
{
    // Only the spelling before the first '=' is shown, and empty components vanish: "Doe^John^^Dr"
    // becomes "Doe, John, Dr". The way back through StoredName therefore doesn't always give the
    // same name.
    QStringList parts;
    for (const QString& part : name.section(u'=', 0, 0).split(u'^', Qt::SkipEmptyParts))
        if (const QString text = part.trimmed(); !text.isEmpty())
            parts << text;
    return parts.join(QStringLiteral(", "));
}

// The comma alone parts the components, and empty ones are kept: "Doe, John" gives "Doe^John", and
// "Doe,,Dr" gives "Doe^^Dr".
QString StoredName(const QString& shown)
{
    QStringList parts;
    for (const QString& part : shown.split(u','))
        parts << part.trimmed();
    return parts.join(u'^');
}

QString PhysiciansFile()
{
    return GetApplication()->GetConfigDir() + QStringLiteral("PhysiciansList.txt");
}

}

// Both groups are made for each task, even if one is disabled or hidden, because ShowRecords and
// Check use the fields of both without asking for the task. Until something is saved, m_result is
// a copy of m_before.
TNewPatientForm::TNewPatientForm(PatientTask task, const TDBPatient& patient, const TDBStudy& study,
    IViewerWindow& window, QWidget* parent, std::optional<std::vector<int>> studies)
    : TCorrectionForm(window, parent)
    , m_task(task)
    , m_before{patient, study}
    , m_result(std::make_shared<Records>(m_before))
    , m_studies(std::move(studies))
{
    const TaskRules& rules = RulesOf(task);
    setWindowTitle(Text(rules.title));
    auto* content = new QWidget;
    auto* layout = new QVBoxLayout(content);
    layout->setContentsMargins({});
    layout->setSpacing(12);
    QGroupBox* patientGroup = MakePatientGroup();
    // A new or edited study still shows whose it is, but the patient can't be changed there.
    patientGroup->setEnabled(rules.editsPatient);
    layout->addWidget(patientGroup);
    QGroupBox* studyGroup = MakeStudyGroup();
    studyGroup->setVisible(rules.hasStudy);
    layout->addWidget(studyGroup);
    layout->addStretch();
    SetContent(content, rules.editsPatient ? QStringLiteral("* = ") + Text(text::Required) : QString());
    // Needs the widgets of both groups, so it comes after they are made.
    ShowRecords();
    setMinimumWidth(640);
    adjustSize();
    (rules.editsPatient ? m_familyName : m_studyID)->setFocus();
}

QGroupBox* TNewPatientForm::MakePatientGroup()
{
    m_familyName = MakeNameField();
    m_givenName = MakeNameField();
    m_patientID = MakeField(64);
    m_birthDate = new TDateField;
    m_sex = new QComboBox;
    // The empty entry must stay first: ReadRecords takes index 0 for "not given", and ShowRecords
    // falls back to it.
    m_sex->addItems({QString(), QStringLiteral("M"), QStringLiteral("F"), QStringLiteral("O")});
    m_address = MakeField(64);

    auto* group = new QGroupBox(Text(text::Patient));
    QGridLayout* grid = MakeGrid(group);
    AddField(grid, 0, 0, text::LastName, m_familyName, true);
    AddField(grid, 0, 1, text::FirstName, m_givenName);
    AddField(grid, 1, 0, text::PatientIDOfPatient, m_patientID, true);
    AddField(grid, 1, 1, text::DateOfBirth, m_birthDate);
    AddField(grid, 2, 0, text::Address, m_address);
    AddField(grid, 2, 1, text::SexOfPatient, m_sex);
    return group;
}

QGroupBox* TNewPatientForm::MakeStudyGroup()
{
    m_studyID = MakeField(16);
    m_accessionNumber = MakeField(16);
    m_studyDate = new TDateField;
    m_description = MakeField(64);
    m_station = MakeField(16);
    m_countsAccessionNumbers = new QCheckBox(Text(text::CountAutomatically));
    m_countsAccessionNumbers->setToolTip(Text(text::AccessionNumberHint));
    // Set before the signal is connected, so that opening the form doesn't write the settings
    // file.
    m_countsAccessionNumbers->setChecked(ScanConfig().AutoGenAccessionNum);
    // The choice is kept at once, even if the form is cancelled later. It counts for the next new
    // study; the number already in the field stays.
    connect(m_countsAccessionNumbers, &QCheckBox::toggled, this, [](bool counts) {
        ScanConfig().AutoGenAccessionNum = counts;
        ScanConfig().SaveToDefaultFile();
    });

    auto* group = new QGroupBox(Text(text::Study));
    QGridLayout* grid = MakeGrid(group);
    AddField(grid, 0, 0, text::StudyID, m_studyID);
    AddField(grid, 0, 1, text::AccessionNumberOfStudy, m_accessionNumber);
    AddField(grid, 1, 0, text::StudyDate, m_studyDate);
    // Row 1, column 4 is right below the accession number it belongs to.
    grid->addWidget(m_countsAccessionNumbers, 1, 4);
    AddField(grid, 2, 0, text::StudyDescription, m_description);
    AddField(grid, 2, 1, text::Station, m_station);
    QWidget* physicians = MakePhysicians();
    AddField(grid, 3, 0, text::ReferringPhysician, physicians);
    return group;
}

QWidget* TNewPatientForm::MakePhysicians()
{
    auto* row = new QWidget;
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins({});
    m_physician = new QComboBox;
    m_physician->setEditable(true);
    SuggestEntries(*m_physician);
    // What is typed doesn't join the list, which comes from the file alone.
    m_physician->setInsertPolicy(QComboBox::NoInsert);
    m_physician->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // The line edit exists only once the box is editable, so this must follow setEditable. The
    // comma stays allowed, as it parts the components here.
    Limit(m_physician->lineEdit(), kLongestName, "\\\\^=");
    auto* edit = new QToolButton;
    edit->setText(QStringLiteral("..."));
    edit->setToolTip(Text(text::EditPhysiciansHint));
    // EditPhysicians reports failures by throwing, and an exception must not leave a slot into
    // Qt's event loop.
    connect(edit, &QToolButton::clicked, this, [this] { Guarded([this] { EditPhysicians(); }); });
    layout->addWidget(m_physician, 1);
    layout->addWidget(edit);
    // The row is what AddField gets as the field; focus set on it goes on to the box.
    row->setFocusProxy(m_physician);
    LoadPhysicians();
    return row;
}

// Called when the form is built and again when the editor has closed. If the file can't be opened,
// the list stays as it is.
void TNewPatientForm::LoadPhysicians()
{
    QFile file(PhysiciansFile());
    if (!file.open(QFile::ReadOnly))
        return;
    const QString text = DecodeText(file.readAll());
    // Clearing the box empties its text too, and the first entry added to an empty box becomes the
    // current one. So the user's text is kept here and put back at the end.
    const QString typed = m_physician->currentText();
    m_physician->clear();
    for (const QString& line : text.split(u'\n'))
        if (const QString name = line.trimmed(); !name.isEmpty())
            m_physician->addItem(ShownName(name));
    m_physician->setCurrentText(typed);
}

void TNewPatientForm::EditPhysicians()
{
    QFile file(PhysiciansFile());
    // Opening for writing creates the missing file, so that the editor has something to open. An
    // existing file never gets that far, as it would be emptied.
    if (!file.exists() && !file.open(QFile::WriteOnly))
        throw EInOutError(QStringLiteral("%1: %2").arg(file.fileName(), file.errorString()));
    file.close();
    QStringList command = DefaultProgramFor(file.fileName());
    if (command.isEmpty())
        throw Exception(Text(text::NoTextProgram));
    // It belongs to no window: what the user is typing there would be lost with this one.
    auto* editor = new QProcess;
    // The editor's output goes straight to that of this program and doesn't pile up in the
    // QProcess.
    editor->setProcessChannelMode(QProcess::ForwardedChannels);
    connect(editor, &QProcess::finished, editor, &QObject::deleteLater);
    // With the form as receiver the connection ends when the form is destroyed, so an editor
    // closed later doesn't reach into it.
    connect(editor, &QProcess::finished, this, [this] { Guarded([this] { LoadPhysicians(); }); });
    const QString program = command.takeFirst();
    editor->start(program, command);
}

void TNewPatientForm::ShowRecords()
{
    const auto& [patient, study] = m_before;
    const PersonNameParts name = PersonNameParts::Of(patient.patientName);
    m_familyName->setText(name.family);
    m_givenName->setText(name.given);
    m_patientID->setText(patient.patientID);
    m_birthDate->SetDate(patient.birthDate);
    // A code that isn't in the list gives -1, which becomes 0, the empty entry.
    m_sex->setCurrentIndex(std::max(m_sex->findText(patient.GetSexCode()), 0));
    m_address->setText(patient.address);

    m_studyID->setText(study.studyID);
    m_accessionNumber->setText(study.accessionNumber);
    m_studyDate->SetDate(study.studyDate);
    m_description->setText(study.studyDescription);
    m_station->setText(study.stationName);
    m_physician->setCurrentText(ShownName(study.referringPhysician));
    // A negative id marks a record that isn't stored yet. The task is asked as well, since a
    // patient being edited has no study to number.
    const bool isNew = study.id < 0 && RulesOf(m_task).hasStudy;
    if (isNew && !study.studyDate.isValid())
        m_studyDate->SetDate(QDate::currentDate());
    // Takes the place of a number that came with the study.
    if (isNew && ScanConfig().AutoGenAccessionNum)
        m_accessionNumber->setText(TScanConfig::NextAccessionNumber());
}

TNewPatientForm::Records TNewPatientForm::ReadRecords() const
{
    // Starting from the old records keeps their ids, the values that have no field, and the half
    // that this task doesn't edit.
    Records now = m_before;
    if (RulesOf(m_task).editsPatient) {
        TDBPatient& patient = now.patient;
        patient.patientName = ChangeNameParts(
            patient.patientName, {m_familyName->text().trimmed(), m_givenName->text().trimmed()});
        patient.patientID = m_patientID->text().trimmed();
        patient.birthDate = m_birthDate->GetDate();
        // A blank stands for no entry.
        patient.sex = m_sex->currentIndex() > 0 ? m_sex->currentText().front() : QChar(u' ');
        patient.address = m_address->text().trimmed();
    }
    if (RulesOf(m_task).hasStudy) {
        TDBStudy& study = now.study;
        study.studyID = m_studyID->text().trimmed();
        study.accessionNumber = m_accessionNumber->text().trimmed();
        study.studyDate = m_studyDate->GetDate();
        study.studyDescription = m_description->text().trimmed();
        study.stationName = m_station->text().trimmed();
        // Only a changed text is converted. "Doe^John^^Dr" is shown as "Doe, John, Dr" and would
        // come back as "Doe^John^Dr", with the title in the place of the middle name.
        if (const QString name = m_physician->currentText().trimmed();
            name != ShownName(study.referringPhysician))
            study.referringPhysician = StoredName(name);
        // A new study needs a UID, a date and a time even when the user left them out; those it
        // brought along are kept.
        if (study.id < 0) {
            if (study.studyInstanceUID.isEmpty())
                study.studyInstanceUID = NewDicomUID();
            if (!study.studyDate.isValid())
                study.studyDate = QDate::currentDate();
            if (!study.studyTime.isValid())
                study.studyTime = QTime::currentTime();
        }
    }
    return now;
}

// Returns false in any case, so that Check can report and leave in one statement.
bool TNewPatientForm::Refuse(QWidget* field, const QString& text)
{
    ShowMessage(text, MessageKind::Error, windowTitle());
    field->setFocus();
    return false;
}

bool TNewPatientForm::Check(const Records& now)
{
    // Comes first, for all tasks: the dates in the records mean nothing while a field has a fault.
    for (TDateField* date : {m_birthDate, m_studyDate})
        if (date->HasFault()) {
            Refuse(date, Text(text::DateInvalid));
            date->selectAll(); // the user types it once more
            return false;
        }
    if (!RulesOf(m_task).editsPatient)
        return true;

    const TDBPatient& patient = now.patient;
    // Asks the field and not the composed name, which isn't empty when only a given name was
    // entered.
    if (m_familyName->text().trimmed().isEmpty())
        return Refuse(m_familyName, Text(text::LastNameMissing));
    if (patient.patientID.isEmpty())
        return Refuse(m_patientID, Text(text::PatientIDMissing));
    // Each field takes 64 characters, but the limit holds for both together: 40 and 30 fit their
    // fields and are refused here.
    if (patient.patientName.section(u'=', 0, 0).size() > kLongestName)
        return Refuse(m_familyName, Text(text::NameTooLong));

    // With name and ID unchanged there is no search, so an address can be corrected even if the
    // database already holds a double of this patient.
    const bool isSame = patient.patientName == m_before.patient.patientName
        && patient.patientID == m_before.patient.patientID;
    // Older programs stored names with blanks between their parts.
    const QString plainName = QString(patient.patientName).replace(u'^', u' ');
    // The owner of the ID is looked for only when the ID has changed; a new name under the old ID
    // needs no question.
    if (isSame
        || !(IsPatientTaken(patient.patientName, patient.patientID, patient.id)
            || IsPatientTaken(plainName, patient.patientID, patient.id)))
        return patient.patientID == m_before.patient.patientID || MayHaveID(patient);
    const QString shown = u'\'' + QString(patient.patientName).replace(u'^', QStringLiteral(", ")) + u'\'';
    // Two placeholders give three pieces. A translation with any other number of them falls back
    // to the English sentence.
    const QStringList parts = Text(text::PatientExists).split(QStringLiteral("%s"));
    const QString id = u'\'' + patient.patientID + u'\'';
    QString message = parts.size() == 3
        ? parts[0] + shown + parts[1] + id + parts[2]
        : QStringLiteral("Patientname: %1 / PatientId: %2 already exists in Database.").arg(shown, id);
    if (m_task == PatientTask::EditPatient)
        message += QStringLiteral("\n\n")
            + Text(text::MergeInstead).arg(Text(text::MergeStudies).remove(QStringLiteral("...")));
    ShowMessage(message, MessageKind::Warning, windowTitle());
    m_familyName->setFocus();
    return false;
}

// A typing error would file his images under somebody else, in archives that go by the ID. Names change, too.
bool TNewPatientForm::MayHaveID(const TDBPatient& patient)
{
    // An ID that nobody else has passes without a question. Otherwise No is the default, and the
    // ID is selected to be typed anew.
    const auto owner = FindOwnerOfID(patient.patientID, patient.id);
    if (!owner
        || AskYesNo(Text(text::IDOfAnother)
                        .arg(patient.patientID, PersonNameToDisplayText(*owner),
                            PersonNameToDisplayText(patient.patientName)),
            Answer::No, windowTitle()))
        return true;
    m_patientID->setFocus();
    m_patientID->selectAll();
    return false;
}

void TNewPatientForm::Save()
{
    const Records now = ReadRecords();
    if (!Check(now))
        return;
    *m_result = now;
    if (m_task == PatientTask::EditPatient || m_task == PatientTask::EditStudy)
        return SaveEdited(now);
    // The function holds m_result itself and not the form, so the records live as long as it does.
    // It works on the very records that GetPatient and GetStudy return.
    Run([result = m_result](
            const TCorrection& correction) { correction.AddStudy(result->patient, result->study); },
        StoredFiles::Leave);
}

void TNewPatientForm::SaveEdited(const Records& now)
{
    const bool isPatient = m_task == PatientTask::EditPatient;
    StoredFiles files = StoredFiles::Leave;
    // The question about the stored images comes only when the change concerns them. Cancel
    // returns before anything is stored, and the form stays open with its entries.
    if (isPatient ? ChangesFiles(m_before.patient, now.patient) : ChangesFiles(m_before.study, now.study)) {
        const Answer answer = AskYesNoCancel(Text(text::ChangeStoredImages), Answer::Yes, windowTitle());
        if (answer == Answer::Cancel)
            return;
        files = answer == Answer::Yes ? StoredFiles::Correct : StoredFiles::Leave;
    }
    // Limits the stored images to those of this one patient or study.
    TSqlFilter stored;
    if (isPatient)
        stored.Add(QStringLiteral("pat.id = %1"), now.patient.id);
    else
        stored.Add(QStringLiteral("stud.id = %1"), now.study.id);
    // Takes copies and no pointer to the form, which may be gone while this runs. The old records
    // go along, so that the correction can tell what has changed.
    Run(
        [before = m_before, now, isPatient, studies = m_studies](const TCorrection& correction) {
            if (isPatient)
                correction.ChangePatient(before.patient, now.patient, studies);
            else
                correction.ChangeStudy(before.study, now.study);
        },
        files, stored);
}
