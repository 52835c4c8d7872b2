/*
 * Checks that a listener is told the lowest percentage among the running operations, and no value
 * once none is left.
 */
#include "frame/gui/Progress.h"
#include "support/WaitFor.h"

#include <gtest/gtest.h>

#include <thread>

TEST(Progress, ShowsTheOperationThatIsFurthestBehindUntilAllHaveEnded)
{
    struct Display : IProgressListener
    {
        std::optional<int> shown;
        void ProgressChanged(std::optional<int> percent) override { shown = percent; }
    } display;
    const Subscription subscription = AddProgressListener(&display);

    // The optional lets the test destroy this operation at a chosen moment, still at 50.
    std::optional<TProgress> first(std::in_place);
    first->SetPercent(50);
    EXPECT_TRUE(WaitFor([&] { return display.shown == 50; }));
    {
        TProgress second;
        std::thread([&] { second.SetPercent(20); }).join(); // waits for nobody
        EXPECT_TRUE(WaitFor([&] { return display.shown == 20; }));
        // A value beyond 100 leaves the 50 of the first as the lowest, although the second still
        // exists.
        second.SetPercent(120);
        EXPECT_TRUE(WaitFor([&] { return display.shown == 50; }));
    }
    first.reset(); // also when it never came to its end
    EXPECT_TRUE(WaitFor([&] { return !display.shown; }));
}
