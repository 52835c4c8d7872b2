// How long images wait to be passed on while a node, disk or share isn't there. Whatever waits is given up
// when its tries are used up and that time has passed.
#pragma once

#include <algorithm>
#include <chrono>

inline constexpr std::chrono::hours kPatience(72); // a node may be switched off over a weekend
inline constexpr int kUsualTries = 9;

// In minutes: 1, 2, 4 ... 60
constexpr int PauseAfter(int tries)
{
    constexpr int kLongestPause = 60;
    return std::min(1 << std::clamp(tries - 1, 0, 6), kLongestPause);
}

// With the pauses between them, they take so long.
constexpr int TriesWithin(std::chrono::minutes time)
{
    int tries = 1;
    for (auto left = time.count(); left > 0; ++tries)
        left -= PauseAfter(tries);
    return tries;
}
