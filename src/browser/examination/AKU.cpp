/*
 * Has an image examined in an external program, stores the findings with the image in the
 * database, and makes a report of the examined images. ExportToAku writes a picture and starts the
 * program; TExamination waits for its end and stores the result. The result, the note that names
 * its image and the lock are files in the data folder: whoever touches the first two must hold the
 * lock. After a crash, ResumeExamination or the next ExportToAku stores what was left.
 * CreateAkuWordReport later reads the stored findings, fills a template with pictures, grades and
 * patient data, and stores the document in the study.
 */
#include "browser/examination/AKU.h"

#include "browser/BrowserTexts.h"
#include "browser/examination/ReportTemplate.h"
#include "browser/examination/WordProcessor.h"
#include "browser/reports/ReportTarget.h"
#include "data/container/MeantImages.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "export/ExportProgress.h"
#include "export/ExportRun.h"
#include "export/pictures/SavePicture.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/files/SaveFile.h"
#include "foundation/files/TextFile.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/ExportProfiles.h"
#include "frame/gui/OpenViews.h"
#include "frame/gui/PatientViews.h"
#include "frame/services/ServiceAccessors.h"
#include "import/DicomConversion.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "platform/DataFolder.h"
#include "platform/ProgramLock.h"
#include "platform/TempFile.h"
#include "viewer/exchange/MakePicture.h"
#include "viewer/studies/OpenReports.h"
#include "viewer/views/ViewItemCloner.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QProcess>
#include <QRandomGenerator>
#include <QTemporaryDir>
#include <QTimer>

namespace {

constexpr int kPictureSize = 512;
constexpr int kQuality = 95;
// Images with findings are looked at beyond this number, but for the overall grade only.
constexpr int kMostPictures = 20; // of a report

const QString kResultFile = QStringLiteral("AKU/AkuResult.ini"); // shared with the other workstations
const QString kLockFile = QStringLiteral("AKU/AkuResult.lock");
const QString kNoteFile = QStringLiteral("AKU/AkuResult.image"); // names the image of the awaited result
const QString kTemplateFile = QStringLiteral("AKU/AkuTemplate.doc");

void ExportJpeg(const std::shared_ptr<IViewItem>& view, const QString& fileName)
{
    // What is set for images sent by e-mail applies here too, except for the size.
    BitmapExportOptions options = ExportProfiles().EMailImageExport.options;
    options.width = options.height = kPictureSize;
    try {
        SaveJpeg(MakePicture(view, options), fileName, kQuality);
    } catch (const Exception& error) {
        throw Exception(Text(text::FileNotWritten).arg(error.Message()));
    }
}

// Empty when the installation has none.
QString FindProgram()
{
    for (const char* name : {"AKU/Aku.exe", "AKU/Aku"})
        if (const QString path = DataPath(QLatin1String(name)); QFileInfo(path).isFile())
            return path;
    return {};
}

// Random digits and the day of the month: the program takes a code only on its day.
QString MakeStartCode()
{
    const QLatin1Char zero('0');
    // The random part is below 100,000,000 and so fits its 8 places; zeros fill up both parts.
    // 4711 on the 5th gives 0000471105, always 10 digits.
    return QStringLiteral("%1%2")
        .arg(QRandomGenerator::global()->bounded(100'000'000), 8, 10, zero)
        .arg(QDate::currentDate().day(), 2, 10, zero);
}

// Row and UID belong together: the row alone may hold another image after a restore, and the UID
// alone may be found in several rows.
struct ExaminedImage
{
    QString databaseFile;
    int id = -1; // of the image's row in the database
    QString sopInstanceUID;
};

// Without the note, findings are lost when the workstation is killed before they are stored.
void WriteNote(const ExaminedImage& image)
{
    const QStringList lines{image.databaseFile, QString::number(image.id), image.sopInstanceUID};
    try {
        SaveFile(DataPath(kNoteFile), lines.join(u'\n').toUtf8());
    } catch (const EInOutError& error) {
        // A failure doesn't stop the examination, as TExamination has the image in memory. Only
        // the recovery after a crash would be lost.
        LogWarning(QStringLiteral("AKU"), error.Message());
    }
}

// Expects the three lines of WriteNote in their order. A missing file gives no lines and an empty
// one gives a single line, so both answer that there is no note.
std::optional<ExaminedImage> ReadNote()
{
    QFile file(DataPath(kNoteFile));
    const QStringList lines =
        file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()).split(u'\n') : QStringList();
    return lines.size() == 3 ? std::optional(ExaminedImage{lines[0], lines[1].toInt(), lines[2]})
                             : std::nullopt;
}

