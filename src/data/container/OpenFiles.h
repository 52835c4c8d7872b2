#pragma once

#include <QStringList>

// Shows files in the first viewer window, whatever they are: from the menu, the command line, another program
// or dropped on an image. Names of files that aren't there go to the log.
void OpenFiles(const QStringList& files);
