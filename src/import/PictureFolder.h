#pragma once

class IViewerWindow;

// Opens the pictures that another program has left in the folder of the configuration, and keeps copies of
// them there.
void ImportPictureFolder(IViewerWindow& window);