// Raises when the image has gone, or a restored database has another one in its row.
ShownImage FindRow(const ExaminedImage& examined)
{
    const TSqlFilter sameUid = SelectByKeys({.sopInstanceUID = examined.sopInstanceUID}, ImageLevel::Image);
    for (const FoundImage& image : FindImages(sameUid, FindDatabase(examined.databaseFile)))
        if (image.record.instanceDBID == examined.id)
            return {examined.databaseFile, examined.id, image.record.studyDBID};
    throw Exception(Text(text::ExaminedImageGone));
}

// What the examination program has left. Without a result the user has found nothing to say. The caller holds
// the lock.
void StoreResult(const ExaminedImage& image)
{
    // Each round reads the file and looks up the row anew, so that the user can remove the cause
    // and press OK to try again. Cancel gives up. Text that is no diagnosis brings a warning and
    // counts as done.
    bool isDone = !QFileInfo::exists(DataPath(kResultFile));
    while (!isDone)
        try {
            const QString findings = ReadTextFile(DataPath(kResultFile));
            if (IsDiagnosis(findings))
                StoreDiagnosis(FindRow(image), findings);
            else
                ShowMessage(Text(text::NoFindingsLeft), MessageKind::Warning);
            isDone = true;
        } catch (const Exception& error) {
            isDone = !AskOkCancel(Text(text::FindingsNotStored).arg(error.Message()), Answer::Ok);
        }
    // Comes last: if the workstation is killed before this, note and result are both still there
    // for StoreLeftResult. After Cancel the note goes as well, so the findings aren't offered
    // again.
    QFile::remove(DataPath(kNoteFile));
}

// That of a workstation which was killed during the examination.
void StoreLeftResult()
{
    // Without a note nobody knows which image a result belongs to, so it is left alone. The caller
    // holds the lock, as for StoreResult.
    if (const auto image = ReadNote())
        StoreResult(*image);
}

// One image in the examination program.
class TExamination : public QObject
{
public:
    TExamination(const ExaminedImage& image, const QString& picture, std::unique_ptr<TLentLock> lock)
        : m_image(image)
        , m_picture(picture)
        , m_lock(std::move(lock))
    {
        m_lock->LendTo(m_program);
        // Also emitted when the program crashes, but not when it couldn't be started; then the
        // owner of this object has to delete it.
        connect(&m_program, &QProcess::finished, this, [this] {
            Guarded([this] { StoreResult(m_image); });
            QFile::remove(m_picture);
            m_counted.reset();
            // Not deleted at once, because m_program is a member and is just emitting this signal.
            // The lock is released with the object, thus after the findings are stored.
            deleteLater();
        });
    }
    // Needed when a step before the end of Start raises, since the finished signal doesn't come
    // then.
    ~TExamination() override { QFile::remove(m_picture); }

    // Raises when it can't be started.
    void Start(const QString& program)
    {
        m_program.setWorkingDirectory(QFileInfo(program).path());
        // Output goes to that of the workstation. Otherwise QProcess would gather it in memory,
        // where nobody reads it.
        m_program.setProcessChannelMode(QProcess::ForwardedChannels);
        m_program.start(program, {MakeStartCode()});
        // Waits here so that a failure is raised while ExportToAku still owns this object.
        if (!m_program.waitForStarted())
            throw Exception(QStringLiteral("%1: %2").arg(program, m_program.errorString()));
    }

private:
    const ExaminedImage m_image;
    const QString m_picture;
    const std::unique_ptr<TLentLock> m_lock; // held until the findings are stored
    // The workstation stays until the findings are stored.
    std::unique_ptr<TOpenReport> m_counted = std::make_unique<TOpenReport>();
    // Declared last and so destroyed first: the lock outlives the process object.
    QProcess m_program;
};

