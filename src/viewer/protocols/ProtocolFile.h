// The ini file of a hanging protocol.
#pragma once

#include "viewer/protocols/HangingProtocol.h"

// Raises for a file that can't be read. Layouts that aren't valid are left out; a position that isn't valid
// is empty.
THangingProtocol ReadProtocolFile(const QString& path);

// Gives new layouts their sections. Layouts of the former protocol that are missing in the new one go; what
// is the same in both isn't written.
void WriteProtocolFile(const QString& path, const THangingProtocol* former, THangingProtocol& protocol);
