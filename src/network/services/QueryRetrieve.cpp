#include "network/services/QueryRetrieve.h"

#include "foundation/texts/Texts.h"
#include "network/services/OpenAssociation.h"

using namespace std::chrono_literals;

namespace {

constexpr int kMaxTitle = 16;
constexpr std::chrono::seconds kSilence = 40s; // of a node that searches

constexpr std::uint16_t kPending = 0xFF00;
constexpr std::uint16_t kPendingWithoutSomeKeys = 0xFF01;
constexpr std::uint16_t kUnknownDestination = 0xA801;
constexpr std::uint16_t kSomeFailed = 0xB000;

QString FindClass(QueryModel model)
{
    return model == QueryModel::PatientRoot ? QStringLiteral("1.2.840.10008.5.1.4.1.2.1.1")
                                            : QStringLiteral("1.2.840.10008.5.1.4.1.2.2.1");
}

QString MoveClass(QueryModel model)
{
    return model == QueryModel::PatientRoot ? QStringLiteral("1.2.840.10008.5.1.4.1.2.1.2")
                                            : QStringLiteral("1.2.840.10008.5.1.4.1.2.2.2");
}

bool IsPending(std::uint16_t status)
{
    return status == kPending || status == kPendingWithoutSomeKeys;
}

// One request and its answers.
class NodeTalk
{
public:
    NodeTalk(const DicomNode& node, std::stop_token stop)
        : m_services(TDULProtocol::kDefaultTimeout, std::move(stop))
    {
        m_services.Parameters().node = node;
        m_services.Parameters().node.callingAETitle.truncate(kMaxTitle);
        m_services.Parameters().node.calledAETitle.truncate(kMaxTitle);
    }
    ~NodeTalk() { CloseAssociation(m_services, m_isBetweenMessages); }

    // Raises the text, with the name of the node as its first part.
    template <class... Parts> [[noreturn]] void Fail(text::Number text, const Parts&... parts) const
    {
        throw EAbort(Text(text).arg(m_services.Parameters().node.calledAETitle, parts...));
    }
    // With the status and what the node itself says of it.
    [[noreturn]] void FailWithStatus(text::Number text, const TDimseMessage& answer) const
    {
        const QString comment = answer.Command().GetString(tag::ErrorComment);
        const QString status = QString::asprintf("%04X", answer.GetStatus().value_or(0));
        Fail(text, comment.isEmpty() ? status : status + QStringLiteral(", ") + comment);
    }

    void Open(const QStringList& sopClasses)
    {
        for (const QString& sopClass : sopClasses)
            m_services.RequestServiceClass(sopClass,
                {QLatin1String(syntax::ImplicitLittleEndian), QLatin1String(syntax::ExplicitLittleEndian),
                    QLatin1String(syntax::ExplicitBigEndian)});
        switch (m_services.RequestAssociation()) {
        case Condition::Normal:
            return;
        case Condition::Rejected:
            throw EAbort(RejectionText(m_services.Parameters()));
        case Condition::ReadTimeout:
            throw EAbort(SilenceText(m_services.Parameters()));
        default: {
            const DicomNode& node = m_services.Parameters().node;
            Fail(text::NodeUnreachable, node.host, QString::number(node.port));
        }
        }
    }
    const DicomImplementation& GetPeer() const { return m_services.Parameters().peerImplementation; }

    // False when the node doesn't take requests of this class.
    bool Send(const QString& sopClass, TDimseMessage& request, TDataset& identifiers)
    {
        const PresentationContext* context = m_services.Parameters().FindAcceptedContext(sopClass);
        if (!context)
            return false;
        m_contextID = context->id;
        m_syntax = context->acceptedSyntax;
        request.AnnounceDataSet();
        request.Command().SetString(tag::AffectedSOPClassUID, sopClass);
        request.Command().SetInt(tag::MessageID, m_services.GetNextMessageID());
        request.Command().SetInt(tag::Priority, 0); // medium
        TDicomStream stream;
        WriteDataset(identifiers, m_syntax, stream);
        stream.seek(0);
        m_isBetweenMessages = false;
        if (!ConditionSucceeded(m_services.SendCommand(m_contextID, request))
            || !ConditionSucceeded(m_services.SendDataSet(m_contextID, stream)))
            throw EAbort(StrangerText(m_services.Parameters()));
        return true;
    }