// How the user knows an image among others.
QString DescribeImage(IImageItem& image)
{
    // Without a data set, or with a description of blanks only, the modality stands in: "CR 3" for
    // the third image of such a series.
    const TDataset* data = DatasetOf(&image);
    const QString series = data ? data->GetString(tag::SeriesDescription).trimmed() : QString();
    return QStringLiteral("%1 %2")
        .arg(series.isEmpty() ? image.GetModality() : series)
        .arg(image.GetInstanceNumber());
}

// The report is made from a clone, not from the view on the screen. The diagnosis is parsed from
// an empty text when the image has none.
struct ReportedView
{
    std::shared_ptr<IViewItem> copy;
    AkuDiagnosis diagnosis;
};

// X-rays are a series each: not all that were examined in the study need have a place on the screen. Answers
// how many aren't even open.
int AddOtherExamined(PatientViews& shown, const ShownImage& target, IDataItem& active)
{
    // Starts with the UIDs of all images of the study that have findings and takes away those with
    // a view. With 5 examined, 2 shown and 2 more open elsewhere, these 2 are added to the views
    // and the answer is 1.
    QSet<QString> examined;
    TSqlQuery query(GetConnection(target.databaseFile),
        QStringLiteral(
            "SELECT tag00080018 FROM dicinstance WHERE dicstudid = :study AND CHAR_LENGTH(diagnosis) > 0"));
    for (query.Bind("study", target.studyID).Exec(); query.Next();)
        examined << query.GetText(0);
    for (const auto& view : shown.views)
        examined.remove(view->GetDataItem()->GetSOPInstanceUID());
    std::vector<MeantImage> others = FindMeantImages(ImageScope::Open);
    std::erase_if(
        others, [&](const MeantImage& image) { return !examined.contains(image.item->GetSOPInstanceUID()); });
    const PatientViews opened = KeepViewsOfPatient(GetViewsOf(others), active);
    for (const auto& view : opened.views) {
        examined.remove(view->GetDataItem()->GetSOPInstanceUID());
        shown.views.push_back(view);
    }
    return int(examined.size());
}

// An overall grade only when each image has one that is known: a missing one may be the worst. False when the
// user would rather grade them first.
bool FindOverallGrade(const std::vector<ReportedView>& views, QString& grade)
{
    const auto rank = [](const ReportedView& view) { return ClassRank(view.diagnosis.grade); };
    // Needs at least one view; the caller has returned before if there is none. The highest rank
    // is the worst grade, and rank 0 means that no known grade was given.
    grade = std::ranges::max_element(views, {}, rank)->diagnosis.grade;
    QStringList ungraded;
    for (const ReportedView& view : views)
        if (rank(view) == 0)
            ungraded << DescribeImage(*view.copy->GetImageItem());
    if (ungraded.isEmpty())
        return true;
    // Cleared before the question, so a user who goes on gets a report without an overall grade.
    grade.clear();
    return AskOkCancel(Text(text::ImagesWithoutGrade) + u'\n' + JoinFirst(ungraded));
}

QString ReadBreed(int patientID, const QString& databaseFile)
{
    TSqlQuery query(
        GetConnection(databaseFile), QStringLiteral("SELECT tag00102292 FROM dicpat WHERE id = :id"));
    return query.Bind("id", patientID).ExecFirst() ? query.GetText(0) : QString();
}

void DescribePatient(ExaminationReport& report, const TDBPatient& patient, const QString& databaseFile)
{
    const TDICOMPersonName name(patient.patientName); // family name of the owner, given name of the horse
    // Empty parts keep their separators: without a given name the title has two slashes in a row.
    report.title =
        QStringList{name.familyName, name.givenName, patient.patientID}.join(QStringLiteral(" / "));
    // The keys are names of bookmarks in the template and must stay the same as there. The overall
    // grade is already in the texts under a key of its own.
    report.texts.insert({{QStringLiteral("AkuDatum"), DateToDisplayText(QDate::currentDate())},
        {QStringLiteral("AkuBesitzer"), name.familyName}, {QStringLiteral("AkuPferd"), name.givenName},
        {QStringLiteral("AkuRasse"), ReadBreed(patient.id, databaseFile)},
        {QStringLiteral("AkuGeschlecht"), QString(patient.sex).trimmed()},
        {QStringLiteral("AkuGeburtsdatum"), DateToDisplayText(patient.birthDate)},
        {QStringLiteral("AkuID"), patient.patientID}});
}

