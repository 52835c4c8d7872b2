/*
 * Lets the user pick the patient to whom a study belongs, and hands the move to the base form. The
 * constructor shows the study with its present patient and runs a first search; from then on each
 * change of the name field searches again and rebuilds the rows, which carry the patients'
 * database keys. The selection in the list decides whether saving is enabled. Save() turns the
 * chosen row into m_target, which GetTarget() returns later, and passes the correction to Run()
 * with a filter for the stored images it concerns.
 */
#include "browser/correct/MergeForm.h"

#include "browser/BrowserTexts.h"
#include "database/connection/FixedConnectionPool.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/WindowSize.h"

#include <QCoreApplication>
#include <QFormLayout>
#include <QGroupBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QRegularExpression>
#include <QTreeWidget>
#include <QVBoxLayout>

TStudyMergeForm::TStudyMergeForm(
    const TDBStudy& study, const TDBPatient& patient, IViewerWindow& window, QWidget* parent)
    : TCorrectionForm(window, parent)
    , m_study(study)
    , m_patient(patient)
{
    setWindowTitle(Text(text::MoveStudy));
    m_name = new QLineEdit;
    m_name->setPlaceholderText(Text(text::LastName));
    m_name->setClearButtonEnabled(true);
    m_name->installEventFilter(this);
    m_patients = new QTreeWidget;
    m_patients->setHeaderLabels({Text(text::PatientName), Text(text::PatientIDOfPatient),
        Text(text::DateOfBirth), Text(text::SexOfPatient), Text(text::Address)});
    m_patients->setRootIsDecorated(false);
    m_patients->setAllColumnsShowFocus(true);
    m_patients->setUniformRowHeights(true);
    m_patients->setColumnWidth(0, 220);
    constexpr int kDigits = 17; // of an animal's chip, with the margins
    m_patients->setColumnWidth(1, fontMetrics().horizontalAdvance(QString(kDigits, u'0')));
    connect(m_name, &QLineEdit::textChanged, this, [this] { Guarded([this] { Search(); }); });
    connect(m_patients, &QTreeWidget::itemSelectionChanged, this,
        [this] { EnableSave(!m_patients->selectedItems().isEmpty()); });
    connect(m_patients, &QTreeWidget::itemDoubleClicked, this, [this] { Guarded([this] { Save(); }); });

    auto* content = new QWidget;
    auto* layout = new QVBoxLayout(content);
    layout->setContentsMargins({});
    layout->setSpacing(12);
    layout->addWidget(MakeSource());
    auto* caption = new QLabel(Text(text::MoveTo));
    caption->setBuddy(m_name);
    layout->addWidget(caption);
    layout->addWidget(m_name);
    layout->addWidget(m_patients, 1);
    auto* hint = new QLabel(Text(text::LaterSeriesHint));
    hint->setWordWrap(true);
    layout->addWidget(hint);
    SetContent(content);
    ResizeToTexts(*this, {720, 520});
    Search();
    m_name->setFocus();
}

// An empty value would leave a gap of six spaces between its neighbours, so it's dropped before
// joining: the name "Roe, Jane", no ID and the sex "F" become "Roe, Jane   F".
QWidget* TStudyMergeForm::MakeSource() const
{
    auto* group = new QGroupBox(Text(text::Study));
    auto* form = new QFormLayout(group);
    const auto add = [&](text::Number caption, const QStringList& values) {
        QStringList known = values;
        known.removeAll(QString());
        auto* text = new QLabel(known.join(QStringLiteral("   ")));
        // Names and addresses come from the database and may hold characters such as "<", which a
        // label would else take for markup.
        text->setTextFormat(Qt::PlainText);
        form->addRow(Text(caption), text);
    };
    add(text::PatientName,
        {PersonNameToDisplayText(m_patient.patientName), m_patient.patientID,
            DateToDisplayText(m_patient.birthDate), m_patient.GetSexCode(), m_patient.address});
    add(text::StudyDescription,
        {m_study.studyDescription, DateToDisplayText(m_study.studyDate), m_study.accessionNumber});
    return group;
}

// Lists up to 100 patients other than the present one. The comma becomes a gap and the end stays
// open: "Roe, Ja" turns into "Roe*Ja*", which also finds a name stored as "Roe^Jane". An empty
// field adds no condition, so that the first 100 of all the others appear.
void TStudyMergeForm::Search()
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("id <> %1"), m_patient.id);
    static const QRegularExpression comma(
        QStringLiteral("\\s*,\\s*")); // "Roe, Jane", as the list shows names
    if (const QString name = m_name->text().trimmed().replace(comma, QStringLiteral("*")); !name.isEmpty())
        KnowsLetters(GetConnection())
            ? filter.AddTypedName(QStringLiteral("tag00100010"), name + u'*', Wildcards::Any)
            : filter.AddText(QStringLiteral("tag00100010"), name + u'*', Wildcards::Any);
    // In the order of the index, so that the others needn't be read and sorted.
    TSqlQuery query(GetConnection(),
        QStringLiteral("SELECT FIRST 100 id, tag00100010, tag00100020, tag00100030, tag00100040, tag00101040 "
                       "FROM dicpat")
            + filter.Where() + QStringLiteral(" ORDER BY UPPER(tag00100010)"));
    filter.BindTo(query).Exec();
    m_patients->clear();
    while (query.Next()) {
        auto* item = new QTreeWidgetItem(m_patients,
            {PersonNameToDisplayText(query.GetText(1)), query.GetText(2),
                DateToDisplayText(query.GetDateTime(3).date()), query.GetText(4), query.GetText(5)});
        item->setData(0, Qt::UserRole, query.GetInt(0));
    }
    // Nobody is chosen before the user has searched or pointed at a patient.
    if (!m_name->text().trimmed().isEmpty())
        m_patients->setCurrentItem(m_patients->topLevelItem(0));
    // The signal of the list comes just when a selection changes; a search that starts and ends
    // without one needs the button set here.
    EnableSave(!m_patients->selectedItems().isEmpty());
}

void TStudyMergeForm::Save()
{
    const QTreeWidgetItem* chosen = m_patients->currentItem();
    if (!chosen)
        return;
    // Loaded before the rest, since both the filter and the correction need the target's key.
    m_target.LoadByID(chosen->data(0, Qt::UserRole).toInt());
    // Finds the study under both patients: the target may have a part of it already, which becomes one with
    // this.
    TSqlFilter stored;
    stored.Add(QStringLiteral("stud.tag0020000D = %1"), m_study.studyInstanceUID);
    // With the present patient 12 and the target 40 this reads "stud.dicpatid IN (12, 40)", so it
    // matches the study before the move as well as after it.
    stored.Add(QStringLiteral("stud.dicpatid IN (%1, %2)").arg(m_patient.id).arg(m_target.id));
    Run([study = m_study, target = m_target](
            const TCorrection& correction) { correction.MoveStudy(study, target); },
        StoredFiles::Correct, stored);
}

bool TStudyMergeForm::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (key == Qt::Key_Up || key == Qt::Key_Down || key == Qt::Key_PageUp || key == Qt::Key_PageDown) {
            // The focus stays in the field, so the user can go on typing after he has moved the
            // selection.
            QCoreApplication::sendEvent(m_patients, event);
            return true;
        }
        // Swallowed even when the list is empty, so that Enter doesn't go on from the field to the
        // form.
        if (key == Qt::Key_Return || key == Qt::Key_Enter) {
            if (m_patients->topLevelItemCount() > 0)
                m_patients->setFocus();
            return true;
        }
    }
    return TCorrectionForm::eventFilter(watched, event);
}
