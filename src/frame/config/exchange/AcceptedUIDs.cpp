/*
 * Holds the tables of known DICOM storage classes and transfer syntaxes, and the rules by which a
 * user's choice among them is kept in a config file. Reading starts from a table's standard UIDs,
 * all enabled, and passes the section's lines through ParseLine and SetAcceptedUID one after
 * another. Writing removes UID lines that have left the list and stores the rest with ToText.
 * AcceptedUIDRules ties reading, writing and merging together. A list has to be used with the same
 * table throughout, because the table decides which disabled entries stay.
 */
#include "frame/config/exchange/AcceptedUIDs.h"

#include "frame/config/ConfigLists.h"

#include <QRegularExpression>

namespace {

// No entry here sets isStandard to false, so a disabled storage class of this table stays in the
// list and is written as Disabled. The order of the table is the order in which StandardUIDs fills
// a list.
constexpr KnownUID kStorageClasses[] = {
    {"1.2.840.10008.5.1.4.1.1.1", "Computed Radiography Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.2", "CT Image Storage"},
    {"1.2.840.10008.5.1.1.30", "Hardcopy Color Image Storage"},
    {"1.2.840.10008.5.1.1.29", "Hardcopy Grayscale Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.4", "MR Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.4.1", "Enhanced MR Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.4.2", "MR Spectroscopy Storage"},
    {"1.2.840.10008.5.1.4.1.1.66", "Raw Data Storage"},
    {"1.2.840.10008.5.1.4.1.1.20", "Nuclear Medicine Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.128", "Positron Emission Tomography Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.481.2", "RT Dose Storage"},
    {"1.2.840.10008.5.1.4.1.1.481.1", "RT Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.481.5", "RT Plan Storage"},
    {"1.2.840.10008.5.1.4.1.1.481.3", "RT Structure Set Storage"},
    {"1.2.840.10008.5.1.4.1.1.481.4", "RT Beams Treatment Record Storage"},
    {"1.2.840.10008.5.1.4.1.1.481.6", "RT Brachy Treatment Record Storage"},
    {"1.2.840.10008.5.1.4.1.1.481.7", "RT Treatment Summary Record Storage"},
    {"1.2.840.10008.5.1.4.1.1.7", "Secondary Capture Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.7.1", "Multi-frame Single Bit Secondary Capture Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.7.2", "Multi-frame Grayscale Byte Secondary Capture Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.7.3", "Multi-frame Grayscale Word Secondary Capture Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.7.4", "Multi-frame True Color Secondary Capture Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.9", "Stand-alone Curve Storage"},
    {"1.2.840.10008.5.1.4.1.1.9.1", "Waveform Storage (RETIRED)"},
    {"1.2.840.10008.5.1.4.1.1.9.1.1", "12-lead ECG Waveform Storage"},
    {"1.2.840.10008.5.1.4.1.1.9.1.2", "General ECG Waveform Storage"},
    {"1.2.840.10008.5.1.4.1.1.9.1.3", "Ambulatory ECG Waveform Storage"},
    {"1.2.840.10008.5.1.4.1.1.9.2.1", "Hemodynamic Waveform Storage"},
    {"1.2.840.10008.5.1.4.1.1.9.3.1", "Cardiac Electrophysiology Waveform Storage"},
    {"1.2.840.10008.5.1.4.1.1.9.4.1", "Basic Voice Audio Waveform Storage"},
    {"1.2.840.10008.5.1.4.1.1.10", "Stand-alone Modality LUT Storage"},
    {"1.2.840.10008.5.1.4.1.1.8", "Stand-alone Overlay Storage"},
    {"1.2.840.10008.5.1.4.1.1.11", "Stand-alone VOI LUT Storage"},
    {"1.2.840.10008.5.1.4.1.1.11.1", "Grayscale Softcopy Presentation State Storage"},
    {"1.2.840.10008.5.1.4.1.1.129", "Standalone PET Curve Storage"},
    {"1.2.840.10008.5.1.1.27", "Stored Print Storage"},
    {"1.2.840.10008.5.1.4.1.1.6.1", "Ultrasound Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.3.1", "Ultrasound Multi-frame Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.12.1", "X-Ray Angiographic Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.12.2", "X-Ray Radiofluoroscopic Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.1.1", "Digital X-Ray Image Storage - For Presentation"},
    {"1.2.840.10008.5.1.4.1.1.1.1.1", "Digital X-Ray Image Storage - For Processing"},
    {"1.2.840.10008.5.1.4.1.1.1.2", "Digital Mammography Image Storage - For Presentation"},
    {"1.2.840.10008.5.1.4.1.1.1.2.1", "Digital Mammography Image Storage - For Processing"},
    {"1.2.840.10008.5.1.4.1.1.1.3", "Digital Intra-oral X-Ray Image Storage - For Presentation"},
    {"1.2.840.10008.5.1.4.1.1.1.3.1", "Digital Intra-oral X-Ray Image Storage - For Processing"},
    {"1.2.840.10008.5.1.4.1.1.77.1.1", "VL Endoscopic Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.77.1.2", "VL Microscopic Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.77.1.3", "VL Slide-Coordinates Microscopic Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.77.1.4", "VL Photographic Image Storage"},
    {"1.2.840.10008.5.1.4.1.1.88.11", "Basic Text SR"},
    {"1.2.840.10008.5.1.4.1.1.88.22", "Enhanced SR"},
    {"1.2.840.10008.5.1.4.1.1.88.33", "Comprehensive SR"},
    {"1.2.840.10008.5.1.4.1.1.88.50", "Mammography CAD SR"},
    {"1.2.840.10008.5.1.4.1.1.88.65", "Chest CAD SR"},
    {"1.2.840.10008.5.1.4.1.1.88.59", "Key Object"},
    {"1.2.840.10008.5.1.4.1.1.5", "Nuclear Medicine Image Storage (RETIRED)"},
    {"1.2.840.10008.5.1.4.1.1.6", "Ultrasound Image Storage (RETIRED)"},
    {"1.2.840.10008.5.1.4.1.1.3", "Ultrasound Multi-frame Image Storage (RETIRED)"},
    {"1.2.840.10008.5.1.4.1.1.12.3", "X-Ray Angiographic Bi-plane Image Storage (RETIRED)"},
};

// Syntaxes that aren't standard are in the list only when the user has chosen them.
constexpr KnownUID kTransferSyntaxes[] = {
    {"1.2.840.10008.1.2", "Implicit VR Little Endian"},
    {"1.2.840.10008.1.2.1", "Explicit VR Little Endian"},
    {"1.2.840.10008.1.2.2", "Explicit VR Big Endian"},
    {"1.2.840.10008.1.2.3.79279", "Korvu ZIP Codec", false},
    {"1.2.840.10008.1.2.4.50", "JPEG Baseline (Process 1)"},
    {"1.2.840.10008.1.2.4.51", "JPEG Extended (Process 2 & 4)", false},
    {"1.2.840.10008.1.2.4.52", "JPEG Extended (Process 3 & 5) (Retired)", false},
    {"1.2.840.10008.1.2.4.53", "JPEG Spectral Selection, Non-Hierarchical (Process 6 & 8)", false},
    {"1.2.840.10008.1.2.4.54", "JPEG Spectral Selection, Non-Hierarchical (Process 7 & 9)", false},
    {"1.2.840.10008.1.2.4.55", "JPEG Full Progression, Non-Hierarchical (Process 10 & 12)", false},
    {"1.2.840.10008.1.2.4.56", "JPEG Full Progression, Non-Hierarchical (Process 11 & 13)", false},
    {"1.2.840.10008.1.2.4.57", "JPEG Lossless, Non-Hierarchical (Process 14)"},
    {"1.2.840.10008.1.2.4.58", "JPEG Lossless, Non-Hierarchical (Process 15) (Retired)", false},
    {"1.2.840.10008.1.2.4.59", "JPEG Extended, Hierarchical (Process 16 & 18) (Retired)", false},
    {"1.2.840.10008.1.2.4.60", "JPEG Extended, Hierarchical (Process 17 & 19) (Retired)", false},
    {"1.2.840.10008.1.2.4.61", "JPEG Spectral Selection, Hierarchical (Process 20 & 22) (Retired)", false},
    {"1.2.840.10008.1.2.4.62", "JPEG Spectral Selection, Hierarchical (Process 21 & 23) (Retired)", false},
    {"1.2.840.10008.1.2.4.63", "JPEG Full Progression, Hierarchical (Process 24 & 26) (Retired)", false},
    {"1.2.840.10008.1.2.4.64", "JPEG Full Progression, Hierarchical (Process 25 & 27) (Retired)", false},
    {"1.2.840.10008.1.2.4.65", "JPEG Lossless, Hierarchical (Process 28) (Retired)", false},
    {"1.2.840.10008.1.2.4.66", "JPEG Lossless, Hierarchical (Process 29) (Retired)", false},
    {"1.2.840.10008.1.2.4.70",
        "JPEG Lossless, Non-Hierarchical, First-Order Prediction (Process 14 [Selection Value 1])"},
    {"1.2.840.10008.1.2.4.80", "JPEG-LS Lossless Image Compression", false},
    {"1.2.840.10008.1.2.4.81", "JPEG-LS Lossy (Near-Lossless) Image Compression", false},
    {"1.2.840.10008.1.2.4.90", "JPEG 2000 Image Compression (Lossless Only)", false},
    {"1.2.840.10008.1.2.4.91", "JPEG 2000 Image Compression", false},
    {"1.2.840.10008.1.2.1.99", "Deflated Explicit VR Little Endian", false},
    {"1.2.840.10008.1.2.5", "RLE Lossless", false},
};

// Compares the whole UID as text, so 1.2.840.10008.1.2 doesn't match 1.2.840.10008.1.2.1. The
// pointer leads into the table behind the span, not to a copy, and is null for a UID that the
// table lacks.
const KnownUID* FindKnown(std::span<const KnownUID> known, const QString& uid)
{
    const auto found =
        std::ranges::find_if(known, [&](const KnownUID& k) { return uid == QLatin1String(k.uid); });
    return found == known.end() ? nullptr : &*found;
}

// The iterator allows the entry to be changed in place. It must not be used after something was
// added to or erased from the list.
auto FindEntry(AcceptedUIDs& list, const QString& uid)
{
    return std::ranges::find(list, uid, &AcceptedUID::uid);
}

// Gives a line as in the file: Enabled, "JPEG Baseline (Process 1)",3
QString ToText(const AcceptedUID& entry)
{
    // Priority 0 is left out together with its comma; ParseLine reads the missing part as 0 again,
    // so the entry survives the round trip.
    return (entry.enabled ? QStringLiteral("Enabled") : QStringLiteral("Disabled"))
        + QStringLiteral(", \"%1\"").arg(entry.description)
        + (entry.priority == 0 ? QString() : u',' + QString::number(entry.priority));
}

AcceptedUID ParseLine(const QString& line)
{
    // Splits only at commas with an even number of quotes after them, that is, outside of quoted
    // text. In "JPEG Spectral Selection, Non-Hierarchical (Process 6 & 8)" one quote follows the
    // inner comma, so the description stays whole. Blanks around a separating comma are swallowed.
    static const QRegularExpression comma(QStringLiteral("\\s*,\\s*(?=(?:[^\"]*\"[^\"]*\")*[^\"]*$)"));
    // Takes everything after the first equals sign, so a further one in the description is kept.
    const QStringList parts = line.section(u'=', 1).trimmed().split(comma);
    AcceptedUID entry{.uid = line.section(u'=', 0, 0).trimmed()};
    // Splitting gives at least one part even for an empty value, so index 0 exists. Anything but
    // the exact word Enabled counts as disabled.
    entry.enabled = parts[0] == QLatin1String("Enabled");
    // The description and the priority may be missing; value() then gives an empty string where an
    // index would be out of range.
    entry.description = parts.value(1);
    if (entry.description.startsWith(u'"'))
        entry.description.remove(0, 1);
    if (entry.description.endsWith(u'"'))
        entry.description.chop(1);
    entry.description = entry.description.trimmed();
    // Text that isn't a number also gives 0, which means no priority.
    entry.priority = parts.value(2).toInt();
    return entry;
}

AcceptedUIDs ReadList(const IDataReader& file, std::span<const KnownUID> known)
{
    // A standard UID without a line in the file therefore counts as enabled; only a line that says
    // otherwise disables it.
    AcceptedUIDs list = StandardUIDs(known);
    // Lines are applied in file order, so the last enabled line for a UID wins, and UIDs that
    // aren't standard are appended in that order. A line with some other key is ignored as long as
    // its value doesn't start with Enabled, since it looks like a disabled UID that isn't
    // standard.
    for (const QString& line : file.ReadSectionValues())
        SetAcceptedUID(list, known, ParseLine(line));
    return list;
}

// Only lines whose key is a UID belong to the list; the section may hold others.
void WriteList(IDataWriter& file, AcceptedUIDs list)
{
    static const QRegularExpression uid(QStringLiteral("^[0-9.]+$"));
    // Works from what the file holds at this moment. A line left behind for a removed UID would
    // bring the UID back at the next reading if it says Enabled.
    for (const QString& line : file.GetSerializer().GetReader().ReadSectionValues()) {
        const QString key = line.section(u'=', 0, 0);
        const auto entry = FindEntry(list, key);
        // The pattern admits only digits and dots, which spares keys with letters in them.
        if (entry == list.end() && uid.match(key).hasMatch())
            file.DeleteKey(file.GetSection(), key);
    }
    // Disabled standard UIDs are written as well, because without a line they would be read as
    // enabled.
    for (const AcceptedUID& entry : list)
        file.WriteString(entry.uid, ToText(entry));
}

}

