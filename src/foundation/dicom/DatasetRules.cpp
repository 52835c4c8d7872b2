/*
 * Checks the elements of one data set for their order, group lengths and private blocks. CheckNext
 * has to see them in stream order, because it compares each with the tag before it and with the
 * blocks reserved so far in the group. The first broken rule is answered, and an empty text means
 * none.
 */
#include "foundation/dicom/DatasetRules.h"

#include <utility>

namespace {

// Groups of overlays and curves may come in any order.
bool IsRepeatedGroup(std::uint16_t group)
{
    return (group >= 0x5000 && group <= 0x501E) || (group >= 0x6000 && group <= 0x601E);
}

}

QString GroupLengthMessage(std::uint16_t group)
{
    return QString::asprintf("Grouplength Error (at Group %04X)!", group);
}

QString DatasetRules::CheckNext(DicomTag tag, qint64 position)
{
    const QString fault = CheckOrder(std::exchange(m_previous, tag), tag, position);
    return fault.isEmpty() ? CheckPrivateBlock(tag) : fault;
}

void DatasetRules::ExpectGroupEnd(qint64 position)
{
    if (m_checks.groupLengths)
        m_groupEnd = position;
}

QString DatasetRules::CheckOrder(DicomTag previous, DicomTag tag, qint64 position)
{
    if (previous == kNone || TagGroup(tag) > TagGroup(previous)) {
        m_reserved.reset();
        // The end set by ExpectGroupEnd is compared with the position of the first element of the
        // next group, then forgotten.
        const qint64 expected = std::exchange(m_groupEnd, -1);
        return expected >= 0 && position != expected ? GroupLengthMessage(TagGroup(previous)) : QString();
    }
    if (TagElement(tag) > TagElement(previous))
        return {};
    if (IsRepeatedGroup(TagGroup(tag)))
        m_reserved.reset();
    else if (m_checks.order)
        return QStringLiteral("Attribute out of order!");
    return {};
}

QString DatasetRules::CheckPrivateBlock(DicomTag tag)
{
    const std::uint16_t element = TagElement(tag);
    if (!m_checks.privateCreators || !IsPrivate(tag) || element == 0)
        return {};
    // Element 0x1001 needs block 0x10, which the creator at element 0x0010 reserved. Elements 0x01
    // to 0x0F ask for block 0, which is never reserved.
    if (element < 0x10 || element > 0xFF)
        return m_reserved.test(element >> 8)
            ? QString()
            : QStringLiteral("Private Data Element Group has not been reserved!");
    if (m_reserved.test(element))
        return QStringLiteral("Private Data Element Group has already been reserved!");
    m_reserved.set(element);
    return {};
}
