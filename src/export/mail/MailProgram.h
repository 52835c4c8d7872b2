// Pictures on their way into the user's own mail program.
#pragma once

#include <QStringList>

// For the pictures of one mail. What they are called there is what the receiver sees.
QString MakeMailFolder();
// Only those of earlier days: a draft reads the others until it is sent.
void RemoveOldMailFolders();

// Opens a new mail with the files; the user addresses and sends it there. Returns at once, and tells the user
// later when no mail was opened. The mail outlives the workstation. Raises when it can't even begin.
void OpenMail(const QString& subject, const QString& body, const QStringList& files);
