// Texts that were added lately.
#pragma once

#include "foundation/texts/TextNumbers.h"

namespace text {
inline constexpr auto AnotherIsSelected = Number(53721);
inline constexpr auto NewImagesFor = Number(53720);
}