std::span<const KnownUID> KnownStorageClasses()
{
    // The span refers to a constant table that lasts as long as the program, so it may be stored.
    // The same holds for the transfer syntaxes.
    return kStorageClasses;
}

std::span<const KnownUID> KnownTransferSyntaxes()
{
    return kTransferSyntaxes;
}

AcceptedUIDs StandardUIDs(std::span<const KnownUID> known)
{
    AcceptedUIDs list;
    // Entries come out enabled, without a priority and in table order. Of the transfer syntaxes,
    // JPEG Baseline is included and RLE Lossless isn't.
    for (const auto& [uid, description, isStandard] : known)
        if (isStandard)
            list.push_back({QLatin1String(uid), true, QLatin1String(description)});
    return list;
}

void SetAcceptedUID(AcceptedUIDs& list, std::span<const KnownUID> known, AcceptedUID entry)
{
    // Both lookups come before any change to the list, and old stays valid because each path below
    // changes the list at most once.
    const KnownUID* found = FindKnown(known, entry.uid);
    const auto old = FindEntry(list, entry.uid);
    // This covers unknown UIDs as well as known ones that aren't standard. Disabling one that
    // isn't in the list changes nothing.
    if (!entry.enabled && !(found && found->isStandard)) {
        if (old != list.end())
            list.erase(old);
        return;
    }
    // For a known UID the table's text replaces whatever the file or the caller gave; an unknown
    // one keeps the text it came with.
    if (found)
        entry.description = QLatin1String(found->description);
    // An enabled entry replaces the old one entirely, priority included. A disabled one, which can
    // only be standard here, just clears the flag: JPEG Baseline with priority 3 keeps the 3 when
    // it is switched off, even if the new entry has priority 0.
    if (old == list.end())
        list.push_back(std::move(entry));
    else if (entry.enabled)
        *old = std::move(entry);
    else
        old->enabled = false;
}

