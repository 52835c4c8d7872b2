#include "acquisition/video/VideoMessage.h"

#include "foundation/dicom/DicomDateTime.h"
#include "foundation/dicom/DicomUID.h"
#include "platform/Exception.h"

#include <QtEndian>

namespace {

constexpr qsizetype kHeader = 2 * sizeof(quint32);
constexpr quint32 kLongest = 1 << 16;
constexpr qsizetype kRecordSize = 786;

struct Field
{
    qsizetype offset;
    qsizetype size; // with the zero at its end
    QString text;
};

}

QByteArray ToBytes(const VideoMessage& message)
{
    QByteArray bytes(kHeader, '\0');
    qToLittleEndian(message.kind, bytes.data());
    qToLittleEndian(quint32(message.data.size()), bytes.data() + sizeof(quint32));
    return bytes + message.data;
}

std::optional<VideoMessage> TakeMessage(QByteArray& received)
{
    if (received.size() < kHeader)
        return {};
    const auto length = qFromLittleEndian<quint32>(received.constData() + sizeof(quint32));
    if (length > kLongest)
        throw EAbort(QStringLiteral("The video capture program gives answers that can't be understood."));
    if (received.size() < kHeader + length)
        return {};
    VideoMessage message{qFromLittleEndian<quint32>(received.constData()), received.sliced(kHeader, length)};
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
        if (bytes.size() >= size)
            throw EAbort(QStringLiteral("\"%1\" is too long for the video capture program.").arg(text));
        record.replace(offset, bytes.size(), bytes);
    }
    return {VideoMessage::kRecord, record};
}

QStringList MakeTagLines(const ScanOrder& order, bool isVideo)
{
    const QDateTime now = QDateTime::currentDateTime();
    const std::pair<const char*, QString> values[] = {
        {"(0008,0060)<CS>", isVideo ? QStringLiteral("EC") : QStringLiteral("OT")},
        {"(0008,0005)<CS>", QStringLiteral("ISO_IR 100")},
        {"(0008,0018)<UI>", NewDicomUID()},
        {"(0008,0020)<DA>", DateToDicomDate(order.study.studyDate)},
        {"(0008,0023)<DA>", DateToDicomDate(now.date())},
        {"(0008,0030)<TM>", TimeToDicomTime(order.study.studyTime)},
        {"(0008,0033)<TM>", TimeToDicomTime(now.time())},
        {"(0008,0050)<SH>", order.study.accessionNumber},
        {"(0008,0070)<LO>", QStringLiteral("KESTRIVO medical solutions")},
        {"(0008,0080)<LO>", {}},
        {"(0008,0090)<PN>", order.study.referringPhysician},
        {"(0008,1010)<SH>", {}},
        {"(0008,1030)<LO>", order.study.studyDescription},
        {"(0008,1090)<LO>", {}},
        {"(0008,2111)<ST>", {}},
        {"(0010,0010)<PN>", order.patient.patientName},
        {"(0010,0020)<LO>", order.patient.patientID},
        {"(0010,0030)<DA>", DateToDicomDate(order.patient.birthDate)},
        {"(0010,0040)<CS>", QString(order.patient.sex).trimmed()},
        {"(0018,0015)<CS>", {}},
        {"(0018,1016)<LO>", {}},
        {"(0018,1020)<LO>", {}},
        {"(0020,000D)<UI>", order.study.studyInstanceUID},
        {"(0020,000E)<UI>", NewDicomUID()},
        {"(0020,0010)<SH>", order.study.studyID},
        {"(0020,0011)<IS>", QStringLiteral("1")},
        {"(0020,0013)<IS>", QStringLiteral("1")},
    };
    QStringList lines;
    for (const auto& [tag, value] : values)
        lines += QLatin1String(tag) + value.simplified(); // a line break would add another element
    return lines;
}
