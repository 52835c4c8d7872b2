/*
 * Opens the file of a value again and accepts it only if its mark matches the file that was read.
 * The name is tried first, then the descriptor that a KeptFile holds, which still leads to the
 * content after the file was deleted or replaced.
 */
#include "foundation/dicom/DicomFileValue.h"

#include "platform/Exception.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <mutex>

namespace {

// A series has thousands of files. Their numbers lie above those that some libraries can't do without.
constexpr int kFirstNumber = 2048;

// Raises the soft limit to 65536, or to the hard limit if that is lower. A failure is ignored, as
// files can still be opened up to the old limit.
void AllowManyFiles()
{
    constexpr rlim_t kMany = 1 << 16;
    rlimit limit = {};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= kMany)
        return;
    limit.rlim_cur = std::min(limit.rlim_max, kMany);
    setrlimit(RLIMIT_NOFILE, &limit);
}

}

KeptFile::KeptFile(const QString& fileName)
{
    static std::once_flag allowed;
    std::call_once(allowed, AllowManyFiles);
    const int file = ::open(QFile::encodeName(fileName).constData(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return;
    // Gives the lowest free number from 2048 on. If there is none, m_file becomes -1 and GetName
    // answers an empty name.
    m_file = fcntl(file, F_DUPFD_CLOEXEC, kFirstNumber);
    ::close(file);
}

KeptFile::~KeptFile()
{
    if (m_file >= 0)
        ::close(m_file);
}

QString KeptFile::GetName() const
{
    // Linux opens such a name as a new file with a position of its own, so readers don't disturb
    // each other.
    return m_file < 0 ? QString() : QStringLiteral("/proc/self/fd/%1").arg(m_file);
}

// Another program may have put the image of another patient there.
std::unique_ptr<QFile> DicomFileValue::OpenAs(const QString& name) const
{
    auto file = std::make_unique<QFile>(name);
    const bool isSame = !name.isEmpty() && file->open(QIODevice::ReadOnly | QIODevice::Unbuffered)
        && mark.IsSameFile(*file) && file->seek(offset);
    return isSame ? std::move(file) : nullptr;
}

std::unique_ptr<QFile> DicomFileValue::Open() const
{
    if (auto file = OpenAs(fileName))
        return file;
    if (auto file = kept ? OpenAs(kept->GetName()) : nullptr)
        return file;
    // Only finds out which message fits: the file can't be opened, or it is another one.
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        throw EStreamError(
            QStringLiteral("The file %1 can't be opened: %2").arg(fileName, file.errorString()));
    throw EStreamError(QStringLiteral("The file %1 has changed since it was opened.").arg(fileName));
}

QString DicomFileValue::FindKept() const
{
    return kept && !OpenAs(fileName) && OpenAs(kept->GetName()) ? kept->GetName() : QString();
}
