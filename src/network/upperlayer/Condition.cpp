/*
 * Turns a condition code and its arguments into the English line for the log. A table pairs codes
 * with printf-like formats; ConditionText looks up the code, walks through the placeholders of its
 * format and has FormatArgument fill them from the arguments in turn. An unknown code, or an
 * argument that is missing or of the wrong kind, gives an empty string rather than a partly filled
 * text.
 */
#include "network/upperlayer/Condition.h"

#include <QRegularExpression>

#include <algorithm>
#include <optional>

namespace {

// Rows need no order, as they are searched from first to last. The placeholders of a row fix how
// many arguments its condition needs, of which kinds and in which order.
struct ConditionRow
{
    std::uint16_t code;
    const char* text;
};

// clang-format off
constexpr ConditionRow kConditions[] = {
    {0x1011, "Normal return from DUL routine"},
    {0x1032, "Failed to create key"},
    {0x1062, "TCP Initialization Error: %s"},
    {0x1092, "Attempt to accept by requestor"},
    {0x10A2, "Attempt to request by acceptor"},
    {0x10B2, "Received unexpected PDU"},
    {0x10D2, "Attempt to connect to unknown host: %s"},
    {0x10E2, "Routine %s failed to malloc %d bytes"},
    {0x10F2, "TCP I/O Error (%s) occurred in routine: %s"},
    {0x1105, "No requests for associations for this server"},
    {0x1112, "Unrecognized PDU type: %2.2x"},
    {0x1132, "Peer aborted Association (or never connected)"},
    {0x1162, "Coding Error in DUL routine: %s"},
    {0x1172, "Illegal service parameter: %s"},
    {0x1182, "Failed to establish association"},
    {0x11A2, "DUL Association Rejected"},
    {0x11C2, "DUL Illegal reason for rejecting Association: %4.4x"},
    {0x11B2, "DUL Illegal result for rejecting Association: %4.4x"},
    {0x11D1, "DUL Release Confirmed"},
    {0x11F1, "DUL P-Data PDU arrived"},
    {0x1205, "DUL network read timeout"},
    {0x1212, "DUL network closed"},
    {0x1222, "DUL Illegal or ill-formed pdu of type: %2.2x"},
    {0x1234, "DUL Finite State Machine Error, State: %d Event %d"},
    {0x11E1, "DUL Peer Requested Release"},
    {0x1292, "DUL Illegal parameter (%s) in function %s"},
    {0x12A2, "DUL List error occurred in function %s"},
    {0x12B4, "DUL Illegal PDU Length %d.  Max expected %d in %s"},
    {0x12C2, "DUL Failed to create a new list in %s"},
    {0x12D2, "DUL Unsupported peer protocol %4.4x; expected %4.4x in %s"},
    {0x12E2, "DUL Peer supplied illegal number of transfer syntaxes (%d)"},
    {0x12F2, "DUL Presentation Context translation failure in %s"},
    {0x8011, "SRV Normal return from SRV routine"},
    {0x8022, "SRV Request for unsupported SOP Class (%s) in %s"},
    {0x8032, "SRV No transfer syntaxes supported for SOP class (%s) in %s"},
    {0x8042, "SRV Peer requested release in %s"},
    {0x8052, "SRV Peer Aborted Association in %s"},
    {0x8072, "SRV Failed to receive fragment in %s"},
    {0x80B2, "SRV Illegal Association in routine: %s"},
    {0x80C2, "SRV Send (%s) failed in %s"},
    {0x8082, "SRV Object received too large in %s"},
    {0x8092, "SRV Unexpected presentation context ID: %2.2x in %s"},
    {0x8062, "SRV Read PDV Failed in %s"},
    {0x80A2, "SRV Unexpected PDV type (%d) in %s"},
    {0x80E2, "SRV Failed to create file %s in %s"},
    {0x80D2, "SRV Service not supported in Association: %s"},
    {0x80F2, "SRV List Failure in %s"},
    {0x8102, "SRV Failed to malloc %d bytes in %s"},
    {0x8112, "SRV Presentation context error in %s"},
    {0x8122, "SRV Command Parse failed in %s"},
    {0x8132, "SRV Received unsupported DICOM Command (%4.4x) in %s"},
    {0x8142, "SRV Transfer Syntax (%s) is not supported for abstract syntax (%s) in %s"},
    {0x8162, "SRV No callback function defined in routine %s"},
    {0x8172, "SRV Illegal %s parameter in %s structure in %s"},
    {0x8182, "SRV Failed to build object of type %s in %s"},
    {0x8192, "SRV Request failed in %s"},
    {0x81A2, "SRV Unexpected DICOM Command (%4.4x) received in %s"},
    {0x81B2, "SRV User callback function aborted service in %s"},
    {0x81C2, "SRV Response failed in %s"},
    {0x81D2, "SRV Failed to access object of type %s in %s"},
    {0x81E2, "SRV Failed to find Query Level Attribute in %s"},
    {0x81F2, "SRV Illegal Query Level Attribute (%s) in %s"},
    {0x8202, "SRV System error (%s) occurred in %s"},
    {0x8212, "SRV Failed to create a list in %s"},
    {0x8225, "SRV In %s response, suspicious combination of status (%s) and data set type (%s) in %s"},
    {0x8233, "SRV Callback or peer cancelled operation"},
    {0x8272, "SRV PDV Received out of sequence.  Expected (%s), Received (%s %d) in %s"},
    {0x8282, "SRV Receive Data Set failed in %s"},
};
// clang-format on

// "%s" takes a word, "%d" and "%4.4x" take numbers. Nothing for an argument of the other kind.
std::optional<QString> FormatArgument(QStringView placeholder, const std::variant<int, QString>& argument)
{
    const auto* word = std::get_if<QString>(&argument);
    // A mismatch is turned down both ways: a number for "%s", and a word for "%d" or "%4.4x". So
    // std::get<int> below can't throw.
    if (placeholder.endsWith(u's') != (word != nullptr))
        return {};
    if (word)
        return *word;
    const int number = std::get<int>(argument);
    if (placeholder.endsWith(u'd'))
        return QString::number(number);
    // The width is the digit right after the percent sign: 10 for "%4.4x" gives "000a", 7 for
    // "%2.2x" gives "07". The cast keeps a minus sign out: -1 becomes "ffffffff".
    const int digits = placeholder.at(1).digitValue();
    return QStringLiteral("%1").arg(std::uint32_t(number), digits, 16, QLatin1Char('0'));
}

}

