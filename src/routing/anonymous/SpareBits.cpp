#include "routing/anonymous/SpareBits.h"

#include "platform/Exception.h"
#include "routing/anonymous/WordForm.h"

#include <limits>
#include <vector>

namespace {

// Words that follow each other, also from the highest to 0.
class WordRange
{
public:
    WordRange(std::int64_t oneEnd, std::int64_t otherEnd, std::uint32_t allBits)
        : m_allBits(allBits)
    {
        const auto up = std::uint32_t(otherEnd - oneEnd) & allBits;
        const auto down = std::uint32_t(oneEnd - otherEnd) & allBits;
        m_first = std::uint32_t(up <= down ? oneEnd : otherEnd);
        m_length = std::min(up, down);
    }

    bool Contains(std::uint32_t word) const { return ((word - m_first) & m_allBits) <= m_length; }

private:
    std::uint32_t m_allBits;
    std::uint32_t m_first;
    std::uint32_t m_length;
};

enum class Above
{
    Nothing,
    Letters,
    LongValues, // that need more bits than their header tells
    Unclear
};

// Looks at words that are no values, and at the values beside them. Below letters the picture goes on.
template <class Word> class WordJudge
{
public:
    WordJudge(std::span<const Word> words, const PixelDescription& layout, const WordForm& form)
        : m_words(words)
        , m_step(layout.planarConfiguration == 1 ? 1 : std::max(layout.samplesPerPixel, 1))
        , m_form(form)
        , m_allBits(LowestBits(layout.bitsAllocated))
    {
        m_form.FindSigns(words, m_step);
    }

    Above Judge(const SpecialWords& special)
    {
        m_padding.emplace_back(special.padding, special.paddingLimit, m_allBits);
        if (std::ranges::none_of(m_words, [this](Word word) { return IsSpecial(word); }))
            return Above::Nothing;
        const std::optional<WordRange> corner = FindCorner();
        const bool isPadding = corner && IsPadding(*corner);
        if (isPadding)
            m_padding.push_back(*corner);
        const Above above = JudgeEdges();
        return above == Above::Letters && corner && !isPadding ? Above::Unclear : above;
    }

    void Clean(std::span<Word> words) const
    {
        for (Word& word : words)
            if (IsSpecial(word))
                word = Word(m_form.Clean(word));
    }

private:
    // Neither a value nor one that stands for no pixel.
    bool IsSpecial(Word word) const
    {
        return !m_form.HoldsValue(word) && std::ranges::none_of(m_padding, [word](const WordRange& range) {
            return range.Contains(word);
        });
    }

    // Not all headers name what lies around a round or turned picture.
    std::optional<WordRange> FindCorner() const
    {
        const std::size_t size = std::min<std::size_t>(m_words.size(), 4 * m_step);
        for (const auto& corner : {m_words.first(size), m_words.last(size)}) {
            // A lossy compression changes it a little.
            const WordRange range(corner[0] - m_form.Noise(), corner[0] + m_form.Noise(), m_allBits);
            if (std::ranges::all_of(
                    corner, [&](Word word) { return IsSpecial(word) && range.Contains(word); }))
                return range;
        }
        return {};
    }

    // Whether the words are no more alike to the values beside them than by chance.
    bool IsPadding(const WordRange& corner) const
    {
        const auto [lowest, highest] =
            FindValues([&](Word word) { return IsSpecial(word) && corner.Contains(word); });
        std::int64_t alike = 0;
        std::int64_t others = 0;
        ForEachEdge([&](Word value, Word word) {
            const std::int64_t beside = m_form.ValueOf(value);
            if (corner.Contains(word))
                ++(beside >= lowest && beside <= highest ? alike : others);
        });
        return alike < others;
    }

    // The lowest and the highest value of some words.
    template <class IsMeant> std::pair<std::int64_t, std::int64_t> FindValues(IsMeant isMeant) const
    {
        std::int64_t lowest = std::numeric_limits<std::int64_t>::max();
        std::int64_t highest = 0;
        for (const Word word : m_words)
            if (isMeant(word)) {
                lowest = std::min(lowest, m_form.ValueOf(word));
                highest = std::max(highest, m_form.ValueOf(word));
            }
        return {lowest, highest};
    }

    Above JudgeEdges() const
    {
        const auto [lowest, highest] = FindValues([this](Word word) { return IsSpecial(word); });
        // A single value below all letters is that of an empty picture.
        const std::int64_t stepBelow = lowest == highest ? 2 : m_form.Step();
        std::size_t letters = 0;
        std::size_t longValues = 0;
        std::size_t others = 0;
        ForEachEdge([&](Word value, Word word) {
            if (!IsSpecial(word))
                return;
            const std::int64_t jump = m_form.LongValueOf(value) - m_form.LongValueOf(word);
            const std::int64_t jumpBelow = m_form.ValueOf(value) - m_form.ValueOf(word);
            ++(std::abs(jump) < m_form.Step()         ? longValues
                    : std::abs(jumpBelow) < stepBelow ? letters
                                                      : others);
        });
        if (longValues * 4 >= letters + others)
            return Above::LongValues;
        const auto count = std::ranges::count_if(m_words, [this](Word word) { return IsSpecial(word); });
        const bool isSmallPart = std::size_t(count) <= m_words.size() / 2;
        return letters >= others && isSmallPart ? Above::Letters : Above::Unclear;
    }

    // Calls use with each two pixels beside each other of which one holds a value and the other one doesn't.
    template <class Use> void ForEachEdge(Use use) const
    {
        for (std::size_t i = m_step; i < m_words.size(); ++i) {
            const Word word = m_words[i];
            const Word before = m_words[i - m_step];
            const bool isValue = m_form.HoldsValue(word);
            if (isValue != m_form.HoldsValue(before))
                isValue ? use(word, before) : use(before, word);
        }
    }

    const std::span<const Word> m_words;
    const std::size_t m_step; // from a sample to the same one of the next pixel
    WordForm m_form;
    const std::uint32_t m_allBits;
    std::vector<WordRange> m_padding;
};

// Bits below the values that change from pixel to pixel are no letters but a part of the picture: its header
// names a wrong place.
template <class Word> bool IsNoise(std::span<const Word> words, std::uint32_t bits)
{
    std::size_t changes = 0;
    for (std::size_t i = 1; i < words.size(); ++i)
        changes += ((words[i] ^ words[i - 1]) & bits) != 0;
    return changes > words.size() / 8;
}

}

