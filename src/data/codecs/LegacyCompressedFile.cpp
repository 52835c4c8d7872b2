/*
 * Knows a file by its first eight bytes and lets a registered expander write it out to a temporary
 * file, which lives as long as the object. The constructor keeps the name only when the signature
 * is known, so for other files Decompress does nothing. Until Decompress has succeeded the result
 * name is empty.
 */
#include "data/codecs/LegacyCompressedFile.h"

#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "platform/TempFile.h"

#include <QFile>

#include <optional>

namespace {

std::optional<LegacyFormat> FindFormat(const QString& fileName)
{
    QFile file(fileName);
    // A file that holds nothing behind its signature doesn't count as compressed.
    if (!file.open(QIODevice::ReadOnly) || file.size() <= 8)
        return {};
    const QByteArray signature = file.read(8);
    if (signature == "KORVU001")
        return LegacyFormat::First;
    if (signature == "KORVU002")
        return LegacyFormat::Second;
    return {};
}

void Expand(const QString& source, const QString& target)
{
    const std::optional<LegacyFormat> format = FindFormat(source);
    for (const auto& expander : TPluginServices::Instance().All<ILegacyExpander>())
        if (expander->GetFormat() == format)
            return expander->Expand(source, target);
    throw Exception(QStringLiteral("nothing here can expand the format KORVU00%1")
                        .arg(format == LegacyFormat::First ? 1 : 2));
}

}

bool TLegacyCompressedFile::IsCompressedFile(const QString& fileName)
{
    return FindFormat(fileName).has_value();
}

TLegacyCompressedFile::TLegacyCompressedFile(const QString& fileName)
    : m_sourceFileName(IsCompressedFile(fileName) ? fileName : QString())
{
}

TLegacyCompressedFile::~TLegacyCompressedFile()
{
    if (!m_resultFileName.isEmpty())
        QFile::remove(m_resultFileName);
}

void TLegacyCompressedFile::Decompress()
{
    // A second call would overwrite the name of the first expanded file, and the destructor could
    // no longer delete that one.
    if (m_sourceFileName.isEmpty() || !m_resultFileName.isEmpty())
        return;
    QString target;
    try {
        target = GetTempFileName(QStringLiteral("Expanded*.dcm"));
        Expand(m_sourceFileName, target);
        // Set only after the expander has returned, so a half-written file never becomes the
        // result.
        m_resultFileName = target;
    } catch (const std::exception& error) {
        // Empty when no temporary name could be had; then there is nothing to delete.
        if (!target.isEmpty())
            QFile::remove(target);
        LogError(QStringLiteral("TLegacyCompressedFile.Decompress"),
            m_sourceFileName + ": " + QString::fromUtf8(error.what()));
    }
}