    std::unique_ptr<TDimseMessage> TakeAnswer(CommandField request, const QDeadlineTimer& limit)
    {
        auto answer = m_services.ReceiveCommand(limit);
        if (answer.condition == Condition::MessageTimeout)
            Fail(text::NodeStoppedAnswering);
        if (!answer.message && !m_hasAnswered)
            throw EAbort(StrangerText(m_services.Parameters()));
        if (!answer.message)
            Fail(text::NodeBrokeOff);
        m_hasAnswered = true;
        const std::optional<std::uint16_t> status = answer.message->GetStatus();
        if (answer.message->GetField() != ResponseTo(request) || !status)
            Fail(text::AnswerUnreadable);
        m_isBetweenMessages = !IsPending(*status) && !answer.message->HasDataSet();
        return std::move(answer.message);
    }

    // What follows an answer.
    void TakeData(const std::function<void(const TDataset&)>& take)
    {
        const auto data = m_services.ReceiveDataSet(m_contextID, kSilence);
        if (data.condition == Condition::MessageTimeout)
            Fail(text::NodeStoppedAnswering);
        if (!data.stream)
            Fail(text::NodeBrokeOff);
        if (!take)
            return;
        TDicomObject object;
        DicomReadOptions options;
        options.loadPixelData = true; // of icons
        options.transferSyntax = m_syntax;
        object.LoadFromStream(*data.stream, options);
        if (!object.GetReadError().isEmpty())
            Fail(text::AnswerUnreadable);
        take(object.Data());
    }
    // The last answer has been read with all that belongs to it.
    void End() { m_isBetweenMessages = true; }

private:
    TDIMSEServices m_services;
    std::uint8_t m_contextID = 0;
    QString m_syntax;
    bool m_isBetweenMessages = true;
    bool m_hasAnswered = false;
};

// Nodes leave out the numbers that they don't know, and those that no longer change.
MoveCounts CountsOf(const TDimseMessage& answer, const MoveCounts& before)
{
    const TDataset& values = answer.Command();
    const auto read = [&](DicomTag tag, int missing) {
        return static_cast<int>(values.GetInt(tag, missing));
    };
    return {.remaining = read(tag::NumberOfRemainingSuboperations, 0),
        .completed = read(tag::NumberOfCompletedSuboperations, before.completed),
        .failed = read(tag::NumberOfFailedSuboperations, before.failed),
        .warning = read(tag::NumberOfWarningSuboperations, before.warning)};
}

}

void FindOnNode(const DicomNode& node, QueryModel model, const MakeRequest& makeRequest,
    const std::function<void(const TDataset& answer)>& onAnswer, std::stop_token stop)
{
    NodeTalk talk(node, stop);
    talk.Open({FindClass(model)});
    TDimseMessage request(CommandField::FindRequest);
    if (!talk.Send(FindClass(model), request, *makeRequest(talk.GetPeer())))
        talk.Fail(text::NodeCannotSearch);

    while (!stop.stop_requested()) {
        const auto answer = talk.TakeAnswer(CommandField::FindRequest, kSilence);
        const bool isLast = !IsPending(*answer->GetStatus());
        if (answer->HasDataSet())
            talk.TakeData(isLast ? nullptr : onAnswer);
        if (!isLast)
            continue;
        talk.End();
        if (answer->GetStatus() != 0)
            talk.FailWithStatus(text::SearchRefused, *answer);
        return;
    }
}

void MoveFromNode(const DicomNode& node, QueryModel model, TDataset& identifiers,
    const std::function<void(const MoveCounts&)>& notify, std::stop_token stop)
{
    NodeTalk talk(node, stop);
    talk.Open({MoveClass(model), FindClass(model)});
    TDimseMessage request(CommandField::MoveRequest);
    request.Command().SetString(tag::MoveDestination, node.callingAETitle.left(kMaxTitle));
    if (!talk.Send(MoveClass(model), request, identifiers))
        talk.Fail(text::NodeCannotSend);

    MoveCounts counts;
    while (!stop.stop_requested()) {
        // Before the first image a node may have to fetch it from tape.
        const auto answer = talk.TakeAnswer(CommandField::MoveRequest, QDeadlineTimer::Forever);
        counts = CountsOf(*answer, counts);
        notify(counts);
        if (answer->HasDataSet())
            talk.TakeData(nullptr); // the images that failed
        const std::uint16_t status = *answer->GetStatus();
        if (IsPending(status))
            continue;
        talk.End();
        if (status == kUnknownDestination)
            talk.Fail(text::NodeKnowsNotDestination, node.callingAETitle);
        if (counts.failed > 0 && (status == 0 || status == kSomeFailed))
            talk.Fail(text::RetrieveMissesImages, QString::number(counts.failed),
                QString::number(counts.completed + counts.failed + counts.warning));
        if (status != 0 && (status != kSomeFailed || counts.warning == 0))
            talk.FailWithStatus(text::RetrieveIncomplete, *answer);
        if (answer->Command().HasValue(tag::NumberOfCompletedSuboperations)
            && counts.completed + counts.warning == 0)
            talk.Fail(text::NodeSentNothing);
        return;
    }
}
