// The columns of each study browser, kept for each user of the machine.
#pragma once

#include "browser/rows/Columns.h"

#include <QByteArray>

// The form in which layouts are stored, without its checksum. Reading raises EStreamError when the bytes are
// no layout.
QByteArray WriteLayout(const BrowserLayout& layout);
BrowserLayout ReadLayout(QByteArrayView bytes);

// The number of the browser is part of the name. What can't be read counts as missing.
std::optional<BrowserLayout> LoadLayout(int browserID);
// Raises when the file can't be written.
void SaveLayout(int browserID, const BrowserLayout& layout);
