// The commands that DICOM nodes send each other, each with or without a data set behind it.
#pragma once

#include "foundation/dicom/DicomObject.h"

enum class CommandField : std::uint16_t
{
    StoreRequest = 0x0001,
    GetRequest = 0x0010,
    FindRequest = 0x0020,
    MoveRequest = 0x0021,
    EchoRequest = 0x0030,
    EventReportRequest = 0x0100,
    NGetRequest = 0x0110,
    NSetRequest = 0x0120,
    NActionRequest = 0x0130,
    NCreateRequest = 0x0140,
    NDeleteRequest = 0x0150,
    CancelRequest = 0x0FFF
};

// Of a response, which has the field of its request and this bit.
inline constexpr std::uint16_t kResponseBit = 0x8000;
constexpr CommandField ResponseTo(CommandField request)
{
    return CommandField(std::uint16_t(request) | kResponseBit);
}

// "C-STORE REQUEST"; empty for a field that no command has.
QString CommandTitle(CommandField field);

// The elements of a command set.
namespace command {
inline constexpr DicomTag AffectedSOPClassUID = 0x00000002;
inline constexpr DicomTag RequestedSOPClassUID = 0x00000003;
inline constexpr DicomTag Field = 0x00000100;
inline constexpr DicomTag MessageID = 0x00000110;
inline constexpr DicomTag MessageIDBeingRespondedTo = 0x00000120;
inline constexpr DicomTag MoveDestination = 0x00000600;
inline constexpr DicomTag Priority = 0x00000700; // 0 medium, 1 high, 2 low
inline constexpr DicomTag DataSetType = 0x00000800;
inline constexpr DicomTag Status = 0x00000900;
inline constexpr DicomTag OffendingElement = 0x00000901;
inline constexpr DicomTag ErrorComment = 0x00000902;
inline constexpr DicomTag ErrorID = 0x00000903;
inline constexpr DicomTag AffectedSOPInstanceUID = 0x00001000;
inline constexpr DicomTag RequestedSOPInstanceUID = 0x00001001;
inline constexpr DicomTag EventTypeID = 0x00001002;
inline constexpr DicomTag AttributeIdentifierList = 0x00001005;
inline constexpr DicomTag ActionTypeID = 0x00001008;
inline constexpr DicomTag RemainingSubOperations = 0x00001020;
inline constexpr DicomTag CompletedSubOperations = 0x00001021;
inline constexpr DicomTag FailedSubOperations = 0x00001022;
inline constexpr DicomTag WarningSubOperations = 0x00001023;
inline constexpr DicomTag MoveOriginatorAETitle = 0x00001030;
inline constexpr DicomTag MoveOriginatorMessageID = 0x00001031;
}

// A command. Its values are set and read by their tags: message.Command().SetString(command::...).
class TDimseMessage
{
public:
    explicit TDimseMessage(CommandField field);
    // As received. Raises EDicomException for bytes that are no command.
    explicit TDimseMessage(const QByteArray& bytes);

    CommandField GetField() const { return CommandField(Command().GetInt(command::Field)); }
    bool IsResponse() const { return (std::uint16_t(GetField()) & kResponseBit) != 0; }
    std::optional<std::uint16_t> GetStatus() const; // nothing when the peer sent none

    // A data set follows.
    bool HasDataSet() const;
    void AnnounceDataSet() { Command().SetInt(command::DataSetType, 0); }

    // The attributes that a request asks for.
    void SetAttributeIdentifiers(std::span<const DicomTag> tags);

    TDataset& Command() { return m_object.Data(); }
    const TDataset& Command() const { return m_object.Data(); }
    QByteArray GetBytes();

private:
    TDicomObject m_object;
};

// An answer to the request, without a data set.
std::unique_ptr<TDimseMessage> MakeResponse(const TDimseMessage& request, std::uint16_t status);