ConfigRules<AcceptedUIDs> AcceptedUIDRules(const char* notice, std::span<const KnownUID> known)
{
    // The reading function keeps a copy of the span but not of the table, so the table must
    // outlive the rules. The merge compares the list as it was before, the own changed list and
    // the one now in the file. If both sides added a UID, the own entry is put in place of the
    // file's first.
    return {.flags = KeptByDefaults,
        .notice = notice,
        .read = [known](const IDataReader& file, const QString&,
                    const AcceptedUIDs&) { return ReadList(file, known); },
        .write = [](IDataWriter& file, const QString&, const AcceptedUIDs& list) { WriteList(file, list); },
        .merge =
            [](const AcceptedUIDs& before, const AcceptedUIDs& own, AcceptedUIDs file) {
                // A UID is there once, also when both sides have added it.
                for (AcceptedUID& entry : file)
                    if (const auto added = std::ranges::find(own, entry.uid, &AcceptedUID::uid);
                        added != own.end()
                        && std::ranges::find(before, entry.uid, &AcceptedUID::uid) == before.end())
                        entry = *added;
                // By now a UID added on both sides has equal entries in own and file: with
                // priority 3 here and 5 in the file, both say 3.
                return MergeLists<AcceptedUID>(before, own, file, &AcceptedUID::uid);
            }};
}
