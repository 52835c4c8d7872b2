// Short ways to the texts of the user interface. Without a translation service texts stay as they are.
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "interfaces/Translation.h"

// The text in the user's language: Text(text::Search). Empty for None.
QString Text(text::Number number);
// The same with how many it means: "Selected images (3)".
QString TextWithCount(text::Number number, std::size_t count);

// Translates a text from a file, where a number stands as "#1034".
QString Translated(const QString& text);

// The font of all windows, as Display.ini names it.
QString ConfiguredFontName();
