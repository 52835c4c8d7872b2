#include "network/services/StoreSender.h"

#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "network/services/OpenAssociation.h"

#include <QFile>

#include <ranges>
#include <set>

#include <sys/stat.h>

namespace {

constexpr int kMaxTitle = 16;

// Even slow nodes answer within this time; one that hangs never does.
constexpr std::chrono::minutes kAnswerLimit{10};

// A data set in one of these syntaxes can be sent in the other one, as its pixels stay the same.
constexpr const char* kPlainSyntaxes[] = {syntax::ExplicitLittleEndian, syntax::ImplicitLittleEndian};

bool IsPlain(const QString& transferSyntax)
{
    return std::ranges::any_of(
        kPlainSyntaxes, [&](const char* plain) { return transferSyntax == QLatin1String(plain); });
}

// Ends the whole transfer: the connection is lost, or the node has no room left for further images.
class ETransferEnded : public EAbort
{
    using EAbort::EAbort;
};

class ESyntaxRefused : public EAbort
{
    using EAbort::EAbort;
};

class ERefused : public EAbort
{
    using EAbort::EAbort;
};

StoreOutcome OutcomeOf(const Exception& error)
{
    if (dynamic_cast<const ESyntaxRefused*>(&error))
        return StoreOutcome::SyntaxRefused;
    return dynamic_cast<const ERefused*>(&error) ? StoreOutcome::Refused : StoreOutcome::Failed;
}

bool IsWarning(std::uint16_t status)
{
    return (status & 0xF000) == 0xB000; // stored, with something changed
}

bool IsOutOfResources(std::uint16_t status)
{
    return (status & 0xFF00) == 0xA700;
}

// The node can't read the image, or doesn't take its kind.
bool IsForGood(std::uint16_t status)
{
    constexpr std::uint16_t kClassNotSupported = 0x0122;
    return (status & 0xF000) == 0xC000 || (status & 0xFF00) == 0xA900 || status == kClassNotSupported;
}

// Another program may have put another image in place of the listed one.
void CheckFile(const TDicomObject& object, const QString& path, const QString& sopInstanceUID,
    const QString& transferSyntax)
{
    const auto check = [&](const char* name, const QString& found, const QString& expected) {
        if (found != expected)
            throw EAbort(QStringLiteral("File: %1 has invalid %2: %3 (should be %4)")
                             .arg(path, QLatin1String(name), found, expected));
    };
    if (object.Data().HasValue(tag::TransferSyntaxUID))
        check("TransferSyntaxUID", object.GetTransferSyntax(), transferSyntax);
    check("SOPInstanceUID", object.Data().GetString(tag::SOPInstanceUID), sopInstanceUID);
}

// Corrections replace files at any time, and other programs write to them.
bool IsUnchanged(const QString& path, const struct stat& before)
{
    struct stat now = {};
    return ::stat(QFile::encodeName(path).constData(), &now) == 0 && now.st_ino == before.st_ino
        && now.st_dev == before.st_dev && now.st_size == before.st_size
        && now.st_mtim.tv_sec == before.st_mtim.tv_sec && now.st_mtim.tv_nsec == before.st_mtim.tv_nsec;
}

// The transcript gets a log channel of its own, but only while the user has the log written to files, since
// it holds the names of patients.
std::function<void(const QString&, const QString&)> FindTranscriptLog()
{
    const auto log = FindService<ILogMessage>();
    if (!log || !log->WritesFiles())
        return {};
    return [log](const QString& job, QString line) {
        if (!log->WritesFiles())
            return; // the user has switched the files off meanwhile
        constexpr QStringView kFrames = u"\u2550\u2500\u2502\u250C\u2510\u2514\u2518";
        for (char16_t i = 0; i < kFrames.size(); ++i)
            line.replace(QChar(char16_t(0x13 + i)), kFrames[i]);
        log->LogMessage(job, QStringLiteral("DICOM transfers"), line, LogLevel::Information);
    };
}

}

struct OpenedImage
{
    std::unique_ptr<QIODevice> dataset; // stands where the data set begins
    struct stat file = {};              // the state of the file when it was opened
};

TStoreSender::TStoreSender(const TStoreImages& images, std::stop_token stop)
    : m_images(images)
    , m_place(QStringLiteral("%1 Port %2").arg(images.node.host).arg(images.node.port))
    , m_services(TDULProtocol::kDefaultTimeout, std::move(stop))
{
    TAssociateServiceParameters& parameters = m_services.Parameters();
    parameters.node = images.node;
    parameters.node.callingAETitle.truncate(kMaxTitle);
    parameters.node.calledAETitle.truncate(kMaxTitle);
    parameters.maximumPDU = images.maxPDULength;
    const auto onMessage = images.onMessage ? images.onMessage : FindTranscriptLog();
    if (onMessage) {
        const QString jobText =
            QStringLiteral("%1@%2@%3").arg(images.node.calledAETitle, images.node.host).arg(images.node.port);
        m_services.SetOnTrace([=](const QString&, const QString& line) { onMessage(jobText, line); });
    }
}