QByteArray ReadFile(const QString& fileName)
{
    QFile file(fileName);
    if (!file.open(QFile::ReadOnly))
        throw Exception(QStringLiteral("%1: %2").arg(fileName, file.errorString()));
    return file.readAll();
}

// Answers the finished document.
QString FillWordReport(const ExaminationReport& report, const QString& folder, TExportRun& run)
{
    // As flat OpenDocument the template is a single XML text, which FillTemplate can work on
    // directly. The filled copy has another name and is turned back into a Word document.
    const QString flat = ConvertDocument(DataPath(kTemplateFile), QStringLiteral("fodt"), folder);
    const QString filled = folder + QStringLiteral("/AKUReport.fodt");
    QStringList missing;
    SaveFile(filled, FillTemplate(ReadFile(flat), report, missing));
    // A bookmark that the template lacks doesn't stop the report; it is only noted in the run.
    for (const QString& bookmark : missing)
        run.AddNote(QStringLiteral("Failed to insert Text at Bookmark \"%1\"").arg(bookmark));
    return ConvertDocument(filled, QStringLiteral("doc"), folder);
}

}

void ExportToAku(const std::shared_ptr<IViewItem>& view)
{
    const QString program = FindProgram();
    if (program.isEmpty())
        return ShowMessage(Text(text::ExaminationFileMissing).arg(DataPath(QStringLiteral("AKU/Aku.exe"))));
    // Findings are stored in the image's row, so an image without one can't be examined.
    const auto image = FindShownImage(*view->GetDataItem());
    if (!image)
        return ShowMessage(Text(text::ImageNotInDatabase));
    // Taken before any of the shared files is touched. Each return or exception below releases it,
    // until TExamination takes it over.
    auto lock = std::make_unique<TLentLock>(DataPath(kLockFile));
    if (!lock->TryLock())
        return ShowMessage(Text(text::ExaminationIsOpen));
    // Must come before the old result is deleted, or the findings of a killed workstation would be
    // lost. As it may ask the user something, the view is checked again afterwards.
    StoreLeftResult();
    RequireOpen(*view);
    // If the program ends without a result, StoreResult would take an old file for the findings of
    // this image. So there is no examination while one can't be removed.
    if (QFile result(DataPath(kResultFile)); result.exists() && !result.remove())
        throw Exception(Text(text::OldResultStays).arg(result.errorString()));

    // The program looks for the picture itself: one that a crash has left may show another horse.
    const QDir folder(GetApplication()->GetTempDir());
    for (const QString& old : folder.entryList({QStringLiteral("AKU_*.jpg")}, QDir::Files))
        QFile::remove(folder.filePath(old));
    const QString picture = folder.filePath(
        QStringLiteral("AKU_%1.jpg").arg(QFileInfo(view->GetDataItem()->GetFileName()).completeBaseName()));
    const ExaminedImage examined{image->databaseFile, image->id, view->GetDataItem()->GetSOPInstanceUID()};
    // Made before the picture is written, so that its destructor removes the picture if one of the
    // next steps raises.
    auto examination = std::make_unique<TExamination>(examined, picture, std::move(lock));
    ExportJpeg(view, picture);
    // Written before the start, so that no result can appear without a note. If the start fails,
    // the note stays behind; the next StoreLeftResult finds no result and just deletes it.
    WriteNote(examined);
    examination->Start(program);
    examination.release(); // deletes itself when the program has ended
}

void ResumeExamination()
{
    constexpr std::chrono::seconds kLookEvery(1);
    // The note may also belong to an examination that is still running at another workstation.
    // Then the lock is taken until that one has stored its findings and removed the note, and
    // nothing is left to do here.
    if (!QFileInfo::exists(DataPath(kNoteFile)))
        return;
    auto* look = new QTimer(qApp);
    QObject::connect(look, &QTimer::timeout, look, [look] {
        TLentLock lock(DataPath(kLockFile));
        if (!lock.TryLock())
            return;
        // Stopped before the result is stored: a message box there runs the event loop, and the
        // timer would fire again during it. The lock is held to the end of this function.
        look->stop();
        look->deleteLater();
        Guarded(StoreLeftResult);
    });
    look->start(kLookEvery);
}

