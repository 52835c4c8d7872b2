// The layouts that the user has set up for single modalities.
#pragma once

class ISeriesGrid;
class QString;
class THPProtocol;

void ApplyProtocol(ISeriesGrid& grid, const THPProtocol& protocol);
// Those on that key, one after the other, with the following series in the free areas. False without one.
bool ApplyProtocolByHotkey(ISeriesGrid& grid, const QString& key);
