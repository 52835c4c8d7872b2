// Reports that are being written in another program.
#pragma once

#include <atomic>

// One report, from its beginning until it is stored. Viewer windows stay open as long as there is one.
class TOpenReport
{
public:
    TOpenReport() { ++s_count; }
    ~TOpenReport() { --s_count; }
    TOpenReport(const TOpenReport&) = delete;
    TOpenReport& operator=(const TOpenReport&) = delete;

    static int GetCount() { return s_count; }

private:
    static inline std::atomic<int> s_count = 0;
};
