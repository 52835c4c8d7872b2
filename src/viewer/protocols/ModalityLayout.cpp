/*
 * Divides the grid into areas and each area into places for images, as a layout set up for a
 * modality says.
 */
#include "viewer/protocols/ModalityLayout.h"

#include "frame/config/viewer/HangingProtocolConfig.h"
#include "interfaces/Viewer.h"
#include "viewer/grid/SeriesPlacement.h"

void ApplyProtocol(ISeriesGrid& grid, const THPProtocol& protocol)
{
    grid.SetLayout(protocol.seriesAreaColumns, protocol.seriesAreaRows);
    // A value below 1 means that the area has no own division: with 2 image columns for all, 0
    // gives 2 and 3 stays 3.
    const auto own = [](int value, int ofAll) { return value < 1 ? ofAll : value; };
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
        const auto area = i < std::ssize(protocol.areas) ? protocol.areas[i] : THPProtocol::Grid();
        grid.GetSeriesArea(i)->SetLayout(
            own(area.columns, protocol.imageColumns), own(area.rows, protocol.imageRows));
    }
}

bool ApplyProtocolByHotkey(ISeriesGrid& grid, const QString& key)
{
    bool isFound = false;
    for (const THPProtocol& protocol : HangingProtocolConfig().Protocols.Get())
        if (protocol.shortcut == key) {
            isFound = true;
            ApplyProtocol(grid, protocol);
            // Fills the areas before a further protocol on the same key divides the grid again.
            FillFollowingAreas(grid);
        }
    return isFound;
}
