/*
 * Edits a data set in place so that it stays true to frames that are written differently. For a
 * lossy image MarkAsLossy comes first and adds a ratio of 1, which SetCompressionRatio later
 * replaces by text of the same length. SetPadding works in the source's stored values and so must
 * run before MapStoredValues, which maps these elements and adjusts the rescale line to make up
 * for it. ExpandIcons is independent of both and goes down through nested sequences.
 */
#include "data/codecs/conversion/HeaderChanges.h"

#include "data/codecs/FrameCodec.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/services/Log.h"

#include <QBuffer>

namespace {

// Elements that hold stored values, and change when these are mapped to others.
constexpr DicomTag kStoredValues[] = {tag::SmallestValidPixelValue, tag::LargestValidPixelValue,
    tag::SmallestImagePixelValue, tag::LargestImagePixelValue, tag::PixelPaddingValue,
    tag::PixelPaddingRangeLimit};

void RemoveOverlayGroups(TDataset& header)
{
    // Goes backwards because Take moves the later elements down. The mask ignores the low byte of
    // the group, so 0x6002 is found like 0x6000.
    for (int i = header.GetCount() - 1; i >= 0; --i)
        if ((TagGroup(header.GetElement(i).GetTag()) & 0xFF00) == 0x6000)
            header.Take(i);
}

// An image that is compressed several times has a value for each time.
void AppendValue(TDataset& header, DicomTag tag, const QString& value)
{
    // A backslash separates the values of an element. Ratio and method are appended together, so
    // the values at the same place belong to each other.
    const QString earlier = header.GetString(tag);
    header.SetString(tag, earlier.isEmpty() ? value : earlier + '\\' + value);
}

// The text always has six characters: the ratio is known only behind the frames, and takes the place of the 1
// before them.
QString FormatRatio(double ratio)
{
    // Cuts off rather than rounds to six characters: 1 gives 1.0000, and 12.3456789 gives first
    // 12.3457, then 12.345.
    return QString::number(ratio, 'f', 4).left(6);
}

// The line that leads from stored values to their meaning, for values that now are (stored - lowest) / scale.
struct ValueMapping
{
    double lowest;
    double scale;

    void Apply(TDataset& dataset) const
    {
        // A missing line counts as slope 1 and intercept 0. With slope 2, intercept -1000, lowest
        // 100 and scale 4, the new line is 8 and -800. Stored 300 becomes 50, and both lines give
        // -400. The intercept needs the old slope, so both are read before either is written.
        const double slope = dataset.GetFloat(tag::RescaleSlope, 1);
        const double intercept = dataset.GetFloat(tag::RescaleIntercept, 0);
        dataset.SetFloat(tag::RescaleSlope, slope * scale);
        dataset.SetFloat(tag::RescaleIntercept, slope * lowest + intercept);
    }
    // Frames may have lines of their own. False when there are none.
    bool ApplyToItems(const TDataset& dataset) const
    {
        bool isApplied = false;
        for (const auto& element : dataset) {
            const TSequence* sequence = element->GetSequence();
            for (int i = 0; sequence && i < sequence->GetCount(); ++i) {
                TDataset& item = sequence->GetItem(i);
                const bool hasLine = item.HasValue(tag::RescaleSlope);
                if (hasLine)
                    Apply(item);
                // The recursive call stands first, because a true value before it would skip the
                // deeper items.
                isApplied = ApplyToItems(item) || hasLine || isApplied;
            }
        }
        return isApplied;
    }
};

void ExpandIcon(TDataset& icon, const QString& transferSyntax)
{
    // The icon is saved and loaded again as an object of its own, so that its frame can be found
    // as in a file. Working on clones leaves the icon untouched if decoding raises an error.
    TDicomObject copy;
    for (const auto& element : icon)
        copy.Data().Add(element->Clone());
    QBuffer buffer;
    buffer.open(QIODevice::ReadWrite);
    copy.SaveToStreamAs(buffer, transferSyntax);
    buffer.seek(0);
    copy.LoadFromStream(buffer);

    PixelDescription layout = copy.GetPixelDescription();
    layout.planarConfiguration = 0;
    const PixelBlockPtr pixels =
        DecodeFrame(*FindFrameCodec(transferSyntax), BytesOf(copy.ReadFrameBytes(0)), layout);
    // Replaces the compressed data only after decoding has succeeded. Samples of more than 8 bits
    // are stored as words.
    icon.Put(TElement::CreateFromData(
        tag::PixelData, ToByteArray(pixels->Bytes()), layout.bitsAllocated > 8 ? VR::OW : VR::OB));
    SetWhenPresent(icon, tag::PlanarConfiguration, 0);
}

}

void SetWhenPresent(TDataset& header, DicomTag tag, std::int64_t value)
{
    if (header.HasValue(tag) && header.GetInt(tag) != value)
        header.SetInt(tag, value);
}

void MarkAsLossy(TDataset& header, const QString& method)
{
    RemoveOverlayGroups(header); // some overlays lie in the spare bits of the pixels, which are lost
    header.SetString(tag::LossyImageCompression, QStringLiteral("01"));
    AppendValue(header, tag::LossyImageCompressionRatio, FormatRatio(1));
    AppendValue(header, tag::LossyImageCompressionMethod, method);
    // Pixels that differ from the original make another instance, which must not share its UID.
    header.SetString(tag::SOPInstanceUID, NewDicomUID());
}