void CreateAkuWordReport(const IViewItem& active, IViewerWindow& window)
{
    if (const QString file = DataPath(kTemplateFile); !IsExistingFile(file))
        return ShowMessage(Text(text::ExaminationFileMissing).arg(file));
    if (!HasWordProcessor())
        return ShowMessage(Text(text::LibreOfficeMissing));
    const auto target = FindShownImage(*active.GetDataItem());
    if (!target)
        return ShowMessage(Text(text::ImageNotInDatabase));

    PatientViews shown = CollectPatientViews(false);
    // What has no image item can't be described or graded; DescribeImage would get a null pointer.
    std::erase_if(shown.views, [](const auto& view) { return !view->GetImageItem(); });
    // Done before the check for an empty list, as examined images that are open but not on the
    // screen are enough for a report.
    const int closed = AddOtherExamined(shown, *target, *active.GetDataItem());
    if (shown.views.empty())
        return ShowMessage(Text(text::ChooseAnImageFirst));
    // The worst grade may be among them.
    if (closed > 0 && !AskOkCancel(Text(text::ExaminedImagesClosed).arg(closed)))
        return;
    if (!ConfirmWithoutOthers(shown))
        return;
    std::vector<ReportedView> views;
    for (const auto& view : shown.views) {
        const auto image = FindShownImage(*view->GetDataItem());
        // An image that isn't in the database has no findings and so counts as one without a
        // grade.
        const QString findings = image ? ReadDiagnosis(*image) : QString();
        // What was examined counts also when it doesn't fit: the worst may be there.
        if (int(views.size()) < kMostPictures || !findings.isEmpty())
            views.push_back({TViewItemCloner::CloneViewItem(view), ParseDiagnosis(findings)});
    }
    ExaminationReport report;
    // The grade is written straight into the texts of the report. It is found before the views are
    // cut down, so that findings beyond the twentieth count.
    if (!FindOverallGrade(views, report.texts[QStringLiteral("AkuGesamtbewertung")])
        || !ConfirmFirst(shown, kMostPictures))
        return;
    // Drops what was there for the grade only. The first 20 entries of both lists match, as those
    // were taken with or without findings. With 25 views, 3 of the last 5 having findings, 23
    // entries become 20. The list of views must not be the longer one here, or entries without a
    // view would be added.
    views.resize(shown.views.size());

    // The folder is deleted with its contents when this function ends, so the work must be over by
    // then.
    const QTemporaryDir folder(GetTempPath() + QStringLiteral("AKU-XXXXXX"));
    const TReportTarget study(target->studyID, target->databaseFile);
    TExportRun run;
    // Called by Store, which passes the patient and the study from the database. The parameter
    // study hides the target of that name.
    const auto write = [&](const TDBPatient& patient, const TDBStudy& study, const QString& object) {
        DescribePatient(report, patient, target->databaseFile);
        const QString document = FillWordReport(report, folder.path(), run);
        // Converting takes a while. This is the last look at Cancel before the document is made
        // into a DICOM object.
        if (run.WasCancelled())
            throw EAbort(QString());
        WordDocumentToDicom(document, patient, object, study);
    };
    const auto work = [&] {
        for (const ReportedView& view : views) {
            const auto make = [&] {
                const QString picture = folder.filePath(QStringLiteral("picture.jpg"));
                ExportJpeg(view.copy, picture);
                // The same file is overwritten for each view, so its bytes are read at once. A
                // picture that fails isn't added, which the count below notices.
                report.pictures.push_back({ReadFile(picture), view.diagnosis});
            };
            if (!run.Do(DescribeImage(*view.copy->GetImageItem()), make))
                return;
        }
        // A report with fewer pictures than views isn't stored at all.
        if (report.pictures.size() < views.size())
            throw Exception(Text(text::ReportLacksPictures));
        try {
            study.Store(write);
        } catch (const EAbort& error) {
            // After Cancel the work ends quietly. An abort for another reason becomes an error
            // that tells the user the report wasn't stored.
            if (!run.WasCancelled())
                throw Exception(Text(text::ExaminationReportNotStored).arg(error.Message()));
        }
    };
    if (RunExport(run, int(views.size()), work, window.GetWidget()))
        window.ShowStatusText(Text(text::ReportIsStored));
}
