/*
 * Carries out the commands for the selected rows of the study list and the series strip, and keeps
 * the viewer's current study in step with the selection. The context menu is built from one table,
 * in which each entry names what it needs selected and the method to run. Changes of focus and
 * clicks start a short timer; when it ends, SelectionRests makes the study the current one if
 * IsChosen agrees. Commands that change records tell the list or emit a signal, so that others can
 * search anew.
 */
#include "browser/correct/ListCommands.h"

#include "browser/BrowserTexts.h"
#include "browser/correct/MergeForm.h"
#include "browser/correct/OpenImages.h"
#include "browser/correct/OutsidePrograms.h"
#include "browser/correct/PatientCommands.h"
#include "browser/correct/PersonNameParts.h"
#include "browser/correct/SelectionFile.h"
#include "browser/export/CollectedFiles.h"
#include "browser/export/ImageExportDialog.h"
#include "browser/list/DataSelector.h"
#include "browser/list/PicList.h"
#include "browser/reports/Reports.h"
#include "browser/tools/MoveToDatabaseForm.h"
#include "data/container/CurrentPatient.h"
#include "database/records/StudyStates.h"
#include "database/store/FindStatement.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/Viewer.h"
#include "viewer/studies/UnsavedImages.h"

#include <QInputDialog>
#include <QMenu>

namespace {

using namespace std::chrono_literals;

// Each new start of the timer begins the wait again. With focus changes at 0, 100 and 250 ms,
// SelectionRests runs once, at 450 ms, and not for the rows passed on the way.
constexpr auto kRest = 200ms;

std::vector<ImagedPatient> PatientsOf(const std::vector<TStudyRows::Choice>& rows)
{
    std::vector<ImagedPatient> patients;
    for (const TStudyRows::Choice& choice : rows) {
        const TImageKeys keys = TStudyRows::KeysOf(choice);
        ImagedPatient patient{{.id = keys.GetPatientID(), .name = keys.GetPatientName()}, {}};
        // Goes from the chosen row up through its parents. A later find replaces an earlier one,
        // so the date of the topmost row that has one is kept; without any, the birth date stays
        // empty.
        for (const TQuerySet* row = choice.row; row; row = row->parent)
            if (const TQueryItem* birthDate = FindItem(row->items, tag::PatientBirthDate))
                patient.birthDate = birthDate->value;
        JoinPatient(patients, patient);
    }
    return patients;
}

}

// Each inner list becomes a section of the context menu, in this order. A new command needs just
// an entry here with a method that takes no arguments; ShowMenu does the rest.
const std::vector<std::vector<TListCommands::Entry>>& TListCommands::Groups()
{
    using enum Needs;
    static const std::vector<std::vector<Entry>> groups = {
        {{text::AllStudiesOfPatient, "view-list-details", Patient, &TListCommands::ShowStudiesOfPatient},
            {text::NewPatient, "list-add-user", Nothing, &TListCommands::NewPatient}},
        {{text::EditPatient, "user-properties", Patient, &TListCommands::EditPatient},
            {text::EditStudy, "document-edit", Study, &TListCommands::EditStudy},
            {text::NewStudy, "document-new", Patient, &TListCommands::AddStudy}},
        {{text::Delete, "edit-delete", Rows, &TListCommands::Delete},
            {text::ReportFromTemplate, "x-office-document", Study, &TListCommands::NewReport},
            {text::MergeStudies, "document-swap", WholeStudy, &TListCommands::MoveStudy}},
        {{text::CopyToDatabase, "edit-copy", Rows, &TListCommands::CopyToDatabase},
            {text::ExportSelected, "document-export", Rows, &TListCommands::Export}},
    };
    return groups;
}

