/*
 * Reads those general settings whose form in the file is more than one plain value: keyword lists,
 * filter pivots and module bits. Each rule function hands a reading function to a member declared
 * in the class.
 */
#include "frame/config/viewer/GUIGeneralConfig.h"

TGUIGeneralConfig::TGUIGeneralConfig()
    : TConfigBase(kDisplayIni)
{
}

bool TGUIGeneralConfig::IsMammoModuleActive() const
{
    // The default -1 has all bits set, so this one is set too.
    return m_activeModules & 128;
}

// A word has a line of its own in the file: "Keyword1=SCOUT", or just "SCOUT=".
ConfigRules<QStringList> TGUIGeneralConfig::Keywords()
{
    return {.flags = ReadOnly, .read = [](const IDataReader& file, const QString&, const QStringList&) {
                QStringList keywords;
                // "SCOUT=" loses its last character; "Keyword1=SCOUT" gives what follows the first
                // equals sign.
                for (const QString& line : file.ReadSectionValues())
                    keywords << (line.endsWith(u'=') ? line.chopped(1) : line.section(u'=', 1));
                return keywords;
            }};
}

ConfigRules<TGUIGeneralConfig::Pivots> TGUIGeneralConfig::PivotKeys()
{
    return {.flags = ReadOnly, .read = [](const IDataReader& file, const QString& key, Pivots pivots) {
                for (int i = 0; i < std::ssize(pivots); ++i) {
                    // Keys count from 1, as in "Pivot#1.X". A missing coordinate keeps its own
                    // default.
                    const QString pivot = key + QString::number(i + 1);
                    pivots[i].setX(file.ReadFloat(pivot + QStringLiteral(".X"), pivots[i].x()));
                    pivots[i].setY(file.ReadFloat(pivot + QStringLiteral(".Y"), pivots[i].y()));
                }
                return pivots;
            }};
}

ConfigRules<int> TGUIGeneralConfig::ModuleBits()
{
    return {.flags = ReadOnly, .read = [](const IDataReader& file, const QString& key, int missing) {
                bool isNumber = false;
                // A 64-bit number doesn't fit an int, so it is read as text and cut to its low 32
                // bits: 4294967424 becomes 128.
                const qint64 bits = file.ReadString(key, {}).toLongLong(&isNumber);
                return isNumber ? static_cast<int>(bits) : file.ReadInteger(key, missing);
            }};
}

TGUIGeneralConfig& GUIConfig()
{
    return Config<TGUIGeneralConfig>();
}
