/*
 * Fetches the bytes of a source and holds a picture whose pixels are decoded on demand. The
 * constructor copies what it needs and marks a whole file, so that LoadFrame can refuse one that
 * was replaced in the meantime. Errors of loading end as a status and a log entry.
 */
#include "data/codecs/PictureItem.h"

#include "foundation/services/Log.h"

#include <QFile>

QByteArray ReadSource(const ItemSource& source, qint64 limit)
{
    // Bytes in memory win over the file; empty ones count as not given.
    if (!source.bytes.isEmpty())
        return source.bytes.first(std::min(source.bytes.size(), limit));

    QFile file(source.fileName);
    if (!file.open(QIODevice::ReadOnly))
        throw EInOutError(
            QStringLiteral("The file %1 can't be opened: %2").arg(source.fileName, file.errorString()));
    if (source.ranges.empty())
        return file.read(std::min(file.size(), limit));

    QByteArray joined;
    for (const ByteRange& range : source.ranges) {
        // The limit holds for the joined bytes: with 16 and ranges of 10 and 20, the second gives
        // 6 and later ones give none.
        const qint64 wanted = std::min<qint64>(range.length, limit - joined.size());
        // A damaged length asks for no more than the file's size, and the check below then refuses
        // it.
        const QByteArray bytes =
            file.seek(range.offset) ? file.read(std::min(wanted, file.size())) : QByteArray();
        if (bytes.size() != wanted)
            throw EInOutError(QStringLiteral("The file %1 is shorter than expected.").arg(source.fileName));
        joined += bytes;
    }
    return joined;
}

const PixelDescription* FindExpectedLayout(const ItemSource& source)
{
    if (source.expected)
        return source.expected;
    // Without an owner the cast gives null too.
    const auto* image = dynamic_cast<const IImageItem*>(source.owner);
    return image ? &image->GetPixelDescription() : nullptr;
}

TPictureItem::TPictureItem(const ItemSource& source, const PixelDescription& layout,
    const QString& transferSyntax, TAcquisitionStatus undecodable, Loader load)
    : TDataItemBase(source.fileName, source.identity, 1)
    , m_source(source)
    , m_layout(layout)
    , m_transferSyntax(transferSyntax)
    , m_undecodable(undecodable)
    , m_load(std::move(load))
{
    constexpr int kHeadSize = 64 << 10;
    // Only a file used as a whole gets a mark; for ranges and bytes in memory IsIntact is always
    // true.
    if (QFile file(source.fileName);
        source.ranges.empty() && source.bytes.isEmpty() && file.open(QIODevice::ReadOnly))
        m_mark.emplace(file, kHeadSize);
    m_source.owner = nullptr; // the caller may delete the owner and the expected layout before the item
    m_source.expected = nullptr;
    LoadFromJPEGFile(source.thumbnailFileName);
}

bool TPictureItem::IsIntact() const
{
    QFile file(m_source.fileName);
    return !m_mark || (file.open(QIODevice::ReadOnly) && m_mark->IsSameFile(file));
}

TAcquisitionStatus TPictureItem::LoadFrame(int, PixelBlockPtr& pixels)
{
    try {
        // The layout was taken from the old file and may not fit the new one.
        if (!IsIntact() && QFile::exists(m_source.fileName)) // a file that has gone may come back
            throw EInOutError(
                QStringLiteral("The file %1 has changed since it was opened.").arg(m_source.fileName));
        pixels = m_load(m_source, m_layout);
        return TAcquisitionStatus::acqLoaded;
    } catch (const EInOutError& error) {
        // Trouble with the file is kept apart from undecodable pixels, whose status the creator of
        // the item chose.
        LogError(QStringLiteral("TPictureItem.LoadFrame"), error.Message());
        return TAcquisitionStatus::acqAccessFailure;
    } catch (const EAbort& error) {
        LogError(QStringLiteral("TPictureItem.LoadFrame"), m_source.fileName + ": " + error.Message());
        return m_undecodable;
    }
}
