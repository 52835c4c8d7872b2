/*
 * Turns one data element into the text of a cell, testing for sequence, length, text and emptiness
 * in that order before it formats tags and numbers by their representation.
 */
#include "browser/sources/RowText.h"

#include "foundation/dicom/Element.h"
#include "platform/Exception.h"
#include "platform/ValueText.h"

QString RowTextOf(const TElement& element)
{
    constexpr int kLongest = 255;
    static const QString kBlob = QStringLiteral("(BLOB)");
    if (element.GetSequence())
        return QStringLiteral("(SEQ)");
    // Tested before the text case, so text of 256 bytes or more becomes (BLOB) too.
    if (element.GetValueLength() > kLongest)
        return kBlob;
    if (IsTextVR(element.GetVR()))
        return element.GetAsString();
    // Otherwise an empty value of a binary representation would reach the default case and show as
    // (BLOB).
    if (element.GetValueLength() == 0)
        return {};
    try {
        switch (element.GetVR()) {
        case VR::AT: {
            const DicomTag tag = element.GetTagValue();
            return QStringLiteral("(%1,%2)")
                .arg(TagGroup(tag), 4, 16, QLatin1Char('0'))
                .arg(TagElement(tag), 4, 16, QLatin1Char('0'))
                .toUpper();
        }
        case VR::FD:
        case VR::FL:
            return FloatToText(element.GetFloatValue());
        case VR::SL:
        case VR::SS:
        case VR::UL:
        case VR::US:
            return QString::number(element.GetIntValue());
        default:
            return kBlob;
        }
    } catch (const Exception&) {
        return {}; // fewer bytes than a number has
    }
}
