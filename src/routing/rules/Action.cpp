/*
 * Converts the parameters of routing actions between stored text and name-value pairs, describes
 * actions for the user and works out when they send. The table in ActionKinds ties each stored
 * type name to its texts, parameters, default values and run function, and FindActionKind is the
 * way into it. Describe follows the parameters of the table and not the stored values, so a value
 * with an unknown name survives reading and writing but isn't shown.
 */
#include "routing/rules/Action.h"

#include "foundation/texts/Texts.h"
#include "routing/RoutingTexts.h"
#include "routing/rules/DicomAddress.h"
#include "routing/rules/RunActions.h"

#include <QDir>

namespace {

constexpr char kScheduledTime[] = "ScheduledTime";
constexpr char kAddress[] = "DICOMAddress";

// The lines are joined by commas. One with blanks, commas or quotes stands in quotes.
QStringList SplitCommaText(const QString& text)
{
    QStringList lines;
    qsizetype i = 0;
    const auto skipBlanks = [&] {
        while (i < text.size() && text[i] <= u' ')
            ++i;
    };
    // Outside quotes a blank ends a line just as a comma does: `a b` gives the two lines a and b.
    for (skipBlanks(); i < text.size(); skipBlanks()) {
        QString line;
        if (text[i] == u'"') {
            for (++i; i < text.size(); ++i) {
                // A doubled quote stands for one: `"a""b"` gives a"b. The end of the text is
                // tested before the next character is read, and a missing closing quote lets the
                // line run to the end.
                if (text[i] == u'"' && (++i == text.size() || text[i] != u'"'))
                    break;
                line += text[i];
            }
        } else {
            while (i < text.size() && text[i] > u' ' && text[i] != u',')
                line += text[i++];
        }
        lines << line;
        skipBlanks();
        // A comma at the very end announces one more, empty line, which the loop would not reach:
        // `a,` gives a and an empty one.
        if (i < text.size() && text[i] == u',' && ++i == text.size())
            lines << QString();
    }
    return lines;
}

QString QuotedLine(const QString& line)
{
    const bool isPlain = std::ranges::none_of(
        line, [](QChar character) { return character <= u' ' || character == u',' || character == u'"'; });
    return isPlain ? line : u'"' + QString(line).replace(u'"', QLatin1String("\"\"")) + u'"';
}

// What the user reads in place of the stored value.
QString DisplayValue(const RoutingAction& action, const ActionParameter& parameter)
{
    const QString value = action.Get(parameter.name);
    switch (parameter.type) {
    case ParameterType::TimeOfDay: {
        const std::optional<QTime> time = GetScheduledTime(action);
        // The stored -1 lands here as well as any text that can't be read as a time.
        return time ? time->toString(QStringLiteral("HH:mm ")) + Text(text::OClock) : Text(text::AtOnce);
    }
    case ParameterType::DicomAddress: {
        if (const QString station = ExtractStationName(value); !station.isEmpty())
            return QStringLiteral("Station: ") + station;
        const DicomAddress address = ParseDicomAddress(value);
        // An address without host or port counts as missing, so that Describe shows the label
        // instead.
        return address.host.isEmpty() || address.port == 0 ? QString() : value;
    }
    case ParameterType::Folder: {
        // An empty subfolder leaves a slash at the end, which cleanPath removes before one is
        // added: `D:\Out` becomes `D:/Out/`. Without a directory the subfolder alone would look
        // like a path from the root, hence the test for an empty value.
        const QString folder = QString(value + u'/' + action.Get("SubFolder")).replace(u'\\', u'/');
        return value.isEmpty() ? QString() : QDir::cleanPath(folder) + u'/';
    }
    default:
        return value;
    }
}

}

QString RoutingAction::Get(const char* name) const
{
    const auto value = std::ranges::find_if(values, [name](const auto& entry) {
        return entry.first.compare(QLatin1String(name), Qt::CaseInsensitive) == 0;
    });
    return value == values.end() ? QString() : value->second;
}

void RoutingAction::Set(const char* name, const QString& value)
{
    // An existing entry keeps its place and the spelling of its name, so a change leaves the rest
    // of the stored text as it was.
    for (auto& [key, current] : values)
        if (key.compare(QLatin1String(name), Qt::CaseInsensitive) == 0) {
            current = value;
            return;
        }
    values.emplace_back(QLatin1String(name), value);
}

