/*
 * Translates between commands or answers and the bytes exchanged with the capture program.
 * MakeShort and MakeRecord build messages, ToBytes puts the header before them, and TakeMessage
 * cuts the first whole message from what has arrived. MakeTagLines stands apart and gives the text
 * lines that describe patient, study and image.
 */
#include "acquisition/video/VideoMessage.h"

#include "database/store/FoundImages.h"
#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomUID.h"
#include "foundation/dicom/Dictionary.h"
#include "platform/Exception.h"

#include <QtEndian>

namespace {

constexpr qsizetype kHeader = 2 * sizeof(quint32);
constexpr quint32 kLongest = 1 << 16;
// The end of the last field in MakeRecord: 531 + 255. A field that is added or resized changes
// this and the offsets behind it.
constexpr qsizetype kRecordSize = 786;

struct Field
{
    qsizetype offset;
    qsizetype size; // with the zero at its end
    QString text;
};

// "(0010,0010)<PN>Doe^Jane"
QString LineOf(DicomTag tag, const QString& value)
{
    // The value is appended after formatting, so a percent sign in a name isn't taken for a
    // placeholder.
    return QString::asprintf(
               "(%04X,%04X)<%s>", TagGroup(tag), TagElement(tag), VRName(DicomDictVR(tag)).data())
        + value.simplified(); // a line break would add another element
}

}

QByteArray ToBytes(const VideoMessage& message)
{
    QByteArray bytes(kHeader, '\0');
    qToLittleEndian(message.kind, bytes.data());
    // A record of 786 bytes gives the length 12 03 00 00, as 786 is 3 * 256 + 18.
    qToLittleEndian(quint32(message.data.size()), bytes.data() + sizeof(quint32));
    return bytes + message.data;
}

std::optional<VideoMessage> TakeMessage(QByteArray& received)
{
    if (received.size() < kHeader)
        return {};
    const auto length = qFromLittleEndian<quint32>(received.constData() + sizeof(quint32));
    // Checked before waiting for the rest, since a senseless length would otherwise keep the
    // reader waiting for data that doesn't come.
    if (length > kLongest)
        throw EAbort(QStringLiteral("The video capture program gives answers that can't be understood."));
    // Nothing has been removed yet, so the caller can append more bytes and ask again.
    if (received.size() < kHeader + length)
        return {};
    VideoMessage message{qFromLittleEndian<quint32>(received.constData()), received.sliced(kHeader, length)};
    // What follows stays for the next call: of 20 bytes with a length of 5, 13 go and 7 remain.
    received.remove(0, kHeader + length);
    return message;
}

VideoMessage MakeShort(const QString& command)
{
    return {VideoMessage::kShort, command.toLatin1() + '\0'};
}

VideoMessage MakeRecord(const VideoCommand& command)
{
    const Field fields[] = {
        {0, 2, command.isGrey},
        {2, 5, command.mediaType},
        {7, 2, command.isVideo},
        {9, 2, command.mediaType.isEmpty() ? QString() : QStringLiteral("Y")},
        {11, 10, command.command},
        {21, 255, command.camera},
        {276, 255, command.tagFile},
        {531, 255, command.folder},
    };
    QByteArray record(kRecordSize, '\0');
    for (const auto& [offset, size, text] : fields) {
        const QByteArray bytes = text.toUtf8();
        // Equal size is too long as well, because the closing zero needs a byte: a media type may
        // have 4 bytes in its field of 5. UTF-8 bytes count, not letters.
        if (bytes.size() >= size)
            throw EAbort(QStringLiteral("\"%1\" is too long for the video capture program.").arg(text));
        record.replace(offset, bytes.size(), bytes);
    }
    return {VideoMessage::kRecord, record};
}

QStringList MakeTagLines(const ScanOrder& order, bool isVideo)
{
    const QDateTime now = QDateTime::currentDateTime();
    std::map<DicomTag, QString> values = {
        {tag::SOPInstanceUID, NewDicomUID()},
        {tag::ContentDate, DateToDicomDate(now.date())},
        {tag::ContentTime, TimeToDicomTime(now.time())},
        {tag::Manufacturer, QStringLiteral("KESTRIVO medical solutions")},
        {tag::SeriesInstanceUID, NewDicomUID()},
        {tag::SeriesNumber, QStringLiteral("1")},
        {tag::InstanceNumber, QStringLiteral("1")},
    };
    // Each of these gets an empty line, such as "(0008,0080)<LO>", unless the values of patient
    // and study below fill it.
    for (const DicomTag unknown :
        {tag::InstitutionName, tag::StationName, tag::ManufacturerModelName, tag::DerivationDescription,
            tag::BodyPartExamined, tag::SecondaryCaptureDeviceManufacturer, tag::SoftwareVersions})
        values[unknown];
    for (const auto& [tag, value] : ValuesForNewImage(order.patient, order.study))
        values[tag] = value;

    QStringList lines{LineOf(tag::Modality, isVideo ? QStringLiteral("EC") : QStringLiteral("OT")),
        LineOf(tag::SpecificCharacterSet, QStringLiteral("ISO_IR 100"))};
    for (const auto& [tag, value] : values)
        lines << LineOf(tag, value);
    return lines;
}
