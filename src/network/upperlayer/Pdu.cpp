#include "network/upperlayer/Pdu.h"

#include <QtEndian>

#include <algorithm>

namespace {

constexpr int kTitleSize = 16;
constexpr int kMaxNameSize = 64;
constexpr int kReservedSize = 32;
constexpr int kPDVHeadSize = 6;
constexpr std::uint32_t kMaxFragment = 1024 * 1024;
constexpr std::uint32_t kSmallestMaximum = 16;

enum ItemType : std::uint8_t
{
    ApplicationContext = 0x10,
    RequestedContext = 0x20,
    AcceptedContext = 0x21,
    AbstractSyntax = 0x30,
    TransferSyntax = 0x40,
    UserInformation = 0x50,
    MaximumLength = 0x51,
    ImplementationClass = 0x52,
    Role = 0x54,
    ImplementationVersion = 0x55
};

template <class Number> QByteArray Bytes(Number number)
{
    QByteArray bytes(sizeof(Number), Qt::Uninitialized);
    qToBigEndian(number, bytes.data());
    return bytes;
}

QByteArray Item(std::uint8_t type, const QByteArray& content)
{
    return char(type) + QByteArray(1, '\0') + Bytes(quint16(content.size())) + content;
}

// An answer must repeat the titles of the request, even empty ones.
QByteArray Title(const AssociatePDU& pdu, const QString& title, const QString& field)
{
    const QByteArray text = title.toLatin1();
    if ((text.isEmpty() && pdu.type == PDUType::AssociateRequest) || text.size() > kTitleSize)
        throw EPDUException(Condition::IllegalServiceParameter, {field});
    return text.leftJustified(kTitleSize, ' ');
}

QByteArray NameItem(std::uint8_t type, const QString& name)
{
    if (name.isEmpty() || name.size() > kMaxNameSize)
        throw EPDUException(Condition::IllegalServiceParameter, {QStringLiteral("name")});
    return Item(type, name.toLatin1());
}

QByteArray ContextItem(PDUType type, const PresentationContext& context)
{
    const QByteArray head =
        char(context.id) + QByteArray(1, '\0') + char(context.result) + QByteArray(1, '\0');
    if (type == PDUType::AssociateAccept)
        return Item(AcceptedContext, head + NameItem(TransferSyntax, context.acceptedSyntax));
    QByteArray syntaxes;
    for (const QString& syntax : context.proposedSyntaxes)
        syntaxes += NameItem(TransferSyntax, syntax);
    return Item(RequestedContext, head + NameItem(AbstractSyntax, context.abstractSyntax) + syntaxes);
}

QByteArray RoleItem(const RoleSelection& role)
{
    const QByteArray uid = role.abstractSyntax.toLatin1();
    return Item(Role, Bytes(quint16(uid.size())) + uid + char(role.scu) + char(role.scp));
}

QByteArray UserInformationItem(const AssociatePDU& pdu)
{
    QByteArray content = Item(MaximumLength, Bytes(quint32(pdu.maximumLength)));
    if (!pdu.implementation.classUID.isEmpty())
        content += NameItem(ImplementationClass, pdu.implementation.classUID);
    if (!pdu.implementation.versionName.isEmpty())
        content += NameItem(ImplementationVersion, pdu.implementation.versionName);
    for (const RoleSelection& role : pdu.roles)
        content += RoleItem(role);
    return Item(UserInformation, content);
}

// Takes fields off the start of what a peer sent. No length leads it outside.
class TPDUReader
{
public:
    TPDUReader(PDUType type, QByteArrayView bytes)
        : m_type(type)
        , m_bytes(bytes)
    {
    }

    bool AtEnd() const { return m_bytes.isEmpty(); }
    QByteArrayView Take(std::uint32_t size)
    {
        if (size > std::uint64_t(m_bytes.size()))
            Fail();
        const QByteArrayView taken = m_bytes.first(size);
        m_bytes = m_bytes.sliced(size);
        return taken;
    }
    template <class Number> Number TakeNumber()
    {
        return qFromBigEndian<Number>(Take(sizeof(Number)).data());
    }
    // Takes a length of 16 bits and as many bytes.
    TPDUReader TakeContent() { return {m_type, Take(TakeNumber<quint16>())}; }

    QByteArrayView TakeRest() { return Take(m_bytes.size()); }
    // A name reaches to the end of its item.
    QString TakeName()
    {
        if (m_bytes.size() > kMaxNameSize)
            Fail();
        return Text(TakeRest());
    }
    QString TakeTitle() { return Text(Take(kTitleSize)); }

    [[noreturn]] void Fail() const { throw EPDUException(Condition::IllFormedPDU, {int(m_type)}); }

private:
    // Some peers fill up with zeros instead of blanks.
    static QString Text(QByteArrayView bytes)
    {
        while (bytes.endsWith(' ') || bytes.endsWith('\0'))
            bytes.chop(1);
        return QString::fromLatin1(bytes);
    }