TListCommands::TListCommands(TDataSelector& list, TPicList& strip, IViewerWindow& window)
    : QObject(&list)
    , m_list(list)
    , m_strip(strip)
    , m_window(window)
{
    m_rest.setSingleShot(true);
    m_rest.setInterval(kRest);
    connect(&m_rest, &QTimer::timeout, this, [this] { Guarded([this] { SelectionRests(); }); });
    connect(&list, &TDataSelector::FocusChanged, this, [this] {
        // Has to be set before IsChosen is asked below, since that reads it.
        m_isFollowed = MayEnterPatient();
        // A study that is merely looked at is announced at once, without waiting for the timer; a
        // chosen one is left to SelectionRests.
        if (const TImageKeys keys = GetSelected(); !keys.studyInstanceUID.isEmpty() && !IsChosen(keys))
            SetLookedUp(TDicomIdfrs::CreateForStudy(
                keys.GetPatientID(), keys.GetPatientName(), keys.studyInstanceUID));
        m_rest.start();
    });
    // Covers a row that got the focus while MayEnterPatient still refused: a later click on it
    // makes it followed without any change of focus.
    connect(&list, &TDataSelector::RowClicked, this, [this] {
        if (!MayEnterPatient())
            return;
        m_isFollowed = true; // images of other patients are no longer loaded
        m_rest.start();
    });
    connect(&list.GetRows(), &TStudyRows::Deleted, this, [] { Guarded(LeaveDeletedStudy); });
    list.setContextMenuPolicy(Qt::CustomContextMenu);
    connect(&list, &QWidget::customContextMenuRequested, this,
        [this](const QPoint& position) { Guarded([&] { ShowMenu(m_list.mapToGlobal(position)); }); });
}

// Empty keys unless exactly one row is selected. With two rows, Has therefore denies Patient,
// Study and WholeStudy, and only Rows and Nothing still hold.
TImageKeys TListCommands::GetSelected() const
{
    const auto rows = m_list.GetSelected();
    return rows.size() == 1 ? TStudyRows::KeysOf(rows.front()) : TImageKeys();
}

bool TListCommands::Has(Needs needs) const
{
    const TImageKeys keys = GetSelected();
    switch (needs) {
    case Needs::Nothing:
        return true;
    case Needs::Rows:
        return !m_list.GetSelected().empty();
    case Needs::Patient:
        return keys.patient.has_value();
    case Needs::Study:
        return !keys.studyInstanceUID.isEmpty();
    // Rows of a series or an image carry the UID of their study too, so they satisfy Study; here
    // they are ruled out by their own UIDs.
    case Needs::WholeStudy:
        return !keys.studyInstanceUID.isEmpty() && keys.seriesInstanceUID.isEmpty()
            && keys.sopInstanceUID.isEmpty();
    }
    return false;
}

// Another workstation may have corrected or deleted what the list still shows.
int TListCommands::CheckSelected()
{
    try {
        // The study comes first because its lookup also yields the state that ShowMenu ticks.
        // Without a study there is no state, and -1 is returned.
        if (Has(Needs::Study))
            return FindStudy(GetSelected()).status;
        if (Has(Needs::Patient))
            FindPatient(GetSelected());
        return -1;
    } catch (const EAbort&) {
        // EAbort from a lookup is taken as a record that is gone. The signal goes out before the
        // exception, so that the list can be refreshed although the command ends here.
        Q_EMIT Changed();
        throw Exception(Text(text::ChangedMeanwhile));
    }
}

void TListCommands::ShowMenu(const QPoint& position)
{
    // Comes before the menu is created: if the check throws, no menu opens for rows that are out
    // of date.
    const int current = CheckSelected();
    // popup returns at once, so the menu has to outlive this method; it deletes itself when it
    // closes.
    auto* menu = new QMenu(&m_list);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    if (Has(Needs::Rows)) {
        for (const StudyState& state : StudyStates()) {
            QAction* action = menu->addAction(Text(state.name), this,
                [this, number = state.number] { Guarded([&] { SetState(number); }); });
            action->setCheckable(true);
            action->setChecked(state.number == current);
        }
    }
    for (const std::vector<Entry>& group : Groups()) {
        menu->addSeparator();
        for (const Entry& entry : group) {
            QAction* action = menu->addAction(QIcon::fromTheme(QLatin1String(entry.icon)),
                Text(entry.caption), this, [this, run = entry.run] { Guarded([&] { (this->*run)(); }); });
            // NewPatient needs no selection, so Has would always allow it; it has to ask
            // MayEnterPatient as well.
            action->setEnabled(
                Has(entry.needs) && (entry.run != &TListCommands::NewPatient || MayEnterPatient()));
        }
    }
    menu->popup(position);
}

