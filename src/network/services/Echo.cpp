/*
 * Opens an association for the verification class alone, sends one echo and closes it again,
 * raising EAbort unless the answer has status 0. What IsAnswered returns also decides how the
 * association is closed.
 */
#include "network/services/Echo.h"

#include "network/messages/ServiceClasses.h"
#include "network/services/OpenAssociation.h"

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::seconds kAnswerLimit = 30s;

bool IsAnswered(TDIMSEServices& services)
{
    // A node may accept the association and still refuse this class; then nothing is sent.
    const PresentationContext* context = services.Parameters().FindAcceptedContext(kVerificationClass);
    if (!context)
        return false;
    TDimseMessage request(CommandField::EchoRequest);
    request.Command().SetString(tag::AffectedSOPClassUID, kVerificationClass);
    request.Command().SetInt(tag::MessageID, services.GetNextMessageID());
    if (!ConditionSucceeded(services.SendCommand(context->id, request)))
        return false;
    const auto answer = services.ReceiveCommand(kAnswerLimit);
    // A missing status doesn't equal 0, so it counts as no answer.
    return answer.message && answer.message->GetStatus() == 0;
}

}

void EchoNode(const DicomNode& node, std::stop_token stop)
{
    TDIMSEServices services(TDULProtocol::kDefaultTimeout, std::move(stop));
    services.Parameters().node = node;
    services.RequestServiceClass(kVerificationClass, {QLatin1String(syntax::ImplicitLittleEndian)});
    OpenAssociation(services);
    const bool isAnswered = IsAnswered(services);
    // Comes before the throw. Without a success an answer may still be under way, so the
    // association is aborted.
    CloseAssociation(services, isAnswered);
    if (!isAnswered)
        throw EAbort(QStringLiteral("%1 doesn't answer an echo.").arg(node.calledAETitle));
}
