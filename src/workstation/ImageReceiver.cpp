#include "workstation/ImageReceiver.h"

#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "network/services/Arrivals.h"
#include "platform/MainThread.h"

#include <QRegularExpression>

namespace {

using namespace std::chrono_literals;

const QString kSource = QStringLiteral("DICOM receiver");

constexpr std::chrono::seconds kSettingsPause = 1s; // several settings change at once
constexpr std::chrono::seconds kNextTry = 5s;

// Many a sender offers a lossy syntax beside a lossless one, and lets the receiver choose what arrives.
bool MayBeLossy(const QString& transferSyntax)
{
    static const QRegularExpression lossy(
        QStringLiteral("^1\\.2\\.840\\.10008\\.1\\.2\\.4\\.(5[0-6]|59|6[0-4]|81|91)$"));
    return lossy.match(transferSyntax).hasMatch();
}

// The preferred ones first; those without a number come last, and lossy syntaxes last of all.
QStringList Enabled(AcceptedUIDs list)
{
    std::erase_if(list, [](const AcceptedUID& entry) { return !entry.enabled; });
    std::ranges::stable_sort(list, {}, [](const AcceptedUID& entry) {
        const int priority = entry.priority > 0 ? entry.priority : std::numeric_limits<int>::max();
        return std::pair(priority, MayBeLossy(entry.uid));
    });
    QStringList uids;
    for (const AcceptedUID& entry : list)
        uids << entry.uid;
    return uids;
}

ReceiverSettings ConfiguredSettings()
{
    const TDicomserviceConfig& config = DicomserviceConfig();
    return {
        .port = config.ServerPort,
        .maxPDU = config.PDUSize,
        .maxConnections = config.Maxconnections,
        .maxDiskUsage = config.RefuseOnPercentageUsed,
        .acceptAllSOPClasses = config.AcceptAllSOPClasses,
        .sopClasses = Enabled(config.SOPClasses),
        .transferSyntaxes = Enabled(config.TransferSyntaxes),
        .temporaryFolder = GetApplication()->GetTempDir(),
        .imageFolder = PicturesOf(MultiDatabaseConfig().GetStandardDatabase()),
    };
}

// The user who had the image sent here reads the reason, too: its sender only tells that the image failed.
void ReportRefused(const ReceivedImage& image, const QString& studyInstanceUID, const QString& reason)
{
    TArrivals::TellFault(reason, studyInstanceUID);
    LogError(kSource,
        QStringLiteral("The image %1 from \"%2\" (%3) was refused: %4")
            .arg(image.sopInstanceUID, image.callingAETitle, image.host, reason)
            .simplified()); // the sender's texts make no lines of their own
}

}

TImageReceiver::TImageReceiver(Notice onReceived, Arrival onNew)
    : m_onReceived(std::move(onReceived))
    , m_onNew(std::move(onNew))
    , m_receiver([this](const ReceivedImage& image) { return Store(image); })
{
    m_nextStart.setSingleShot(true);
    m_nextStart.callOnTimeout([this] { ApplySettings(); });
}

TImageReceiver::~TImageReceiver()
{
    Stop();
}

void TImageReceiver::Start()
{
    m_configuration = DicomserviceConfig().Attach(this);
    ApplySettings();
}

void TImageReceiver::Stop()
{
    m_configuration.End();
    m_nextStart.stop();
    m_receiver.Stop();
}

void TImageReceiver::ConfigurationChanged(TConfigBase& /*sender*/, const QString& /*key*/)
{
    m_isChanged = true;
    m_nextStart.start(kSettingsPause);
}

// Without a port the workstation still does everything else. Another program may free the port.
void TImageReceiver::ApplySettings()
{
    QString fault;
    try {
        m_receiver.Start(ConfiguredSettings());
    } catch (const Exception& error) {
        fault = error.Message();
        m_nextStart.start(kNextTry);
    }
    const bool isNew = std::exchange(m_fault, fault) != fault;
    const bool isAwaited = std::exchange(m_isChanged, false);
    if (isNew && !fault.isEmpty())
        LogError(kSource, fault);
    if (isNew && fault.isEmpty()) // a warning, as only these replace the fault in the status line
        LogWarning(kSource, QStringLiteral("Images can be received again."));
    if (isAwaited && !fault.isEmpty())
        ShowMessage(fault, MessageKind::Warning);
}

StoreStatus TImageReceiver::Store(const ReceivedImage& image) const
{
    const TDatabaseItem database = MultiDatabaseConfig().GetStandardDatabase();
    const auto store = GetDataBase()->OpenStoreOn(&database);
    bool isNew = true;
    try {
        store->StoreTemporary(image.fileName);
    } catch (const EDBStoreSOPInstanceOfAnother& error) {
        ReportRefused(image, store->GetResult().studyInstanceUID, error.Message());
        return StoreStatus::CannotUnderstand;
    } catch (const EDBStoreInvalidImage& error) {
        ReportRefused(image, store->GetResult().studyInstanceUID, error.Message());
        return StoreStatus::CannotUnderstand;
    } catch (const EDBStoreSOPInstanceAlreadyExists&) {
        isNew = false;
    }
    const TUIDSet& stored = store->GetResult();
    if (isNew && m_onNew)
        m_onNew(stored, image);
    RunInMainThread(
        [notice = m_onReceived,
            fields = QStringList{stored.GetPatientID(), stored.GetPatientName(), stored.studyInstanceUID,
                stored.seriesInstanceUID, stored.sopInstanceUID, stored.storagePath, image.callingAETitle,
                image.calledAETitle, QString::number(isNew)}] { notice(fields); });
    return StoreStatus::Success;
}
