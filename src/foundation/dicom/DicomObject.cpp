/*
 * Loads a DICOM object into a data set, saves it and reads the bytes of its frames. Pixel data may
 * stay in the source file; m_image then tells which file that is and where the frames lie in it.
 * Loading clears the object first and leaves the reading to TDicomReader, and all ways of saving
 * end in SaveToStreamAs. After a save that replaces the file the pixel data lies in, these places
 * must be learnt anew.
 */
#include "foundation/dicom/DicomObject.h"

#include "foundation/dicom/ByteOrder.h"
#include "foundation/dicom/DicomFileValue.h"
#include "foundation/dicom/DicomReader.h"
#include "foundation/dicom/DicomWriter.h"
#include "foundation/files/CommitFile.h"
#include "foundation/services/Log.h"

#include <QBuffer>
#include <QFileInfo>

TDicomObject::TDicomObject()
{
    Clear();
}

TDicomObject::~TDicomObject() = default;

void TDicomObject::Clear()
{
    m_dataset = std::make_unique<TDataset>();
    m_dataset->m_characterSet = ""; // the default set, which files mean that name none
    m_fileName.clear();
    m_transferSyntax = QLatin1String(syntax::ImplicitLittleEndian);
    m_readError.clear();
    m_storedDataset.reset();
    m_preamble.clear();
    m_image = {};
}

// Tells an image whose pixels are missing from an object that never has any. Without Rows, an
// object that ends at (0020,0013) may have been cut off before its image part and gives true,
// while one that goes on to (0040,A730) gives false. A data set without a class or with a provider
// URL is never reported. The last element is looked at only after SOPClassUID was found, so the
// list isn't empty there.
bool TDicomObject::LacksPixels() const
{
    constexpr std::uint16_t kSpectroscopy = 0x5600;
    constexpr std::uint16_t kPixels = 0x7FE0;
    if (!m_dataset->HasValue(tag::SOPClassUID) || m_dataset->Find(tag::PixelDataProviderURL))
        return false;
    const auto isContent = [](const auto& element) {
        const DicomTag tag = element->GetTag();
        const bool isGroupLength = TagElement(tag) == 0;
        return !isGroupLength && (TagGroup(tag) == kPixels || TagGroup(tag) == kSpectroscopy);
    };
    if (std::ranges::any_of(m_dataset->m_elements, isContent))
        return false;
    // Objects without pixels hold other things, whose tags come behind those that describe pixels.
    return m_dataset->Find(tag::Rows) || m_dataset->m_elements.back()->GetTag() < tag::Rows;
}

// Damage shows in two ways: the reader throws, or it returns and leaves a text in m_readError. In
// both cases the part that was read stays in the object, and SaveToFileAs later refuses to write
// it over its source. If the file can't be opened, the object is left empty and without a file
// name.
void TDicomObject::LoadFromFile(const QString& fileName, const DicomReadOptions& options)
{
    Clear();
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        throw EStreamError(
            QStringLiteral("The file %1 can't be opened: %2").arg(fileName, file.errorString()));
    m_fileName = fileName;
    try {
        TDicomReader(*this, file, &file, options).Read();
    } catch (const Exception& error) {
        m_readError = error.Message(); // so that nobody replaces the file by the part that was read
        throw;
    }
    if (!m_readError.isEmpty())
        LogWarning(QStringLiteral("DICOM"), QStringLiteral("%1 is damaged: %2").arg(fileName, m_readError));
}

void TDicomObject::LoadFromStream(QIODevice& stream, const DicomReadOptions& options)
{
    Clear();
    if (!stream.isSequential())
        return TDicomReader(*this, stream, nullptr, options).Read();
    // A sequential stream can't go back to an earlier position, so its content is taken into
    // memory first.
    QByteArray bytes = stream.readAll();
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    TDicomReader(*this, buffer, nullptr, options).Read();
}

void TDicomObject::SaveToFile(const QString& fileName, const DicomWriteOptions& options)
{
    SaveToFileAs(fileName, m_transferSyntax, options);
}

// QSaveFile writes to a temporary file and replaces the target only on commit. The source can
// therefore be read while its successor is written, and an exception on the way leaves the old
// file as it was.
void TDicomObject::SaveToFileAs(
    const QString& fileName, const QString& transferSyntax, const DicomWriteOptions& options)
{
    const QFileInfo target(fileName);
    const bool isOwnSource = !m_fileName.isEmpty() && target == QFileInfo(m_fileName);
    // Saving a damaged object under another name is allowed, since the source remains.
    if (isOwnSource && !m_readError.isEmpty())
        throw EDicomException(
            QStringLiteral("%1 is damaged. Saving it would destroy what could not be read.").arg(fileName));

    QSaveFile file(fileName);
    // The writer hands over large pieces, which need no buffer.
    if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered))
        throw EInOutError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));
    SaveToStreamAs(file, transferSyntax, options);
    if (!CommitFile(file))
        throw EInOutError(
            QStringLiteral("The file %1 can't be written: %2").arg(fileName, file.errorString()));

    // Pixel data that was left in the replaced file lies elsewhere in the new one.
    TElement* pixelData = m_dataset->Find(tag::PixelData);
    const bool isLeft = pixelData && !pixelData->IsLoaded();
    // Nothing has to be updated unless the file just replaced is the source of this object or of
    // its pixel data. The latter may be another file than m_fileName.
    if (!isOwnSource && !(isLeft && target == QFileInfo(pixelData->m_fileValue->fileName)))
        return;
    // The new file is read again to learn its transfer syntax, the places of its frames and its
    // mark. With the old mark, DicomFileValue::Open would refuse the file from now on.
    TDicomObject saved;
    saved.LoadFromFile(fileName);
    m_transferSyntax = saved.m_transferSyntax;
    m_image = saved.m_image;
    if (isLeft)
        pixelData->m_fileValue = m_image.file;
}

