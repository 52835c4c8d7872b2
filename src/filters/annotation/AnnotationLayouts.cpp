#include "filters/annotation/AnnotationLayouts.h"

#include "foundation/ini/IniFile.h"

#include <QRegularExpression>

namespace {

// Decimal, or hexadecimal behind a "$"; 0 when it is neither.
std::uint16_t ToTagNumber(const QString& text)
{
    const QString number = text.trimmed();
    return number.startsWith('$') ? number.mid(1).toUShort(nullptr, 16) : number.toUShort();
}

}

AnnotationLayouts::AnnotationLayouts(const TIniFile& file)
{
    static const QRegularExpression separator(QStringLiteral("[,;]"));
    for (const QString& section : file.Sections()) {
        const QString modality = file.Value(section, QStringLiteral("modality")).value_or(QString());
        if (modality.isEmpty())
            continue;
        for (int line = 1; line <= kCornerLines; ++line) {
            const QString value = file.Value(section, QString::number(line)).value_or(QString()).trimmed();
            if (value.isEmpty())
                continue;
            const QStringList fields = value.split(separator);
            m_entries.push_back({modality, line,
                {MakeTag(ToTagNumber(fields[0]), ToTagNumber(fields.value(1))), fields.value(2).trimmed()}});
        }
    }
}

AnnotationLayouts::Lines AnnotationLayouts::GetLines(const QString& modality) const
{
    Lines lines{};
    for (const QString& wanted : {QStringLiteral("default"), modality})
        for (const Entry& entry : m_entries)
            if (entry.modality == wanted)
                lines[entry.line - 1] = &entry.item;
    return lines;
}