TStoreSender::~TStoreSender()
{
    CloseAssociation(m_services, m_isBetweenMessages);
}

void TStoreSender::Send(const StoreProgress& progress)
{
    RequestContexts();
    OpenAssociation(m_services);
    QString firstError = CheckContexts();
    for (int i = 0; i < m_images.GetCount(); ++i) {
        const QString path = m_images.GetFilePath(i);
        if (progress && !progress(path, i, m_images.GetCount()))
            return;
        try {
            SendFile(path, i);
            Report(i, StoreOutcome::Stored);
        } catch (const ETransferEnded&) {
            throw;
        } catch (const Exception& error) {
            Report(i, OutcomeOf(error), error.Message());
            LogError(QStringLiteral("DICOM"),
                QStringLiteral("%1 was not sent to %2: %3").arg(path, m_place, error.Message()));
            if (firstError.isEmpty())
                firstError = error.Message();
        }
    }
    if (!firstError.isEmpty())
        throw EAbort(firstError);
}

// Each pair of class and transfer syntax gets a context of its own, so that the node can't choose a syntax
// that the file isn't in.
void TStoreSender::RequestContexts()
{
    std::set<std::pair<QString, QString>> requested;
    const auto request = [&](const QString& sopClass, const QString& syntax) {
        return !requested.emplace(sopClass, syntax).second
            || ConditionSucceeded(m_services.RequestServiceClass(sopClass, {syntax}));
    };
    for (const TStoreItem& item : m_images.Items()) {
        const QString& sopClass = m_images.SOPClasses()[item.sopClassIndex];
        const QString& syntax = m_images.TransferSyntaxes()[item.transferSyntaxIndex];
        if (!sopClass.isEmpty() && !syntax.isEmpty() && !request(sopClass, syntax))
            throw EAbort(
                QStringLiteral("SOP Class %1 and TransferSyntax %2 not Supported!").arg(sopClass, syntax));
    }
    if (requested.empty())
        throw EAbort(QStringLiteral("No requestable Presentation Context available!"));
    // The association may have no room left for these, which are only a help.
    for (const auto& [sopClass, syntax] : std::set(requested))
        if (IsPlain(syntax))
            for (const char* other : kPlainSyntaxes)
                request(sopClass, QLatin1String(other));
}

const PresentationContext* TStoreSender::FindContext(int index) const
{
    const TStoreItem& item = m_images.Items()[index];
    const QString& sopClass = m_images.SOPClasses()[item.sopClassIndex];
    const QString& stored = m_images.TransferSyntaxes()[item.transferSyntaxIndex];
    const auto find = [&](const QString& syntax) -> const PresentationContext* {
        const auto& contexts = m_services.Parameters().accepted;
        const auto context = std::ranges::find_if(contexts, [&](const PresentationContext& candidate) {
            return candidate.abstractSyntax == sopClass && candidate.acceptedSyntax == syntax;
        });
        return context == contexts.end() ? nullptr : &*context;
    };
    const PresentationContext* context = find(stored);
    if (IsPlain(stored))
        for (const char* other : kPlainSyntaxes)
            context = context ? context : find(QLatin1String(other));
    return context;
}

// Answers what is wrong when the node takes some of the images only; these are sent all the same.
QString TStoreSender::CheckContexts() const
{
    const auto images = std::views::iota(0, m_images.GetCount());
    if (m_services.Parameters().accepted.empty()) {
        const QString error = QStringLiteral("No Presentation Contexts accepted!");
        for (const int image : images)
            Report(image, StoreOutcome::SyntaxRefused, error);
        throw EAbort(error);
    }
    if (std::ranges::any_of(images, [this](int image) { return !FindContext(image); }))
        return QStringLiteral("Some Presentation Contexts where not accepted");
    return {};
}

void TStoreSender::Report(int index, StoreOutcome outcome, const QString& error) const
{
    if (m_images.onOutcome)
        m_images.onOutcome(index, outcome, error);
}

