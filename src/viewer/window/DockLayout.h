// Where each user has put bars and panels.
#pragma once

class TViewerWindow;

// In a file for each user, with a section for each window. A layout that can't be read leaves the window as
// it is.
void LoadDockLayout(TViewerWindow& window);
void SaveDockLayout(const TViewerWindow& window);
