// The layouts that the user has set up for single modalities.
#pragma once

class ISeriesGrid;
class QString;
class THPProtocol;

void ApplyProtocol(ISeriesGrid& grid, const THPProtocol& protocol);
// Applies the layouts on that key, one after the other, with the following series in the free areas. False
// when there is none.
bool ApplyProtocolByHotkey(ISeriesGrid& grid, const QString& key);