QString ConditionText(Condition condition, const ConditionArguments& arguments)
{
    const auto* row = std::ranges::find(kConditions, std::uint16_t(condition), &ConditionRow::code);
    // MessageTimeout (0x8263) ends here, for instance, as it has no row.
    if (row == std::end(kConditions))
        return {};

    // Covers the placeholder forms of the table, "%4.4x" included. Being static, it is compiled
    // once.
    static const QRegularExpression kPlaceholder(QStringLiteral("%[.0-9]*[sdx]"));
    const QString format = QString::fromLatin1(row->text);
    QString text;
    // The position behind the last placeholder that was filled. With 200, 128 and "readPDUHead",
    // IllegalPDULength becomes "DUL Illegal PDU Length 200.  Max expected 128 in readPDUHead".
    qsizetype end = 0;
    std::size_t next = 0;
    // Matches are sought in the format, not in the growing text, so a "%s" inside a host name is
    // copied as it is and uses up no argument.
    for (const QRegularExpressionMatch& match : kPlaceholder.globalMatch(format)) {
        // Arguments are used from left to right; surplus ones are ignored.
        const auto argument =
            next < arguments.size() ? FormatArgument(match.capturedView(), arguments[next++]) : std::nullopt;
        if (!argument)
            return {};
        text += QStringView(format).sliced(end, match.capturedStart() - end);
        text += *argument;
        end = match.capturedEnd();
    }
    // Adds what follows the last placeholder. A format without any, such as that of Rejected, is
    // copied whole, since end is still 0.
    return text.append(QStringView(format).sliced(end));
}
