/*
 * Reads uncompressed TIFF pictures into pixel blocks and counts the pages of a file. A
 * TiffDirectory keeps the file open and holds the entries of one picture at a time. Describe
 * checks these entries and turns them into a TiffInfo, then ReadImage has ReadStrips join the
 * strips and unpacks, swaps or interleaves the bytes. Describe must come first, since the sizes
 * that the later steps reckon with are only bounded there. Whatever doesn't fit ends in Refuse,
 * whose EAbort reaches the caller except in CountTiffPages, which then keeps the pages counted so
 * far.
 */
#include "data/codecs/TiffReader.h"

#include "data/codecs/FrameLayout.h"

#include <QFile>
#include <QtEndian>

#include <algorithm>
#include <bit>
#include <vector>

namespace {

// The enums are unscoped so that the raw 16-bit numbers of an entry compare with them directly.
// Numbers that aren't listed are kept in the directory and do no harm, as nothing asks for them.
enum TiffTag : std::uint16_t
{
    NewSubfileType = 254,
    ImageWidth = 256,
    ImageLength = 257,
    BitsPerSample = 258,
    Compression = 259,
    PhotometricInterpretation = 262,
    StripOffsets = 273,
    SamplesPerPixel = 277,
    RowsPerStrip = 278,
    StripByteCounts = 279,
    XResolution = 282,
    YResolution = 283,
    PlanarConfiguration = 284,
    ResolutionUnit = 296
};

// The whole-number types that Values can read. An entry of another type counts as having no values
// there; resolutions are fractions and go through Fraction instead.
enum TiffType : std::uint16_t
{
    Byte = 1,
    Short = 3,
    Long = 4
};

// Units of a resolution
constexpr int kNone = 1; // the resolution tells only the shape of the pixels
constexpr int kInches = 2;
constexpr int kCentimetres = 3;

// Bounds both sides, so that they fit an int and the byte count of a whole picture stays far
// inside 64 bits.
constexpr std::int64_t kLongestSide = 1 << 20;

// As this never returns, callers go on after it without an else or a return of their own.
[[noreturn]] void Refuse(const QString& message)
{
    throw EAbort(message);
}

// A picture of a file, at first the first one: its directory and its strips.
class TiffDirectory
{
public:
    explicit TiffDirectory(const QString& fileName);
    // False after the last picture.
    bool GoToNext();

    bool Has(TiffTag tag) const { return Find(tag) != nullptr; }
    // All numbers of an entry; none when it is missing or holds something else.
    std::vector<std::uint32_t> Values(TiffTag tag) const;
    std::uint32_t Value(TiffTag tag, std::uint32_t missing) const;
    std::uint32_t Require(TiffTag tag, const char* name) const;
    double Fraction(TiffTag tag) const;

    bool IsBigEndian() const { return m_isBigEndian; }
    std::size_t FileSize() const { return static_cast<std::size_t>(m_file.size()); }
    void Read(std::uint64_t offset, std::span<std::uint8_t> target) const;

private:
    struct Entry
    {
        std::uint16_t tag;
        std::uint16_t type;
        std::uint32_t count;
        QByteArray value; // the values themselves, or where they lie
    };

    // Works on bytes at any alignment. The constructor has to set m_isBigEndian before the first
    // number is read.
    template <class Number> Number ToHost(const char* bytes) const
    {
        return m_isBigEndian ? qFromBigEndian<Number>(bytes) : qFromLittleEndian<Number>(bytes);
    }
    QByteArray ReadBytes(std::uint64_t offset, std::uint64_t size) const;
    void ReadEntries(std::uint32_t start);
    const Entry* Find(TiffTag tag) const;

