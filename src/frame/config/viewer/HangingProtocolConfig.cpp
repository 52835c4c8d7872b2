/*
 * Loads and saves the list of hanging protocols and finds the one for a modality. Numbered() is
 * given the reading, writing and warning functions below; a protocol that can't be read comes back
 * empty and leads to a log entry. Tiles of single series areas are numbered from 1 in the file but
 * from 0 in the array. FindProtocol works on the loaded list and can fall back to the protocol
 * named "Default".
 */
#include "frame/config/viewer/HangingProtocolConfig.h"

#include "foundation/services/Log.h"
#include "frame/config/ConfigLists.h"
#include "platform/DataFolder.h"

namespace {

constexpr int kMaxGrid = 10; // columns or rows of images in one series area
constexpr QLatin1String kArea(".SeriesArea#");

// The areas that the protocol shows.
std::span<const THPProtocol::Grid> ShownAreas(const THPProtocol& protocol)
{
    // The product is taken in 64 bits, since columns and rows from the file have no upper limit:
    // 100000 x 100000 would overflow an int. A grid of 10 x 10 asks for 100 areas and gets the 64
    // of the array. The span points into the protocol, which must outlive it.
    const std::int64_t shown = std::int64_t(protocol.seriesAreaColumns) * protocol.seriesAreaRows;
    return std::span(protocol.areas).first(std::clamp<std::int64_t>(shown, 0, std::ssize(protocol.areas)));
}

int ReadAreaSize(const IDataReader& file, const QString& key)
{
    // A missing key gives -1, which means the tiles of the whole protocol. A number that is there
    // is forced into 1 to 10, so 0 becomes 1 and 25 becomes 10.
    return file.ValueExists(key) ? std::clamp(file.ReadInteger(key, 1), 1, kMaxGrid) : -1;
}

std::optional<THPProtocol> ReadProtocol(const IDataReader& file, const QString& key)
{
    THPProtocol protocol;
    protocol.inactive = file.ReadBool(key + QStringLiteral(".Inactive"), false);
    protocol.name = file.ReadString(key + QStringLiteral(".Modality"), {}).toUpper();
    protocol.seriesAreaColumns = file.ReadInteger(key + QStringLiteral(".SeriesAreaColumns"), 0);
    protocol.seriesAreaRows = file.ReadInteger(key + QStringLiteral(".SeriesAreaRows"), 0);
    protocol.imageColumns = file.ReadInteger(key + QStringLiteral(".ImageColumns"), 0);
    protocol.imageRows = file.ReadInteger(key + QStringLiteral(".ImageRows"), 0);
    protocol.shortcut = file.ReadString(key + QStringLiteral(".Shortcut"), {});
    // A missing count was read as 0, so a protocol needs its name and all four counts to be
    // accepted.
    if (protocol.name.isEmpty()
        || std::min({protocol.seriesAreaColumns, protocol.seriesAreaRows, protocol.imageColumns,
               protocol.imageRows})
            < 1)
        return {};

    // Area number 3 of the file goes to areas[2]. Numbers outside 1 to 64 are skipped, and areas
    // without keys stay at -1.
    for (const auto& [number, area] : FindNumberedKeys(file, key + kArea))
        if (number >= 1 && number <= std::ssize(protocol.areas))
            protocol.areas[number - 1] = {ReadAreaSize(file, area + QStringLiteral(".Columns")),
                ReadAreaSize(file, area + QStringLiteral(".Rows"))};
    return protocol;
}

void WriteProtocol(IDataWriter& file, const QString& key, const THPProtocol& protocol)
{
    // Written just when true, as a missing key reads as false.
    if (protocol.inactive)
        file.WriteBool(key + QStringLiteral(".Inactive"), true);
    file.WriteString(key + QStringLiteral(".Modality"), protocol.name);
    file.WriteInteger(key + QStringLiteral(".SeriesAreaColumns"), protocol.seriesAreaColumns);
    file.WriteInteger(key + QStringLiteral(".SeriesAreaRows"), protocol.seriesAreaRows);
    file.WriteInteger(key + QStringLiteral(".ImageColumns"), protocol.imageColumns);
    file.WriteInteger(key + QStringLiteral(".ImageRows"), protocol.imageRows);
    file.WriteString(key + QStringLiteral(".Shortcut"), protocol.shortcut);

    int number = 0;
    for (const THPProtocol::Grid& area : ShownAreas(protocol)) {
        // The number goes up for areas that are not written too, so each keeps its place: if just
        // the third area has tiles of its own, its key still says 3.
        const QString areaKey = NumberedKey(key + kArea, ++number, 2);
        // Comparing with the clamped value tests for 1 to 10. The -1 of an area without own tiles
        // fails it and leaves no keys.
        if (std::clamp(area.columns, 1, kMaxGrid) == area.columns
            && std::clamp(area.rows, 1, kMaxGrid) == area.rows) {
            file.WriteInteger(areaKey + QStringLiteral(".Columns"), area.columns);
            file.WriteInteger(areaKey + QStringLiteral(".Rows"), area.rows);
        }
    }
}

void WarnOfBrokenProtocol(
    const IDataReader& file, const QString& key, const std::optional<THPProtocol>& protocol)
{
    if (!protocol)
        LogWarning(QStringLiteral("THangingProtocolConfig"),
            QStringLiteral("Invalid Parameter - Unable to read Hanging Protocol for modality: '%1'")
                .arg(file.ReadString(key + QStringLiteral(".Modality"), {})));
}

}

THangingProtocolConfig::THangingProtocolConfig()
    : TConfigBase(kDisplayIni)
{
}

bool THPProtocol::HasSeriesAreaAssignments() const
{
    // Areas beyond the shown grid don't count: with 2 x 2 areas, tiles set for areas[5] are
    // ignored.
    return std::ranges::any_of(
        ShownAreas(*this), [](const Grid& area) { return area.columns > 0 || area.rows > 0; });
}

void THPProtocol::ClearSeriesAreaAssignments(int from)
{
    // Areas before from are kept. A negative from clears all of them, and 64 or more clears none.
    std::fill(areas.begin() + std::clamp<int>(from, 0, std::ssize(areas)), areas.end(), Grid());
}

std::optional<THPProtocol> THangingProtocolConfig::FindProtocol(
    const QString& name, bool useDefault, bool skipInactive) const
{
    const QString wanted = name.trimmed();
    // The first match in file order wins. With skipInactive, a later active protocol of the same
    // name can still be found.
    for (const THPProtocol& protocol : Protocols.Get())
        if (protocol.name.compare(wanted, Qt::CaseInsensitive) == 0 && !(skipInactive && protocol.inactive))
            return protocol;
    return useDefault ? GetDefaultProtocol() : std::nullopt;
}

std::optional<THPProtocol> THangingProtocolConfig::GetDefaultProtocol() const
{
    // useDefault must be false here, or a list without "Default" would make the two methods call
    // each other without end. An inactive default is returned too.
    return FindProtocol(QStringLiteral("Default"), false, false);
}

ConfigRules<std::vector<THPProtocol>> THangingProtocolConfig::ProtocolKeys()
{
    // Numbering starts at 0 here, unlike that of the series areas.
    return Numbered<THPProtocol>("HangingProtocols",
        {.prefix = QStringLiteral("HangingProtocol#"),
            .first = 0,
            .digits = 2,
            .read = ReadProtocol,
            .write = WriteProtocol,
            .loaded = WarnOfBrokenProtocol,
            .name = &THPProtocol::name},
        KeptByDefaults);
}

THangingProtocolConfig& HangingProtocolConfig()
{
    return Config<THangingProtocolConfig>();
}
