// Start-up as a list of named steps, and shut-down as its mirror.
#pragma once

#include <functional>
#include <vector>

class StepList
{
public:
    struct Step
    {
        const char* name;
        std::function<void()> start;
        std::function<void()> stop = {}; // whatever start began that doesn't end by itself
    };

    explicit StepList(std::vector<Step> steps)
        : m_steps(std::move(steps))
    {
    }
    ~StepList() { Stop(); }
    StepList(const StepList&) = delete;
    StepList& operator=(const StepList&) = delete;

    // An exception of a step ends the start; Stop then undoes what was started. A start that isn't done after
    // half a second tells so once, before the next step.
    void Start(std::function<void()> onLong = {});
    // In reverse order. A failing step doesn't keep the others from stopping. May be called twice.
    void Stop();

private:
    std::vector<Step> m_steps;
    std::size_t m_started = 0;
};
