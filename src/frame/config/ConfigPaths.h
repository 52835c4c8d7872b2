// Files and folders as settings name them: those of the data folder relative to it, so that neither its name
// nor its place matters.
#pragma once

#include "frame/config/ConfigValue.h"

QString PathFromSetting(const QString& text);
QString PathToSetting(const QString& path);

// Whether a path leads to another machine or belongs to another system: "C:\Import", "\\server\import",
// "server:/import", and "server/3051:/x.gdb" with a port.
bool IsForeignPath(const QString& path);

// The rules of a value that is a file or folder, together with rules of its own.
ConfigRules<QString> PathSetting(ConfigRules<QString> rules = {});
