/*
 * Turns the files of a request into images in a window, in the database, or both. Execute finds
 * and confirms the patient in the main thread and queues a Run; in the worker thread Work takes it
 * through Convert and Store and hands the files to the data loader. The Run gathers files and
 * failures on the way, and a file keeps two names, since conversion and storing change where it
 * lies but not what the user calls it. Run::End answers the caller, at once when nothing is to be
 * opened, else when loading has ended.
 */
#include "import/FileImport.h"

#include "data/codecs/TiffReader.h"
#include "data/container/LoadActions.h"
#include "data/container/OpenFiles.h"
#include "data/container/PatientTree.h"
#include "data/container/StudyLoader.h"
#include "data/items/UnsavedScans.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/Corrections.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/gui/Progress.h"
#include "frame/services/ServiceAccessors.h"
#include "import/DicomConversion.h"
#include "import/ImportTexts.h"
#include "interfaces/DataBase.h"
#include "interfaces/ViewItem.h"
#include "viewer/protocols/LayoutManager.h"

#include <QFile>
#include <QFileInfo>

namespace {

struct Target
{
    TDBPatient patient{};
    TDBStudy study{};
};

// The active view counts only if it belongs to this window; otherwise the first series area that
// has a view decides.
std::shared_ptr<IDataItem> FindShownItem(const IViewerWindow& window, ISeriesGrid& grid)
{
    const auto active = GetGUIManager()->GetActive();
    if (const auto view = active->view.lock(); view && active->window == &window)
        return view->GetDataItem();
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (const auto views = grid.GetSeriesArea(i)->GetViews(); !views.empty())
            return views.front()->GetDataItem();
    return nullptr;
}

TImageKeys StudyOf(const TDicomIdfrs& identifiers)
{
    return {.patient = identifiers.GetPatient(), .studyInstanceUID = identifiers.GetStudyInstanceUID()};
}

// The study that the window shows, else that of the only patient who is loaded: reports and documents are on
// no screen.
TImageKeys FindShownStudy(int windowTag)
{
    const auto windows = GetViewerWindows();
    for (int i = 0; i < windows->GetCount(); ++i) {
        IViewerWindow& window = *windows->GetWindow(i);
        // A negative tag accepts the first window. The break below ends the search after one
        // accepted window, even if that shows nothing.
        if (windowTag >= 0 && window.GetWindowTag() != windowTag)
            continue;
        if (const auto item = FindShownItem(window, window.GetSeriesGrid()))
            return StudyOf(TDicomIdfrs::CreateForItem(*item));
        break;
    }
    const auto patients =
        RequireService<IDataContainer2>("IDataContainer2")->GetPatientsList().GetReadAccess();
    // With two patients loaded and none on display the choice would be a guess, so there is none.
    if (patients.Count() != 1)
        return {};
    const auto studies = patients[0]->GetReadAccess();
    return studies.IsEmpty() ? TImageKeys() : StudyOf(studies[0]->GetIdentifiers());
}

// The patient and study on display, as the database knows them; nothing when they aren't stored.
std::optional<Target> FindTarget(int windowTag)
{
    const TImageKeys shown = FindShownStudy(windowTag);
    if (shown.studyInstanceUID.isEmpty())
        return {};
    // A database error counts like a study that isn't stored: Convert later refuses the files that
    // need a patient.
    try {
        const IConnection connection = GetConnection();
        const auto study = FindOpenedStudy(shown, connection);
        if (!study)
            return {};
        Target target{.study = *study};
        target.patient.LoadByID(study->patientDBID, connection);
        return target;
    } catch (const std::exception& error) {
        LogWarning(QStringLiteral("Fileimport"), QString::fromUtf8(error.what()));
        return {};
    }
}

bool ConfirmTarget(const Target& target, int count)
{
    const auto& [patient, study] = target;
    // An empty string equals a null one in Qt, so missing parts drop out with their commas: a
    // name, no birth date and the ID 17 become "name, 17".
    const auto list = [](QStringList parts) {
        parts.removeAll(QString());
        return parts.join(QStringLiteral(", "));
    };
    const QString born = DateToDisplayText(patient.birthDate);
    const QStringList lines{Text(text::AddToPatientOnDisplay), {},
        Text(text::PatientLine)
            .arg(list({PersonNameToDisplayText(patient.patientName),
                born.isEmpty() ? born : QStringLiteral("* ") + born, patient.patientID})),
        Text(text::StudyLine).arg(list({study.studyDescription, DateToDisplayText(study.studyDate)})),
        Text(text::FilesLine).arg(count)};
    return AskYesNo(lines.join(u'\n'));
}

}

