/*
 * Replaces the element references in a line of text by values from the item's header and copies
 * everything between them unchanged. Each reference is looked up in the dataset and formatted by
 * the type of its element; a missing element or a failed conversion yields a fixed text instead of
 * an error.
 */
#include "viewer/index/InfoLine.h"

#include "foundation/dicom/Dataset.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"
#include "interfaces/DataItem.h"
#include "platform/Exception.h"

#include <QRegularExpression>

namespace {

QString TextOf(const TElement& element)
{
    const QString text = element.GetAsString().trimmed();
    switch (element.GetVR()) {
    case VR::PN:
        return PersonNameToDisplayText(text);
    case VR::DA:
        return DicomDateToDisplayText(text);
    case VR::TM:
        return DicomTimeToDisplayText(text);
    default:
        return text;
    }
}

QString ElementText(const TDataset& data, DicomTag tag)
{
    const TElement* element = data.Find(tag);
    // The first of the other dates that is found wins, so the series date goes before the content
    // date.
    if (!element && tag == tag::AcquisitionDate) // reports, scans and many radiographs lack it
        for (const DicomTag other : {tag::SeriesDate, tag::ContentDate})
            element = element ? element : data.Find(other);
    if (!element)
        return QStringLiteral("<empty>");
    try {
        return TextOf(*element);
    } catch (const Exception&) {
        return QStringLiteral("<Conversion Error>");
    }
}

}

QString ExpandInfoLine(IDataItem& item, const QString& line)
{
    // For "tag$00100010" the two groups are 0x0010 and 0x0010, joined below to 0x00100010.
    static const QRegularExpression token(
        QStringLiteral("tag\\$([0-9a-f]{4})([0-9a-f]{4})"), QRegularExpression::CaseInsensitiveOption);
    const TDataset* data = DatasetOf(&item);
    QString text;
    qsizetype end = 0;
    for (auto tokens = token.globalMatch(line); tokens.hasNext();) {
        const QRegularExpressionMatch match = tokens.next();
        const uint group = match.captured(1).toUInt(nullptr, 16);
        const uint number = match.captured(2).toUInt(nullptr, 16);
        // Such a reference stays in the text as written: end is not moved, so the next copy
        // includes it.
        if (group == 0 || number == 0)
            continue;
        text += line.sliced(end, match.capturedStart() - end);
        if (data)
            text += ElementText(*data, group << 16 | number);
        end = match.capturedEnd();
    }
    return text + line.sliced(end);
}
