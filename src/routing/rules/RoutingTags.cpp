/*
 * Translates between attribute tags and the text that rules use for them, with one fixed table for
 * both directions and a hexadecimal form for tags outside it.
 */
#include "routing/rules/RoutingTags.h"

#include <algorithm>

std::span<const RoutingTag> RoutingTags()
{
    static constexpr RoutingTag kTags[] = {
        {tag::PatientName, "Patient Name"},
        {tag::PatientID, "Patient ID"},
        {tag::PatientSex, "Patient Sex"},
        {tag::AccessionNumber, "Accession Number"},
        {tag::StudyInstanceUID, "Study Instance UID"},
        {tag::StudyID, "Study ID"},
        {tag::StudyDescription, "Study Description"},
        {tag::SeriesDescription, "Series Description"},
        {tag::Modality, "Modality"},
        {tag::ReferringPhysicianName, "Referring Physician's Name"},
        {tag::PerformingPhysicianName, "Performing Physician's Name"},
        {tag::NameOfPhysiciansReadingStudy, "Name of Physician(s) Reading Study"},
        {tag::InstitutionName, "Institution Name"},
        {tag::InstitutionAddress, "Institution Address"},
    };
    return kTags;
}

QString TagToText(DicomTag tag)
{
    if (tag == 0)
        return {};
    // The table is static and a span is a borrowed range, so the row stays valid after the
    // temporary span is gone.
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
    // Exactly eight characters must follow the "$": "$00100030" gives group 0010 and element 0030,
    // "$100030" gives 0. A group or element of zero is refused as well, as in "$00100000".
    const DicomTag tag = text.size() == 9 && text.startsWith(u'$') ? text.sliced(1).toUInt(&isNumber, 16) : 0;
    return isNumber && TagGroup(tag) != 0 && TagElement(tag) != 0 ? tag : 0;
}
