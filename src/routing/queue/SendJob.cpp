/*
 * Turns the status, priority, protocol and refused images of a send job into the texts and numbers
 * that its row holds, and back again. Reading is lenient: an unknown text leaves the value alone,
 * and a list of refused images without exactly three lines gives an empty one.
 */
#include "routing/queue/SendJob.h"

namespace {

// Indexed by the value of the enum, so the order here must be that of JobStatus.
const QString kStatusTexts[] = {QStringLiteral("Pending"), QStringLiteral("Sending"),
    QStringLiteral("Failed"), QStringLiteral("Finished")};
const QString kPriorityTexts[] = {QStringLiteral("LOW"), QStringLiteral("MED"), QStringLiteral("HIGH")};

template <class Value, std::size_t N> void Read(const QString& text, const QString (&texts)[N], Value& value)
{
    const auto found = std::ranges::find(texts, text.trimmed());
    if (found != std::end(texts))
        value = static_cast<Value>(found - texts);
}

constexpr int kEmail = 1 << 0;
constexpr int kCompressionShift = 1;
constexpr int kCompressionMask = 7;
constexpr int kAnonymize = 1 << 5;
constexpr int kAnonymizeOlder = 1 << 4; // in rows of older programs
constexpr int kLettersChecked = 1 << 6;

}

QString ToText(JobStatus status)
{
    return kStatusTexts[static_cast<int>(status)];
}

QString ToText(JobPriority priority)
{
    return kPriorityTexts[static_cast<int>(priority)];
}

void ReadText(const QString& text, JobStatus& status)
{
    Read(text, kStatusTexts, status);
}

void ReadText(const QString& text, JobPriority& priority)
{
    Read(text, kPriorityTexts, priority);
}

int JobProtocol::Pack() const
{
    // Compression 2 with anonymous images gives 2 << 1 | 32 = 36, and Unpack finds 36 >> 1 & 7 = 2
    // again. The older bit is read but no longer written.
    return (isEmail ? kEmail : 0) | (compression & kCompressionMask) << kCompressionShift
        | (anonymize ? kAnonymize : 0) | (areLettersChecked ? kLettersChecked : 0);
}

JobProtocol JobProtocol::Unpack(int number)
{
    return {(number & kEmail) != 0, number >> kCompressionShift & kCompressionMask,
        (number & (kAnonymize | kAnonymizeOlder)) != 0, (number & kLettersChecked) != 0};
}

QString JobProtocol::Marks() const
{
    QStringList marks;
    if (compression != 0)
        marks << QStringLiteral("C");
    if (anonymize)
        marks << QStringLiteral("A");
    return marks.isEmpty() ? QString() : u'[' + marks.join(QStringLiteral(", ")) + QStringLiteral("] ");
}

QString RefusedImages::Pack() const
{
    if (ids.empty())
        return {};
    QStringList numbers;
    for (const int id : ids)
        numbers << QString::number(id);
    // Unpack expects three lines, so simplified() turns line breaks within the reason into spaces.
    return QStringList{station, reason.simplified(), numbers.join(u',')}.join(u'\n');
}

RefusedImages RefusedImages::Unpack(const QString& text)
{
    const QStringList lines = text.split(u'\n');
    RefusedImages refused;
    // An empty text splits into one line and so ends here, too.
    if (lines.size() != 3)
        return refused;
    refused.station = lines[0];
    refused.reason = lines[1];
    for (const QString& id : lines[2].split(u','))
        refused.ids.insert(id.toInt());
    return refused;
}
