#include "support/Sanitizers.h"

#include <cstdarg>
#include <dlfcn.h>
#include <pthread.h>
#include <sched.h>

// Asked by the thread sanitizer, which can't see the locks of Qt, GLib and the database engine, nor those
// that guard the C library's time zone and the memory of its threads. What Qt does last in a function seems
// to be done by its caller: so the end of a database connection unlocks what Qt has locked.
extern "C" const char* __tsan_default_suppressions()
{
    return "called_from_lib:libQt6Core.so\n"
           "called_from_lib:libQt6Gui.so\n"
           "race:libglib-2.0.so\n"
           "race:libEngine12.so\n"
           "race:tzset_internal\n"
           "race:_dl_deallocate_tls\n"
           "mutex:TViewerDM2::~TViewerDM2\n";
}

// What the database's own client library keeps to its end is no fault of the program, nor are the texts that
// the print system's library loses while it reads what a printer can do.
extern "C" const char* __lsan_default_suppressions()
{
    return "leak:libfbclient\nleak:libEngine12\nleak:_ppdCacheCreateWithPPD\n";
}

#ifdef __SANITIZE_THREAD__
// Tests start other programs while they have threads. What a thread keeps for a library that came later is
// left to the C library: the thread sanitizer guesses its size, and ends the program when it guesses wrong.
extern "C" const char* __tsan_default_options()
{
    return "die_after_fork=0:intercept_tls_get_addr=0";
}

// Qt starts programs by it. A child that shares the parent's memory would switch the thread sanitizer off for
// the thread that starts it, whose locks it then misses: it would report races that are none.
extern "C" int clone(int (*run)(void*), void* stack, int flags, void* argument, ...) noexcept
{
    static const auto next = reinterpret_cast<decltype(&clone)>(dlsym(RTLD_NEXT, "clone"));
    va_list more;
    va_start(more, argument);
    void* const parent = va_arg(more, void*);
    void* const storage = va_arg(more, void*);
    void* const child = va_arg(more, void*);
    va_end(more);
    return next(run, stack, flags & ~CLONE_VM, argument, parent, storage, child);
}

// The thread sanitizer doesn't know this way to lock, by which timed locks of the standard library go.
extern "C" int pthread_mutex_clocklock(
    pthread_mutex_t* mutex, clockid_t clock, const timespec* until) noexcept
{
    const auto now = [](clockid_t id) {
        timespec time = {};
        clock_gettime(id, &time);
        return time;
    };
    constexpr long kSecond = 1000000000;
    const timespec start = now(clock);
    const timespec today = now(CLOCK_REALTIME);
    const long nanoseconds = today.tv_nsec + until->tv_nsec - start.tv_nsec + kSecond; // never below 0
    const timespec end{
        today.tv_sec + until->tv_sec - start.tv_sec - 1 + nanoseconds / kSecond, nanoseconds % kSecond};
    return pthread_mutex_timedlock(mutex, &end);
}
#endif

void PrepareForSanitizers() { }
