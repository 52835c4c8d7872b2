#include "routing/rules/RoutingTags.h"

#include <algorithm>

std::span<const RoutingTag> RoutingTags()
{
    static constexpr RoutingTag kTags[] = {
        {0x00100010, "Patient Name"},
        {0x00100020, "Patient ID"},
        {0x00100040, "Patient Sex"},
        {0x00080050, "Accession Number"},
        {0x0020000D, "Study Instance UID"},
        {0x00200010, "Study ID"},
        {0x00081030, "Study Description"},
        {0x0008103E, "Series Description"},
        {0x00080060, "Modality"},
        {0x00080090, "Referring Physician's Name"},
        {0x00081050, "Performing Physician's Name"},
        {0x00081060, "Name of Physician(s) Reading Study"},
        {0x00080080, "Institution Name"},
        {0x00080081, "Institution Address"},
    };
    return kTags;
}

QString TagToText(DicomTag tag)
{
    if (tag == 0)
        return {};
    const auto row = std::ranges::find(RoutingTags(), tag, &RoutingTag::tag);
    return row != RoutingTags().end() ? QString::fromLatin1(row->name) : QString::asprintf("$%08X", tag);
}

DicomTag TagFromText(const QString& text)
{
    const auto row = std::ranges::find_if(
        RoutingTags(), [&](const RoutingTag& known) { return text == QLatin1String(known.name); });
    if (row != RoutingTags().end())
        return row->tag;
    bool isNumber = false;
    const DicomTag tag = text.size() == 9 && text.startsWith(u'$') ? text.sliced(1).toUInt(&isNumber, 16) : 0;
    return isNumber && TagGroup(tag) != 0 && TagElement(tag) != 0 ? tag : 0;
}
