/*
 * Makes the parts of disc labels from printable ASCII, and tells whether a label shown by a system
 * may be the one that was given.
 */
#include "frame/link/DiscLabel.h"

#include "foundation/files/FileUtilities.h"
#include "foundation/texts/DisplayText.h"

#include <algorithm>

namespace {

constexpr int kShownOfOtherLetters = 16;

bool IsPlain(QChar character)
{
    return character >= u' ' && character < QChar(0x7f);
}

}

QString DiscLabelPart(const QString& name, qsizetype length)
{
    if (name.size() <= length && std::ranges::all_of(name, IsPlain))
        return name;
    QString plain;
    for (const QChar character : name.normalized(QString::NormalizationForm_KD)) // accents on their own
        if (!character.isMark())
            plain += IsPlain(character) ? character : QChar(u'_');
    // The checksum of the full name tells shortened names apart. It takes five characters, so
    // length must not be less: at 16, eleven remain for the name.
    const QString sum = QStringLiteral("~%1").arg(qChecksum(name.toUtf8()), 4, 16, QLatin1Char('0'));
    return plain.left(length - sum.size()) + sum;
}

QString DiscLabelDate(QDate date)
{
    const QString shown = SanitizeFileName(DateToDisplayText(date));
    return std::ranges::all_of(shown, IsPlain) ? shown : date.toString(Qt::ISODate);
}

bool MayHaveLabel(const QString& shown, const QString& label)
{
    // A plain label has to match in full; for others the first 16 characters suffice, without
    // blanks at the ends.
    return shown == label
        || (!std::ranges::all_of(label, IsPlain) && shown == label.left(kShownOfOtherLetters).trimmed());
}
