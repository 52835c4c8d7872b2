// The pages that the rooms add to the configuration window.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <functional>
#include <memory>
#include <vector>

class QString;
class QWidget;
class TConfigPage;

struct PageRow
{
    const char* name; // by which ShowPage finds it
    text::Number title;
    text::Number parent = text::None; // the heading above it in the tree
    std::function<std::unique_ptr<TConfigPage>()> make;
    bool hasDefaults = true; // false when only values that the page doesn't show have any
};

// Part of start-up. A page that is there already isn't added twice: tests start the program more than once.
void AddPages(std::vector<PageRow> pages);

// Opens the configuration with that page, or with the first one. It waits until the user closes the window.
void ShowPage(const QString& name, QWidget* parent);
