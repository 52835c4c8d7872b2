// The read/write lock of shared objects, and its scope guards.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

// Many readers or one writer. A thread may nest its locks, read inside its own write, and write while all
// read locks held are its own. EndWrite may come from another thread than BeginWrite.
class TMultiReadExclusiveWriteSync
{
public:
    void BeginRead();
    bool TryBeginRead();
    void EndRead();

    // False when another thread wrote while this one waited, so that what was read before may be old.
    bool BeginWrite();
    bool TryBeginWrite();
    void EndWrite();

private:
    bool CanRead(std::thread::id self) const;
    bool CanWrite(std::thread::id self) const;
    void EnterRead(std::thread::id self);
    void EnterWrite(std::thread::id self);

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<std::thread::id, int> m_reads; // read locks by thread
    int m_readCount = 0;
    std::thread::id m_writer;
    int m_writeCount = 0;
};

class ReadGuard
{
public:
    explicit ReadGuard(TMultiReadExclusiveWriteSync& sync)
        : m_sync(sync)
    {
        m_sync.BeginRead();
    }
    ~ReadGuard() { m_sync.EndRead(); }
    ReadGuard(const ReadGuard&) = delete;
    ReadGuard& operator=(const ReadGuard&) = delete;

private:
    TMultiReadExclusiveWriteSync& m_sync;
};

class WriteGuard
{
public:
    explicit WriteGuard(TMultiReadExclusiveWriteSync& sync)
        : m_sync(sync)
    {
        m_sync.BeginWrite();
    }
    ~WriteGuard() { m_sync.EndWrite(); }
    WriteGuard(const WriteGuard&) = delete;
    WriteGuard& operator=(const WriteGuard&) = delete;

private:
    TMultiReadExclusiveWriteSync& m_sync;
};
