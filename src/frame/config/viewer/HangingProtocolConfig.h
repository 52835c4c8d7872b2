#pragma once

#include "frame/config/ConfigBase.h"

#include <array>

// How images of one modality are hung: series areas side by side, and the images of each.
class THPProtocol
{
public:
    struct Grid
    {
        int columns = -1; // below 1: as the protocol says for all areas
        int rows = -1;

        bool operator==(const Grid&) const = default;
    };

    bool inactive = false;
    QString name = QStringLiteral("NoName"); // the modality in upper case, or "Default"
    int seriesAreaColumns = 1;
    int seriesAreaRows = 1;
    int imageColumns = 1;
    int imageRows = 1;
    std::array<Grid, 64> areas; // tiles of single series areas, by the index of the area
    QString shortcut;

    bool HasSeriesAreaAssignments() const;
    void ClearSeriesAreaAssignments(int from = 0);

    bool operator==(const THPProtocol&) const = default;
};

class THangingProtocolConfig : public TConfigBase
{
public:
    THangingProtocolConfig();

    ConfigValue<std::vector<THPProtocol>> Protocols{
        this, "HangingProtocol", "HangingProtocol#", {}, ProtocolKeys()};

    // The protocol of a modality, in any case; else the one named "Default" when that is wanted.
    std::optional<THPProtocol> FindProtocol(const QString& name, bool useDefault, bool skipInactive) const;
    std::optional<THPProtocol> GetDefaultProtocol() const;

private:
    static ConfigRules<std::vector<THPProtocol>> ProtocolKeys();
};

THangingProtocolConfig& HangingProtocolConfig();
