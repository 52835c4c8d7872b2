#pragma once

#include "network/messages/DicomStream.h"
#include "network/messages/Message.h"
#include "network/upperlayer/DULProtocol.h"

// What every DICOM client works with: an association and the messages on it.
//
//     TDIMSEServices services;
//     services.Parameters().node = node;
//     services.RequestServiceClass(sopClass, syntaxes);
//     if (services.RequestAssociation() == Condition::Normal) ...
//
// The limits below are those of the wait for the first byte: MessageTimeout when none has come, and another
// call goes on waiting. PeerRequestedRelease counts as a success, but brings no message.
class TDIMSEServices : public TDULProtocol
{
public:
    using TDULProtocol::TDULProtocol;

    // The numbers begin at 1, and begin again after 65535.
    std::uint16_t GetNextMessageID();

    // Adds a context to what the association will ask for: ServiceNormal, or ContextError when no syntax is
    // given or 128 contexts are there already.
    Condition RequestServiceClass(const QString& sopClassUID, const QStringList& transferSyntaxes,
        ContextRole role = ContextRole::Default);

    // Answers Normal when the command was sent.
    Condition SendCommand(std::uint8_t contextID, TDimseMessage& message);

    // Called after each piece; false ends the sending.
    using SendProgress = std::function<bool(qint64 sent, qint64 total)>;
    // Sends what lies between the position of the stream and its end. An empty data set is an error.
    Condition SendDataSet(std::uint8_t contextID, QIODevice& stream, const SendProgress& progress = {});

    struct ReceivedCommand
    {
        Condition condition = Condition::ServiceNormal;
        std::unique_ptr<TDimseMessage> message; // null unless the condition is ServiceNormal
        std::uint8_t contextID = 0;
    };
    ReceivedCommand ReceiveCommand(const QDeadlineTimer& limit = QDeadlineTimer::Forever);
    // Receives commands, too, that their context doesn't permit, or whose context was not accepted.
    ReceivedCommand ReceiveAnyCommand(const QDeadlineTimer& limit = QDeadlineTimer::Forever);

    struct ReceivedDataSet
    {
        Condition condition = Condition::ServiceNormal;
        std::unique_ptr<TDicomStream> stream; // at its start; null unless the condition is ServiceNormal
    };
    ReceivedDataSet ReceiveDataSet(
        std::uint8_t contextID, const QDeadlineTimer& limit = QDeadlineTimer::Forever);
    // Hands the pieces over as they come. False ends the receiving: FragmentFailed.
    using TakePiece = std::function<bool(QByteArrayView)>;
    Condition ReceiveDataSet(
        std::uint8_t contextID, const TakePiece& take, const QDeadlineTimer& limit = QDeadlineTimer::Forever);

private:
    struct NextPDV
    {
        Condition condition;
        PDV pdv;
    };
    NextPDV ReadNextPDV(const QDeadlineTimer& limit);
    Condition ReceivePieces(
        bool isData, std::uint8_t& contextID, const TakePiece& take, QDeadlineTimer limit);
    void TraceMessage(const QString& direction, const TDimseMessage& message, const QByteArray& bytes) const;

    std::uint16_t m_lastMessageID = 0;
    QByteArray m_fragment;
};
