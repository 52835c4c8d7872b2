/*
 * Turns selected rows of a study list into sending jobs, one for each set of keys that KeysForJobs
 * makes of them. SendStudies reads the rows in a busy thread, asks where they go, and for
 * anonymous sending looks for pictures that may show letters before it asks again. Then each set
 * either becomes a row of the send queue, when the database can be written to, or a list that the
 * job list window takes over. The two windows are shared by all calls, are made when first needed
 * and stay until CloseSendWindows.
 */
#include "browser/queue/SendStudies.h"

#include "browser/BrowserTexts.h"
#include "browser/queue/JobListForm.h"
#include "browser/queue/SendConfirmDialog.h"
#include "browser/queue/ViewerSendQueueForm.h"
#include "browser/tools/BusyThread.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/store/FoundImages.h"
#include "database/store/SendJobs.h"
#include "foundation/identity/PersonName.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/DisplayText.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/gui/SingleWindow.h"
#include "network/services/StoreImages.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/queue/StationProtocol.h"
#include "viewer/studies/UnsavedImages.h"

namespace {

// Goes into each queued job as its number of retries; lists that are sent at once don't use it.
constexpr int kTries = 9;

// Statics would be destroyed only after main has returned, when the application object that Qt
// widgets need may be gone. CloseSendWindows therefore empties both pointers during shut-down, and
// an empty pointer means that the window isn't there.
std::unique_ptr<TViewerSendQueueForm> queueForm;
std::unique_ptr<TJobListForm> jobListForm;

// The answers of the dialog, taken once: all sets of one call share the station, the protocol and
// the anonymizer key.
struct Choice
{
    TServerEntryDB station;
    JobPriority priority;
    JobProtocol protocol;
    QString anonymizerKey;
};

// Needs a connection that can be written to, so SendStudies calls it only when hasQueue is true.
// lastChecked is the newest database row that was searched for letters, or 0 when nothing was
// searched because the images keep their names.
void Queue(const TImageKeys& images, const Choice& choice, int lastChecked, const IConnection& connection)
{
    AddSendJobRow(
        {.images = images,
            .priority = ToText(choice.priority),
            .description = BuildJobDescription(choice.station.description, QStringLiteral("Study browser")),
            .aeTitle = choice.station.aeTitle,
            .host = HostOf(choice.station),
            .port = choice.station.port,
            .protocol = choice.protocol.Pack(),
            .retries = kTries},
        connection, choice.anonymizerKey, lastChecked);
}

// A list lacks the images that aren't there, so it isn't sent at all then.
void SendAtOnce(const TImageKeys& images, const Choice& choice, const ImageDatabase& database)
{
    auto list = std::make_unique<TStoreImages>();
    list->node = {DicomserviceConfig().ServerAeTitle, choice.station.aeTitle, choice.station.hostname,
        std::uint16_t(choice.station.port)};
    list->priority = static_cast<int>(choice.priority);
    for (const FoundImage& image : FindImages(SelectByKeys(images, LevelOf(images)), database)) {
        const auto path = GetPaths().FindFullPath(image.file, true);
        list->AddFile(path->IsResolved() ? path->GetFullImagePath() : ExpectedPath(image.file),
            image.record.sopClassUID, image.record.sopInstanceUID, image.transferSyntaxUID);
        // Each image overwrites these three, so the list ends up with the values of the last one
        // found. For a whole patient with several studies that is the date of just one of them.
        list->patientName = image.record.patientName;
        list->patientID = image.record.patientID;
        list->studyDate = DateToDisplayText(image.record.studyDate);
    }
    if (!jobListForm)
        jobListForm = std::make_unique<TJobListForm>();
    jobListForm->AddJob(std::move(list), choice.protocol, choice.anonymizerKey);
}

// What the user is asked about before pictures with letters leave.
struct PicturesNow
{
    bool mayHaveLetters = false;
    int last = 0; // database row of the newest picture
};

// The query gives one line for each pair of SOP class and modality, not one for each image, so
// even a large study needs few checks. A single pair that often has letters is enough for the
// question. The newest row is the highest of the groups: with maxima of 40 and 57, last becomes
// 57.
PicturesNow FindPictures(const TImageKeys& images, const IConnection& connection)
{
    const TSqlFilter filter = SelectByKeys(images, LevelOf(images));
    TSqlQuery query(connection,
        QStringLiteral("SELECT inst.tag00080016, ser.tag00080060, MAX(inst.id)")
            + JoinedTables(ImageLevel::Image) + filter.Where()
            + QStringLiteral(" GROUP BY inst.tag00080016, ser.tag00080060"));
    filter.BindTo(query).Exec();
    PicturesNow found;
    while (query.Next()) {
        found.mayHaveLetters |= OftenHasLetters(query.GetText(0), query.GetText(1));
        found.last = std::max(found.last, query.GetInt(2));
    }
    return found;
}

class TSendingAtOnce : public IUnfinishedWork
{
public:
    QString GetServiceName() const override { return QStringLiteral("Sending at once"); }
    // Without the window no list was ever handed over, so nothing can be lost.
    bool MayEnd() override { return !jobListForm || jobListForm->MayEnd(); }
};

}

