#include "database/connection/EngineLocks.h"

// The thread sanitizer leaves alone what Qt calls itself. With these in between it would report races that
// are none, so only the tests that kill programs have them there.
#if !defined(__SANITIZE_THREAD__) || defined(KORVU_TESTS_OF_KILLED_PROGRAMS)

#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <stdarg.h>
#include <stdint.h>
#include <stdio.h>
#include <string.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {

template <class Function> Function* FindSystemFunction(Function*, const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// The holder of the lock died, and the caller has it now.
int TakeOver(int result, pthread_mutex_t* mutex)
{
    return result == EOWNERDEAD ? pthread_mutex_consistent(mutex) : result;
}

// It does nothing any more, and is only kept until whoever started it asks for its end.
bool HasEnded(pid_t process)
{
    char name[32];
    snprintf(name, sizeof name, "/proc/%d/stat", process);
    const int file = open(name, O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return false;
    char text[128] = {}; // number, name and state of the process: "7 (name) Z ..."
    const ssize_t length = read(file, text, sizeof text - 1);
    close(file);
    const char* const end = length > 0 ? strrchr(text, ')') : nullptr;
    return end && end[1] == ' ' && end[2] == 'Z';
}

}

// These take the place of the system's functions in the whole program, also for libraries that it loads. Only
// what is shared between programs behaves otherwise than before.
extern "C" {

int pthread_mutexattr_setpshared(pthread_mutexattr_t* attributes, int shared) noexcept
{
    static const auto system =
        FindSystemFunction(&pthread_mutexattr_setpshared, "pthread_mutexattr_setpshared");
    if (shared == PTHREAD_PROCESS_SHARED)
        pthread_mutexattr_setrobust(attributes, PTHREAD_MUTEX_ROBUST);
    return system(attributes, shared);
}

int pthread_mutex_lock(pthread_mutex_t* mutex) noexcept
{
    static const auto system = FindSystemFunction(&pthread_mutex_lock, "pthread_mutex_lock");
    return TakeOver(system(mutex), mutex);
}

int pthread_mutex_trylock(pthread_mutex_t* mutex) noexcept
{
    static const auto system = FindSystemFunction(&pthread_mutex_trylock, "pthread_mutex_trylock");
    return TakeOver(system(mutex), mutex);
}

int pthread_cond_wait(pthread_cond_t* condition, pthread_mutex_t* mutex)
{
    static const auto system = FindSystemFunction(&pthread_cond_wait, "pthread_cond_wait");
    return TakeOver(system(condition, mutex), mutex);
}

int pthread_cond_timedwait(pthread_cond_t* condition, pthread_mutex_t* mutex, const timespec* until)
{
    static const auto system = FindSystemFunction(&pthread_cond_timedwait, "pthread_cond_timedwait");
    return TakeOver(system(condition, mutex, until), mutex);
}

// Signal 0 asks whether a process is there.
int kill(pid_t process, int signal) noexcept
{
    static const auto system = FindSystemFunction(&kill, "kill");
    if (signal != 0 || process <= 0 || !HasEnded(process))
        return system(process, signal);
    errno = ESRCH;
    return -1;
}

// The engine means to keep its files from programs that are started here, but sets a flag that doesn't exist.
// A scanner's program would hold its locks after this one was killed, and the next workstation would take
// what is left in the shared memory for that of a program that still runs.
int fcntl64(int file, int command, ...)
{
    static const auto system = FindSystemFunction(&fcntl64, "fcntl64");
    va_list more;
    va_start(more, command);
    void* const value = va_arg(more, void*);
    va_end(more);
    if (command == F_SETFD && reinterpret_cast<intptr_t>(value) == O_CLOEXEC)
        return system(file, command, FD_CLOEXEC);
    return system(file, command, value);
}

// Writing to memory whose file has no room on the disk would end the program.
void* mmap64(void* address, size_t length, int protection, int flags, int file, off64_t offset) noexcept
{
    static const auto system = FindSystemFunction(&mmap64, "mmap64");
    const bool isSharedFile = file >= 0 && (flags & MAP_SHARED) != 0 && (flags & MAP_ANONYMOUS) == 0
        && (protection & PROT_WRITE) != 0;
    if (isSharedFile && fallocate64(file, FALLOC_FL_KEEP_SIZE, offset, static_cast<off64_t>(length)) != 0
        && errno == ENOSPC)
        return MAP_FAILED;
    return system(address, length, protection, flags, file, offset);
}
}

#endif

void UseLocksThatOutliveTheirHolder() { }
