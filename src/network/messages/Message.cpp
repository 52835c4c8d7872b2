/*
 * Builds, parses and names DICOM commands. A message is made from a field for sending or from
 * received bytes, and GetBytes turns it into bytes again, in Implicit VR Little Endian both ways,
 * as the standard demands for commands. MakeResponse derives an answer from a request, and
 * CommandTitle gives the readable names and tells known commands from unknown ones.
 */
#include "network/messages/Message.h"

#include "foundation/dicom/ByteOrder.h"

#include <QBuffer>

#include <algorithm>

namespace {

// The value that DICOM reserves for a command without a data set; a different one announces that a
// data set follows.
constexpr int kNoDataSet = 0x0101;

struct CommandName
{
    CommandField request;
    const char* name;
};
constexpr CommandName kCommandNames[] = {
    {CommandField::StoreRequest, "C-STORE"},
    {CommandField::GetRequest, "C-GET"},
    {CommandField::FindRequest, "C-FIND"},
    {CommandField::MoveRequest, "C-MOVE"},
    {CommandField::EchoRequest, "C-ECHO"},
    {CommandField::EventReportRequest, "N-EVENT-REPORT"},
    {CommandField::NGetRequest, "N-GET"},
    {CommandField::NSetRequest, "N-SET"},
    {CommandField::NActionRequest, "N-ACTION"},
    {CommandField::NCreateRequest, "N-CREATE"},
    {CommandField::NDeleteRequest, "N-DELETE"},
    {CommandField::CancelRequest, "C-CANCEL"},
};

}

QString CommandTitle(CommandField field)
{
    // The table has requests only; responses are matched through ResponseTo. C-CANCEL has no
    // response in DICOM, so that value counts as unknown.
    const auto* found = std::ranges::find_if(kCommandNames,
        [&](const CommandName& name) { return name.request == field || ResponseTo(name.request) == field; });
    if (found == std::end(kCommandNames) || field == ResponseTo(CommandField::CancelRequest))
        return {};
    return QLatin1String(found->name)
        + (found->request == field ? QStringLiteral(" REQUEST") : QStringLiteral(" RESPONSE"));
}

TDimseMessage::TDimseMessage(CommandField field)
{
    Command().SetInt(tag::CommandField, std::uint16_t(field));
    // Whoever lets a data set follow must change this, or the receiver won't expect one.
    Command().SetInt(tag::CommandDataSetType, kNoDataSet);
}

TDimseMessage::TDimseMessage(const QByteArray& bytes)
{
    QBuffer buffer;
    buffer.setData(bytes);
    buffer.open(QIODevice::ReadOnly);
    DicomReadOptions options;
    options.transferSyntax = QLatin1String(syntax::ImplicitLittleEndian);
    m_object.LoadFromStream(buffer, options);
    // Raised in the constructor, so a parsed message without a command field never comes into
    // being.
    if (!Command().HasValue(tag::CommandField))
        throw EDicomException(QStringLiteral("The command has no field."));
}

std::optional<std::uint16_t> TDimseMessage::GetStatus() const
{
    const TElement* status = Command().Find(tag::Status);
    return status ? status->AsInt() : std::nullopt;
}

bool TDimseMessage::HasDataSet() const
{
    // A missing element counts as no data set.
    return Command().GetInt(tag::CommandDataSetType, kNoDataSet) != kNoDataSet;
}

void TDimseMessage::SetAttributeIdentifiers(std::span<const DicomTag> tags)
{
    QByteArray bytes;
    for (const DicomTag tag : tags)
        bytes += TagBytes(tag, false);
    Command().Put(TElement::CreateFromData(tag::AttributeIdentifierList, bytes));
}

QByteArray TDimseMessage::GetBytes()
{
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    DicomWriteOptions options;
    options.newMetaGroup = false;
    m_object.SaveToStreamAs(buffer, QLatin1String(syntax::ImplicitLittleEndian), options);
    return buffer.data();
}

std::unique_ptr<TDimseMessage> MakeResponse(const TDimseMessage& request, std::uint16_t status)
{
    auto response = std::make_unique<TDimseMessage>(ResponseTo(request.GetField()));
    TDataset& command = response->Command();
    // Lets the other side match the answer to its request.
    command.SetInt(tag::MessageIDBeingRespondedTo, request.Command().GetInt(tag::MessageID));
    command.SetInt(tag::Status, status);
    // Copied just when present: a C-FIND request, for instance, has no instance UID.
    for (const DicomTag tag : {tag::AffectedSOPClassUID, tag::AffectedSOPInstanceUID})
        if (request.Command().HasValue(tag))
            command.SetString(tag, request.Command().GetString(tag));
    return response;
}
