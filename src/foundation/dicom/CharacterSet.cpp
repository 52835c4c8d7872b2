/*
 * Converts DICOM texts between bytes and UTF-16 with iconv, led by the value that names the
 * character sets. Plain ASCII skips the conversion. Decoding starts in the first set and follows
 * the escape sequences in the bytes; encoding uses a single set for the whole text, or picks a set
 * for each character and writes the sequences itself. Both directions look sets up in kCodeSets
 * and must agree on where the first set holds again.
 */
#include "foundation/dicom/CharacterSet.h"

#include "platform/AnsiText.h"

#include <algorithm>
#include <vector>

#include <iconv.h>

namespace {

constexpr char kEscape = '\x1B';

enum class Form
{
    Single,    // one byte, or the upper half of the codes next to ASCII
    DoubleLow, // two bytes below 0x80 each, in place of ASCII
};

struct CodeSet
{
    int number;         // as in "ISO_IR 100"; 0 for sets that are named otherwise
    const char* name;   // for iconv
    const char* escape; // what switches to the set, behind the escape character
    Form form = Form::Single;
    const char* prefix = ""; // before each pair, in the code that iconv knows
};

// clang-format off
constexpr CodeSet kCodeSets[] = {
    {6,   "ASCII",       "(B"},
    {100, "ISO-8859-1",  "-A"},
    {101, "ISO-8859-2",  "-B"},
    {109, "ISO-8859-3",  "-C"},
    {110, "ISO-8859-4",  "-D"},
    {144, "ISO-8859-5",  "-L"},
    {127, "ISO-8859-6",  "-G"},
    {126, "ISO-8859-7",  "-F"},
    {138, "ISO-8859-8",  "-H"},
    {148, "ISO-8859-9",  "-M"},
    {203, "ISO-8859-15", "-b"},
    {166, "TIS-620",     "-T"},
    {13,  "CP932",       ")I"},
    {87,  "EUC-JP",      "$B",  Form::DoubleLow},
    {159, "EUC-JP",      "$(D", Form::DoubleLow, "\x8F"},
    {149, "EUC-KR",      "$)C"},
    {58,  "EUC-CN",      "$)A"},
    {192, "UTF-8",       ""},
    {0,   "GB18030",     ""},
    {0,   "GBK",         ""},
};
// clang-format on
const CodeSet& kAscii = kCodeSets[0];
constexpr int kKatakana = 13;

class Converter
{
public:
    Converter(const char* to, const char* from)
        : m_handle(iconv_open(to, from))
    {
    }
    ~Converter()
    {
        if (IsOpen())
            iconv_close(m_handle);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    // Converts as far as the bytes make sense, and takes what it read from them.
    QByteArray Convert(QByteArrayView& bytes)
    {
        // A converter that couldn't be opened takes nothing, so Decode yields one U+FFFD a byte
        // and Encode gives up.
        if (!IsOpen())
            return {};
        // Gives each input byte room for 4, so that the input and not the space decides where
        // iconv stops.
        QByteArray result(bytes.size() * 4 + 4, Qt::Uninitialized);
        char* in = const_cast<char*>(bytes.data());
        std::size_t inLeft = bytes.size();
        char* out = result.data();
        std::size_t outLeft = result.size();
        // The return value isn't needed: what couldn't be converted shows in inLeft. The second
        // call, without input, writes out what the converter holds back and resets it.
        iconv(m_handle, &in, &inLeft, &out, &outLeft);
        iconv(m_handle, nullptr, nullptr, &out, &outLeft);
        bytes = bytes.last(inLeft);
        result.truncate(result.size() - outLeft);
        return result;
    }

private:
    bool IsOpen() const { return m_handle != reinterpret_cast<iconv_t>(-1); }

    iconv_t m_handle;
};

QString Decode(QByteArrayView bytes, const char* name)
{
    Converter converter("UTF-16LE", name);
    QString text;
    while (!bytes.isEmpty()) {
        const QByteArray part = converter.Convert(bytes);
        text += QStringView(reinterpret_cast<const char16_t*>(part.data()), part.size() / 2);
        // Bytes are left when one has no meaning here. It becomes U+FFFD and the conversion goes
        // on behind it, so each turn takes at least one byte.
        if (!bytes.isEmpty()) {
            text += QChar::ReplacementCharacter;
            bytes = bytes.sliced(1);
        }
    }
    return text;
}

// Gives nothing unless the whole text was converted. For Katakana the sizes must match too: a
// kanji takes two bytes in CP932 and is refused.
std::optional<QByteArray> Encode(QStringView text, const CodeSet& set)
{
    QByteArrayView bytes(reinterpret_cast<const char*>(text.utf16()), text.size() * 2);
    QByteArray result = Converter(set.name, "UTF-16LE").Convert(bytes);
    // iconv knows Katakana only as a part of a larger code: its characters of a single byte.
    if (!bytes.isEmpty() || (set.number == kKatakana && result.size() != text.size()))
        return {};
    return result;
}

// "ISO_IR 100", "ISO 2022 IR 100" and the misspelt "ISO-IR 100" are one set.
const CodeSet& FindCodeSet(QByteArrayView term)
{
    // "ISO_IR 100" yields 100 and is found by number; "GB18030" has no blank, yields 0 and is
    // found by name. Empty and unknown terms count as ASCII.
    term = term.trimmed();
    const qsizetype blank = term.lastIndexOf(' ');
    const int number = blank < 0 ? 0 : term.sliced(blank + 1).toInt();
    const auto found = std::ranges::find_if(kCodeSets,
        [&](const CodeSet& set) { return number ? set.number == number : term == QByteArrayView(set.name); });
    return found == std::end(kCodeSets) ? kAscii : *found;
}

std::vector<const CodeSet*> FindCodeSets(const QByteArray& characterSet)
{
    // Never stays empty, since split gives one empty term for an empty value. "ISO 2022 IR 87"
    // alone becomes ASCII followed by that set.
    std::vector<const CodeSet*> sets;
    for (const QByteArray& term : characterSet.split('\\'))
        sets.push_back(&FindCodeSet(term));
    // Pairs only stand behind escape sequences. Some writers forget the blank first set before them.
    if (sets.front()->form == Form::DoubleLow)
        sets.insert(sets.begin(), &kAscii);
    return sets;
}

// Behind a delimiter the first character set holds again.
bool IsDelimiter(char c)
{
    return QByteArrayView("\\^=\r\n\f\t").contains(c);
}

QString DecodeRun(QByteArrayView bytes, const CodeSet& set)
{
    if (bytes.isEmpty())
        return {};
    // ASCII also stands for missing and unknown names, so its bytes above 0x7F go through
    // AnsiToText rather than becoming U+FFFD.
    if (set.number == 6 || set.number == 100)
        return AnsiToText(bytes);
    if (set.form == Form::Single)
        return Decode(bytes, set.name);

    QByteArray pairs;
    // The upper bit makes a pair EUC, which iconv knows: 24 22 becomes A4 A2, or 8F A4 A2 with the
    // prefix. A single byte at the end is dropped.
    for (qsizetype i = 0; i + 1 < bytes.size(); i += 2)
        pairs.append(set.prefix).append(char(bytes[i] | 0x80)).append(char(bytes[i + 1] | 0x80));
    return Decode(pairs, set.name);
}

// The set that an escape sequence at the start of the bytes switches to; the bytes go on behind it.
const CodeSet& TakeEscape(QByteArrayView& bytes, const CodeSet& first)
{
    bytes = bytes.sliced(1);
    for (const char* ascii : {"(B", "(J"})
        if (bytes.startsWith(ascii)) {
            bytes = bytes.sliced(2);
            return first;
        }
    // Sets without a sequence are passed over, as an empty one would match everything. Of an
    // unknown sequence only the escape character is taken; its other bytes are read as text.
    for (const CodeSet& set : kCodeSets)
        if (*set.escape && bytes.startsWith(set.escape)) {
            bytes = bytes.sliced(qstrlen(set.escape));
            return set;
        }
    return first;
}

QString DecodeWithEscapes(QByteArrayView bytes, const CodeSet& first)
{
    QString text;
    const CodeSet* set = &first;
    while (!bytes.isEmpty()) {
        if (bytes[0] == kEscape)
            set = &TakeEscape(bytes, first);
        // Pairs can contain the codes of delimiters, such as 5C, so only an escape character ends
        // a run of them.
        const auto end = std::ranges::find_if(
            bytes, [&](char c) { return c == kEscape || (set->form == Form::Single && IsDelimiter(c)); });
        const qsizetype length = end - bytes.begin();
        text += DecodeRun(bytes.first(length), *set);
        bytes = bytes.sliced(length);
        // Only a delimiter can stand here. It is copied as it is and brings back the first set.
        if (!bytes.isEmpty() && bytes[0] != kEscape) {
            text += QLatin1Char(bytes[0]);
            bytes = bytes.sliced(1);
            set = &first;
        }
    }
    return text;
}

std::optional<QByteArray> EncodeCharacter(QStringView character, const CodeSet& set)
{
    std::optional<QByteArray> bytes = Encode(character, set);
    if (!bytes || set.form == Form::Single)
        return bytes;
    // EUC-JP also has single bytes for ASCII, 8E and a byte for half-width Katakana, and 8F before
    // the pairs of its other table. Prefix, length and range together let through only pairs of
    // this set.
    const QByteArrayView prefix(set.prefix);
    if (!bytes->startsWith(prefix) || bytes->size() != prefix.size() + 2
        || uchar(bytes->at(prefix.size())) < 0xA1)
        return {};
    QByteArray pair = bytes->last(2);
    for (char& c : pair)
        c = char(c & 0x7F);
    return pair;
}

// Writes each character in the first set that has it, with escape sequences where the set changes.
std::optional<QByteArray> EncodeWithEscapes(QStringView text, const std::vector<const CodeSet*>& sets)
{
    QByteArray result;
    const CodeSet* current = sets.front();
    // Only pairs take the place of ASCII; a set in the upper half can stay on while ASCII is
    // written.
    const auto backToAscii = [&] {
        if (current->form == Form::DoubleLow) {
            result.append(kEscape).append(sets.front()->number == kKatakana ? "(J" : "(B");
            current = sets.front();
        }
    };
    for (qsizetype i = 0; i < text.size();) {
        // A surrogate pair is one character and must be converted whole.
        const qsizetype length = text[i].isHighSurrogate() && i + 1 < text.size() ? 2 : 1;
        const QStringView character = text.sliced(i, length);
        i += length;
        if (character[0].unicode() < 0x80) {
            const char c = char(character[0].unicode());
            backToAscii();
            result.append(c);
            // DecodeWithEscapes goes back to the first set here, so the next character of another
            // set needs its sequence again.
            if (IsDelimiter(c))
                current = sets.front();
            continue;
        }
        std::optional<QByteArray> bytes;
        // The search ends at the first set that has the character, so bytes then holds the result
        // of that set. If none has it, the whole text is refused.
        const auto set = std::ranges::find_if(sets, [&](const CodeSet* candidate) {
            return (bytes = EncodeCharacter(character, *candidate)).has_value();
        });
        if (set == sets.end())
            return {};
        if (*set != current)
            result.append(kEscape).append((*set)->escape);
        current = *set;
        result.append(*bytes);
    }
    // A text that ends in pairs is closed with a switch back.
    backToAscii();
    return result;
}

}

bool IsPlainText(QByteArrayView bytes)
{
    return std::ranges::all_of(bytes, [](char c) { return c >= 0 && c != kEscape; });
}

QString DecodeDicomText(QByteArrayView bytes, const QByteArray& characterSet)
{
    if (IsPlainText(bytes))
        return QString::fromLatin1(bytes);
    // The first set is enough, since each escape sequence tells which set follows.
    const CodeSet& first = *FindCodeSets(characterSet).front();
    return bytes.contains(kEscape) ? DecodeWithEscapes(bytes, first) : DecodeRun(bytes, first);
}

std::optional<QByteArray> EncodeDicomText(QStringView text, const QByteArray& characterSet)
{
    if (std::ranges::all_of(text, [](QChar c) { return c.unicode() < 0x80; }))
        return text.toLatin1();
    const std::vector<const CodeSet*> sets = FindCodeSets(characterSet);
    // A single set is written without escape sequences. FindCodeSets puts ASCII before a leading
    // set of pairs, so Encode never gets one from here.
    return sets.size() == 1 ? Encode(text, *sets.front()) : EncodeWithEscapes(text, sets);
}