void SetCompressionRatio(TDataset& header, double ratio)
{
    // Replaces the last value and keeps those of earlier compressions: 8.0000\1.0000 with a ratio
    // of 12.5 becomes 8.0000\12.500. For a single value lastIndexOf gives -1, so nothing is kept
    // in front.
    const QString ratios = header.GetString(tag::LossyImageCompressionRatio);
    header.SetString(
        tag::LossyImageCompressionRatio, ratios.first(ratios.lastIndexOf(u'\\') + 1) + FormatRatio(ratio));
}

void SetPadding(TDataset& header, const PixelDescription& layout, const UsedValues& used)
{
    const auto& [image, padding] = used;
    const int half = layout.isSigned ? 1 << (layout.bitsStored - 1) : 0;
    if (padding == UsedValues::kNone) {
        header.Remove(tag::PixelPaddingValue);
        header.Remove(tag::PixelPaddingRangeLimit);
        return;
    }
    const bool isBelow = padding.maximum < image.minimum;
    const bool isAbove = padding.minimum > image.maximum;
    // Both tests are true when there are no image values, as kNone has its ends swapped, and both
    // are false when the ranges overlap. The padding then stays as it is, provided that it fits
    // the stored bits. With 12 unsigned bits, 0x8000 would lose its top bit and turn into 0, an
    // ordinary image value.
    if (image == UsedValues::kNone || isBelow == isAbove) { // padding amid image values can't be widened
        const std::int64_t word = header.GetInt(tag::PixelPaddingValue);
        const std::int64_t value = layout.isSigned ? std::int16_t(word) : word;
        if ((value + half) >> layout.bitsStored != 0)
            throw EAbort(
                QStringLiteral("Losses would make the padding of this image a part of its picture."));
        return;
    }
    // For 12 signed bits, padding at -2000 and an image from -1000 up, noise is 500. The padding
    // would reach from -2500 to -1500, and is cut to -2048 at the lower end.
    const int noise = (isBelow ? image.minimum - padding.maximum : padding.minimum - image.maximum) / 2;
    const int lowest = std::max(padding.minimum - noise, -half);
    const int highest = std::min(padding.maximum + noise, (1 << layout.bitsStored) - 1 - half);

    // The limit is the end on the side of white.
    const bool isInverse = layout.photometricInterpretation == u"MONOCHROME1";
    const VR vr = layout.isSigned ? VR::SS : VR::US;
    header.Put(TElement::CreateFromInteger(tag::PixelPaddingValue, isInverse ? highest : lowest, vr));
    header.Put(TElement::CreateFromInteger(tag::PixelPaddingRangeLimit, isInverse ? lowest : highest, vr));
}

void MapStoredValues(TDataset& header, const PixelDescription& layout, const SampleMapping& mapping)
{
    const bool isSame = mapping.lowest == 0 && mapping.highest == mapping.targetHighest;
    // Such a table is looked up by stored value, so changed values would hit the wrong entries. A
    // line can be adjusted instead.
    if (!isSame && header.GetSequence(tag::ModalityLUTSequence))
        throw EAbort(QStringLiteral(
            "The values of this image are given by a table, which lossy compression would break."));

    // Some programs write these values without the sign that the pixels have.
    const auto storedValue = [&](DicomTag tag) {
        // For signed 16-bit pixels 65535 is read as 65535 - 65536 = -1, while a value already
        // written as -1 is left alone.
        const std::int64_t value = header.GetInt(tag);
        const std::int64_t range = std::int64_t{1} << layout.bitsAllocated;
        return layout.isSigned && value >= range / 2 ? value - range : value;
    };
    // The targets begin at 0, so the elements become unsigned even if the source was signed.
    for (const DicomTag tag : kStoredValues)
        if (header.HasValue(tag))
            header.Put(
                TElement::CreateFromInteger(tag, RescaleSampleValue(mapping, storedValue(tag)), VR::US));
    if (isSame || layout.samplesPerPixel != 1)
        return;
    const ValueMapping values{static_cast<double>(mapping.lowest), mapping.Step()};
    const bool isApplied = values.ApplyToItems(header);
    // Without a line anywhere the header gets a new one. If only frames have lines, none is added,
    // but one that the header already has must be adjusted too.
    if (!isApplied || header.HasValue(tag::RescaleSlope))
        values.Apply(header);
}

void ExpandIcons(TDataset& dataset, const QString& transferSyntax)
{
    for (const auto& element : dataset) {
        const TSequence* sequence = element->GetSequence();
        for (int i = 0; sequence && i < sequence->GetCount(); ++i) {
            TDataset& item = sequence->GetItem(i);
            // Inner items come first, as an item without pixels of its own may still hold an icon
            // further down.
            ExpandIcons(item, transferSyntax);
            const TElement* pixels = item.Find(tag::PixelData);
            if (!pixels || !pixels->IsEncapsulated())
                continue;
            try {
                ExpandIcon(item, transferSyntax);
            } catch (const ECodecError& error) {
                // A broken icon doesn't stop the conversion. Its compressed pixels must go, since
                // they would be unreadable under the new syntax.
                LogWarning(QStringLiteral("ConvertTransferSyntax"), "An icon is lost: " + error.Message());
                item.Remove(tag::PixelData);
            }
        }
    }
}
