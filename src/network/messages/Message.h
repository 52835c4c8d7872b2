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

// The field of a response is that of its request with this bit.
inline constexpr std::uint16_t kResponseBit = 0x8000;
constexpr CommandField ResponseTo(CommandField request)
{
    return CommandField(std::uint16_t(request) | kResponseBit);
}

// "C-STORE REQUEST"; empty for a field that no command has.
QString CommandTitle(CommandField field);

// A command. Its values are set and read by their tags: message.Command().SetString(tag::...).
class TDimseMessage
{
public:
    explicit TDimseMessage(CommandField field);
    // Reads a received command. Raises EDicomException for bytes that are none.
    explicit TDimseMessage(const QByteArray& bytes);

    CommandField GetField() const { return CommandField(Command().GetInt(tag::CommandField)); }
    bool IsResponse() const { return (std::uint16_t(GetField()) & kResponseBit) != 0; }
    std::optional<std::uint16_t> GetStatus() const; // nothing when the peer sent none

    // Whether a data set follows the command.
    bool HasDataSet() const;
    void AnnounceDataSet() { Command().SetInt(tag::CommandDataSetType, 0); }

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
