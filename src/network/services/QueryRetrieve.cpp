#include "network/services/QueryRetrieve.h"

#include "foundation/texts/Texts.h"
#include "network/NetworkTexts.h"
#include "network/services/Arrivals.h"
#include "network/services/OpenAssociation.h"

using namespace std::chrono_literals;

namespace {

constexpr int kMaxTitle = 16;
constexpr std::chrono::seconds kSilence = 40s; // how long a node may search without an answer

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
        // Some archives take the lengths for attributes, and look for them in a file of each study.
        WriteDataset(identifiers, m_syntax, stream, {.groupLengths = false});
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

    // Reads the data set that follows an answer.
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
        options.loadPixelData = true; // an answer may hold icons
        options.transferSyntax = m_syntax;
        object.LoadFromStream(*data.stream, options);
        if (!object.GetReadError().isEmpty())
            Fail(text::AnswerUnreadable);
        take(object.Data());
    }
    // The last answer was read with its data set, so that the association can be closed politely.
    void End() { m_isBetweenMessages = true; }

private:
    TDIMSEServices m_services;
    std::uint8_t m_contextID = 0;
    QString m_syntax;
    bool m_isBetweenMessages = true;
    bool m_hasAnswered = false;
};

// The number of the status, with what the node itself says of it.
QString StatusText(const TDimseMessage& answer)
{
    const QString comment = answer.Command().GetString(tag::ErrorComment);
    const QString status = QString::asprintf("%04X", answer.GetStatus().value_or(0));
    return comment.isEmpty() ? status : status + QStringLiteral(", ") + comment;
}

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
            talk.Fail(text::SearchRefused, StatusText(*answer));
        return;
    }
}

namespace {

struct NodeLevel
{
    const char* name;
    DicomTag key;
};
constexpr NodeLevel kLevels[] = {{"PATIENT", tag::PatientID}, {"STUDY", tag::StudyInstanceUID},
    {"SERIES", tag::SeriesInstanceUID}, {"IMAGE", tag::SOPInstanceUID}};

// What names a patient, study, series or image: the keys of its level and of those above.
struct NodeKeys
{
    int level = 0;
    std::array<QString, std::size(kLevels)> values = {};

    static NodeKeys Of(const TDataset& identifiers)
    {
        NodeKeys keys;
        const QString name = identifiers.GetString(tag::QueryRetrieveLevel);
        for (int i = 0; i < std::ssize(kLevels); ++i) {
            keys.values[i] = identifiers.GetString(kLevels[i].key);
            if (name == QLatin1String(kLevels[i].name))
                keys.level = i;
        }
        return keys;
    }
    std::unique_ptr<TDataset> MakeDataset() const
    {
        auto identifiers = std::make_unique<TDataset>();
        identifiers->SetString(tag::QueryRetrieveLevel, QLatin1String(kLevels[level].name));
        for (int i = 0; i <= level; ++i)
            if (i == level || !values[i].isEmpty())
                identifiers->SetString(kLevels[i].key, values[i]);
        return identifiers;
    }
};

// One request that images be sent, and what comes of it.
class NodeMove
{
public:
    using Notify = std::function<void(const MoveCounts&)>;

    NodeMove(const DicomNode& node, QueryModel model, Notify notify, std::stop_token stop)
        : m_node(node)
        , m_model(model)
        , m_notify(std::move(notify))
        , m_stop(std::move(stop))
    {
    }

