// Radiographs for the program that joins them to one.
#pragma once

#include "interfaces/UnfinishedWork.h"

#include <QStringList>

#include <memory>
#include <vector>

class IViewItem;

struct StitchingChoice
{
    QStringList files;      // of radiographs, each once
    bool hasOthers = false; // the user has selected images of another kind
};
StitchingChoice ChooseForStitching(const std::vector<std::shared_ptr<IViewItem>>& views);

// Starts the program with these arguments. The viewer windows take no input until it has ended; nobody waits.
void RunWhileWindowsWait(const QString& program, const QStringList& arguments);

// The running program, which ends with the workstation, and what the user does there with it.
std::shared_ptr<IUnfinishedWork> UnfinishedStitching();

// Gives the program the selected radiographs, or all that are on the screen.
void StitchImages();
