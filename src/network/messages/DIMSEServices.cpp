/*
 * Sends and receives DICOM commands and data sets over an association that the base class runs.
 * Contexts are collected with RequestServiceClass before the association is requested. Going out,
 * a command is one piece, while a data set is cut into fragments. Coming in, ReadNextPDV delivers
 * single pieces, ReceivePieces checks them and passes them on until the last, and the public
 * methods make a parsed command or a stream of them. A received command brings the number of its
 * context, which ReceiveDataSet then needs for the data set that follows.
 */
#include "network/messages/DIMSEServices.h"

#include "network/messages/ServiceClasses.h"
#include "network/upperlayer/ProtocolTrace.h"

namespace {

constexpr int kMaxContexts = 128;
// For all pieces of a command together: 32768 bytes still pass, one more ends in FragmentFailed.
constexpr qsizetype kMaxCommand = 32768;

QString Word(const char* text)
{
    return QLatin1String(text);
}

}

std::uint16_t TDIMSEServices::GetNextMessageID()
{
    // 0 means that none was given yet, so it is skipped when the numbers wrap: 65534, 65535, 1.
    m_lastMessageID = m_lastMessageID == 0xFFFF ? 1 : m_lastMessageID + 1;
    return m_lastMessageID;
}

Condition TDIMSEServices::RequestServiceClass(
    const QString& sopClassUID, const QStringList& transferSyntaxes, ContextRole role)
{
    std::vector<PresentationContext>& requested = Parameters().requested;
    PresentationContext context;
    // Context numbers must be odd: the first is 1, the third 5, the 128th 127 * 2 + 1 = 255, the
    // largest that a byte holds. With 128 there already the number would wrap, but the check below
    // refuses the context before it is stored.
    context.id = std::uint8_t(requested.size() * 2 + 1);
    context.abstractSyntax = sopClassUID;
    context.proposedSyntaxes = transferSyntaxes;
    // Empty entries don't count; a list of nothing else is refused like an empty one.
    context.proposedSyntaxes.removeAll(QString());
    context.proposedRole = role;
    if (requested.size() >= kMaxContexts || context.proposedSyntaxes.isEmpty())
        return Report(Condition::ContextError, {Word("RequestServiceClass")});
    requested.push_back(std::move(context));
    return Condition::ServiceNormal;
}

void TDIMSEServices::TraceMessage(
    const QString& direction, const TDimseMessage& message, const QByteArray& bytes) const
{
    if (!IsTraced())
        return;
    const QString title = CommandTitle(message.GetField());
    Trace(TraceBox(direction + u' ' + (title.isEmpty() ? QStringLiteral("(Unsupported Command)") : title),
        DumpBytes(bytes) + ListElements(message.Command())));
}

Condition TDIMSEServices::SendCommand(std::uint8_t contextID, TDimseMessage& message)
{
    const QByteArray bytes = message.GetBytes();
    TraceMessage(QStringLiteral("Outgoing"), message, bytes);
    if (!ConditionSucceeded(WritePDV({contextID, false, true, bytes})))
        return Report(Condition::SendFailed, {Word("unknown"), Word("SendCommand")});
    return Condition::Normal;
}

Condition TDIMSEServices::SendDataSet(std::uint8_t contextID, QIODevice& stream, const SendProgress& progress)
{
    if (const PresentationContext* context = Parameters().GetAcceptedContextByID(contextID);
        context && IsTraced())
        Trace(TraceBox(QStringLiteral("Outgoing DATASET"), DumpDataset(stream, context->acceptedSyntax)));

    const auto fail = [&](const char* reason) {
        return Report(Condition::SendFailed, {Word(reason), Word("SendDataSet")});
    };
    m_fragment.resize(GetFragmentSize());
    const qint64 start = stream.pos();
    const qint64 total = stream.size() - start;
    qint64 sent = 0;
    // With fragments of 16000 bytes, 40000 go as 16000, 16000 and 8000, and 32000 as two, the
    // second marked as last; no empty piece follows. An empty data set fails at the first read.
    do {
        const qint64 count =
            stream.read(m_fragment.data(), std::min<qint64>(m_fragment.size(), total - sent));
        if (count <= 0)
            return fail("file read error");
        sent += count;
        if (!ConditionSucceeded(
                WritePDV({contextID, true, sent == total, QByteArrayView(m_fragment).first(count)})))
            return fail("unknown");
        if (progress && !progress(sent, total))
            return fail("file read error");
    } while (sent < total);
    return Condition::Normal;
}

