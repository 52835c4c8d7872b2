// Files that old installations compressed whole.
#pragma once

#include "interfaces/RegisteredInterface.h"

enum class LegacyFormat
{
    First, // "KORVU001"
    Second // "KORVU002"
};

// Expands files of one format. None comes with the program: both formats were made by closed modules.
class ILegacyExpander : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{5C0E1D0A-6B0C-4E0D-9C6A-4B1C9F4C2A77}";

    virtual LegacyFormat GetFormat() const = 0;
    // Writes the expanded file over the target, or raises.
    virtual void Expand(const QString& sourceFileName, const QString& targetFileName) = 0;
};

class TLegacyCompressedFile
{
public:
    static bool IsCompressedFile(const QString& fileName);

    explicit TLegacyCompressedFile(const QString& fileName);
    // Deletes the expanded file.
    ~TLegacyCompressedFile();
    TLegacyCompressedFile(const TLegacyCompressedFile&) = delete;
    TLegacyCompressedFile& operator=(const TLegacyCompressedFile&) = delete;

    // Expands into a new temporary file. When that fails the log tells why and the result name stays empty.
    void Decompress();
    const QString& GetResultFileName() const { return m_resultFileName; }

private:
    QString m_sourceFileName; // empty unless the file is of such a format
    QString m_resultFileName;
};
