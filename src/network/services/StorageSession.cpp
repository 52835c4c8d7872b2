/*
 * Takes one sender through an association: its request is received, each offered context is
 * answered, and then commands are served one by one until the sender releases, something fails or
 * a stop comes. An image is written to a stream while it arrives, then loaded again, compared with
 * what the command announced, and handed to the store function, whose status becomes the answer.
 * The time of the last sign of life goes into the shared pause start, by which the receiver picks
 * a connection to end.
 */
#include "network/services/StorageSession.h"

#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "network/NetworkTexts.h"
#include "network/messages/ServiceClasses.h"
#include "network/services/Arrivals.h"
#include "platform/DataFolder.h"

#include <QFile>

#include <filesystem>
#include <mutex>

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::seconds kRequestLimit = 30s;
constexpr std::chrono::seconds kSilence = 180s;
constexpr std::uint32_t kDefaultPDU = 65536;
constexpr int kDefaultDiskUsage = 95;
// Asking the file system for every piece would be wasteful, so the disk is looked at again after
// this many bytes.
constexpr qint64 kDiskCheckStep = 16 * 1024 * 1024;

constexpr AssociationRejection kBusy = {2, 3, 2};
constexpr std::uint16_t kUnrecognizedOperation = 0x0211;

// The order is the order of preference, as FirstOffered takes the first match.
const QStringList kUncompressed = {QLatin1String(syntax::ExplicitLittleEndian),
    QLatin1String(syntax::ImplicitLittleEndian), QLatin1String(syntax::ExplicitBigEndian)};

// The sender may write anything into its titles.
QString WithoutControls(QString title)
{
    return title.removeIf([](QChar c) { return !c.isPrint(); });
}

// An explicit list counts only while acceptAllSOPClasses is off. With that switch on, private
// classes are taken besides the known storage classes, but a class under the standard's root that
// isn't a storage class is still refused.
bool IsTaken(const QString& sopClassUID, const ReceiverSettings& settings)
{
    if (!settings.acceptAllSOPClasses && !settings.sopClasses.isEmpty())
        return settings.sopClasses.contains(sopClassUID);
    // Classes of makers lie outside the root of the standard.
    const bool isPrivate = !sopClassUID.startsWith(QLatin1String("1.2.840.10008."));
    return IsStorageClass(sopClassUID) || (settings.acceptAllSOPClasses && isPrivate);
}

// The order of the wanted list decides, not that of the sender: if Implicit and then Explicit
// Little Endian are offered, kUncompressed yields the explicit one. Empty when nothing matches.
QString FirstOffered(const QStringList& wanted, const QStringList& offered)
{
    const auto found =
        std::ranges::find_if(wanted, [&](const QString& uid) { return offered.contains(uid); });
    return found == wanted.end() ? QString() : *found;
}

// Of 1000 bytes with 40 available, 96 percent are used, which is fuller than 95; exactly 95
// percent is not. A disk that can't be queried counts as not fuller, so that reception goes on.
bool IsFuller(const QString& folder, int percent)
{
    std::error_code error;
    const std::filesystem::space_info space =
        std::filesystem::space(QFile::encodeName(folder).toStdString(), error);
    return !error && space.capacity > 0
        && double(space.capacity - space.available) * 100 / double(space.capacity) > percent;
}

}

TStorageSession::TStorageSession(
    const ReceiverSettings& settings, const StoreImage& store, PauseStart& pauseStart, std::stop_token stop)
    : m_settings(settings)
    , m_store(store)
    , m_pauseStart(pauseStart)
    , m_services(kSilence, std::move(stop))
{
    // A negative setting counts as 0 and gets the default. Others are forced into the permitted
    // range, so 1000 becomes kMinPDU.
    const auto maximum = std::uint32_t(std::max(settings.maxPDU, 0));
    m_services.Parameters().maximumPDU = maximum == 0
        ? kDefaultPDU
        : std::clamp(maximum, TAssociateServiceParameters::kMinPDU, TAssociateServiceParameters::kMaxPDU);
}

void TStorageSession::Run(qintptr socket, bool isBusy)
{
    if (!ConditionSucceeded(m_services.ReceiveRequest(socket, kRequestLimit)))
        return m_services.AbortAssociation();
    // Even a busy receiver has to read the request first, as the rejection is the answer to it.
    if (isBusy) {
        m_services.RejectRequest(kBusy);
        return;
    }
    const DicomNode& node = m_services.Parameters().node;
    const QString sender =
        QStringLiteral("%1 (%2)").arg(WithoutControls(node.callingAETitle), m_services.GetPeerAddress());
    TArrivals::TellCaller();
    // Has to come before AcceptRequest, which answers the sender with these results.
    AnswerContexts();
    if (ConditionSucceeded(m_services.AcceptRequest()))
        while (ServeNext()) { }
    if (m_imageCount > 0)
        LogInformation(
            QStringLiteral("DICOM"), QStringLiteral("%1 images from %2").arg(m_imageCount).arg(sender));
}