    void Run(TDataset& identifiers)
    {
        m_studies = identifiers.GetString(tag::StudyInstanceUID).split(u'\\', Qt::SkipEmptyParts);
        std::unique_ptr<TDimseMessage> answer;
        try {
            answer = Request(identifiers, m_notify);
        } catch (const EAbort& error) {
            throw EAbort(error.Message() + HowManyCame());
        }
        if (!answer)
            return; // stopped
        const std::uint16_t status = *answer->GetStatus();
        const MoveCounts& counts = m_counts;
        const bool isWhole =
            counts.failed == 0 && (status == 0 || (status == kSomeFailed && counts.warning > 0));
        if (!isWhole && m_arrivals.IsDiskFull())
            CheckStore();
        if (counts.failed > 0 && (status == 0 || status == kSomeFailed))
            FailForMissing(counts);
        if (!isWhole)
            return GivenUp(identifiers, StatusText(*answer));
        if (answer->Command().HasValue(tag::NumberOfCompletedSuboperations)
            && counts.completed + counts.warning == 0)
            Fail(text::NodeSentNothing);
        // Many a node knows this workstation's title with the address of another computer, and sends the
        // images there.
        if (TArrivals::GetPort() != 0 && counts.completed > 0 && !HasArrived())
            Fail(text::NothingArrived, m_node.callingAETitle);
        if (TArrivals::GetPort() != 0 && m_arrivals.CountImages(m_studies) < m_promised)
            FetchRest(identifiers, StatusText(*answer));
    }

private:
    template <class... Parts> [[noreturn]] void Fail(text::Number text, const Parts&... parts) const
    {
        throw EAbort(Text(text).arg(m_node.calledAETitle, parts...));
    }
    // Only images of the wanted studies count, as other nodes may send some at the same time.
    bool HasArrived() const { return m_arrivals.CountImages(m_studies) > 0; }
    // To be told when a retrieve ends early: in the image database its studies look whole.
    QString HowManyCame() const
    {
        const int total = m_lastCounts.GetTotal();
        return total == 0
            ? QString()
            : u' ' + Text(text::ImagesCame).arg(m_lastCounts.completed + m_lastCounts.warning).arg(total);
    }

    // The last answer of the node; null when it was stopped.
    std::unique_ptr<TDimseMessage> Request(TDataset& identifiers, const Notify& notify = {})
    {
        NodeTalk talk(m_node, m_stop);
        talk.Open({MoveClass(m_model), FindClass(m_model)});
        TDimseMessage request(CommandField::MoveRequest);
        request.Command().SetString(tag::MoveDestination, m_node.callingAETitle.left(kMaxTitle));
        if (!talk.Send(MoveClass(m_model), request, identifiers))
            talk.Fail(text::NodeCannotSend);

        m_counts = {};
        while (!m_stop.stop_requested()) {
            // There is no limit, since a node may have to fetch the first image from tape.
            auto answer = talk.TakeAnswer(CommandField::MoveRequest, QDeadlineTimer::Forever);
            m_counts = CountsOf(*answer, m_counts);
            if (m_counts.GetTotal() > 0) // the last answer of many a node has only zeros
                m_lastCounts = m_counts;
            m_promised = std::max(m_promised, m_counts.GetTotal());
            if (notify)
                notify(m_counts);
            if (answer->HasDataSet())
                talk.TakeData(nullptr); // the data set only lists the images that failed
            if (IsPending(*answer->GetStatus()))
                continue;
            talk.End();
            if (answer->GetStatus() == kUnknownDestination)
                talk.Fail(text::NodeKnowsNotDestination, m_node.callingAETitle);
            return answer;
        }
        return nullptr;
    }

    [[noreturn]] void FailForMissing(const MoveCounts& counts) const
    {
        CheckStore();
        Fail(text::RetrieveMissesImages, QString::number(counts.failed), QString::number(counts.GetTotal()));
    }
    // Raises the true reason when images came, but couldn't be stored here.
    void CheckStore() const
    {
        if (const QString fault = m_arrivals.GetFault(m_studies); !fault.isEmpty())
            throw EAbort(Text(text::NotStoredHere).arg(m_node.calledAETitle, fault) + HowManyCame());
    }

    // Many a node gives up at the first image that it can't send. The others are asked for one by one.
    void GivenUp(const TDataset& identifiers, const QString& status)
    {
        FailUnlessReached(m_arrivals, status);
        std::vector<NodeKeys> images;
        if (m_arrivals.HasCaller())
            CollectImages(NodeKeys::Of(identifiers), images);
        if (images.size() < 2) {
            CheckStore();
            throw EAbort(Text(text::RetrieveIncomplete).arg(m_node.calledAETitle, status) + HowManyCame());
        }
        FetchMissing(std::move(images), status, false);
    }

