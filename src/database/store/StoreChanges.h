// Who shows what is stored hears when that has changed.
#pragma once

#include "platform/ObserverList.h"

class IStoreListener
{
public:
    virtual ~IStoreListener() = default;
    // In the main thread, soon after this program has stored, corrected or deleted images: once for many
    // changes.
    virtual void ImagesChanged() = 0;
};

Subscription AddStoreListener(IStoreListener* listener);

// For those who change images. Any thread.
void TellImagesChanged();