void TListCommands::SetState(int state)
{
    m_list.SetStudyState(state, [state](const TImageKeys& keys) {
        try {
            return GetDataBase()->UpdateStudyState(keys, state, false);
        } catch (const Exception& error) {
            LogWarning(QStringLiteral("UpdateStudyState"), error.Message());
            return -1; // the other selected studies still get the state
        }
    });
}

void TListCommands::ShowStudiesOfPatient()
{
    const TImageKeys keys = GetSelected();
    const QString id = keys.GetPatientID();
    // An ID is enough to search by. Without one the patient is read from the database first,
    // because the search then needs the full name and the date of birth.
    if (!id.isEmpty())
        Q_EMIT PatientWanted({}, {}, id);
    else
        WantPatientWithoutID(FindPatient(keys));
}

// Only name and date of birth tell a patient without an ID from others who have none.
void TListCommands::WantPatientWithoutID(const TDBPatient& patient)
{
    const PersonNameParts name = PersonNameParts::Of(patient.patientName);
    Q_EMIT PatientWanted(name.family, name.given, kWithoutValue, patient.birthDate);
}

void TListCommands::NewPatient()
{
    const auto entered = EnterPatient(m_window, m_list.window());
    if (!entered)
        return;
    m_list.AddPatientStudy(entered->patient, entered->study);
    m_list.window()->close(); // the viewer shows for whom new images will be
}

void TListCommands::AddStudy()
{
    if (!EnterStudy(GetSelected(), m_window, m_list.window()))
        return;
    Q_EMIT Changed();
    m_list.window()->close();
}

void TListCommands::EditPatient()
{
    // The leading colons reach the free function; without them the name would mean this method.
    const std::optional<TDBPatient> patient = ::EditPatient(GetSelected(), m_window, m_list.window());
    if (!patient)
        return;
    // Told before the signal, so that the list already knows the corrected identity when directly
    // connected receivers react.
    m_list.FollowCorrection(patient->GetIdentity());
    const PersonNameParts name = PersonNameParts::Of(patient->patientName);
    Q_EMIT PatientCorrected(name.family, name.given, patient->patientID);
}

void TListCommands::EditStudy()
{
    if (::EditStudy(GetSelected(), m_window, m_list.window()))
        Q_EMIT Changed();
}

void TListCommands::MoveStudy()
{
    const TImageKeys keys = GetSelected();
    TStudyMergeForm form(FindStudy(keys), FindPatient(keys), m_window, m_list.window());
    if (form.exec() != QDialog::Accepted)
        return;
    const TDBPatient& target = form.GetTarget();
    m_list.FollowCorrection(target.GetIdentity());
    // A target with an ID is searched by family name and ID, one without by its full name and date
    // of birth.
    if (target.patientID.isEmpty())
        WantPatientWithoutID(target);
    else
        Q_EMIT PatientWanted(PersonNameParts::Of(target.patientName).family, {}, target.patientID);
}

void TListCommands::Delete()
{
    m_list.DeleteSelected();
}

void TListCommands::CopyToDatabase()
{
    if (WaitForImport(m_list.window())) // images that are still being imported would be missing
        TMoveToDatabaseForm::Execute(m_list.GetSelectedKeys(), m_list.window());
}

void TListCommands::Export()
{
    if (!WaitForImport(m_list.window()))
        return;
    // An empty callback means that the user declined, and then nothing is retrieved.
    if (const TImageCallback collect = CollectForExport(m_list.GetSelected()))
        m_list.MoveSelected(MoveTarget::Callback, collect);
}

void TListCommands::ExportSeries()
{
    if (!WaitForImport(m_list.window()))
        return;
    if (const TImageCallback collect = CollectForExport(m_strip.GetSelected()))
        m_strip.MoveSelectedSeries(MoveTarget::Callback, collect);
}

