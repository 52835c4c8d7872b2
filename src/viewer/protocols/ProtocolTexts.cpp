/*
 * Puts protocols, layouts and single display sets into lines of text for the user, with a dash
 * where nothing is restricted.
 */
#include "viewer/protocols/ProtocolTexts.h"

#include "foundation/texts/Texts.h"
#include "viewer/ViewerTexts.h"

QString GetProtocolHint(const THangingProtocol& protocol)
{
    const auto line = [](text::Number caption, const QString& value) {
        return Text(caption) + u' ' + (value.isEmpty() ? QStringLiteral("-") : value);
    };
    return line(text::ModalityLabel, protocol.modality) + u'\n'
        + line(text::StudyDescriptionLabel, protocol.studyDescription);
}

QString GetLayoutHint(const THangingProtocolLayout& layout)
{
    QStringList lines{Text(text::GridLabel).arg(layout.rows).arg(layout.columns)};
    // The list already holds the line of the grid, so its size is the number of the next area: 1
    // for the first.
    for (const TDisplaySet& set : layout.displaySets)
        lines << Text(text::AreaLabel).arg(lines.size()) + u' ' + DescribeDisplaySet(set);
    return lines.join(u'\n');
}

QString DescribeDisplaySet(const TDisplaySet& set)
{
    QStringList texts{set.seriesDescription, set.seriesNumber};
    // Without this an empty part would leave a stray slash: no description and the number 3 should
    // read "3", not "/3".
    texts.removeAll({});
    const QString tag = set.studyRelation == TStudyRelationType::None
        ? QString()
        : u'[' + ToText(set.studyRelation).toUpper() + QStringLiteral("] ");
    return tag + (texts.isEmpty() ? QStringLiteral("-") : texts.join(u'/'));
}