    // Reading moves the file position, so the const methods need it mutable. For the same reason
    // one directory can't be read from two threads at once.
    mutable QFile m_file;
    bool m_isBigEndian = false;
    std::vector<Entry> m_entries;
    std::uint64_t m_end = 0; // where the entries end; there stands the place of the next picture
};

// The head is 8 bytes: two letters for the byte order, the number 42 in that order, and the place
// of the first directory. The size is checked first, so that a shorter file is called invalid
// instead of cut off.
TiffDirectory::TiffDirectory(const QString& fileName)
    : m_file(fileName)
{
    const QString invalid = "<" + fileName + "> is not a valid TIFF file.";
    if (!m_file.open(QIODevice::ReadOnly) || m_file.size() < 8)
        Refuse(invalid);
    const QByteArray header = ReadBytes(0, 8);
    m_isBigEndian = header.startsWith("MM");
    if ((!m_isBigEndian && !header.startsWith("II")) || ToHost<std::uint16_t>(header.data() + 2) != 42)
        Refuse(invalid);

    ReadEntries(ToHost<std::uint32_t>(header.data() + 4));
}

// The place of the next picture is read before the entries go. A place of 0 adds no entries, so
// the answer is false, and it stays false in later calls.
bool TiffDirectory::GoToNext()
{
    if (m_entries.empty())
        return false;
    const std::uint32_t next = ToHost<std::uint32_t>(ReadBytes(m_end, 4).constData());
    m_entries.clear();
    ReadEntries(next);
    return !m_entries.empty();
}

void TiffDirectory::ReadEntries(std::uint32_t start)
{
    // A directory can't lie within the 8 bytes of the head, and 0 marks the end of the chain. The
    // list of entries then stays empty, which is how GoToNext sees the end.
    if (start < 8)
        return;
    const std::uint32_t count = ToHost<std::uint16_t>(ReadBytes(start, 2).constData());
    const QByteArray entries = ReadBytes(start + 2, count * 12);
    // With a start of 8 and 3 entries this is 8 + 2 + 36 = 46.
    m_end = std::uint64_t{start} + 2 + count * 12;
    for (std::uint32_t i = 0; i < count; ++i) {
        const char* entry = entries.constData() + i * 12;
        // An entry has 12 bytes: tag, type, count and four bytes of value. These four stay raw,
        // because only the type and count tell whether they are numbers or a place in the file.
        m_entries.push_back({ToHost<std::uint16_t>(entry), ToHost<std::uint16_t>(entry + 2),
            ToHost<std::uint32_t>(entry + 4), QByteArray(entry + 8, 4)});
    }
}

// Answers exactly the wanted number of bytes or raises EAbort, so callers needn't check the
// length.
QByteArray TiffDirectory::ReadBytes(std::uint64_t offset, std::uint64_t size) const
{
    const auto fileSize = static_cast<std::uint64_t>(m_file.size());
    QByteArray bytes;
    // Comparing with the rest of the file avoids a sum that could overflow, and refuses a huge
    // size before memory is taken for it. In a file of 100 bytes, 8 bytes at 96 are refused as
    // only 4 are left.
    if (offset <= fileSize && size <= fileSize - offset && m_file.seek(static_cast<qint64>(offset)))
        bytes = m_file.read(static_cast<qint64>(size));
    if (static_cast<std::uint64_t>(bytes.size()) != size)
        Refuse("The TIFF file <" + m_file.fileName() + "> is cut off.");
    return bytes;
}

void TiffDirectory::Read(std::uint64_t offset, std::span<std::uint8_t> target) const
{
    const auto size = static_cast<qint64>(target.size());
    if (!m_file.seek(static_cast<qint64>(offset))
        || m_file.read(reinterpret_cast<char*>(target.data()), size) != size)
        Refuse("The TIFF file <" + m_file.fileName() + "> is cut off.");
}

// The last one counts when a tag stands twice.
const TiffDirectory::Entry* TiffDirectory::Find(TiffTag tag) const
{
    const auto found = std::find_if(
        m_entries.rbegin(), m_entries.rend(), [tag](const Entry& entry) { return entry.tag == tag; });
    // The pointer leads into m_entries, so it holds only until GoToNext replaces them.
    return found == m_entries.rend() ? nullptr : &*found;
}

std::vector<std::uint32_t> TiffDirectory::Values(TiffTag tag) const
{
    const Entry* entry = Find(tag);
    if (!entry)
        return {};
    const std::uint32_t size = entry->type == Byte ? 1
        : entry->type == Short                     ? 2
        : entry->type == Long                      ? 4
                                                   : 0;
    if (size == 0)
        return {};
    const std::uint64_t length = std::uint64_t{entry->count} * size;
    // Up to four bytes stand in the entry itself, more lie elsewhere in the file. Two Shorts take
    // 4 bytes and are in the entry; three take 6, so the entry holds their place.
    const QByteArray bytes =
        length <= 4 ? entry->value : ReadBytes(ToHost<std::uint32_t>(entry->value.constData()), length);

    // A damaged count can't make this huge: by now the bytes for all values have been found in the
    // file.
    std::vector<std::uint32_t> values(entry->count);
    for (std::uint32_t i = 0; i < entry->count; ++i) {
        const char* value = bytes.constData() + std::size_t{i} * size;
        // Without the cast to an unsigned byte, values above 127 could turn negative and then
        // become huge numbers.
        values[i] = size == 1 ? static_cast<std::uint8_t>(*value)
            : size == 2       ? ToHost<std::uint16_t>(value)
                              : ToHost<std::uint32_t>(value);
    }
    return values;
}

std::uint32_t TiffDirectory::Value(TiffTag tag, std::uint32_t missing) const
{
    const std::vector<std::uint32_t> values = Values(tag);
    return values.empty() ? missing : values.front();
}

std::uint32_t TiffDirectory::Require(TiffTag tag, const char* name) const
{
    const std::vector<std::uint32_t> values = Values(tag);
    if (values.empty())
        Refuse(QStringLiteral("Error reading tag %1.").arg(QLatin1String(name)));
    return values.front();
}

// Reads a numerator and a denominator of 32 bits each: 3000000 and 10000 give 300. A missing entry
// gives 0, and a denominator of 0 counts as 1, so there is no division by zero.
double TiffDirectory::Fraction(TiffTag tag) const
{
    const Entry* entry = Find(tag);
    const std::uint32_t offset = entry ? ToHost<std::uint32_t>(entry->value.constData()) : 0;
    if (offset == 0)
        return 0;
    const QByteArray bytes = ReadBytes(offset, 8);
    const std::uint32_t denominator = ToHost<std::uint32_t>(bytes.constData() + 4);
    return static_cast<double>(ToHost<std::uint32_t>(bytes.constData())) / std::max(denominator, 1u);
}

void CheckGrey(const TiffInfo& info)
{
    // Colour pictures also get here when the caller can use grey only, and are refused by this.
    if (info.photometric > 1)
        Refuse(QStringLiteral("Image is not monochrome!"));
    if (info.bitsPerSample != 4 && info.bitsPerSample != 8 && info.bitsPerSample != 16)
        Refuse(QStringLiteral("Bits per Sample other than 4, 8, 16 not supported!"));
}

void CheckColour(const TiffDirectory& directory)
{
    const std::vector<std::uint32_t> bits = directory.Values(BitsPerSample);
    // Some files give one number for all three samples, others one for each; both will do, but two
    // numbers are refused. Numbers after the third don't count. Describe has already made sure
    // that there is at least one.
    const std::size_t read = std::min<std::size_t>(bits.size(), 3);
    if (read == 2
        || std::any_of(bits.begin(), bits.begin() + read, [](std::uint32_t value) { return value != 8; }))
        Refuse(QStringLiteral("Error: Bits Per Sample (RGB) not 8."));
    const std::uint32_t samples = directory.Require(SamplesPerPixel, "Samples Per Pixel");
    if (samples != 3)
        Refuse(QStringLiteral("RGB TIFF Image's Samples Per Pixel <> 3, but = %1.").arg(samples));
}

TiffInfo Describe(const TiffDirectory& directory, bool greyOnly)
{
    TiffInfo info;
    const std::uint32_t photometric =
        directory.Require(PhotometricInterpretation, "Photometric interpretation");
    if (photometric > 3)
        Refuse(QStringLiteral("Error evaluating Photometric interpretation: %1.").arg(photometric));
    if (photometric == 3)
        Refuse(QStringLiteral("TIFF Palette-color Images are not supported!"));
    info.photometric = static_cast<int>(photometric);

    // Kept in 64 bits until the range is checked, as a 32-bit number from the file could become
    // negative in an int.
    const std::int64_t width = directory.Require(ImageWidth, "Image Width");
    const std::int64_t height = directory.Require(ImageLength, "Image Height");
    if (width < 1 || width > kLongestSide || height < 1 || height > kLongestSide)
        Refuse(QStringLiteral("The TIFF image has an impossible size."));

    // Without a unit the numbers are per inch. 100 dots per centimetre become 254 per inch, while
    // the factor 0 for kNone leaves the resolution unknown.
    const int unit = static_cast<int>(directory.Value(ResolutionUnit, kInches));
    const double factor = unit == kCentimetres ? 2.54 : unit == kNone ? 0 : 1;
    const double x = directory.Fraction(XResolution) * factor;
    const double y = directory.Fraction(YResolution) * factor;
    // One direction alone is of no use, so both stay 0 unless both are known.
    if (x > 0 && y > 0) {
        info.xResolution = x;
        info.yResolution = y;
    }

    info.bitsPerSample = static_cast<int>(directory.Require(BitsPerSample, "Bits Per Sample"));
    if (directory.Value(Compression, 1) != 1)
        Refuse(QStringLiteral("Compressed Tiff images can not be handled!"));
    const bool isColour = info.photometric == 2 && !greyOnly;
    if (isColour)
        CheckColour(directory);
    else
        CheckGrey(info);

    info.layout = DescribePicture(
        static_cast<int>(width), static_cast<int>(height), isColour ? 3 : 1, info.bitsPerSample);
    // With white as zero the stored values stay as they are; MONOCHROME1 tells the display that
    // the lowest value is the brightest.
    if (info.photometric == 0)
        info.layout.photometricInterpretation = QStringLiteral("MONOCHROME1");
    return info;
}

// The strips' bytes one after the other. All strips but the last have the given size where the file tells
// none, as some writers leave them out.
std::vector<std::uint8_t> ReadStrips(
    const TiffDirectory& directory, std::size_t needed, std::size_t stripSize)
{
    const std::vector<std::uint32_t> offsets = directory.Values(StripOffsets);
    std::vector<std::uint32_t> sizes = directory.Values(StripByteCounts);
    // The zeros put here make the loop below fall back on stripSize for each strip.
    if (sizes.empty())
        sizes.resize(offsets.size());
    if (offsets.empty() || sizes.size() != offsets.size())
        Refuse(QStringLiteral("The TIFF image has no strips."));

    // Uncompressed pixels can't take more room than the whole file. Checking this before the
    // allocation keeps a damaged header from asking for terabytes.
    if (needed > directory.FileSize())
        Refuse(QStringLiteral("The TIFF image holds fewer pixels than it describes."));
    std::vector<std::uint8_t> bytes(needed);
    std::size_t filled = 0;
    for (std::size_t i = 0; i < offsets.size() && filled < needed; ++i) {
        const std::size_t size = sizes[i] > 0 ? sizes[i] : stripSize;
        // The last strip is cut to what is still missing, so padding at its end can't overrun the
        // buffer. If 1000 bytes are needed from strips of 400, then 400, 400 and 200 are taken.
        const std::size_t taken = std::min(size, needed - filled);
        directory.Read(offsets[i], std::span(bytes).subspan(filled, taken));
        filled += taken;
    }
    if (filled < needed)
        Refuse(QStringLiteral("The TIFF image holds fewer pixels than it describes."));
    return bytes;
}

TiffImage ReadImage(const QString& fileName, bool greyOnly)
{
    const TiffDirectory directory(fileName);
    TiffImage image{Describe(directory, greyOnly), {}};
    const PixelDescription& layout = image.layout;
    // Rows start at whole bytes: 5 pixels of 4 bits are 20 bits and take 3 bytes.
    const std::size_t rowSize =
        (static_cast<std::size_t>(layout.columns) * layout.samplesPerPixel * image.bitsPerSample + 7) / 8;
    const bool isPlanar = layout.samplesPerPixel == 3 && directory.Value(PlanarConfiguration, 1) == 2;
    // A missing entry means a single strip with all rows. Writers may also put a huge number there
    // for the same thing, which the clamp brings down to the rows of the picture; 0 becomes 1.
    const std::size_t rowsInStrip = std::clamp<std::size_t>(
        directory.Value(RowsPerStrip, static_cast<std::uint32_t>(layout.rows)), 1, layout.rows);
    // A strip of a planar picture has rows of one colour only, a third of rowSize. This divides
    // evenly because colour always has 8 bits a sample: 300 columns give 900 bytes, 300 for each
    // plane.
    const std::vector<std::uint8_t> bytes =
        ReadStrips(directory, rowSize * layout.rows, rowSize / (isPlanar ? 3 : 1) * rowsInStrip);

    image.pixels = std::make_shared<TPixelBlock>(layout.FrameSize());
    if (image.bitsPerSample == 4) { // two pixels a byte, the left one in the high half
        // The byte 0xA3 gives the pixels 10 and 3. The values stay 0 to 15 and aren't stretched.
        // Each row is found by rowSize, so the unused half byte after an odd number of columns is
        // skipped.
        for (int y = 0; y < layout.rows; ++y)
            for (int x = 0; x < layout.columns; ++x)
                image.pixels->Bytes()[static_cast<std::size_t>(y) * layout.columns + x] =
                    x % 2 ? bytes[rowSize * y + x / 2] & 15 : bytes[rowSize * y + x / 2] >> 4;
        return image;
    }
    std::ranges::copy(bytes, image.pixels->Bytes().begin());
    // The bytes were copied in the order of the file, so words need a swap just when that differs
    // from the order of this machine.
    if (image.bitsPerSample == 16 && directory.IsBigEndian() != (std::endian::native == std::endian::big))
        for (std::uint16_t& word : image.pixels->Words())
            word = qbswap(word);
    // Such files hold all of the first colour, then all of the second and third, while the frame
    // is wanted pixel by pixel.
    if (isPlanar)
        image.pixels = InterleavePlanes(*image.pixels, 1);
    return image;
}

}

