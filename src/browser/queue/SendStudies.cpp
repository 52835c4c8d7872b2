#include "browser/queue/SendStudies.h"

#include "browser/queue/JobListForm.h"
#include "browser/queue/SendConfirmDialog.h"
#include "browser/queue/ViewerSendQueueForm.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/store/FoundImages.h"
#include "database/store/SendJobs.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "network/services/StoreImages.h"

namespace {

constexpr int kTries = 9;

std::unique_ptr<TViewerSendQueueForm> queueForm;
std::unique_ptr<TJobListForm> jobListForm;

}

// The user may change to another database while the dialog is open.
void SendStudies(const std::vector<TImageKeys>& selection, QWidget* parent)
{
    if (selection.empty())
        return;
    const ImageDatabase database = GetCurrentDatabase();
    TSendConfirmDialog dialog(SendQuestion::Studies, parent);
    if (!dialog.Execute())
        return;
    const TServerEntryDB station = dialog.GetStation();
    const IConnection connection = GetConnection(database.file);
    QStringList problems;
    for (const TImageKeys& images : selection) {
        try {
            AddSendJobRow(
                {.images = images,
                    .priority = ToText(dialog.GetPriority()),
                    .description = BuildJobDescription(station.description, QStringLiteral("Study browser")),
                    .aeTitle = station.aeTitle,
                    .host = station.hostname,
                    .port = station.port,
                    .protocol = dialog.GetProtocol().Pack(),
                    .retries = kTries},
                connection);
        } catch (const Exception& error) {
            problems << images.patientName + QStringLiteral(": ") + error.Message();
        }
    }
    if (!problems.isEmpty())
        ShowMessage(
            Translated(QStringLiteral("#51111")) + u'\n' + problems.join(u'\n'), MessageKind::Warning);
}

void SendFiles(std::vector<std::unique_ptr<TStoreImages>> lists, QWidget* parent)
{
    TSendConfirmDialog dialog(SendQuestion::Studies, parent);
    if (lists.empty() || !dialog.Execute())
        return;
    const TServerEntryDB station = dialog.GetStation();
    if (!jobListForm)
        jobListForm = std::make_unique<TJobListForm>();
    for (auto& list : lists) {
        list->node = {DicomserviceConfig().ServerAeTitle, station.aeTitle, station.hostname,
            std::uint16_t(station.port)};
        list->priority = static_cast<int>(dialog.GetPriority());
        jobListForm->AddJob(std::move(list), dialog.GetProtocol());
    }
}

void ShowSendQueue()
{
    if (!queueForm)
        queueForm = std::make_unique<TViewerSendQueueForm>();
    queueForm->show();
    queueForm->raise();
    queueForm->activateWindow();
}

void CloseSendWindows()
{
    queueForm.reset();
    jobListForm.reset();
}
