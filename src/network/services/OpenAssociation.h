#pragma once

#include "network/messages/DIMSEServices.h"

// Opens the association that was prepared, or raises EAbort with a text for the user.
void OpenAssociation(TDIMSEServices& services);

// Why the node has rejected the association, and what the user can do.
QString RejectionText(const TAssociateServiceParameters& parameters);
// What the user reads when a node takes the connection, but doesn't answer the first request.
QString StrangerText(const TAssociateServiceParameters& parameters);
QString SilenceText(const TAssociateServiceParameters& parameters);

// Releases the association between two messages, and aborts it otherwise. Never raises.
void CloseAssociation(TDIMSEServices& services, bool isBetweenMessages) noexcept;