// Goes through the chain of directories without reading pixels, so a page counts here even if
// ReadTiffFile would refuse its format.
int CountTiffPages(const QString& fileName)
{
    constexpr int kMost = 1000; // a damaged file may lead in a circle
    // Bit 1 marks a reduced copy and bit 4 a transparency mask. Bit 2 marks a page of several and
    // is left out, so that such pages count.
    constexpr std::uint32_t kReducedOrMask = 1 | 4;
    int pages = 0;
    try {
        TiffDirectory directory(fileName);
        // The first picture is the measure for unmarked copies: if it is 1000 wide, one of 499 is
        // left out and one of 500 counts.
        const std::uint32_t width = directory.Value(ImageWidth, 0);
        bool isThere = true;
        // The limit is on the pictures looked at, small copies included, so that a circle made of
        // copies ends too.
        for (int looked = 0; isThere && looked < kMost; ++looked) {
            const bool isSmallCopy = (directory.Value(NewSubfileType, 0) & kReducedOrMask) != 0
                || directory.Value(ImageWidth, 0) < width / 2; // not all programs mark small copies
            pages += !isSmallCopy;
            isThere = directory.GoToNext();
        }
    } catch (const EAbort&) {
        // What can't be read any more is no page.
    }
    return pages;
}

// Takes colour as ReadTiffFile does, so a colour file described here can still be refused by
// ReadTiffImage.
TiffInfo ReadTiffInfo(const QString& fileName)
{
    return Describe(TiffDirectory(fileName), false);
}

TiffImage ReadTiffFile(const QString& fileName)
{
    return ReadImage(fileName, false);
}

TiffImage ReadTiffImage(const QString& fileName)
{
    return ReadImage(fileName, true);
}
