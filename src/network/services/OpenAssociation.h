#pragma once

#include "network/messages/DIMSEServices.h"

// Opens the association that was prepared, or raises EAbort with a text for the user.
void OpenAssociation(TDIMSEServices& services);

// Why the node has rejected the association, and what the user can do.
QString RejectionText(const TAssociateServiceParameters& parameters);
// For a node that takes the connection but not the first request.
QString StrangerText(const TAssociateServiceParameters& parameters);
QString SilenceText(const TAssociateServiceParameters& parameters);

// Ends it in the good way between two messages, else by an abort. Never raises.
void CloseAssociation(TDIMSEServices& services, bool isBetweenMessages) noexcept;