    PDUType m_type;
    QByteArrayView m_bytes;
};

// Calls the function with the type and the content of each item.
template <class Function> void ForEachItem(TPDUReader& reader, Function function)
{
    while (!reader.AtEnd()) {
        const auto type = reader.TakeNumber<quint8>();
        reader.Take(1);
        TPDUReader content = reader.TakeContent();
        function(type, content);
    }
}

PresentationContext ParseContext(std::uint8_t itemType, TPDUReader& reader)
{
    PresentationContext context;
    context.id = reader.TakeNumber<quint8>();
    reader.Take(1);
    const auto result = ContextResult(reader.TakeNumber<quint8>());
    reader.Take(1);
    if (itemType == AcceptedContext) // in a request the byte has no meaning
        context.result = result;
    if (context.result != ContextResult::Accepted)
        return context; // a refused context has no meaningful syntax
    ForEachItem(reader, [&](std::uint8_t type, TPDUReader& content) {
        if (type == AbstractSyntax)
            context.abstractSyntax = content.TakeName();
        else if (type == TransferSyntax)
            context.proposedSyntaxes += content.TakeName();
    });
    context.proposedSyntaxes.removeAll(QString());
    return context;
}

RoleSelection ParseRole(TPDUReader& reader)
{
    RoleSelection role;
    role.abstractSyntax = reader.TakeContent().TakeName();
    role.scu = reader.TakeNumber<quint8>() == 1;
    role.scp = reader.TakeNumber<quint8>() == 1;
    return role;
}

void ParseUserInformation(TPDUReader& reader, AssociatePDU& pdu)
{
    ForEachItem(reader, [&](std::uint8_t type, TPDUReader& content) {
        if (type == MaximumLength)
            pdu.maximumLength = content.TakeNumber<quint32>();
        else if (type == ImplementationClass)
            pdu.implementation.classUID = content.TakeName();
        else if (type == ImplementationVersion)
            pdu.implementation.versionName = content.TakeName();
        else if (type == Role)
            pdu.roles.push_back(ParseRole(content));
    });
}

std::vector<RoleSelection> RolesOf(
    const std::vector<PresentationContext>& contexts, ContextRole PresentationContext::*role)
{
    std::vector<RoleSelection> roles;
    for (const PresentationContext& context : contexts)
        if (const auto bits = std::uint8_t(context.*role); bits != 0)
            roles.push_back({context.abstractSyntax, (bits & 1) != 0, (bits & 2) != 0});
    return roles;
}

ContextRole RoleOf(const AssociatePDU& pdu, const QString& abstractSyntax)
{
    const auto found = std::ranges::find(pdu.roles, abstractSyntax, &RoleSelection::abstractSyntax);
    if (found == pdu.roles.end())
        return ContextRole::Default;
    if (found->scu == found->scp)
        return ContextRole::Both;
    return found->scu ? ContextRole::SCU : ContextRole::SCP;
}

// What the peer announces as its longest PDU.
std::uint32_t PeerMaximum(const AssociatePDU& pdu)
{
    if (pdu.maximumLength == 0)
        return TAssociateServiceParameters::kNoLimit;
    if (pdu.maximumLength < kSmallestMaximum)
        throw EPDUException(Condition::IllFormedPDU, {int(pdu.type)});
    return pdu.maximumLength;
}

AssociatePDU MakeAssociate(PDUType type, const TAssociateServiceParameters& parameters)
{
    AssociatePDU pdu;
    pdu.type = type;
    pdu.calledAETitle = parameters.node.calledAETitle;
    pdu.callingAETitle = parameters.node.callingAETitle;
    pdu.applicationContext = parameters.applicationContext;
    pdu.contexts = parameters.requested;
    pdu.maximumLength = parameters.maximumPDU;
    pdu.implementation = parameters.implementation;
    return pdu;
}

}

EPDUException::EPDUException(Condition condition, ConditionArguments arguments)
    : Exception(ConditionText(condition, arguments))
    , m_condition(condition)
    , m_arguments(std::move(arguments))
{
}

PDUHead ParsePDUHead(const std::array<char, PDUHead::kSize>& bytes)
{
    return {std::uint8_t(bytes[0]), qFromBigEndian<quint32>(&bytes[2])};
}

AssociatePDU MakeAssociateRequest(const TAssociateServiceParameters& parameters)
{
    AssociatePDU pdu = MakeAssociate(PDUType::AssociateRequest, parameters);
    pdu.roles = RolesOf(parameters.requested, &PresentationContext::proposedRole);
    return pdu;
}

AssociatePDU MakeAssociateAccept(const TAssociateServiceParameters& parameters)
{
    AssociatePDU pdu = MakeAssociate(PDUType::AssociateAccept, parameters);
    pdu.roles = RolesOf(parameters.requested, &PresentationContext::acceptedRole);
    return pdu;
}

