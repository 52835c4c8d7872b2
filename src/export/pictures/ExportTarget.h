// Where the user wants to have exported files.
#pragma once

#include <QStringList>

class QWidget;

// The folder of the last export, else that of the user's documents.
QString GetExportFolder();
// Makes it if need be, and proposes it from now on. Raises when it takes no files.
void UseExportFolder(const QString& folder);

// Asks once for all of those that are there already.
bool MayReplace(const QStringList& fileNames);

// With that extension. Empty when the user cancels, or doesn't want to replace a file.
QString AskExportFile(QWidget* parent, const QString& title, const QString& name, const QString& extension);
