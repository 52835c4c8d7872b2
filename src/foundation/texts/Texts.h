// Short ways to the texts of the user interface. Without a translation service texts stay as they are.
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "interfaces/Translation.h"

// The text in the user's language: Text(text::Search). Empty for None.
QString Text(text::Number number);

// For texts that come from files, where a number stands as "#1034".
QString Translated(const QString& text);

// That of all windows, as Display.ini names it.
QString ConfiguredFontName();
