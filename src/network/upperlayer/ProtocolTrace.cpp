#include "network/upperlayer/ProtocolTrace.h"

#include "foundation/dicom/DicomObject.h"

#include <QBuffer>

namespace {

constexpr int kWidth = 148;
constexpr int kTitleStart = 5;
constexpr int kBytesInLine = 32;
constexpr int kValueColumn = 84;
constexpr qint64 kWholeDump = 2048;

const QString kSide(QChar(0x15));
// A line with some room above it.
const QString kNewItem = kSide + QStringLiteral("\r\n") + kSide;

QString Frame(char16_t left, char16_t middle, char16_t right, const QString& title)
{
    QString line(kWidth, QChar(middle));
    line.front() = QChar(left);
    line.back() = QChar(right);
    if (!title.isEmpty())
        line.replace(kTitleStart, title.size() + 2, u' ' + title + u' ');
    return line.left(kWidth);
}

QString NameLine(const char* name, int type, const QString& text, const char* label = "UID")
{
    return kNewItem
        + QString::asprintf("%s SubItem (type 0x%02X, length 0x%04X=%d)  %s: ", name, unsigned(type),
            unsigned(text.size()), int(text.size()), label)
        + text;
}

const char* ResultText(ContextResult result)
{
    constexpr const char* kTexts[] = {"(Acceptance)", "(Reject (User))", "(Reject (No Reason))",
        "(Reject (Abstract Syntax))", "(Reject (Transfer Syntax))"};
    return kTexts[std::min<std::size_t>(std::size_t(result), std::size(kTexts) - 1)];
}

QStringList DescribeContext(const PresentationContext& context, PDUType type)
{
    const bool isRequest = type == PDUType::AssociateRequest;
    QStringList lines = {kNewItem
        + QStringLiteral(" Presentation Context %1 SubItem (type 0x%2)  Presentation Context ID: %3   %4")
              .arg(isRequest ? QStringLiteral("Request") : QStringLiteral("Accept"),
                  isRequest ? QStringLiteral("20") : QStringLiteral("21"))
              .arg(context.id)
              .arg(QLatin1String(ResultText(context.result)))};
    if (!context.abstractSyntax.isEmpty())
        lines += NameLine("   Abstract Syntax", 0x30, context.abstractSyntax);
    for (const QString& syntax : context.proposedSyntaxes)
        lines += NameLine("     Transfer Syntax", 0x40, syntax);
    return lines;
}

QString DescribeRole(const RoleSelection& role)
{
    const QString kind = role.scu == role.scp ? QStringLiteral("SCU/SCP")
        : role.scu                            ? QStringLiteral("SCU")
                                              : QStringLiteral("SCP");
    return NameLine("   SCU/SCP Role", 0x54, role.abstractSyntax, "Class UID") + QStringLiteral("  ROLE: ")
        + kind;
}

QString ValueText(const TElement& element)
{
    const VR vr = element.GetVR();
    if (IsTextVR(vr))
        return element.GetAsString();
    if (vr == VR::FL || vr == VR::FD)
        return QString::number(element.AsFloat().value_or(0));
    if (vr == VR::SL || vr == VR::SS || vr == VR::UL || vr == VR::US)
        return QString::number(element.AsInt().value_or(0));
    return {};
}

void AddElements(const TDataset& dataset, int depth, QStringList& lines)
{
    const QString indent =
        depth > 2 ? QStringLiteral(" ") : u' ' + QString(depth, u'>') + QString(5 - depth, u' ');
    for (const auto& element : dataset) {
        const QString start = kSide
            + QString::asprintf(" (%04X,%04X) ", TagGroup(element->GetTag()), TagElement(element->GetTag()))
            + QLatin1String(VRName(element->GetVR())) + indent;
        if (const TSequence* sequence = element->GetSequence()) {
            lines += start + QStringLiteral("   SEQUENCE  ") + element->GetDescription();
            for (const auto& item : *sequence)
                AddElements(*item, depth + 1, lines);
            continue;
        }
        const QString line = start
            + QStringLiteral(" %1  %2 ").arg(element->GetValueLength(), 10).arg(element->GetDescription());
        lines += line.leftJustified(kValueColumn) + QStringLiteral("\\\\ ") + ValueText(*element);
    }
}

}

QString TraceTitle(const QString& title)
{
    return Frame(0x13, 0x13, 0x13, title);
}

QStringList TraceBox(const QString& title, const QStringList& lines)
{
    return QStringList(Frame(0x16, 0x14, 0x17, title)) + lines + QStringList(Frame(0x18, 0x14, 0x19, {}));
}

QStringList DescribeAssociate(const AssociatePDU& pdu)
{
    QStringList lines = {
        kSide + QStringLiteral(" Protocol Version: %1").arg(pdu.protocolVersion),
        kSide + QStringLiteral(" Called  Application Title: ") + pdu.calledAETitle,
        kSide + QStringLiteral(" Calling Application Title: ") + pdu.callingAETitle,
        NameLine(" Application Context", 0x10, pdu.applicationContext),
    };
    for (const PresentationContext& context : pdu.contexts)
        lines += DescribeContext(context, pdu.type);
    lines += kNewItem + QStringLiteral(" User Information SubItem (type 0x50)");
    lines += kNewItem
        + QString::asprintf(
            "   Maximum Length SubItem (type 0x51, length 0x0004=4)  Maximum PDU Length: 0x%06X=%u",
            pdu.maximumLength, pdu.maximumLength);
    lines += NameLine("   Implementation Class UID", 0x52, pdu.implementation.classUID);
    if (!pdu.implementation.versionName.isEmpty())
        lines += NameLine("   Implementation Version Name", 0x55, pdu.implementation.versionName, "Name");
    for (const RoleSelection& role : pdu.roles)
        lines += DescribeRole(role);
    return TraceBox({}, lines);
}

QStringList DumpBytes(QByteArrayView bytes)
{
    QStringList lines;
    for (qsizetype start = 0; start < bytes.size(); start += kBytesInLine) {
        const QByteArrayView part =
            bytes.sliced(start, std::min<qsizetype>(kBytesInLine, bytes.size() - start));
        QString numbers;
        QString characters;
        for (const char c : part) {
            numbers += QString::asprintf("%02X ", std::uint8_t(c));
            characters += c >= ' ' && c <= '~' ? QChar::fromLatin1(c) : u'.';
        }
        lines += kSide + QString::asprintf(" %08X  ", unsigned(start))
            + numbers.leftJustified(kBytesInLine * 3) + u' ' + characters.leftJustified(kBytesInLine);
    }
    return lines;
}

QStringList ListElements(const TDataset& dataset)
{
    QStringList lines;
    AddElements(dataset, 0, lines);
    return lines;
}

QStringList DumpDataset(QIODevice& stream, const QString& transferSyntax)
{
    const qint64 position = stream.pos();
    QByteArray start = stream.read(kWholeDump);
    stream.seek(position);
    QStringList lines = DumpBytes(start);
    if (stream.size() > kWholeDump)
        return lines << kNewItem
            + QStringLiteral(" Only dumping %1 of %2 Bytes").arg(kWholeDump).arg(stream.size());
    try {
        QBuffer buffer(&start);
        buffer.open(QIODevice::ReadOnly);
        DicomReadOptions options;
        options.transferSyntax = transferSyntax;
        TDicomObject object;
        object.LoadFromStream(buffer, options);
        return lines << kSide << ListElements(object.Data());
    } catch (const Exception& error) {
        return lines << kSide + QStringLiteral(" Parse Error: ") + error.Message();
    }
}