QByteArray BuildAssociate(const AssociatePDU& pdu)
{
    QByteArray body = Bytes(quint16(pdu.protocolVersion)) + QByteArray(2, '\0')
        + Title(pdu, pdu.calledAETitle, QStringLiteral("calledAPTitle"))
        + Title(pdu, pdu.callingAETitle, QStringLiteral("callingAPTitle")) + QByteArray(kReservedSize, '\0')
        + NameItem(ApplicationContext, pdu.applicationContext);
    for (const PresentationContext& context : pdu.contexts)
        body += ContextItem(pdu.type, context);
    body += UserInformationItem(pdu);
    return char(pdu.type) + QByteArray(1, '\0') + Bytes(quint32(body.size())) + body;
}

AssociatePDU ParseAssociate(PDUType type, QByteArrayView body)
{
    TPDUReader reader(type, body);
    AssociatePDU pdu;
    pdu.type = type;
    pdu.protocolVersion = reader.TakeNumber<quint16>();
    if ((pdu.protocolVersion & 1) == 0)
        throw EPDUException(
            Condition::UnsupportedProtocol, {pdu.protocolVersion, 1, QStringLiteral("parseAssociate")});
    reader.Take(2);
    pdu.calledAETitle = reader.TakeTitle();
    pdu.callingAETitle = reader.TakeTitle();
    reader.Take(kReservedSize);
    ForEachItem(reader, [&](std::uint8_t item, TPDUReader& content) {
        if (item == ApplicationContext)
            pdu.applicationContext = content.TakeName();
        else if (item == RequestedContext || item == AcceptedContext)
            pdu.contexts.push_back(ParseContext(item, content));
        else if (item == UserInformation)
            ParseUserInformation(content, pdu);
    });
    return pdu;
}

void TakeAssociateAccept(const AssociatePDU& pdu, TAssociateServiceParameters& parameters)
{
    parameters.respondingAETitle = pdu.calledAETitle;
    parameters.peerMaximumPDU = PeerMaximum(pdu);
    parameters.peerImplementation = pdu.implementation;
    parameters.accepted.clear();
    for (const PresentationContext& answer : pdu.contexts) {
        const auto request = std::ranges::find(parameters.requested, answer.id, &PresentationContext::id);
        if (request == parameters.requested.end() || answer.result != ContextResult::Accepted
            || answer.proposedSyntaxes.isEmpty())
            continue;
        if (answer.proposedSyntaxes.size() > 1)
            throw EPDUException(Condition::IllegalTransferSyntaxCount, {int(answer.proposedSyntaxes.size())});
        PresentationContext& context = parameters.accepted.emplace_back(*request);
        context.acceptedSyntax = answer.proposedSyntaxes.first();
        context.acceptedRole = RoleOf(pdu, context.abstractSyntax);
    }
}

void TakeAssociateRequest(const AssociatePDU& pdu, TAssociateServiceParameters& parameters)
{
    parameters.node.calledAETitle = pdu.calledAETitle;
    parameters.node.callingAETitle = pdu.callingAETitle;
    parameters.peerMaximumPDU = PeerMaximum(pdu);
    parameters.peerImplementation = pdu.implementation;
    parameters.requested = pdu.contexts;
    for (PresentationContext& context : parameters.requested)
        context.proposedRole = RoleOf(pdu, context.abstractSyntax);
}

QByteArray BuildShortPDU(PDUType type, std::uint8_t result, std::uint8_t source, std::uint8_t reason)
{
    return char(type) + QByteArray(1, '\0') + Bytes(quint32(4)) + '\0' + char(result) + char(source)
        + char(reason);
}

AssociationRejection ParseRejection(QByteArrayView body)
{
    TPDUReader reader(PDUType::AssociateReject, body);
    reader.Take(1);
    AssociationRejection rejection;
    rejection.result = reader.TakeNumber<quint8>();
    rejection.source = reader.TakeNumber<quint8>();
    rejection.reason = reader.TakeNumber<quint8>();
    return rejection;
}

QByteArray BuildDataHead(const PDV& pdv)
{
    const auto size = quint32(pdv.bytes.size());
    return char(PDUType::Data) + QByteArray(1, '\0') + Bytes(size + kPDVHeadSize) + Bytes(size + 2)
        + char(pdv.contextID) + char((pdv.isData ? 0 : 1) | (pdv.isLast ? 2 : 0));
}

std::vector<PDV> IndexPDVs(QByteArrayView body)
{
    std::vector<PDV> pdvs;
    try {
        for (TPDUReader reader(PDUType::Data, body); !reader.AtEnd();) {
            TPDUReader item(PDUType::Data, reader.Take(reader.TakeNumber<quint32>()));
            const auto contextID = item.TakeNumber<quint8>();
            const auto control = item.TakeNumber<quint8>();
            pdvs.push_back({contextID, (control & 1) == 0, (control & 2) != 0, item.TakeRest()});
        }
    } catch (const EPDUException&) {
        throw EPDUException(Condition::IllFormedPDU, {int(PDUType::Data), int(pdvs.size())});
    }
    return pdvs;
}

std::uint32_t FragmentSize(std::uint32_t peerMaximumPDU)
{
    return std::min(peerMaximumPDU - kPDVHeadSize, kMaxFragment) & ~1U;
}