// Peers break off when a data set has an odd length or another encoding than was agreed on: it is written
// anew then.
std::unique_ptr<OpenedImage> TStoreSender::Open(int index, const QString& transferSyntax) const
{
    const QString path = m_images.GetFilePath(index);
    const TStoreItem& item = m_images.Items()[index];
    auto image = std::make_unique<OpenedImage>();
    auto file = std::make_unique<QFile>(path);
    if (!file->open(QIODevice::ReadOnly | QIODevice::Unbuffered)
        || ::fstat(file->handle(), &image->file) != 0)
        throw EAbort(QStringLiteral("Could not open File %1!").arg(path));
    DicomReadOptions options;
    options.anyMetaGroup = true;
    TDicomObject object;
    object.LoadFromFile(path, options);
    if (!IsUnchanged(path, image->file)) // otherwise the object may be that of another file
        throw EAbort(QStringLiteral("File %1 was replaced while it was read.").arg(path));
    CheckFile(object, path, item.sopInstanceUID, m_images.TransferSyntaxes()[item.transferSyntaxIndex]);
    if (!object.IsComplete()) // the node would count a part as the whole image, or break off
        throw EAbort(QStringLiteral("File %1 is incomplete.").arg(path));

    const std::optional<std::uint64_t> start = object.GetStoredDataset();
    if (start && object.GetTransferSyntax() == transferSyntax && (file->size() - *start) % 2 == 0) {
        file->seek(*start);
        image->dataset = std::move(file);
        return image;
    }
    auto stream = std::make_unique<TDicomStream>();
    WriteDataset(object.Data(), transferSyntax, *stream);
    stream->seek(0);
    image->dataset = std::move(stream);
    return image;
}

void TStoreSender::OpenNext(int index)
{
    try {
        const PresentationContext* context = index < m_images.GetCount() ? FindContext(index) : nullptr;
        if (context)
            m_next = Open(index, context->acceptedSyntax);
    } catch (const Exception&) {
        // SendFile opens the file again, and reports why it can't.
    }
}

void TStoreSender::SendFile(const QString& path, int index)
{
    const TStoreItem& item = m_images.Items()[index];
    const QString& sopClass = m_images.SOPClasses()[item.sopClassIndex];
    const PresentationContext* context = FindContext(index);
    if (!context)
        throw ESyntaxRefused(
            QStringLiteral("No accepted presentation context found for SOP Class %1 and TransferSyntax %2")
                .arg(sopClass, m_images.TransferSyntaxes()[item.transferSyntaxIndex]));
    std::unique_ptr<OpenedImage> image = std::move(m_next);
    if (!image || !IsUnchanged(path, image->file))
        image = Open(index, context->acceptedSyntax);

    TDimseMessage request(CommandField::StoreRequest);
    request.AnnounceDataSet();
    TDataset& command = request.Command();
    command.SetString(tag::AffectedSOPClassUID, sopClass);
    command.SetString(tag::AffectedSOPInstanceUID, item.sopInstanceUID);
    command.SetInt(tag::Priority, 0); // medium
    command.SetInt(tag::MessageID, m_services.GetNextMessageID());
    command.SetString(tag::MoveOriginatorApplicationEntityTitle, m_services.Parameters().node.callingAETitle);
    command.SetInt(tag::MoveOriginatorMessageID, 0);

    m_isBetweenMessages = false;
    if (!ConditionSucceeded(m_services.SendCommand(context->id, request)))
        throw ETransferEnded(QStringLiteral("Failed to send C-STORE-Request to ") + m_place);
    if (!ConditionSucceeded(m_services.SendDataSet(context->id, *image->dataset)))
        throw ETransferEnded(QStringLiteral("Failed to send Dataset for C-STORE-Request to ") + m_place);
    OpenNext(index + 1); // the node stores this image meanwhile
    TakeAnswer(path);
}

void TStoreSender::TakeAnswer(const QString& path)
{
    const auto answer = m_services.ReceiveCommand(kAnswerLimit);
    if (!answer.message)
        throw ETransferEnded(QStringLiteral("Failed to receive C-STORE-Response from ") + m_place);
    if (answer.message->GetField() != ResponseTo(CommandField::StoreRequest))
        throw ETransferEnded(QStringLiteral("Received unexpected command from ") + m_place);
    m_isBetweenMessages = true;

    const std::optional<std::uint16_t> status = answer.message->GetStatus();
    if (status == 0)
        return;
    if (!status)
        throw EAbort(QStringLiteral("The answer for %1 has no status.").arg(path));
    QString text = QString::asprintf("Failure Status : $%04X", *status);
    if (const QString comment = answer.message->Command().GetString(tag::ErrorComment); !comment.isEmpty())
        text += QStringLiteral(", ") + comment;
    if (IsOutOfResources(*status))
        throw ETransferEnded(text);
    if (IsForGood(*status))
        throw ERefused(text);
    if (!IsWarning(*status))
        throw EAbort(text);
    LogWarning(QStringLiteral("DICOM"),
        QString::asprintf("Warning $%04X for ", *status) + path + QStringLiteral(", stored by ") + m_place);
}
