#include "browser/reports/Reports.h"

#include "browser/BrowserTexts.h"
#include "browser/reports/ReportTarget.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/correct/Corrections.h"
#include "foundation/files/DefaultProgram.h"
#include "foundation/files/SaveFile.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "import/DicomConversion.h"
#include "platform/MainThread.h"
#include "platform/ProgramLock.h"
#include "viewer/studies/OpenReports.h"

#include <QDateTime>
#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QProcess>
#include <QRegularExpression>
#include <QTimer>

#include <thread>

namespace {

using namespace std::chrono_literals;

constexpr auto kLookEvery = 500ms;
// A word processor that is running already opens the document itself: the program started here ends at once,
// and the document opens a little later.
constexpr int kRestMs = 3000;
// An unchanged document may still be about to open, so it takes longer until it counts as closed.
constexpr int kUnchangedRestMs = 30000;

bool IsOfficeRunning()
{
    for (const QString& process :
        QDir(QStringLiteral("/proc")).entryList({QStringLiteral("[0-9]*")}, QDir::Dirs))
        if (QFile name(QStringLiteral("/proc/%1/comm").arg(process));
            name.open(QFile::ReadOnly) && name.readAll().contains("office"))
            return true;
    return false;
}

// What is known of a document, and stands beside it as long as it isn't stored.
struct ReportNote
{
    QString databaseFile;
    int studyID = -1;
    QString patient; // as the user reads the name
    qint64 begun = 0;
};

QString NoteFile(const QString& document)
{
    return document + QStringLiteral(".study");
}

void WriteNote(const QString& document, const ReportNote& note)
{
    const QStringList lines{
        note.databaseFile, QString::number(note.studyID), note.patient, QString::number(note.begun)};
    SaveFile(NoteFile(document), lines.join(u'\n').toUtf8());
}

std::optional<ReportNote> ReadNote(const QString& document)
{
    QFile file(NoteFile(document));
    if (!file.open(QFile::ReadOnly))
        return {};
    const QStringList lines = QString::fromUtf8(file.readAll()).split(u'\n');
    if (lines.size() != 4)
        return {};
    return ReportNote{lines[0], lines[1].toInt(), lines[2], lines[3].toLongLong()};
}

qint64 LastChange(const QString& document)
{
    return QFileInfo(document).lastModified().toMSecsSinceEpoch();
}

void RemoveDocument(const QString& document)
{
    QFile::remove(NoteFile(document)); // goes first, or the next start would store the report again
    QFile::remove(document);
}

// The workstation that follows a document holds its lock. Others on the same data folder leave the report to
// it. Null when it is taken.
using DocumentLock = std::shared_ptr<QLockFile>;
DocumentLock TryLock(const QString& document)
{
    auto lock = std::make_shared<QLockFile>(document + QStringLiteral(".lock"));
    return TryProgramLock(*lock) ? lock : nullptr;
}

class TReport : public QObject
{
public:
    TReport(const QString& document, const ReportNote& note, DocumentLock lock);
    ~TReport() override;

    void Start(QStringList command);
    // Follows a document whose workstation was killed. It may still be open.
    void Resume();

private:
    bool IsOpen();
    void Look();
    void File();

