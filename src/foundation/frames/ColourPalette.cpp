/*
 * Turns the palette tables of a DICOM dataset into a list of colours for pixel values. ReadChannel
 * takes one colour at a time: its descriptor, then its plain entries or, without those, the
 * segments that SegmentedTable expands, all reduced to 8 bits. ReadColourPalette joins the three
 * channels and gives nothing when one is unusable. ColourPalette::At then finds the colour of a
 * pixel value.
 */
#include "foundation/frames/ColourPalette.h"

#include "foundation/dicom/Dataset.h"

#include <QtEndian>

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

using Numbers = std::vector<std::uint16_t>;

// The value of an element as numbers of one or two bytes.
Numbers ReadNumbers(const TDataset& dataset, DicomTag tag, int bytesPerNumber)
{
    const TElement* element = dataset.Find(tag);
    const QByteArray data = element ? element->GetRawData() : QByteArray();
    if (bytesPerNumber == 1)
        return Numbers(reinterpret_cast<const std::uint8_t*>(data.begin()),
            reinterpret_cast<const std::uint8_t*>(data.end()));
    // An odd last byte is left out: 7 bytes give 3 numbers.
    Numbers numbers(data.size() / 2);
    if (!numbers.empty())
        qFromLittleEndian<std::uint16_t>(data.constData(), std::ssize(numbers), numbers.data());
    return numbers;
}

// Builds the entries of one colour from segments: runs of values, straight lines to a value, repeated
// segments.
class SegmentedTable
{
public:
    SegmentedTable(Numbers segments, int bytesPerNumber, std::size_t entryCount)
        : m_segments(std::move(segments))
        , m_bytesPerNumber(bytesPerNumber)
        , m_entryCount(entryCount)
    {
        // The number of segments isn't known, so the count of all numbers serves as an upper
        // bound; the end of the data stops the loop.
        Append(0, m_segments.size(), false);
    }
    const Numbers& Entries() const { return m_entries; }

private:
    void Append(std::size_t position, std::size_t segmentCount, bool isRepeat)
    {
        // Each segment has its kind, its length and at least one more number.
        while (segmentCount-- > 0 && position + 2 < m_segments.size() && m_entries.size() < m_entryCount) {
            // The numbers 0, 2, 10, 20, 1, 4, 100 give the run 10, 20 and then a line in four
            // steps: 40, 60, 80, 100.
            const int kind = m_segments[position];
            const std::size_t length = m_segments[position + 1];
            position += 2;
            if (kind == 0) {
                // A length that reaches beyond the data is cut to what is there.
                const std::size_t end = std::min(position + length, m_segments.size());
                m_entries.insert(m_entries.end(), m_segments.begin() + position, m_segments.begin() + end);
                position = end;
            } else if (kind == 1 && !m_entries.empty()) {
                // A line starts from the entry before it, hence the condition that there is one.
                AppendLine(m_segments[position++], length);
            } else if (kind == 2 && !isRepeat) {
                const std::size_t offsetSize = 4 / m_bytesPerNumber;
                // Here the length counts segments, not entries. Inside a repeat no further repeat
                // is followed, so segments that point to themselves can't recurse without end.
                Append(ReadOffset(position, offsetSize), length, true);
                position += offsetSize;
            } else {
                // Without a known kind there is no telling where the next segment begins.
                return;
            }
        }
    }

    void AppendLine(int last, std::size_t length)
    {
        const int first = m_entries.back();
        // Counting from 1 leaves out the starting value, which is already the last entry, and ends
        // exactly on the new one.
        for (std::size_t i = 1; i <= length; ++i)
            m_entries.push_back(
                static_cast<std::uint16_t>(std::lround(first + double(last - first) * i / length)));
    }

    std::size_t ReadOffset(std::size_t position, std::size_t size) const
    {
        // The offset has 32 bits, lowest part first, in four bytes or two words: the words 2 and 1
        // give 65538.
        std::size_t offset = 0;
        for (std::size_t i = 0; i < size && position + i < m_segments.size(); ++i)
            offset |= std::size_t{m_segments[position + i]} << (i * 8 * m_bytesPerNumber);
        return offset;
    }