    // Some a node calls it a success when it has sent a part. Only its list tells what is missing: others
    // count an image twice.
    void FetchRest(const TDataset& identifiers, const QString& status)
    {
        std::vector<NodeKeys> images;
        try {
            CollectImages(NodeKeys::Of(identifiers), images);
        } catch (const EAbort&) { // it doesn't tell what there is
            return;
        }
        if (!images.empty())
            FetchMissing(std::move(images), status, true);
    }

    // A node that has succeeded may have sent the listed slices as one image. It sends that again, then.
    void FetchMissing(std::vector<NodeKeys> images, const QString& status, bool hasSucceeded)
    {
        const int count = static_cast<int>(images.size());
        QSet<QString> listed;
        for (const NodeKeys& image : images)
            listed.insert(image.values.back());
        std::erase_if(images, [came = m_arrivals.GetImages()](const NodeKeys& image) {
            return came.contains(image.values.back());
        });
        const int missing = static_cast<int>(images.size());
        MoveCounts counts{.remaining = missing, .completed = count - missing};
        const TArrivals arrivals; // begins anew: the caller so far may have been another node
        for (const NodeKeys& image : images) {
            m_notify(counts);
            const QSet<QString> before = m_arrivals.GetImages();
            const TArrivals sent;
            const auto answer = Request(*image.MakeDataset());
            if (!answer)
                return; // stopped
            const bool hasCome = m_arrivals.GetImages().contains(image.values.back());
            if (hasSucceeded && !hasCome && !sent.GetImages().isEmpty()
                && before.contains(sent.GetImages())) {
                // It hasn't joined the slices when it sends a listed one, whatever it is asked for.
                if (listed.intersects(sent.GetImages()))
                    counts.failed += std::exchange(counts.remaining, 0);
                else
                    counts = {.completed = count};
                break;
            }
            --counts.remaining;
            ++(hasCome ? counts.completed : counts.failed);
            m_lastCounts = counts; // in place of the counts of the single image
            if (m_arrivals.IsDiskFull())
                CheckStore();
            if (!HasArrived())
                FailUnlessReached(arrivals, status);
        }
        m_notify(counts);
        if (counts.failed > 0)
            FailForMissing(counts);
    }

    // When nobody has called here, the node knows another address or port, and won't send anything else
    // either.
    void FailUnlessReached(const TArrivals& since, const QString& status) const
    {
        if (TArrivals::GetPort() != 0 && !since.HasCaller())
            Fail(text::NoneSent, status, m_node.callingAETitle, QString::number(TArrivals::GetPort()));
    }

    void CollectImages(const NodeKeys& above, std::vector<NodeKeys>& images) const
    {
        if (above.level == std::ssize(kLevels) - 1)
            return images.push_back(above);
        NodeKeys below = above;
        below.values[++below.level].clear();
        std::vector<NodeKeys> found;
        FindOnNode(
            m_node, m_model, [&](const DicomImplementation&) { return below.MakeDataset(); },
            [&](const TDataset& answer) {
                found.push_back(below);
                found.back().values[below.level] = answer.GetString(kLevels[below.level].key);
            },
            m_stop);
        for (const NodeKeys& keys : found)
            CollectImages(keys, images);
    }

    const DicomNode& m_node;
    const QueryModel m_model;
    const Notify m_notify;
    const std::stop_token m_stop;
    const TArrivals m_arrivals;
    QStringList m_studies; // the studies that were asked for
    MoveCounts m_counts;
    MoveCounts m_lastCounts;
    int m_promised = 0; // the most images that the node has counted
};

}

void MoveFromNode(const DicomNode& node, QueryModel model, TDataset& identifiers,
    const std::function<void(const MoveCounts&)>& notify, std::stop_token stop)
{
    NodeMove(node, model, notify, std::move(stop)).Run(identifiers);
}
