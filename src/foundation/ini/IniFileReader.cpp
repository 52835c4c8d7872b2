/*
 * Turns the texts of an ini file into typed values for the section that is set. The file's content
 * and the current section both come from the shared TIniPasses; the reader keeps no copy of
 * either. Single values pass through Text and, for numbers, dates and times, on through Converted.
 * A missing entry gives the caller's default.
 */
#include "foundation/ini/IniFileReader.h"

#include "foundation/ini/FontStyle.h"
#include "foundation/ini/IniPasses.h"
#include "platform/Exception.h"
#include "platform/ValueText.h"

namespace {

// The default serves for two cases: no entry, and one whose text fromText refuses.
template <class T>
T Converted(const std::optional<QString>& text, const T& missing, std::optional<T> (*fromText)(QStringView))
{
    return text ? fromText(*text).value_or(missing) : missing;
}

}

TIniFileReader::TIniFileReader(TDataSerializer& serializer, TIniPasses& passes)
    : m_serializer(serializer)
    , m_passes(passes)
{
}

void TIniFileReader::BeginRead()
{
    m_passes.BeginRead();
}

void TIniFileReader::EndRead()
{
    m_passes.EndRead();
}

void TIniFileReader::SetSection(const QString& name)
{
    m_passes.section = name;
}

QString TIniFileReader::GetSection() const
{
    return m_passes.section;
}

bool TIniFileReader::SectionExists(const QString& name) const
{
    return m_passes.Ini().HasSection(name);
}

QStringList TIniFileReader::ReadSections() const
{
    return m_passes.Ini().Sections();
}

QStringList TIniFileReader::ReadSectionValues() const
{
    return m_passes.Ini().Entries(m_passes.CheckSection());
}

bool TIniFileReader::ValueExists(const QString& key) const
{
    // An entry with an empty value exists, so ReadString returns the empty text for it and not the
    // default.
    return Text(key).has_value();
}

QString TIniFileReader::ReadString(const QString& key, const QString& missing) const
{
    return Text(key).value_or(missing);
}

QStringList TIniFileReader::ReadStrings(const QString& key, bool skipEmpty) const
{
    QStringList list = m_passes.Ini().List(m_passes.CheckSection(), key);
    // Drops entries that are quite empty; those of blanks stay. Later entries move up, so places
    // in the list no longer match the numbers in the file.
    if (skipEmpty)
        list.removeAll(QString());
    return list;
}

QUuid TIniFileReader::ReadGUID(const QString& key, const QUuid& missing) const
{
    const std::optional<QString> text = Text(key);
    if (!text)
        return missing;
    const QUuid value(text->trimmed());
    // QUuid gives a null value for text it can't parse, so a null GUID is accepted only when it is
    // written out as toString has it. An empty entry raises the error, too.
    if (value.isNull() && text->trimmed() != QUuid().toString())
        throw EConvertError(QStringLiteral("'%1' is not a valid GUID value").arg(*text));
    return value;
}

bool TIniFileReader::ReadBool(const QString& key, bool missing) const
{
    // The default passes through as 0 or 1, and every number except 0 is true.
    return ReadInteger(key, missing) != 0;
}

int TIniFileReader::ReadInteger(const QString& key, int missing) const
{
    return Converted(Text(key), missing, IntegerFromText);
}

double TIniFileReader::ReadFloat(const QString& key, double missing) const
{
    return Converted(Text(key), missing, FloatFromText);
}

QDateTime TIniFileReader::ReadDateTime(const QString& key, const QDateTime& missing) const
{
    return Converted(Text(key), missing, DateTimeFromText);
}

QDate TIniFileReader::ReadDate(const QString& key, QDate missing) const
{
    return Converted(Text(key), missing, DateFromText);
}

QTime TIniFileReader::ReadTime(const QString& key, QTime missing) const
{
    return Converted(Text(key), missing, TimeFromText);
}

QColor TIniFileReader::ReadColor(const QString& key, const QColor& missing) const
{
    bool stored = false;
    const auto part = [&](const QString& name, const QString& otherName, int otherwise) {
        // The name without a point is preferred; the other is tried when that one is absent.
        const QString full = key + (ValueExists(key + name) ? name : otherName);
        stored |= ValueExists(full);
        return ReadInteger(full, otherwise);
    };
    const int red = part(QStringLiteral("RED"), QStringLiteral(".Red"), missing.red());
    const int green = part(QStringLiteral("GREEN"), QStringLiteral(".Green"), missing.green());
    const int blue = part(QStringLiteral("BLUE"), QStringLiteral(".Blue"), missing.blue());
    // One stored part is enough, the others then come from the default. With none, the default is
    // returned as it is, since a colour rebuilt from its parts would lose transparency and become
    // valid even if it wasn't.
    if (!stored || red < 0 || green < 0 || blue < 0)
        return missing;
    // Keeps the low byte: 300 becomes 44.
    return {red & 255, green & 255, blue & 255};
}

QFont TIniFileReader::ReadFont(const QString& key, const QFont& missing, QColor* color) const
{
    QFont font = missing;
    font.setFamily(ReadString(key + QStringLiteral(".Name"), missing.family()));
    // Without a positive size the font keeps that of the default.
    if (const int size = ReadInteger(key + QStringLiteral(".Size"), 0); size > 0)
        font.setPointSize(size);
    // A style of 5 sets bold and underline and clears the other two. Without an entry the
    // default's own style is put back unchanged.
    SetFontStyle(font, ReadInteger(key + QStringLiteral(".Style"), FontStyle(font)));
    if (color)
        *color = ReadColor(key + QStringLiteral(".Color"), *color);
    return font;
}

std::optional<QString> TIniFileReader::Text(const QString& key) const
{
    return m_passes.Ini().Value(m_passes.CheckSection(), key);
}