void TStorageSession::AnswerContexts()
{
    const QStringList& syntaxes =
        m_settings.transferSyntaxes.isEmpty() ? kUncompressed : m_settings.transferSyntaxes;
    TAssociateServiceParameters& parameters = m_services.Parameters();
    for (PresentationContext& context : parameters.requested) {
        // An echo is always matched against the uncompressed syntaxes, so it still works when the
        // settings list compressed ones only.
        const bool isEcho = context.abstractSyntax == QLatin1String(kVerificationClass);
        context.acceptedSyntax = FirstOffered(isEcho ? kUncompressed : syntaxes, context.proposedSyntaxes);
        // The class is checked before the syntax, so a context that fails in both is refused for
        // its class.
        if (!isEcho && !IsTaken(context.abstractSyntax, m_settings))
            context.result = ContextResult::UnknownAbstractSyntax;
        else if (context.acceptedSyntax.isEmpty())
            context.result = ContextResult::UnknownTransferSyntaxes;
        else
            parameters.accepted.push_back(context);
        // A refused context names a transfer syntax, too. Some senders give up unless it is one that they
        // offered.
        if (context.acceptedSyntax.isEmpty())
            context.acceptedSyntax =
                context.proposedSyntaxes.value(0, QLatin1String(syntax::ImplicitLittleEndian));
    }
}

// False when the association is over.
bool TStorageSession::ServeNext()
{
    // Set before the wait and again after it, so that the pause counts from the last thing the
    // sender did.
    m_pauseStart = std::chrono::steady_clock::now();
    const auto [condition, request, contextID] = m_services.ReceiveAnyCommand(kSilence);
    m_pauseStart = std::chrono::steady_clock::now();
    if (condition == Condition::PeerRequestedRelease) {
        m_services.ConfirmRelease();
        return false;
    }
    // Nothing usable came, so there is no command that could be answered.
    if (!request) {
        m_services.AbortAssociation();
        return false;
    }
    // A store request without a data set falls through and is answered as an unrecognized
    // operation.
    if (request->GetField() == CommandField::StoreRequest && request->HasDataSet())
        return ServeStore(*request, contextID);

    const auto drop = [this](QByteArrayView) {
        m_pauseStart = std::chrono::steady_clock::now();
        return true;
    };
    // The data set of a command that isn't served must still be read to its end, or its bytes
    // would be taken for the next command.
    if (request->HasDataSet()
        && m_services.ReceiveDataSet(contextID, drop, kSilence) != Condition::ServiceNormal) {
        m_services.AbortAssociation();
        return false;
    }
    // These get no answer, but the association goes on.
    if (request->GetField() == CommandField::CancelRequest || request->IsResponse())
        return true;
    return Answer(
        *request, contextID, request->GetField() == CommandField::EchoRequest ? 0 : kUnrecognizedOperation);
}

bool TStorageSession::ServeStore(const TDimseMessage& request, std::uint8_t contextID)
{
    TArrivals::TellCaller(); // for each image, as many an archive keeps its association open between them
    const PresentationContext* context = m_services.Parameters().GetAcceptedContextByID(contextID);
    // The identity is what the command announces; Store compares the data set with it later.
    // Without an accepted context the syntax stays empty and the image is refused below.
    const DatasetIdentity identity = {request.Command().GetString(tag::AffectedSOPClassUID),
        request.Command().GetString(tag::AffectedSOPInstanceUID),
        context ? context->acceptedSyntax : QString()};
    // An image is stored as a file, which is written while the rest still comes.
    auto stream = std::make_unique<TDicomStream>(0, identity, m_settings.temporaryFolder);

    // Whatever is wrong with the image, all of it has to be read before the answer.
    StoreStatus status = StoreStatus::Success;
    if (!context || context->abstractSyntax != identity.sopClassUID)
        status = StoreStatus::NotSupported;
    // Zero makes the first piece trigger a check. With pieces of 64 KiB, 256 of them use up the 16
    // MiB, and piece 257 triggers the next one.
    qint64 untilCheck = 0;
    const auto take = [&](QByteArrayView piece) {
        m_pauseStart = std::chrono::steady_clock::now();
        if (status != StoreStatus::Success)
            return true;
        const bool isCheckDue = untilCheck <= 0;
        untilCheck = (isCheckDue ? kDiskCheckStep : untilCheck) - piece.size();
        // The disk is checked before the piece is written. After a failure the stream is gone, and
        // the status keeps later pieces from reaching it.
        if ((isCheckDue && !HasDiskSpace()) || stream->write(piece.data(), piece.size()) != piece.size()) {
            status = StoreStatus::OutOfResources;
            stream.reset();
        }
        return true;
    };
    // An image that broke off is not answered; the association ends instead.
    if (m_services.ReceiveDataSet(contextID, take, kSilence) != Condition::ServiceNormal) {
        m_services.AbortAssociation();
        return false;
    }
    // Without this, EndLongestPause could pick a connection that is busy storing.
    m_pauseStart = kNoPause; // now the sender waits
    // The stream exists only while the status is Success, so this check also guards the pointer.
    if (status == StoreStatus::Success)
        status = Store(*stream, identity);
    if (status == StoreStatus::Success)
        ++m_imageCount;
    return Answer(request, contextID, std::uint16_t(status));
}

