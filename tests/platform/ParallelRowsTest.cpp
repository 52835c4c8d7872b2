/*
 * Checks that the bands passed to the callback cover each row exactly once, even with no rows at
 * all.
 */
#include "platform/ParallelRows.h"

#include "platform/Exception.h"

#include <gtest/gtest.h>

TEST(ParallelRows, DoesEachRowOnceAndPassesErrorsOn)
{
    for (const std::int64_t pixels : {100, 10'000'000})
        for (const int rows : {0, 1, 3, 1001}) {
            // Atomic, as the bands may run on several threads.
            std::vector<std::atomic<int>> done(rows);
            ForRowBands(rows, pixels, [&](int begin, int end) {
                for (int row = begin; row < end; ++row)
                    ++done[row];
            });
            EXPECT_TRUE(std::ranges::all_of(done, [](int count) { return count == 1; })) << rows;
        }
    // The band at row 0 doesn't throw, so an error shows that the rows were really divided.
    const auto failing = [](int begin, int) {
        if (begin > 0)
            throw EAbort(QString());
    };
    EXPECT_THROW(ForRowBands(1000, 10'000'000, failing), EAbort);
}
