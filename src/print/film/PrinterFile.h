// The file that keeps the film printers of all programs that share the data folder.
#pragma once

#include "interfaces/Serializer.h"

#include <optional>

// Answers the text without the characters that no folder can have in its name.
QString CleanPrinterName(const QString& text);

bool IsSectionOf(const QString& section, const QString& printer);
bool HasPrinter(const IDataReader& file, const QString& name);

// Whether the file has the printer now. Nothing when there is no file, or nobody can read it.
std::optional<bool> IsPrinterStored(const QString& name);
