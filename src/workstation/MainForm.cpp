/*
 * Takes files and notices from other programs and turns them into stored images, shown where a
 * load action waits for them. Requests wait in m_waiting until Start, except files for import,
 * which go into the import folder at once. The importer stores those in its own thread and hands
 * results and failures back to the main thread. Since the folder outlives the program, the next
 * Start queues whatever entry wasn't reached.
 */
#include "workstation/MainForm.h"

#include "acquisition/run/Scanner.h"
#include "data/container/OpenFiles.h"
#include "data/container/TreeLevel.h"
#include "database/store/StoreChanges.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/exchange/ViewerMailSetup.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataContainer.h"
#include "viewer/protocols/LayoutManager.h"
#include "workstation/ImportFolder.h"
#include "workstation/WorkstationTexts.h"

#include <QFileInfo>

namespace {

const QString kSource = QStringLiteral("Fileimport");
const QString kCategory = QStringLiteral("Database");
constexpr std::chrono::milliseconds kEndOfBurst(1000); // the images of a study come one by one

void LogFailure(const QString& reason, const QString& file, const QString& consequence = {})
{
    LogMessage(kSource, kCategory,
        QStringLiteral("Failed - %1  Source: \"%2\"").arg(reason, file) + consequence, LogLevel::Error);
}

void LoadFor(const std::shared_ptr<TLoadAction>& action, const QString& file)
{
    const auto container = FindService<IDataContainer2>();
    if (!container || !action || action->GetStopped())
        return;
    action->IncrementRequested();
    container->GetDataLoader().Load({.fileName = file, .action = action, .loaded = true});
}

// Some programs name a file before they have written its end. Then it is no whole image yet, but grows.
bool IsStillWritten(const QString& file)
{
    constexpr int kSecondsOfRest = 30;
    // The age is negative when the file's clock runs ahead, hence abs below. A file changed 10
    // seconds ago is read to see whether it is whole; one changed 45 seconds ago counts as
    // finished unread.
    const qint64 age = QFileInfo(file).lastModified().secsTo(QDateTime::currentDateTime());
    if (std::abs(age) >= kSecondsOfRest)
        return false;
    try {
        TDicomObject image;
        image.LoadFromFile(file);
        return !image.IsComplete();
    } catch (const EDicomException&) {
        // What can't be parsed may only lack its end, so it counts as growing. The age check
        // limits the wait: 30 seconds after the last change the import goes ahead and reports the
        // fault.
        return true;
    } catch (const Exception&) {
        return false; // it can't be opened
    }
}

}

TMainForm::TMainForm(QObject* parent)
    : QObject(parent)
    , m_importer(QStringLiteral("File import"), [this](QString& file, std::stop_token) { Import(file); })
{
    connect(&m_serviceLink, &TPipeCom::MessageReceived, this, [this](const ServiceMessage& message) {
        if (message.command == QLatin1String("NEWIMAGERECEIVED"))
            ImageReceived(message.data.split('\r'));
    });
    m_tellNotStored.setSingleShot(true);
    m_tellNotStored.setInterval(kEndOfBurst);
    connect(&m_tellNotStored, &QTimer::timeout, this, [this] { Guarded([this] { TellNotStored(); }); });
}

bool TMainForm::TakeRequest(InstanceRequest request, const QStringList& values)
{
    // Files for import are taken over at any time: their sender may use the names again.
    if (m_hasStopped && request != InstanceRequest::Import)
        return false;
    if (!m_hasStarted && request != InstanceRequest::Import) {
        m_waiting.push_back({request, values});
        return true;
    }
    switch (request) {
    case InstanceRequest::Open:
        if (IViewerWindow* window = GetViewerWindows()->GetWindow(0)) {
            window->BringToFront();
            OpenFiles(values, window, HangFirst);
        }
        return true;
    case InstanceRequest::Import:
        // Counting, unlike stopping at the first failure, tries each file: if the second of three
        // can't be taken over, the third still is, and the answer is false.
        return std::ranges::count_if(values, [this](const QString& file) { return ImportFile(file); })
            == values.size();
    case InstanceRequest::Received:
        return ImageReceived(values);
    case InstanceRequest::ScannerMessage:
        if (const auto scanner = FindService<TScanner>(); scanner && !values.isEmpty()
            && !scanner->TakeMessage(values[0], values.value(1).toLongLong(), values.value(2).toLongLong()))
            LogWarning(QStringLiteral("Scanner"),
                QStringLiteral("The message %1 isn't one of the scanner that is set up.").arg(values[0]));
        return true;
    }
    return false;
}

bool TMainForm::ImageReceived(QStringList fields)
{
    // Short lists get empty fields, so that the indexes below are valid. The image receiver sends
    // nine fields, of which the last three are dropped here.
    fields.resize(6);
    const QString file = fields[5].remove('"').trimmed();
    if (file.isEmpty())
        return false;
    TellImagesChanged(); // another program may have stored it
    if (!QFileInfo::exists(file))
        return false;
    LoadFor(GetLoadActions().FindForIdentifiers(KeysOf(
                TDicomIdfrs::CreateForInstance(fields[0], fields[1], fields[2], fields[3], fields[4]))),
        file);
    return true;
}

