#pragma once

#include "network/messages/DIMSEServices.h"

// Opens the association that was prepared, or raises EAbort with a text for the user.
void OpenAssociation(TDIMSEServices& services);

// Ends it in the good way between two messages, else by an abort. Never raises.
void CloseAssociation(TDIMSEServices& services, bool isBetweenMessages) noexcept;
