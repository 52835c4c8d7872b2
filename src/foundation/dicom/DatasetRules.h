// The rules of a data set that concern more than one element.
#pragma once

#include "foundation/dicom/DicomObject.h"

#include <bitset>

QString GroupLengthMessage(std::uint16_t group);

// Follows the elements of one data set. A broken rule is answered by its message.
class DatasetRules
{
public:
    explicit DatasetRules(const DicomReadChecks& checks)
        : m_checks(checks)
    {
    }

    QString CheckNext(DicomTag tag, qint64 position);
    void ExpectGroupEnd(qint64 position);

private:
    static constexpr DicomTag kNone = 0xFFFFFFFF;

    QString CheckOrder(DicomTag previous, DicomTag tag, qint64 position);
    QString CheckPrivateBlock(DicomTag tag);

    const DicomReadChecks& m_checks;
    DicomTag m_previous = kNone;
    std::bitset<256> m_reserved; // private blocks that have their creator
    qint64 m_groupEnd = -1;
};