    Numbers m_segments;
    int m_bytesPerNumber;
    std::size_t m_entryCount;
    Numbers m_entries;
};

struct Channel
{
    int first = 0;
    std::vector<std::uint8_t> values;

    // Beyond its end a channel keeps its last value. The values must not be empty, or the
    // subtraction would wrap round; ReadChannel returns no channel without entries.
    int At(std::size_t index) const { return values[std::min(index, values.size() - 1)]; }
};

// Red, green and blue have numbers that follow each other.
std::optional<Channel> ReadChannel(const TDataset& dataset, int colour)
{
    const Numbers descriptor = ReadNumbers(dataset, tag::RedPaletteColorLookupTableDescriptor + colour, 2);
    if (descriptor.size() < 3 || (descriptor[2] != 8 && descriptor[2] != 16))
        return {};
    // The descriptor holds the entry count, the first pixel value and the bits per entry. A count
    // of 65536 doesn't fit into 16 bits and is written as 0.
    const std::size_t entryCount = descriptor[0] ? descriptor[0] : 65536;
    const bool isSigned = dataset.GetInt(tag::PixelRepresentation) == 1;
    const int bits = descriptor[2];

    // Small entries are packed, or fill the low half of a word each.
    const DicomTag dataTag = tag::RedPaletteColorLookupTableData + colour;
    const TElement* data = dataset.Find(dataTag);
    // 256 small entries take 256 bytes when packed and 512 as words, so a length below twice the
    // count tells them apart.
    const bool isPacked = bits == 8 && data && data->GetValueLength() < 2 * entryCount;
    Numbers entries = ReadNumbers(dataset, dataTag, isPacked ? 1 : 2);
    if (entries.empty())
        entries = SegmentedTable(
            ReadNumbers(dataset, tag::SegmentedRedPaletteColorLookupTableData + colour, bits / 8), bits / 8,
            entryCount)
                      .Entries();
    if (entries.empty())
        return {};
    // Segments may run past the count, since it is checked only between them. A table that is too
    // short isn't filled up.
    entries.resize(std::min(entries.size(), entryCount));

    // With signed pixels the first value is signed as well: 64512 then means -1024.
    Channel channel{isSigned ? static_cast<std::int16_t>(descriptor[1]) : descriptor[1], {}};
    // Entries of 16 bits keep their high byte, so 0xABCD becomes 0xAB.
    std::ranges::transform(entries, std::back_inserter(channel.values),
        [bits](std::uint16_t entry) { return static_cast<std::uint8_t>(bits == 16 ? entry >> 8 : entry); });
    return channel;
}

}

QRgb ColourPalette::At(int value) const
{
    // The subtraction needs 64 bits, as two int values far apart would overflow. Values outside
    // the table get its first or last colour: with first at -1024, the value -2000 gives index
    // -976 and so entry 0.
    const std::int64_t index = std::int64_t{value} - first;
    return colours[std::clamp<std::int64_t>(index, 0, std::ssize(colours) - 1)];
}

std::optional<ColourPalette> ReadColourPalette(const TDataset& dataset)
{
    const auto red = ReadChannel(dataset, 0);
    const auto green = ReadChannel(dataset, 1);
    const auto blue = ReadChannel(dataset, 2);
    if (!red || !green || !blue)
        return {};

    ColourPalette palette;
    // The first value of red stands for all three colours. The longest channel sets the size, and
    // At fills up the shorter ones.
    palette.first = red->first;
    palette.colours.resize(std::max({red->values.size(), green->values.size(), blue->values.size()}));
    for (std::size_t i = 0; i < palette.colours.size(); ++i)
        palette.colours[i] = qRgb(red->At(i), green->At(i), blue->At(i));
    return palette;
}