bool TMainForm::ImportFile(const QString& file)
{
    if (!QFileInfo(file).isFile())
        return false;
    const QString entry = AddToImportFolder(file);
    // Before Start and after Stop the entry only lies in the folder, from which Start queues it.
    // Queueing it before Start as well would import it twice.
    if (entry.isEmpty())
        LogFailure(QStringLiteral("The import folder can't be written."), file);
    else if (m_hasStarted)
        m_importer.Enqueue(entry);
    return !entry.isEmpty();
}

void TMainForm::Import(const QString& entry)
{
    const QString file = FileOfImportEntry(entry);
    if (IsStillWritten(file)) {
        // This is the importer's thread, but the timer of ImportLater needs the main thread's
        // event loop. The guard below isn't set yet, so the entry stays.
        QMetaObject::invokeMethod(this, [this, entry] { ImportLater(entry); });
        return;
    }
    // Runs after a failure, too. RemoveImportEntry keeps an entry whose file is still in its
    // folder, so an image that was neither stored nor put aside is tried again at the next start.
    const auto done = qScopeGuard([&] { RemoveImportEntry(entry); });
    TUIDSet stored;
    try {
        stored = GetDataBase()->ImportFile(file);
    } catch (const std::exception& error) {
        const bool isAside = !QFileInfo::exists(file);
        LogFailure(QString::fromUtf8(error.what()), file,
            isAside ? QStringLiteral(" -> moved to criticalimages folder.") : QString());
        if (dynamic_cast<const EDBStoreSOPInstanceAlreadyExists*>(&error))
            return; // nothing is lost
        QMetaObject::invokeMethod(this,
            [this,
                line = QStringLiteral("%1: %2").arg(
                    QFileInfo(file).fileName(), QString::fromUtf8(error.what()))] {
                m_notStored << line;
                // Each failure starts the second anew, so 200 images that fail in quick succession
                // end in one message.
                m_tellNotStored.start();
            });
        return;
    }
    RunInMainThread([stored] {
        LoadFor(GetLoadActions().FindForIdentifiers(
                    KeysOf(TDicomIdfrs::CreateForInstance(stored.GetPatientID(), stored.GetPatientName(),
                        stored.studyInstanceUID, stored.seriesInstanceUID, stored.sopInstanceUID))),
            stored.storagePath);
    });
}

// The other program knows nothing of it: it was told that the images are taken.
void TMainForm::TellNotStored()
{
    if (m_isTelling) // the next message comes when the user has closed this one
        return;
    m_isTelling = true;
    const auto done = qScopeGuard([this] { m_isTelling = false; });
    while (!m_notStored.isEmpty()) {
        // The list is emptied before the message opens. Failures that come while it is open
        // collect anew and are shown in the next round.
        const QString images = JoinFirst(std::exchange(m_notStored, {}));
        ShowMessage(
            Text(text::HandedOverNotStored).arg(GetApplication()->GetCriticalImagesDir()) + u'\n' + images,
            MessageKind::Error);
    }
}

void TMainForm::ImportLater(const QString& entry)
{
    // A growing file comes back after 2 seconds, and the importer is free for others meanwhile. If
    // Stop comes first, the entry is left for the next start.
    QTimer::singleShot(std::chrono::seconds(2), this, [this, entry] {
        if (m_hasStarted)
            m_importer.Enqueue(entry);
    });
}

void TMainForm::Start()
{
    for (const QString& entry : EntriesOfImportFolder())
        m_importer.Enqueue(entry);
    // Must be set before the waiting requests are taken, or TakeRequest would put them back into
    // m_waiting.
    m_hasStarted = true;
    for (const Request& request : std::exchange(m_waiting, {}))
        TakeRequest(request.kind, request.values);
    m_serviceLink.Start();
    m_serviceSettings = DicomserviceConfig().Attach(this);
    m_mailSettings = MailSetup().Attach(this);
}

void TMainForm::Stop()
{
    // Cleared first, so that neither new files nor delayed ones enter the queue that is emptied
    // below.
    m_hasStarted = false;
    m_hasStopped = true;
    m_serviceSettings.End();
    m_mailSettings.End();
    m_serviceLink.Stop();
    // The importer hands calls to the main thread, where no event loop runs during this wait. They
    // are served by hand until the queue is empty.
    while (!m_importer.IsIdle()) {
        ServeSynchronizedCalls();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    m_importer.Stop();
    m_tellNotStored.stop(); // the log has them
}

// The service reads the file, so only what was saved concerns it.
void TMainForm::ConfigurationChanged(TConfigBase& sender, const QString& key)
{
    if (key == kConfigurationLoaded)
        SendConfigurationChanged(&sender == &MailSetup() ? QStringLiteral("DicomEmailSettings")
                                                         : QStringLiteral("ServiceComParams"));
}

void TMainForm::SendConfigurationChanged(const QString& name)
{
    m_serviceLink.SendText(QStringLiteral("<ConfigurationChanged>") + name);
}
