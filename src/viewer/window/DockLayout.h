// Where the user has put bars and panels, and what stands on the bars.
#pragma once

#include <vector>

class TCommandBar;
class TViewerWindow;

// Layouts that can't be read leave window and bars as they are, and a line in the log.
//
// All windows have the same bars. Takes over those that were saved, here or elsewhere, since they were last
// read.
void LoadBarLayout(const std::vector<TCommandBar*>& bars);
// Writes the bars that were changed since.
void SaveBarLayout(const std::vector<TCommandBar*>& bars);
// False when panels need their usual widths: none were kept for texts of this size.
bool LoadDockLayout(TViewerWindow& window);
void SaveDockLayout(const TViewerWindow& window);
