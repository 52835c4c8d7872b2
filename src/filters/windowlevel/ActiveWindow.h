// Window and level of the image that the user works on, for panels and commands.
#pragma once

#include "filters/windowlevel/WindowLevelSetting.h"

// Null when the view has none, as colour images.
std::shared_ptr<TWindowLevelFS> FindWindowLevel(const std::shared_ptr<IViewItem>& view);

// Whether a table of the image takes the place of window and curve.
bool UsesTable(const IViewItem& view);

// Changes the active view and those of the scope that the user chose. Without an active grey image nothing
// happens.
void ChangeActiveWindow(const std::function<void(WindowLevelValues&)>& change);

// Takes over a window that was chosen by hand or from a list.
void ShowWindow(WindowLevelValues& values, const GreyWindow& window);
