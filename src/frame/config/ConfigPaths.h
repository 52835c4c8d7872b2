// Files and folders as settings name them: those of the data folder relative to it, so that neither its name
// nor its place matters.
#pragma once

#include "frame/config/ConfigValue.h"

QString PathFromSetting(const QString& text);
QString PathToSetting(const QString& path);

// "C:\Import" from an installation on another system, "\\server\import", "server:/import", and
// "server/3051:/x.gdb" with a port.
bool IsForeignPath(const QString& path);

// The rules of a value that is such a path, with others of its own.
ConfigRules<QString> PathSetting(ConfigRules<QString> rules = {});
