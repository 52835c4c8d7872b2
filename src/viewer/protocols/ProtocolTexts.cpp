#include "viewer/protocols/ProtocolTexts.h"

#include "foundation/texts/Texts.h"

QString GetProtocolHint(const THangingProtocol& protocol)
{
    const auto line = [](const char* caption, const QString& value) {
        return Translated(QLatin1String(caption)) + u' ' + (value.isEmpty() ? QStringLiteral("-") : value);
    };
    return line("#50966", protocol.modality) + u'\n' + line("#50967", protocol.studyDescription);
}

QString GetLayoutHint(const THangingProtocolLayout& layout)
{
    QStringList lines{Translated(QStringLiteral("#50968")).arg(layout.rows).arg(layout.columns)};
    for (const TDisplaySet& set : layout.displaySets)
        lines << Translated(QStringLiteral("#50969")).arg(lines.size()) + u' ' + DescribeDisplaySet(set);
    return lines.join(u'\n');
}

QString DescribeDisplaySet(const TDisplaySet& set)
{
    QStringList texts{set.seriesDescription, set.seriesNumber};
    texts.removeAll({});
    const QString tag = set.studyRelation == TStudyRelationType::None
        ? QString()
        : u'[' + ToText(set.studyRelation).toUpper() + QStringLiteral("] ");
    return tag + (texts.isEmpty() ? QStringLiteral("-") : texts.join(u'/'));
}