std::shared_ptr<IUnfinishedWork> UnfinishedSending()
{
    return std::make_shared<TSendingAtOnce>();
}

// The user may change to another database while the dialog is open.
void SendStudies(const std::vector<TImageKeys>& rows, QWidget* parent)
{
    if (rows.empty() || !WaitForImport(parent)) // images that are still being imported would be missing
        return;
    // Kept for the whole call: the keys below belong to this database, and each later connection
    // is opened by its file name.
    const ImageDatabase database = GetCurrentDatabase();
    TBusyThread thread; // others may keep the database busy
    bool hasQueue = false;
    std::vector<TImageKeys> selection;
    thread.Run([&] {
        const IConnection connection = GetConnection(database.file);
        hasQueue = !IsReadOnly(connection);
        for (const TImageKeys& row : rows)
            std::ranges::move(KeysForJobs(row, connection), std::back_inserter(selection));
    });
    TSendConfirmDialog dialog(SendQuestion::Studies, hasQueue, parent);
    if (!dialog.Execute())
        return;
    Choice choice{dialog.GetStation(), dialog.GetPriority(), dialog.GetProtocol(), dialog.GetAnonymizerKey()};
    bool mayHaveLetters = false;
    // Runs parallel to selection: entry i belongs to set i. The entries stay 0 unless the images
    // are sent anonymously.
    std::vector<int> lastChecked(selection.size()); // more images may arrive while the user is asked
    if (choice.protocol.anonymize)
        thread.Run([&] {
            for (std::size_t i = 0; i < selection.size(); ++i) {
                const PicturesNow found = FindPictures(selection[i], GetConnection(database.file));
                mayHaveLetters |= found.mayHaveLetters;
                lastChecked[i] = found.last;
            }
        });
    // Gets the protocol by reference and comes before any job is made, so what it leaves in there
    // is what the jobs are sent with.
    if (!ConfirmLetters(choice.protocol, mayHaveLetters))
        return;
    QStringList problems;
    for (std::size_t i = 0; i < selection.size(); ++i) {
        const TImageKeys& images = selection[i];
        // Caught for each set, so that one that fails doesn't stop those after it. The failures
        // are gathered and shown in one message at the end.
        try {
            if (hasQueue)
                thread.Run([&] { Queue(images, choice, lastChecked[i], GetConnection(database.file)); });
            else
                SendAtOnce(images, choice, database);
        } catch (const Exception& error) {
            problems << PersonNameToDisplayText(images.GetPatientName()) + QStringLiteral(": ")
                    + error.Message();
        }
    }
    if (!problems.isEmpty())
        ShowMessage(Text(text::CannotSendImages) + u'\n' + JoinFirst(problems), MessageKind::Warning);
}

void ShowSendQueue()
{
    if (!queueForm)
        queueForm = std::make_unique<TViewerSendQueueForm>();
    ShowFor(nullptr, *queueForm);
}

void CloseSendWindows()
{
    queueForm.reset();
    jobListForm.reset();
}
