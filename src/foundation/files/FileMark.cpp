#include "foundation/files/FileMark.h"

#include <QCryptographicHash>
#include <QFileDevice>

#include <sys/stat.h>

namespace {

constexpr std::int64_t kLongestHead = 64 << 10;

std::int64_t Nanoseconds(const timespec& time)
{
    return std::int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
}

}

TFileMark::TFileMark(QFileDevice& file, std::int64_t headSize)
    : m_state(ReadState(file))
    , m_headSize(std::min(headSize, kLongestHead))
    , m_head(ReadHead(file, m_headSize))
{
}

bool TFileMark::IsSameFile(QFileDevice& file) const
{
    const State now = ReadState(file);
    if (now == m_state)
        return true;
    const bool isSamePlace = now.device == m_state.device && now.number == m_state.number;
    const bool isInHead = m_state.size <= m_headSize;
    if (now.size != m_state.size || (isSamePlace && now.modified != m_state.modified && !isInHead))
        return false;
    // The file may have been renamed, copied back, or lie on a share that was mounted anew. But another file
    // of equal size may have been copied here together with its time.
    return ReadHead(file, m_headSize) == m_head;
}

TFileMark::State TFileMark::ReadState(const QFileDevice& file)
{
    struct stat status = {};
    if (::fstat(file.handle(), &status) != 0)
        return {};
    return {status.st_dev, status.st_ino, status.st_size, Nanoseconds(status.st_mtim),
        Nanoseconds(status.st_ctim)};
}

QByteArray TFileMark::ReadHead(QFileDevice& file, std::int64_t size)
{
    return QCryptographicHash::hash(file.seek(0) ? file.read(size) : QByteArray(), QCryptographicHash::Sha1);
}