void TDicomObject::SaveToStream(QIODevice& stream, const DicomWriteOptions& options)
{
    SaveToStreamAs(stream, m_transferSyntax, options);
}

void TDicomObject::SaveToStreamAs(
    QIODevice& stream, const QString& transferSyntax, const DicomWriteOptions& options)
{
    TDicomWriter writer(transferSyntax, options);
    if (options.newMetaGroup)
        writer.AddMetaGroup(*m_dataset);
    else
        writer.AddPreamble(m_preamble);
    writer.AddDataset(*m_dataset);
    writer.WriteTo(stream);
}

// An object that left nothing in a file has no source to lose and answers true.
bool TDicomObject::IsSourceIntact() const
{
    try {
        return !m_image.file || m_image.file->Open();
    } catch (const EStreamError&) {
        return false;
    }
}

// Has to be called while the name still leads to the file that was read. If another file is there
// by then, that one is kept, and the comparison of marks refuses it later.
void TDicomObject::KeepSource() const
{
    if (m_image.file && !m_image.file->kept)
        m_image.file->kept = std::make_shared<KeptFile>(m_image.file->fileName);
}

QString TDicomObject::FindKeptSource() const
{
    return m_image.file ? m_image.file->FindKept() : QString();
}

// Gives the whole frame or nothing: a frame that could be read only in part comes back empty.
QByteArray TDicomObject::ReadFrameBytes(int frame) const
{
    if (frame < 0 || std::size_t(frame) >= m_image.frames.size())
        return {};
    QByteArray bytes(m_image.frames[frame].Length(), Qt::Uninitialized);
    const std::uint64_t size =
        ReadFrameBytes(frame, {reinterpret_cast<std::uint8_t*>(bytes.data()), std::size_t(bytes.size())});
    return size == std::uint64_t(bytes.size()) ? bytes : QByteArray();
}

// Returns how many bytes were read, and the rest of target stays untouched. ReadFrame counts in
// size by reference, so the count survives an exception, which is logged here and not passed on.
std::uint64_t TDicomObject::ReadFrameBytes(int frame, std::span<std::uint8_t> target) const
{
    std::uint64_t size = 0;
    if (frame < 0 || std::size_t(frame) >= m_image.frames.size())
        return size;
    try {
        ReadFrame(m_image.frames[frame], target, size);
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("DICOM"), error.Message());
    }
    return size;
}

void TDicomObject::ReadFrame(
    const FrameLocation& frame, std::span<std::uint8_t> target, std::uint64_t& size) const
{
    // Words of big-endian files may reach over the ends of odd frames: then all are turned round at once.
    const bool isAligned = std::ranges::all_of(frame.ranges, [&](const ByteRange& range) {
        // With words of 2 bytes, frames of 3 bytes fail this test: the second word has one byte in
        // each of the first two frames. A swapSize of 1 always passes, while 0 would divide by
        // zero.
        return (range.offset - m_image.offset) % m_image.swapSize == 0
            && range.length % m_image.swapSize == 0;
    });
    const bool fromFile = m_image.file && isAligned;
    std::unique_ptr<QIODevice> device;
    if (fromFile) {
        device = m_image.file->Open();
    } else if (const TElement* element = m_dataset->Find(tag::PixelData)) {
        // The value is loaded into a copy, so that the element of the data set itself stays
        // unloaded and its memory is freed after this call.
        const std::unique_ptr<TElement> copy = element->Clone();
        copy->GetRawData();
        device = copy->OpenValue();
    }

    char* const bytes = reinterpret_cast<char*>(target.data());
    for (const ByteRange& range : frame.ranges) {
        const std::uint64_t wanted = std::min<std::uint64_t>(range.length, target.size() - size);
        // The ranges count from the start of the file, the copy from the start of the value. If
        // the value begins at 4000, a range at 5000 is found at 1000 in the copy.
        if (!device || !device->seek(range.offset - (fromFile ? 0 : m_image.offset)))
            break;
        const qint64 got = std::max<qint64>(device->read(bytes + size, wanted), 0);
        size += got;
        // After a short read the next range would land in the wrong place of the frame, so reading
        // ends here.
        if (std::uint64_t(got) < wanted)
            break;
    }
    if (fromFile)
        SwapNumbers(bytes, size, m_image.swapSize);
}
