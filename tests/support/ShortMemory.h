// As long as it lives, the program gets only so many further bytes of memory.
#pragma once

#include <QFile>

#include <sys/resource.h>
#include <unistd.h>

class ShortMemory
{
public:
    explicit ShortMemory(rlim_t room)
    {
        QFile state(QStringLiteral("/proc/self/statm"));
        getrlimit(RLIMIT_AS, &m_usual);
        if (!state.open(QFile::ReadOnly))
            std::abort();
        const rlim_t used = state.readAll().split(' ')[0].toULongLong() * rlim_t(sysconf(_SC_PAGESIZE));
        const rlimit little{used + room, m_usual.rlim_max};
        if (setrlimit(RLIMIT_AS, &little) != 0)
            std::abort();
    }
    ~ShortMemory() { setrlimit(RLIMIT_AS, &m_usual); }
    ShortMemory(const ShortMemory&) = delete;
    ShortMemory& operator=(const ShortMemory&) = delete;

private:
    rlimit m_usual{};
};
