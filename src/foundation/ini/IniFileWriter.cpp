/*
 * Turns typed values into ini text and hands each change to TIniPasses, which holds the shared
 * section and the open content. The typed methods end in WriteString or WriteStrings; these wrap
 * the change in a function that Apply runs at once on the open content and keeps for storing when
 * the last writing pass ends. A writing pass must be open and a section chosen before a value is
 * written, or an exception is raised.
 */
#include "foundation/ini/IniFileWriter.h"

#include "foundation/ini/FontStyle.h"
#include "foundation/ini/IniPasses.h"
#include "platform/ValueText.h"

#include <QFontInfo>

TIniFileWriter::TIniFileWriter(TDataSerializer& serializer, TIniPasses& passes)
    : m_serializer(serializer)
    , m_passes(passes)
{
}

void TIniFileWriter::BeginWrite()
{
    m_passes.BeginWrite();
}

void TIniFileWriter::EndWrite()
{
    m_passes.EndWrite();
}

void TIniFileWriter::CancelWrite()
{
    m_passes.CancelWrite();
}

void TIniFileWriter::SetSection(const QString& name)
{
    m_passes.section = name;
}

QString TIniFileWriter::GetSection() const
{
    return m_passes.section;
}

void TIniFileWriter::EraseSection(const QString& section)
{
    m_passes.Apply([=](TIniFile& ini) { ini.RemoveSection(section); });
}

void TIniFileWriter::DeleteKey(const QString& section, const QString& key)
{
    m_passes.Apply([=](TIniFile& ini) { ini.RemoveKey(section, key); });
}

void TIniFileWriter::WriteString(const QString& key, const QString& value)
{
    // The change runs a second time when the pass is stored, so it holds copies of the key, the
    // value and the section as it is now; a later SetSection can't redirect it.
    m_passes.Apply(
        [=, section = m_passes.CheckSection()](TIniFile& ini) { ini.SetValue(section, key, value); });
}

void TIniFileWriter::WriteStrings(const QString& key, const QStringList& list)
{
    m_passes.Apply(
        [=, section = m_passes.CheckSection()](TIniFile& ini) { ini.SetList(section, key, list); });
}

void TIniFileWriter::WriteGUID(const QString& key, const QUuid& value)
{
    WriteString(key, value.toString().toUpper());
}

void TIniFileWriter::WriteBool(const QString& key, bool value)
{
    WriteInteger(key, value);
}

void TIniFileWriter::WriteInteger(const QString& key, int value)
{
    WriteString(key, QString::number(value));
}

void TIniFileWriter::WriteFloat(const QString& key, double value)
{
    WriteString(key, FloatToText(value));
}

void TIniFileWriter::WriteDateTime(const QString& key, const QDateTime& value)
{
    WriteString(key, value.toString(kDateTimeFormat));
}

void TIniFileWriter::WriteDate(const QString& key, QDate value)
{
    WriteString(key, value.toString(kDateFormat));
}

void TIniFileWriter::WriteTime(const QString& key, QTime value)
{
    WriteString(key, value.toString(kTimeFormat));
}

void TIniFileWriter::WriteColor(const QString& key, const QColor& value)
{
    WriteInteger(key + QStringLiteral("RED"), value.red());
    WriteInteger(key + QStringLiteral("GREEN"), value.green());
    WriteInteger(key + QStringLiteral("BLUE"), value.blue());
}

void TIniFileWriter::WriteFont(const QString& key, const QFont& value, const QColor& color)
{
    WriteString(key + QStringLiteral(".Name"), value.family());
    // QFontInfo gives points also for a font whose size was set in pixels, where
    // QFont::pointSize() answers -1.
    WriteInteger(key + QStringLiteral(".Size"), QFontInfo(value).pointSize());
    WriteInteger(key + QStringLiteral(".Style"), FontStyle(value));
    // An invalid colour leaves the colour keys as they are. With the key "Title" a valid one goes
    // to "Title.ColorRED", "Title.ColorGREEN" and "Title.ColorBLUE".
    if (color.isValid())
        WriteColor(key + QStringLiteral(".Color"), color);
}
