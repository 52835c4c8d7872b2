// Rows of large pictures worked on by all cores.
#pragma once

#include <cstdint>
#include <functional>

// Calls work(begin, end) until all rows are done, in several threads at once when there are enough pixels to
// make that worth while. Returns when the last row is done; the first exception of the work is passed on.
void ForRowBands(int rows, std::int64_t pixels, const std::function<void(int begin, int end)>& work);
