#pragma once

#include <QStringList>

#include <functional>

class IDataItem;
class IViewerWindow;

// What the user can do with folders and the like, which can't be opened as a file; empty for all others.
QString HowToOpen(const QString& file);

// Shows files, whatever they are: from the menu, the command line, another program or dropped on an image.
// Without a window they come to the first one, which may prepare itself for the first image. Names of files
// that aren't there go to the log.
void OpenFiles(const QStringList& files, const IViewerWindow* window = nullptr,
    const std::function<void(const IDataItem& first)>& prepare = {});
