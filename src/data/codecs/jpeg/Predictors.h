// How lossless JPEG tells a sample from its neighbours.
#pragma once

#include <cstddef>
#include <cstdint>

// Calls use with the function of the predictor (1 to 7). Its arguments are the left, the upper and the upper
// left neighbour.
template <class Use> void WithPredictor(int predictor, Use use)
{
    switch (predictor) {
    case 1:
        return use([](int a, int, int) { return a; });
    case 2:
        return use([](int, int b, int) { return b; });
    case 3:
        return use([](int, int, int c) { return c; });
    case 4:
        return use([](int a, int b, int c) { return a + b - c; });
    case 5:
        return use([](int a, int b, int c) { return a + ((b - c) >> 1); });
    case 6:
        return use([](int a, int b, int c) { return b + ((a - c) >> 1); });
    default:
        return use([](int a, int b, int) { return (a + b) >> 1; });
    }
}
