/*
 * Turns ini files into a flat list of entries, each with a modality, a line number and an item,
 * and answers which item stands in each corner line. The constructor reads the administrator's
 * file and fills it up from the standard one; GetLines then lays the modality's entries over those
 * of "default".
 */
#include "filters/annotation/AnnotationLayouts.h"

#include "foundation/ini/IniFile.h"

#include <QRegularExpression>

namespace {

const QString kDefault = QStringLiteral("default");

// Reads a decimal number, or a hexadecimal one behind a "$"; 0 when the text is neither.
std::uint16_t ToTagNumber(const QString& text)
{
    // Example: "$10" and "16" both give 16. Numbers above 65535 don't fit and give 0.
    const QString number = text.trimmed();
    return number.startsWith('$') ? number.mid(1).toUShort(nullptr, 16) : number.toUShort();
}

QString ModalityOf(const TIniFile& file, const QString& section)
{
    return file.Value(section, QStringLiteral("modality")).value_or(QString());
}

// Every modality with a section, also with an empty one.
QStringList ModalitiesIn(const TIniFile& file)
{
    // "default" is always listed, so the standard file's default entries are never added to the
    // administrator's.
    QStringList modalities{kDefault};
    for (const QString& section : file.Sections())
        modalities << ModalityOf(file, section);
    return modalities;
}

// Two missing items are the same; a missing and a present one are not.
bool AreSame(const AnnotationItem* a, const AnnotationItem* b)
{
    return a && b ? *a == *b : a == b;
}

}

AnnotationLayouts::AnnotationLayouts(const TIniFile& file, const TIniFile& standard)
    : m_entries(Read(file))
{
    if (m_entries.empty())
        return; // an empty file asks for pictures without texts
    const QStringList known = ModalitiesIn(file);
    const Lines own = GetLines(kDefault);
    AnnotationLayouts offered;
    offered.m_entries = Read(standard);
    const Lines usual = offered.GetLines(kDefault);
    std::vector<Entry> added;
    for (const Entry& entry : offered.m_entries)
        if (!known.contains(entry.modality) && AreSame(own[entry.line - 1], usual[entry.line - 1]))
            added.push_back(entry);
    m_entries.insert(m_entries.end(), added.begin(), added.end());
}

std::vector<AnnotationLayouts::Entry> AnnotationLayouts::Read(const TIniFile& file)
{
    static const QRegularExpression separator(QStringLiteral("[,;]"));
    std::vector<Entry> entries;
    for (const QString& section : file.Sections()) {
        const QString modality = ModalityOf(file, section);
        if (modality.isEmpty())
            continue;
        for (int line = 1; line <= kCornerLines; ++line) {
            const QString value = file.Value(section, QString::number(line)).value_or(QString()).trimmed();
            if (value.isEmpty())
                continue;
            // The value isn't empty, so fields[0] exists. The tag's second number and the caption
            // may be missing and become 0 and empty; text behind a third separator is dropped.
            const QStringList fields = value.split(separator);
            entries.push_back({modality, line,
                {MakeTag(ToTagNumber(fields[0]), ToTagNumber(fields.value(1))), fields.value(2).trimmed()}});
        }
    }
    return entries;
}

AnnotationLayouts::Lines AnnotationLayouts::GetLines(const QString& modality) const
{
    // Later entries overwrite earlier ones, so the modality wins over the default, and the last of
    // several entries for one line wins. The pointers are valid only while m_entries doesn't
    // change.
    Lines lines{};
    for (const QString& wanted : {kDefault, modality})
        for (const Entry& entry : m_entries)
            if (entry.modality == wanted)
                lines[entry.line - 1] = &entry.item;
    return lines;
}
