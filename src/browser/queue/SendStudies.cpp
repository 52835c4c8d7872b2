#include "browser/queue/SendStudies.h"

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
#include "routing/queue/StationProtocol.h"
#include "viewer/studies/UnsavedImages.h"

namespace {

constexpr int kTries = 9;

std::unique_ptr<TViewerSendQueueForm> queueForm;
std::unique_ptr<TJobListForm> jobListForm;

struct Choice
{
    TServerEntryDB station;
    JobPriority priority;
    JobProtocol protocol;
    QString anonymizerKey;
};

void Queue(const TImageKeys& images, const Choice& choice, const IConnection& connection)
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
        connection, choice.anonymizerKey);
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
        list->patientName = image.record.patientName;
        list->patientID = image.record.patientID;
        list->studyDate = DateToDisplayText(image.record.studyDate);
    }
    if (!jobListForm)
        jobListForm = std::make_unique<TJobListForm>();
    jobListForm->AddJob(std::move(list), choice.protocol, choice.anonymizerKey);
}

QStringList FindClasses(const std::vector<TImageKeys>& selection, const IConnection& connection)
{
    QStringList classes;
    for (const TImageKeys& images : selection) {
        const TSqlFilter filter = SelectByKeys(images, LevelOf(images));
        TSqlQuery query(connection,
            QStringLiteral("SELECT DISTINCT inst.tag00080016 ") + JoinedTables(ImageLevel::Image)
                + filter.Where());
        filter.BindTo(query).Exec();
        while (query.Next())
            classes << query.GetText(0);
    }
    return classes;
}

class TSendingAtOnce : public IUnfinishedWork
{
public:
    QString GetServiceName() const override { return QStringLiteral("Sending at once"); }
    bool MayEnd() override { return !jobListForm || jobListForm->MayEnd(); }
};

}

std::shared_ptr<IUnfinishedWork> UnfinishedSending()
{
    return std::make_shared<TSendingAtOnce>();
}

// The user may change to another database while the dialog is open.
void SendStudies(const std::vector<TImageKeys>& selection, QWidget* parent)
{
    if (selection.empty() || !WaitForImport(parent)) // else some would be missing
        return;
    const ImageDatabase database = GetCurrentDatabase();
    TBusyThread thread; // others may keep the database busy
    bool hasQueue = false;
    thread.Run([&] { hasQueue = !IsReadOnly(GetConnection(database.file)); });
    TSendConfirmDialog dialog(SendQuestion::Studies, hasQueue, parent);
    if (!dialog.Execute())
        return;
    Choice choice{dialog.GetStation(), dialog.GetPriority(), dialog.GetProtocol(), dialog.GetAnonymizerKey()};
    QStringList classes;
    if (choice.protocol.anonymize)
        thread.Run([&] { classes = FindClasses(selection, GetConnection(database.file)); });
    if (!ConfirmLetters(choice.protocol, classes))
        return;
    QStringList problems;
    for (const TImageKeys& images : selection) {
        try {
            if (hasQueue)
                thread.Run([&] { Queue(images, choice, GetConnection(database.file)); });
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