struct TFileImport::Run
{
    struct File
    {
        QString name;  // of the converted or stored file, if there is one
        QString given; // as the user knows it
        DataItemOptions options = DataItemOption::OpenedFile;
        bool isStored = false;
    };

    void AddFailure(const QString& file, const QString& reason);
    void Convert(const std::stop_token& stop);
    void Store(const std::stop_token& stop);
    void End() const;

    FileImportRequest request;
    const QString database = GetApplication()->GetDatabaseFile(); // the user may turn to another one
    std::optional<Target> target;                                 // to which pictures and documents come
    std::vector<File> files;
    std::vector<FileImportFailure> failures;
    QStringList firstPages; // files of which only the first page is shown
    std::optional<TProgress> progress;
};

void TFileImport::Run::AddFailure(const QString& file, const QString& reason)
{
    LogError(QStringLiteral("Fileimport"), QStringLiteral("%1: %2").arg(file, reason));
    failures.push_back({file, reason});
}

// Sorts the sources into files, ready to be stored or opened, and failures. After a stop the
// remaining ones are in neither. Work must have created the progress before.
void TFileImport::Run::Convert(const std::stop_token& stop)
{
    for (const QString& source : request.files) {
        if (stop.stop_requested())
            return;
        // Counts the files that are ready, not those that failed: with 1 of 4 ready it is 25.
        // Execute turns away empty requests, so the divisor isn't zero.
        progress->SetPercent(static_cast<int>(100 * files.size() / request.files.size()));
        if (const QString advice = HowToOpen(source); !advice.isEmpty()) {
            AddFailure(source, advice);
        } else if (!CanBeConverted(source)) {
            // Equal names mark the user's own file, which Store must not delete.
            files.push_back({.name = source, .given = source});
        } else if (!target) {
            AddFailure(source, QStringLiteral("No patient assigned. ") + Text(text::OpenPatientFirst));
        } else {
            // Declared outside the try block so that the handler can delete a half-written object.
            // If NewUnsavedScan itself throws, the name is still empty and nothing is deleted.
            QString object;
            try {
                // The user's own file may be deleted as soon as its copy is open.
                object = NewUnsavedScan(database, DataItemOption::TemporaryCopy);
                ConvertToDicom(source, target->patient, object, target->study);
                files.push_back({.name = object, .given = source, .options = DataItemOption::TemporaryCopy});
                if (CountTiffPages(source) > 1)
                    firstPages << source;
            } catch (const std::exception& error) {
                QFile::remove(object);
                AddFailure(source, QString::fromUtf8(error.what()));
            }
        }
    }
}

// A failure doesn't end the loop. The file then keeps its name, so that OpenAndStore can still
// open it from where it lies.
void TFileImport::Run::Store(const std::stop_token& stop)
{
    const auto store = GetDataBase()->OpenStore(database);
    for (File& file : files) {
        if (stop.stop_requested())
            return;
        try {
            store->Store(file.name);
            if (file.name != file.given)
                QFile::remove(file.name);
            // From here on the stored file is the one to load, and loading reports failures under
            // this path.
            file.name = store->GetResult().storagePath;
            file.isStored = true;
        } catch (const std::exception& error) {
            AddFailure(file.given, QString::fromUtf8(error.what()));
        }
    }
}

void TFileImport::Run::End() const
{
    QStringList imported;
    // A file that opens but couldn't be stored is in both files and failures, and counts as
    // failed. Since names are compared, a path that was given twice and failed once is left out
    // twice.
    for (const File& file : files)
        if (std::ranges::find(failures, file.given, &FileImportFailure::fileName) == failures.end())
            imported << file.given;
    if (request.onEnd)
        RunInMainThread([onEnd = request.onEnd, imported, failed = failures] { onEnd(imported, failed); });
    if (!firstPages.isEmpty())
        RunInMainThread([names = firstPages] {
            ShowMessage(Text(text::OnlyFirstPages) + u'\n' + JoinFirst(names), MessageKind::Warning);
        });
}

