#include "network/services/OpenAssociation.h"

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
        throw EAbort(QStringLiteral("Association Rejected: ") + place);
    case Condition::PeerAborted:
        throw EAbort(QStringLiteral("Peer aborted association!"));
    default:
        throw EAbort(QStringLiteral("Network Error"));
    }
}

void CloseAssociation(TDIMSEServices& services, bool isBetweenMessages) noexcept
{
    try {
        if (isBetweenMessages && services.IsEstablished())
            services.ReleaseAssociation();
        else
            services.AbortAssociation();
        services.DropAssociation();
    } catch (const std::exception&) {
        // The connection goes with the object.
    }
}
