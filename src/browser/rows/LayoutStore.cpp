/*
 * Turns a BrowserLayout into a compact row of bytes and back, and keeps it as hexadecimal text in
 * an ini file. SaveLayout takes the bytes from WriteLayout and appends a CRC-32; LoadLayout checks
 * and removes that before ReadLayout sees the rest. The bytes carry the kind of each value but no
 * field names, so WriteLayout and ReadLayout must go through the same fields in the same order.
 * Damage found on the way raises an error, which LoadLayout logs and answers with no layout.
 */
#include "browser/rows/LayoutStore.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/Log.h"
#include "platform/AnsiText.h"
#include "platform/Crc32.h"
#include "platform/DataFolder.h"
#include "platform/Exception.h"
#include "platform/UserName.h"

#include <QtEndian>

#include <limits>

namespace {

const QString kSection = QStringLiteral("DataSelector");
constexpr qsizetype kLargestLayout = 65535;
// VR numbers from 0 to 31 are accepted. They are stored as plain integers, so renumbering the VRs
// would change the meaning of stored layouts.
constexpr int kStoredVRCount = 32;

// The options are stored in this order, as one Boolean each. Before them stands the Boolean of a state that
// isn't kept any more.
constexpr TDSOption kStoredOptions[] = {dsDragReorder, dsColumnSizing, dsAllowSorting, dsAllowMultiselect,
    dsAllowDelete, dsHeaderHighlight, dsIncreaseFontSize, dsLoadOnDblClick};

// Each value stands behind a byte that tells its kind.
enum ValueKind : std::uint8_t
{
    // These numbers are part of the stored form and can't be changed without making stored layouts
    // unreadable.
    Int8 = 2,
    Int16 = 3,
    Int32 = 4,
    ShortText = 6,
    False = 8,
    True = 9,
    LongText = 12,
    Utf8Text = 20
};

// The overload decides the kind that is written. Sizes and enumerations are cast to int by the
// caller; a qsizetype would suit bool and int equally well and not compile.
class LayoutWriter
{
public:
    void Write(bool value) { m_bytes += static_cast<char>(value ? True : False); }
    // Takes the smallest signed form that holds the value: 100 becomes 02 64, 230 becomes 03 E6
    // 00. A tag element from 0x8000 on no longer fits 16 signed bits and takes the 32-bit form.
    void Write(int value)
    {
        if (Fits<std::int8_t>(value))
            Put(Int8), Put(static_cast<std::int8_t>(value));
        else if (Fits<std::int16_t>(value))
            Put(Int16), Put(static_cast<std::int16_t>(value));
        else
            Put(Int32), Put(static_cast<std::int32_t>(value));
    }
    void Write(const QString& text)
    {
        const QByteArray utf8 = text.toUtf8();
        // Only ASCII needs as many bytes in UTF-8 as it has UTF-16 units; any other character
        // needs more. "Sex" is stored as 06 03 53 65 78. The length counts bytes, not characters.
        const bool isAscii = utf8.size() == text.size();
        if (isAscii && utf8.size() <= 255)
            Put(ShortText), Put(static_cast<std::uint8_t>(utf8.size()));
        else
            Put(isAscii ? LongText : Utf8Text), Put(static_cast<std::int32_t>(utf8.size()));
        m_bytes += utf8;
    }
    const QByteArray& Bytes() const { return m_bytes; }

private:
    template <class Number> static bool Fits(int value) { return value == static_cast<Number>(value); }
    template <class Number> void Put(Number value)
    {
        // Little-endian on any machine, so that the file doesn't depend on the processor.
        const Number stored = qToLittleEndian(value);
        m_bytes.append(reinterpret_cast<const char*>(&stored), sizeof stored);
    }
    void Put(ValueKind kind) { m_bytes += static_cast<char>(kind); }

    QByteArray m_bytes;
};

[[noreturn]] void RefuseLayout()
{
    throw EStreamError(QStringLiteral("The stored columns are damaged."));
}

// Takes values from the front of a view, which shrinks with each one. It doesn't own the bytes, so
// they must outlive the reader.
class LayoutReader
{
public:
    explicit LayoutReader(QByteArrayView bytes)
        : m_bytes(bytes)
    {
    }

    bool ReadBool()
    {
        const auto kind = Take<std::uint8_t>();
        if (kind != True && kind != False)
            RefuseLayout();
        return kind == True;
    }
    int ReadInt(int lowest = std::numeric_limits<int>::min(), int highest = std::numeric_limits<int>::max())
    {
        const auto kind = Take<std::uint8_t>();
        const int value = kind == Int8 ? Take<std::int8_t>()
            : kind == Int16            ? Take<std::int16_t>()
            : kind == Int32            ? Take<std::int32_t>()
                                       : (RefuseLayout(), 0);
        // The limits keep callers from casting a number to an enumeration that has no such value.
        if (value < lowest || value > highest)
            RefuseLayout();
        return value;
    }
    QString ReadText()
    {
        const auto kind = Take<std::uint8_t>();
        if (kind != ShortText && kind != LongText && kind != Utf8Text)
            RefuseLayout();
        const QByteArrayView text =
            TakeBytes(kind == ShortText ? Take<std::uint8_t>() : Take<std::int32_t>());
        // The two older kinds are read in the ANSI code page. LayoutWriter uses them for ASCII
        // only.
        return kind == Utf8Text ? QString::fromUtf8(text) : AnsiToText(text);
    }

private:
    QByteArrayView TakeBytes(qsizetype size)
    {
        // A 32-bit length can be negative in damaged data, so both ends are tested before the view
        // is cut.
        if (size < 0 || size > m_bytes.size())
            RefuseLayout();
        const QByteArrayView taken = m_bytes.first(size);
        m_bytes = m_bytes.sliced(size);
        return taken;
    }
    template <class Number> Number Take()
    {
        return qFromLittleEndian<Number>(TakeBytes(sizeof(Number)).data());
    }

