#pragma once

#include "frame/pages/PageRow.h"

inline constexpr char kExportSettingsPage[] = "frmPreferencesEdit";

// How pictures and films are written.
PageRow ExportSettingsPage();
