// The filters that every viewer needs.
#pragma once

class TPluginServices;

// Once, at start-up. Filters registered afterwards come after these.
void RegisterStandardFilters(TPluginServices& services);