void TFileImport::Execute(const FileImportRequest& request)
{
    // An empty request ends here, without a call of onEnd.
    if (request.files.isEmpty())
        return;
    const auto run = std::make_shared<Run>();
    run->request = request;
    // Only files that must be converted need a patient, so a request without them neither searches
    // nor asks.
    const auto count = std::ranges::count_if(request.files, CanBeConverted);
    if (count > 0)
        run->target = FindTarget(request.windowTag);
    // A refusal doesn't end the request: the files to convert fail in Convert for want of a
    // patient, while the others go on.
    if (run->target && !ConfirmTarget(*run->target, static_cast<int>(count)))
        run->target.reset();
    if (request.mode != FileImportMode::Store)
        LeaveFormerRequests(request.windowTag);
    m_worker.Enqueue(run);
}

bool TFileImport::IsIdle() const
{
    // The worker is asked first. Work enters its load action in m_pictures before it returns, so a
    // picture passes from one check to the other without a gap in which this would say idle.
    if (!m_worker.IsIdle())
        return false;
    const std::lock_guard lock(m_mutex);
    return std::ranges::none_of(m_pictures, [](const auto& pictures) {
        const auto load = pictures.lock();
        return load && load->IsPending() && !load->GetStopped();
    });
}

void TFileImport::Work(const std::shared_ptr<Run>& run, const std::stop_token& stop)
{
    run->progress.emplace();
    run->Convert(stop);
    if (run->request.mode != FileImportMode::Open)
        run->Store(stop);
    run->progress.reset();
    if (run->files.empty() || run->request.mode == FileImportMode::Store)
        return run->End();

    QStringList names;
    for (const Run::File& file : run->files)
        names << file.name;
    const auto action = TLoadAction::CreateForFiles(names);
    action->SetShowWhenLoaded(true);
    action->SetWindowTag(run->request.windowTag);
    action->SetOnFirstImage(HangFirst);
    // Capturing run keeps it alive until loading ends. Failures arrive under the name that was
    // loaded, such as the storage path, and are turned back into the name the user knows, because
    // End compares by that; an unknown name is passed on as it is.
    action->SetOnEnd([run](const std::vector<TLoadAction::Failure>& failures) {
        for (const auto& [name, reason] : failures) {
            const auto file = std::ranges::find(run->files, name, &Run::File::name);
            run->failures.push_back({file == run->files.end() ? name : file->given, reason});
        }
        run->End();
    });
    GetLoadActions().Add(action);
    // Only requests with a patient matter to IsIdle. Weak pointers don't prolong the lives of the
    // actions, and dropping expired ones keeps the list from growing.
    if (run->target) {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_pictures, [](const auto& load) { return load.expired(); });
        m_pictures.push_back(action);
    }
    std::vector<LoadItem> items;
    for (const Run::File& file : run->files)
        items.push_back(
            {.fileName = file.name, .action = action, .options = file.options, .loaded = file.isStored});
    RequireService<IDataContainer2>("IDataContainer2")->GetDataLoader().LoadFirst(items);
}

void TellFailures(const std::vector<FileImportFailure>& failures)
{
    if (const QString report = ReportFailures(failures); !report.isEmpty())
        RunInMainThread([report] { ShowMessage(report, MessageKind::Error); });
}

// Takes a copy because it filters and sorts. Twelve failures give "(12)", ten names and dots, and
// point to the log; a single one gives its name and, if there is one, its own reason.
QString ReportFailures(std::vector<FileImportFailure> failures)
{
    constexpr std::size_t kMostNames = 10;
    // Comes before the counting: one error beside two cancellations is reported as a single
    // failure, with its reason.
    std::erase_if(failures, &FileImportFailure::isCancelled);
    if (failures.empty())
        return {};
    std::ranges::sort(failures, {}, &FileImportFailure::fileName);
    QString report = Text(text::ImportIncomplete);
    if (failures.size() > 1)
        report += QStringLiteral(" (%1)").arg(failures.size());
    report += u':';
    for (std::size_t i = 0; i < std::min(failures.size(), kMostNames); ++i)
        report += QStringLiteral("\n- ") + failures[i].fileName;
    if (failures.size() > kMostNames)
        report += QStringLiteral("\n...");
    const QString reason = failures.size() == 1 ? failures.front().reason : QString();
    return report + QStringLiteral("\n\n") + (reason.isEmpty() ? Text(text::TheLogTellsMore) : reason);
}
