#include "frame/config/folders/ArchiveConfig.h"

#include "foundation/services/Log.h"
#include "platform/DataFolder.h"

namespace {

void Report(const QString& text, const QString& name, const QString& value)
{
    LogMessage(QStringLiteral("ArchiveSettings"), QStringLiteral("Archive"),
        QStringLiteral("%1: \"%2\" -  %3").arg(text, name, value), LogLevel::Warning);
}

}

TArchiveConfig::TArchiveConfig()
    : TConfigBase(kArchiveIni)
{
}

QString TArchiveConfig::GetDefaultArchiveMainDir()
{
    return DataPath(QStringLiteral("Archive")) + u'/';
}

QString TArchiveConfig::FolderOrDefault(const QString& folder)
{
    const QString path = folder.trimmed();
    if (path.isEmpty())
        return GetDefaultArchiveMainDir();
    return path.endsWith(u'/') || path.endsWith(u'\\') ? path : path + u'/';
}

int TArchiveConfig::FullTens(const int& percent)
{
    return std::clamp((percent + 9) / 10 * 10, 0, 80);
}

std::vector<ArchiveChoice> TArchiveConfig::UsualMediaSizes()
{
    // A DVD of "4.7 GB" holds 4,482 of the megabytes that files are counted in.
    return {{QStringLiteral("CD-650MB"), 650}, {QStringLiteral("CD-700MB"), 700},
        {QStringLiteral("CD-800MB"), 800}, {QStringLiteral("DVD-4,7GB"), 4480}};
}

std::vector<ArchiveChoice> TArchiveConfig::UsualMinAges()
{
    std::vector<ArchiveChoice> ages;
    for (const int days : {1, 2, 7, 14, 30})
        ages.push_back({QString::number(days), days});
    return ages;
}

ConfigRules<std::vector<ArchiveChoice>> TArchiveConfig::ChoiceLines(
    const char* what, int least, const std::vector<ArchiveChoice>& usual)
{
    return {.flags = ReadOnly,
        .read = [what = QLatin1String(what), least, usual](
                    const IDataReader& file, const QString&, const std::vector<ArchiveChoice>&) {
            const QStringList lines = file.ReadSectionValues();
            std::vector<ArchiveChoice> choices;
            for (const QString& line : lines) {
                const QString name = line.section(u'=', 0, 0).trimmed();
                const QString text = line.section(u'=', 1).trimmed();
                bool isNumber = false;
                const int value = text.toInt(&isNumber);
                if (!isNumber || value < 0)
                    Report(QStringLiteral("Failed to parse %1").arg(what), name, '"' + text + '"');
                else if (value < least)
                    Report(QStringLiteral("Ignored invalid %1").arg(what), name, text);
                else
                    choices.push_back({name, value});
            }
            return lines.isEmpty() ? usual : choices;
        }};
}

TArchiveConfig& ArchiveConfig()
{
    return Config<TArchiveConfig>();
}
