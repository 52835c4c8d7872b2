/*
 * Translates the filters of the patient list between the settings file and the values that the
 * study browser uses. Date ranges are read in an old and a new form and written in the new one.
 * The entry for all modalities is kept in the user's language in memory but as "ALL" in the file.
 * Complete fills lists that are empty with the built-in ones and saves them.
 */
#include "frame/config/viewer/PatientListConfig.h"

#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/config/ConfigLists.h"
#include "platform/DataFolder.h"

namespace {

QString AllModalities()
{
    return Text(text::All);
}

// Older files give first and last day as texts that end in days back from today: "Date-6".
int DaysBack(const QString& text)
{
    // The minus stays in the text, so "Date-6" gives -6. Without a minus, or without a number
    // after it, the day is today, 0.
    const qsizetype minus = text.indexOf(u'-');
    return minus < 0 ? 0 : text.mid(minus).toInt();
}

std::optional<TDateRange> ReadRange(const IDataReader& file, const QString& key)
{
    TDateRange range;
    range.name = file.ReadString(key + QStringLiteral(".Text"), {});
    const QString start = file.ReadString(key + QStringLiteral(".StartDate"), {});
    const QString end = file.ReadString(key + QStringLiteral(".EndDate"), {});
    // Sorting the two makes their order in the file irrelevant.
    const auto [first, last] = std::minmax({DaysBack(start), DaysBack(end)});
    // Both days count, so "Date-6" to "Date" is 1 - (-6) = 7 days. A range that doesn't end today
    // can't be held as a duration alone and is read from DurationDays instead.
    if (!start.isEmpty() && !end.isEmpty() && last == 0)
        range.durationDays = 1 - first;
    else
        range.durationDays = file.ReadInteger(key + QStringLiteral(".DurationDays"), 1);
    // A range without a name or with less than one day is dropped, and WarnOfBrokenRange logs it.
    return range.name.isEmpty() || range.durationDays < 1 ? std::nullopt : std::optional(range);
}

void WriteRange(IDataWriter& file, const QString& key, const TDateRange& range)
{
    file.WriteString(key + QStringLiteral(".Text"), range.name);
    // Ranges that were read from first and last day are saved as a duration as well.
    file.WriteInteger(key + QStringLiteral(".DurationDays"), range.durationDays);
}

void WarnOfBrokenRange(const IDataReader& file, const QString& key, const std::optional<TDateRange>& range)
{
    if (!range)
        LogWarning(QStringLiteral("Patientlist.Rangeslist"),
            QStringLiteral("Invalid Parameters - Ingnored Range: %1/%2")
                .arg(key, file.ReadString(key + QStringLiteral(".Text"), {})));
}

}

TPatientListConfig::TPatientListConfig()
    : TConfigBase(kDisplayIni)
{
}

bool TPatientListConfig::IsAllModalities(const QString& text)
{
    // "ALL" and "ALLE" count in each language of the user interface, so a file written under
    // another one is still understood.
    for (const QString& name : {QStringLiteral("ALL"), QStringLiteral("ALLE"), AllModalities()})
        if (text.compare(name, Qt::CaseInsensitive) == 0)
            return true;
    return false;
}

std::vector<TDateRange> TPatientListConfig::BuiltInRanges()
{
    // Today counts as a day, which is why "since yesterday" is 2 and not 1.
    return {{Text(text::AllDates), TDateRange::kUnlimited}, {Text(text::Today), 1},
        {Text(text::SinceYesterday), 2}, {Text(text::Last10Days), 10}, {Text(text::LastMonth), 31}};
}

QStringList TPatientListConfig::BuiltInModalities()
{
    // The entry for all modalities comes first, before the 13 codes.
    return QStringList(AllModalities())
        + QStringLiteral("CR CT DX ES MG MR NM OT RF SC SR US XA").split(u' ');
}

ConfigRules<std::vector<TDateRange>> TPatientListConfig::RangeKeys()
{
    return Numbered<TDateRange>("StudydateRanges",
        {.prefix = QStringLiteral("StudydateRange#"),
            .first = 0,
            .read = ReadRange,
            .write = WriteRange,
            .loaded = WarnOfBrokenRange,
            .name = &TDateRange::name});
}

// The file holds the modalities as one text: "CT/MR/ALL".
ConfigRules<QStringList> TPatientListConfig::ModalityText()
{
    return {.read =
                [](const IDataReader& file, const QString& key, const QStringList&) {
                    const QString text = file.ReadString(key, {});
                    // A slash goes before a backslash, and a backslash before a comma. One
                    // delimiter serves the whole text.
                    const QChar delimiter = text.contains(u'/') ? u'/' : text.contains(u'\\') ? u'\\' : u',';
                    QStringList modalities = SplitDelimitedText(text, delimiter);
                    for (QString& modality : modalities)
                        if (IsAllModalities(modality))
                            modality = AllModalities();
                    return modalities;
                },
        .write =
            [](IDataWriter& file, const QString& key, QStringList modalities) {
                // The list came by value, so the user's list keeps its translated entry.
                // "CT/MR/ALLE" from the file is saved as "CT/MR/ALL".
                for (QString& modality : modalities)
                    modality = IsAllModalities(modality) ? QStringLiteral("ALL") : modality.trimmed();
                file.WriteString(key, modalities.join(u'/'));
            }};
}

// Each folder has a line in the file, "Path1=D:\\", under any key.
ConfigRules<QStringList> TPatientListConfig::Folders()
{
    return {.flags = ReadOnly, .read = [](const IDataReader& file, const QString&, const QStringList&) {
                constexpr int kMost = 5;
                QStringList folders;
                // Takes all that follows the first equals sign, so a folder name may contain one
                // itself. Lines without a folder are left out and don't count towards the five.
                for (const QString& line : file.ReadSectionValues())
                    if (const QString folder = line.section(u'=', 1).trimmed(); !folder.isEmpty())
                        folders << folder;
                return folders.mid(0, kMost);
            }};
}

void TPatientListConfig::Complete(IDataReader&, IDataWriter& writer)
{
    // Each list is checked on its own, so an empty one is replaced while the other keeps the
    // user's entries. The value must be set before Save, which writes what the member holds.
    if (StudyDateRanges.Get().empty()) {
        StudyDateRanges = BuiltInRanges();
        StudyDateRanges.Save(writer);
    }
    if (Modalities.Get().isEmpty()) {
        Modalities = BuiltInModalities();
        Modalities.Save(writer);
    }
}

TPatientListConfig& PatientListConfig()
{
    return Config<TPatientListConfig>();
}
