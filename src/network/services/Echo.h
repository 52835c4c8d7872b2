#pragma once

#include "network/DicomNode.h"

#include <stop_token>

// Asks the node whether it answers (C-ECHO). Returns when it does; otherwise raises EAbort with a text for
// the user. Waits, so call it in a thread of its own; a stop ends it at once.
void EchoNode(const DicomNode& node, std::stop_token stop = {});