    QByteArrayView m_bytes;
};

QString KeyOf(int browserID)
{
    // User "reader" and browser 2 give "(reader~2)". A name of 24 letters gives "(~2)", which is
    // shared by all users with names that long.
    const QString user = SystemUserName();
    // Layouts are stored by user. Names of 24 letters and more count as none, as in the files of older
    // programs.
    return QStringLiteral("(%1~%2)").arg(user.size() < 24 ? user : QString()).arg(browserID);
}

}

// A column for the sex of a patient takes 20 bytes: six small integers of 2 bytes each, 5 for the
// caption "Sex" and 3 Booleans. The number of sets isn't written, as it is fixed.
QByteArray WriteLayout(const BrowserLayout& layout)
{
    LayoutWriter writer;
    writer.Write(static_cast<int>(layout.viewKind));
    writer.Write(false);
    for (const TDSOption option : kStoredOptions)
        writer.Write(layout.options.testFlag(option));
    for (const TTagItems& columns : layout.headers) {
        writer.Write(static_cast<int>(columns.size()));
        for (const TTagItem& column : columns) {
            writer.Write(static_cast<int>(column.alignment));
            writer.Write(static_cast<int>(column.vr));
            writer.Write(static_cast<int>(column.sortOrder));
            writer.Write(column.headerWidth);
            writer.Write(static_cast<int>(TagGroup(column.tag)));
            writer.Write(static_cast<int>(TagElement(column.tag)));
            writer.Write(column.description);
            writer.Write(column.keyValue);
            writer.Write(column.visible);
            writer.Write(column.format);
        }
    }
    return writer.Bytes();
}

BrowserLayout ReadLayout(QByteArrayView bytes)
{
    LayoutReader reader(bytes);
    BrowserLayout layout;
    // The range holds only while these two are the first and last view kinds.
    layout.viewKind = static_cast<TViewKind>(reader.ReadInt(vkPatientStudyView, vkPatientView));
    // The value isn't used, but its byte must be consumed or all that follows would be read one
    // place off.
    reader.ReadBool();
    for (const TDSOption option : kStoredOptions)
        layout.options.setFlag(option, reader.ReadBool());
    for (TTagItems& columns : layout.headers)
        for (int count = reader.ReadInt(0); count > 0; --count) {
            TTagItem& column = columns.emplace_back();
            column.alignment = static_cast<TDSAlignment>(reader.ReadInt(alLeft, alRight));
            column.vr = static_cast<VR>(reader.ReadInt(0, kStoredVRCount - 1));
            column.sortOrder = static_cast<TSortOrder>(reader.ReadInt(soNone, soDescending));
            column.headerWidth = reader.ReadInt();
            // Read in a statement of its own, because the order in which arguments are evaluated
            // isn't fixed and group and element could change places.
            const int group = reader.ReadInt(0, 0xFFFF);
            column.tag = MakeTag(group, reader.ReadInt(0, 0xFFFF));
            column.description = reader.ReadText();
            column.keyValue = reader.ReadBool();
            column.visible = reader.ReadBool();
            column.format = reader.ReadBool();
        }
    return layout;
}

std::optional<BrowserLayout> LoadLayout(int browserID)
{
    try {
        const QString stored =
            TIniFile::Load(DataPath(kDataSelectorIni)).Value(kSection, KeyOf(browserID)).value_or(QString());
        // Nothing stored is the usual state of a new user and isn't logged.
        if (stored.isEmpty())
            return {};
        const QByteArray bytes = QByteArray::fromHex(stored.toLatin1());
        const QByteArrayView content = QByteArrayView(bytes).chopped(std::min<qsizetype>(4, bytes.size()));
        // The emptiness test has to come first. Content that isn't empty means at least 5 bytes,
        // so the 4 of the checksum surely follow its end.
        if (content.isEmpty() || qFromLittleEndian<std::uint32_t>(content.end()) != Crc32(content))
            RefuseLayout();
        return ReadLayout(content);
    } catch (const Exception& error) {
        LogWarning(QStringLiteral("LoadLayout"), error.Message());
        return {};
    }
}

void SaveLayout(int browserID, const BrowserLayout& layout)
{
    QByteArray bytes = WriteLayout(layout);
    const std::uint32_t checksum = qToLittleEndian(Crc32(bytes));
    bytes.append(reinterpret_cast<const char*>(&checksum), sizeof checksum);
    // The limit includes the checksum and counts bytes before they double as hexadecimal digits.
    // The error comes before the file is touched, so the layout stored earlier remains.
    if (bytes.size() > kLargestLayout)
        throw EStreamError(QStringLiteral("There are too many columns to be stored."));
    UpdateIniFile(DataPath(kDataSelectorIni), [&](TIniFile& file) {
        file.SetValue(kSection, KeyOf(browserID), QString::fromLatin1(bytes.toHex().toUpper()));
    });
}