std::optional<SpareBits> SpareBits::Find(const PixelDescription& layout, const SpecialWords& special)
{
    const int allocated = layout.bitsAllocated;
    const bool isWord = allocated == 8 || allocated == 16 || allocated == 32;
    if (!isWord || layout.bitsStored < 1 || layout.bitsStored >= allocated || layout.highBit >= allocated)
        return {};
    SpareBits bits;
    bits.m_layout = layout;
    bits.m_special = special;
    return bits;
}

// The bits of overlays get what the other ones above the value have. Answers whether something was drawn.
template <class Word> bool SpareBits::RemoveOverlays(std::span<Word> words, std::uint32_t above) const
{
    const std::uint32_t sign = m_layout.isSigned ? 1u << m_layout.highBit : 0;
    const std::uint32_t others = above & ~m_special.overlays;
    const std::uint32_t overlays = above & m_special.overlays;
    bool wasDrawn = false;
    for (Word& word : words) {
        const bool isFilled = (word & sign) != 0 && others != 0 && (word & others) == others;
        const Word plain = Word(isFilled ? word | overlays : word & ~overlays);
        wasDrawn |= plain != word;
        word = plain;
    }
    return wasDrawn;
}

template <class Word> bool SpareBits::Clean(std::span<Word> words) const
{
    const int allocated = m_layout.bitsAllocated;
    int below = std::max(m_layout.highBit + 1 - m_layout.bitsStored, 0); // some headers lack the high bit
    if (below > 0 && IsNoise<Word>(words, LowestBits(below)))
        below = 0;
    const std::uint32_t above = LowestBits(allocated) & ~LowestBits(m_layout.highBit + 1);
    bool hadLetters = (above & m_special.overlays) != 0 && RemoveOverlays(words, above);
    for (Word& word : words) {
        hadLetters = hadLetters || (word & LowestBits(below)) != 0;
        word = Word(word & ~LowestBits(below));
    }

    for (int stored = m_layout.bitsStored; stored + below < allocated; ++stored) {
        const WordForm form(allocated, stored, stored + below, m_layout.isSigned);
        WordJudge<Word> judge(words, m_layout, form);
        switch (judge.Judge(m_special)) {
        case Above::Nothing:
            return hadLetters;
        case Above::Letters:
            judge.Clean(words);
            return true;
        case Above::LongValues:
            break; // and there may be letters above them
        case Above::Unclear:
            throw EAbort(QStringLiteral("The image can't be made anonymous: it has values that its header "
                                        "doesn't allow, and they may be letters."));
        }
    }
    return hadLetters;
}

template bool SpareBits::Clean(std::span<std::uint8_t> words) const;
template bool SpareBits::Clean(std::span<std::uint16_t> words) const;
template bool SpareBits::Clean(std::span<std::uint32_t> words) const;