    const QString m_document;
    const ReportNote m_note;
    const DocumentLock m_lock;
    const std::shared_ptr<const TReportTarget> m_target;
    bool m_isResumed = false;
    std::shared_ptr<TOpenReport> m_counted = std::make_shared<TOpenReport>();
    QProcess* const m_program = new QProcess;
    bool m_wasLocked = false;
    QElapsedTimer m_closed; // runs since the document was last seen open
    QTimer m_look;
};

TReport::TReport(const QString& document, const ReportNote& note, DocumentLock lock)
    : m_document(document)
    , m_note(note)
    , m_lock(std::move(lock))
    , m_target(std::make_shared<TReportTarget>(note.studyID, note.databaseFile))
{
    connect(&m_look, &QTimer::timeout, this, [this] { Guarded([this] { Look(); }); });
}

// The word processor may have other documents open, so it isn't ended with this object.
TReport::~TReport()
{
    if (m_program->state() == QProcess::NotRunning)
        delete m_program;
    else
        connect(m_program, &QProcess::finished, m_program, &QObject::deleteLater);
}

void TReport::Start(QStringList command)
{
    const QString program = command.takeFirst();
    m_program->setWorkingDirectory(QFileInfo(m_document).path());
    m_program->setProcessChannelMode(QProcess::ForwardedChannels);
    m_program->start(program, command);
    m_closed.start();
    m_look.start(kLookEvery);
}

void TReport::Resume()
{
    m_isResumed = true;
    m_closed.start();
    m_look.start(kLookEvery);
}

// Office programs keep a lock file beside an open document, which is left over when they are killed. They
// often go on running after the document was closed. With other programs, only their end tells that it is
// closed.
bool TReport::IsOpen()
{
    const QFileInfo file(m_document);
    const bool isLocked = QFileInfo::exists(file.path() + QStringLiteral("/.~lock.") + file.fileName() + u'#')
        && IsOfficeRunning();
    m_wasLocked |= isLocked;
    return isLocked || (!m_wasLocked && m_program->state() != QProcess::NotRunning);
}

void TReport::Look()
{
    if (m_program->error() == QProcess::FailedToStart) {
        deleteLater();
        m_look.stop();
        RemoveDocument(m_document);
        throw Exception(m_program->errorString());
    }
    if (IsOpen()) {
        m_closed.restart();
        return;
    }
    const bool isChanged = LastChange(m_document) != m_note.begun;
    if (m_closed.elapsed() < (isChanged ? kRestMs : kUnchangedRestMs))
        return;
    m_look.stop();
    deleteLater();
    if (isChanged)
        File();
    else if (m_isResumed)
        RemoveDocument(m_document);
    else // the user may have saved the report elsewhere
        ShowMessage(Text(text::NoReportStored).arg(m_note.patient));
}

void TReport::File()
{
    std::thread([document = m_document, target = m_target, counted = m_counted, lock = m_lock] {
        try {
            target->Store([&](const TDBPatient& patient, const TDBStudy& study, const QString& object) {
                WordDocumentToDicom(document, patient, object, study);
            });
            RemoveDocument(document);
        } catch (const std::exception& error) {
            if (dynamic_cast<const EReportedStudyGone*>(&error))
                QFile::remove(NoteFile(document)); // else each start would tell of it again
            const QString text = QStringLiteral("Failed To process report: ")
                + QString::fromUtf8(error.what()) + u'\n' + document;
            RunInMainThread([text] { ShowMessage(text, MessageKind::Error); });
        }
    }).detach();
}

// "20240302090507_1.2.3.dot": a UID comes from other machines, and must stay a part of the name.
QString DocumentName(const QString& studyUID, const QString& extension)
{
    static const QRegularExpression others(QStringLiteral("[^A-Za-z0-9.-]"));
    return QDateTime::currentDateTime().toString(QStringLiteral("yyyyMMddhhmmss")) + u'_'
        + QString(studyUID).replace(others, QStringLiteral("_")) + u'.' + extension;
}

QString ReportsFolder()
{
    return GetApplication()->GetTempDir() + QStringLiteral("Reports_tmp/");
}

}

void ResumeReports()
{
    const QDir folder(ReportsFolder());
    for (const QString& name : folder.entryList({NoteFile(QStringLiteral("*"))}, QDir::Files)) {
        const QString document = folder.filePath(name).chopped(NoteFile({}).size());
        const DocumentLock lock = TryLock(document);
        if (const auto note = lock ? ReadNote(document) : std::nullopt)
            (new TReport(document, *note, lock))->Resume();
    }
}

void WriteReport(const TImageKeys& keys)
{
    const QString reportTemplate = GUIConfig().WordTemplatePath;
    if (reportTemplate.isEmpty())
        return ShowMessage(
            QStringLiteral("Location for report template not defined. Please insert Path in Display.ini."));
    if (!QFileInfo(reportTemplate).isFile())
        return ShowMessage(
            QStringLiteral("Report template not found at defined location - ") + reportTemplate);
    const auto study = FindOpenedStudy(keys, GetConnection());
    if (!study)
        throw Exception(Text(text::StudyChangedElsewhere));

    const QString folder = ReportsFolder();
    QDir().mkpath(folder);
    const QString document =
        folder + DocumentName(study->studyInstanceUID, QFileInfo(reportTemplate).suffix());
    QFile::remove(document);
    QFile original(reportTemplate);
    if (!original.copy(document))
        throw Exception(QStringLiteral("%1: %2").arg(document, original.errorString()));
    QFile::setPermissions(document, QFile::ReadOwner | QFile::WriteOwner);
    const QStringList command = DefaultProgramFor(document);
    if (command.isEmpty())
        throw Exception(QStringLiteral("No application associated for file type *.%1.")
                            .arg(QFileInfo(reportTemplate).suffix()));
    const ReportNote note{GetApplication()->GetDatabaseFile(), study->id,
        PersonNameToDisplayText(keys.GetPatientName()), LastChange(document)};
    const DocumentLock lock = TryLock(document);
    if (!lock)
        throw EInOutError(QStringLiteral("The folder %1 can't be written.").arg(folder));
    WriteNote(document, note);
    (new TReport(document, note, lock))->Start(command);
}