std::span<const ActionKind> ActionKinds()
{
    using enum ParameterType;
    // Static, because callers keep spans and pointers into it. The type and parameter names are
    // what is stored: once renamed, existing actions would no longer be found or would lose their
    // values.
    static const ActionKind kinds[] = {
        {"TARDicomSendAction", text::ForwardAction,
            {{kScheduledTime, TimeOfDay, text::TimeParameter, "-1"},
                {kAddress, DicomAddress, text::AddressParameter, ""}},
            false, SendStudy},
        {"TARCopyToFolderAction", text::CopyToFolderAction,
            {{"Directory", Folder, text::Folder, ""}, {"SubFolder", None, text::None, ""}}, true,
            CopyStudyToFolder},
        {"TARCopyToDatabaseAction", text::CopyToDatabaseAction, {{"Database", Database, text::Database, ""}},
            true, CopyStudyToDatabase},
        {"TARDebugNotificationAction", text::ShowDebugInformation, {}, false, ShowDebugNotification},
    };
    return kinds;
}

const ActionKind* FindActionKind(const QString& type)
{
    for (const ActionKind& kind : ActionKinds())
        if (type == QLatin1String(kind.type))
            return &kind;
    return nullptr;
}

RoutingAction ReadAction(const QString& type, const QString& text)
{
    RoutingAction action{type, {}};
    for (const QString& line : SplitCommaText(text)) {
        // Only the first equals sign divides, so a value may contain others: `a=b=c` sets a to
        // `b=c`. Lines without a name are skipped.
        const qsizetype equals = line.indexOf(u'=');
        if (equals > 0) // of several lines the last one counts: older programs added one for each change
            action.Set(line.left(equals).toLatin1().constData(), line.sliced(equals + 1));
    }
    return action;
}

QString ParametersToText(const RoutingAction& action)
{
    QStringList lines;
    for (const auto& [name, value] : action.values)
        lines << QuotedLine(name + u'=' + value);
    return lines.join(u',');
}

Description Describe(const RoutingAction& action)
{
    const ActionKind* kind = FindActionKind(action.type);
    if (!kind)
        return {{action.type}};
    std::vector<DescriptionPart> parameters;
    for (int i = 0; i < int(kind->parameters.size()); ++i) {
        const ActionParameter& parameter = kind->parameters[i];
        if (parameter.type == ParameterType::None)
            continue;
        const QString value = DisplayValue(action, parameter);
        // The index counts the skipped parameters too, so it always points into kind->parameters.
        parameters.push_back(
            {value.isEmpty() ? Text(parameter.label) : value, parameter.type, i, !value.isEmpty()});
    }
    return Describe(kind->text, std::move(parameters));
}

std::optional<QTime> GetScheduledTime(const RoutingAction& action)
{
    // Upper case and colons make one form of several: "9.30 pm" becomes "9:30 PM" and then 21:30.
    QString text = action.Get(kScheduledTime).trimmed().toUpper();
    text.replace(u'.', u':');
    const bool isAfternoon = text.endsWith(QLatin1String("PM"));
    if (isAfternoon || text.endsWith(QLatin1String("AM"))) {
        text = text.chopped(2).trimmed();
        const QTime time =
            QTime::fromString(text, text.count(u':') == 2 ? QStringLiteral("h:m:s") : QStringLiteral("h:m"));
        // The remainder puts twelve o'clock right: 12:10 AM is 0:10 and 12:10 PM stays 12:10.
        if (time.isValid())
            return QTime(time.hour() % 12 + (isAfternoon ? 12 : 0), time.minute(), time.second());
        return {};
    }
    const QTime time =
        QTime::fromString(text, text.count(u':') == 2 ? QStringLiteral("H:m:s") : QStringLiteral("H:m"));
    return time.isValid() ? std::optional(time) : std::nullopt;
}

void SetScheduledTime(RoutingAction& action, std::optional<QTime> time)
{
    // GetScheduledTime can't read -1 as a time, and so returns nothing for it.
    action.Set(kScheduledTime, time ? time->toString(QStringLiteral("HH:mm:ss")) : QStringLiteral("-1"));
}

int MinutesUntil(QTime time, QTime now)
{
    constexpr int kDay = 24 * 60 * 60;
    const int seconds = now.secsTo(time);
    // A time that has passed today means tomorrow: from 23:30 to 0:15 it is -83700 seconds, plus
    // 86400 makes 2700, or 45 minutes. Less than a minute gives 0.
    return (seconds < 0 ? seconds + kDay : seconds) / 60;
}
