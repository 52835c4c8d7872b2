#pragma once

#include "interfaces/DataContainer.h"

class TStudyTree;
struct TImageKeys;

// The wish of a user to see what a retrieve brings. It is as old as the retrieve: what comes late of it never
// disturbs what he has asked for since.
class IViewerWish
{
public:
    virtual ~IViewerWish() = default;

    // Any thread: adds a request for images that are about to come. False when the user doesn't wait for them
    // any more. Raises EMoveCancelled when he would rather keep what is loaded.
    virtual bool Add(const std::shared_ptr<TLoadAction>& request) = 0;
    // Main thread: studies of the image database are opened together, at the end.
    virtual void Gather(const TStudyTree& studies) = 0;
    // Main thread: a study without images is open for new ones.
    virtual void ShowEmpty(const TImageKeys& study) = 0;
    // Main thread, once, when the retrieve has ended. False when nothing of it is on its way to the screen.
    virtual bool End() = 0;
};

// Hands files to the data loader. Raises EMoveCancelled when the user doesn't wait for them any more.
void LoadFiles(const std::shared_ptr<IViewerWish>& wish, std::vector<LoadItem> items);