// Null when the user doesn't want to collect them.
TImageCallback TListCommands::CollectForExport(const std::vector<TStudyRows::Choice>& rows)
{
    TImageExportDialog* const dialog = ShowImageExport(m_window.GetWidget(), PatientsOf(rows));
    if (!dialog)
        return {};
    TCollectedFiles& files = dialog->GetFiles();
    // The same dialog may serve several exports. Without the unique connection each export would
    // add another, and RetrieveEnded would run several times for one retrieval. Qt can only tell
    // duplicates for member functions, so a lambda wouldn't do here.
    connect(
        &m_list, &TDataSelector::MoveEnded, &files, &TCollectedFiles::RetrieveEnded, Qt::UniqueConnection);
    return files.GetCollector();
}

void TListCommands::NewReport()
{
    WriteReport(GetSelected());
}

void TListCommands::EditSeriesComment()
{
    // A comment belongs to a single series, so with none or several selected nothing happens.
    const auto series = m_strip.GetSelected();
    if (series.size() != 1)
        return;
    const TImageKeys keys = TStudyRows::KeysOf(series.front());
    const QString before = GetDataBase()->GetSeriesComment(keys);
    bool isAccepted = false;
    const QString comment = QInputDialog::getMultiLineText(
        m_list.window(), Text(text::SeriesComment), Text(text::SeriesComment), before, &isAccepted);
    // Unchanged text isn't written back. An accepted empty text is written like any other and so
    // replaces the former comment.
    if (isAccepted && comment != before)
        GetDataBase()->SetSeriesComment(keys, comment);
}

// The first image of each selected series that has one.
QStringList TListCommands::FindSeriesFiles() const
{
    QStringList files;
    // Series without a file are left out, so the result may be shorter than the selection, or
    // empty; callers have to check for that.
    for (const TStudyRows::Choice& series : m_strip.GetSelected())
        if (QString file; GetDataBase()->GetFirstSeriesFile(TStudyRows::KeysOf(series), file))
            files << file;
    return files;
}

void TListCommands::StartPlanning()
{
    const QStringList files = FindSeriesFiles();
    if (files.isEmpty())
        throw Exception(Text(text::ImageFileMissing));
    // Planning gets a single file, the last one found: if A, B and C are selected and B has no
    // file, it is that of C. The renderer and the external program get the whole list.
    StartProgram(MakePlanningCall(
                     ViewerInternalConfig().OrthoExe, ViewerInternalConfig().OrthoCommandline, files.last()),
        Text(text::ExternalProgramMissing));
}

void TListCommands::StartRenderer()
{
    if (const QStringList files = FindSeriesFiles(); !files.isEmpty())
        StartProgram(MakeRendererCall(FindVolumeRenderer(), files, m_window.GetWidget()->winId()),
            Text(text::ExternalProgramMissing));
}

void TListCommands::StartExternalProgram()
{
    if (const QStringList files = FindSeriesFiles(); !files.isEmpty())
        StartProgram(MakeExternalCall(ViewerInternalConfig().ExternalExePath, files),
            Text(text::ExternalProgramMissing));
}

// Whether the user has chosen the study for new images: he has picked it himself, and no images of others are
// loaded.
bool TListCommands::IsChosen(const TImageKeys& keys) const
{
    // While images are open and MayEnterPatient refuses, a study can still be chosen if the open
    // images are its own. All three parts are needed: followed, picked, and no conflict with what
    // is loaded.
    return m_isFollowed && m_list.IsPicked() && (MayEnterPatient() || HasOpenImages(keys));
}

void TListCommands::SelectionRests()
{
    const TImageKeys keys = GetSelected();
    if (!keys.studyInstanceUID.isEmpty()) {
        // Leaves the whole method, so the selection file isn't written either for a study that
        // isn't followed. One that is followed but not chosen doesn't become current, yet still
        // goes to the file.
        if (!m_isFollowed)
            return;
        if (IsChosen(keys))
            ShowAsCurrent(keys);
    }
    // Also reached without a study, for a patient row or when none or several rows are selected;
    // in the last two cases the keys are empty.
    if (GUIConfig().TeskIntegration)
        WriteSelectionFile(keys);
}
