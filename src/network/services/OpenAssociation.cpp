/*
 * Opens and closes associations for the services and words their failures for the user.
 * OpenAssociation returns only when the node has accepted; every other condition ends in an
 * EAbort, some with a text made from the node and the rejection kept in the parameters.
 * CloseAssociation belongs at the end of good and failed exchanges alike.
 */
#include "network/services/OpenAssociation.h"

#include "foundation/texts/Texts.h"
#include "network/NetworkTexts.h"

void OpenAssociation(TDIMSEServices& services)
{
    const DicomNode& node = services.Parameters().node;
    const QString place = QStringLiteral("%1 Port %2!").arg(node.host).arg(node.port);
    switch (services.RequestAssociation()) {
    case Condition::Normal:
        return;
    case Condition::NotConnected:
        throw EAbort(QStringLiteral("No Response at Node ") + place);
    case Condition::Rejected:
        throw EAbort(
            QStringLiteral("Association Rejected: ") + place + u' ' + RejectionText(services.Parameters()));
    case Condition::ReadTimeout:
        throw EAbort(SilenceText(services.Parameters()));
    case Condition::PeerAborted:
        throw EAbort(QStringLiteral("Peer aborted association!"));
    default:
        throw EAbort(QStringLiteral("Network Error"));
    }
}

QString RejectionText(const TAssociateServiceParameters& parameters)
{
    constexpr std::uint8_t kByProgram = 1;
    constexpr std::uint8_t kUnknownCaller = 3;
    constexpr std::uint8_t kUnknownTitle = 7;
    const AssociationRejection& rejection = parameters.rejection;
    const QString& node = parameters.node.calledAETitle;
    // Reasons are numbered separately for each source, so 3 and 7 have these meanings only
    // together with source 1. Any other pair gets the general text.
    if (rejection.source == kByProgram && rejection.reason == kUnknownCaller)
        return Text(text::NodeKnowsNotUs).arg(node, parameters.node.callingAETitle);
    if (rejection.source == kByProgram && rejection.reason == kUnknownTitle)
        return Text(text::NodeHasOtherTitle).arg(node);
    return Text(text::NodeRefuses).arg(node);
}

QString StrangerText(const TAssociateServiceParameters& parameters)
{
    return Text(text::NodeMayNotKnowUs).arg(parameters.node.calledAETitle, parameters.node.callingAETitle);
}

QString SilenceText(const TAssociateServiceParameters& parameters)
{
    const DicomNode& node = parameters.node;
    return Text(text::NodeSilent).arg(node.calledAETitle, node.host).arg(node.port);
}

// NodeTalk calls this in its destructor, perhaps while an EAbort is on its way, so an exception
// that got out would end the program.
void CloseAssociation(TDIMSEServices& services, bool isBetweenMessages) noexcept
{
    try {
        // An association that was never established takes the abort branch, even between messages.
        if (isBetweenMessages && services.IsEstablished())
            services.ReleaseAssociation();
        else
            services.AbortAssociation();
        services.DropAssociation();
    } catch (const std::exception&) {
        // Whatever went wrong, the connection ends with the object that holds it.
    }
}