TDIMSEServices::NextPDV TDIMSEServices::ReadNextPDV(const QDeadlineTimer& limit)
{
    for (;;) {
        // One PDU can bring several PDVs, so those at hand are used up before the network is read
        // again.
        if (const std::optional<PDV> pdv = GetPDV())
            return {Condition::ServiceNormal, *pdv};
        switch (const Condition result = ReadPDU(limit)) {
        case Condition::DataArrived:
            continue;
        case Condition::PeerAborted:
        case Condition::PeerRequestedRelease:
            return {result, {}};
        case Condition::ReadTimeout:
            return {Condition::MessageTimeout, {}};
        default:
            return {Report(Condition::ReadFailed, {Word("ReadNextPDV")}), {}};
        }
    }
}

// All pieces of a command or of a data set. The first one settles the context unless it is known.
Condition TDIMSEServices::ReceivePieces(
    bool isData, std::uint8_t& contextID, const TakePiece& take, QDeadlineTimer limit)
{
    const QString routine = isData ? QStringLiteral("ReceiveDataSet") : QStringLiteral("ReceiveCommand");
    const auto fail = [&](Condition reason, const ConditionArguments& arguments) {
        Report(reason, arguments);
        return Report(Condition::FragmentFailed, {routine});
    };
    for (bool isFirst = true;; isFirst = false) {
        const auto [condition, pdv] = ReadNextPDV(limit);
        // Before the first piece a timeout just means that nothing came, and the caller may wait
        // again. Later it leaves a torn message, which is a failure.
        if (condition == Condition::MessageTimeout && !isFirst)
            return fail(Condition::ReadTimeout, {});
        if (condition != Condition::ServiceNormal)
            return condition;
        // 0 is no valid context number, so it can stand for one that isn't known yet.
        if (contextID == 0)
            contextID = pdv.contextID;
        if (pdv.contextID != contextID)
            return fail(Condition::UnexpectedContext, {pdv.contextID, routine});
        if (pdv.isData != isData)
            return fail(Condition::UnexpectedPDVType, {int(pdv.isData), routine});
        if (!take(pdv.bytes))
            return fail(Condition::ObjectTooLarge, {routine});
        if (pdv.isLast)
            return Condition::ServiceNormal;
        // The caller's limit was for the first piece; each later one gets the normal timeout anew.
        limit = GetTimeout();
    }
}

TDIMSEServices::ReceivedCommand TDIMSEServices::ReceiveAnyCommand(const QDeadlineTimer& limit)
{
    ReceivedCommand received;
    QByteArray bytes;
    const auto take = [&](QByteArrayView piece) {
        bytes += piece;
        return bytes.size() <= kMaxCommand;
    };
    received.condition = ReceivePieces(false, received.contextID, take, limit);
    if (received.condition != Condition::ServiceNormal)
        return received;
    try {
        received.message = std::make_unique<TDimseMessage>(bytes);
    } catch (const Exception&) {
        received.condition = Report(Condition::CommandParseFailed, {Word("ReceiveCommand")});
        return received;
    }
    TraceMessage(QStringLiteral("Incomming"), *received.message, bytes);
    return received;
}

TDIMSEServices::ReceivedCommand TDIMSEServices::ReceiveCommand(const QDeadlineTimer& limit)
{
    ReceivedCommand received = ReceiveAnyCommand(limit);
    if (!received.message)
        return received;
    const PresentationContext* context = Parameters().GetAcceptedContextByID(received.contextID);
    const CommandField field = received.message->GetField();
    // The context is tested first because the last test reads it. An empty title means a command
    // that CommandTitle doesn't know.
    if (!context || CommandTitle(field).isEmpty() || !IsCommandPermitted(context->abstractSyntax, field)) {
        received.condition = Report(Condition::UnsupportedCommand, {int(field), Word("ReceiveCommand")});
        // Keeps the rule that a message comes with ServiceNormal alone; the context number stays
        // in the answer.
        received.message.reset();
    }
    return received;
}

Condition TDIMSEServices::ReceiveDataSet(
    std::uint8_t contextID, const TakePiece& take, const QDeadlineTimer& limit)
{
    return ReceivePieces(true, contextID, take, limit);
}

TDIMSEServices::ReceivedDataSet TDIMSEServices::ReceiveDataSet(
    std::uint8_t contextID, const QDeadlineTimer& limit)
{
    ReceivedDataSet received;
    // Starts in memory and moves to a temporary file when it grows past its limit; a failed write
    // ends the receiving.
    auto stream = std::make_unique<TDicomStream>();
    received.condition = ReceiveDataSet(
        contextID,
        [&](QByteArrayView piece) { return stream->write(piece.data(), piece.size()) == piece.size(); },
        limit);
    if (received.condition != Condition::ServiceNormal)
        return received;
    // Writing left the position at the end; the caller gets the stream at its start.
    stream->seek(0);
    if (const PresentationContext* context = Parameters().GetAcceptedContextByID(contextID);
        context && IsTraced())
        Trace(TraceBox(QStringLiteral("Incomming DATASET"), DumpDataset(*stream, context->acceptedSyntax)));
    received.stream = std::move(stream);
    return received;
}
