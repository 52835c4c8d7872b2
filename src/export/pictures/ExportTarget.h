// Finds out where the user wants to have exported files.
#pragma once

#include <QStringList>

class QWidget;

// The folder of the last export, else that of the user's documents.
QString GetExportFolder();
// Makes the folder if need be, and proposes it from now on. Raises when the folder takes no files.
void UseExportFolder(const QString& folder);

// Asks the user once for all files that are there already.
bool MayReplace(const QStringList& fileNames);

// Answers a file name with that extension. It is empty when the user cancels.
QString AskExportFile(QWidget* parent, const QString& title, const QString& name, const QString& extension);
