// Which commands belong to which service.
#pragma once

#include "network/messages/Message.h"

inline constexpr char kVerificationClass[] = "1.2.840.10008.1.1";

// A kind of images or other objects that can be stored.
bool IsStorageClass(const QString& sopClassUID);

// Classes that aren't known take every command.
bool IsCommandPermitted(const QString& sopClassUID, CommandField field);
