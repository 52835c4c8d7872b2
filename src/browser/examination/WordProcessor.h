// The word processor as a converter. It shows no window, and leaves the documents alone that the user has
// open.
#pragma once

#include <QString>

bool HasWordProcessor();
// Writes the document in another format, "doc" or "fodt", into the folder, which is for this work alone.
// Answers the new file. Takes a second or more; for threads.
QString ConvertDocument(const QString& document, const QString& format, const QString& folder);
