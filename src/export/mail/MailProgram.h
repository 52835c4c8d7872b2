// Pictures on their way into the user's own mail program.
#pragma once

#include <QStringList>

// Makes a folder for the pictures of one mail. The receiver sees the names that they have there.
QString MakeMailFolder();
// Removes the folders of earlier days. The others stay, since a draft reads its pictures until it is sent.
void RemoveOldMailFolders();

// Opens a new mail with the files; the user addresses and sends it there. Returns at once, and tells the user
// later when no mail was opened. The mail outlives the workstation. Raises when it can't even begin.
void OpenMail(const QString& subject, const QString& body, const QStringList& files);
