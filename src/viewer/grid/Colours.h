// The colours around images.
#pragma once

#include <QColor>

inline constexpr QColor kBackground(16, 16, 16);
inline constexpr QColor kTileSeparator(44, 48, 56); // between images of a series
inline constexpr QColor kAreaSeparator(72, 80, 96); // between series
