// How far long operations have come.
#pragma once

#include "platform/ObserverList.h"

#include <optional>

// The viewer windows show it as long as it lives, however the operation ends. Any thread; nobody waits.
class TProgress
{
public:
    TProgress();
    ~TProgress();
    TProgress(const TProgress&) = delete;
    TProgress& operator=(const TProgress&) = delete;

    void SetPercent(int percent);
};

class IProgressListener
{
public:
    virtual ~IProgressListener() = default;
    // In the main thread: of all running operations the one that is furthest behind; none when all have
    // ended.
    virtual void ProgressChanged(std::optional<int> percent) = 0;
};

Subscription AddProgressListener(IProgressListener* listener);