StoreStatus TStorageSession::Store(TDicomStream& stream, const DatasetIdentity& identity) const
{
    const DicomNode& node = m_services.Parameters().node;
    QString study;
    // A small one can need gigabytes of memory until all that read it are done: one at a time.
    static std::mutex deflatedImages;
    // The mutex is shared by all sessions, but only deflated images take it. They hold it until
    // Store returns, so the call of m_store is covered as well.
    std::unique_lock turn(deflatedImages, std::defer_lock);
    if (identity.transferSyntaxUID == QLatin1String(syntax::DeflatedLittleEndian))
        turn.lock();
    try {
        const QString fileName = stream.MoveToFile();
        TDicomObject object;
        object.LoadFromFile(fileName);
        const QString found = object.Data().GetString(tag::SOPInstanceUID);
        // Read early and kept outside the try block, so that the handler can name the study. It is
        // empty when loading failed.
        study = object.Data().GetString(tag::StudyInstanceUID);
        if (found.isEmpty())
            return StoreStatus::CannotUnderstand;
        // The store function is given the UIDs of the command, so they must be those of the data
        // set.
        if (found != identity.sopInstanceUID
            || object.Data().GetString(tag::SOPClassUID) != identity.sopClassUID)
            return StoreStatus::WrongDataSet;
        // After a success the sender may delete the only whole copy.
        if (!object.IsComplete()) {
            LogError(QStringLiteral("DICOM"),
                WithoutControls(QStringLiteral("The image %1 from %2 came incomplete and was refused.")
                                    .arg(found, node.callingAETitle)));
            return StoreStatus::CannotUnderstand;
        }
        const StoreStatus status = m_store({fileName, identity.sopClassUID, identity.sopInstanceUID,
            identity.transferSyntaxUID, WithoutControls(node.callingAETitle),
            WithoutControls(node.calledAETitle), m_services.GetPeerAddress()});
        if (status == StoreStatus::Success)
            TArrivals::TellImage(found, study);
        return status;
    } catch (const std::exception& error) {
        // Errors of moving, loading and storing all end here, and the sender is told to try again
        // later. The association stays open for the next image.
        LogError(QStringLiteral("DICOM"),
            WithoutControls(QStringLiteral("An image from %1 can't be stored: %2")
                                .arg(node.callingAETitle, QString::fromUtf8(error.what()))));
        if (HasDiskSpace()) // otherwise the full disk was told of already
            TArrivals::TellFault(QString::fromUtf8(error.what()), study);
        return StoreStatus::OutOfResources;
    }
}

// Checks the temporary folder, or its default, and then the image folder if one is set. The first
// disk that is too full is logged and reported, and the other isn't looked at.
bool TStorageSession::HasDiskSpace() const
{
    const int limit = m_settings.maxDiskUsage > 0 ? m_settings.maxDiskUsage : kDefaultDiskUsage;
    const QString temporary =
        m_settings.temporaryFolder.isEmpty() ? DataPath(kTempFolder) : m_settings.temporaryFolder;
    for (const QString& folder : {temporary, m_settings.imageFolder})
        if (!folder.isEmpty() && IsFuller(folder, limit)) {
            LogWarning(QStringLiteral("DICOM"),
                QStringLiteral("No more images are received: the disk of %1 is full to %2 %.")
                    .arg(folder)
                    .arg(limit));
            TArrivals::TellDiskFull(Text(text::DiskFull).arg(folder).arg(limit));
            return false;
        }
    return true;
}

// False when the answer couldn't be sent, which ends the loop in Run.
bool TStorageSession::Answer(const TDimseMessage& request, std::uint8_t contextID, std::uint16_t status)
{
    return ConditionSucceeded(m_services.SendCommand(contextID, *MakeResponse(request, status)));
}
